// A picture is compiled once into words and literal text. At each place the longest word wins:
// MONTH before MON, HH24 before HH.

#include "date_format.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <span>

#include "code_page.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "utf8.h"

namespace krv {

namespace {

enum TPictureWord : uint8_t {
  // clang-format off
  kYYYY, kYY, kYEAR, kQ, kMONTH, kMON, kMM, kM, kRM, kDDD, kDD, kDAY, kDY, kDW, kD,
  kHH12, kHH24, kHH, kH12, kH24, kH, kNN, kMI, kN, kSS, kS, kAMPM,
  // clang-format on
  kLiteral,
};

struct TWordInfo {
  std::string_view name;
  int maxLength;  // of the text that it formats to
};
constexpr std::array<TWordInfo, kLiteral> kWords = {{
    {"YYYY", 4}, {"YY", 2},   {"YEAR", 4}, {"Q", 1},  {"MONTH", 9}, {"MON", 3},  {"MM", 2},
    {"M", 2},    {"RM", 4},   {"DDD", 3},  {"DD", 2}, {"DAY", 12},  {"DY", 3},   {"DW", 2},
    {"D", 2},    {"HH12", 2}, {"HH24", 2}, {"HH", 2}, {"H12", 2},   {"H24", 2},  {"H", 2},
    {"NN", 2},   {"MI", 2},   {"N", 2},    {"SS", 2}, {"S", 2},     {"AMPM", 2},
}};
constexpr size_t kMaxWordLength = 5;
constexpr TPictureWord kFirstTimeWord = kHH12;

constexpr std::array<std::string_view, 12> kRomanMonths = {"I",   "II",   "III", "IV", "V",  "VI",
                                                           "VII", "VIII", "IX",  "X",  "XI", "XII"};

// English in every locale: queries compare these names, and machines with other languages share databases.
constexpr std::array<std::string_view, 12> kMonths = {
    "January", "February", "March",     "April",   "May",      "June",
    "July",    "August",   "September", "October", "November", "December"};
constexpr std::array<std::string_view, 7> kWeekdays = {
    "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday", "Sunday"};
constexpr size_t kShortName = 3;  // letters of a shortened name

int DayOfYear(CalendarDate date) {
  constexpr int kDaysBefore[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};
  const bool isLeap = date.year % 4 == 0 && (date.year % 100 != 0 || date.year % 400 == 0);
  return kDaysBefore[date.month - 1] + date.day + (isLeap && date.month > 2);
}

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
char ToUpper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }

// The longest picture word at the start of `text`, or kLiteral.
TPictureWord MatchWord(std::string_view text) {
  for (size_t length = std::min(kMaxWordLength, text.size()); length > 0; --length) {
    for (size_t i = 0; i < kWords.size(); ++i) {
      if (std::ranges::equal(text.substr(0, length), kWords[i].name, {}, ToUpper)) {
        return static_cast<TPictureWord>(i);
      }
    }
  }
  return kLiteral;
}

// Takes fields from a text in order.
class TFieldReader {
 public:
  explicit TFieldReader(std::string_view text) : text_(text) {}

  std::string_view Take(size_t length) {
    const std::string_view taken = FirstCharacters(text_, length);
    text_.remove_prefix(taken.size());
    return taken;
  }

  int Number(size_t length) {
    const std::string_view field = Take(length);
    const std::string_view digits =
        field.substr(std::min(field.find_first_not_of(' '), field.size()));
    int value = 0;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), value);
    if (error != std::errc() || end != digits.end()) {
      throw EKRVException::CreateFmt(errors::DatePartInvalid, "'%s' is not a valid integer value",
                                     field);
    }
    return value;
  }

  // One digit, or two when a second one follows.
  int ShortNumber() {
    const bool two = text_.size() > 1 && IsDigit(text_[1]);
    return Number(two ? 2 : 1);
  }

  // Takes the longest name that the text starts with, of which `letters` may limit the length;
  // returns its number, from 1.
  int Name(std::span<const std::string_view> names, size_t letters = std::string_view::npos) {
    size_t found = names.size(), longest = 0;
    for (size_t i = 0; i < names.size(); ++i) {
      const std::string_view name = names[i].substr(0, letters);
      if (name.size() <= longest) continue;
      if (!std::ranges::equal(text_.substr(0, name.size()), name, {}, ToUpper, ToUpper)) continue;
      found = i;
      longest = name.size();
    }
    if (found == names.size()) {
      throw EKRVException::CreateFmt(errors::DatePartInvalid, "'%s' is not a valid name in a date",
                                     text_);
    }
    Take(longest);
    return static_cast<int>(found) + 1;
  }

  // Throws unless the text has as many digits as the picture, or more which the next word of the
  // picture takes: otherwise another year would be read.
  int Year(size_t digits, bool isFollowed) {
    const size_t given = CountDigits();
    const bool isYear = given == digits || (given > digits && isFollowed);
    if (isYear || text_.empty() || !(IsDigit(text_[0]) || text_[0] == ' ')) return Number(digits);
    throw EKRVException::CreateFmt(errors::DatePartInvalid, "'%s' is not a year of %d digits",
                                   FirstCharacters(text_, std::max<size_t>(given, 1)), digits);
  }

  size_t CountDigits() const {
    return static_cast<size_t>(std::ranges::find_if_not(text_, IsDigit) - text_.begin());
  }

  void SkipDigits(size_t most) {
    for (; most > 0 && !text_.empty() && IsDigit(text_[0]); --most) Take(1);
  }

 private:
  std::string_view text_;
};

// Numbers as they stand in a text, not checked yet. A part that the date picture lacks is 0.
struct TMomentParts {
  int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
};

TMomentParts ReadParts(std::span<const TDateFormatToken> tokens, std::string_view text) {
  TMomentParts parts;
  auto& [year, month, day, hour, minute, second] = parts;
  int quarter = 0;
  enum { kUnknown, kMorning, kAfternoon } half = kUnknown;
  bool isWholeDay = false;  // the hour counts from midnight
  TFieldReader reader(text);
  bool hasShortYear = false;
  for (size_t i = 0; i < tokens.size(); ++i) {
    const TDateFormatToken& token = tokens[i];
    const bool isFollowed = i + 1 < tokens.size() && tokens[i + 1].Kind != kLiteral;
    switch (token.Kind) {
      case kYYYY:
      case kYEAR:
        year = reader.Year(4, isFollowed);
        break;
      case kYY:
        year = reader.Year(2, isFollowed);
        year += year < 30 ? 2000 : 1900;
        hasShortYear = true;
        break;
      case kQ:
        quarter = reader.Number(1);
        break;
      case kMONTH:
        month = reader.Name(kMonths);
        break;
      case kMON:
        month = reader.Name(kMonths, kShortName);
        break;
      case kRM:
        month = reader.Name(kRomanMonths);
        break;
      case kMM:
        month = reader.Number(2);
        break;
      case kM:
        month = reader.ShortNumber();
        break;
      case kDD:
        day = reader.Number(2);
        break;
      case kD:
        day = reader.ShortNumber();
        break;
      case kDDD:
        reader.Name(kWeekdays, kShortName);
        break;
      case kDAY:
        reader.Name(kWeekdays);
        break;
      case kDW:
        reader.SkipDigits(1);
        break;
      case kDY:
        reader.SkipDigits(3);
        break;
      case kHH24:
      case kH24:
        hour = token.Kind == kHH24 ? reader.Number(2) : reader.ShortNumber();
        isWholeDay = hour > 12;
        break;
      case kHH12:
      case kHH:
      case kH12:
      case kH:
        hour = reader.ShortNumber();
        break;
      case kNN:
      case kMI:
        minute = reader.Number(2);
        break;
      case kN:
        minute = reader.ShortNumber();
        break;
      case kSS:
        second = reader.Number(2);
        break;
      case kS:
        second = reader.ShortNumber();
        break;
      case kAMPM: {
        const std::string_view word = reader.Take(2);
        const auto is = [&](std::string_view name) {
          return std::ranges::equal(word, name, {}, ToUpper);
        };
        half = is("AM") ? kMorning : is("PM") ? kAfternoon : kUnknown;
        if (half == kUnknown)
          throw EKRVException::CreateFmt(errors::DatePartInvalid,
                                         "AM/PM word expected, but '%s' found", word);
        break;
      }
      default:
        reader.Take(CountCharacters(token.Text));
    }
  }
  // "20261229" read as YYMMDD would be a day in 2020.
  if (hasShortYear && reader.CountDigits() == 2)
    throw EKRVException::CreateFmt(
        errors::DatePartInvalid, "'%s' has more digits than a date with a year of 2 digits", text);
  if (month == 0 && quarter != 0) month = (quarter - 1) * 3 + 1;
  if (half != kUnknown && hour == 12) hour = 0;  // noon and midnight begin their half of the day
  if (half == kAfternoon && hour >= 0 && !isWholeDay) hour += 12;
  return parts;
}

}  // namespace

TDateFormater::TDateFormater(std::string_view picture)
    : textType_(TextFromUtf8(picture) ? AdvancedType::String : AdvancedType::WideString) {
  std::string literal;
  bool isBehindHour = false;
  const auto endLiteral = [&] {
    if (!literal.empty()) tokens_.push_back({kLiteral, std::move(literal)});
    literal.clear();
  };
  for (size_t i = 0; i < picture.size();) {
    const char c = picture[i];
    if (c == '\'' || c == '"') {
      endLiteral();
      const size_t start = i + 1;
      const size_t closing = picture.find(c, start);
      const std::string_view quoted = picture.substr(start, closing - start);
      if (closing == std::string_view::npos) {
        literal = quoted;
        break;
      }
      tokens_.push_back({kLiteral, std::string(quoted)});
      i = closing + 1;
      continue;
    }
    TPictureWord word = MatchWord(picture.substr(i));
    if (word == kLiteral) {
      isBehindHour &= c != ' ';
      literal += c;
      ++i;
      continue;
    }
    endLiteral();
    const std::string_view written = picture.substr(i, kWords[word].name.size());
    i += written.size();
    // In HH:MM and MM:SS, MM means minutes, in HH24 MM/DD the month.
    const std::string_view next = picture.substr(i, 2);
    const bool isBeforeSeconds = next == ":S" || next == ":s";
    if (isBehindHour || isBeforeSeconds) word = word == kMM ? kNN : word == kM ? kN : word;
    tokens_.push_back({word, std::string(written)});
    isBehindHour = IsBetween(kHH12, word, kH);
  }
  endLiteral();
}

std::string TDateFormater::DateTimeToText(TDateTime value) const {
  const TKRVTimeStamp stamp = DateTimeToTimeStamp(value);
  const auto [y, m, d] = CalendarFromDay(stamp.Date);
  const int weekday = (stamp.Date % 7 + 6) % 7;  // day 1 was a Monday
  const int seconds = stamp.Time / 1000;
  const int hour = seconds / 3600;
  const int minute = seconds / 60 % 60;
  const int second = seconds % 60;

  std::string text;
  const auto plain = [&text](int number) { text += std::to_string(number); };
  const auto padded = [&text](int number, size_t width = 2) {
    const std::string digits = std::to_string(number);
    text.append(width - std::min(width, digits.size()), '0') += digits;
  };
  for (const TDateFormatToken& token : tokens_) {
    switch (token.Kind) {
      case kYYYY:
      case kYEAR:
        padded(y, 4);
        break;
      case kYY:
        padded(y % 100);
        break;
      case kQ:
        plain((m - 1) / 3 + 1);
        break;
      case kMONTH:
        text += kMonths[m - 1];
        break;
      case kMON:
        text += kMonths[m - 1].substr(0, kShortName);
        break;
      case kMM:
        padded(m);
        break;
      case kM:
        plain(m);
        break;
      case kRM:
        text += kRomanMonths[m - 1];
        break;
      case kDDD:
        text += kWeekdays[weekday].substr(0, kShortName);
        break;
      case kDD:
        padded(d);
        break;
      case kDAY:
        text += kWeekdays[weekday];
        break;
      case kDY:
        plain(DayOfYear({y, m, d}));
        break;
      case kDW:
        plain(weekday + 1);
        break;
      case kD:
        plain(d);
        break;
      case kHH12:
      case kHH:
        padded(hour % 12);
        break;
      case kH12:
      case kH:
        plain(hour % 12);
        break;
      case kHH24:
        padded(hour);
        break;
      case kH24:
        plain(hour);
        break;
      case kNN:
      case kMI:
        padded(minute);
        break;
      case kN:
        plain(minute);
        break;
      case kSS:
        padded(second);
        break;
      case kS:
        plain(second);
        break;
      case kAMPM:
        text += hour > 11 ? "PM" : "AM";
        break;
      default:
        text += token.Text;
    }
  }
  return text;
}

TKRVTimeStamp TDateFormater::TextToMoment(std::string_view text) const {
  const auto [year, month, day, hour, minute, second] = ReadParts(tokens_, text);
  const auto fail = [&](std::string_view format) {
    return EKRVException::CreateFmt(errors::DatePartInvalid, format, text);
  };
  const bool isTime =
      hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60;
  if (!isTime) throw fail("'%s' is not a valid time");
  const int32_t time = ((hour * 60 + minute) * 60 + second) * 1000;
  if (ResultType() == AdvancedType::Time) return {kEmptyDate, time};

  if (year == 0 || month == 0 || day == 0)
    throw fail("Cannot read a whole date from '%s': year, month and day are needed");
  const std::optional<int32_t> date = DayFromCalendar({year, month, day});
  if (!date) throw fail("'%s' is not a valid date");
  return {*date, time};
}

int TDateFormater::MaxTextLength() const {
  size_t length = 0;
  for (const TDateFormatToken& token : tokens_) {
    length += token.Kind == kLiteral ? CountCharacters(token.Text) : kWords[token.Kind].maxLength;
  }
  return static_cast<int>(length);
}

AdvancedType TDateFormater::ResultType() const {
  bool hasDate = false, hasTime = false;
  for (const TDateFormatToken& token : tokens_) {
    if (token.Kind == kLiteral) continue;
    (token.Kind < kFirstTimeWord ? hasDate : hasTime) = true;
  }
  if (hasDate == hasTime) return AdvancedType::DateTime;
  return hasDate ? AdvancedType::Date : AdvancedType::Time;
}

}  // namespace krv
