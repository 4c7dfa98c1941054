/*
 * Checks that new keys get consecutive numbers, that repeated ones keep theirs, and that a cleared
 * table starts anew.
 */
#include "key_table.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace krv {
namespace {

TEST(KeyTable, NumbersKeysInTheOrderInWhichTheyCome) {
  TKeyTable table;
  const auto key = [](size_t i) {
    // Of all lengths; the first one is empty.
    return std::vector<std::byte>(i % 40, static_cast<std::byte>(i / 40));
  };
  EXPECT_FALSE(table.Contains(key(7)));
  constexpr size_t kCount = 5000;
  size_t keys = 0;
  for (size_t i = 0; i < kCount; ++i) {
    const TKeyTable::TPlace place = table.Insert(key(i));
    // Multiples of 40 all give the empty key, which is new only once and keeps number 0.
    EXPECT_EQ(place.isNew, i % 40 != 0 || i == 0);
    EXPECT_EQ(place.number, place.isNew ? keys : 0);
    keys += place.isNew;
  }
  EXPECT_EQ(table.Count(), keys);
  // Key 40 repeats the empty one, so key 41 gets number 40.
  EXPECT_EQ(table.Find(key(41)), 40);
  EXPECT_TRUE(std::ranges::equal(table[40], key(41)));
  EXPECT_FALSE(table.Contains(key(kCount + 1)));
  table.Clear();
  EXPECT_FALSE(table.Contains(key(1)));
  EXPECT_TRUE(table.Insert(key(1)).isNew);
}

}  // namespace
}  // namespace krv
