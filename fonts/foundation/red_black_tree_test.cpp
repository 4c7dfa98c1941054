/*
 * Fills a tree in ascending order to see that it stays shallow, then changes another at random
 * beside a std::map, which must give the same answers after each step.
 */
#include "red_black_tree.h"

#include <gtest/gtest.h>

#include <climits>
#include <map>
#include <random>

namespace kerjet {
namespace {

using Tree = RedBlackTree<int, int>;

TEST(RedBlackTree, StaysLowWhenFilledInOrder) {
  Tree tree;
  EXPECT_EQ(tree.Validate(), 0);
  for (int i = 1; i <= 1000; ++i) tree.Insert(i);
  EXPECT_GT(tree.Validate(), 0);
  // A red-black tree of n keys is at most 2 log2(n + 1) high, about 19.9 for 1000.
  EXPECT_LE(tree.Validate(), 20);

  int expected = 1;
  tree.ForEach([&](Tree::Entry& entry) {
    EXPECT_EQ(entry.key, expected);
    // The visited entry goes at once, so ForEach must not need it afterwards.
    tree.Remove(expected++);
  });
  EXPECT_EQ(expected, 1001);
  EXPECT_EQ(tree.First(), nullptr);
}

TEST(RedBlackTree, AgreesWithTheStandardMap) {
  Tree tree;
  std::map<int, int> map;
  std::mt19937 random(3);
  const auto valueOf = [](const Tree::Entry* entry) { return entry ? entry->value : -1; };
  for (int i = 0; i < 10000; ++i) {
    // Keys reach 2147483600 on both sides of 0, so comparing them by subtraction would overflow.
    const int key = (int(random() % 201) - 100) * (INT_MAX / 100);
    if (random() % 3) {
      tree.Insert(key).value = map[key] = i;
    } else {
      ASSERT_EQ(tree.Remove(key), map.erase(key) == 1);
    }
    ASSERT_GE(tree.Validate(), 0);
    const auto above = map.lower_bound(key), beyond = map.upper_bound(key);
    ASSERT_EQ(valueOf(tree.Find(key)), map.contains(key) ? map[key] : -1);
    ASSERT_EQ(valueOf(tree.FindAtOrAbove(key)), above == map.end() ? -1 : above->second);
    ASSERT_EQ(valueOf(tree.FindAtOrBelow(key)),
              beyond == map.begin() ? -1 : std::prev(beyond)->second);
  }
}

}  // namespace
}  // namespace kerjet
