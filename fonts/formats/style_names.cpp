// The style is what the full name has beyond the family. Failing that, the PostScript name is split
// in two, words that belong on the other side change sides, and both halves are spelt out.

#include "style_names.h"

#include <algorithm>
#include <initializer_list>
#include <span>

#include "ignoring_case.h"

namespace kerjet {
namespace {

using platform::LowerCase;
using std::string_view;

constexpr size_t kLongestName = 127;

bool IsUpper(char c) { return c >= 'A' && c <= 'Z'; }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// Whether `list`, whose words are separated by blanks, contains `word`.
bool IsListed(string_view word, string_view list) {
  for (size_t start = 0; start < list.size();) {
    const size_t end = std::min(list.find(' ', start), list.size());
    if (list.substr(start, end - start) == word) return true;
    start = end + 1;
  }
  return false;
}

string_view SkipAny(string_view text, string_view characters) {
  return text.substr(std::min(text.find_first_not_of(characters), text.size()));
}

void HyphensToSpaces(String& text) { std::ranges::replace(text, '-', ' '); }

void CutWithSpaces(String& text, size_t at) {
  while (at > 0 && text[at - 1] == ' ') --at;
  text.resize(at);
}

bool RemovePrefix(String& text, string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.erase(0, prefix.size());
  return true;
}

bool RemoveSuffix(String& text, string_view suffix) {
  if (!text.ends_with(suffix)) return false;
  text.resize(text.size() - suffix.size());
  return true;
}

// ---- From the full name ----

// Removes the first word of `words` from both texts as long as `text` begins with it and a blank
// follows it in `words`. Answers how many words were removed.
int TakeCommonWords(string_view& words, string_view& text, bool textHasBlanks) {
  for (int taken = 0;; ++taken) {
    const size_t blank = words.find(' ');
    if (blank == string_view::npos || !text.starts_with(words.substr(0, blank))) return taken;
    words.remove_prefix(blank + 1);
    text.remove_prefix(std::min(blank + textHasBlanks, text.size()));
  }
}

bool StyleFromFullName(string_view full, string_view family, String& style) {
  constexpr string_view kSeparators = " \t-";
  if (full.starts_with(family)) {
    full = SkipAny(full.substr(family.size()), kSeparators);
    if (full.empty()) return false;
  } else if (TakeCommonWords(family, full, true)) {
    full = SkipAny(full, kSeparators);
  } else {
    if (!TakeCommonWords(full, family, false)) return false;
    full = SkipAny(full, kSeparators);
    if (full == family) return false;
  }
  if (full.size() > kLongestName) return false;
  style = full;
  HyphensToSpaces(style);
  return true;
}

// ---- From the PostScript name ----

struct CapitalWords {
  size_t beforeLast, last;  // where they start
};

CapitalWords FindLastCapitalWords(string_view text) {
  const auto startBefore = [&](size_t end) {
    while (end > 0 && !IsUpper(text[--end])) continue;
    return end;
  };
  const size_t last = startBefore(text.size());
  return {startBefore(last), last};
}

// Where the style words at the end of a name begin; npos when it ends in none.
size_t FindStyleWords(string_view name) {
  const CapitalWords words = FindLastCapitalWords(name);
  const string_view last = name.substr(words.last);
  const auto withWordBefore = [&](std::initializer_list<string_view> beginnings) {
    for (string_view beginning : beginnings)
      if (name.substr(words.beforeLast).starts_with(beginning)) return words.beforeLast;
    return words.last;
  };
  if (last == "Bold") return withWordBefore({"Demi", "Extr", "Semi", "Ultr"});
  if (last == "Italic" || last == "Outline") return withWordBefore({"Bold"});
  if (last == "Light") return withWordBefore({"X"});
  return IsListed(last,
                  "Book Cond Demi Font Mono Open Thin Black Contour Heavy Inline Medium Regular "
                  "Roman Swash Tilting Ultra Plain Pi")
             ? words.last
             : string_view::npos;
}

// False when nothing in the name tells a style.
bool SplitStyleFromPostScriptName(String& name, String& style) {
  if (const size_t hyphen = name.find('-'); hyphen != String::npos) {
    style = SkipAny(string_view(name).substr(hyphen + 1), " ");
    name.resize(hyphen);
    return true;
  }
  size_t start = style.empty() ? String::npos : name.rfind(style);
  if (start == String::npos || start == 0) {
    start = FindStyleWords(name);
    if (start == String::npos) return false;
    style = name.substr(start);
  }
  CutWithSpaces(name, start);
  return true;
}

void MoveMisplacedWords(String& name, String& style) {
  if (RemoveSuffix(name, "Alt")) {
    style += "Alt";
  } else if (RemoveSuffix(name, "Exp")) {
    style += "Exp";
  } else if (RemoveSuffix(name, "Cyr")) {
    style.insert(0, "Cyr");
  } else if (RemoveSuffix(name, "CE")) {
    style.insert(0, "CE");
  }

  constexpr string_view kJoined = "ITCbyBT";
  if (const size_t at = name.find(kJoined); at != String::npos && name.size() <= kLongestName - 3)
    name.replace(at, kJoined.size(),
                 at + kJoined.size() < name.size() ? "ITC by BT " : "ITC by BT");

  if (RemovePrefix(style, "Handtooled")) name += "Handtooled";
  if (RemoveSuffix(style, "MT")) name += "MT";
}

void AddVendorPrefix(String& family, string_view style) {
  struct Vendor {
    string_view prefix, families;
    string_view styles = {};  // empty: with any style
  };
  static constexpr Vendor kVendors[] = {
      {"ITC",
       "AmericanTypewriter Anna Beesknees Benguiat BenguiatGothic Bookman BookmanCE Century "
       "CenturyHandtooled Cerigo CheltenhamHandtooled Cushing Esprit Fenice Flora FranklinGothic "
       "Garamond GaramondHandtooled Giovanni GoudySans Highlander Isadora Korinna Leawood "
       "LegacySans LegacySerif LubalinGraph Machine MendozaRoman MonaLisa MotterCorpusMM "
       "NewBaskerville Novarese OfficinaSans OfficinaSerif Ozwald Quorum SerifGothic Slimbach "
       "Souvenir StoneInformal StoneSans StoneSerif Tiepolo Tiffany Usherwood Veljovic "
       "ZapfChancery ZapfDingbats"},
      {"ITC", "Cheltenham",
       "Bold BoldCond BoldCondItalic BoldItalic Book BookCond BookCondItalic BookItalic Light "
       "LightCond LightCondItalic LightItalic Ultra UltraCond UltraCondItalic UltraItalic"},
      {"ITC", "Clearface",
       "Black BlackItalic Bold BoldItalic Heavy HeavyItalic Regular RegularItalic"},
      {"ITC", "Galliard", "Black BlackItalic Bold BoldItalic Italic Roman Ultra UltraItalic"},
      {"Berthold", "BaskervilleBook City Imago WalbaumBook"},
      {"PMN", "Caecilia"},
      {"Linotype", "Centennial"},
      {"Jaeger", "DailyNews"},
  };
  for (const Vendor& vendor : kVendors) {
    if (!IsListed(family, vendor.families)) continue;
    if (vendor.styles.empty() || IsListed(style, vendor.styles)) family.insert(0, vendor.prefix);
    return;
  }
}

// ---- Spelling out ----

// Inserts a space before each capital that begins a word, and before each number.
void InsertWordSpaces(String& text) {
  for (size_t i = 1; i < text.size(); ++i) {
    const char before = text[i - 1], current = text[i], after = text[i + 1];
    const bool lowerFollows = after != '\0' && after != ' ' && !IsUpper(after);
    const bool beginsWord =
        IsUpper(current) ? !IsUpper(before) || lowerFollows : IsDigit(current) && !IsDigit(before);
    if (before != ' ' && beginsWord) text.insert(i++, 1, ' ');
  }
}

string_view ExpandStyleAbbreviation(string_view token) {
  struct Abbreviation {
    string_view letters, word;
  };
  // clang-format off
  static constexpr Abbreviation kAbbreviations[] = {
      {"a", "Alt"}, {"x", "Extra"}, {"bd", "Bold"}, {"bk", "Book"}, {"bl", "Black"},
      {"cm", "Compressed"}, {"cn", "Condensed"}, {"ct", "Compact"}, {"dm", "Demi"},
      {"ds", "Display"}, {"eb", "Extra Bold"}, {"ep", "Exp"}, {"ex", "Extended"},
      {"fs", "Flare Serif"}, {"hs", "Half Serif"}, {"hv", "Heavy"}, {"ic", "Inclined"},
      {"in", "Inline"}, {"it", "Italic"}, {"ks", "Kursiv"}, {"lt", "Light"}, {"md", "Medium"},
      {"nd", "Nord"}, {"no", "Normal"}, {"nr", "Narrow"}, {"op", "Optical Size"},
      {"or", "Ornaments"}, {"os", "Os"}, {"ou", "Outline"}, {"po", "Poster"}, {"rd", "Rounded"},
      {"rg", "Regular"}, {"sa", "Sans"}, {"sb", "Semibold"}, {"se", "Semi Extended"},
      {"sh", "Shaded"}, {"sl", "Slanted"}, {"sr", "Serif"}, {"st", "Stencil"}, {"su", "Super"},
      {"sw", "Swash"}, {"th", "Thin"}, {"ti", "Tilting"}, {"tx", "Text"}, {"ul", "Ultra"},
      {"wi", "Wide"}, {"xb", "Extra Black"}, {"xc", "Extra Condensed"}, {"xe", "Extra Extended"},
      {"beg", "Beginnings"}, {"blk", "Black"}, {"cnd", "Condensed"}, {"cyr", "Cyrillic"},
      {"end", "Endings"}, {"lig", "Ligatures"}, {"med", "Medium"}, {"obl", "Oblique"},
      {"scr", "Script"}, {"ult", "Ultra"}, {"ital", "Italic"}, {"caps", "Capitals"},
      {"cmpr", "Compressed"}, {"cond", "Condensed"},
  };
  // clang-format on
  for (const auto& [letters, word] : kAbbreviations)
    if (platform::EqualIgnoringCase(token, letters)) return word;
  if (token.starts_with("Expert")) return "Exp";
  if (token.starts_with("PScript")) return "PostScript";
  if (token.starts_with("Alternate")) return "Alt";
  return token;
}

String ExpandStyleAbbreviations(string_view text) {
  String expanded;
  for (size_t start = 0; start < text.size();) {
    const size_t end = std::min(text.find(' ', start), text.size());
    const string_view word = ExpandStyleAbbreviation(text.substr(start, end - start));
    expanded += word;
    start = end + 1;
    if (start < text.size() && word != "Os") expanded += ' ';  // "OsF" is one word
  }
  return expanded;
}

void SpellOutStyle(String& style) {
  HyphensToSpaces(style);
  if (style.size() > 3 && IsUpper(style[3]) && RemovePrefix(style, "Alt")) style += "Alt";
  if (RemovePrefix(style, "Swash")) style += "Swash";
  for (string_view plain : {"Regular", "Roman"})
    if (style.size() > plain.size() && RemovePrefix(style, plain)) style = SkipAny(style, " ");
  if (const size_t at = style.find("SemiBold"); at != String::npos) style[at + 4] = 'b';
  for (string_view word : {"Regular", "Light", "Ultra", "Medium"}) {
    if (!word.starts_with(style)) continue;
    style = word;
    break;
  }
  InsertWordSpaces(style);
  style = ExpandStyleAbbreviations(style);
}

struct ClassWord {
  string_view word;
  int value;
};

int FirstClassIn(string_view text, std::initializer_list<ClassWord> words, int otherwise) {
  for (const auto& [word, value] : words)
    if (text.find(word) != string_view::npos) return value;
  return otherwise;
}

}  // namespace

void DeriveFamilyAndStyle(const StatedNames& names, String& family, String& style,
                          bool familyIsPostScriptName) {
  if (!family.empty() && !names.full.empty() && StyleFromFullName(names.full, family, style))
    return;

  String scratch;
  String& name = family.empty() || familyIsPostScriptName ? family : scratch;
  name = names.postScript.substr(0, kLongestName);
  if (style.empty()) style = names.style;
  if (!SplitStyleFromPostScriptName(name, style)) {
    style = "Regular";
    if (!names.full.empty()) family = names.full;
  }
  HyphensToSpaces(name);
  MoveMisplacedWords(name, style);
  AddVendorPrefix(name, style);
  if (name == "QuennelInvis") {
    name = "QuennelInvisFont";
  } else if (!name.starts_with("VT1")) {
    InsertWordSpaces(name);
  }

  if (style.empty() || style.starts_with("Font")) style = "Regular";
  SpellOutStyle(style);
  if (family.ends_with(style)) style = "Regular";
  family.resize(std::min(family.size(), kLongestName));
  style.resize(std::min(style.size(), kLongestName));
}

StyleClasses ClassifyStyleName(string_view style) {
  String text;
  for (char c : style)
    if (c != ' ' && text.size() < kLongestName) text += LowerCase(c);

  // A word must stand before the words that it contains: "semibold" before "bold".
  StyleClasses classes;
  // clang-format off
  classes.weight = FirstClassIn(text,
      {{"thin", 100}, {"extralight", 200}, {"ultralight", 200}, {"light", 300}, {"medium", 500},
       {"semibold", 600}, {"demibold", 600}, {"demi", 600}, {"extrabold", 800}, {"ultrabold", 800},
       {"ultra", 800}, {"super", 800}, {"bold", 700}, {"black", 900}, {"poster", 900},
       {"heavy", 900}, {"nord", 900}}, classes.weight);
  classes.width = FirstClassIn(text,
      {{"ultracondensed", 1}, {"extracompressed", 1}, {"ultracompressed", 1}, {"extracondensed", 2},
       {"compressed", 2}, {"semicondensed", 4}, {"compact", 4}, {"narrow", 4}, {"condensed", 3},
       {"semiexpanded", 6}, {"semiextended", 6}, {"extraexpanded", 8}, {"extraextended", 8},
       {"ultraexpanded", 9}, {"ultraextended", 9}, {"expanded", 7}, {"extended", 7}}, classes.width);
  // clang-format on
  classes.italic = FirstClassIn(text, {{"italic", 1}, {"oblique", 1}}, 0);
  return classes;
}

std::optional<StyleClasses> ReadStyleWords(string_view text) {
  constexpr string_view kSeparators = " ,-";
  constexpr string_view kWords =
      "regular normal plain roman book text thin hairline extra ultra semi demi light medium bold "
      "semibold demibold extrabold ultrabold extralight ultralight heavy black italic oblique "
      "slanted inclined kursiv condensed compressed narrow compact expanded extended wide";
  String style(SkipAny(text, kSeparators).substr(0, kLongestName));
  if (style.empty()) return std::nullopt;
  std::ranges::replace(style, ',', ' ');
  SpellOutStyle(style);
  for (string_view rest = style; !(rest = SkipAny(rest, kSeparators)).empty();) {
    const string_view word = rest.substr(0, rest.find_first_of(kSeparators));
    String lower;
    for (char c : word) lower += LowerCase(c);
    if (!IsListed(lower, kWords)) return std::nullopt;
    rest.remove_prefix(word.size());
  }
  return ClassifyStyleName(style);
}

}  // namespace kerjet
