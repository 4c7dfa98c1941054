// The file is text; a zero byte ends it. A section tells of one font:
//
//   version=1.0               before the first section
//   [Sample-Regular]          the PostScript name
//   ; a comment
//   family=Sample             or f. A name is [platform,[encoding,language,]]text, where the
//   subfamily=Regular         or s. platform is 3 (Windows, the default) or 1 (Macintosh)
//   compatible=1,Sample Reg   or c: the name in that platform's menus
//   bold=Sample-Bold          or b; likewise italic (i) and bolditalic (t)
//   weight=400                numbers are written as in C; likewise width and flags
//   italicangle=-12.5
//   macenc=0,Roman            read and ignored, as flags and unknown keys are
#include "font_names_database.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <utility>

#include "engine_file.h"

namespace kerjet {
namespace {

using std::string_view;

constexpr size_t kMaxFileBytes = size_t{1} << 24;
constexpr size_t kLongestSectionName = 63;
constexpr string_view kBlanks = " \t\v\f";
constexpr string_view kUnsetName = "None";

string_view Trimmed(string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

bool IsOneWord(string_view text) {
  return !text.empty() && text.find_first_of(kBlanks) == text.npos;
}

String UpperCase(string_view text) {
  String upper(text);
  for (char& c : upper) {
    if (c >= 'a' && c <= 'z') c += 'A' - 'a';
  }
  return upper;
}

// Cuts off what stands before the first separator, and that separator.
string_view TakeUntil(string_view& text, string_view separators) {
  const string_view head = text.substr(0, text.find_first_of(separators));
  text.remove_prefix(std::min(head.size() + 1, text.size()));
  return Trimmed(head);
}

std::optional<uint32_t> ParseNumber(string_view text, uint32_t largest) {
  const bool isHex = text.starts_with("0x") || text.starts_with("0X");
  const int base = isHex ? 16 : text.starts_with('0') ? 8 : 10;
  const char* end = text.data() + text.size();
  uint32_t value;
  const auto [stop, error] = std::from_chars(text.data() + (isHex ? 2 : 0), end, value, base);
  return error == std::errc() && stop == end && value <= largest ? std::optional(value)
                                                                 : std::nullopt;
}

// Cuts off a number and the separator after it. If they aren't there, `text` stays as it is.
std::optional<uint32_t> TakeNumber(string_view& text, string_view separator, uint32_t largest) {
  if (text.find(separator) == text.npos) return std::nullopt;
  string_view rest = text;
  const std::optional<uint32_t> number = ParseNumber(TakeUntil(rest, separator), largest);
  if (number) text = Trimmed(rest);
  return number;
}

// The name of "[name]"; empty when the line is anything else.
string_view SectionName(string_view line) {
  if (!line.ends_with(']')) return {};
  string_view name = line.substr(1, line.size() - 2);
  name = name.substr(0, name.find_last_not_of(kBlanks) + 1);
  const bool isGood =
      IsOneWord(name) && name.size() <= kLongestSectionName && name.find(']') == name.npos;
  return isGood ? name : string_view();
}

// Reads the lines of one section into its entry.
class SectionParser {
 public:
  SectionParser(MenuNameEntry& entry, int& majorVersion)
      : entry_(entry), majorVersion_(majorVersion) {}

  void Parse(string_view body) {
    while (!body.empty() && ParseLine(TakeUntil(body, "\r\n"))) {
    }
    if (entry_.windowsName.empty()) entry_.windowsName = entry_.family;
    if (entry_.macintoshName.empty() && !macintoshFamily_.empty() && !entry_.subfamily.empty())
      entry_.macintoshName.append(macintoshFamily_).append(" ").append(entry_.subfamily);
  }

 private:
  enum class NameKind { Family, Subfamily, Compatible };

  // The functions below answer false for a syntax error.
  bool ParseLine(string_view line) {
    if (line.empty() || line.starts_with(';')) return true;
    const string_view key = TakeUntil(line, "=");
    const string_view value = Trimmed(line);
    if (!IsOneWord(key) || value.empty()) return false;

    if (key == "f" || key == "family") return OnNameEntry(NameKind::Family, value);
    if (key == "s" || key == "subfamily") return OnNameEntry(NameKind::Subfamily, value);
    if (key == "c" || key == "compatible") return OnNameEntry(NameKind::Compatible, value);
    if (key == "b" || key == "bold") entry_.bold = NameOrNone(value);
    if (key == "i" || key == "italic") entry_.italic = NameOrNone(value);
    if (key == "t" || key == "bolditalic") entry_.boldItalic = NameOrNone(value);
    if (key == "weight") return OnClass(value, entry_.weight);
    if (key == "width") return OnClass(value, entry_.width);
    if (key == "italicangle") return OnItalicAngle(value);
    if (key == "version") return OnVersion(value);
    if (key == "flags") return ParseNumber(value, UINT16_MAX).has_value();
    if (string_view rest = value; key == "macenc")
      return TakeNumber(rest, ",", UINT8_MAX) && IsOneWord(rest);
    return true;
  }

  bool OnNameEntry(NameKind kind, string_view value) {
    constexpr uint32_t kMacintosh = 1, kWindows = 3;
    const uint32_t platform = TakeNumber(value, ",", UINT32_MAX).value_or(kWindows);
    const bool hasEncoding = TakeNumber(value, ",", UINT32_MAX).has_value();
    if (hasEncoding && !TakeNumber(value, ",", UINT16_MAX)) return false;
    if (value.empty() || (platform != kMacintosh && platform != kWindows)) return false;
    StoreName(kind, platform == kMacintosh, NameOrNone(value));
    return true;
  }

  void StoreName(NameKind kind, bool isMacintosh, string_view name) {
    switch (kind) {
      case NameKind::Family:
        if (!isMacintosh || entry_.family.empty()) entry_.family = name;
        if (isMacintosh || macintoshFamily_.empty()) macintoshFamily_ = name;
        break;
      case NameKind::Subfamily:
        if (isMacintosh || entry_.subfamily.empty()) entry_.subfamily = name;
        break;
      case NameKind::Compatible:
        if (isMacintosh) {
          entry_.macintoshName = name;
        } else {
          entry_.windowsName = name;
        }
    }
  }

  static bool OnClass(string_view value, int16_t& field) {
    const std::optional<uint32_t> number = ParseNumber(value, UINT16_MAX);
    if (number) field = static_cast<int16_t>(*number);
    return number.has_value();
  }

  bool OnItalicAngle(string_view value) {
    if (value.starts_with('+')) value.remove_prefix(1);
    const char* end = value.data() + value.size();
    double angle;
    const auto [stop, error] = std::from_chars(value.data(), end, angle);
    if (error != std::errc() || stop != end || !std::isfinite(angle)) return false;
    entry_.italicAngle = angle;
    return true;
  }

  bool OnVersion(string_view value) {
    const std::optional<uint32_t> major = TakeNumber(value, ".", UINT8_MAX);
    if (!major || !ParseNumber(value, UINT8_MAX)) return false;
    majorVersion_ = *major;
    return true;
  }

  static string_view NameOrNone(string_view name) { return name == kUnsetName ? "" : name; }

  MenuNameEntry& entry_;
  int& majorVersion_;
  string_view macintoshFamily_;
};

// Cuts off the lines before the next one that starts with "[".
string_view TakeBody(string_view& text) {
  const string_view all = text;
  for (string_view rest = text; !rest.empty() && !TakeUntil(rest, "\r\n").starts_with('[');)
    text = rest;
  return all.substr(0, all.size() - text.size());
}

struct NamesFile {
  String unreadPath;
  std::optional<FontNamesDatabase> database;
};
constinit EngineLocal<NamesFile> namesFile;

}  // namespace

string_view MenuNameEntry::LinkedName(const KJStyleRequest& style) const {
  if (style.bold) return style.italic ? boldItalic : bold;
  return style.italic ? italic : postScriptName;
}

int MenuNameEntry::LinkCount() const {
  return !bold.empty() + !italic.empty() + !boldItalic.empty();
}

void FontNamesDatabase::MenuNameTree::InsertOrImprove(string_view name,
                                                      const MenuNameEntry& entry) {
  if (name.empty()) return;
  Menu& menu = menus_.try_emplace(UpperCase(name), Menu{name, &entry}).first->second;
  if (menu.entry->LinkCount() < entry.LinkCount()) menu.entry = &entry;
}

const MenuNameEntry* FontNamesDatabase::MenuNameTree::Find(string_view name,
                                                           bool ignoreCase) const {
  const auto found = menus_.find(UpperCase(name));
  if (found == menus_.end()) return nullptr;
  return ignoreCase || found->second.spelling == name ? found->second.entry : nullptr;
}

FontNamesDatabase::FontNamesDatabase(String text) : text_(std::move(text)) {
  ParseSections();
  for (const auto& [name, entry] : entries_) {
    macintosh_.InsertOrImprove(entry.macintoshName, entry);
    windows_.InsertOrImprove(entry.windowsName, entry);
  }
}

void FontNamesDatabase::ParseSections() {
  string_view rest = text_.c_str();
  MenuNameEntry preamble;
  SectionParser(preamble, majorVersion_).Parse(TakeBody(rest));
  while (!rest.empty()) {
    const string_view name = SectionName(TakeUntil(rest, "\r\n"));
    const string_view body = TakeBody(rest);
    if (name.empty() || entries_.contains(name)) continue;
    MenuNameEntry& entry = entries_[name];
    entry.postScriptName = name;
    SectionParser(entry, majorVersion_).Parse(body);
  }
}

const MenuNameEntry* FontNamesDatabase::FindPSName(string_view name) const {
  const auto found = entries_.find(name);
  return found == entries_.end() ? nullptr : &found->second;
}

const MenuNameEntry* FontNamesDatabase::FindMenuName(string_view name, int32_t platform,
                                                     bool ignoreCase) const {
  const auto search = [&](int32_t own, const MenuNameTree& tree) {
    return platform == own || platform == KJPlatformAny ? tree.Find(name, ignoreCase) : nullptr;
  };
  const MenuNameEntry* found = search(KJPlatformMacintosh, macintosh_);
  return found ? found : search(KJPlatformWindows, windows_);
}

void OpenNamesFile(String path) { namesFile->unreadPath = std::move(path); }

const FontNamesDatabase* LoadFontNames() {
  NamesFile* file = namesFile.IfMade();
  if (!file) return nullptr;
  if (!file->unreadPath.empty()) {
    if (std::optional<String> text = ReadWholeFile(file->unreadPath.c_str(), kMaxFileBytes))
      file->database.emplace(std::move(*text));
    file->unreadPath.clear();
  }
  return file->database ? &*file->database : nullptr;
}

bool GetNamesOfPSName(FontNameRecord& names) {
  const FontNamesDatabase* database = LoadFontNames();
  const MenuNameEntry* entry =
      database && database->MajorVersion() > 0 ? database->FindPSName(names.fontName) : nullptr;
  if (!entry) return false;
  if (!entry->family.empty()) names.familyName = entry->family;
  if (!entry->subfamily.empty()) names.styleName = entry->subfamily;
  names.weightClass = entry->weight;
  names.widthClass = entry->width;
  names.angleClass = entry->italicAngle != 0;
  return true;
}

}  // namespace kerjet
