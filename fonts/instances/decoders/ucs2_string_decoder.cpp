// The decoder of UCS-2 text: every two bytes are one character, also the halves of a surrogate
// pair. Fonts are reached by their Unicode subtable, by glyph names or by CMaps. Characters that
// are missing there are looked up by the UTF-16 decoder.
#include "character_properties.h"
#include "cjk_codes.h"
#include "cmap_choice.h"
#include "code_pages.h"
#include "font_decoder.h"
#include "font_queries.h"
#include "translator.h"

namespace kerjet {
namespace {

class Ucs2StringDecoder final : public FontDecoder {
 public:
  Ucs2StringDecoder(const DecoderKey& key, const KJEncoding& encoding)
      : FontDecoder(key, encoding), order_(ByteOrderOf(encoding)) {
    SetUp(encoding);
  }

  Decoded Decode(CodeBytes text) override {
    if (text.size() < 2) return {};
    const char16_t value = UnitAt(text, 0, order_);
    const uint32_t glyph = (this->*decode_)(value);
    const Blank blank = IsDefaultIgnorable(value) ? Blank::Hidden : Blank::None;
    const bool isSurrogate = value >> 11 == 0xD800 >> 11;
    if (!IsMissing(glyph) || isSurrogate) return {glyph, 2, blank};
    const Decoded found = DecodeCharacters(Code::TwoBytes(value).Bytes());
    return found.glyph ? Decoded{found.glyph, 2, found.blank} : Decoded{glyph, 2, blank};
  }

 private:
  using Self = Ucs2StringDecoder;
  using Procedure = uint32_t (Self::*)(char16_t);

  // ---- Set-up ----

  void SetUpType1(const KJEncoding&) override {
    UseSubtable(CopyUnicodeSubtable(font_));
    privateUseGlyphs_ = ByteMap(key::kj_defaulttype1bytemap);
    if (!privateUseGlyphs_) return;
    glyphsByName_ = UnicodeType1Decoder::Of(font_);
    decode_ = &Self::DecodeBySubtableThenName;
  }

  void SetUpTrueType(const KJEncoding& encoding) override {
    UseChosenSubtable(encoding);
    const CmapIds ids = subtable_->Ids();
    if (ids.IsUnicode()) {
      decode_ = &Self::DecodeBySubtable;
    } else if (ids.IsSymbol()) {
      SetUpSymbolSubtable();
    } else if (script_ == KJScriptRoman && (glyphsByName_ = UnicodeType1Decoder::Of(font_))) {
      decode_ = &Self::DecodeByGlyphName;
    } else if (ids.IsWindowsCJK() || ids.IsMacintoshCJK()) {
      SetUpByWayOfCIDs();
    } else if (bidiCharSet_) {
      SetUpCodePageTable();
      decode_ = &Self::DecodeByCodePageTable;
    } else {
      Required(ids.IsMacintosh() && IsSingleByteScript(ids.encoding));
      const int32_t script = ids.encoding == KJScriptRoman ? script_ : ids.encoding;
      const int32_t codePage = ScriptToCodePage(script, CodePageKind::Macintosh);
      codesOfValues_ = NewRevcmapUniMap(*Required(GetCodePageUnicodeTable(codePage)), codePage);
      decode_ = &Self::DecodeByReverseUnicodeMap;
    }
  }

  void SetUpSymbolSubtable() {
    const bool isSymbolFamily = IsSymbolFamily(font_);
    if (isSymbolFamily) fontCodePage_ = codepage::kSymbolFont;
    if (!bidiCharSet_ && !isSymbolFamily) {
      decode_ = &Self::DecodeSymbolCmap;
    } else if (symbolHighByte_ == 0) {
      decode_ = &Self::DecodeBySubtable;
    } else {
      SetUpCodePageTable();
      decode_ = &Self::DecodeByCodePageTable;
    }
  }

  void SetUpByWayOfCIDs() {
    cmap_ = Required(FindUnicodeCMap(font_, UnicodeCMapForm::Horizontal));
    reverseCMap_ = NewRevcmapCMap(*Required(FindOwnCMap(font_)));
    decode_ = &Self::DecodeUnicodeToCID;
  }

  void SetUpCID(const KJEncoding&) override {
    cmap_ =
        FindUnicodeCMap(font_, vertical_ ? UnicodeCMapForm::Vertical : UnicodeCMapForm::Horizontal);
    if (!cmap_) Required(UseSubtable(CopyUnicodeSubtable(font_)));
    decode_ = &Self::DecodeUnicodeCID;
  }

  void SetUpSystemFont(const KJEncoding&) override {
    if (FindUnicodeCMap(font_, UnicodeCMapForm::Horizontal)) return SetUpByWayOfCIDs();
    fromUnicode_ = Required(GetSharedCIDTranslator(fontCodePage_));
    decode_ = &Self::DecodeByCIDTranslator;
  }

  void SetUpRearranged(const KJEncoding&) override {
    Required(UseRearrangedProgram());
    CMapObj& fontCMap = *Required(FindOwnCMap(font_, vertical_));
    decode_ = &Self::DecodeByProgram;
    if (fontCMap.IsIdentity()) return;
    cmap_ = Required(FindUnicodeCMapOfCollection(fontCMap));
    reverseCMap_ = NewRevcmapCMap(fontCMap);
    SetRearrangedFlags(fontCMap);
    decode_ = &Self::DecodeRearrangedViaUnicode;
  }

  // ---- Procedures ----

  uint32_t DecodeNothing(char16_t) { return 0; }
  uint32_t DecodeBySubtable(char16_t value) { return GlyphOfUnit(value); }
  uint32_t DecodeBySubtableThenName(char16_t value) {
    const uint32_t glyph = subtable_ ? DecodeBySubtable(value) : 0;
    return glyph ? glyph : DecodeByGlyphName(value);
  }
  uint32_t DecodeByProgram(char16_t value) {
    return DecodeRearranged(Code::TwoBytes(value).Bytes()).glyph;
  }
  uint32_t DecodeByReverseUnicodeMap(char16_t value) {
    return DecodeByCmap(codesOfValues_->GetCode(value).code);
  }
  uint32_t DecodeByCIDTranslator(char16_t value) {
    return DecodeRawCode(fromUnicode_->CodeOfUnicode(value));
  }

  uint32_t DecodeUnicodeCID(char16_t value) {
    if (!cmap_) return DecodeBySubtable(value);
    const uint32_t cid = CIDOfPrivateUse(script_, value);
    return CIDInFont(cid ? cid : cmap_->MapCode(Code::TwoBytes(value).Bytes()).CID());
  }

  uint32_t DecodeUnicodeToCID(char16_t value) {
    const Code code = FontCodeOf(value);
    return subtable_ ? DecodeByCmap(code) : Variant(code).Value();
  }

  Code FontCodeOf(char16_t value) {
    if (IsShiftedUserCode(value)) return Code::TwoBytes(value + kUserCodeShift);
    if (value < 0x7F && value != '\\') return Code::OneByte(value);
    uint32_t cid = CIDOfPrivateUse(script_, value);
    if (!cid) cid = cmap_->MapCode(Code::TwoBytes(value).Bytes()).CID();
    if (const Code code = cid ? reverseCMap_->GetCode(cid, true).code : Code()) return code;
    const char16_t currencySign = CurrencySignOf(script_);
    return currencySign && (value == '\\' || value == currencySign) ? Code::OneByte('\\') : Code();
  }

  uint32_t DecodeRearrangedViaUnicode(char16_t value) {
    if (!IsShiftedUserCode(value)) {
      if (const uint32_t found = GlyphOfCharacters(Code::TwoBytes(value).Bytes())) return found;
    }
    const uint32_t glyph = DecodeRearrangedViaCID(Code::TwoBytes(value).Bytes()).glyph;
    if (glyph || script_ != KJScriptJapanese || !IsShiftedUserCode(value)) return glyph;
    return DecodeByProgram(value + kUserCodeShift);
  }

  const ByteOrder order_;
  Procedure decode_ = &Self::DecodeNothing;
  std::unique_ptr<Revcmap> codesOfValues_;
  FontlessTranslator* fromUnicode_ = nullptr;  // shared
};

}  // namespace

StringDecoder* NewUcs2StringDecoder(const DecoderKey& key, const KJEncoding& encoding) {
  return new Ucs2StringDecoder(key, encoding);
}

}  // namespace kerjet
