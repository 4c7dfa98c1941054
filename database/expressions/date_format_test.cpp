#include "date_format.h"

#include <gtest/gtest.h>

#include "krv_exception.h"

namespace krv {
namespace {

TDateTime At(CalendarDate date, int hour = 0, int minute = 0, int second = 0) {
  return TimeStampToDateTime({*DayFromCalendar(date), ((hour * 60 + minute) * 60 + second) * 1000});
}

TEST(DateFormat, WritesDates) {
  const TDateTime moment = At({2024, 8, 3}, 15, 4, 9);  // a Saturday
  const struct {
    const char* picture;
    const char* text;
  } cases[] = {
      {"YYYY-MM-DD HH24:NN:SS", "2024-08-03 15:04:09"},
      {"d.m.yy h24:n:s", "3.8.24 15:4:9"},
      {"DD.MON.YY DDD", "03.Aug.24 Sat"},
      {"DAY MONTH RM", "Saturday August VIII"},
      {"YYYY 'Q' Q", "2024 Q 3"},
      {"\"'\"DY''DW", "'2166"},
      {"HH12 H AMPM", "03 3 PM"},
      {"HH:MM, MM/DD hh24mm H24'h'M", "03:04, 08/03 1504 15h4"},
      {"HH24 MM-DD, H:N M.YY", "15 08-03, 3:4 8.24"},
      {"MM:SS, m:s, MM SS", "04:09, 4:9, 08 09"},
      {"YEAR 'to the end DD", "2024 to the end DD"},
  };
  for (const auto& c : cases) EXPECT_EQ(TDateFormater(c.picture).DateTimeToText(moment), c.text);
  EXPECT_EQ(TDateFormater("DAY DDD DW DY YYYY").DateTimeToText(DateToDateTime(0)),
            "Sunday Sun 7 366 0000")
      << "before the first year";
  EXPECT_EQ(TDateFormater("DY").DateTimeToText(At({2024, 12, 31})), "366");
  EXPECT_EQ(TDateFormater("HH12 AMPM").DateTimeToText(At({2024, 1, 1}, 12)), "00 PM");
}

TEST(DateFormat, ReadsDates) {
  const struct {
    const char* picture;
    const char* text;
    const char* moment;
  } cases[] = {
      {"MM/DD/YY", "05/03/07", "2007-05-03"},
      {"MM/DD/YY", "05/03/45", "1945-05-03"},
      {"YYMMDD", "261229", "2026-12-29"},
      {"YYYYMMDD", "20261229103000", "2026-12-29"},
      {"DD.MM.YYYY", "29.12.2026 10:30", "2026-12-29"},
      {"YYYY Q DD", "2024 3 15", "2024-07-15"},
      {"D.M.YYYY", "7.8.2024", "2024-08-07"},
      {"D.M.YYYY", "17.12.2024", "2024-12-17"},
      {"YYYY-MM-DD HH24:NN", "1899-12-30 01:00", "1899-12-30 01:00:00"},
      {"YYYY-MM-DD HH:MM:SS", "2026-12-24 06:45:10", "2026-12-24 06:45:10"},
      {"YYYY-MM-DD HH24:MI:SS", "2026-12-24 06:45:10", "2026-12-24 06:45:10"},
      {"HH24:NN", "23:59", "23:59:00"},
      {"HH24:NN", "00:00", "00:00:00"},
      {"HH:NN AMPM", "00:30 pm", "12:30:00"},
      {"HH:NN AMPM", "12:30 PM", "12:30:00"},
      {"HH:NN AMPM", "12:30 am", "00:30:00"},
      {"AMPM HH", "PM 3", "15:00:00"},
      {"H:NN AMPM", "3:05 PM", "15:05:00"},
      {"HH24:NN AMPM", "15:05 PM", "15:05:00"},
      {"DD MON YYYY", "03 mar 2024", "2024-03-03"},
      {"DAY, D MONTH YYYY", "Wednesday, 7 August 2024", "2024-08-07"},
      {"D.RM.YYYY (Q)", "7.VIII.2024 (3)", "2024-08-07"},
      {"D€M€YYYY", "7.8ü2024", "2024-08-07"},  // any character in the place of another
      {"DY DW DDD MM/DD/YYYY", "66 3 Wed 03/06/2024", "2024-03-06"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(TimeStampToText(TDateFormater(c.picture).TextToMoment(c.text)), c.moment) << c.text;
  }
  const struct {
    const char* picture;
    const char* text;
  } bad[] = {
      {"HH:NN AMPM", "13:30 PM"}, {"HH AMPM", "10 XM"},           {"YYYY", "20x4"},
      {"YYYY-MM", "2024"},        {"YYYYMMDD", "20230229"},       {"NN", "60"},
      {"DD.MM.YY", "29.12.2026"}, {"DD.MM.YYYY", "29.12.26"},     {"YYMMDD", "20101229"},
      {"DD.MM.YY", "29.12.6"},    {"DD.MM.YYYY", "29.12.20261"},  {"YY HH24", "2026 10"},
      {"YYYY Q", "2024 3"},       {"DD MON YYYY", "03 Mai 2024"}, {"YYYY-MM-DD", "0000-00-00"}};
  for (const auto& c : bad) {
    EXPECT_THROW(TDateFormater(c.picture).TextToMoment(c.text), EKRVException) << c.text;
  }
}

TEST(DateFormat, KnowsItsResult) {
  EXPECT_EQ(TDateFormater("YYYY").ResultType(), AdvancedType::Date);
  EXPECT_EQ(TDateFormater("HH24 'Y'").ResultType(), AdvancedType::Time);
  EXPECT_EQ(TDateFormater("HH:MM").ResultType(), AdvancedType::Time);
  EXPECT_EQ(TDateFormater("YYYY HH").ResultType(), AdvancedType::DateTime);
  EXPECT_EQ(TDateFormater("'Y'").ResultType(), AdvancedType::DateTime);
  EXPECT_EQ(TDateFormater("RM-MONTH").MaxTextLength(), 14);
}

}  // namespace
}  // namespace krv
