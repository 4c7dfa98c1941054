// The decoder of single-byte and mixed-width text: custom, Macintosh and Windows encodings.
//
// The set-up picks a procedure by a series of tests whose order matters. Where every code is one
// byte of a known glyph, it fills a table instead. A code that finds no glyph that way is turned
// into its character, and gets the glyph that this has as UTF-16.
#include <algorithm>
#include <charconv>

#include "cjk_codes.h"
#include "cmap_choice.h"
#include "font_decoder.h"
#include "glyph_name_vectors.h"
#include "glyph_names.h"
#include "recoder.h"
#include "system_code_page.h"
#include "uni_translator.h"

namespace kerjet {
namespace {

// Tried when a value has no glyph: mostly the horizontal forms of vertical punctuation, and the
// values that Windows has for signs of the Macintosh.
constexpr CodePair kUnicodeFallbacks[] = {
    {0x0303, 0x007E}, {0x2016, 0x2225}, {0x201A, 0xFF0C}, {0x2035, 0xFF40}, {0x2212, 0xFF0D},
    {0x22EE, 0x2026}, {0x22EF, 0x2026}, {0x301C, 0xFF5E}, {0x302C, 0x3002}, {0xFE30, 0x2025},
    {0xFE31, 0x2015}, {0xFE32, 0x2010}, {0xFE33, 0xFF3F}, {0xFE35, 0xFF08}, {0xFE36, 0xFF09},
    {0xFE37, 0xFF5B}, {0xFE38, 0xFF5D}, {0xFE39, 0x3014}, {0xFE3A, 0x3015}, {0xFE3B, 0x3010},
    {0xFE3C, 0x3011}, {0xFE3D, 0x300A}, {0xFE3E, 0x300B}, {0xFE3F, 0x3008}, {0xFE40, 0x3009},
    {0xFE41, 0x300C}, {0xFE42, 0x300D}, {0xFE43, 0x300E}, {0xFE44, 0x300F},
};

// The glyph that a name like "g123" stands for; 0 for other names.
uint32_t NumberedGlyph(std::string_view name) {
  if (!name.starts_with('g')) return 0;
  uint16_t glyph = 0;
  const char* end = name.data() + name.size();
  return std::from_chars(name.data() + 1, end, glyph).ptr == end ? glyph : 0;
}

// The engine's encodings for the text strings of PDF files. They are no code page, and their names
// tell the characters.
bool IsPDFDocText(const KJEncoding& encoding) {
  return IsPredefinedEncoding(encoding, KJEncodingPDFDoc) ||
         IsPredefinedEncoding(encoding, KJEncodingPDFDocBuiltin);
}

class ByteStringDecoder final : public FontDecoder {
 public:
  ByteStringDecoder(const DecoderKey& key, const KJEncoding& encoding)
      : FontDecoder(key, encoding), characters_(CharacterSet::Of(encoding, font_)) {
    isIdentity_ = IsCJKScript(script_) && IsIdentityEncoding(encoding);
    if (isIdentity_) vertical_ = encoding.cmapName == atom::kIdentityV;
    if (IsForeignCMapText(encoding, font_)) {
      cmap_ = FindCMapObj(encoding.cmapName);
      decode_ = &Self::CutByCMap;
    } else if (IsPDFDocText(encoding) && font_.technology() != Technology::Type1) {
      FillTable([&](uint8_t byte) { return GlyphOfName(encoding.glyphNames[byte].view()); });
    } else if (encoding.codePage == kNoCodePage) {
      SetUp(encoding);
    } else if (const KJEncoding* same = EncodingOfCodePage(font_, encoding.codePage)) {
      SetUp(*same);
    } else {
      SetUpForeignCodePage(encoding.codePage);
    }
  }

  Decoded Decode(CodeBytes text) override {
    Decoded decoded = (this->*decode_)(text);
    if (!table_ && IsMissing(decoded.glyph)) {
      const uint32_t found = GlyphOfCode(text.first(decoded.used));
      if (found) decoded.glyph = found;
    }
    return decoded;
  }
  const GlyphTable* CodeTable() const override { return table_ ? &*table_ : nullptr; }
  bool UsesCMap() const override { return FontDecoder::UsesCMap() || translator_; }

 private:
  using Self = ByteStringDecoder;
  using Procedure = Decoded (Self::*)(CodeBytes);

  // ---- Set-up ----

  void SetUpForeignCodePage(int32_t codePage) {
    Required(font_.technology() <= Technology::CID);
    std::unique_ptr<CmapSubtable> unicode = CopyUnicodeSubtable(font_);
    if (!unicode && UseSubtable(CopyCodePageSubtable(font_, codePage))) {
      textScript_ = CodePageToScript(codePage);
      decode_ = subtable_->Format() == 2 ? &Self::DecodeBySubtable : &Self::DecodeLeadAware;
      return;
    }
    if (font_.technology() == Technology::CID) {
      cmap_ = FindCMapForCodePage(font_, codePage, vertical_, /*strict=*/true);
      decode_ = &Self::DecodeByCMap;
      if (cmap_) return;
    }
    Required(UseSubtable(std::move(unicode)));
    TranslateFromCodePage(codePage);
    if (GetCodePageUnicodeTable(codePage)) {
      FillTable([this](uint8_t byte) { return DecodeTranslated({&byte, 1}).glyph; });
      subtable_.reset();
    }
  }

  void SetUpType1(const KJEncoding& encoding) override {
    // Names serve one-byte codes only, and CJK text has others.
    if (IsCJKScript(script_) && encoding.kind != EncodingKind::Custom &&
        UseSubtable(CopyUnicodeSubtable(font_))) {
      return TranslateFromCodePage(encodingCodePage_);
    }
    Ref<AtomArrayObj> names;
    bool builtIn = encoding.glyphNames.empty();
    if (!builtIn && encoding.keepsBuiltIn) {
      const std::optional<int32_t> isStandard = font_.GetInt(key::usesstandardencoding);
      if (!isStandard) return;
      builtIn = !*isStandard;
    }
    if (builtIn && key_.option && GetCodePageKind(encodingCodePage_) == CodePageKind::Macintosh) {
      if (const auto subtable = CopyCodePageSubtable(font_, encodingCodePage_)) {
        return FillTable([&](uint8_t byte) { return subtable->GlyphOf(byte); });
      }
    }
    if (builtIn) {
      names = font_.Get<AtomArrayObj>(key::defaulttype1encoding);
      table_ = ByteMap(key::kj_defaulttype1bytemap);
      // OpenType fonts often come without an encoding of their own, and can't keep it.
      builtIn =
          !table_ || !std::ranges::all_of(*table_, [&](auto glyph) { return IsMissing(glyph); });
    }
    if (!builtIn) {
      names = encoding.glyphNames.empty() ? GlyphNameVector(NameVector::WinAnsi)
                                          : MakeRef<AtomArrayObj>(encoding.glyphNames);
      font_.DefineVal(key::kj_currentencodingvector, names, true);
      font_.UndefKey(key::kj_currenttype1bytemap);
      table_ = ByteMap(key::kj_currenttype1bytemap);
      font_.UndefKey(key::kj_currenttype1bytemap);
      font_.UndefKey(key::kj_currentencodingvector);
    }
    if (!table_) throw StatusError(Status::BadFont);
    // The platforms' encodings are characters. Names serve the others, and what these lack; but
    // fonts name the same character differently.
    for (size_t code = 0; code < table_->size(); ++code) {
      const uint8_t byte = code;
      uint32_t& glyph = (*table_)[code];
      const uint32_t ofCharacter = builtIn ? 0 : GlyphOfCode({&byte, 1});
      if (ofCharacter) glyph = ofCharacter;
      if (IsMissing(glyph) && names && code < names->items.size())
        glyph = GlyphOfName(names->items[code].view());
    }
    decode_ = &Self::DecodeByTable;
  }

  void SetUpTrueType(const KJEncoding& encoding) override {
    const std::optional<CmapChoice> choice = ChooseCmapSubtable(font_, encoding);
    if (choice) UseSubtable(CopyCmapSubtable(font_, choice->record.Ids()));
    const bool isCustom = encoding.kind == EncodingKind::Custom;
    if (encoding.matchesTrueTypeNames && (isCustom || !subtable_ || !subtable_->Ids().IsSymbol())) {
      return FillTableByNames(encoding);
    }
    const CmapIds ids = Required(subtable_.get())->Ids();
    const bool isText = characters_ && !bidiCharSet_ &&
                        (!isCustom || IsPredefinedEncoding(encoding, KJEncodingFont));
    if (isText && !ids.IsUnicode() && !ids.IsSymbol()) {
      // The subtable of a legacy encoding only has what the Unicode subtable lacks.
      std::unique_ptr<CmapSubtable> unicode = CopyUnicodeSubtable(font_);
      if (unicode && GetCodePageUnicodeTable(encodingCodePage_)) {
        return FillTable([this](uint8_t byte) {
          const uint32_t glyph = GlyphOfCode({&byte, 1});
          return glyph ? glyph : subtable_->GlyphOf(byte);
        });
      }
      if (unicode) {
        UseSubtable(std::move(unicode));
        return SetUpUnicodeSubtable(encoding);
      }
    }
    const bool plainBytes = encoding.cmap.option == 0;
    if (plainBytes && subtable_->Format() == 0 && !bidiCharSet_) {
      return FillTable([this](uint8_t byte) { return subtable_->GlyphOf(byte); });
    }

    // A host's own encoding gives the codes of its subtable, unless it names a CMap.
    const bool isHostCodes =
        isCustom && !IsPredefinedEncoding(encoding, KJEncodingFont) && !isIdentity_;
    if (!isHostCodes && ids.IsUnicode()) return SetUpUnicodeSubtable(encoding);
    if (!isHostCodes && plainBytes && ids.IsMacintosh() && subtable_->Format() == 6 &&
        IsSingleByteScript(ids.encoding)) {
      decode_ = &Self::DecodeLowByte;
    } else if (ids.IsSymbol()) {
      decode_ = &Self::DecodeSymbol;
      if (bidiCharSet_) SetUpBidi();
    } else if (ids.IsWindowsCJK() && (subtable_->Format() == 2 || subtable_->Format() == 4)) {
      textScript_ = CodePageToScript(CmapIdsToCodePage(ids.platform, ids.encoding));
      const bool isMacText =
          encoding.kind == EncodingKind::Macintosh && ids.IsWindows(CmapIds::kShiftJIS);
      decode_ = isMacText ? &Self::Decode83pv : &Self::DecodeLeadAware;
      if (isIdentity_) return DecodeCIDsThrough(FindOwnCMap(font_));
      GoByCharactersUnlessOf(textScript_, encoding);
    } else if (choice->throughCMap && ids.IsUnicode()) {
      TranslateToUnicode(encoding);
    } else {
      SetUpOtherSubtable(encoding);
    }
  }

  void SetUpUnicodeSubtable(const KJEncoding& encoding) {
    if (isIdentity_)
      return DecodeCIDsThrough(FindUnicodeCMap(font_, UnicodeCMapForm::ForReversing));
    const std::optional<KJLogFont>& logFont = font_.fontRecord.logFont;
    const bool isCJK = IsCJKScript(script_);  // the system has no other code pages
    if (!logFont || !isCJK || encoding.kind == EncodingKind::Macintosh)
      return TranslateToUnicode(encoding);
    system_.emplace(logFont->charSet);
    decode_ = &Self::DecodeBySystem;
  }

  void SetUpOtherSubtable(const KJEncoding& encoding) {
    if (isIdentity_) return DecodeCIDsThrough(FindOwnCMap(font_));
    const CmapIds ids = subtable_->Ids();
    decode_ = &Self::DecodeBySubtable;
    if (IsForeignToMacJapanese(encoding, ids)) {
      cmap_ = Required(FindCMapObj(encoding.cmapName));
      reverseCMap_ = NewRevcmapCMap(*Required(FindOwnCMap(font_)));
      decode_ = &Self::DecodeRKSJThroughCMap;
    } else if (ids.IsMacintoshCJK()) {
      GoByCharactersUnlessOf(ids.encoding, encoding);
    } else if (bidiCharSet_ && !ids.IsUnicode()) {
      SetUpBidi();
    }
  }

  // The codes of a CMap mean nothing to a subtable of another script's.
  void GoByCharactersUnlessOf(int32_t script, const KJEncoding& encoding) {
    const bool isCMapText = characters_ && encoding.cmapName;
    if (!isCMapText || CodePageToScript(characters_.codePage) == script) return;
    cmap_ = Required(FindCMapObj(encoding.cmapName));
    decode_ = &Self::CutByCMap;
  }

  void SetUpBidi() {
    translator_ = Required(GetSharedUnicodeTranslator(encodingCodePage_));
    SetUpCodePageTable();
    decode_ = &Self::DecodeTranslateToCodePage;
  }

  void SetUpCID(const KJEncoding& encoding) override {
    if (key_.option && PrefersMacintoshSubtable(encoding) &&
        UseSubtable(CopyCodePageSubtable(font_, encodingCodePage_))) {
      decode_ = &Self::DecodeBySubtable;
      return;
    }
    // A code page's CMap knows fewer characters than the font, and its Latin may be half as wide as
    // that of Unicode. It has the vertical forms, though.
    std::unique_ptr<CmapSubtable> unicode = CopyUnicodeSubtable(font_);
    const bool byCharacter = unicode && characters_ && !encoding.cmapName && !vertical_;
    cmap_ = byCharacter ? nullptr : FindCMapOfText(font_, encoding, vertical_);
    decode_ = &Self::DecodeByCMap;
    if (cmap_) return;
    if (!UseSubtable(std::move(unicode))) {
      cmap_ = Required(GetCMapForEncoding(font_, encoding, codepage::kNone, vertical_));
      return;
    }
    const bool isWindowsCJK = IsCJKScript(script_) && encodingCodePage_ == fontCodePage_;
    if (encoding.cmapName || !isWindowsCJK) return TranslateToUnicode(encoding);
    textScript_ = script_;
    system_.emplace(CharSetOfScript(script_));
    decode_ = &Self::DecodeBySystem;
  }

  bool PrefersMacintoshSubtable(const KJEncoding& encoding) const {
    static constexpr std::pair<int32_t, std::string_view> kSameAsSubtable[] = {
        {codepage::kMacJapanese, "83pv-RKSJ-H"},
        {codepage::kMacSimplifiedChinese, "GBpc-EUC-H"},
        {codepage::kMacKorean, "KSCpc-EUC-H"},
        {codepage::kMacTraditionalChinese, "B5pc-EUC-H"}};
    return std::ranges::any_of(kSameAsSubtable, [&](const auto& row) {
      return row.first == encodingCodePage_ &&
             (!encoding.cmapName || encoding.cmapName.view() == row.second);
    });
  }

  void SetUpSystemFont(const KJEncoding& encoding) override {
    if (IsSingleByteScript(script_)) {
      const bool isFontCode = !characters_ || characters_.codePage == fontCodePage_;
      return FillTable([&](uint8_t byte) -> uint32_t {
        return isFontCode ? byte : GlyphOfCode({&byte, 1});
      });
    }
    decode_ = &Self::DecodeRawCodes;
    if (!isIdentity_) return GoByCharactersUnlessOf(script_, encoding);
    reverseCMap_ = NewRevcmapCMap(*Required(FindOwnCMap(font_)));
    decode_ = &Self::DecodeIdentityRaw;
  }

  void SetUpRearranged(const KJEncoding& encoding) override {
    Required(UseRearrangedProgram());
    CMapObj* fontCMap = FindOwnCMap(font_, vertical_);
    const bool isCodePage =
        encoding.kind != EncodingKind::Custom || encoding.codePage != kNoCodePage;
    if (fontCMap && isCodePage && GetCodePageUnicodeTable(characters_.codePage)) {
      return FillTable([this](uint8_t byte) { return GlyphOfCode({&byte, 1}); });
    }
    cmap_ = FindCMapOfText(font_, encoding, vertical_);
    if (!cmap_ && !encoding.cmapName && fontCMap && rearranged_->FirstFont()) {
      cmap_ = FindOwnCMap(*rearranged_->FirstFont(), vertical_);
    }
    decode_ = &Self::DecodeByProgram;
    if (cmap_ == fontCMap) return;
    if (!cmap_) {
      // The text is of another script than the font's codes.
      Required(static_cast<bool>(characters_));
      decode_ = &Self::DecodeNothing;
      return;
    }
    // Under an identity CMap the font's codes are Unicode values.
    CMapObj* codes = Required(fontCMap)->IsIdentity()
                         ? FindUnicodeCMap(font_, UnicodeCMapForm::ForReversing)
                         : fontCMap;
    decode_ = &Self::DecodeRearrangedText;
    // The CIDs of another collection are other characters.
    if (characters_ && (!codes || codes->Ordering() != cmap_->Ordering())) return;
    reverseCMap_ = NewRevcmapCMap(*Required(codes), /*keepDuplicates=*/true);
    SetRearrangedFlags(*fontCMap);
    userCodesArePrivateUse_ = fontCMap->IsIdentity() && script_ == script::kJapanese;
  }

  // The text is made of CIDs, which `cmap` turns back into the codes of the subtable.
  void DecodeCIDsThrough(CMapObj* cmap) {
    reverseCMap_ = NewRevcmapCMap(*Required(cmap));
    decode_ = &Self::DecodeIdentityToUnicode;
  }

  void TranslateToUnicode(const KJEncoding& encoding) {
    const bool isMacintosh = encoding.kind == EncodingKind::Macintosh;
    if (encoding.cmapName) {
      translator_ = Required(NewCMapUnicodeTranslator(encoding.cmapName));
      UseSystemFor(CodePageOfCMap(encoding.cmapName.view()).value_or(codepage::kNone));
      decode_ = &Self::DecodeTranslated;
    } else if (IsCJKScript(script_) ||
               (IsSingleByteScript(script_) && (script_ != script::kRoman || isMacintosh))) {
      TranslateFromCodePage(
          ScriptToCodePage(script_, isMacintosh ? CodePageKind::Macintosh : CodePageKind::Windows));
    } else {
      decode_ = &Self::DecodeWin1252;
    }
  }

  void TranslateFromCodePage(int32_t codePage) {
    translator_ = Required(GetSharedUnicodeTranslator(codePage));
    UseSystemFor(codePage);
    tryVerticalRows_ = codePage == codepage::kMacJapanese;
    decode_ = &Self::DecodeTranslated;
  }

  // The system is asked for codes that the mapping files lack. It has the code pages of Windows.
  void UseSystemFor(int32_t codePage) {
    if (GetCodePageKind(codePage) == CodePageKind::Windows)
      textScript_ = CodePageToScript(codePage);
  }

  template <typename GlyphOfByte>
  void FillTable(GlyphOfByte glyphOf) {
    GlyphTable table;
    for (size_t code = 0; code < table.size(); ++code) {
      const uint8_t byte = code;
      table[code] = glyphOf(byte);
      if (IsMissing(table[code])) table[code] = GlyphOfCode({&byte, 1});
    }
    table_ = table;
    decode_ = &Self::DecodeByTable;
  }

  // Of glyphs with the same name, the first.
  HashMap<Atom, uint32_t> GlyphsByName() const {
    HashMap<Atom, uint32_t> glyphs;
    const Ref<AtomArrayObj> names = font_.Get<AtomArrayObj>(key::charstringnames);
    for (uint32_t glyph = 0; names && glyph < names->items.size(); ++glyph) {
      if (!names->items[glyph].empty()) glyphs.emplace(names->items[glyph], glyph);
    }
    return glyphs;
  }

  // A TrueType font's glyph is found by the code that its name has in the subtable, else by the
  // names of the 'post' table, else by the number in its name.
  void FillTableByNames(const KJEncoding& encoding) {
    const Ref<AtomArrayObj> defaultNames = GlyphNameVector(NameVector::Default);
    const Ref<AtomArrayObj> macNames = GlyphNameVector(NameVector::MacRoman);
    const Vector<Atom>& names =
        encoding.glyphNames.empty() ? defaultNames->items : encoding.glyphNames;
    const CmapIds ids = subtable_ ? subtable_->Ids() : CmapIds();
    const HashMap<Atom, uint32_t> glyphs = GlyphsByName();
    FillTable([&](uint8_t byte) -> uint32_t {
      const Atom name = names[byte];
      if (name == atom::kNotdef) return 0;
      size_t code = 0;
      if (ids.IsUnicode()) code = GlyphNameToUnicode(name.view());
      if (ids.IsMacintosh() && ids.encoding == script::kRoman) {
        code = (std::ranges::find(macNames->items, name) - macNames->items.begin()) % kCodeCount;
      }
      if (code && subtable_->GlyphOf(code)) return subtable_->GlyphOf(code);
      const auto named = glyphs.find(name);
      if (named != glyphs.end() && byte != 0) return named->second;
      const uint32_t numbered = NumberedGlyph(name.view());
      return numbered ? numbered : GlyphOfName(name.view());
    });
    subtable_.reset();
  }

  // ---- By way of Unicode; 0 when that leads nowhere ----

  CodeRun CharactersOf(CodeBytes code) {
    if (!characters_) return {};
    if (!toUnicode_) toUnicode_.emplace(characters_, CharacterSet{codepage::kUnicode});
    return toUnicode_->Recode(code);
  }
  uint32_t GlyphOfCode(CodeBytes code) { return GlyphOfCharacters(CharactersOf(code).Bytes()); }

  uint32_t GlyphOfName(std::string_view name) {
    uint32_t glyph = 0;
    for (int pass = 0; const char16_t value = glyph ? 0 : GlyphNameToUnicode(name, pass); ++pass) {
      glyph = GlyphOfCharacters(Code::TwoBytes(value).Bytes());
    }
    return glyph;
  }

  // ---- Procedures ----

  static Decoded Taking(Code code, uint32_t glyph) {
    return {glyph, static_cast<uint32_t>(code.Length())};
  }

  Decoded DecodeNothing(CodeBytes) { return {}; }
  Decoded DecodeByTable(CodeBytes text) { return {(*table_)[text[0]]}; }
  Decoded DecodeLowByte(CodeBytes text) { return {DecodeByCmap(Code::OneByte(text[0]))}; }
  Decoded DecodeSymbol(CodeBytes text) { return {DecodeSymbolHighByte(text[0])}; }
  Decoded DecodeWin1252(CodeBytes text) {
    return {FinishGlyph(IndexOfUnit(Win1252Table()[text[0]]))};
  }
  Decoded DecodeByProgram(CodeBytes text) { return DecodeRearranged(text); }

  Decoded DecodeBySubtable(CodeBytes text) {
    const Code code = subtable_->Cut(text);
    return Taking(code, DecodeByCmap(code));
  }

  Decoded DecodeLeadAware(CodeBytes text) {
    const Code code = CutCode(textScript_, text);
    return Taking(code, DecodeByCmap(code));
  }

  // Macintosh text in a Windows font, which lacks the rows of vertical forms.
  Decoded Decode83pv(CodeBytes text) {
    const Code code = CutCode(script::kJapanese, text);
    const uint32_t glyph = DecodeByCmap(code);
    if (glyph || !IsInVerticalRows(code.Value())) return Taking(code, glyph);
    return Taking(code, DecodeByCmap(Code::TwoBytes(code.Value() - kVerticalRowOffset)));
  }

  Decoded CutByCMap(CodeBytes text) { return {0, cmap_->MapCode(text).length}; }

  Decoded DecodeByCMap(CodeBytes text) {
    const MappedCode mapped = cmap_->MapCode(text);
    return {CIDInFont(mapped.CID()), mapped.length};
  }

  Decoded DecodeRKSJThroughCMap(CodeBytes text) {
    const MappedCode mapped = cmap_->MapCode(text);
    return {DecodeByCmap(reverseCMap_->GetCode(mapped.CID(), true).code), mapped.length};
  }

  Decoded DecodeRawCodes(CodeBytes text) {
    const Code code = CutCode(script_, text);
    return Taking(code, DecodeRawCode(code));
  }

  Decoded DecodeIdentityRaw(CodeBytes text) {
    if (text.size() < 2) return {};
    return {DecodeRawCode(reverseCMap_->GetCode(Code::Head(text).Value(), true).code), 2};
  }

  Decoded DecodeIdentityToUnicode(CodeBytes text) {
    if (text.size() < 2) return {};
    Code code = reverseCMap_->GetCode(Code::Head(text).Value(), true).code;
    if (code && script_ == script::kJapanese && subtable_->Ids().IsUnicode()) {
      code = Code::TwoBytes(JapaneseSubstitute(code.Value()));
    }
    return {DecodeByCmap(code), 2};
  }

  // In the codes of another CMap than the font's.
  Decoded DecodeRearrangedText(CodeBytes text) {
    const Decoded cut = CutByCMap(text);
    const uint32_t glyph = GlyphOfCode(text.first(cut.used));
    if (glyph || !reverseCMap_) return {glyph, cut.used};
    const Decoded decoded = DecodeRearrangedViaCID(text);
    const uint16_t code = Code::Head(text).Value();
    if (decoded.glyph || !userCodesArePrivateUse_ || !IsShiftJISUserCode(code)) return decoded;
    return {DecodeRearranged(Code::TwoBytes(ShiftJISUserCodeToUnicode(code)).Bytes()).glyph, 2};
  }

  Decoded DecodeTranslateToCodePage(CodeBytes text) {
    const Code value = translator_->TranslateCode(text, true).value;
    return {value ? DecodeByCodePageTable(value.Value()) : 0};
  }

  // Gives a glyph index.
  Decoded LookUpBySystem(CodeBytes text) {
    const Code code = system_->Cut(text);
    const Code value = system_->ToUnicode(code);
    return Taking(code, value ? subtable_->GlyphOf(value.Value()) : 0);
  }

  Decoded DecodeBySystem(CodeBytes text) {
    const Decoded found = LookUpBySystem(text);
    return {FinishGlyph(found.glyph), found.used};
  }

  Decoded DecodeTranslated(CodeBytes text) {
    const Decoded decoded = LookUpTranslated(text, false);
    if (!tryVerticalRows_ || decoded.glyph) return decoded;
    const Code horizontal = HorizontalShiftJISCode(Code::Head(text));
    return horizontal ? LookUpTranslated(horizontal.Bytes(), true) : decoded;
  }

  // `isVertical`: the text is the horizontal code of a character whose vertical form is wanted.
  Decoded LookUpTranslated(CodeBytes text, bool isVertical) {
    const TranslatedCode translated = translator_->TranslateCode(text, true);
    const char16_t value = translated.value.Value();
    bool verticalForm = isVertical || translated.fromEquivalenceMap;
    uint32_t index = value ? IndexOfUnit(value) : 0;
    if (value && !index && script_ == script::kJapanese)
      index = IndexOfUnit(JapaneseSubstitute(value));

    if (!value && IsCJKScript(textScript_)) {
      if (!system_) system_.emplace(CharSetOfScript(textScript_));
      const Decoded bySystem = LookUpBySystem(text.first(translated.used));
      if (bySystem.used == translated.used) index = bySystem.glyph;
    }
    if (const char16_t fallback = index ? 0 : Replacement(kUnicodeFallbacks, value)) {
      index = subtable_->GlyphOf(fallback);
      verticalForm |= value >> 8 == 0xFE;
    }
    return {FinishGlyph(index, verticalForm), translated.used};
  }

  const CharacterSet characters_;  // of the text
  std::optional<Recoder> toUnicode_;
  Procedure decode_ = &Self::DecodeNothing;
  bool isIdentity_;                      // CJK text made of CIDs
  int32_t textScript_ = script::kNone;   // whose lead bytes the text has
  bool userCodesArePrivateUse_ = false;  // in a rearranged font
  std::optional<GlyphTable> table_;
  UniTranslatorPtr translator_;
  std::optional<SystemCodePage> system_;
};

}  // namespace

StringDecoder* NewByteStringDecoder(const DecoderKey& key, const KJEncoding& encoding) {
  return new ByteStringDecoder(key, encoding);
}

}  // namespace kerjet
