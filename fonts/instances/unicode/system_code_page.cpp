/*
 * Translates single characters between a character set and UTF-16 by way of the system's iconv
 * converters. A caller takes a code off its text with Cut, then passes it to ToUnicode;
 * FromUnicode goes the other way and also filters the answer. Both directions run through Convert,
 * which keeps earlier answers in a trie for each direction, so that iconv is asked once for a code
 * it can translate.
 */
#include "system_code_page.h"

#include "code_pages.h"

namespace kerjet {
namespace {

const char* IconvName(int charSet) {
  switch (charSet) {
    case charset::kShiftJIS:
      return "CP932";
    case charset::kHangul:
      return "CP949";
    case charset::kGB2312:
      return "CP936";
    case charset::kBig5:
      return "CP950";
    default:
      return "CP1252";
  }
}

Code Convert(const SystemConverter& converter, Code code, ByteTrie<Code>& known) {
  // Failures are not stored, so a code without a translation goes to the converter again at each
  // call.
  if (const Code result = known.Find16(code.Value())) return result;
  // Two bytes hold one UTF-16 unit or one code. A longer translation fails in the converter and
  // comes back as an empty code.
  uint8_t output[2];
  const Code result = Code::Head({output, converter.Convert(code.Bytes(), output)});
  if (result) known.Set16(code.Value(), result);
  return result;
}

}  // namespace

int CharSetOfScript(int32_t script) {
  switch (script) {
    case KJScriptJapanese:
      return charset::kShiftJIS;
    case KJScriptTraditionalChinese:
      return charset::kBig5;
    case KJScriptKorean:
      return charset::kHangul;
    case KJScriptSimplifiedChinese:
      return charset::kGB2312;
    default:
      return 0;
  }
}

SystemCodePage::SystemCodePage(int charSet)
    : charSet_(charSet),
      toUnicode_(IconvName(charSet), "UTF-16BE"),
      fromUnicode_("UTF-16BE", IconvName(charSet)) {}

bool SystemCodePage::IsAvailable() const { return toUnicode_ && fromUnicode_; }

// The text must not be empty. The second byte is not checked against the character set.
Code SystemCodePage::Cut(CodeBytes text) const {
  const uint8_t first = text[0];
  bool isLead = false;
  if (charSet_ == charset::kShiftJIS) {
    isLead = IsShiftJISLead(first);
  } else if (charSet_ == charset::kHangul || charSet_ == charset::kGB2312) {
    isLead = first >= 0x81 && first <= 0xFE;
  } else if (charSet_ == charset::kBig5) {
    isLead = first >= 0xA1 && first <= 0xFE;
  }
  return isLead ? Code::Head(text) : Code::OneByte(first);
}

Code SystemCodePage::ToUnicode(Code code) const { return Convert(toUnicode_, code, valueOfCode_); }

Code SystemCodePage::FromUnicode(char16_t value) const {
  const Code code = Convert(fromUnicode_, Code::TwoBytes(value), codeOfValue_);
  // An ASCII code for another character is the converter's best fit, not a translation. The
  // backslash is let through: it doubles as the yen and won signs.
  const bool isBestFit =
      code.Length() == 1 && code.Value() < 0x80 && code.Value() != '\\' && code.Value() != value;
  return isBestFit ? Code() : code;
}

}  // namespace kerjet
