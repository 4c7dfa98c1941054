/*
 * Fills a font's name record from its `name`, `OS/2` and `post` tables, and packs names for menus
 * into a byte array. ReadSfntNames settles the script first, because the choice of native names
 * depends on it, then picks the Latin names, collects the differing ones and, for CJK fonts, adds
 * the native ones. A name that the table lacks leaves the record's field as it was. MakeMenuNames
 * works separately, straight from the `name` table, and falls back on a database and the font
 * dictionary.
 */
#include "sfnt_names.h"

#include <algorithm>
#include <span>

#include "code_pages.h"
#include "font_names_database.h"
#include "logical_font.h"
#include "metric_tables.h"
#include "name_table.h"
#include "post_table.h"
#include "style_names.h"
#include "system_code_page.h"

namespace kerjet {
namespace {

constexpr size_t kLongestName = 255;  // in characters

int32_t ScriptFromLangID(uint16_t language) {
  constexpr uint16_t kChinese = 0x04, kJapanese = 0x11, kKorean = 0x12;
  constexpr uint16_t kMainland = 0x0804, kSingapore = 0x1004;
  // The low ten bits are the language without its region: 0x0411 gives 0x11, Japanese.
  switch (language & 0x3FF) {
    case kJapanese:
      return KJScriptJapanese;
    case kKorean:
      return KJScriptKorean;
    case kChinese:
      // Chinese alone needs the region as well: 0x0804 is simplified, 0x0404 traditional.
      return language == kMainland || language == kSingapore ? KJScriptSimplifiedChinese
                                                             : KJScriptTraditionalChinese;
    default:
      return KJScriptRoman;
  }
}

bool IsWindowsName(const NameEntry& entry, int32_t script) {
  return entry.platform == NameEntry::kWindows && entry.IsUtf16() &&
         ScriptFromLangID(entry.language) == script;
}

// The code pages of OS/2 tell which characters a font has. Most CJK fonts have those of all four
// scripts, and are made for the one that they have a name in. A font that lacks the Western code
// page is made for its only other alphabet.
int32_t ScriptOfCodePages(uint32_t bits, std::span<const NameEntry> entries) {
  constexpr std::pair<int, int32_t> kCJKBits[] = {{17, KJScriptJapanese},
                                                  {18, KJScriptSimplifiedChinese},
                                                  {19, KJScriptKorean},
                                                  {20, KJScriptTraditionalChinese}};
  constexpr uint32_t kWesternBit = 1 << 0;
  constexpr std::pair<uint32_t, int32_t> kAlphabetBits[] = {{1 << 2, KJScriptCyrillic},
                                                            {1 << 3, KJScriptGreek},
                                                            {1 << 5, KJScriptHebrew},
                                                            {1 << 6, KJScriptArabic},
                                                            {1 << 16, KJScriptThai}};
  // Roman stands for "no CJK code page so far". If no name settles the matter, the first page
  // found in the order of the table decides.
  int32_t first = KJScriptRoman;
  for (const auto& [bit, script] : kCJKBits) {
    if (!(bits >> bit & 1)) continue;
    const auto isInScript = [script = script](const NameEntry& entry) {
      return IsWindowsName(entry, script);
    };
    if (std::ranges::any_of(entries, isInScript)) return script;
    if (first == KJScriptRoman) first = script;
  }
  uint32_t alphabets = 0;
  for (const auto& [bit, script] : kAlphabetBits) alphabets |= bits & bit;
  for (const auto& [bit, script] : kAlphabetBits) {
    // Equality means that this is the only alphabet: bit 2 alone gives Cyrillic, but bits 2 and 3
    // together give Roman.
    if (first == KJScriptRoman && !(bits & kWesternBit) && alphabets == bit) return script;
  }
  return first;
}

// Hebrew and Arabic fonts from before Unicode have their character set in place of the upper flags
// of fsSelection. Any other font counts as Roman here.
int32_t ScriptOfSelection(uint16_t selection) {
  const int charSet = selection >> 8;
  if (charSet == charset::kHebrew) return KJScriptHebrew;
  const bool isArabic = charSet == charset::kArabic || charSet == charset::kArabicTraditional;
  return isArabic ? KJScriptArabic : KJScriptRoman;
}

bool IsMacRoman(const NameEntry& entry) {
  // Macintosh encoding numbers are script numbers, so the two can be compared.
  return entry.platform == NameEntry::kMacintosh && entry.encoding == KJScriptRoman;
}

void AppendUtf8(String& text, char32_t value) {
  // The number of bytes after the first. The shifted 0xFF80 then supplies the marker bits of the
  // first byte: U+20AC has two following, so it starts with 0xE0 | 2 and becomes E2 82 AC.
  const int following = value < 0x80 ? 0 : value < 0x800 ? 1 : value < 0x10000 ? 2 : 3;
  text += static_cast<char>(following ? 0xFF80 >> following | value >> 6 * following : value);
  for (int i = following - 1; i >= 0; --i)
    text += static_cast<char>(0x80 | (value >> 6 * i & 0x3F));
}

// Control characters are left out, and blanks at the end.
String ToUtf8(const NameEntry& entry) {
  const size_t unit = entry.IsUtf16() ? 2 : 1;
  // Counts whole characters, so an odd byte at the end of a UTF-16 name is ignored.
  const size_t end = std::min(entry.bytes.Size() / unit, kLongestName) * unit;
  String text;
  for (size_t at = 0; at < end; at += unit) {
    char32_t value = entry.bytes.Number(at, unit);
    // Single bytes are taken as Mac Roman, so callers must pass no other one-byte encoding. The
    // rank functions and AddOtherNames see to that.
    if (unit == 1 && value >= 0x80) value = (*GetCodePageUnicodeTable(codepage::kMacRoman))[value];
    if (value >= 0xD800 && value < 0xE000) {
      // Drops the second half of a pair that comes without a first, and a first half at the very
      // end.
      if (value >= 0xDC00 || at + unit >= end) continue;
      // Joins two halves and steps past the second: D83D DE00 gives 0x10000 + 0xF600 = U+1F600.
      value = 0x10000 + ((value & 0x3FF) << 10 | (entry.bytes.U16(at += unit) & 0x3FF));
    }
    if (value >= ' ') AppendUtf8(text, value);
  }
  // For a text of blanks alone the search gives npos, and adding 1 wraps to 0, which empties it.
  text.resize(text.find_last_not_of(' ') + 1);
  return text;
}

// Takes the first of the ids that has an entry of a rank above 0, and answers the text of its
// highest-ranking entry.
template <typename Rank>
String BestName(std::span<const NameEntry> entries, std::initializer_list<NameId> ids, Rank rank) {
  // The order of the ids outweighs the rank: a preferred family of rank 1 beats a plain family of
  // rank 4. Among equals the earliest entry stays.
  for (NameId id : ids) {
    const NameEntry* best = nullptr;
    for (const NameEntry& entry : entries)
      if (entry.id == id && rank(entry) > (best ? rank(*best) : 0)) best = &entry;
    if (best) return ToUtf8(*best);
  }
  return {};
}

// Prefers American English from Windows, then other English there, then English from elsewhere.
// Names in other languages still get 1, so a font that has nothing else isn't left nameless. Rank
// 0 marks text that ToUtf8 can't read.
int LatinRank(const NameEntry& entry) {
  constexpr uint16_t kUnitedStates = 0x0409;
  if (!entry.IsUtf16() && !IsMacRoman(entry)) return 0;
  if (!entry.IsEnglish()) return 1;
  if (entry.platform != NameEntry::kWindows) return 2;
  return entry.language == kUnitedStates ? 4 : 3;
}

// A Windows name in the code page of its script; empty if the code page lacks a character.
String InCodePage(const NameEntry& entry, int32_t script) {
  std::optional<SystemCodePage> codePage;
  String text;
  for (size_t at = 0; entry.bytes.Has(at, 2); at += 2) {
    const char16_t value = entry.bytes.U16(at);
    if (value < 0x80) {
      text += static_cast<char>(value);
      continue;
    }
    // Opened at the first character that needs it, so plain ASCII names do without a code page.
    if (!codePage) codePage.emplace(CharSetOfScript(script));
    const Code code = codePage->FromUnicode(value);
    // One missing character voids the whole name, and MakeMenuNames then leaves it out rather than
    // list a damaged one.
    if (!code) return {};
    text.append(code.Bytes().begin(), code.Bytes().end());
  }
  return text;
}

// Adds the family and full names that differ from the chosen ones, mostly in other languages.
void AddOtherNames(std::span<const NameEntry> entries, FontNameRecord& names) {
  for (const NameEntry& entry : entries) {
    const bool isFamily = entry.id == NameId::Family || entry.id == NameId::PreferredFamily;
    if ((!isFamily && entry.id != NameId::Full) || (!entry.IsUtf16() && !IsMacRoman(entry)))
      continue;
    String name = ToUtf8(entry);
    Vector<String>& others = isFamily ? names.otherFamilyNames : names.otherFullNames;
    // Compares with the chosen names, so those must be in the record before this runs.
    if (!name.empty() && name != (isFamily ? names.familyName : names.fullName) &&
        !std::ranges::count(others, name))
      others.push_back(std::move(name));
  }
}

}  // namespace

void ReadSfntNames(const Sfnt& font, FontNameRecord& names) {
  const Vector<NameEntry> entries = ReadNameTable(font.Table("name"_tag));
  if (const auto os2 = Os2Table::Read(font)) {
    // A script that the record already has is kept. Otherwise the code pages decide, and the old
    // character set counts only if they tell nothing.
    if (names.script == KJScriptRoman) names.script = ScriptOfCodePages(os2->codePages, entries);
    const int32_t oldScript = ScriptOfSelection(os2->selection);
    if (names.script == KJScriptRoman) names.script = oldScript;
    // Where the upper byte is a character set, its bits must not be read as flags: Arabic, 178 or
    // 0xB2, would set bit 9, which means oblique.
    const uint16_t flags = oldScript == KJScriptRoman ? os2->selection : os2->selection & 0xFF;
    // Some old fonts count weights from 1 to 9.
    const int32_t weight = os2->weightClass * (os2->weightClass < 10 ? 100 : 1);
    // A weight of 7 has become 700 by now. Zero or anything above 1000 is no usable weight, and
    // the record keeps what it had.
    if (weight > 0 && weight <= 1000) names.weightClass = weight;
    if (os2->widthClass >= 1 && os2->widthClass <= 9) names.widthClass = os2->widthClass;
    names.angleClass = (flags & (Os2Table::kItalic | Os2Table::kOblique)) != 0;
  }

  const auto read = [&](String& name, std::initializer_list<NameId> ids, auto rank) {
    if (String found = BestName(entries, ids, rank); !found.empty()) name = std::move(found);
  };
  read(names.fontName, {NameId::PostScript}, LatinRank);
  read(names.fullName, {NameId::Full}, LatinRank);
  read(names.familyName, {NameId::PreferredFamily, NameId::Family}, LatinRank);
  read(names.styleName, {NameId::PreferredStyle, NameId::Style}, LatinRank);
  // Some makers tell the slant by the name or the angle alone, or the boldness by the name, or
  // number their weights too low.
  const StyleClasses told = ClassifyStyleName(names.styleName);
  const auto post = PostHeader::Read(font.Table("post"_tag));
  // The name and the angle can only add a slant; they don't take away one that the flags gave.
  if (names.angleClass == 0) names.angleClass = told.italic || (post && post->italicAngle != 0);
  // Raises the weight but never lowers it: a font named bold with a weight of 400 gets the bold
  // weight, while a heavier number stands.
  if (told.weight >= kBoldWeight) names.weightClass = std::max(names.weightClass, told.weight);
  AddOtherNames(entries, names);
  // The rest is for CJK fonts, whose names in their own script are kept beside the Latin ones.
  if (!IsCJKScript(names.script)) return;

  const auto nativeRank = [&](const NameEntry& entry) -> int {
    // The rank is 1 or 0, so the first Windows name in the font's script is taken.
    return IsWindowsName(entry, names.script);
  };
  read(names.fullNameNative, {NameId::Full}, nativeRank);
  read(names.familyNameNative, {NameId::PreferredFamily, NameId::Family}, nativeRank);
  read(names.styleNameNative, {NameId::PreferredStyle, NameId::Style}, nativeRank);
}

Vector<uint8_t> MakeMenuNames(platform::ByteView nameTable, const KJFontDict& font) {
  enum Platform { kMacintosh, kWindows };
  // Leaves room for the count, which is known only at the end and copied in there. Each name
  // follows as four 32-bit numbers (platform, script, id, length) and its bytes, without padding:
  // after a name of five bytes the next one starts at 4 + 16 + 5 = 25, so readers must not assume
  // alignment.
  Vector<uint8_t> value(sizeof(int32_t));
  int32_t count = 0;
  bool named[2] = {};
  const auto add = [&](Platform platform, int32_t script, NameId id, std::string_view text) {
    // An empty text leaves the platform unnamed, so that the next fallback still gets its turn.
    if (text.empty()) return;
    const int32_t head[] = {platform, script, int32_t(id), int32_t(text.size())};
    const auto* bytes = reinterpret_cast<const uint8_t*>(head);
    value.insert(value.end(), bytes, bytes + sizeof head);
    value.insert(value.end(), text.begin(), text.end());
    named[platform] = true;
    ++count;
  };

  for (const NameEntry& entry : ReadNameTable(nameTable)) {
    // The limit is in bytes, enough for the longest name in UTF-16.
    if (entry.bytes.Size() > 2 * kLongestName) continue;
    if (entry.platform == NameEntry::kMacintosh && entry.id == NameId::Full) {
      // Macintosh names stay in their own encoding, whose number doubles as the script, while
      // Windows names are converted to the code page of their script.
      add(kMacintosh, entry.encoding, entry.id, entry.bytes.Text());
    } else if (entry.platform == NameEntry::kWindows && entry.IsUtf16() &&
               (entry.id == NameId::Family || entry.id == NameId::PreferredFamily)) {
      const int32_t script = ScriptFromLangID(entry.language);
      add(kWindows, script, entry.id, InCodePage(entry, script));
    }
  }
  // The database is loaded for Roman fonts alone.
  const FontNamesDatabase* database = font.script == KJScriptRoman ? LoadFontNames() : nullptr;
  if (const MenuNameEntry* known =
          database ? database->FindPSName(font.FontName().view()) : nullptr) {
    // Fallbacks fill just a platform that has no name yet. The database goes before the font
    // dictionary, whose names are the last resort.
    if (!named[kMacintosh]) add(kMacintosh, font.script, NameId::Full, known->macintoshName);
    if (!named[kWindows]) add(kWindows, font.script, NameId::Family, known->windowsName);
  }
  if (!named[kMacintosh]) add(kMacintosh, font.script, NameId::Full, font.fullName.view());
  if (!named[kWindows]) add(kWindows, font.script, NameId::Family, font.familyName.view());
  std::memcpy(value.data(), &count, sizeof count);
  return value;
}

}  // namespace kerjet
