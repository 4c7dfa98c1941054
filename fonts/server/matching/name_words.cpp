#include "name_words.h"

#include <algorithm>
#include <utility>

#include "kerjet.h"

namespace kerjet {
namespace {

// Writing scripts that kerjet.h has no names for.
enum : int32_t {
  kDevanagari = 9,
  kGurmukhi,
  kGujarati,
  kOriya,
  kBengali,
  kTamil,
  kTelugu,
  kKannada,
  kMalayalam,
  kSinhalese,
  kBurmese,
  kKhmer,
  kThai,
  kLaotian,
  kGeorgian,
  kArmenian,
  kTibetan = 26,
  kMongolian,
  kGeez
};

// clang-format off
// Parts of names as PlainLetters gives them. The first that is found tells the script.
constexpr std::pair<std::string_view, int32_t> kScriptWords[] = {
    {"cjkjp", KJScriptJapanese}, {"cjkkr", KJScriptKorean}, {"cjksc", KJScriptSimplifiedChinese},
    {"cjktc", KJScriptTraditionalChinese}, {"cjkhk", KJScriptTraditionalChinese},
    {"mincho", KJScriptJapanese}, {"msgothic", KJScriptJapanese}, {"mspgothic", KJScriptJapanese},
    {"msuigothic", KJScriptJapanese}, {"meiryo", KJScriptJapanese}, {"yugothic", KJScriptJapanese},
    {"heiseimin", KJScriptJapanese}, {"heiseikaku", KJScriptJapanese},
    {"heiseimaru", KJScriptJapanese}, {"hiramin", KJScriptJapanese}, {"hirakaku", KJScriptJapanese},
    {"hiramaru", KJScriptJapanese}, {"hiraginosansgb", KJScriptSimplifiedChinese},
    {"hiragino", KJScriptJapanese}, {"kozmin", KJScriptJapanese}, {"kozgo", KJScriptJapanese},
    {"ryumin", KJScriptJapanese}, {"gothicbbb", KJScriptJapanese}, {"futomin", KJScriptJapanese},
    {"futogo", KJScriptJapanese}, {"jun101", KJScriptJapanese}, {"shingo", KJScriptJapanese},
    {"udgothic", KJScriptJapanese}, {"udpgothic", KJScriptJapanese},
    {"kyokasho", KJScriptJapanese}, {"ipagothic", KJScriptJapanese}, {"takao", KJScriptJapanese},
    {"batang", KJScriptKorean}, {"gungsuh", KJScriptKorean}, {"gulim", KJScriptKorean},
    {"dotum", KJScriptKorean}, {"malgun", KJScriptKorean}, {"myeongjo", KJScriptKorean},
    {"myungjo", KJScriptKorean}, {"hygothic", KJScriptKorean}, {"applegothic", KJScriptKorean},
    {"sdgothic", KJScriptKorean}, {"nanum", KJScriptKorean},
    {"dfkai", KJScriptTraditionalChinese}, {"mingliu", KJScriptTraditionalChinese},
    {"mingstd", KJScriptTraditionalChinese}, {"fanheiti", KJScriptTraditionalChinese},
    {"jhenghei", KJScriptTraditionalChinese}, {"msunglight", KJScriptTraditionalChinese},
    {"msungstd", KJScriptTraditionalChinese}, {"mheimedium", KJScriptTraditionalChinese},
    {"mheistd", KJScriptTraditionalChinese}, {"pingfangtc", KJScriptTraditionalChinese},
    {"pingfanghk", KJScriptTraditionalChinese}, {"lisong", KJScriptTraditionalChinese},
    {"lihei", KJScriptTraditionalChinese}, {"heititc", KJScriptTraditionalChinese},
    {"songtitc", KJScriptTraditionalChinese}, {"kaititc", KJScriptTraditionalChinese},
    {"simsun", KJScriptSimplifiedChinese}, {"simhei", KJScriptSimplifiedChinese},
    {"simkai", KJScriptSimplifiedChinese}, {"simfang", KJScriptSimplifiedChinese},
    {"kaiti", KJScriptSimplifiedChinese}, {"fangsong", KJScriptSimplifiedChinese},
    {"yahei", KJScriptSimplifiedChinese}, {"dengxian", KJScriptSimplifiedChinese},
    {"stsong", KJScriptSimplifiedChinese}, {"stzhongsong", KJScriptSimplifiedChinese},
    {"songstd", KJScriptSimplifiedChinese}, {"songti", KJScriptSimplifiedChinese},
    {"heiti", KJScriptSimplifiedChinese}, {"stxihei", KJScriptSimplifiedChinese},
    {"pingfang", KJScriptSimplifiedChinese}, {"wenquanyi", KJScriptSimplifiedChinese},
    {"arabic", KJScriptArabic}, {"sakkalmajalla", KJScriptArabic}, {"andalus", KJScriptArabic},
    {"naskh", KJScriptArabic}, {"nastaliq", KJScriptArabic}, {"geezapro", KJScriptArabic},
    {"albayan", KJScriptArabic}, {"aldhabi", KJScriptArabic}, {"kufi", KJScriptArabic},
    {"hebrew", KJScriptHebrew}, {"frankruehl", KJScriptHebrew}, {"frankruhl", KJScriptHebrew},
    {"narkisim", KJScriptHebrew}, {"miriam", KJScriptHebrew}, {"davidmt", KJScriptHebrew},
    {"aharoni", KJScriptHebrew}, {"levenim", KJScriptHebrew}, {"peninim", KJScriptHebrew},
    {"gisha", KJScriptHebrew},
    {"devanagari", kDevanagari}, {"mangal", kDevanagari}, {"kokila", kDevanagari},
    {"aparajita", kDevanagari}, {"utsaah", kDevanagari}, {"nirmalaui", kDevanagari},
    {"gurmukhi", kGurmukhi}, {"raavi", kGurmukhi}, {"gujarati", kGujarati}, {"shruti", kGujarati},
    {"oriya", kOriya}, {"kalinga", kOriya}, {"bengali", kBengali}, {"bangla", kBengali},
    {"vrinda", kBengali}, {"tamil", kTamil}, {"latha", kTamil}, {"inaimathi", kTamil},
    {"telugu", kTelugu}, {"gautami", kTelugu}, {"kannada", kKannada}, {"tunga", kKannada},
    {"malayalam", kMalayalam}, {"kartika", kMalayalam}, {"sinhala", kSinhalese},
    {"iskoolapota", kSinhalese}, {"myanmar", kBurmese}, {"khmer", kKhmer}, {"daunpenh", kKhmer},
    {"moolboran", kKhmer}, {"thai", kThai}, {"angsana", kThai}, {"browallia", kThai},
    {"cordianew", kThai}, {"cordiaupc", kThai}, {"thsarabun", kThai}, {"thonburi", kThai},
    {"leelawadee", kThai}, {"laoui", kLaotian}, {"notosanslao", kLaotian}, {"dokchampa", kLaotian},
    {"georgian", kGeorgian}, {"armenian", kArmenian}, {"tibetan", kTibetan},
    {"microsofthimalaya", kTibetan}, {"mongolian", kMongolian}, {"ethiopic", kGeez},
    {"nyala", kGeez}};
// Of the East Asian ones, those of fonts whose strokes have serifs.
constexpr std::string_view kEastAsianSerifWords[] = {
    "serif", "mincho", "heiseimin", "hiramin", "hiraginomin", "kozmin", "ryumin", "futomin",
    "kyokasho", "batang", "gungsuh", "myeongjo", "myungjo", "song", "sung", "ming", "simsun", "kai",
    "simfang"};
// clang-format on

char ToLower(char c) { return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; }

}  // namespace

String PlainLetters(std::string_view name) {
  String letters;
  for (char c : name) {
    if (c != ' ' && c != '-') letters += ToLower(c);
  }
  return letters;
}

bool IsSpeltWith(std::string_view name, std::string_view letters) {
  for (char c : name) {
    if (c == ' ' || c == '-') continue;
    if (letters.empty() || letters.front() != ToLower(c)) return false;
    letters.remove_prefix(1);
  }
  return letters.empty();
}

int32_t ScriptOfNameWords(std::string_view name) {
  const String letters = PlainLetters(name);
  const auto word = std::ranges::find_if(
      kScriptWords, [&](const auto& row) { return letters.find(row.first) != letters.npos; });
  return word == std::end(kScriptWords) ? KJScriptRoman : word->second;
}

bool IsEastAsianSerifName(std::string_view name) {
  const String letters = PlainLetters(name);
  return std::ranges::any_of(kEastAsianSerifWords, [&](std::string_view word) {
    return letters.find(word) != letters.npos;
  });
}

std::string_view FontOfDesignWords(std::string_view name) {
  // In the order of their weight: a "Sans Mono" has one width for all letters.
  constexpr std::pair<std::string_view, std::string_view> kDesigns[] = {
      {"Mono", "Consolas"},       {"Monospace", "Consolas"}, {"Code", "Consolas"},
      {"Script", "BrushScript"},  {"Sans", "Helvetica"},     {"Gothic", "Helvetica"},
      {"Grotesque", "Helvetica"}, {"Grotesk", "Helvetica"}};
  for (const auto& [word, font] : kDesigns) {
    const size_t at = name.find(word), end = at + word.size();
    const bool isWhole =
        at != name.npos && (end == name.size() || name[end] < 'a' || name[end] > 'z');
    if (isWhole) return font;
  }
  return {};
}

}  // namespace kerjet
