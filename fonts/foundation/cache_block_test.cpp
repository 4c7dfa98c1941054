/*
 * Checks the order of purges, the protection by locks and working sets, and scans that are nested
 * or lose a block. Each test block adds its letter to a shared string when it is purged or
 * deleted, so the string shows the order.
 */
#include "cache_block.h"

#include <gtest/gtest.h>

#include <string>

#include "working_set.h"

namespace kerjet {
namespace {

std::string purged;

struct Block : KJCacheBlock {
  Block(char letter, OnPurge onPurge, int weight) : KJCacheBlock(onPurge, weight), name(letter) {
    Touch();
    Unlock();
  }
  ~Block() override {
    // Clears the letter, so a block that was purged before its deletion isn't recorded twice.
    Block::Purge();
    delete owned;
  }
  bool Purge() override {
    if (name) purged += name;
    return std::exchange(name, 0);
  }
  char name;
  Block* owned = nullptr;
};

std::string PurgeAll() {
  purged.clear();
  BeginPurgeScan();
  while (PurgeNextCacheBlock()) {
  }
  EndPurgeScan();
  return purged;
}

TEST(CacheBlocks, GoByWeightedAgeUnlessLocked) {
  Block a('a', OnPurge::Keep, 1), b('b', OnPurge::Keep, 1), c('c', OnPurge::Keep, 1);
  Block d('d', OnPurge::Keep, 1);
  CacheSlot<Block> heavy;
  heavy.Set(new Block('H', OnPurge::Delete, 200));
  a.Touch();
  EXPECT_FALSE(PurgeNextCacheBlock());  // outside a scan
  {
    Locked lock(&c);
    EXPECT_NE(heavy.Get(), nullptr);
    // Counting stamps from 0, b has 1, d 3, H 4, a 5 and the locked c 6, with the clock at 7. The
    // weighted ages are 600 for H, 6 for b, 4 for d and 2 for a.
    EXPECT_EQ(PurgeAll(), "Hbda");
    EXPECT_EQ(heavy.Get(), nullptr);
  }
  EXPECT_EQ(PurgeAll(), "c");
}

TEST(CacheBlocks, AWorkingSetKeepsWhatWasUsedSinceItBegan) {
  Block a('a', OnPurge::Keep, 1), b('b', OnPurge::Keep, 1), c('c', OnPurge::Keep, 1);
  {
    const WorkingSet outer;
    a.Touch();
    {
      const WorkingSet inner;
      b.Touch();
    }
    // The inner set has ended, but b was stamped after the outer one began, so it stays as a does.
    EXPECT_EQ(PurgeAll(), "c");
  }
  EXPECT_EQ(PurgeAll(), "ab");
}

TEST(CacheBlocks, AScanSurvivesNestingAndTheLossOfItsNextBlock) {
  Block* owner = new Block('o', OnPurge::Delete, 1);
  owner->owned = new Block('n', OnPurge::Delete, 1);
  Block last('l', OnPurge::Keep, 1);
  purged.clear();
  BeginPurgeScan();
  EXPECT_TRUE(PurgeNextCacheBlock());
  BeginPurgeScan();
  EndPurgeScan();
  // Deleting o also deleted n, where the cursor stood, so the scan goes on with l. The nested scan
  // didn't send it back to the tail.
  EXPECT_TRUE(PurgeNextCacheBlock());
  EndPurgeScan();
  EXPECT_EQ(purged, "onl");
}

}  // namespace
}  // namespace kerjet
