/*
 * Runs the history against a plain array of control values that starts at zero. Each test builds
 * steps through Change, moves between bookmarks and checks the values written back to the array.
 * Bookmarks count from 0, and the first one already includes the first change, so undo can't get
 * back to the all-zero start.
 */
#include "undo_history.h"

#include <gtest/gtest.h>

#include <array>

#include "kvx32.h"

namespace kvx {
namespace {

struct UndoHistoryTest : testing::Test {
  // Changes a control and closes a line of the history, as the window does.
  size_t Change(size_t entry, int32_t value) {
    history.AddChange(entry, value);
    block[entry] = value;
    history.DiscardRedo();
    return history.Checkpoint();
  }

  // Must be declared before history, whose constructor reads these values.
  std::array<int32_t, KEL_CONTROLS> block{};
  UndoHistory history{block.data()};
};

TEST_F(UndoHistoryTest, WalksBackAndForth) {
  EXPECT_FALSE(history.Undo(block.data()));
  EXPECT_FALSE(history.Redo(block.data()));
  Change(85, 3);
  Change(40, 5);
  EXPECT_EQ(Change(85, 7), 2u);

  EXPECT_TRUE(history.Undo(block.data()));
  EXPECT_EQ(block[85], 3);
  EXPECT_EQ(block[40], 5);
  // The control named is that of the first change after bookmark 1, the step just undone.
  EXPECT_EQ(history.ControlOfBookmark(1), 85u);
  EXPECT_TRUE(history.Undo(block.data()));
  EXPECT_EQ(block[40], 0);
  EXPECT_FALSE(history.Undo(block.data()));
  EXPECT_TRUE(history.GoTo(block.data(), 2));
  EXPECT_EQ(block[85], 7);
  EXPECT_FALSE(history.GoTo(block.data(), 3));
  EXPECT_EQ(history.ControlOfBookmark(2), UndoHistory::kNothing);
}

TEST_F(UndoHistoryTest, ANewChangeReplacesWhatWasUndone) {
  Change(85, 3);
  Change(40, 5);
  history.GoTo(block.data(), 0);
  EXPECT_TRUE(history.HasRedo());
  EXPECT_EQ(Change(99, 1), 1u);
  EXPECT_FALSE(history.HasRedo());

  // Overwrites every value, so the checks below pass only if GoTo rewrites controls from the log,
  // including 40, whose change was discarded.
  block.fill(-1);
  EXPECT_TRUE(history.GoTo(block.data(), 1));
  EXPECT_EQ(block[85], 3);
  EXPECT_EQ(block[40], 0);
  EXPECT_EQ(block[99], 1);
}

TEST_F(UndoHistoryTest, WhatWasUndoneDoesNotComeBackLater) {
  Change(85, 3);
  Change(40, 5);
  history.AddChange(97, 1);  // not yet in a line
  EXPECT_TRUE(history.Undo(block.data()));
  EXPECT_TRUE(history.Redo(block.data()));
  Change(99, 1);
  EXPECT_TRUE(history.GoTo(block.data(), 2));
  // Control 97 was logged but never written to block; a 1 here would mean that the pending change
  // had outlived the undo.
  EXPECT_EQ(block[97], 0);
}

}  // namespace
}  // namespace kvx
