/*
 * Converts dates and times between day numbers, milliseconds, fractional date-times, calendar
 * fields and text, and tells the current local time. Day 1 is 1 January of year 1, while
 * date-times count days from 30 December 1899. Before that day a date-time is negative but its
 * fraction still counts forward from midnight, which is why several functions treat signs with
 * care. Text is read by taking fields off the front of a view, and most readers insist that
 * nothing is left. The current time comes from the thread's innermost stopped clock if there is
 * one.
 */
#include "date_time.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <ctime>
#include <utility>

namespace krv {

namespace {

constexpr int32_t kFirstDateTime = 693594;  // 30 December 1899, the day of date-time number 0

// Limits the value to the range of int32_t, since casting a double outside it is undefined. The
// negated comparison also catches NaN, which becomes INT32_MIN.
int32_t ToInt32(double value) {
  if (!(value > INT32_MIN)) return INT32_MIN;
  return value < INT32_MAX ? static_cast<int32_t>(value) : INT32_MAX;
}

// Reads fields of digits with fixed characters between them.
class FieldReader {
 public:
  explicit FieldReader(std::string_view text) : rest_(text) {
    while (rest_.starts_with(' ')) rest_.remove_prefix(1);
    while (rest_.ends_with(' ')) rest_.remove_suffix(1);
  }

  // Takes up to `mostDigits` digits and fails if there is none. Further digits stay in the rest,
  // where the next expected character then fails on them.
  bool Number(size_t mostDigits, int& value) {
    size_t digits = 0;
    value = 0;
    while (digits < mostDigits && digits < rest_.size() && rest_[digits] >= '0' &&
           rest_[digits] <= '9') {
      value = value * 10 + (rest_[digits++] - '0');
    }
    rest_.remove_prefix(digits);
    return digits > 0;
  }

  bool Character(char character) {
    if (!rest_.starts_with(character)) return false;
    rest_.remove_prefix(1);
    return true;
  }

  bool AtEnd() const { return rest_.empty(); }
  std::string_view Rest() const { return rest_; }

 private:
  std::string_view rest_;
};

// A year has all of its digits: "26-03-01" is meant for this century, and not for the first.
std::optional<int32_t> ReadDate(FieldReader& text) {
  constexpr size_t kYearDigits = 4;
  CalendarDate date;
  const size_t before = text.Rest().size();
  // The shrinking of the rest tells how many digits were read: "26-03-01" gives 2 and is refused.
  // Month and day may have a single digit.
  if (text.Number(kYearDigits, date.year) && before - text.Rest().size() == kYearDigits &&
      text.Character('-') && text.Number(2, date.month) && text.Character('-') &&
      text.Number(2, date.day)) {
    return DayFromCalendar(date);
  }
  return {};
}

std::optional<int32_t> ReadTime(FieldReader& text) {
  int hour = 0, minute = 0, second = 0, milliseconds = 0;
  if (!text.Number(2, hour) || !text.Character(':') || !text.Number(2, minute)) return {};
  if (text.Character(':')) {
    if (!text.Number(2, second)) return {};
    if (text.Character('.')) {
      const size_t before = text.Rest().size();
      if (!text.Number(3, milliseconds)) return {};
      // Digits of a fraction count from the left: ".5" reads as 5 and is multiplied twice to 500.
      for (size_t digits = before - text.Rest().size(); digits < 3; ++digits) milliseconds *= 10;
      // Digits after the third are cut off, not rounded: ".1239" is 123 milliseconds.
      for (int dropped = 0; text.Number(1, dropped);) {  // other databases have microseconds
      }
    }
  }
  if (hour > 23 || minute > 59 || second > 59) return {};
  return ((hour * 60 + minute) * 60 + second) * 1000 + milliseconds;
}

// Appends a number with at least `digits` digits.
void AppendNumber(std::string& text, int number, size_t digits) {
  // The sign comes before the zeros and isn't counted among the digits: -5 with four digits is
  // "-0005".
  if (number < 0) text += '-';
  char figures[12];
  const char* const end = std::to_chars(figures, std::end(figures), std::abs(number)).ptr;
  const auto size = static_cast<size_t>(end - figures);
  // The minimum keeps the unsigned subtraction from wrapping when the number has more digits than
  // asked for.
  text.append(digits - std::min(digits, size), '0').append(figures, size);
}

void AppendDate(std::string& text, int32_t day) {
  const CalendarDate date = CalendarFromDay(day);
  AppendNumber(text, date.year, 4);
  AppendNumber(text += '-', date.month, 2);
  AppendNumber(text += '-', date.day, 2);
}

void AppendTime(std::string& text, int32_t milliseconds) {
  milliseconds = ToTimeOfDay(milliseconds);
  const int32_t seconds = milliseconds / 1000;
  AppendNumber(text, seconds / 3600, 2);
  AppendNumber(text += ':', seconds / 60 % 60, 2);
  AppendNumber(text += ':', seconds % 60, 2);
  if (milliseconds % 1000) AppendNumber(text += '.', milliseconds % 1000, 3);
}

}  // namespace

// Turns a negative time into a time of day. Up to day 693594 it is only the sign that a negative
// date-time carries, so it is dropped. Later it means time before midnight: {693595, -3600000}
// becomes {693594, 82800000}, 23:00 on the day before.
TKRVTimeStamp ToClockTime(TKRVTimeStamp stamp) {
  if (stamp.Date < 1 || stamp.Time >= 0 || stamp.Time <= -kMillisecondsPerDay) return stamp;
  if (stamp.Date <= kFirstDateTime) return {stamp.Date, -stamp.Time};
  return {stamp.Date - 1, stamp.Time + kMillisecondsPerDay};
}

int32_t ToTimeOfDay(int64_t milliseconds) {
  // The remainder has the sign of its dividend, so -1 stays -1 here and needs a day added to
  // become 86399999.
  milliseconds %= kMillisecondsPerDay;
  return static_cast<int32_t>(milliseconds < 0 ? milliseconds + kMillisecondsPerDay : milliseconds);
}

TDateTime DateToDateTime(int32_t day) { return {static_cast<double>(day) - kFirstDateTime}; }

// Truncation goes towards zero, as the fraction is time and not part of the day: -1.25 is day
// 693593.
int32_t DateTimeToDate(TDateTime value) { return ToInt32(std::trunc(value.Days) + kFirstDateTime); }

TDateTime TimeToDateTime(int32_t milliseconds) {
  return {static_cast<double>(milliseconds % kMillisecondsPerDay) / kMillisecondsPerDay};
}

int32_t DateTimeToTime(TDateTime value) {
  double whole;
  // The fraction keeps the sign of the value, so -1.25 gives -21600000. Rounding can reach a full
  // day.
  return ToInt32(std::nearbyint(std::modf(value.Days, &whole) * kMillisecondsPerDay));
}

TDateTime TimeStampToDateTime(TKRVTimeStamp stamp) {
  if (stamp.Date == kEmptyDate) return TimeToDateTime(stamp.Time);
  stamp = ToClockTime(stamp);
  const double day = DateToDateTime(stamp.Date).Days, time = TimeToDateTime(stamp.Time).Days;
  // Moves away from zero on both sides: 06:00 on day 693593 is -1 - 0.25 = -1.25.
  return {day < 0 ? day - time : day + time};
}

TKRVTimeStamp DateTimeToTimeStamp(TDateTime value) {
  // The absolute value undoes the sign of a negative date-time. A time rounded up to a full day
  // must move to the next date: 0.999999999 becomes {693595, 0}.
  const TKRVTimeStamp stamp{DateTimeToDate(value), std::abs(DateTimeToTime(value))};
  // Half a millisecond before midnight is midnight.
  return stamp.Time < kMillisecondsPerDay ? stamp : TKRVTimeStamp{stamp.Date + 1, 0};
}

std::optional<int32_t> DayFromCalendar(CalendarDate date) {
  using namespace std::chrono;
  const year_month_day calendar{year(date.year), month(static_cast<unsigned>(date.month)),
                                day(static_cast<unsigned>(date.day))};
  // The year is tested as an int, because the library's type holds a smaller range. ok() refuses
  // days such as 29 February of a common year, and must do so before the conversion to days.
  if (date.year < 1 || date.year > 9999 || !calendar.ok()) return {};
  constexpr sys_days kBefore{year(1) / January / 1};
  return (sys_days(calendar) - kBefore).count() + 1;
}

bool IsDay(int64_t day) {
  static const int64_t kLast = *DayFromCalendar({9999, 12, 31});
  return day >= 1 && day <= kLast;
}

CalendarDate CalendarFromDay(int32_t day) {
  // Eras of 400 years, which are all alike, counted from 1 March of year 0 so that the leap day
  // ends its year. The library's calendar stops at year 32767, day numbers don't.
  constexpr int64_t kDaysPerEra = 146097;
  // Day 1 lies 306 days after 1 March of year 0.
  const int64_t days = int64_t{day} + 305;
  // Division rounds towards zero; the shift makes it round down, so that -1 falls into era -1.
  const int64_t era = (days >= 0 ? days : days - (kDaysPerEra - 1)) / kDaysPerEra;
  const int64_t dayOfEra = days - era * kDaysPerEra;
  // Takes out the leap days before dividing by 365. The last term holds the final day of an era,
  // 146096, in year 399 instead of 400.
  const int64_t yearOfEra =
      (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
  const int64_t dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
  // From March on, five months have 153 days together. Day 306 gives 1532 / 153 = 10, which is
  // January.
  const int64_t monthFromMarch = (5 * dayOfYear + 2) / 153;
  const int64_t month = monthFromMarch < 10 ? monthFromMarch + 3 : monthFromMarch - 9;
  // January and February belong to the year that began the March before, so they add one.
  return {.year = static_cast<int>(yearOfEra + era * 400 + (month <= 2)),
          .month = static_cast<int>(month),
          .day = static_cast<int>(dayOfYear - (153 * monthFromMarch + 2) / 5 + 1)};
}

std::string DateToText(int32_t day) {
  std::string text;
  AppendDate(text, day);
  return text;
}

std::string TimeToText(int32_t milliseconds) {
  std::string text;
  AppendTime(text, milliseconds);
  return text;
}

std::string TimeStampToText(TKRVTimeStamp stamp) {
  if (stamp.Date == kEmptyDate) return TimeToText(stamp.Time);
  stamp = ToClockTime(stamp);
  std::string text;
  AppendDate(text, stamp.Date);
  if (stamp.Time != 0) AppendTime(text += ' ', stamp.Time);
  return text;
}

std::optional<int32_t> TimeFromText(std::string_view text) {
  FieldReader reader(text);
  const auto time = ReadTime(reader);
  // Text left after a time makes the whole invalid, so "12:30x" gives nothing.
  return reader.AtEnd() ? time : std::nullopt;
}

std::optional<TKRVTimeStamp> TimeStampFromText(std::string_view text) {
  FieldReader reader(text);
  const auto day = ReadDate(reader);
  if (!day) return {};
  if (reader.AtEnd()) return TKRVTimeStamp{*day, 0};
  if (!reader.Character(' ') && !reader.Character('T')) return {};
  const auto time = ReadTime(reader);
  if (!time || !reader.AtEnd()) return {};
  return TKRVTimeStamp{*day, *time};
}

std::optional<int32_t> DateFromText(std::string_view text) {
  const auto stamp = TimeStampFromText(text);
  // A time of midnight is accepted after the date; any other is refused rather than dropped.
  return stamp && stamp->Time == 0 ? std::optional(stamp->Date) : std::nullopt;
}

namespace {

TKRVTimeStamp ReadClock() {
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  tm local{};
  localtime_r(&now.tv_sec, &local);
  // The C library counts years from 1900 and months from 0.
  const auto day = DayFromCalendar({local.tm_year + 1900, local.tm_mon + 1, local.tm_mday});
  const int seconds = (local.tm_hour * 60 + local.tm_min) * 60 + local.tm_sec;
  return {day.value_or(kEmptyDate), seconds * 1000 + static_cast<int32_t>(now.tv_nsec / 1000000)};
}

// Belongs to one thread, so stopping the clock doesn't affect others.
thread_local TStoppedClock* stoppedClock = nullptr;

}  // namespace

// Clocks nest: each remembers the one before it and puts it back at its end. They must therefore
// end in reverse order, on the thread that made them.
TStoppedClock::TStoppedClock() : before_(std::exchange(stoppedClock, this)) {}
TStoppedClock::~TStoppedClock() { stoppedClock = before_; }

TKRVTimeStamp TStoppedClock::Time() {
  // The time is read at the first question, not on construction, and stays the same from then on.
  if (!time_) time_ = ReadClock();
  return *time_;
}

TKRVTimeStamp CurrentTimeStamp() { return stoppedClock ? stoppedClock->Time() : ReadClock(); }

}  // namespace krv
