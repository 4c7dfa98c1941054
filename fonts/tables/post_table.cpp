//   offset  size  content
//        0     4  version
//        4     4  italic angle
//        8     2  underline position
//       10     2  underline thickness
//       12    20  fixed pitch, memory needs
// Version 2 goes on:
//       32     2  number of glyphs
//       34   2 n  for each the index of a standard name, or 258 + that of a string
//              *  strings, each after a byte with its length
// Version 2.5:
//       32     2  number of glyphs
//       34     n  for each the index of a standard name less its own, signed

#include "post_table.h"

#include <algorithm>

namespace kerjet {
namespace {

constexpr size_t kHeaderSize = 32;
constexpr size_t kIndices = kHeaderSize + 2;

enum Version : uint32_t {
  kStandardOrder = 0x10000,
  kOwnNames = 0x20000,
  // Version 2.5 has been spelt in three ways.
  kReordered = 0x25000,
  kReorderedAsFraction = 0x28000,
  kReorderedAsBytes = 0x20500,
};

// The 258 names of the standard Macintosh glyph order, each followed by a blank.
constexpr std::string_view kStandardNames =
    ".notdef .null nonmarkingreturn space exclam quotedbl numbersign dollar percent ampersand "
    "quotesingle parenleft parenright asterisk plus comma hyphen period slash zero one two "
    "three four five six seven eight nine colon semicolon less equal greater question at A B C "
    "D E F G H I J K L M N O P Q R S T U V W X Y Z bracketleft backslash bracketright "
    "asciicircum underscore grave a b c d e f g h i j k l m n o p q r s t u v w x y z braceleft "
    "bar braceright asciitilde Adieresis Aring Ccedilla Eacute Ntilde Odieresis Udieresis "
    "aacute agrave acircumflex adieresis atilde aring ccedilla eacute egrave ecircumflex "
    "edieresis iacute igrave icircumflex idieresis ntilde oacute ograve ocircumflex odieresis "
    "otilde uacute ugrave ucircumflex udieresis dagger degree cent sterling section bullet "
    "paragraph germandbls registered copyright trademark acute dieresis notequal AE Oslash "
    "infinity plusminus lessequal greaterequal yen mu partialdiff summation product pi integral "
    "ordfeminine ordmasculine Omega ae oslash questiondown exclamdown logicalnot radical florin "
    "approxequal Delta guillemotleft guillemotright ellipsis nonbreakingspace Agrave Atilde "
    "Otilde OE oe endash emdash quotedblleft quotedblright quoteleft quoteright divide lozenge "
    "ydieresis Ydieresis fraction currency guilsinglleft guilsinglright fi fl daggerdbl "
    "periodcentered quotesinglbase quotedblbase perthousand Acircumflex Ecircumflex Aacute "
    "Edieresis Egrave Iacute Icircumflex Idieresis Igrave Oacute Ocircumflex apple Ograve "
    "Uacute Ucircumflex Ugrave dotlessi circumflex tilde macron breve dotaccent ring cedilla "
    "hungarumlaut ogonek caron Lslash lslash Scaron scaron Zcaron zcaron brokenbar Eth eth "
    "Yacute yacute Thorn thorn minus multiply onesuperior twosuperior threesuperior onehalf "
    "onequarter threequarters franc Gbreve gbreve Idotaccent Scedilla scedilla Cacute cacute "
    "Ccaron ccaron dcroat ";

Vector<std::string_view> StandardNames() {
  Vector<std::string_view> names;
  for (size_t start = 0; start < kStandardNames.size(); start += names.back().size() + 1)
    names.push_back(kStandardNames.substr(start, kStandardNames.find(' ', start) - start));
  return names;
}

Vector<std::string_view> ReorderedNames(platform::ByteView table) {
  const Vector<std::string_view> standard = StandardNames();
  Vector<std::string_view> names(std::min<size_t>(table.U16(kHeaderSize), standard.size()));
  for (size_t glyph = 0; glyph < names.size() && table.Has(kIndices + glyph, 1); ++glyph) {
    const size_t index = glyph + static_cast<int8_t>(table.U8(kIndices + glyph));
    if (index < standard.size()) names[glyph] = standard[index];
  }
  return names;
}

}  // namespace

std::optional<PostHeader> PostHeader::Read(platform::ByteView table) {
  if (table.Size() < kHeaderSize) return std::nullopt;
  return PostHeader{table.I32(4), table.I16(8), table.I16(10)};
}

Vector<std::string_view> ReadPostGlyphNames(platform::ByteView table) {
  if (table.Size() < kHeaderSize) return {};
  const uint32_t version = table.U32(0);
  if (version == kStandardOrder) return StandardNames();
  if (!table.Has(kHeaderSize, 2)) return {};
  if (version == kReordered || version == kReorderedAsFraction || version == kReorderedAsBytes)
    return ReorderedNames(table);
  if (version != kOwnNames) return {};

  const size_t count = table.U16(kHeaderSize);
  if (!table.Has(kIndices, 2 * count)) return {};
  Vector<std::string_view> known = StandardNames();
  for (size_t at = kIndices + 2 * count;
       known.size() <= UINT16_MAX && table.Has(at, 1) && table.Has(at + 1, table.U8(at));
       at += 1 + table.U8(at)) {
    known.push_back(table.Slice(at + 1, table.U8(at)).Text());
  }

  Vector<std::string_view> names(count);
  for (size_t glyph = 0; glyph < count; ++glyph) {
    if (const size_t index = table.U16(kIndices + 2 * glyph); index < known.size())
      names[glyph] = known[index];
  }
  return names;
}

}  // namespace kerjet
