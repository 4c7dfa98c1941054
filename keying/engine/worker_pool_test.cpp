/*
 * Runs row jobs on pools of several sizes and checks the finished rows, for immediate jobs,
 * postponed ones and ones that throw.
 */
#include "worker_pool.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <vector>

namespace kvx {
namespace {

TEST(WorkerPoolTest, EveryRowIsDoneOnce) {
  for (const int workers : {1, 3, 8}) {
    WorkerPool pool(workers);
    EXPECT_EQ(pool.Count(), workers);
    for (const int rows : {0, 1, 3, 1080}) {
      // 1080 rows with a least strip of 500 make two parts of 540 for several workers, each taken
      // whole because 40 rows would remain.
      for (const int strip : {0, 1, 500}) {
        std::vector<int> done(rows);
        pool.ForRows(
            rows,
            [&](int first, int last) {
              for (int y = first; y < last; ++y) ++done[y];
            },
            strip);
        EXPECT_EQ(done, std::vector<int>(rows, 1)) << workers << " workers, strips of " << strip;
      }
    }
  }
}

TEST(WorkerPoolTest, WhatIsLeftForLaterRunsInOrder) {
  WorkerPool pool(4);
  std::vector<int> rows(1000, 1);
  const auto each = [&rows](auto change) {
    return [&rows, change](int first, int last) {
      for (int y = first; y < last; ++y) rows[y] = change(rows[y]);
    };
  };
  pool.ForRowsLater(1000, each([](int row) { return row + 4; }));
  pool.ForRowsLater(1000, each([](int row) { return row * 3; }), 70);
  EXPECT_EQ(rows[0], 1);
  // Runs the postponed bodies first: (1 + 4) * 3 - 1 = 14, while row 999 lies beyond the 500 and
  // stays 15.
  pool.ForRows(500, each([](int row) { return row - 1; }));
  EXPECT_EQ(rows[0], 14);
  EXPECT_EQ(rows[999], 15);
  pool.ForRowsLater(10, each([](int) { return 0; }));
  // A different row count makes the postponed 10 rows run now.
  pool.ForRowsLater(20, each([](int) { return 1; }));
  EXPECT_EQ(rows[5], 0);
  pool.Finish();
  EXPECT_EQ(rows[5], 1);
}

TEST(WorkerPoolTest, ExceptionsReachTheCaller) {
  WorkerPool pool(4);
  const auto fail = [](int first, int) {
    if (first >= 50) throw std::runtime_error("row");
  };
  // Four parts start at 0, 25, 50 and 75, so some strip throws; repeating shows the pool stays
  // usable.
  for (int i = 0; i < 20; ++i) EXPECT_THROW(pool.ForRows(100, fail, 1), std::runtime_error);
  int rows = 0;
  // One strip holds all 5 rows, so the caller alone changes the plain int.
  pool.ForRows(
      5, [&](int first, int last) { rows += last - first; }, 5);
  EXPECT_EQ(rows, 5);
}

}  // namespace
}  // namespace kvx
