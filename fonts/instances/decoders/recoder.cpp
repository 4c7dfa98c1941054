#include "recoder.h"

#include <new>

#include "cjk_codes.h"
#include "cmap_choice.h"
#include "translation_loop.h"

namespace kerjet {
CharacterSet CharacterSet::Of(const KJEncoding& encoding, KJFontDict& font) {
  const bool usesCMap = encoding.usesCMap || font.technology() == Technology::CID ||
                        font.technology() == Technology::Rearranged;
  if (encoding.cmapName && usesCMap) return OfCMap(encoding.cmapName);
  const bool isCustom = encoding.kind == EncodingKind::Custom && encoding.codePage == kNoCodePage &&
                        !IsPredefinedEncoding(encoding, KJEncodingFont);
  if (isCustom) return {};
  const int32_t codePage = GetEncodingCodePage(encoding, &font);
  // The private-use values that UCS-2 has for Macintosh characters matter to CJK fonts only.
  if (codePage == codepage::kUnicode2 && !IsCJKScript(font.script)) return {codepage::kUnicode};
  if (codePage == codepage::kUnicode2LowFirst && !IsCJKScript(font.script))
    return {codepage::kUnicodeLowFirst};
  return {codePage};
}

CharacterSet CharacterSet::OfCMap(Atom name) {
  const CMapObj* cmap = FindCMapObj(name);
  if (!cmap || cmap->IsIdentity()) return {};
  if (cmap->HasUnicodeCodes()) return {codepage::kUnicode};
  if (const std::optional<int32_t> codePage = CodePageOfCMap(name.view())) return {*codePage};
  return {.cmapName = name};
}

Recoder::Recoder(const CharacterSet& from, const CharacterSet& to) : isSame_(from && from == to) {
  if (isSame_ || !from || !to) return;
  if (from.cmapName) cmapToUnicode_ = NewCMapUnicodeTranslator(from.cmapName);
  if (to.cmapName) {
    unicodeToCMap_ = NewCIDTranslator(to.cmapName);
    CMapObj* target = FindCMapObj(to.cmapName);
    keepsASCII_ = target && target->KeepsASCII();
    unicodeToSystem_ = SystemConverter("UTF-16BE", SystemCharacterSetOfCMap(to.cmapName.view()));
  }
  const bool hasCMaps = (!from.cmapName || cmapToUnicode_) && (!to.cmapName || unicodeToCMap_);
  if (!hasCMaps || (from.cmapName && to.cmapName)) return;
  const Status status = GetTranscoder(from.cmapName ? codepage::kUnicode : from.codePage,
                                      to.cmapName ? codepage::kUnicode : to.codePage, transcoder_);
  if (status == Status::Refused) throw std::bad_alloc();  // whoever keeps this tries again later
}

CodeRun Recoder::Recode(CodeBytes code) const {
  if (isSame_) return CodeRun(code);
  CodeRun run(code);
  if (cmapToUnicode_) {
    const TranslatedCode translated = cmapToUnicode_->TranslateCode(code, true);
    run = CodeRun(translated.value, translated.substituted);
  }
  if (run && !(cmapToUnicode_ && unicodeToCMap_)) {
    const bool isEquivalent = run.equivalent;
    run = TranscodeToRun(transcoder_, run.Bytes());
    run.equivalent = isEquivalent;
  }
  return unicodeToCMap_ && run ? ToTargetCMap(run.Bytes()) : run;
}

CodeRun Recoder::ToTargetCMap(CodeBytes character) const {
  if (character.size() != 2) return {};
  const char16_t value = UnitAt(character, 0, ByteOrder::HighFirst);
  if (keepsASCII_ && value < 0x80) return Code::OneByte(value);
  uint8_t code[CodeRun::kCapacity];
  const size_t length = unicodeToSystem_.Convert(character, code);
  return length ? CodeRun(CodeBytes(code, length)) : unicodeToCMap_->CodeOfUnicode(value);
}

}  // namespace kerjet
