// The common base of the three kinds of string decoder: the maps that lead into a font, and the
// look-ups through them. Each kind's set-up fills the maps that it needs and picks a decoding
// procedure.
#pragma once

#include <memory>
#include <optional>

#include "cmap_obj.h"
#include "cmap_subtable.h"
#include "font_glyphs.h"
#include "rearranged_codes.h"
#include "revcmap.h"
#include "string_decoder.h"

namespace kerjet {

// The New... functions throw StatusError, as GetStringDecoder says. The new decoder is locked once.
StringDecoder* NewByteStringDecoder(const DecoderKey& key, const KJEncoding& encoding);
StringDecoder* NewUcs2StringDecoder(const DecoderKey& key, const KJEncoding& encoding);
StringDecoder* NewUniStringDecoder(const DecoderKey& key, const KJEncoding& encoding);

// The predefined encoding that equals a code page for this font, or null when none does. Throws
// NoDecoder when the font lacks the code page.
const KJEncoding* EncodingOfCodePage(KJFontDict& font, int32_t codePage);

// Whether the subtable is a Macintosh Japanese one, and the encoding names a CMap of other codes.
bool IsForeignToMacJapanese(const KJEncoding& encoding, CmapIds ids);

// Whether the text is in the codes of a CMap whose CIDs mean nothing to the font. Such text can
// only be decoded by its characters.
bool IsForeignCMapText(const KJEncoding& encoding, KJFontDict& font);

// Passes `thing` on, but throws NoDecoder if it is null or false.
template <typename T>
T Required(T thing) {
  if (!thing) throw StatusError(Status::NoDecoder);
  return thing;
}

class FontDecoder : public StringDecoder {
 public:
  bool UsesCMap() const override { return cmap_ || reverseCMap_; }

 protected:
  FontDecoder(const DecoderKey& key, const KJEncoding& encoding);

  // ---- Set-up ----

  // Calls the one of the next five functions that suits the font. The constructor of the final
  // class calls SetUp.
  void SetUp(const KJEncoding& encoding);
  virtual void SetUpType1(const KJEncoding& encoding) = 0;
  virtual void SetUpTrueType(const KJEncoding& encoding) = 0;
  virtual void SetUpCID(const KJEncoding& encoding) = 0;
  virtual void SetUpSystemFont(const KJEncoding& encoding) = 0;
  virtual void SetUpRearranged(const KJEncoding& encoding) = 0;

  // False when `subtable` is null. A Unicode subtable brings the currency fallback with it.
  bool UseSubtable(std::unique_ptr<CmapSubtable> subtable);
  void UseChosenSubtable(const KJEncoding& encoding);
  // The value of a key that maps the codes of a Type 1 font to glyphs, if the font has it.
  std::optional<GlyphTable> ByteMap(Atom key) const;
  // For Hebrew, Arabic and Symbol fonts: turns the subtable, which is by the codes of the font's
  // own layout, into a table, and takes the Unicode subtable in its place if the font has one.
  void SetUpCodePageTable();
  // False when the font has no program.
  bool UseRearrangedProgram();
  // Macintosh CMaps have codes for vertical forms.
  void SetRearrangedFlags(const CMapObj& fontCMap);

  // ---- Look-ups; all give glyph ids ----

  // Applies the 'vert' feature in vertical text, and converts the glyph index into a glyph id.
  uint32_t FinishGlyph(uint16_t index, bool verticalForm = false) {
    if (index && (vertical_ || verticalForm)) index = verticalForms_.FormOf(font_, index);
    return numbering_.IdOf(index);
  }
  // The glyph of a character of the Unicode subtable. Where 'vert' has no vertical form of it, the
  // font may have that as a character of its own.
  uint32_t GlyphOfUnit(char16_t value, bool verticalForm = false);
  // The glyph index of a character. A currency sign that the font lacks may have the backslash's
  // glyph.
  uint16_t IndexOfUnit(char16_t value) const {
    const uint16_t index = subtable_->GlyphOf(value);
    return index || !currencySign_ || value != currencySign_ ? index : subtable_->GlyphOf('\\');
  }
  Code Variant(Code code, bool verticalForm = false) const;
  // 0 for the empty code.
  uint32_t DecodeByCmap(const CmapSubtable& subtable, Code code, bool verticalForm = false);
  uint32_t DecodeByCmap(Code code) { return DecodeByCmap(*subtable_, code); }
  uint32_t DecodeSymbolHighByte(uint8_t byte) {
    return DecodeByCmap(Code::TwoBytes(symbolHighByte_ << 8 | byte));
  }
  // U+00xx and U+F0xx are both the symbol xx.
  uint32_t DecodeSymbolCmap(char16_t value);
  // For system fonts, whose glyph ids are their codes.
  uint32_t DecodeRawCode(Code code) const;
  uint32_t DecodeByGlyphName(char16_t value);
  // The glyph that the characters have as UTF-16, high byte first; 0 when the font lacks them. The
  // other decoders use it when they know a code's characters.
  uint32_t GlyphOfCharacters(CodeBytes characters) { return DecodeCharacters(characters).glyph; }
  Decoded DecodeCharacters(CodeBytes characters);
  bool IsMissing(uint32_t glyph) const { return glyph == 0 || glyph == notdefGlyph_; }
  uint32_t DecodeByCodePageTable(char16_t value);
  uint32_t CIDInFont(uint32_t cid) const { return cid < glyphCount_ ? cid : 0; }
  Decoded DecodeRearranged(CodeBytes text, bool verticalForm = false);
  // From a code of the decoder's CMap, by way of its CID, to a code of the rearranged font's.
  Decoded DecodeRearrangedViaCID(CodeBytes text);

  KJFontDict& font_;
  const int32_t script_;
  const uint32_t glyphCount_;
  const int bidiCharSet_;
  bool vertical_;

  std::unique_ptr<CmapSubtable> subtable_;
  uint8_t symbolHighByte_ = 0;
  char16_t currencySign_ = 0;
  int32_t variantScript_ = KJScriptAny;  // whose vertical codes replace horizontal ones

  CMapObj* cmap_ = nullptr;
  std::unique_ptr<Revcmap> reverseCMap_;

  std::unique_ptr<UnicodeType1Decoder> glyphsByName_;
  std::optional<GlyphTable> privateUseGlyphs_;  // of U+E000 to U+E0FF
  std::optional<GlyphTable> codePageGlyphs_;

  Ref<RearrangedCodes> rearranged_;
  bool tryVerticalRows_ = false;  // the text may hold the vertical codes of Macintosh Japanese

 private:
  bool hasUTF16Decoder_ = true;  // until it turns out otherwise
  GlyphNumbering numbering_;
  VerticalForms verticalForms_;
};

}  // namespace kerjet
