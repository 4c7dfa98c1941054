// The decoder of UTF-16 text. Text is decoded a cluster at a time, so that a surrogate pair and a
// sequence of a Macintosh mapping file give one glyph each. A character reaches its glyph by the
// font's Unicode subtable, by glyph names, or by transcoding into the codes of another subtable or
// of a CMap.
#include <new>

#include "character_boundaries.h"
#include "character_properties.h"
#include "cjk_codes.h"
#include "cmap_choice.h"
#include "code_pages.h"
#include "font_decoder.h"
#include "font_queries.h"
#include "recoder.h"
#include "transcoder.h"

namespace kerjet {
namespace {

// Characters that look alike, of which a font may have only one.
constexpr CodePair kGreekAndSigns[] = {{0x03A9, 0x2126}, {0x00B5, 0x03BC}, {0x0394, 0x2206}};
constexpr CodePair kSymbolFontTwins[] = {{0x220B, 0x220D}, {0xF6DA, 0x00AE}, {0xF6D9, 0x00A9},
                                         {0xF6DB, 0x2122}, {0x2329, 0x3008}, {0x232A, 0x3009}};

// The ordinary character that replaces a special space or hyphen: one that differs only in its
// width or in where lines may break. 0 for other characters.
constexpr char16_t UsualForm(char16_t value) {
  constexpr char16_t kNoBreakSpace = 0xA0, kFirstSpace = 0x2000, kLastSpace = 0x200A,
                     kNarrowNoBreakSpace = 0x202F, kMathSpace = 0x205F, kIdeographicSpace = 0x3000,
                     kHyphen = 0x2010, kNoBreakHyphen = 0x2011;
  if (value == kNoBreakHyphen) return kHyphen;
  if (value == kHyphen) return u'-';
  const bool isSpace = value == kNoBreakSpace || (value >= kFirstSpace && value <= kLastSpace) ||
                       value == kNarrowNoBreakSpace || value == kMathSpace ||
                       value == kIdeographicSpace;
  return isSpace ? u' ' : 0;
}

struct Cluster {
  CodeBytes bytes;  // in the text's byte order
  char16_t first;
  bool verticalForm;  // the cluster ends with kVerticalFormTag

  bool IsOneUnit() const { return bytes.size() == 2; }
};

class UniStringDecoder final : public FontDecoder {
 public:
  UniStringDecoder(const DecoderKey& key, const KJEncoding& encoding)
      : FontDecoder(key, encoding), order_(ByteOrderOf(encoding)) {
    SetUp(encoding);
  }

  Decoded Decode(CodeBytes text) override {
    if (text.size() < 2) return {};
    const char16_t first = UnitAt(text, 0, order_);
    const bool standsAlone =
        text.size() < 4 || !(MayJoinCluster(first) || MayJoinCluster(UnitAt(text, 2, order_)));
    const size_t length = standsAlone ? 2 : GetFirstClusterLength(text, order_);
    const bool verticalForm = length > 2 && UnitAt(text, length - 2, order_) == kVerticalFormTag;
    const Cluster cluster = {text.first(length), first, verticalForm};
    uint32_t glyph = IsHighSurrogate(first) ? DecodePair(cluster) : 0;
    if (!glyph) glyph = (this->*decode_)(cluster);
    Blank blank = IsDefaultIgnorable(CharacterOf(cluster)) ? Blank::Hidden : Blank::None;
    if (IsMissing(glyph) && cluster.IsOneUnit()) {
      glyph = DecodeUsualForm(first, glyph);
      if (!IsMissing(glyph)) blank = SpaceOfOwnWidth(first);
    }
    return {glyph, static_cast<uint32_t>(length), blank};
  }

  bool UsesCMap() const override { return FontDecoder::UsesCMap() || codePageCMap_; }

 private:
  using Self = UniStringDecoder;
  using Procedure = uint32_t (Self::*)(const Cluster&);

  // ---- Set-up ----

  bool TranscodeTo(int32_t codePage) {
    const Status status = GetTranscoder(encodingCodePage_, codePage, transcoder_);
    if (status == Status::Refused) throw std::bad_alloc();
    return status == Status::Ok;
  }

  // A CJK font's Macintosh subtable has glyphs that only sequences reach.
  void UseMacintoshSubtable() {
    macSubtable_ = CopyMacintoshCJKSubtable(font_);
    if (macSubtable_ && TranscodeTo(ScriptToCodePage(script_, CodePageKind::Macintosh))) {
      variantScript_ = script_;
    } else {
      macSubtable_.reset();
    }
  }

  void SetUpType1(const KJEncoding&) override {
    privateUseGlyphs_ = ByteMap(key::kj_defaulttype1bytemap);
    if (!privateUseGlyphs_) return;
    UseSubtable(CopyUnicodeSubtable(font_));
    UseMacintoshSubtable();
    glyphsByName_ = UnicodeType1Decoder::Of(font_);
    decode_ = &Self::DecodeUnicodeThenName;
    if (fontCodePage_ != codepage::kDingbatsFont || subtable_) return;
    Required(TranscodeTo(codepage::kDingbatsFont));
    decode_ = &Self::DecodeUnicodeDingbats;
  }

  void SetUpTrueType(const KJEncoding& encoding) override {
    UseChosenSubtable(encoding);
    const CmapIds ids = subtable_->Ids();
    if (ids.IsUnicode()) {
      UseMacintoshSubtable();
      decode_ = &Self::DecodeUnicodeThenName;
    } else if (ids.IsSymbol() && IsSymbolFamily(font_)) {
      Required(TranscodeTo(codepage::kSymbolFont));
      decode_ = &Self::DecodeUnicodeSymbolCodePage;
    } else if (ids.IsSymbol() && !bidiCharSet_) {
      decode_ = &Self::DecodeUnicodeSymbol;
    } else if (ids.IsSymbol() && symbolHighByte_ == 0) {
      decode_ = &Self::DecodeUnicodeCmap;
    } else if (bidiCharSet_ && !ids.IsWindowsCJK() && !ids.IsMacintoshCJK()) {
      SetUpCodePageTable();
      decode_ = &Self::DecodeUnicodeCodePageTable;
    } else if (script_ == KJScriptRoman && (glyphsByName_ = UnicodeType1Decoder::Of(font_))) {
      decode_ = &Self::DecodeUnicodeByName;
    } else {
      // A Macintosh subtable that says "Roman" may hold any single-byte script.
      const bool isOfFontScript = ids.IsMacintosh() && ids.encoding == KJScriptRoman;
      Required(TranscodeTo(isOfFontScript ? ScriptToCodePage(script_, CodePageKind::Macintosh)
                                          : CmapIdsToCodePage(ids.platform, ids.encoding)));
      decode_ = &Self::DecodeUnicodeTranscoded;
    }
  }

  void SetUpCID(const KJEncoding&) override {
    if (!UseSubtable(CopyUnicodeSubtable(font_))) {
      cmap_ = FindUnicodeCMap(font_,
                              vertical_ ? UnicodeCMapForm::Vertical : UnicodeCMapForm::Horizontal);
      utf16CMap_ = FindUTF16CMap(font_);
    }
    UseMacintoshSubtable();
    if (!macSubtable_ && TranscodeTo(fontCodePage_)) {
      codePageCMap_ = FindCMapForCodePage(font_, fontCodePage_, vertical_, /*strict=*/true);
    }
    Required(subtable_ || cmap_ || macSubtable_ || codePageCMap_);
    decode_ = &Self::DecodeUnicodeViaCMaps;
  }

  void SetUpSystemFont(const KJEncoding&) override {
    CMapObj* fontCMap = IsCJKScript(script_) ? FindOwnCMap(font_) : nullptr;
    CMapObj* codePageCMap = FindCMapForCodePage(font_, fontCodePage_, false, /*strict=*/true);
    Required(TranscodeTo(fontCodePage_));
    decode_ = &Self::DecodeUnicodeRawCodes;
    if (!fontCMap || !codePageCMap || fontCMap == codePageCMap) return;
    cmap_ = Required(FindUnicodeCMap(font_, UnicodeCMapForm::Horizontal));
    reverseCMap_ = NewRevcmapCMap(*fontCMap);
    decode_ = &Self::DecodeUnicodeToFontCMap;
  }

  void SetUpRearranged(const KJEncoding&) override {
    Required(UseRearrangedProgram());
    CMapObj& fontCMap = *Required(FindOwnCMap(font_, vertical_));
    decode_ = &Self::DecodeUnicodeIdentityRearranged;
    if (fontCMap.IsIdentity()) return;
    // A rearranged font's codes are those of its CMap, whatever the script of its first component.
    toFontCodes_ = Recoder({encodingCodePage_}, CharacterSet::OfCMap(&fontCMap));
    SetRearrangedFlags(fontCMap);
    decode_ = &Self::DecodeUnicodeRearranged;
  }

  // ---- Procedures ----

  Code Transcoded(const Cluster& cluster) const {
    return transcoder_.TranscodeCharacter(cluster.bytes);
  }
  // Whether to look a cluster that the Unicode subtable lacks up in the Macintosh subtable. That
  // helps for sequences. For a single character the Macintosh subtable has at best a sign that
  // contains it, such as a circled letter.
  bool AsksMacintosh(const Cluster& cluster) const {
    return macSubtable_ && !(subtable_ && cluster.IsOneUnit());
  }

  // 0 where the cluster is a sequence of characters.
  char32_t CharacterOf(const Cluster& cluster) const {
    const size_t units = cluster.bytes.size() / 2 - cluster.verticalForm;
    if (units == 1) return cluster.first;
    const char16_t low = UnitAt(cluster.bytes, 2, order_);
    const bool isPair = units == 2 && IsHighSurrogate(cluster.first) && IsLowSurrogate(low);
    return isPair ? CharacterOfPair(cluster.first, low) : 0;
  }

  // 0 where the cluster is more than a pair, or the font lacks its character.
  uint32_t DecodePair(const Cluster& cluster) {
    const char32_t character = CharacterOf(cluster);
    if (character <= 0xFFFF) return 0;
    if (!supplementary_) supplementary_ = SupplementaryCharactersOf(font_);
    return FinishGlyph(supplementary_->GlyphOf(character), cluster.verticalForm);
  }

  uint32_t DecodeUsualForm(char16_t value, uint32_t missing) {
    while ((value = UsualForm(value))) {
      const Code code = Code::TwoBytes(value);
      const Code unit = order_ == ByteOrder::HighFirst ? code : code.Swapped();
      const uint32_t glyph = (this->*decode_)({unit.Bytes(), value, false});
      if (!IsMissing(glyph)) return glyph;
    }
    return missing;
  }

  uint32_t DecodeNothing(const Cluster&) { return 0; }

  uint32_t DecodeUnicodeCmap(const Cluster& cluster) {
    if (!subtable_ || !(cluster.IsOneUnit() || cluster.verticalForm)) return 0;
    return GlyphOfUnit(cluster.first, cluster.verticalForm);
  }

  uint32_t DecodeUnicodeThenName(const Cluster& cluster) {
    if (const uint32_t glyph = DecodeUnicodeCmap(cluster)) return glyph;
    if (const Code code = AsksMacintosh(cluster) ? Transcoded(cluster) : Code()) {
      return DecodeByCmap(*macSubtable_, code, cluster.verticalForm);
    }
    if (!cluster.IsOneUnit()) return notdefGlyph_;
    const uint32_t named = DecodeByGlyphName(cluster.first);
    if (named != notdefGlyph_ && named != 0) return named;

    char16_t twin = 0;
    if (font_.technology() == Technology::TrueType) twin = Partner(kGreekAndSigns, cluster.first);
    if (!twin && fontCodePage_ == codepage::kSymbolFont)
      twin = Partner(kSymbolFontTwins, cluster.first);
    if (!twin) return named;
    const uint32_t glyph = subtable_ ? FinishGlyph(IndexOfUnit(twin)) : 0;
    return glyph ? glyph : DecodeByGlyphName(twin);
  }

  uint32_t DecodeUnicodeByName(const Cluster& cluster) {
    return cluster.IsOneUnit() ? DecodeByGlyphName(cluster.first) : notdefGlyph_;
  }

  uint32_t DecodeUnicodeSymbol(const Cluster& cluster) {
    return cluster.IsOneUnit() ? DecodeSymbolCmap(cluster.first) : 0;
  }

  uint32_t DecodeUnicodeSymbolCodePage(const Cluster& cluster) {
    const Code code = Transcoded(cluster);
    return code ? DecodeSymbolHighByte(code.First()) : 0;
  }

  // The glyph names of dingbats don't tell their characters, so the font's built-in encoding is
  // used.
  uint32_t DecodeUnicodeDingbats(const Cluster& cluster) {
    const bool isCode = cluster.IsOneUnit() && cluster.first >> 8 == 0xE0;
    const Code code = isCode ? Code::OneByte(cluster.first) : Transcoded(cluster);
    return code ? (*privateUseGlyphs_)[code.First()] : notdefGlyph_;
  }

  uint32_t DecodeUnicodeCodePageTable(const Cluster& cluster) {
    return cluster.IsOneUnit() ? DecodeByCodePageTable(cluster.first) : notdefGlyph_;
  }

  uint32_t DecodeUnicodeTranscoded(const Cluster& cluster) {
    const Code code = Transcoded(cluster);
    return DecodeRawCode(code) ? DecodeByCmap(*subtable_, code, cluster.verticalForm) : 0;
  }

  uint32_t DecodeUnicodeRawCodes(const Cluster& cluster) {
    const Code code = Transcoded(cluster);
    return code ? DecodeRawCode(code) : notdefGlyph_;
  }

  uint32_t CIDOf(const Cluster& cluster) {
    return cmap_ && cluster.IsOneUnit()
               ? cmap_->MapCode(Code::TwoBytes(cluster.first).Bytes()).CID()
               : 0;
  }

  // The CID of a character that the UCS-2 CMap lacks.
  uint32_t CIDByUTF16(const Cluster& cluster) {
    const char32_t character = utf16CMap_ && !cluster.verticalForm ? CharacterOf(cluster) : 0;
    if (character == 0) return 0;
    CodeRun text(Code::TwoBytes(cluster.first));
    if (character > 0xFFFF) text.Append(Code::TwoBytes(UnitAt(cluster.bytes, 2, order_)).Bytes());
    return utf16CMap_->MapCode(text.Bytes()).CID();
  }

  uint32_t DecodeUnicodeViaCMaps(const Cluster& cluster) {
    if (const uint32_t glyph = DecodeUnicodeCmap(cluster)) return glyph;
    if (const uint32_t cid = CIDInFont(CIDOf(cluster))) return cid;
    if (const uint32_t cid = CIDInFont(CIDByUTF16(cluster))) return cid;
    if (AsksMacintosh(cluster))
      return DecodeByCmap(*macSubtable_, Transcoded(cluster), cluster.verticalForm);
    const Code code = codePageCMap_ ? Transcoded(cluster) : Code();
    if (const uint32_t cid = code ? CIDInFont(codePageCMap_->MapCode(code.Bytes()).CID()) : 0)
      return cid;
    const bool mayBeControl = cmap_ && cluster.IsOneUnit();
    return mayBeControl ? CIDInFont(cmap_->NotdefCIDOf(Code::TwoBytes(cluster.first).Bytes())) : 0;
  }

  // For a system font whose codes are not those of its code page.
  uint32_t DecodeUnicodeToFontCMap(const Cluster& cluster) {
    const uint32_t cid = CIDOf(cluster);
    if (const Code code = cid ? reverseCMap_->GetCode(cid, true).code : Code()) {
      return DecodeRawCode(Variant(code));
    }
    const bool isUserCode = script_ == KJScriptJapanese && IsShiftedUserCode(cluster.first);
    return isUserCode ? DecodeRawCode(Transcoded(cluster)) : 0;
  }

  uint32_t DecodeUnicodeRearranged(const Cluster& cluster) {
    const CodeRun run = toFontCodes_.Recode(cluster.bytes);
    const Code code = Variant(Code::Head(run.Bytes()), cluster.verticalForm);
    return code ? DecodeRearranged(code.Bytes()).glyph : 0;
  }

  uint32_t DecodeUnicodeIdentityRearranged(const Cluster& cluster) {
    return DecodeRearranged(Code::TwoBytes(cluster.first).Bytes()).glyph;
  }

  const ByteOrder order_;
  Procedure decode_ = &Self::DecodeNothing;
  Transcoder transcoder_;
  Recoder toFontCodes_;  // of a rearranged font
  std::unique_ptr<CmapSubtable> macSubtable_;
  std::optional<SupplementaryCharacters> supplementary_;  // read when a text has one
  CMapObj* codePageCMap_ = nullptr;
  CMapObj* utf16CMap_ = nullptr;
};

}  // namespace

StringDecoder* NewUniStringDecoder(const DecoderKey& key, const KJEncoding& encoding) {
  return new UniStringDecoder(key, encoding);
}

}  // namespace kerjet
