#include "glyph_coder.h"

#include <algorithm>
#include <new>

#include "character_properties.h"
#include "cjk_codes.h"
#include "cmap_choice.h"
#include "compatibility_forms.h"
#include "font_queries.h"
#include "glyph_names.h"
#include "presentation_forms.h"
#include "string_decoder.h"
#include "translation_loop.h"

namespace kerjet {

CodeRun GlyphCoder::Translate(uint32_t glyph, uint32_t flags) {
  const CodeRun run = TranslateExactly(glyph, flags);
  const bool mayBeForm = IsUnicodeText(target_) && run.Bytes().size() == 2;
  if (!mayBeForm || !(flags & kTranslateToLetters)) return run;
  CodeRun letters;
  for (char16_t letter : LettersOfForm(UnitAt(run.Bytes(), 0, ByteOrderOf(target_))))
    letters.Append(InTargetOrder(Code::TwoBytes(letter)).Bytes());
  letters.equivalent = run.equivalent;
  return letters ? letters : run;
}

CodeRun GlyphCoder::TranslateExactly(uint32_t glyph, uint32_t flags) {
  if (IsUnicodeText(target_)) return TranslateByMaps(glyph, flags);
  if (const CodeRun run = TranslateByCharacter(glyph, flags)) return run;
  // Glyph 0 is shown for every character that the font lacks, so it has no code of its own.
  const bool isMissing =
      glyph == 0 && font_.technology() == Technology::TrueType && CharacterSet::Of(target_, font_);
  return isMissing ? CodeRun() : TranslateByMaps(glyph, flags);
}

// Finds the code by way of Unicode, as the decoders do. Empty when the decoder doesn't lead from
// that code back to the glyph.
CodeRun GlyphCoder::TranslateByCharacter(uint32_t glyph, uint32_t flags) {
  const CharacterSet characters = CharacterSet::Of(target_, font_);
  if (!characters || glyph == 0 || !hasUTF16_) return {};
  const KJEncoding& utf16 = *GetPredefinedEncoding(KJEncodingUTF16BigEndian);
  try {
    if (!utf16_) {
      fromUTF16_ = Recoder(CharacterSet::Of(utf16, font_), characters);
      // Made last: `utf16_` marks the set-up as complete.
      utf16_ = std::make_unique<GlyphCoder>(font_, utf16, option_);
    }
  } catch (const StatusError&) {
    hasUTF16_ = false;
    return {};
  }
  const CodeRun character = utf16_->TranslateByMaps(glyph, flags & KJTranslateEquivalents);
  CodeRun run = character ? fromUTF16_.Recode(character.Bytes()) : CodeRun();
  bool isVerticalForm = false;
  if (!run && flags & KJTranslateEquivalents && character.Bytes().size() == 2) {
    const char16_t usual =
        CharacterOfVerticalForm(UnitAt(character.Bytes(), 0, ByteOrder::HighFirst));
    if (usual) run = fromUTF16_.Recode(Code::TwoBytes(usual).Bytes());
    isVerticalForm = static_cast<bool>(run);
  }
  if (!run) return {};
  run.equivalent = character.equivalent || isVerticalForm;
  const Decoded decoded =
      GetStringDecoder(font_, &target_, isVerticalForm, option_)->Decode(run.Bytes());
  return decoded.glyph == glyph && decoded.used == run.Bytes().size() ? run : CodeRun();
}

CodeRun GlyphCoder::TranslateByMaps(uint32_t glyph, uint32_t flags) {
  const bool asUCS2 = flags & (KJTranslateAsUCS2 | KJTranslateDecompose);
  if (asUCS2 && !IsUnicodeText(target_)) throw StatusError(Status::NoTranslator);
  if (component_) return TranslateRearranged(glyph, flags);
  if (systemFontCMap_) {
    const MappedCode mapped = systemFontCMap_->MapCode(Code::Shortest(glyph).Bytes());
    if (!mapped.HasCID())
      return target_.IsUTF16() ? Transcoded(Code::Shortest(glyph), fontCodePage_) : CodeRun();
    glyph = mapped.CID();
  }
  if (target_.IsUTF16() && !asUCS2) {
    if (std::optional<CodeRun> run = TranslateToUTF16(glyph, flags)) return *run;
  }

  // A Unicode subtable is more precise than glyph names: "Delta" is a letter, and a mathematical
  // sign.
  const bool hasCharacters =
      codes_ && codesAreByIndex_ && codesCodePage_ == codepage::kUnicode && !adjust_;
  ReverseCode found = hasCharacters ? FindCode(glyph, false) : ReverseCode();
  if (!found.code) found.code = UnicodeOfName(glyph);
  if (!found.code) {
    found = codes_ ? FindCode(glyph, flags & KJTranslateEquivalents)
                   : ReverseCode{CodeOfSystemGlyph(glyph)};
    if (found.code && adjust_) found.code = (this->*adjust_)(found.code);
  }
  if (!found.code && builtIn_) {
    // A glyph without a Unicode value or a name that tells one is identified by its code in the
    // font's own encoding.
    const Code code = Code::Head(builtIn_->TranslateByMaps(glyph, 0).Bytes());
    if (code && fontCodePage_ == codepage::kDingbatsFont) return Transcoded(code, fontCodePage_);
    if (code && glyph != 0) found.code = Code::TwoBytes(0xE000 + code.Value());
  }
  if (!found.code) return {};

  CodeRun run =
      flags & KJTranslateDecompose ? Decomposed(found.code, glyph) : InTargetOrder(found.code);
  run.equivalent = found.substituted;
  return run;
}

CodeRun GlyphCoder::InTargetOrder(Code code) const {
  return ByteOrderOf(target_) == ByteOrder::LowFirst ? code.Swapped() : code;
}

// The surrogate pair of a character beyond U+FFFF.
CodeRun GlyphCoder::InUTF16(char32_t character) const {
  CodeRun run = InTargetOrder(Code::TwoBytes(0xD7C0 + (character >> 10)));
  run.Append(InTargetOrder(Code::TwoBytes(0xDC00 | (character & 0x3FF))).Bytes());
  return run;
}

std::optional<CodeRun> GlyphCoder::TranslateToUTF16(uint32_t glyph, uint32_t flags) {
  const bool equivalents = flags & KJTranslateEquivalents;
  const uint32_t index = numbering_.IndexOf(glyph);
  ReverseCode found = {CodeOfSystemGlyph(glyph)};
  if (codes_) found = codes_->GetCode(codesAreByIndex_ ? index : glyph, equivalents);
  int32_t codePage = codesCodePage_;
  if (!found.code && macCodes_) {
    found = macCodes_->GetCode(macCodesAreByIndex_ ? index : glyph, equivalents);
    codePage = ScriptToCodePage(font_.script, CodePageKind::Macintosh);
  }
  if (!found.code) found.code = CharacterOfOwnCID(glyph);
  if (!found.code && font_.fontRecord.isSfnt && index <= UINT16_MAX) {
    if (!supplementary_) supplementary_ = SupplementaryCharactersOf(font_);
    if (const char32_t character = supplementary_->CharacterOf(index)) return InUTF16(character);
  }
  const bool isLayoutCode = adjust_ == &GlyphCoder::ByteToUnicodeByCodePage;
  if (!found.code || isLayoutCode) return std::nullopt;

  CodeRun run;
  if (codePage != codepage::kUnicode) {
    run = Transcoded(found.code, codePage);
    const char16_t first = run ? UnitAt(run.Bytes(), 0, ByteOrderOf(target_)) : 0;
    if (first < ' ' && first != '\t') return CodeRun();
  } else {
    if ((flags & KJTranslateVisibleOnly) && !IsVisibleCharacter(found.code.Value()))
      return CodeRun();
    // A symbol font's space is a space.
    const bool isSpace = symbolHighByte_ && found.code.Last() == ' ';
    run = InTargetOrder(isSpace ? Code::TwoBytes(' ') : found.code);
  }
  run.equivalent = found.substituted;
  return run;
}

CodeRun GlyphCoder::Transcoded(Code code, int32_t codePage) {
  if (transcodedCodePage_ != codePage) {
    transcodedCodePage_ = codepage::kNone;
    if (GetTranscoder(codePage, targetCodePage_, transcoder_) == Status::Refused)
      throw std::bad_alloc();
    transcodedCodePage_ = codePage;
  }
  return TranscodeToRun(transcoder_, code.Bytes());
}

CodeRun GlyphCoder::TranslateRearranged(uint32_t glyph, uint32_t flags) {
  const uint16_t componentGlyph = glyph & 0xFFFF;
  CodeRun own;
  if (const auto known = rearrangedCodes_.find(glyph); known != rearrangedCodes_.end()) {
    own = known->second;
  } else if (codes_ && glyph == componentGlyph) {
    const ReverseCode found = codes_->GetCode(componentGlyph, flags & KJTranslateEquivalents);
    own = CodeRun(found.code, found.substituted);
  }
  if (!own) {
    own = component_->Translate(componentGlyph, flags & KJTranslateEquivalents);
    if (!own ||
        GetStringDecoder(font_, componentEncoding_.get())->Decode(own.Bytes()).glyph != glyph)
      return {};
  }
  CodeRun run = fromComponentCodes_.Recode(own.Bytes());
  run.equivalent = own.equivalent;
  return run;
}

Code GlyphCoder::UnicodeOfName(uint32_t glyph) {
  if (!glyphNames_ || glyph >= glyphNames_->items.size()) return {};
  const char16_t value = GlyphNameToUnicode(glyphNames_->items[glyph].view());
  return value ? Code::TwoBytes(value) : Code();
}

// Looks the CID up in its collection's list, which has more CIDs than the CMaps from UCS-2 lead to.
Code GlyphCoder::CharacterOfOwnCID(uint32_t glyph) const {
  if (font_.technology() != Technology::CID || codesAreByIndex_ || glyph == 0) return {};
  const Code character = CharacterOfCID(font_.GetAtom(key::ordering), glyph);
  if (!character) return {};
  const KJEncoding* const utf16 = GetPredefinedEncoding(KJEncodingUTF16BigEndian);
  const bool isShownByIt = GetStringDecoder(font_, utf16)->Decode(character.Bytes()).glyph == glyph;
  return isShownByIt ? character : Code();
}

Code GlyphCoder::CodeOfSystemGlyph(uint32_t glyph) const {
  if (font_.technology() != Technology::System) return {};
  const Code code = Code::Shortest(glyph);
  const bool isCode = code.Value() == glyph && CutCode(font_.script, code.Bytes()) == code;
  return isCode ? code : Code();
}

ReverseCode GlyphCoder::FindCode(uint32_t glyph, bool allowEquivalents) {
  const auto lookUp = [&](uint32_t id) {
    return codes_->GetCode(codesAreByIndex_ ? numbering_.IndexOf(id) : id, allowEquivalents);
  };
  const ReverseCode found = lookUp(glyph);
  // Windows CJK fonts keep their vertical forms at codes from 0xEF00 that are no real characters.
  const bool isMakeshift = found.code.IsTwoBytes() && found.code.First() >= 0xEF &&
                           found.code.Last() <= 0xF9 && !adjust_ &&
                           font_.technology() == Technology::TrueType &&
                           target_.kind == EncodingKind::Windows;
  if ((found.code && !isMakeshift) || !allowEquivalents || !font_.fontRecord.isSfnt ||
      font_.technology() == Technology::System || glyph > UINT16_MAX) {
    return found;
  }
  const uint16_t source = verticalForms_.SourceOf(font_, numbering_.IndexOf(glyph));
  const Code code = source ? lookUp(numbering_.IdOf(source)).code : Code();
  return code ? ReverseCode{code, true} : found;
}

CodeRun GlyphCoder::Decomposed(Code value, uint32_t glyph) {
  // Older Latin fonts have the f-ligatures at the start of the private-use area as well.
  if (font_.technology() == Technology::TrueType && font_.script == KJScriptRoman &&
      value.Value() >= kSymbolArea && value.Value() <= kSymbolArea + 4) {
    const Code ligature = Code::TwoBytes(0xFB00 + value.Last());
    if (GetStringDecoder(font_, &target_)->Decode(InTargetOrder(ligature).Bytes()).glyph == glyph)
      value = ligature;
  }
  CodeRun run;
  for (char16_t unit : CompatibilityDecomposition(value.Value())) {
    run.Append(InTargetOrder(Code::TwoBytes(unit)).Bytes());
  }
  return run ? run : InTargetOrder(value);
}

// ---- Adjustments. The empty code drops the glyph. ----

Code GlyphCoder::StripSymbolHighByte(Code code) {
  const bool isByte = !code.IsTwoBytes() || code.First() == symbolHighByte_ || code.Value() < ' ';
  return isByte ? Code::OneByte(code.Last()) : Code();
}

Code GlyphCoder::ZeroHighByte(Code code) { return Code::TwoBytes(code.Last()); }

Code GlyphCoder::CodeToUnicodeByTranslator(Code code) {
  if (code.Length() == 1 && IsControlCode(code.Value())) return Code::TwoBytes(code.Value());
  return toUnicode_ ? toUnicode_->TranslateCode(code.Bytes(), true).value : Code();
}

// From Unicode, or from one CJK encoding, into another.
Code GlyphCoder::CodeViaCMap(Code code) {
  const MappedCode mapped = adjustFrom_->MapCode(code.Bytes());
  const Code result = mapped.HasCID() ? adjustTo_->GetCode(mapped.CID(), true).code : Code();
  const bool keepsASCII = !target_.cmapName || IsCodePageCMap(target_.cmapName.view());
  return keepsASCII && code.Value() < 0x80 ? Code::OneByte(code.Value()) : result;
}

Code GlyphCoder::UnicodeToWin1252(Code code) {
  const UnicodeTable& table = Win1252Table();
  const auto value = std::find(table.begin() + ' ', table.end(), code.Value());
  return value == table.end() ? Code() : Code::OneByte(value - table.begin());
}

Code GlyphCoder::UnicodeToMultiByte(Code code) { return system_->FromUnicode(code.Value()); }

Code GlyphCoder::ByteToUnicodeByCodePage(Code code) {
  const uint16_t value = BidiCodeToUnicode(codesCodePage_, code.Last());
  return value ? Code::TwoBytes(value) : Code();
}

Code GlyphCoder::UnicodeToCodePageByTranslator(Code code) {
  return fromUnicode_->CodeOfUnicode(code.Value());
}

Code GlyphCoder::ByteViaUnicodeToCodePage(Code code) {
  const Code value = ByteToUnicodeByCodePage(code);
  return value ? UnicodeToCodePageByTranslator(value) : Code();
}

}  // namespace kerjet
