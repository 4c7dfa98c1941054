/*
 * Compares font names by their words and reads a script or a design from them. Lists of words are
 * in plain letters, which are small and without spaces, hyphens and commas, while the bounds of
 * words are found in the name as spelt, where capitals show them. BeginsWord and EndsWord set
 * these bounds, LengthOfFirstWords matches from the start of a name, and HasWords tries that at
 * each place. The searches for scripts, hands and design words rest on HasWords, but East Asian
 * designs are sought as mere parts of the letters.
 */
#include "name_words.h"

#include <algorithm>
#include <utility>

#include "ignoring_case.h"
#include "kerjet.h"

namespace kerjet {
namespace {

using platform::LowerCase;

// clang-format off
struct ScriptWords {
  int32_t script;
  // Single blanks only: two in a row would make TakeWord give an empty word, of which HasWords
  // reads the front.
  std::string_view words;  // parted by blanks
};
// Whole words of names, as PlainLetters gives them. The first row that has one tells the script.
constexpr ScriptWords kScriptWords[] = {
    {KJScriptTraditionalChinese,
     "sanstc seriftc sanshk serifhk cjktc cjkhk dfkai mingliu mingstd fanheiti jhenghei "
     "msunglight msungstd mheimedium mheistd pingfangtc pingfanghk lisong lihei heititc "
     "songtitc kaititc 體"},
    {KJScriptKorean,
     "sanskr serifkr hansansk hanserifk cjkkr batang gungsuh gulim dotum malgun myeongjo "
     "myungjo hygothic applegothic sdgothic nanum gungseo adobegothic"},
    {KJScriptSimplifiedChinese,
     "notosanssc notoserifsc hansanssc hanserifsc hansanscn hanserifcn cjksc hiraginosansgb "
     "simsun simhei simkai simfang kaiti fangsong yahei dengxian stsong stzhongsong songstd "
     "songti heiti stxihei pingfang wenquanyi xingkai lisu youyuan fz uming ukai"},
    {KJScriptJapanese,
     "sansjp serifjp hansans hanserif cjkjp mincho msgothic mspgothic msuigothic meiryo "
     "yugothic heiseimin heiseikaku heiseimaru hiramin hirakaku hiramaru hiragino kozmin "
     "kozgo ryumin gothicbbb futomin futogo jun101 shingo udgothic udpgothic kyokasho "
     "ipagothic takao vlgothic vlpgothic yumin yugo hg 明朝 書体"},
    {KJScriptExtendedArabic, "urdu nastaliq nastaleeq"},
    {KJScriptArabic,
     "arabic sakkalmajalla andalus naskh nazanin geezapro albayan aldhabi kufi"},
    {KJScriptHebrew,
     "hebrew frankruehl frankruhl narkisim miriam david davidmt aharoni levenim peninim gisha rod "
     "guttman"},
    {KJScriptDevanagari, "devanagari mangal kokila aparajita utsaah nirmalaui"},
    {KJScriptGurmukhi, "gurmukhi raavi"},
    {KJScriptGujarati, "gujarati shruti"},
    {KJScriptOriya, "oriya kalinga"},
    {KJScriptBengali, "bengali bangla vrinda"},
    {KJScriptTamil, "tamil latha inaimathi"},
    {KJScriptTelugu, "telugu gautami"},
    {KJScriptKannada, "kannada tunga"},
    {KJScriptMalayalam, "malayalam kartika"},
    {KJScriptSinhalese, "sinhala iskoolapota"},
    {KJScriptBurmese, "myanmar"},
    {KJScriptKhmer, "khmer daunpenh moolboran"},
    {KJScriptThai,
     "thai angsana browallia cordianew cordiaupc dilleniaupc eucrosiaupc freesiaupc irisupc "
     "jasmineupc kodchiangupc lilyupc sarabun thonburi leelawadee"},
    {KJScriptLaotian, "laoui notosanslao dokchampa"},
    {KJScriptGeorgian, "georgian"},
    {KJScriptArmenian, "armenian"},
    {KJScriptTibetan, "tibetan microsofthimalaya"},
    {KJScriptMongolian, "mongolian"},
    {KJScriptGeez, "ethiopic nyala"}};
// Parts of the names of East Asian fonts whose strokes have serifs.
constexpr std::string_view kEastAsianSerifParts[] = {
    "serif", "mincho", "heiseimin", "hiramin", "hiraginomin", "kozmin", "ryumin", "futomin",
    "kyokasho", "yumin", "batang", "gungsuh", "gungseo", "myeongjo", "myungjo", "song",
    "sung", "ming", "simsun", "kai", "simfang", "明", "宋", "楷", "바탕", "명조", "궁서"};
// Parts of the names of East Asian fonts whose Latin letters have one width. Some have a
// proportional twin, such as "MS-PGothic", which must not match.
constexpr std::string_view kFixedParts[] = {
    "msgothic", "msmincho", "ipagothic", "ipamincho", "takaogothic",
    "takaomincho", "hggothic", "hgmincho", "gulimche", "dotumche", "batangche", "gungsuhche",
    "nsimsun", "ＭＳゴシック", "ＭＳ明朝", "굴림체", "돋움체", "바탕체", "궁서체", "新宋", "等幅"};
// clang-format on

// Letters of one script, in UTF-8.
struct Block {
  int32_t script;
  std::string_view first, end;
};
// UTF-8 text sorts by bytes as its letters do by code point, so ScriptOfLetters can compare it
// directly. `end` is the first letter after a block. The blocks don't overlap, so the order of the
// rows decides nothing.
constexpr Block kBlocks[] = {{KJScriptArmenian, "\u0530", "\u0590"},
                             {KJScriptHebrew, "\u0590", "\u0600"},
                             {KJScriptArabic, "\u0600", "\u0700"},
                             {KJScriptDevanagari, "\u0900", "\u0980"},
                             {KJScriptBengali, "\u0980", "\u0A00"},
                             {KJScriptGurmukhi, "\u0A00", "\u0A80"},
                             {KJScriptGujarati, "\u0A80", "\u0B00"},
                             {KJScriptOriya, "\u0B00", "\u0B80"},
                             {KJScriptTamil, "\u0B80", "\u0C00"},
                             {KJScriptTelugu, "\u0C00", "\u0C80"},
                             {KJScriptKannada, "\u0C80", "\u0D00"},
                             {KJScriptMalayalam, "\u0D00", "\u0D80"},
                             {KJScriptSinhalese, "\u0D80", "\u0E00"},
                             {KJScriptThai, "\u0E00", "\u0E80"},
                             {KJScriptLaotian, "\u0E80", "\u0F00"},
                             {KJScriptTibetan, "\u0F00", "\u1000"},
                             {KJScriptBurmese, "\u1000", "\u10A0"},
                             {KJScriptGeorgian, "\u10A0", "\u1100"},
                             {KJScriptGeez, "\u1200", "\u1380"},
                             {KJScriptKhmer, "\u1780", "\u1800"},
                             {KJScriptMongolian, "\u1800", "\u18B0"},
                             {KJScriptJapanese, "\u3041", "\u3100"},
                             {KJScriptSimplifiedChinese, "\u4E00", "\uA000"},
                             {KJScriptKorean, "\uAC00", "\uD7A4"}};

// Only ASCII letters count. The bytes of other letters are never small, so a Han letter can begin
// or end a word anywhere.
bool IsSmall(char c) { return c >= 'a' && c <= 'z'; }
bool IsBlank(char c) { return c == ' ' || c == '-' || c == ','; }

// Whether a word ends there. A small letter continues it, so "Georgiana" isn't Georgian.
bool EndsWord(std::string_view name, size_t end) {
  // Capitals, digits and blanks all end a word, so "symbol" is found in "SymbolMT" but not in
  // "Symbola".
  return end == name.size() || !IsSmall(name[end]);
}

// Whether whole words of the name are spelt with these plain letters.
bool HasWords(std::string_view name, std::string_view letters) {
  for (size_t start = 0; start < name.size(); ++start) {
    if (LowerCase(name[start]) == letters.front() && BeginsWord(name, start) &&
        LengthOfFirstWords(name.substr(start), letters) > 0)
      return true;
  }
  return false;
}

// The script in which a name is written, in UTF-8. Han letters alone count as simplified Chinese.
int32_t ScriptOfLetters(std::string_view name) {
  int32_t script = KJScriptRoman;
  for (size_t at = 0; at + 1 < name.size(); ++at) {
    if ((name[at + 1] & 0xC0) != 0x80) continue;  // no letter beyond ASCII, or not UTF-8
    // Three bytes are enough for each block listed. A letter of two bytes takes one byte of the
    // next along, which doesn't change its block, since the bounds there differ within two bytes:
    // alef is D7 90, between D6 90 and D8 80. A start inside a letter finds no block, as such a
    // byte is below C0 and the lowest bound begins with D6.
    const std::string_view letter = name.substr(at, 3);
    const auto isOfBlock = [&](const Block& b) { return letter >= b.first && letter < b.end; };
    const Block* const block = std::ranges::find_if(kBlocks, isOfBlock);
    if (block == std::end(kBlocks)) continue;
    script = block->script;
    // Japanese and Korean names may have Han letters too, so the search goes on: in a name of Han
    // letters and kana, the kana make it Japanese.
    if (script != KJScriptSimplifiedChinese) return script;
  }
  return script;
}

}  // namespace

String PlainLetters(std::string_view name) {
  String letters;
  AppendPlainLetters(letters, name);
  return letters;
}

// Appends, so NameIndex can gather the letters of many names in one string.
void AppendPlainLetters(String& letters, std::string_view name) {
  for (char c : name) {
    if (!IsBlank(c)) letters += LowerCase(c);
  }
}

// Gives the same answer as comparing PlainLetters(name) with `letters`, without building a string.
// The letters must be plain already.
bool IsSpeltWith(std::string_view name, std::string_view letters) {
  for (char c : name) {
    if (IsBlank(c)) continue;
    if (letters.empty() || letters.front() != LowerCase(c)) return false;
    letters.remove_prefix(1);
  }
  // Letters left over mean that the name is only the beginning of what was sought.
  return letters.empty();
}

bool BeginsWord(std::string_view name, size_t at) {
  if (IsBlank(name[at])) return false;
  // A small letter begins a word only at the start or after something that isn't an ASCII letter,
  // so the "t" of "Sometimes" doesn't. Any other character but a blank does, so each capital of
  // "URWGothic" is a possible beginning.
  return at == 0 || !IsSmall(name[at]) || !IsSmall(LowerCase(name[at - 1]));
}

// The length counts the blanks passed, so a caller can cut the name there: "timesnewroman" takes
// 15 characters of "Times New Roman,Bold". Zero means no match.
size_t LengthOfFirstWords(std::string_view name, std::string_view letters) {
  size_t at = 0, matched = 0;
  for (; at < name.size() && matched < letters.size(); ++at) {
    if (IsBlank(name[at])) continue;
    if (LowerCase(name[at]) != letters[matched]) return 0;
    ++matched;
  }
  return matched == letters.size() && EndsWord(name, at) ? at : 0;
}

std::string_view TakeWord(std::string_view& words) {
  const std::string_view word = words.substr(0, words.find(' '));
  // The last word has no blank after it, hence the bound. Then `words` is left empty, which ends
  // the callers' loops.
  words.remove_prefix(std::min(word.size() + 1, words.size()));
  return word;
}

int32_t ScriptOfNameWords(std::string_view name) {
  // The order of the rows matters: "Source Han Sans SC" has "hansanssc" of the simplified Chinese
  // row but also "hansans" of the Japanese one, which must come later.
  for (const auto& [script, words] : kScriptWords) {
    for (std::string_view rest = words; !rest.empty();)
      if (HasWords(name, TakeWord(rest))) return script;
  }
  // The letters decide only where no word did, so a name in Han letters with a listed Japanese
  // word stays Japanese.
  return ScriptOfLetters(name);
}

EastAsianDesign ReadEastAsianDesign(std::string_view name) {
  const String letters = PlainLetters(name);
  // A part may stand inside a word, so the answer means something only for the names of East Asian
  // fonts: even "Flamingo" has "ming".
  const auto isIn = [&](std::string_view part) { return letters.find(part) != letters.npos; };
  // The two answers are independent: "MS-Mincho" has both "mincho" and "msmincho", so it has
  // serifs and one width.
  return {.hasSerifs = std::ranges::any_of(kEastAsianSerifParts, isIn),
          .isFixed = std::ranges::any_of(kFixedParts, isIn)};
}

bool IsOfBookHand(std::string_view name) {
  constexpr std::string_view kHands[] = {"naskh", "amiri", "scheherazade", "traditionalarabic"};
  return std::ranges::any_of(kHands, [&](std::string_view hand) { return HasWords(name, hand); });
}

bool IsOfOrnateHand(std::string_view name) {
  constexpr std::string_view kHands[] = {"nastaliq", "nastaleeq", "kufi",     "diwani",    "ruqaa",
                                         "rashi",    "thuluth",   "tholoth",  "tughra",    "muol",
                                         "moul",     "fasthand",  "freehand", "decorative"};
  return std::ranges::any_of(kHands, [&](std::string_view hand) { return HasWords(name, hand); });
}

std::string_view FontOfDesignWords(std::string_view name) {
  // The first row that matches counts: a "Sans Mono" has one width for all letters, and a "Sans
  // Serif" has no serifs.
  constexpr std::pair<std::string_view, std::string_view> kDesigns[] = {
      {"dingbats", "ZapfDingbats"}, {"mono", "Consolas"},       {"monospace", "Consolas"},
      {"monospaced", "Consolas"},   {"typewriter", "Consolas"}, {"code", "Consolas"},
      {"script", "BrushScript"},    {"sans", "Helvetica"},      {"gothic", "Helvetica"},
      {"grotesque", "Helvetica"},   {"grotesk", "Helvetica"},   {"slab", "CenturySchoolbook"},
      {"serif", "TimesNewRoman"}};
  // Whole words are sought, so "mono" doesn't match "Monospace", which needs a row of its own.
  const auto design =
      std::ranges::find_if(kDesigns, [&](const auto& row) { return HasWords(name, row.first); });
  // The texts are literals, so they outlive the local table. Each must be a family that
  // known_families.cpp lists, since StandInFamiliesFor looks it up in place of the family it had
  // found.
  return design == std::end(kDesigns) ? std::string_view() : design->second;
}

}  // namespace kerjet
