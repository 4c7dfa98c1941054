/*
 * Answers look-ups about CJK codes from constant tables and keeps no state. Some functions work on
 * raw codes: they cut the first code off a text, or swap horizontal codes for vertical ones and
 * back. Others do the swap for Unicode characters, pair private-use values with CIDs, or judge a
 * CMap by its name. A look-up that misses gives 0, false, null or an empty value, except that
 * VerticalVariant and JapaneseSubstitute hand back their input.
 */
#include "cjk_codes.h"

#include <algorithm>

#include "code_pages.h"
#include "revcmap.h"

namespace kerjet {
namespace {

// Sorted.
constexpr uint16_t kShiftJISWithVerticalForm[] = {
    0x8141, 0x8142, 0x8150, 0x8151, 0x815B, 0x815C, 0x815D, 0x8160, 0x8161, 0x8162, 0x8163,
    0x8164, 0x8169, 0x816A, 0x816B, 0x816C, 0x816D, 0x816E, 0x816F, 0x8170, 0x8171, 0x8172,
    0x8173, 0x8174, 0x8175, 0x8176, 0x8177, 0x8178, 0x8179, 0x817A, 0x8181, 0x829F, 0x82A1,
    0x82A3, 0x82A5, 0x82A7, 0x82C1, 0x82E1, 0x82E3, 0x82E5, 0x82EC, 0x8340, 0x8342, 0x8344,
    0x8346, 0x8348, 0x8362, 0x8383, 0x8385, 0x8387, 0x838E, 0x8395, 0x8396,
};

// Each pair leads from the horizontal code to the vertical one. The targets all lie in row 0xA6
// and no source does, so applying the table twice changes nothing more.
constexpr CodePair kSimplifiedChineseVerticalForms[] = {
    {0xA1A2, 0xA6DB}, {0xA1A3, 0xA6DA}, {0xA1AA, 0xA6F2}, {0xA1AD, 0xA6F3}, {0xA1B2, 0xA6E2},
    {0xA1B3, 0xA6E3}, {0xA1B4, 0xA6E4}, {0xA1B5, 0xA6E5}, {0xA1B6, 0xA6E6}, {0xA1B7, 0xA6E7},
    {0xA1B8, 0xA6E8}, {0xA1B9, 0xA6E9}, {0xA1BA, 0xA6EA}, {0xA1BB, 0xA6EB}, {0xA1BC, 0xA6EC},
    {0xA1BD, 0xA6ED}, {0xA1BE, 0xA6EE}, {0xA1BF, 0xA6EF}, {0xA3A1, 0xA6DE}, {0xA3A8, 0xA6E0},
    {0xA3A9, 0xA6E1}, {0xA3AC, 0xA6D9}, {0xA3BA, 0xA6DC}, {0xA3BB, 0xA6DD}, {0xA3BF, 0xA6DF},
    {0xA3DF, 0xA6F4}, {0xA3FB, 0xA6F0}, {0xA3FD, 0xA6F1},
};

// Here the vertical codes sit in the same row as the horizontal ones, at no fixed distance: 0xA14C
// goes down to 0xA14A, but 0xA15D goes up to 0xA15F. So each needs a pair of its own.
constexpr CodePair kTraditionalChineseVerticalForms[] = {
    {0xA14C, 0xA14A}, {0xA156, 0xA155}, {0xA158, 0xA157}, {0xA15A, 0xA159}, {0xA15C, 0xA15B},
    {0xA15D, 0xA15F}, {0xA15E, 0xA160}, {0xA161, 0xA163}, {0xA162, 0xA164}, {0xA165, 0xA167},
    {0xA166, 0xA168}, {0xA169, 0xA16B}, {0xA16A, 0xA16C}, {0xA16D, 0xA16F}, {0xA16E, 0xA170},
    {0xA171, 0xA173}, {0xA172, 0xA174}, {0xA175, 0xA177}, {0xA176, 0xA178}, {0xA179, 0xA17B},
    {0xA17A, 0xA17C},
};

// The rows are ordered by vertical form, not by sign. U+2014 and U+2015 share U+FE31, and the
// reverse search takes the first match, so U+2014 must stay ahead of U+2015.
constexpr CodePair kVerticalFormCharacters[] = {
    {0xFF0C, 0xFE10}, {0x3001, 0xFE11}, {0x3002, 0xFE12}, {0xFF1A, 0xFE13}, {0xFF1B, 0xFE14},
    {0xFF01, 0xFE15}, {0xFF1F, 0xFE16}, {0x3016, 0xFE17}, {0x3017, 0xFE18}, {0x2026, 0xFE19},
    {0x2025, 0xFE30}, {0x2014, 0xFE31}, {0x2015, 0xFE31}, {0x2013, 0xFE32}, {0xFF3F, 0xFE33},
    {0xFF08, 0xFE35}, {0xFF09, 0xFE36}, {0xFF5B, 0xFE37}, {0xFF5D, 0xFE38}, {0x3014, 0xFE39},
    {0x3015, 0xFE3A}, {0x3010, 0xFE3B}, {0x3011, 0xFE3C}, {0x300A, 0xFE3D}, {0x300B, 0xFE3E},
    {0x3008, 0xFE3F}, {0x3009, 0xFE40}, {0x300C, 0xFE41}, {0x300D, 0xFE42}, {0x300E, 0xFE43},
    {0x300F, 0xFE44}, {0xFF3B, 0xFE47}, {0xFF3D, 0xFE48},
};

// From Unicode value to CID.
constexpr CodePair kJapanesePrivateUse[] = {
    {0xF000, 7612}, {0xF001, 8061}, {0xF002, 8207}, {0xF003, 8208}, {0xF004, 8209},
    {0xF005, 8295}, {0xF006, 8296}, {0xF007, 8297}, {0xF008, 8300}, {0xF009, 8301},
    {0xF00A, 8302}, {0xF00B, 8304}, {0xF00C, 8306}, {0xF00D, 8307}, {0xF00E, 8312},
    {0xF00F, 8317}, {0xF010, 8318}, {0xF011, 8320}, {0xF012, 8321}, {0xF013, 8322},
};
constexpr CodePair kTraditionalChinesePrivateUse[] = {{0xF100, 255}};
// Korean fonts use private-use values up to U+F576, of which only these are known.
constexpr CodePair kKoreanPrivateUse[] = {
    {0x00A9, 98}, {0xF101, 96}, {0xF102, 97}, {0xF103, 100}, {0xF576, 9329}};

// Scripts without a table get an empty span, in which searches find nothing, so callers need no
// test of their own.
std::span<const CodePair> PrivateUseTable(int32_t script) {
  if (script == KJScriptJapanese) return kJapanesePrivateUse;
  if (script == KJScriptTraditionalChinese) return kTraditionalChinesePrivateUse;
  if (script == KJScriptKorean) return kKoreanPrivateUse;
  return {};
}

// The parameter is wider than the table's entries on purpose: a value beyond 16 bits must miss,
// not be cut down to a code that happens to be listed.
bool HasVerticalForm(unsigned shiftJIS) {
  return std::ranges::binary_search(kShiftJISWithVerticalForm, shiftJIS);
}

}  // namespace

// The text must not be empty, since its first byte is read at once.
Code CutCode(int32_t script, CodeBytes text) {
  const uint8_t first = text[0];
  // Shift-JIS needs its own test because its half-width katakana are single bytes in the middle of
  // the high range. For the other CJK scripts the bytes 0x81 to 0xFE lead a two-byte code, while
  // 0x80 and 0xFF stand alone.
  const bool isLead = script == KJScriptJapanese
                          ? IsShiftJISLead(first)
                          : IsCJKScript(script) && first > 0x80 && first != 0xFF;
  return isLead ? Code::Head(text) : Code::OneByte(first);
}

Code VerticalVariant(int32_t script, Code code) {
  if (!code.IsTwoBytes()) return code;
  unsigned variant = 0;
  if (script == KJScriptJapanese && HasVerticalForm(code.Value())) {
    // Japanese vertical codes lie at one fixed distance from the horizontal ones, so a list of the
    // codes that have one is enough.
    variant = code.Value() + kVerticalRowOffset;
  } else if (script == KJScriptSimplifiedChinese) {
    variant = Replacement(kSimplifiedChineseVerticalForms, code.Value());
  } else if (script == KJScriptTraditionalChinese) {
    variant = Replacement(kTraditionalChineseVerticalForms, code.Value());
  }
  // Korean and the remaining scripts leave the variant at 0, as does a code that its table lacks,
  // and the code comes back unchanged.
  return variant ? Code::TwoBytes(variant) : code;
}

char16_t VerticalFormCharacter(char16_t value) {
  return Replacement(kVerticalFormCharacters, value);
}

// For U+FE31 this gives U+2014, the first of its two signs.
char16_t CharacterOfVerticalForm(char16_t value) {
  const auto* pair = std::ranges::find(kVerticalFormCharacters, value, &CodePair::to);
  return pair == std::end(kVerticalFormCharacters) ? 0 : pair->from;
}

Code HorizontalShiftJISCode(Code code) {
  // A code smaller than the offset wraps round to a huge unsigned number, which the table can't
  // contain, so it ends as the empty code.
  const unsigned horizontal = code.Value() - kVerticalRowOffset;
  return HasVerticalForm(horizontal) ? Code::TwoBytes(horizontal) : Code();
}

char16_t CurrencySignOf(int32_t script) {
  return script == KJScriptJapanese ? u'¥' : script == KJScriptKorean ? u'₩' : 0;
}

char16_t JapaneseSubstitute(char16_t value) {
  constexpr char16_t kEnSpace = 0x2002;
  return value == kEnSpace ? u' ' : value == u'⋮' ? u'…' : value;
}

uint16_t CIDOfPrivateUse(int32_t script, char16_t value) {
  // The limit matters for Korean, whose table also holds U+00A9. That row serves only the way back
  // from CID 98; in this direction U+00A9 gives 0, while U+F101 gives 96.
  return value >= 0xF000 ? Replacement(PrivateUseTable(script), value) : 0;
}

char16_t PrivateUseOfCID(int32_t script, uint32_t cid) {
  const std::span<const CodePair> table = PrivateUseTable(script);
  const auto pair = std::ranges::find(table, cid, &CodePair::to);
  return pair == table.end() ? 0 : pair->from;
}

std::optional<int32_t> CodePageOfCMap(std::string_view name) {
  // The names lack the writing direction.
  static constexpr std::pair<std::string_view, int32_t> kPages[] = {
      {"83pv-RKSJ-", codepage::kMacJapanese83pv},
      {"90ms-RKSJ-", codepage::kShiftJIS},
      {"90msp-RKSJ-", codepage::kShiftJIS},
      {"90pv-RKSJ-", codepage::kMacJapanese},
      {"B5pc-", codepage::kMacTraditionalChinese},
      {"ETen-B5-", codepage::kBig5},
      {"ETenms-B5-", codepage::kBig5},
      {"GB-EUC-", codepage::kGBK},
      {"GBK-EUC-", codepage::kGBK},
      {"GBKp-EUC-", codepage::kGBK},
      {"GBpc-EUC-", codepage::kMacSimplifiedChinese},
      {"KSC-EUC-", codepage::kKorean},
      {"KSCms-UHC-", codepage::kKorean},
      {"KSCms-UHC-HW-", codepage::kKorean},
      {"KSCpc-EUC-", codepage::kMacKorean},
  };
  // An empty name fails this test too, so there is always a character to remove.
  if (!name.ends_with('H') && !name.ends_with('V')) return std::nullopt;
  name.remove_suffix(1);
  for (const auto& [cmap, codePage] : kPages) {
    // The whole rest must match, not just its beginning: "KSCms-UHC-HW-H" becomes "KSCms-UHC-HW-",
    // which also starts with the shorter "KSCms-UHC-".
    if (cmap == name) return codePage;
  }
  return std::nullopt;
}

const char* SystemCharacterSetOfCMap(std::string_view name) {
  static constexpr std::pair<std::string_view, const char*> kCharacterSets[] = {
      {"CNS-EUC-", "EUC-TW"},
      {"GBK2K-", "GB18030"},
      {"HKscs-B5-", "BIG5-HKSCS"},
      {"KSC-Johab-", "JOHAB"},
  };
  for (const auto& [cmap, characterSet] : kCharacterSets) {
    // Comparing only the beginning covers both writing directions, such as "GBK2K-H" and
    // "GBK2K-V".
    if (name.starts_with(cmap)) return characterSet;
  }
  return nullptr;
}

bool IsCodePageCMap(std::string_view name) {
  static constexpr std::string_view kNames[] = {
      "90pv-RKSJ-H",  "83pv-RKSJ-H", "90ms-RKSJ-H", "90pv-RKSJ-V", "90ms-RKSJ-V", "90msp-RKSJ-H",
      "90msp-RKSJ-V", "B5pc-H",      "ETen-B5-H",   "B5pc-V",      "ETen-B5-V",   "GBpc-EUC-H",
      "GBK-EUC-H",    "GBpc-EUC-V",  "GBK-EUC-V",   "KSCpc-EUC-H", "KSCms-UHC-H", "KSCpc-EUC-V",
      "KSCms-UHC-V",  "B5-H",        "B5-V"};
  // These are full names with their direction. The list can't be derived from CodePageOfCMap:
  // "GB-EUC-H" has a code page there but isn't listed here, and "B5-H" is the other way round.
  return std::ranges::count(kNames, name);
}

}  // namespace kerjet
