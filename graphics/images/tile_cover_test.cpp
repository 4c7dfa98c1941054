/*
 * Feeds the same random tiles to a TileCover and to a plain map of pixels, comparing IsWhole()
 * after each tile and Parts() once at the end of a round.
 */
#include "tile_cover.h"

#include <gtest/gtest.h>

#include <random>

namespace olm {
namespace {

// Compares the cover with a map of the pixels.
TEST(TileCover, TellsWhenNothingIsMissing) {
  constexpr Rect32 kArea = {-3, 2, 17, 19};
  std::mt19937 random(1);
  const auto within = [&](int least, int most) {
    return least + int(random() % (most - least + 1));
  };
  for (int round = 0; round < 300; ++round) {
    TileCover cover(kArea);
    bool isCovered[32][32] = {};
    const int largest = within(1, 12);
    for (int tiles = 0; tiles < 400; ++tiles) {
      const int x = within(-8, 20), y = within(-4, 22);
      // Sizes may be 0 and tiles may lie beside the area, so empty and outside tiles are tried,
      // too.
      const Rect32 tile = {x, y, x + within(0, largest), y + within(0, largest)};
      cover.Add(tile);
      for (int row = tile.top; row < tile.bottom; ++row)
        for (int column = tile.left; column < tile.right; ++column)
          if (Rect32 pixel; IntersectRect({column, row, column + 1, row + 1}, kArea, pixel))
            isCovered[row - kArea.top][column - kArea.left] = true;
      int missing = (kArea.right - kArea.left) * (kArea.bottom - kArea.top);
      for (const auto& row : isCovered)
        for (const bool pixel : row) missing -= pixel;
      ASSERT_EQ(cover.IsWhole(), missing == 0) << round << ", tile " << tiles;
      if (tiles % 50 != 49 && missing != 0) continue;
      // Each pixel of a part must be marked and is then cleared: a pixel in two parts fails here,
      // one in no part at the count below. That uses up the map, so the round ends.
      for (const Rect32& part : cover.Parts())
        for (int row = part.top; row < part.bottom; ++row)
          for (int column = part.left; column < part.right; ++column)
            ASSERT_TRUE(std::exchange(isCovered[row - kArea.top][column - kArea.left], false));
      for (const auto& row : isCovered) ASSERT_EQ(std::ranges::count(row, true), 0);
      break;
    }
  }
}

}  // namespace
}  // namespace olm
