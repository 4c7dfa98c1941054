/*
 * Checks the messages of errors and the formatter behind them, down to blanks, zeros and arguments
 * that don't fit.
 */
#include "krv_exception.h"

#include <gtest/gtest.h>

namespace krv {
namespace {

// A message passed to the constructor isn't a format, so its %d stays. CreateFmt pads a short code
// with a blank instead of a zero, and puts a remark behind the text when arguments are too few or
// of the wrong type.
TEST(EKRVException, EndsItsMessageWithTheCode) {
  const struct {
    EKRVException error;
    int32_t code;
    const char* message;
  } cases[] = {
      {{30001, "Invalid pointer"}, 30001, "Invalid pointer - Native error: 30001"},
      {{2011, "100%d"}, 2011, "100%d - Native error: 02011"},
      {EKRVException::CreateFmt(2011, "Page %d", 7), 2011, "Page 7 - Native error:  2011"},
      {EKRVException::CreateFmt(30052, "Cannot cast from '%s' to '%s'", "BLOB",
                                std::string("DATE")),
       30052, "Cannot cast from 'BLOB' to 'DATE' - Native error: 30052"},
      {EKRVException::CreateFmt(10394, "%d of %d", 1), 10394,
       "%d of %d Arguments are invalid! - Native error: 10394"},
      {EKRVException::CreateFmt(10394, "No %d", "text"), 10394,
       "No %d Arguments are invalid! - Native error: 10394"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.error.NativeError, c.code);
    EXPECT_STREQ(c.error.what(), c.message);
  }
}

TEST(FormatText, FillsPlaceholders) {
  // 1.005 becomes 1.00 since the nearest double lies just below it.
  EXPECT_EQ(FormatText("%3d|%-3d|%.3d|%.2f|%g|%5s|%.2s|%%", {1, 2, 3, 1.005, 0.5, "ab", "abc"}),
            "  1|2  |003|1.00|0.5|   ab|ab|%");
  EXPECT_EQ(FormatText("%d", {INT64_MIN}), "-9223372036854775808");
  EXPECT_EQ(FormatText("ends in %", {1}), "ends in % Arguments are invalid!");
}

}  // namespace
}  // namespace krv
