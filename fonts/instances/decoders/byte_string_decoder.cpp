// The decoder of single-byte and mixed-width text: custom, Macintosh and Windows encodings.
//
// Text is decoded by way of Unicode: where its characters are known, each code is converted to its
// character, and gets the glyph that the character has as UTF-16. Codes are looked up directly only
// where they aren't characters (symbols, CIDs, the codes that a host has for a font's own
// subtable), or where Unicode lacks their character. Where every code is one byte, a table is
// filled when the decoder is made.
#include <algorithm>
#include <charconv>

#include "character_boundaries.h"
#include "character_properties.h"
#include "cjk_codes.h"
#include "cmap_choice.h"
#include "code_page_cutter.h"
#include "font_decoder.h"
#include "glyph_name_vectors.h"
#include "glyph_names.h"
#include "recoder.h"
#include "system_code_page.h"
#include "uni_translator.h"

namespace kerjet {
namespace {

// Replacements that are tried when a value has no glyph: mostly the horizontal forms of vertical
// punctuation, and the values that Windows has for signs of the Macintosh.
constexpr CodePair kUnicodeFallbacks[] = {
    {0x0303, 0x007E}, {0x2016, 0x2225}, {0x201A, 0xFF0C}, {0x2035, 0xFF40}, {0x2212, 0xFF0D},
    {0x22EE, 0x2026}, {0x22EF, 0x2026}, {0x301C, 0xFF5E}, {0x302C, 0x3002}, {0xFE30, 0x2025},
    {0xFE31, 0x2015}, {0xFE32, 0x2010}, {0xFE33, 0xFF3F}, {0xFE35, 0xFF08}, {0xFE36, 0xFF09},
    {0xFE37, 0xFF5B}, {0xFE38, 0xFF5D}, {0xFE39, 0x3014}, {0xFE3A, 0x3015}, {0xFE3B, 0x3010},
    {0xFE3C, 0x3011}, {0xFE3D, 0x300A}, {0xFE3E, 0x300B}, {0xFE3F, 0x3008}, {0xFE40, 0x3009},
    {0xFE41, 0x300C}, {0xFE42, 0x300D}, {0xFE43, 0x300E}, {0xFE44, 0x300F},
};

constexpr Code kVerticalFormTagCode = Code::TwoBytes(kVerticalFormTag);

// The glyph that a name like "g123" stands for; 0 for other names.
uint32_t NumberedGlyph(std::string_view name) {
  if (!name.starts_with('g')) return 0;
  uint16_t glyph = 0;
  const char* end = name.data() + name.size();
  return std::from_chars(name.data() + 1, end, glyph).ptr == end ? glyph : 0;
}

// Whether the text's codes can't be interpreted, because their CMap is missing.
bool LacksCMap(const KJEncoding& encoding, const KJFontDict& font) {
  if (!IsCMapText(encoding, font) || encoding.codePage != kNoCodePage) return false;
  return (HasCIDs(font) || !IsIdentityEncoding(encoding)) &&
         !FindCMapObj(encoding.cmapName, font.context);
}

class ByteStringDecoder final : public FontDecoder {
 public:
  ByteStringDecoder(const DecoderKey& key, const KJEncoding& encoding)
      : FontDecoder(key, encoding),
        characters_(CharacterSet::Of(encoding, font_)),
        cutter_(encoding, font_) {
    if (LacksCMap(encoding, font_)) throw StatusError(Status::NoDecoder);
    isIdentity_ = IsCJKScript(script_) && IsIdentityEncoding(encoding);
    if (isIdentity_) vertical_ = encoding.cmapName == atom::kIdentityV;
    const KJEncoding* usual =
        encoding.codePage == kNoCodePage ? &encoding : EncodingOfCodePage(font_, encoding.codePage);
    if (encoding.IsOfNames() && font_.technology() != Technology::Type1) {
      FillTable([&](uint8_t byte) { return GlyphOfName(encoding.glyphNames[byte].view()); });
    } else if (!usual || IsForeignCMapText(encoding, font_)) {
      GoByCharacters(encoding);
    } else {
      SetUp(*usual);
    }
    for (size_t code = 0; table_ && code < table_->size(); ++code) {
      const uint8_t byte = code;
      hiddenBytes_[code] = BlankOfCode({&byte, 1}, (*table_)[code]) == Blank::Hidden;
    }
  }

  Decoded Decode(CodeBytes text) override {
    Decoded decoded = (this->*decode_)(text);
    if (table_) return decoded;
    if (const size_t length = cutter_ ? cutter_.LengthOf(text) : decoded.used;
        length != decoded.used) {
      decoded = {0, static_cast<uint32_t>(length)};
    }
    if (decode_ != &Self::DecodeCharacter && IsMissing(decoded.glyph)) {
      const CodeBytes code = text.first(decoded.used);
      uint32_t found = GlyphOfCode(code);
      if (!found && decode_ == &Self::DecodeByCMap) found = CIDInFont(cmap_->NotdefCIDOf(code));
      if (found) decoded.glyph = found;
      decoded.blank = BlankOfCode(code, decoded.glyph);
    }
    return decoded;
  }
  const GlyphTable* CodeTable() const override { return table_ ? &*table_ : nullptr; }

 private:
  using Self = ByteStringDecoder;
  using Procedure = Decoded (Self::*)(CodeBytes);

  // The cached result of decoding a code.
  struct KnownCode {
    bool isKnown = false;
    Blank blank = Blank::None;
    uint32_t glyph = 0;
  };

  // ---- Set-up ----

  // Throws NoDecoder when the font has no way from characters to glyphs.
  void GoByCharacters(const KJEncoding& encoding) {
    Required(static_cast<bool>(characters_));
    GetStringDecoder(font_, GetPredefinedEncoding(KJEncodingUTF16BigEndian), vertical_);
    // The code page's subtable serves for codes without a character.
    UseSubtable(CopyCodePageSubtable(font_, characters_.codePage));
    textScript_ = CodePageToScript(characters_.codePage);
    cmap_ = IsCMapText(encoding, font_) ? FindCMapObj(encoding.cmapName, font_.context)
                                        : FindDefaultCMap(characters_.codePage);
    translator_ = NewCMapUnicodeTranslator(cmap_);
    if (!cmap_ && !IsCJKScript(textScript_)) {
      return FillTable([this](uint8_t byte) -> uint32_t {
        const uint32_t glyph = GlyphOfCode({&byte, 1});
        return glyph || !subtable_ ? glyph : subtable_->GlyphOf(byte);
      });
    }
    decode_ = &Self::DecodeCharacter;
  }

  void SetUpType1(const KJEncoding& encoding) override {
    // Glyph names serve one-byte codes only, and CJK text has longer ones.
    if (IsCJKScript(script_) && encoding.kind != EncodingKind::Custom &&
        CopyUnicodeSubtable(font_)) {
      return GoByCharacters(encoding);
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
      // OpenType fonts often have no built-in encoding that could be kept.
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
    // Codes whose characters are known are looked up by character first, since fonts name the same
    // character differently. Glyph names serve for the other codes, and for characters without a
    // glyph.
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
    if (isIdentity_) {
      return DecodeCIDsThrough(ids.IsUnicode()
                                   ? FindUnicodeCMap(font_, UnicodeCMapForm::ForReversing)
                                   : FindOwnCMap(font_));
    }
    const bool isOwnText = isCustom && !encoding.cmapName && !ids.IsUnicode();
    if (characters_ && !isOwnText && (!ids.IsSymbol() || bidiCharSet_))
      return GoByCharacters(encoding);
    SetUpOwnCodes(IsIdentityEncoding(encoding));
  }

  // For text in the subtable's own codes.
  void SetUpOwnCodes(bool hasTwoByteCodes) {
    const CmapIds ids = subtable_->Ids();
    if (hasTwoByteCodes) {
      decode_ = &Self::DecodeTwoBytes;
    } else if (ids.IsSymbol()) {
      FillTable([this](uint8_t byte) { return DecodeSymbolHighByte(byte); });
    } else if (ids.IsMacintosh() && !ids.IsMacintoshCJK()) {
      FillTable([this](uint8_t byte) { return subtable_->GlyphOf(byte); });
    } else if (ids.IsWindowsCJK()) {
      textScript_ = CodePageToScript(CmapIdsToCodePage(ids.platform, ids.encoding));
      decode_ = &Self::DecodeLeadAware;
    } else {
      decode_ = &Self::DecodeBySubtable;
    }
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
    if (unicode) {
      // If the encoding doesn't tell the text's character set, the font's code page is assumed.
      if (!characters_) characters_ = {fontCodePage_};
      return GoByCharacters(encoding);
    }
    cmap_ = Required(GetCMapForEncoding(font_, encoding, codepage::kNone, vertical_));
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
    const bool isForeign = characters_ && CodePageToScript(characters_.codePage) != script_;
    if (!isIdentity_ && isForeign && encoding.cmapName) return GoByCharacters(encoding);
    if (!isIdentity_) return;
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
    // The CIDs of another collection stand for other characters, and can't be converted.
    if (characters_ && (!codes || codes->Ordering() != cmap_->Ordering())) return;
    reverseCMap_ = NewRevcmapCMap(*Required(codes), /*keepDuplicates=*/true);
    SetRearrangedFlags(*fontCMap);
    userCodesArePrivateUse_ = fontCMap->IsIdentity() && script_ == KJScriptJapanese;
  }

  // The text is made of CIDs, which `cmap` turns back into the codes of the subtable.
  void DecodeCIDsThrough(CMapObj* cmap) {
    reverseCMap_ = NewRevcmapCMap(*Required(cmap));
    ordering_ = cmap->Ordering();
    decode_ = &Self::DecodeIdentityToUnicode;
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

  // The glyphs by name. Of glyphs with the same name, the first counts.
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
      if (ids.IsMacintosh() && ids.encoding == KJScriptRoman) {
        code = (std::ranges::find(macNames->items, name) - macNames->items.begin()) % kCodeCount;
      }
      if (code && subtable_->GlyphOf(code)) return subtable_->GlyphOf(code);
      const auto named = glyphs.find(name);
      if (named != glyphs.end()) return named->second;
      const uint32_t numbered = NumberedGlyph(name.view());
      return numbered ? numbered : GlyphOfName(name.view());
    });
    subtable_.reset();
  }

  // ---- Look-ups by way of Unicode; 0 when they find no glyph ----

  CodeRun CharactersOf(CodeBytes code) {
    if (!characters_) return {};
    if (!toUnicode_) toUnicode_.emplace(characters_, CharacterSet{codepage::kUnicode});
    return toUnicode_->Recode(code);
  }

  uint32_t GlyphOfCode(CodeBytes code) {
    if (!characters_) return 0;
    const CodeRun characters = CharactersOf(code);
    uint32_t glyph = GlyphOrSubstitute(characters.Bytes());
    if (!glyph && toUnicode_) glyph = GlyphOfCharacters(toUnicode_->PrivateValueOf(code).Bytes());
    // The mapping files lack other widths and codes for private use, and have sequences for some
    // Macintosh characters that a font may have as one.
    if (glyph || characters.Bytes().size() == 2) return glyph;
    const uint32_t found = GlyphOrSubstitute(CharactersByCMap(code).Bytes());
    return found || characters ? found
                               : GlyphOrSubstitute(CodeRun(CharacterBySystem(code)).Bytes());
  }

  // Whether the code's character is a blank, and of which kind. A soft hyphen in code page text is
  // visible: it stands at the end of a line.
  Blank BlankOfCode(CodeBytes code, uint32_t glyph) {
    constexpr char16_t kSoftHyphen = 0x00AD;
    const CodeRun characters = CharactersOf(code);
    if (characters.Bytes().size() != 2) return Blank::None;
    const char16_t value = UnitAt(characters.Bytes(), 0, ByteOrder::HighFirst);
    const bool isHidden = IsDefaultIgnorable(value) && value != kSoftHyphen;
    if (!isHidden && SpaceOfOwnWidth(value) == Blank::None) return Blank::None;
    if (isHidden && IsMissing(glyph)) return Blank::Hidden;
    const Decoded shown = DecodeCharacters(characters.Bytes());
    return glyph == shown.glyph ? shown.blank : Blank::None;
  }

  CodeRun CharactersByCMap(CodeBytes code) {
    if (!translator_) return {};
    const TranslatedCode translated = translator_->TranslateCode(code, true);
    CodeRun characters(translated.value);
    if (translated.fromEquivalenceMap) characters.Append(kVerticalFormTagCode.Bytes());
    return characters;
  }

  Code CharacterBySystem(CodeBytes code) {
    const bool isKnown =
        IsCJKScript(textScript_) && GetCodePageKind(characters_.codePage) == CodePageKind::Windows;
    if (!isKnown || code.size() != 2) return {};
    if (!system_) system_.emplace(CharSetOfScript(textScript_));
    return system_->ToUnicode(Code::Head(code));
  }

  uint32_t GlyphOrSubstitute(CodeBytes characters) {
    const uint32_t glyph = GlyphOfCharacters(characters);
    return glyph ? glyph : GlyphOfSubstitute(characters);
  }

  // The glyph of a similar character, for one that the font lacks.
  uint32_t GlyphOfSubstitute(CodeBytes character) {
    const bool isVertical =
        character.size() == 4 && UnitAt(character, 2, ByteOrder::HighFirst) == kVerticalFormTag;
    if (character.size() != 2 && !isVertical) return 0;
    const char16_t value = UnitAt(character, 0, ByteOrder::HighFirst);
    char16_t other = Replacement(kUnicodeFallbacks, value);
    if (!other && value == '\\') other = CurrencySignOf(script_);
    if (!other && script_ == KJScriptJapanese) other = JapaneseSubstitute(value);
    CodeRun substitute(Code::TwoBytes(other ? other : value));
    if (value >> 8 == 0xFE) substitute.Append(kVerticalFormTagCode.Bytes());
    return GlyphOfCharacters(substitute.Bytes());
  }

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
  Decoded DecodeByProgram(CodeBytes text) { return DecodeRearranged(text); }

  Decoded DecodeBySubtable(CodeBytes text) {
    const Code code = subtable_->Cut(text);
    return Taking(code, DecodeByCmap(code));
  }

  Decoded DecodeTwoBytes(CodeBytes text) {
    const Code code = Code::Head(text);
    return Taking(code, DecodeByCmap(code));
  }

  Decoded DecodeLeadAware(CodeBytes text) {
    const Code code = CutCode(textScript_, text);
    return Taking(code, DecodeByCmap(code));
  }

  Decoded DecodeCharacter(CodeBytes text) {
    const size_t length = cutter_ ? cutter_.LengthOf(text)
                          : cmap_ ? cmap_->MapCode(text).length
                                  : CutCode(textScript_, text).Length();
    const CodeBytes code = text.first(length);
    const uint16_t value = Code::Head(code).Value();
    const bool isShort = code.size() <= 2;
    // One-byte codes have a cache of their own: at the end of a truncated text, a single byte may
    // have the value of a two-byte code.
    ByteTrie<KnownCode>& known = code.size() == 1 ? knownBytes_ : knownPairs_;
    KnownCode found = isShort ? known.Find16(value) : KnownCode();
    if (!found.isKnown) {
      uint32_t glyph = GlyphOfCode(code);
      if (!glyph && subtable_) glyph = DecodeByCmap(Code::Head(code));
      found = {true, BlankOfCode(code, glyph), glyph};
      if (isShort) known.Set16(value, found);
    }
    return {found.glyph, static_cast<uint32_t>(code.size()), found.blank};
  }

  Decoded CutByCMap(CodeBytes text) { return {0, cmap_->MapCode(text).length}; }

  Decoded DecodeByCMap(CodeBytes text) {
    const MappedCode mapped = cmap_->MapCode(text);
    return {CIDInFont(mapped.CID()), mapped.length};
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
    const uint16_t cid = Code::Head(text).Value();
    Code code = reverseCMap_->GetCode(cid, true).code;
    if (!code && subtable_->Ids().IsUnicode()) code = CharacterOfCID(ordering_, cid);
    if (code && script_ == KJScriptJapanese && subtable_->Ids().IsUnicode()) {
      code = Code::TwoBytes(JapaneseSubstitute(code.Value()));
    }
    return {DecodeByCmap(code), 2};
  }

  // For text in the codes of a CMap that isn't the font's own.
  Decoded DecodeRearrangedText(CodeBytes text) {
    const Decoded cut = CutByCMap(text);
    const uint32_t glyph = GlyphOfCode(text.first(cut.used));
    if (glyph || !reverseCMap_) return {glyph, cut.used};
    const Decoded decoded = DecodeRearrangedViaCID(text);
    const uint16_t code = Code::Head(text).Value();
    if (decoded.glyph || !userCodesArePrivateUse_ || !IsShiftJISUserCode(code)) return decoded;
    return {DecodeRearranged(Code::TwoBytes(ShiftJISUserCodeToUnicode(code)).Bytes()).glyph, 2};
  }

  CharacterSet characters_;  // of the text
  const CodePageCutter cutter_;
  std::optional<Recoder> toUnicode_;
  Procedure decode_ = &Self::DecodeNothing;
  bool isIdentity_;                      // CJK text made of CIDs
  Atom ordering_;                        // of those CIDs
  int32_t textScript_ = KJScriptAny;     // whose lead bytes the text has
  bool userCodesArePrivateUse_ = false;  // in a rearranged font
  std::optional<GlyphTable> table_;
  UniTranslatorPtr translator_;
  std::optional<SystemCodePage> system_;
  ByteTrie<KnownCode> knownBytes_;  // by codes of one byte
  ByteTrie<KnownCode> knownPairs_;  // by codes of two
};

}  // namespace

StringDecoder* NewByteStringDecoder(const DecoderKey& key, const KJEncoding& encoding) {
  return new ByteStringDecoder(key, encoding);
}

}  // namespace kerjet
