// Re-encodes a text so that, drawn with the translator's font, it shows the same glyphs. There are
// four ways to do it:
//
//   transcoding   by mapping files alone, on request
//   glyph path    where UTF-16 or two character collections are involved: recodes the character. If
//                 that shows another glyph in the font, looks for the glyph's code instead
//   CMap path     for CJK fonts: recodes the character or, if that can't be done, its CID
//   direct path   for the rest: recodes the character, or keeps the code, if that shows the same
//                 glyph; if not, looks for the glyph's code
#include <algorithm>

#include "character_properties.h"
#include "cjk_codes.h"
#include "cmap_choice.h"
#include "code_page_cutter.h"
#include "code_pages.h"
#include "font_queries.h"
#include "glyph_coder.h"
#include "recoder.h"
#include "string_decoder.h"
#include "translation_loop.h"
#include "translator.h"

namespace kerjet {
namespace {

// The data of one call, which all paths share.
struct Job {
  KJFontDict& font;
  const KJEncoding& source;
  const KJEncoding& target;
  GlyphCoder& coder;
  uint32_t flags;

  bool AllowsEquivalents() const { return flags & KJTranslateEquivalents; }
  bool IsSystemFont() const { return font.technology() == Technology::System; }

  // The first code of a Unicode text, high byte first.
  Code SourceUnit(CodeBytes text) const {
    return text.size() < 2 ? Code() : Code::TwoBytes(UnitAt(text, 0, ByteOrderOf(source)));
  }
  Code InTargetOrder(Code code) const {
    return ByteOrderOf(target) == ByteOrder::LowFirst ? code.Swapped() : code;
  }
  // The target's code for a value that stands for the same character in every encoding.
  Code Plain(unsigned value) const {
    const Code wide = InTargetOrder(Code::TwoBytes(value));
    const bool isWide = IsUnicodeText(target) ||
                        GetStringDecoder(font, &target)->Decode(wide.Bytes()).used == wide.Length();
    return isWide ? wide : Code::OneByte(value);
  }
};

bool Decodes(StringDecoder& decoder, CodeBytes code, uint32_t glyph) {
  // At the end of a text, one byte passes for a code even where codes have two.
  const uint8_t byteAmidText[] = {code[0], 0};
  const Decoded decoded = decoder.Decode(code.size() == 1 ? CodeBytes(byteAmidText) : code);
  return decoded.glyph == glyph && decoded.used == code.size();
}

// Converts between the characters of the two encodings. The Recoder is empty when an encoding
// doesn't tell its characters.
Recoder RecoderOf(const Job& job, const StringDecoder& from, const StringDecoder& to) {
  const auto isSymbolic = [](const StringDecoder& decoder) {
    return decoder.EncodingCodePage() == codepage::kSymbolFont ||
           decoder.EncodingCodePage() == codepage::kDingbatsFont;
  };
  // The codes of a pi font (a font of symbols) don't stand for the characters of its code page. The
  // codes of Unicode text and of CMaps do stand for characters.
  const bool isPiFont = job.font.script == KJScriptRoman &&
                        !HasCodePage(job.font, codepage::kWestern) && !isSymbolic(from) &&
                        !isSymbolic(to);
  const auto hasCharacters = [](const KJEncoding& encoding) {
    return IsUnicodeText(encoding) || (encoding.usesCMap && encoding.cmapName);
  };
  const bool isCharacterText = hasCharacters(job.source) && hasCharacters(job.target);
  if ((isPiFont || job.IsSystemFont()) && !isCharacterText) return {};
  return {CharacterSet::Of(job.source, job.font), CharacterSet::Of(job.target, job.font)};
}

class GlyphPath {
 public:
  explicit GlyphPath(const Job& job)
      : job_(job),
        from_(GetStringDecoder(job.font, &job.source)),
        to_(GetStringDecoder(job.font, &job.target)) {
    recoder_ = RecoderOf(job, *from_, *to_);
    if (IsUnicodeText(job.target)) {
      spaceGlyph_ = to_->Decode(job.Plain(' ').Bytes()).glyph;
      returnGlyph_ = to_->Decode(job.Plain('\r').Bytes()).glyph;
    }
  }

  TranslationStep operator()(CodeBytes rest) {
    const Decoded decoded = from_->Decode(rest);
    return {Translate(rest.first(decoded.used), decoded.glyph), decoded.used};
  }

 private:
  CodeRun Translate(CodeBytes code, uint32_t glyph) {
    if (job_.flags & (KJTranslateControls | KJTranslateEquivalents)) {
      if (const std::optional<uint8_t> control = ControlCode(code, glyph)) {
        // An identity CMap would show it as the letter that has its value as CID.
        if (IsCJKScript(job_.font.script) && IsIdentityEncoding(job_.target)) return {};
        return {job_.Plain(*control), !(job_.flags & KJTranslateControls)};
      }
    }
    const CodeRun run = TranslateCharacter(code, glyph);
    return IsUnwanted(run) ? CodeRun() : run;
  }

  bool IsUnwanted(const CodeRun& run) const {
    return job_.flags & KJTranslateVisibleOnly && job_.target.IsUTF16() &&
           run.Bytes().size() == 2 &&
           !IsVisibleCharacter(UnitAt(run.Bytes(), 0, ByteOrderOf(job_.target)));
  }

  CodeRun TranslateCharacter(CodeBytes code, uint32_t glyph) {
    const CodeRun transcoded = Recoded(code, glyph);
    if (glyph == from_->NotdefGlyph()) return transcoded;
    const bool decomposes = job_.flags & KJTranslateDecompose;
    if (transcoded && !decomposes && IsFaithful(code, transcoded, glyph)) return transcoded;

    const CodeRun byGlyph = job_.coder.Translate(glyph, job_.flags);
    if (!byGlyph) return transcoded;
    if (IsBackslash(code, transcoded)) return Code::OneByte('\\');
    const Code variant = MacintoshVariant(byGlyph, glyph);
    return variant ? CodeRun(variant, byGlyph.equivalent) : byGlyph;
  }

  // The target's code for the same character. Without a recoder, only controls are known to be the
  // same, and not in every target: some have CIDs or letters at these codes.
  CodeRun Recoded(CodeBytes code, uint32_t glyph) const {
    if (recoder_) return recoder_.Recode(code);
    const bool keepsControls =
        IsUnicodeText(job_.target) || IsPredefinedEncoding(job_.target, KJEncodingFont);
    const std::optional<uint8_t> control = keepsControls ? ControlCode(code, glyph) : std::nullopt;
    return control ? job_.Plain(*control) : Code();
  }

  std::optional<uint8_t> ControlCode(CodeBytes code, uint32_t glyph) const {
    // In text of a code page, control codes are controls, whatever glyph the font has for them.
    const bool isBlank = glyph == from_->NotdefGlyph() || glyph == spaceGlyph_ ||
                         glyph == returnGlyph_ || job_.source.kind != EncodingKind::Custom;
    const bool isCandidate = IsUnicodeText(job_.source)
                                 ? code.size() == 2
                                 : code.size() == 1 && (isBlank || job_.IsSystemFont());
    const unsigned value = code.size() == 2 ? job_.SourceUnit(code).Value() : code[0];
    if (!isCandidate || !IsControlCode(value)) return std::nullopt;
    return value;
  }

  // The character, if one of the two sides is Unicode; else 0.
  char16_t CharacterOf(CodeBytes code, const CodeRun& transcoded) const {
    if (IsUnicodeText(job_.source)) return job_.SourceUnit(code).Value();
    return IsUnicodeText(job_.target) ? UnitAt(transcoded.Bytes(), 0, ByteOrderOf(job_.target)) : 0;
  }

  bool IsFaithful(CodeBytes code, const CodeRun& transcoded, uint32_t glyph) {
    // The Symbol font's glyphs for these have a better value.
    constexpr std::u16string_view kSecondValues = u"\u00B5\u2126\u2206\u220B\u2329\u232A";
    // Fonts often show these characters by a different glyph in each encoding, which is no error.
    constexpr std::u16string_view kAlwaysRight = u" \u00A0\u00AD\u6602\u663B";
    constexpr std::u16string_view kRightInCJKFonts = u"|\u00A2\u00A3\u00AC\u2010\u2014\u2121\u3000";
    const auto isIn = [&](std::u16string_view set) {
      return set.find(CharacterOf(code, transcoded)) != set.npos;
    };
    if (!Decodes(*to_, transcoded.Bytes(), glyph)) {
      return isIn(kAlwaysRight) || (IsCJKScript(job_.font.script) && isIn(kRightInCJKFonts));
    }
    return !(from_->EncodingCodePage() == codepage::kSymbolFont &&
             job_.font.technology() == Technology::TrueType && isIn(kSecondValues));
  }

  // Japanese and Korean fonts draw code 0x5C as their currency sign, yet it is the backslash.
  bool IsBackslash(CodeBytes code, const CodeRun& transcoded) {
    const int32_t codePage = to_->EncodingCodePage();
    return (codePage == codepage::kShiftJIS || codePage == codepage::kKorean) &&
           IsUnicodeText(job_.source) && job_.SourceUnit(code).Value() == '\\' && transcoded &&
           to_->Decode(transcoded.Bytes()).glyph != to_->NotdefGlyph();
  }

  // The Macintosh and Windows disagree about the values of a few CJK signs.
  Code MacintoshVariant(const CodeRun& result, uint32_t glyph) {
    static constexpr CodePair kMacValues[] = {{0xFF5E, 0x301C}, {0x2225, 0x2016}, {0xFF0D, 0x2212}};
    const int32_t codePage = from_->EncodingCodePage();
    std::span<const CodePair> values;
    if (codePage == codepage::kMacJapanese) values = kMacValues;
    if (codePage == codepage::kMacSimplifiedChinese || codePage == codepage::kMacKorean)
      values = {kMacValues, 1};
    if (!IsUnicodeText(job_.target) || result.Bytes().size() != 2) return {};
    const uint16_t value = Replacement(values, UnitAt(result.Bytes(), 0, ByteOrderOf(job_.target)));
    return value && Decodes(*to_, job_.Plain(value).Bytes(), glyph) ? job_.Plain(value) : Code();
  }

  const Job& job_;
  Locked<StringDecoder> from_;
  Locked<StringDecoder> to_;
  Recoder recoder_;
  std::optional<uint32_t> spaceGlyph_;
  std::optional<uint32_t> returnGlyph_;
};

class CMapPath {
 public:
  CMapPath(const Job& job, CMapObj& sourceCMap)
      : job_(job),
        cmap_(sourceCMap),
        cutter_(job.source, job.font),
        recoder_(CharactersOf(job.source, job.font), CharactersOf(job.target, job.font)),
        script_(job.font.script) {
    const int32_t codePage = GetEncodingCodePage(job.source, &job.font);
    if (codePage == codepage::kShiftJIS) lastUserLead_ = 0xF9;
    if (codePage == codepage::kMacJapanese || codePage == codepage::kMacJapanese83pv)
      lastUserLead_ = 0xFC;
  }

  TranslationStep operator()(CodeBytes rest) const {
    if (!IsUnicodeText(job_.source)) return FromCode(rest);
    const Code unit = job_.SourceUnit(rest);
    return {unit ? FromUnicode(unit) : CodeRun(), 2};
  }

 private:
  // This path has UCS-2 with the high byte first.
  static CharacterSet CharactersOf(const KJEncoding& encoding, KJFontDict& font) {
    return IsUnicodeText(encoding) ? CharacterSet{codepage::kUnicode}
                                   : CharacterSet::Of(encoding, font);
  }

  bool TargetKeepsASCII(uint8_t code) const { return job_.coder.CMapOfTarget()->KeepsASCII(code); }

  CodeRun FromUnicode(Code unit) const {
    const char16_t value = unit.Value();
    if (IsUnicodeText(job_.target)) return job_.InTargetOrder(unit);
    if (value < 0x80 && value != '\\' && TargetKeepsASCII(value)) return Code::OneByte(value);
    if (script_ == KJScriptJapanese && IsShiftedUserCode(value))
      return Code::TwoBytes(value + kUserCodeShift);

    const uint16_t privateCID = CIDOfPrivateUse(script_, value);
    if (const CodeRun run =
            Translated(unit.Bytes(), privateCID ? privateCID : cmap_.MapCode(unit.Bytes()).CID()))
      return run;
    const bool isBackslash = value == '\\' || value == CurrencySignOf(script_);
    return isBackslash && TargetKeepsASCII('\\') ? Code::OneByte('\\') : Code();
  }

  TranslationStep FromCode(CodeBytes rest) const {
    const bool toUnicode = IsUnicodeText(job_.target);
    const uint8_t first = rest[0];
    if (toUnicode && first < 0x80 && cmap_.KeepsASCII(first)) {
      return {job_.Plain(first == '\\' && lastUserLead_ ? CurrencySignOf(script_) : first), 1};
    }
    if (toUnicode && rest.size() > 1 && first >= 0xF0 && first <= lastUserLead_) {
      return {job_.Plain(Code::Head(rest).Value() - kUserCodeShift), 2};
    }
    MappedCode mapped = cmap_.MapCode(rest);
    if (const size_t length = cutter_ ? cutter_.LengthOf(rest) : mapped.length;
        length != mapped.length) {
      mapped = {std::nullopt, static_cast<uint32_t>(length)};
    }
    CodeRun run = Translated(rest.first(mapped.length), mapped.CID());
    const char16_t privateUse = !run && toUnicode ? PrivateUseOfCID(script_, mapped.CID()) : 0;
    if (privateUse) run = job_.Plain(privateUse);
    return {run, mapped.length};
  }

  // Characters may share a CID, so the way back from it may lead to another one.
  CodeRun Translated(CodeBytes code, uint32_t cid) const {
    const CodeRun recoded = recoder_.Recode(code);
    if (recoded && !IsUnicodeText(job_.target)) return CodeRun(recoded.Bytes());
    if (recoded.Bytes().size() == 2) return job_.InTargetOrder(Code::Head(recoded.Bytes()));
    if (cid == 0) return {};
    const ReverseCode found = job_.coder.CodesOfCIDs()->GetCode(cid, job_.AllowsEquivalents());
    return {job_.InTargetOrder(found.code), found.substituted};
  }

  const Job& job_;
  CMapObj& cmap_;
  const CodePageCutter cutter_;
  const Recoder recoder_;
  const int32_t script_;
  uint8_t lastUserLead_ = 0;  // of Shift-JIS text
};

class DirectPath {
 public:
  explicit DirectPath(const Job& job)
      : job_(job),
        from_(GetStringDecoder(job.font, &job.source)),
        to_(GetStringDecoder(job.font, &job.target)),
        recoder_(RecoderOf(job, *from_, *to_)) {}

  TranslationStep operator()(CodeBytes rest) {
    const Decoded decoded = from_->Decode(rest);
    return {Translate(rest.first(decoded.used), decoded.glyph), decoded.used};
  }

 private:
  CodeRun Translate(CodeBytes code, uint32_t glyph) {
    const bool fromUnicode = IsUnicodeText(job_.source);
    const bool toUnicode = IsUnicodeText(job_.target);
    const Code own = fromUnicode ? job_.SourceUnit(code) : Code::Head(code);
    if (!own) return {};
    const CodeRun recoded = recoder_.Recode(code);
    const bool decomposes = job_.flags & KJTranslateDecompose;
    if (recoded && !decomposes && Decodes(*to_, recoded.Bytes(), glyph)) return recoded;
    const bool isMissing = glyph == from_->NotdefGlyph();
    if (!fromUnicode && !toUnicode && !(isMissing && recoder_) && Decodes(*to_, code, glyph))
      return CodeRun(code);
    // A font may have glyphs for the controls of an encoding of its own.
    const bool isControl =
        job_.source.kind != EncodingKind::Custom || (isMissing && job_.flags & KJTranslateControls);
    if (own.Value() < ' ' && isControl) return job_.Plain(own.Value());

    if (!isMissing) {
      if (const CodeRun run = job_.coder.Translate(glyph, job_.flags)) return run;
    }
    // A character that the font lacks is kept, if the target can encode it.
    const Technology technology = job_.font.technology();
    if (toUnicode && fromUnicode) return job_.Plain(own.Value());
    if (toUnicode && technology == Technology::Type1)
      return !recoder_                     ? job_.Plain(own.Value())
             : recoded.Bytes().size() == 2 ? recoded
                                           : CodeRun();
    const bool isPrintableASCII = own.Length() == 1 && own.Value() >= ' ' && own.Value() < 0x7F;
    const bool fallsBack = isPrintableASCII && job_.AllowsEquivalents() &&
                           technology == Technology::TrueType && job_.font.script == KJScriptRoman;
    return fallsBack ? job_.Plain(own.Value()) : Code();
  }

  const Job& job_;
  Locked<StringDecoder> from_;
  Locked<StringDecoder> to_;
  const Recoder recoder_;
};

class FontTranslator final : public KJTranslator {
 public:
  FontTranslator(KJFontDict& font, const KJEncoding& target, bool option)
      : font_(&font), target_(KeepEncoding(&target)), option_(option) {
    const Locked<KJTranslator> lock(this);
    Coder();
  }

  Conversion Translate(CodeBytes source, const KJEncoding* encoding, std::span<uint8_t> output,
                       uint32_t flags) override {
    const Locked<KJTranslator> lock(this);
    if (!encoding) encoding = GetPredefinedEncoding(KJEncodingPlatform);
    if (flags & KJTranslateByCodePage) return Transcode(source, *encoding, output, flags);

    GlyphCoder& coder = Coder();
    const Job job = {*font_, *encoding, *target_, coder, flags | kTranslateToLetters};
    const bool isCJK = IsCJKScript(font_->script);
    // A target by glyph names or a subtable has codes of its own in TrueType fonts only.
    const bool isIntoCMap = font_->technology() != Technology::TrueType || IsOfCMap(*target_);
    // A CJK font without CMaps for its collection can only be translated by its glyphs.
    const bool hasCIDs = coder.CodesOfCIDs() && IsOfCMap(*encoding) && isIntoCMap;
    if (target_->IsUTF16() || encoding->IsUTF16() || (isCJK && !hasCIDs)) {
      return TranslateEach(source, output, flags, GlyphPath(job));
    }
    if (!isCJK) return TranslateEach(source, output, flags, DirectPath(job));
    CMapObj* cmap = IsUnicodeText(*encoding) ? FindUnicodeCMap(*font_, UnicodeCMapForm::Horizontal)
                                             : FindCMapOfText(*font_, *encoding, false);
    if (cmap && CollectionOf(*cmap) == CollectionOf(*coder.CMapOfTarget())) {
      return TranslateEach(source, output, flags, CMapPath(job, *cmap));
    }
    if (!cmap && !font_->fontRecord.isSfnt) return {Status::NoTranslator};
    return TranslateEach(source, output, flags, GlyphPath(job));
  }

  CodeRun TranslateGlyph(uint32_t glyph, uint32_t flags) override {
    const Locked<KJTranslator> lock(this);
    return Coder().Translate(glyph, flags);
  }

  // The translator of a rearranged font has maps of a component, too, so any font's change makes it
  // stale.
  void Invalidate(const KJFontDict* font) noexcept override {
    stale_ |= !font || font == font_ || (font_ && font_->technology() == Technology::Rearranged);
  }
  void ForgetFont(const KJFontDict& font) noexcept override {
    if (&font != font_) return;
    font_ = nullptr;
    coder_.reset();
  }
  bool Purge() override { return std::exchange(coder_, nullptr) != nullptr; }

 private:
  GlyphCoder& Coder() {
    if (!font_ || !font_->IsUsable()) throw StatusError(Status::NoTranslator);
    if (std::exchange(stale_, false)) coder_.reset();
    if (!coder_) coder_ = std::make_unique<GlyphCoder>(*font_, *target_, option_);
    return *coder_;
  }

  // Whether the codes of a CJK font's text are those of a CMap. Others are glyph names, or the codes
  // of a subtable.
  bool IsOfCMap(const KJEncoding& text) const {
    if (text.cmapName) return true;
    if (font_->technology() == Technology::TrueType)
      return !text.matchesTrueTypeNames && CharacterSet::Of(text, *font_);
    return text.kind != EncodingKind::Custom || text.glyphNames.empty();
  }

  // The ordering of a CMap's CIDs; those of an identity CMap are the font's.
  Atom CollectionOf(const CMapObj& cmap) const {
    const CMapObj* ofFont =
        cmap.IsIdentity() ? FindUnicodeCMap(*font_, UnicodeCMapForm::Horizontal) : &cmap;
    return ofFont ? ofFont->Ordering() : Atom();
  }

  Conversion Transcode(CodeBytes source, const KJEncoding& encoding, std::span<uint8_t> output,
                       uint32_t flags) const {
    if (!font_) return {Status::NoTranslator};
    const int32_t from = GetEncodingCodePage(encoding, nullptr, font_->script);
    const int32_t to = GetEncodingCodePage(*target_, nullptr, font_->script);
    if (from == codepage::kNone || to == codepage::kNone) return {Status::NoTranslator};
    Transcoder transcoder;
    const Status status = GetTranscoder(from, to, transcoder);
    return status == Status::Ok ? transcoder.Transcode(source, output, flags) : Conversion{status};
  }

  KJFontDict* font_;  // null once it is deleted
  const std::shared_ptr<const KJEncoding> target_;
  const bool option_;
  bool stale_ = false;
  std::unique_ptr<GlyphCoder> coder_;
};

}  // namespace

std::unique_ptr<KJTranslator> NewTranslator(KJFontDict& font, const KJEncoding* target,
                                            bool option) {
  return MakeUnlocked<FontTranslator>(
      font, target ? *target : *GetPredefinedEncoding(KJEncodingPlatform), option);
}

}  // namespace kerjet
