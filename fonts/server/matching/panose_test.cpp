/*
 * Checks distances between PANOSE numbers and lookups in a tiny database against values worked out
 * by hand.
 */
#include "panose.h"

#include <gtest/gtest.h>

#include "panose_database.h"

namespace kerjet {
namespace {

TEST(PanoseNumbers, AreValidByFamilyAndDigits) {
  EXPECT_TRUE(IsValidPanose({2}));
  EXPECT_FALSE(IsValidPanose({1}));
  EXPECT_FALSE(IsValidPanose({128}));
  EXPECT_FALSE(IsValidPanose({2, 0, 32}));
}

// In the first case the serif styles 2 and 4 cost 3, weighted by 7, and the weight digit 0 costs
// nothing against 5.
TEST(PanoseNumbers, DistancesWeighEachDigit) {
  const struct {
    Panose a, b;
    std::optional<int32_t> distance;
  } cases[] = {
      {{2, 2, 5}, {2, 4, 0}, 7 * 3}, {{2, 5, 1}, {2, 4, 5}, 7 * 1 + 8 * 10},
      {{2, 16}, {2, 2}, {}},         {{2}, {3}, {}},
      {{7, 3}, {7, 3}, 0},           {{7, 1}, {7, 1}, {}},
      {{2, 15}, {2, 11}, 7 * 2},
  };
  for (const auto& [a, b, distance] : cases) {
    EXPECT_EQ(PanoseDistance(a, b), distance);
    EXPECT_EQ(PanoseDistance(b, a), distance);
  }
}

TEST(PanoseDatabaseFile, FindsNamesAndSurvivesDamage) {
  // "Ab" hashes to 8613, and so into the second of two buckets.
  constexpr uint8_t kFile[] = {0x12, 0x65, 4,  0, 0, 0, 1, 0, 17, 0, 0, 0, 20, 0, 0,   0,  // header
                               4,    0,    2,  0, 0, 0, 6, 0,  // buckets
                               1,    0,    14, 0, 2, 3, 4, 5, 6,  7, 8, 9, 2,  3, 'A', 'b', 0};
  const String file(std::begin(kFile), std::end(kFile));
  EXPECT_EQ(PanoseDatabase(file).LookupPanoseByName("Ab"), (Panose{2, 3, 4, 5, 6, 7, 8, 9, 2, 3}));
  EXPECT_FALSE(PanoseDatabase(file).LookupPanoseByName("A"));
  // Each shorter file must give no answer, even the one that lacks just the zero byte behind the
  // name.
  for (size_t size = 0; size < file.size(); ++size) {
    EXPECT_FALSE(PanoseDatabase(file.substr(0, size)).LookupPanoseByName("Ab"));
  }
  // Both fields are cleared so that they still agree; only the test for a count of 0 then keeps
  // the lookup from dividing by it.
  String noBuckets = file;
  noBuckets[16] = noBuckets[18] = 0;
  EXPECT_FALSE(PanoseDatabase(noBuckets).LookupPanoseByName("Ab"));
}

}  // namespace
}  // namespace kerjet
