// Tiles are put together only when those that came since could fill all that was missing: once, where
// they don't overlap. A line then sweeps down the area. Between two heights at which a tile begins or
// ends, the same columns are covered.

#include "tile_cover.h"

#include <algorithm>

namespace olm {
namespace {

struct Columns {
  int left, right;
  bool operator==(const Columns&) const = default;
};

// Unites the columns of tiles, which come sorted by their left edges.
void Unite(const Vector<Columns>& tiles, Vector<Columns>& covered) {
  covered.clear();
  for (const Columns& tile : tiles) {
    if (!covered.empty() && tile.left <= covered.back().right)
      covered.back().right = std::max(covered.back().right, tile.right);
    else
      covered.push_back(tile);
  }
}

Vector<Rect32> WithoutOverlaps(Vector<Rect32> tiles) {
  Vector<int> heights;
  for (const Rect32& tile : tiles) heights.insert(heights.end(), {tile.top, tile.bottom});
  std::ranges::sort(heights);
  heights.erase(std::ranges::unique(heights).begin(), heights.end());
  std::ranges::sort(tiles, {}, &Rect32::top);

  struct Crossed {  // by the line
    Columns columns;
    int bottom;
  };
  Vector<Crossed> crossed;  // from the left on
  Vector<Columns> columns, covered, above;
  Vector<Rect32> parts;
  auto next = tiles.begin();
  for (size_t i = 0; i + 1 < heights.size(); ++i) {
    const int top = heights[i], bottom = heights[i + 1];
    std::erase_if(crossed, [&](const Crossed& tile) { return tile.bottom <= top; });
    for (; next != tiles.end() && next->top == top; ++next) {
      const auto leftOf = [](const Crossed& tile) { return tile.columns.left; };
      crossed.insert(std::ranges::upper_bound(crossed, next->left, {}, leftOf),
                     {{next->left, next->right}, next->bottom});
    }
    columns.clear();
    for (const Crossed& tile : crossed) columns.push_back(tile.columns);
    Unite(columns, covered);
    if (covered == above) {  // those parts go on
      for (size_t part = parts.size() - covered.size(); part < parts.size(); ++part)
        parts[part].bottom = bottom;
    } else {
      for (const auto& [left, right] : covered) parts.push_back({left, top, right, bottom});
      above = covered;
    }
  }
  return parts;
}

}  // namespace

void TileCover::Add(const Rect32& tile) {
  Rect32 part;
  if (!IntersectRect(tile, area_, part)) return;
  tiles_.push_back(part);
  added_ += SizeOf(part);
}

const Vector<Rect32>& TileCover::Parts() {
  if (added_ > 0) {
    tiles_ = WithoutOverlaps(std::move(tiles_));
    missing_ = SizeOf(area_);
    for (const Rect32& part : tiles_) missing_ -= SizeOf(part);
    added_ = 0;
  }
  return tiles_;
}

bool TileCover::IsWhole() {
  if (added_ >= missing_) Parts();
  return missing_ == 0;
}

}  // namespace olm
