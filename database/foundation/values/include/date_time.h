// Days, times and the data sets' date-time numbers, with their texts.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace krv {

// A date-time value in a record.
struct TKRVTimeStamp {
  int32_t Date = 0;  // the day; day 1 is 1 January of year 1
  int32_t Time = 0;  // milliseconds since midnight

  auto operator<=>(const TKRVTimeStamp&) const = default;
};

inline constexpr int32_t kEmptyDate = INT32_MIN;  // no day, in a Date or in a time stamp
inline constexpr int32_t kMillisecondsPerDay = 86400000;

// Stored stamps may have times below 0: other programs write them as date-time numbers have them
// (see below), which count backwards before 30 December 1899, or take more time off a later day
// than had passed of it. This is the same moment with a time from 0 on. A stamp without a day, such
// as the difference of two moments, stays as it is.
TKRVTimeStamp ToClockTime(TKRVTimeStamp stamp);

// The time that a clock shows after so many milliseconds: it starts again at midnight.
int32_t ToTimeOfDay(int64_t milliseconds);

// The date-time number of data sets: whole days since 30 December 1899, and the part of the day as
// a fraction. Both parts have the number's sign, so that -1.25 is 29 December, 06:00. It is no plain
// number, since those that become a date count its days from the year 1.
struct TDateTime {
  double Days = 0;
  auto operator<=>(const TDateTime&) const = default;
};

TDateTime DateToDateTime(int32_t day);
int32_t DateTimeToDate(TDateTime value);
TDateTime TimeToDateTime(int32_t milliseconds);
int32_t DateTimeToTime(TDateTime value);
TDateTime TimeStampToDateTime(TKRVTimeStamp stamp);  // a time without a day is a fraction alone
TKRVTimeStamp DateTimeToTimeStamp(TDateTime value);

struct CalendarDate {
  int year = 0, month = 0, day = 0;
};

// The day of a calendar date. Nothing when there is no such day, or its year lies outside 1 to 9999.
std::optional<int32_t> DayFromCalendar(CalendarDate date);
bool IsDay(int64_t day);  // of these years
CalendarDate CalendarFromDay(int32_t day);

// "2004-01-31", "13:05:09" (with ".250" behind it where there are milliseconds), and both with a
// blank between them; a date-time at midnight prints only its date. The same everywhere, whatever
// the environment says. The readers also take a missing part of the time ("13:05"), drop what is finer
// than milliseconds, and take a date with midnight behind it. A year must have its four digits.
std::string DateToText(int32_t day);
std::string TimeToText(int32_t milliseconds);
std::string TimeStampToText(TKRVTimeStamp stamp);
std::optional<int32_t> DateFromText(std::string_view text);
std::optional<int32_t> TimeFromText(std::string_view text);
std::optional<TKRVTimeStamp> TimeStampFromText(std::string_view text);

// Now, in local time.
TKRVTimeStamp CurrentTimeStamp();

// Scope guard: while it lives, CurrentTimeStamp always returns the same time in its thread, so that a statement has
// one NOW.
class TStoppedClock {
 public:
  TStoppedClock();
  ~TStoppedClock();
  TStoppedClock(const TStoppedClock&) = delete;

  TKRVTimeStamp Time();  // when it was first called

 private:
  TStoppedClock* const before_;
  std::optional<TKRVTimeStamp> time_;
};

}  // namespace krv
