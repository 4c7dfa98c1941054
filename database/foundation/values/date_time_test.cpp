/*
 * Pins the conversions among day counts, date-time numbers, stamps and text to fixed values.
 * Tables run in both directions, so a conversion and its inverse must agree; single checks cover
 * carries, negative times and refused text.
 */
#include "date_time.h"

#include <gtest/gtest.h>

namespace krv {
namespace {

TEST(DateTime, CountsDaysOfTheCalendar) {
  const struct {
    CalendarDate date;
    int32_t day;
    const char* text;
  } cases[] = {{{1, 1, 1}, 1, "0001-01-01"},
               {{1899, 12, 30}, 693594, "1899-12-30"},
               {{2000, 2, 29}, 730179, "2000-02-29"},
               {{2004, 1, 31}, 731611, "2004-01-31"},
               {{9999, 12, 31}, 3652059, "9999-12-31"}};
  for (const auto& c : cases) {
    EXPECT_EQ(DayFromCalendar(c.date), c.day) << c.text;
    EXPECT_EQ(DateToText(c.day), c.text);
    EXPECT_EQ(DateFromText(c.text), c.day);
  }
  for (int32_t day = 1; day < 3652059; day += 97)
    EXPECT_EQ(DayFromCalendar(CalendarFromDay(day)), day);
  // Printing goes on past year 9999, where DayFromCalendar finds no day.
  EXPECT_EQ(DateToText(INT32_MAX), "5879611-07-11");
}

TEST(DateTime, GoesThroughTheDateTimeNumberUnchanged) {
  const struct {
    double number;
    TKRVTimeStamp stamp;
  } cases[] = {
      {0.5, {693594, 43200000}}, {-1.25, {693593, 21600000}}, {38017.75, {731611, 64800000}}};
  for (const auto& c : cases) {
    EXPECT_EQ(DateTimeToTimeStamp({c.number}), c.stamp);
    EXPECT_EQ(TimeStampToDateTime(c.stamp).Days, c.number);
  }
  // 86399999.99 ms round to a full day, which carries into the next date.
  EXPECT_EQ(DateTimeToTimeStamp({0.9999999999}), (TKRVTimeStamp{693595, 0}));
  // The fraction counts forward even below zero, so the carry goes from 693593 up to 693594.
  EXPECT_EQ(DateTimeToTimeStamp({-1.9999999999}), (TKRVTimeStamp{693594, 0}));
  EXPECT_EQ(TimeStampToDateTime({kEmptyDate, 21600000}).Days, 0.25);
}

TEST(DateTime, UnderstandsTimesBelowZero) {
  // Before day 693594 only the size of the time counts: 06:00 of the same day.
  EXPECT_EQ(TimeStampToText({693593, -21600000}), "1899-12-29 06:00:00");
  EXPECT_EQ(TimeStampToDateTime({693593, -21600000}).Days, -1.25);
  // On later days the time is taken off: six hours before midnight.
  EXPECT_EQ(TimeStampToText({731611, -21600000}), "2004-01-30 18:00:00");
}

TEST(DateTime, ReadsAndWritesText) {
  const TKRVTimeStamp stamp{731611, ((13 * 60 + 5) * 60 + 9) * 1000 + 250};
  EXPECT_EQ(TimeStampToText(stamp), "2004-01-31 13:05:09.250");
  EXPECT_EQ(TimeStampToText({731611, 0}), "2004-01-31");
  // The digits are a fraction of a second: .25 is 250 ms, not 25.
  EXPECT_EQ(TimeStampFromText("2004-01-31 13:05:09.25"), stamp);
  EXPECT_EQ(TimeStampFromText(" 2004-01-31T13:05 ")->Time, (13 * 60 + 5) * 60000);
  EXPECT_EQ(TimeStampFromText("2004-01-31 13:05:09.250999"), stamp) << "microseconds are dropped";
  EXPECT_EQ(TimeFromText("23:59:59"), 86399000);
  EXPECT_EQ(DateFromText("2004-01-31 00:00:00.000"), stamp.Date);
  // A time other than midnight is refused, not dropped.
  EXPECT_EQ(DateFromText("2004-01-31 13:05"), std::nullopt);
  for (const char* wrong : {"", "2004", "2003-02-29", "2004-13-01", "0000-01-01", "2004-01-01x",
                            "2004-01-01 24:00", "2004-01-01 10", "2004-01-01 10:61"}) {
    EXPECT_EQ(TimeStampFromText(wrong), std::nullopt) << wrong;
  }
}

}  // namespace
}  // namespace krv
