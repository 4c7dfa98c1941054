/*
 * Checks that rows put into a CoverageRunBuilder come back from a RunRowIterator, and that equal
 * neighbouring rows take the space of one. Rows draws what the iterator returns as text, which the
 * test compares with a picture.
 */
#include "run.h"

#include <gtest/gtest.h>

#include <string>

namespace olm {
namespace {

std::string Rows(const Run& run, int top, int bottom, int left, int right) {
  std::string text;
  RunRowIterator rows(run, top);
  for (int y = top; y < bottom; ++y) {
    const std::span<const CoverageEntry> entries = rows.Next();
    for (int x = left; x < right; ++x) {
      int coverage = 0;
      // The last entry at or before x decides: its `at` holds for its own column, its `after` for
      // those up to the next entry. {2, 100, 255} gives '+' in column 2 and '#' in 3 and 4.
      for (const CoverageEntry& entry : entries)
        if (entry.column <= x) coverage = entry.column == x ? entry.at : entry.after;
      text += coverage == 0 ? '.' : coverage == 255 ? '#' : '+';
    }
    text += '\n';
  }
  return text;
}

TEST(CoverageRun, RowsComeBackAndRepeatedOnesAreStoredOnce) {
  const CoverageEntry edge[] = {{2, 100, 255}, {5, 100, 0}};
  const CoverageEntry dot[] = {{7, 100, 0}};
  CoverageRunBuilder builder(10);
  builder.AddRow(dot);
  for (int i = 0; i < 3; ++i) builder.AddRow(edge);
  builder.AddRow({});
  builder.AddRow(dot);
  const RunRef run = builder.Finish();
  EXPECT_EQ(run->bounds, (Rect16{2, 10, 8, 16}));
  // Rows 9 and 16 lie just outside the bounds and must read as empty.
  EXPECT_EQ(Rows(*run, 9, 17, 0, 9),
            ".........\n"
            ".......+.\n"
            "..+##+...\n"
            "..+##+...\n"
            "..+##+...\n"
            ".........\n"
            ".......+.\n"
            ".........\n");
  // Row 12 is the second of three equal rows, so the iterator has to start in the middle of a
  // repetition.
  EXPECT_EQ(Rows(*run, 12, 13, 0, 9), "..+##+...\n");
  // The three equal rows account for 4 + 10 bytes, the empty one for 2 and each dot for 6.
  EXPECT_EQ(run->byteSize, 32u + 6 + 4 + 10 + 2 + 6);

  CoverageRunBuilder tall(0);
  for (int16_t y = 0; y < 1000; ++y) {
    const CoverageEntry entry[] = {{y, 1, 0}};
    tall.AddRow(entry);
  }
  EXPECT_EQ(tall.Finish()->bounds, (Rect16{0, 0, 1000, 1000}));
  EXPECT_TRUE(CoverageRunBuilder(0).Finish()->IsEmpty());
}

}  // namespace
}  // namespace olm
