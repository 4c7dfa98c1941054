// Each vector is the one before it with runs of names replaced.
#include "glyph_name_vectors.h"

#include <array>
#include <string_view>

#include "encoding.h"
#include "font_keys.h"
#include "standard_strings.h"

namespace kerjet {
namespace {

// Builds four arrays of 256 glyph names, one per encoding, and hands them out as shared values. A
// single working array passes through the constructor of Vectors: it starts as the standard
// encoding, Replace overwrites stretches of it, and a snapshot is kept after each stage. The order
// of the stages therefore matters, because whatever a stage leaves alone comes from the one
// before.
constexpr std::string_view kMacRomanFrom128 =
    "Adieresis Aring Ccedilla Eacute Ntilde Odieresis Udieresis aacute agrave acircumflex "
    "adieresis atilde aring ccedilla eacute egrave ecircumflex edieresis iacute igrave "
    "icircumflex idieresis ntilde oacute ograve ocircumflex odieresis otilde uacute ugrave "
    "ucircumflex udieresis dagger degree cent sterling section bullet paragraph germandbls "
    "registered copyright trademark acute dieresis notequal AE Oslash infinity plusminus "
    "lessequal greaterequal yen mu partialdiff summation product pi integral ordfeminine "
    "ordmasculine Omega ae oslash questiondown exclamdown logicalnot radical florin approxequal "
    "Delta guillemotleft guillemotright ellipsis space Agrave Atilde Otilde OE oe endash emdash "
    "quotedblleft quotedblright quoteleft quoteright divide lozenge ydieresis Ydieresis fraction "
    "currency guilsinglleft guilsinglright fi fl daggerdbl periodcentered quotesinglbase "
    "quotedblbase perthousand Acircumflex Ecircumflex Aacute Edieresis Egrave Iacute Icircumflex "
    "Idieresis Igrave Oacute Ocircumflex apple Ograve Uacute Ucircumflex Ugrave dotlessi "
    "circumflex tilde macron breve dotaccent ring cedilla hungarumlaut ogonek caron";

// Exactly 128 names, for codes 128 to 255, so nothing of MacRoman's upper half survives. Codes
// without a glyph need an explicit .notdef, since leaving a name out would shift all later ones
// down by a code.
constexpr std::string_view kWinAnsiFrom128 =
    "Euro .notdef quotesinglbase florin quotedblbase ellipsis dagger daggerdbl circumflex "
    "perthousand Scaron guilsinglleft OE .notdef Zcaron .notdef .notdef quoteleft quoteright "
    "quotedblleft quotedblright bullet endash emdash tilde trademark scaron guilsinglright oe "
    ".notdef zcaron Ydieresis space exclamdown cent sterling currency yen brokenbar section "
    "dieresis copyright ordfeminine guillemotleft logicalnot hyphen registered macron degree "
    "plusminus twosuperior threesuperior acute mu paragraph periodcentered cedilla onesuperior "
    "ordmasculine guillemotright onequarter onehalf threequarters questiondown Agrave Aacute "
    "Acircumflex Atilde Adieresis Aring AE Ccedilla Egrave Eacute Ecircumflex Edieresis Igrave "
    "Iacute Icircumflex Idieresis Eth Ntilde Ograve Oacute Ocircumflex Otilde Odieresis multiply "
    "Oslash Ugrave Uacute Ucircumflex Udieresis Yacute Thorn germandbls agrave aacute acircumflex "
    "atilde adieresis aring ae ccedilla egrave eacute ecircumflex edieresis igrave iacute "
    "icircumflex idieresis eth ntilde ograve oacute ocircumflex otilde odieresis divide oslash "
    "ugrave uacute ucircumflex udieresis yacute thorn ydieresis";

// Only 33 names, for codes 128 to 160; from 161 on the WinAnsi names stay in force.
constexpr std::string_view kPDFDocFrom128 =
    "bullet dagger daggerdbl ellipsis emdash endash florin fraction guilsinglleft guilsinglright "
    "minus perthousand quotedblbase quotedblleft quotedblright quoteleft quoteright "
    "quotesinglbase trademark fi fl Lslash OE Scaron Ydieresis Zcaron dotlessi lslash oe scaron "
    "zcaron .notdef Euro";

// `run` holds names separated by blanks.
void Replace(Vector<Atom>& names, size_t code, std::string_view run) {
  while (!run.empty()) {
    // At the last name find() gives npos, and substr() then takes all that is left.
    const std::string_view name = run.substr(0, run.find(' '));
    names.at(code++) = InternString(name);
    // The last name has no blank after it, so the prefix is capped at what remains.
    run.remove_prefix(std::min(name.size() + 1, run.size()));
  }
}

struct Vectors {
  Vectors() {
    Vector<Atom> names(kCodeCount);
    // Stores a copy of the names as they are now; later replacements don't reach it.
    const auto keep = [&](NameVector which) { all[size_t(which)] = MakeRef<AtomArrayObj>(names); };
    for (size_t code = 0; code < kCodeCount; ++code) {
      names[code] = InternString(CffStandardEncodingName(code));
    }
    keep(NameVector::Standard);

    // These two codes hold quoteright and quoteleft in the standard encoding.
    Replace(names, '\'', "quotesingle");
    Replace(names, '`', "grave");
    Replace(names, 128, kMacRomanFrom128);
    keep(NameVector::MacRoman);

    Replace(names, 128, kWinAnsiFrom128);
    keep(NameVector::WinAnsi);

    // Eight names, for codes 24 to 31.
    Replace(names, 24, "breve caron circumflex dotaccent hungarumlaut ogonek ring tilde");
    Replace(names, 128, kPDFDocFrom128);
    // WinAnsi has left hyphen here: its list starts at 128 and hyphen is its 46th name.
    names[173] = atom::kNotdef;
    keep(NameVector::PDFDoc);
  }

  // Indexed by the value of NameVector, which must therefore stay below 4.
  std::array<Ref<AtomArrayObj>, 4> all;
};

// Constant-initialized, so no names are interned during static initialization.
constinit EngineLocal<Vectors> vectors;

}  // namespace

// The caller shares the stored array instead of getting a copy of its own.
Ref<AtomArrayObj> GlyphNameVector(NameVector which) { return vectors->all[size_t(which)]; }

void MakeStandardGlyphNameTables() { *vectors; }
void FreeStandardGlyphNameTables() { vectors.Reset(); }

}  // namespace kerjet
