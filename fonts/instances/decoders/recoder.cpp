#include "recoder.h"

#include <algorithm>
#include <new>

#include "character_properties.h"
#include "cjk_codes.h"
#include "cmap_choice.h"
#include "translation_loop.h"

namespace kerjet {
namespace {

// Whether this UTF-16 text is one character beyond U+FFFF.
bool IsSurrogatePair(CodeBytes text) { return text.size() == 4 && (text[0] & 0xFC) == 0xD8; }

// Whether the font's own encoding is that of a Type 1 font, with other characters than its code
// page. OpenType fonts often have none.
bool HasType1Encoding(KJFontDict& font) {
  if (font.technology() != Technology::Type1) return false;
  const Ref<AtomArrayObj> names = font.Get<AtomArrayObj>(key::defaulttype1encoding);
  return names &&
         std::ranges::any_of(names->items, [](Atom name) { return name != atom::kNotdef; });
}

}  // namespace

CharacterSet CharacterSet::Of(const KJEncoding& encoding, KJFontDict& font) {
  if (IsCMapText(encoding, font)) return OfCMap(FindCMapObj(encoding.cmapName, font.context));
  // A Type 1 font's own encoding has other characters than the font's code page.
  const bool isCustom = encoding.kind == EncodingKind::Custom && encoding.codePage == kNoCodePage &&
                        (!IsPredefinedEncoding(encoding, KJEncodingFont) || HasType1Encoding(font));
  if (isCustom) return {};
  // The encodings called "Builtin" name Western letters, whatever the script of a TrueType font. In
  // CJK fonts they have no other characters.
  if (encoding.kind != EncodingKind::Custom && encoding.matchesTrueTypeNames &&
      font.technology() == Technology::TrueType && IsCJKScript(font.script))
    return {encoding.kind == EncodingKind::Macintosh ? codepage::kMacRoman : codepage::kWestern};
  const int32_t codePage = GetEncodingCodePage(encoding, &font);
  // The private-use values that UCS-2 has for Macintosh characters matter to CJK fonts only.
  if (codePage == codepage::kUnicode2 && !IsCJKScript(font.script)) return {codepage::kUnicode};
  if (codePage == codepage::kUnicode2LowFirst && !IsCJKScript(font.script))
    return {codepage::kUnicodeLowFirst};
  return {codePage};
}

CharacterSet CharacterSet::OfCMap(CMapObj* cmap) {
  if (!cmap || cmap->IsIdentity()) return {};
  if (cmap->HasUnicodeCodes()) return {codepage::kUnicode};
  if (const std::optional<int32_t> codePage = CodePageOfCMap(cmap->Name().view()))
    return {*codePage};
  return {.cmap = cmap};
}

Recoder::Recoder(const CharacterSet& from, const CharacterSet& to) : isSame_(from && from == to) {
  if (isSame_ || !from || !to) return;
  if (from.cmap) {
    cmapToUnicode_ = NewCMapUnicodeTranslator(from.cmap);
    systemToUnicode_ =
        SystemConverter(SystemCharacterSetOfCMap(from.cmap->Name().view()), "UTF-16BE");
  }
  if (to.cmap) {
    target_ = to.cmap;
    unicodeToCMap_ = NewCIDTranslator(to.cmap);
    unicodeToSystem_ =
        SystemConverter("UTF-16BE", SystemCharacterSetOfCMap(to.cmap->Name().view()));
  }
  const bool hasCMaps = (!from.cmap || cmapToUnicode_) && (!to.cmap || unicodeToCMap_);
  if (!hasCMaps || (from.cmap && to.cmap)) return;
  const Status status = GetTranscoder(from.cmap ? codepage::kUnicode : from.codePage,
                                      to.cmap ? codepage::kUnicode : to.codePage, transcoder_);
  if (status == Status::Refused) throw std::bad_alloc();  // so that no incomplete Recoder is kept
  if (to.codePage == codepage::kUnicode && !from.cmap)
    laterCharacters_ = NewCMapUnicodeTranslator(FindDefaultCMap(from.codePage));
}

CodeRun Recoder::Recode(CodeBytes code) const {
  if (isSame_) return CodeRun(code);
  CodeRun run(code);
  if (const CodeRun pair = ToSurrogates(code)) {
    run = pair;
  } else if (cmapToUnicode_) {
    const TranslatedCode translated = cmapToUnicode_->TranslateCode(code, true);
    run = CodeRun(translated.value, translated.substituted);
  }
  if (run && !(cmapToUnicode_ && unicodeToCMap_)) {
    const bool isEquivalent = run.equivalent;
    run = TranscodeToRun(transcoder_, run.Bytes());
    run.equivalent = isEquivalent;
    if (const Code character = PublicCharacterOf(code, run)) return character;
  }
  return unicodeToCMap_ && run ? ToTargetCMap(run.Bytes()) : run;
}

CodeRun Recoder::PrivateValueOf(CodeBytes code) const {
  if (!laterCharacters_) return {};
  const CodeRun run = TranscodeToRun(transcoder_, code);
  return PublicCharacterOf(code, run) ? run : CodeRun();
}

// The character that a CMap has for a code to which the mapping files give a private-use value.
// Empty for all other codes.
Code Recoder::PublicCharacterOf(CodeBytes code, const CodeRun& recoded) const {
  const auto isPrivate = [](CodeBytes character) {
    return character.size() == 2 && IsPrivateUse(UnitAt(character, 0, ByteOrder::HighFirst));
  };
  if (!laterCharacters_ || !isPrivate(recoded.Bytes())) return {};
  const Code character = laterCharacters_->TranslateCode(code, false).value;
  return isPrivate(character.Bytes()) ? Code() : character;
}

// The CMaps of a collection have private-use values, or none, for many characters beyond U+FFFF.
CodeRun Recoder::ToSurrogates(CodeBytes code) const {
  uint8_t units[4];
  const CodeBytes text(units, systemToUnicode_.Convert(code, units));
  return IsSurrogatePair(text) ? CodeRun(text) : CodeRun();
}

CodeRun Recoder::ToTargetCMap(CodeBytes character) const {
  const bool isPair = IsSurrogatePair(character);
  if (character.size() != 2 && !isPair) return {};
  const char16_t value = UnitAt(character, 0, ByteOrder::HighFirst);
  if (value < 0x80 && target_->KeepsASCII(value)) return Code::OneByte(value);
  uint8_t code[CodeRun::kCapacity];
  const size_t length = unicodeToSystem_.Convert(character, code);
  if (length) return CodeRun(CodeBytes(code, length));
  return isPair ? CodeRun() : unicodeToCMap_->CodeOfUnicode(value);
}

}  // namespace kerjet
