#include "waiting_line.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace krv {
namespace {

using Purpose = TKRVWaitingLine::Purpose;
constexpr TKRVLockID kFirst{1}, kSecond{2}, kThird{3};

// Otherwise one that does nothing else would always have begun again when the other one looks.
TEST(WaitingLine, WhoHasWaitedLongestComesFirst) {
  for (const auto& [purpose, other] :
       {std::pair(Purpose::Read, Purpose::Write), std::pair(Purpose::Change, Purpose::Change)}) {
    TKRVWaitingLine line;
    EXPECT_FALSE(line.AreOthersFirst(kSecond, other));
    bool isFirst = false;
    // Whoever pauses for long is forgotten.
    for (int tries = 0; tries < 1000 && !isFirst; ++tries) {
      line.Join(kFirst, purpose);
      isFirst = line.AreOthersFirst(kSecond, other);
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    EXPECT_TRUE(isFirst);
    EXPECT_FALSE(line.AreOthersFirst(kFirst, purpose));
    line.Leave(kFirst);
    EXPECT_FALSE(line.AreOthersFirst(kSecond, other)) << "asking has put it into the line";
  }
}

TEST(WaitingLine, ReadersLetAWriterGoFirstAtOnce) {
  TKRVWaitingLine line;
  line.Join(kFirst, Purpose::Read);
  line.Join(kSecond, Purpose::Write);
  EXPECT_FALSE(line.AreOthersFirst(kFirst, Purpose::Read));
  EXPECT_TRUE(line.AreOthersFirst(kThird, Purpose::Read));
  line.Leave(kFirst);  // on a busy machine it may have waited long enough to go before a writer
  EXPECT_FALSE(line.AreOthersFirst(kThird, Purpose::Write));
}

}  // namespace
}  // namespace krv
