// A font list cache file is 8-bit text. Lines end with LF; CR is accepted too.
//
//   %!Quennel-FontList 1.06
//
//   %BeginFont
//   Handler:DirectoryHandler       who wrote the record and may use it
//   FontType:Type1                 TrueType, CID, Rearranged; CMap; PFM, AFM, MMM; Invalid
//   FontName:Sample-Bold
//   FamilyName:Sample
//   StyleName:Bold                 optional
//   FullName:Sample Bold           the last three again with "Native" unless the script is Roman
//   OtherFamilyName:Muster         once a name in a further language, as OtherFullName
//   WritingScript:Roman            not for Rearranged
//   ScriptRule:3                   not for Rearranged: how the font was read; others are read again
//   OutlineFileName:/fonts/a.pfb
//   TTCOffset:12                   optional
//   DataFormat:Plain               or sfntData
//   MMAxisName:Weight              once an axis
//   ComponentFont:Other            once a component
//   UsesStandardEncoding:yes       Type1 only
//   isCFF:no                       Type1 and CID
//   FileLength:40125
//   FileTime:1700000000000000000   when the file was changed, in nanoseconds since 1970
//   WeightClass:700                optional, as are WidthClass and AngleClass
//   WinName:Sample                 the face name of an installed font
//   %EndFont
//
// Beside handler, type, file name and length, a CMap has CMapName, Registry, Ordering and maybe
// UseCMap; a metrics file has FontName and NumMMAxes; an invalid file has nothing. Keys may come in
// any order, the first of a name counts, and fixed values are matched by their beginning.
#include "font_list_text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <optional>
#include <span>

namespace kerjet {
namespace {

using Text = std::string_view;

// clang-format off
enum Key {
  kHandler, kFontType, kFontName, kFamilyName, kStyleName, kFullName, kFamilyNameNative,
  kStyleNameNative, kFullNameNative, kWritingScript, kOutlineFileName, kTTCOffset, kDataFormat,
  kMMAxisName, kComponentFont, kUsesStandardEncoding, kIsCFF, kFileLength, kWeightClass,
  kWidthClass, kAngleClass, kWinName, kCMapName, kRegistry, kOrdering, kUseCMap, kNumMMAxes,
  kScriptRule, kFileTime, kOtherFamilyName, kOtherFullName, kKeyCount
};
constexpr Text kKeyTexts[kKeyCount] = {
  "Handler:", "FontType:", "FontName:", "FamilyName:", "StyleName:", "FullName:",
  "FamilyNameNative:", "StyleNameNative:", "FullNameNative:", "WritingScript:", "OutlineFileName:",
  "TTCOffset:", "DataFormat:", "MMAxisName:", "ComponentFont:", "UsesStandardEncoding:", "isCFF:",
  "FileLength:", "WeightClass:", "WidthClass:", "AngleClass:", "WinName:", "CMapName:", "Registry:",
  "Ordering:", "UseCMap:", "NumMMAxes:", "ScriptRule:", "FileTime:",
  "OtherFamilyName:", "OtherFullName:"};

constexpr Text kScriptNames[KJScriptCount] = {
  "Roman", "Japanese", "TraditionalChinese", "Korean", "Arabic", "Hebrew", "Greek", "Cyrillic",
  "RightLeft", "Devanagari", "Gurmukhi", "Gujarati", "Oriya", "Bengali", "Tamil", "Telugu",
  "Kannada", "Malayalam", "Sinhalese", "Burmese", "Khmer", "Thai", "Laotian", "Georgian",
  "Armenian", "SimplifiedChinese", "Tibetan", "Mongolian", "Geez", "EastEuropeanRoman",
  "Vietnamese", "ExtendedArabic"};

constexpr Text kTypeNames[] = {
  "Type1", "TrueType", "CID", "Rearranged", "CMap", "PFM", "AFM", "MMM", "Invalid"};
constexpr Technology kTypes[] = {
  Technology::Type1, Technology::TrueType, Technology::CID, Technology::Rearranged,
  Technology::CMap, Technology::PFM, Technology::AFM, Technology::MMM, Technology::Invalid};
// clang-format on

// Raise this number whenever more is read of fonts, or read differently: older records are ignored
// then.
constexpr Text kScriptRuleNumber = "3";
constexpr Text kNoOrYes[] = {"no", "yes"};
constexpr Text kPlainOrSfnt[] = {"Plain", "sfntData"};
constexpr Text kBeginFont = "%BeginFont", kEndFont = "%EndFont";

bool IsLineEnd(char c) { return c == '\n' || c == '\r'; }
bool IsBlank(char c) { return c == ' ' || c == '\t'; }

bool HasNativeNames(const ScannedFont& font) {
  return font.names.script != KJScriptRoman || font.record.technology == Technology::Rearranged;
}

// Takes the next line off the text, without the blanks before it; empty at the end.
Text TakeLine(Text& text, bool mayHoldReturns) {
  while (!text.empty() && (IsLineEnd(text[0]) || IsBlank(text[0]))) text.remove_prefix(1);
  Text line = text.substr(0, text.find('\n'));
  if (mayHoldReturns) line = line.substr(0, line.find('\r'));
  text.remove_prefix(line.size());
  return line;
}

// The text from the first line on that begins with `start`; empty when there is none.
Text FromLineWithPrefix(Text text, Text start) {
  for (size_t at = text.find(start); at != text.npos; at = text.find(start, at + 1)) {
    size_t before = at;
    while (before > 0 && IsBlank(text[before - 1])) --before;
    if (before > 0 && IsLineEnd(text[before - 1])) return text.substr(at);
  }
  return {};
}

// The same for a line whose first word is `word`.
Text FromKeyLine(Text text, Text word) {
  while (!(text = FromLineWithPrefix(text, word)).empty()) {
    if (text.size() == word.size() || IsLineEnd(text[word.size()]) || IsBlank(text[word.size()]))
      break;
  }
  return text;
}

Text ValueOf(Text record, Key key) {
  Text rest = FromLineWithPrefix(record, kKeyTexts[key]);
  return rest.empty() ? rest : TakeLine(rest, true).substr(kKeyTexts[key].size());
}

// The key lines of one record.
class RecordReader {
 public:
  explicit RecordReader(ScannedFont& font) : font_(font) {}

  void AddLine(Text line) {
    // Keys mostly come in the order of their list.
    size_t tried = 0;
    do {
      if (tried++ == kKeyCount) return;
      lastKey_ = lastKey_ + 1 == kKeyCount ? 0 : lastKey_ + 1;
    } while (!line.starts_with(kKeyTexts[lastKey_].front()) ||
             !line.starts_with(kKeyTexts[lastKey_]));
    const auto key = Key(lastKey_);
    const Text value = line.substr(kKeyTexts[key].size());
    if (key == kHandler && values_[key]) isValid_ = false;  // two records, one of them cut off
    if (!values_[key]) values_[key] = value;
    FontNameRecord& names = font_.names;
    if (key == kOtherFamilyName) names.otherFamilyNames.emplace_back(value);
    if (key == kOtherFullName) names.otherFullNames.emplace_back(value);
    if (key == kComponentFont) names.componentNames.push_back(InternString(value));
    if (key == kMMAxisName && size_t(names.axisCount) < kMaxDesignAxes) {
      names.axisNames[names.axisCount++] = InternString(value);
    }
  }

  bool Finish() {
    auto& [record, names] = font_;
    record.technology = kTypes[Choice(kFontType, kTypeNames)];
    record.fileLength = Number<uint64_t>(kFileLength, 0);
    record.fileTime = Number<int64_t>(kFileTime, 0);
    if (record.technology == Technology::CMap) {
      names.fontName = Required(kCMapName);
      names.registry = Required(kRegistry);
      names.ordering = Required(kOrdering);
      names.useCMap = Optional(kUseCMap);
    } else if (IsMetricsFile(record.technology)) {
      names.fontName = Required(kFontName);
      Required(kNumMMAxes);
      names.axisCount = Number(kNumMMAxes, 0);
    } else if (record.technology != Technology::Invalid) {
      ReadFont(record, names);
    }
    record.axisCount = names.axisCount;
    return isValid_;
  }

 private:
  void ReadFont(FontRecord& record, FontNameRecord& names) {
    const Technology type = record.technology;
    names.fontName = Required(kFontName);
    names.familyName = Required(kFamilyName);
    names.styleName = Optional(kStyleName);
    names.fullName = Required(kFullName);
    if (type != Technology::Rearranged) names.script = Choice(kWritingScript, kScriptNames);
    if (HasNativeNames(font_)) {
      names.familyNameNative = Required(kFamilyNameNative);
      names.styleNameNative = Optional(kStyleNameNative);
      names.fullNameNative = Required(kFullNameNative);
    }
    record.offset = Number<int32_t>(kTTCOffset, 0);
    record.isSfnt = Choice(kDataFormat, kPlainOrSfnt);
    if (type != Technology::Rearranged && Optional(kScriptRule) != kScriptRuleNumber)
      isValid_ = false;
    if (type == Technology::Type1) {
      names.usesStandardEncoding = Choice(kUsesStandardEncoding, kNoOrYes);
    }
    if (type == Technology::Type1 || type == Technology::CID)
      record.isCFF = Choice(kIsCFF, kNoOrYes);
    names.weightClass = Number(kWeightClass, FontNameRecord::kNoClass);
    names.widthClass = Number(kWidthClass, FontNameRecord::kNoClass);
    names.angleClass = Number(kAngleClass, FontNameRecord::kNoClass);
  }

  Text Optional(Key key) const { return values_[key].value_or(""); }

  Text Required(Key key) {
    if (!values_[key]) isValid_ = false;
    return Optional(key);
  }

  size_t Choice(Key key, std::span<const Text> choices) {
    for (size_t i = 0; i < choices.size(); ++i) {
      if (Optional(key).starts_with(choices[i])) return i;
    }
    isValid_ = false;
    return 0;
  }

  template <typename T>
  T Number(Key key, T absent) const {
    Text digits = Optional(key);
    if (digits.starts_with('+')) digits.remove_prefix(1);
    T number = absent;
    std::from_chars(digits.begin(), digits.end(), number);
    return number;
  }

  std::array<std::optional<Text>, kKeyCount> values_;
  ScannedFont& font_;
  size_t lastKey_ = 0;
  bool isValid_ = true;
};

class RecordWriter {
 public:
  explicit RecordWriter(String& text) : text_(text) {}

  void Line(Key key, Text value) {
    text_.append(kKeyTexts[key]).append(value);
    std::replace_if(text_.end() - value.size(), text_.end(), IsLineEnd, ' ');
    text_ += '\n';
  }

  void OptionalLine(Key key, Text value) {
    if (!value.empty()) Line(key, value);
  }

  void Number(Key key, int64_t number, std::optional<int64_t> absent = {}) {
    char digits[24];
    if (number != absent) Line(key, {digits, std::to_chars(digits, std::end(digits), number).ptr});
  }

  void FontNames(const ScannedFont& font) {
    const FontNameRecord& names = font.names;
    Line(kFontName, names.fontName);
    Line(kFamilyName, names.familyName);
    OptionalLine(kStyleName, names.styleName);
    Line(kFullName, names.fullName);
    if (HasNativeNames(font)) {
      Line(kFamilyNameNative, names.familyNameNative);
      Line(kStyleNameNative, names.styleNameNative);
      Line(kFullNameNative, names.fullNameNative);
    }
    for (const String& name : names.otherFamilyNames) Line(kOtherFamilyName, name);
    for (const String& name : names.otherFullNames) Line(kOtherFullName, name);
    if (font.record.technology == Technology::Rearranged) return;
    const bool isKnown = names.script >= 0 && names.script < KJScriptCount;
    Line(kWritingScript, isKnown ? kScriptNames[names.script] : "Invalid");
    Line(kScriptRule, kScriptRuleNumber);
  }

  void FontFormat(const FontRecord& record, const FontNameRecord& names) {
    const Technology type = record.technology;
    Number(kTTCOffset, int32_t(record.offset), 0);
    Line(kDataFormat, kPlainOrSfnt[record.isSfnt]);
    for (int32_t axis = 0; axis < std::min<int32_t>(names.axisCount, kMaxDesignAxes); ++axis) {
      Line(kMMAxisName, names.axisNames[axis].view());
    }
    for (Atom component : names.componentNames) Line(kComponentFont, component.view());
    if (type == Technology::Type1)
      Line(kUsesStandardEncoding, kNoOrYes[names.usesStandardEncoding]);
    if (type == Technology::Type1 || type == Technology::CID) Line(kIsCFF, kNoOrYes[record.isCFF]);
  }

 private:
  String& text_;
};

}  // namespace

Vector<CachedFontInfo> ReadFontList(Text text) {
  Vector<CachedFontInfo> records;
  if (!text.starts_with(kFontListHeader)) return records;
  while (!(text = FromKeyLine(text, kBeginFont)).empty()) {
    const Text rest = FromKeyLine(text, kEndFont);
    if (rest.empty()) break;
    const Text record(text.begin(), rest.begin() + kEndFont.size());
    records.push_back({ValueOf(record, kHandler), ValueOf(record, kOutlineFileName), record});
    text = rest;
  }
  return records;
}

bool ReadFontListRecord(const CachedFontInfo& info, ScannedFont& font) {
  RecordReader reader(font);
  Text lines =
      info.text.substr(kBeginFont.size(), info.text.size() - kBeginFont.size() - kEndFont.size());
  const bool holdsReturns = lines.find('\r') != lines.npos;
  for (Text line; !(line = TakeLine(lines, holdsReturns)).empty();) reader.AddLine(line);
  return reader.Finish() && !info.handler.empty() && !info.path.empty();
}

void WriteFontListRecord(String& text, Text handler, const ScannedFont& font, Text winName) {
  const auto& [record, names] = font;
  const size_t type = std::ranges::find(kTypes, record.technology) - kTypes;
  if (type == std::size(kTypes)) return;
  const bool isFont =
      record.technology != Technology::Invalid && record.technology < Technology::CMap;

  text.append(kBeginFont).append("\n");
  RecordWriter writer(text);
  writer.Line(kHandler, handler);
  writer.Line(kFontType, kTypeNames[type]);
  if (isFont) {
    writer.FontNames(font);
  } else if (record.technology == Technology::CMap) {
    writer.Line(kCMapName, names.fontName);
    writer.Line(kRegistry, names.registry);
    writer.Line(kOrdering, names.ordering);
    writer.OptionalLine(kUseCMap, names.useCMap);
  } else if (IsMetricsFile(record.technology)) {
    writer.Line(kFontName, names.fontName);
    writer.Number(kNumMMAxes, record.axisCount);
  }
  writer.Line(kOutlineFileName, record.outlinePath.view());
  if (isFont) writer.FontFormat(record, names);
  writer.Number(kFileLength, record.fileLength, 0);
  writer.Number(kFileTime, record.fileTime, 0);
  if (isFont) {
    writer.Number(kWeightClass, names.weightClass, FontNameRecord::kNoClass);
    writer.Number(kWidthClass, names.widthClass, FontNameRecord::kNoClass);
    writer.Number(kAngleClass, names.angleClass, FontNameRecord::kNoClass);
    writer.OptionalLine(kWinName, winName);
  }
  text.append(kEndFont).append("\n\n");
}

}  // namespace kerjet
