/*
 * Hands out the glyph and subroutine charstrings of the font that is written, in plain form. The
 * constructor picks the route: a Type 1 download of Type 2 charstrings is converted, either whole
 * at once or glyph by glyph on demand, while other fonts have their own code copied and, where
 * needed, decrypted. Glyph() then follows the same choice. Conversion and decryption share the
 * buffer `current_`, so each overwrites what the one before left there.
 */
#include "glyph_programs.h"

#include "standard_subrs.h"
#include "type1_cipher.h"

namespace kerjet {
namespace {

using platform::ByteView;

// The last two operands of a Type 2 endchar that has four, or of a Type 1 seac. Either stands at
// the start of its glyph.
AccentCodes FindAccentCodes(ByteView charstring, bool type1) {
  std::array<uint8_t, 2> last{};
  size_t count = 0;
  // `count` runs over numbers and operators alike. For Type 2 it equals the operand count, as the
  // loop ends at the first operator: "0 100 65 194 endchar" gives 4 and {65, 194}. In Type 1 the
  // search goes on past operators, because hsbw stands before seac.
  for (CharstringReader code(charstring); !code.AtEnd(); ++count) {
    if (type1 ? code.AtType1Number() : code.AtType2Number()) {
      last = {last[1], static_cast<uint8_t>(type1 ? code.Type1Number() : code.Type2Number() >> 16)};
      continue;
    }
    const CharOp op = code.Operator();
    if (type1 ? op == CharOp::Seac : op == CharOp::EndChar && count >= 4) return last;
    if (!type1) break;
  }
  return std::nullopt;
}

// The length of a Type 1 charstring up to its width; 0 if it doesn't get that far.
size_t EndOfWidth(ByteView charstring) {
  for (CharstringReader code(charstring); !code.AtEnd();) {
    if (code.AtType1Number()) {
      code.Type1Number();
    } else if (code.Operator() == CharOp::Hsbw) {
      return code.Position();
    }
  }
  return 0;
}

}  // namespace

GlyphPrograms::GlyphPrograms(const SourceFont& font, const CffConvOptions& options)
    : font_(font),
      converts_(options.fontType == 1 && font.charstringType != 1),
      keepsType2_(options.fontType != 1),
      context_{font} {
  if (keepsType2_ && font.charstringType != 2) CffConvFail(CffConvFault::NotForThisFont);
  if (!converts_) {
    CopySubrs();
  } else {
    convertedWhole_ = !options.perGlyph && !font.cidKeyed;
    IndexBuilder& subrs = subrs_.emplace_back(MakeStandardSubrs(font.Masters(), !convertedWhole_));
    // The context keeps a pointer into `subrs_`, so no further list may be added to that vector
    // while glyphs are converted.
    if (convertedWhole_) context_.hintSubrs = &subrs;
    for (size_t i = 0; font.namedFont && i < font.namedFont->keptSubrs.size(); ++i) {
      current_.clear();
      ConvertType2Subr(context_, font.dicts[0].subrs[i], current_);
      subrs.Add(current_);
    }
    if (convertedWhole_) ConvertAll();
  }
  // This must come after all other subroutines: NDVSubr() counts back two from the end, so of 10
  // subroutines NDV is number 8.
  if (font.IsMultipleMaster() && !font.cidKeyed) AddDesignPrograms();
}

// Converts a glyph into `current_`. As on the screen, damage affects only the glyph itself, which
// then has no outline.
AccentCodes GlyphPrograms::Convert(size_t glyph) {
  current_.clear();
  try {
    return ConvertType2Glyph(context_, glyph, current_);
  } catch (const platform::DamagedData&) {
    // The count runs over the life of the object, and a damaged glyph that is asked for again
    // counts again.
    if (++damagedGlyphs_ > kMostDamagedGlyphs) throw;
  }
  // What was converted before the damage is cut back to the hsbw, so that the glyph keeps its
  // advance. If there was none, "0 0 hsbw" takes its place.
  current_.resize(EndOfWidth(ByteView(current_)));
  if (current_.empty()) {
    for (int32_t number : {0, 0}) PutType1Int(current_, number);
    PutOperator(current_, CharOp::Hsbw);
  }
  PutOperator(current_, CharOp::EndChar);
  return std::nullopt;
}

void GlyphPrograms::ConvertAll() {
  for (size_t glyph = 0; glyph < font_.glyphCount; ++glyph) {
    accents_.push_back(Convert(glyph));
    glyphs_.Add(current_);
  }
}

void GlyphPrograms::CopySubrs() {
  for (const SourceFontDict& dict : font_.dicts) {
    IndexBuilder& subrs = subrs_.emplace_back();
    for (size_t i = 0; i < dict.subrs.Count(); ++i)
      subrs.Add(Decrypted(dict.subrs[i], dict).Bytes());
  }
}

void GlyphPrograms::AddDesignPrograms() {
  for (ByteView program : {font_.design.ndv, font_.design.cdv}) {
    current_.clear();
    if (!keepsType2_) ConvertType2Numbers(program, current_);
    subrs_[0].Add(keepsType2_ ? program.Bytes() : current_);
  }
}

// Type 1 charstrings may be encrypted inside a CFF font.
ByteView GlyphPrograms::Decrypted(ByteView code, const SourceFontDict& dict) {
  const int32_t lenIV = dict.values.Integer(CffKey::LenIV);
  // A negative lenIV means that nothing is encrypted, and then the view stays in the source.
  // Otherwise the lead bytes are dropped after decryption: with a lenIV of 4, 20 bytes leave 16.
  if (keepsType2_ || lenIV < 0 || code.Empty()) return code;
  current_.assign(code.Bytes().begin(), code.Bytes().end());
  Type1Cipher(Type1Cipher::kCharstringKey).DecryptInPlace(current_);
  return ByteView(current_).From(lenIV);
}

const IndexBuilder& GlyphPrograms::Subrs(size_t dict) const {
  // Converted fonts have a single list, so every dictionary number leads to list 0.
  return font_.supplier ? *font_.dicts[dict].suppliedSubrs : subrs_[converts_ ? 0 : dict];
}

std::optional<GlyphProgram> GlyphPrograms::Glyph(size_t glyph) {
  current_.clear();
  GlyphProgram program;
  if (font_.supplier) {
    const std::optional<uint8_t> dict = font_.supplier->GetCharString(glyph, current_);
    if (!dict) return std::nullopt;
    program = {ByteView(current_), *dict};
  } else if (convertedWhole_) {
    // The dictionary is 0 because CID-keyed fonts are never converted whole.
    program = {glyphs_[glyph], 0, accents_[glyph]};
  } else if (converts_) {
    const AccentCodes accents = Convert(glyph);
    program = {ByteView(current_), font_.DictNumberOf(glyph), accents};
  } else {
    program.dict = font_.DictNumberOf(glyph);
    program.code = Decrypted(font_.charStrings[glyph], font_.dicts[program.dict]);
    program.accents = FindAccentCodes(program.code, !keepsType2_);
  }
  if (program.code.Size() > kMaxCharstringBytes) CffConvFail(CffConvFault::BadCharstring);
  return program;
}

}  // namespace kerjet
