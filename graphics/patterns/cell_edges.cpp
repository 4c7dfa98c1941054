/*
 * Works out how much of each pixel column and row a cell covers, and reduces drawn pixels to that.
 * The constructor computes the coverage along both axes and collects the partly covered pixels in
 * a run; ShowIn and Cut then visit just that run. Cells must have been drawn with the clip from
 * Uncut before Cut is applied.
 */
#include "cell_edges.h"

#include <algorithm>

#include "fixed_point.h"

namespace olm {
namespace {

// Without a gap, what lies beyond the tile's pixels belongs to other tiles, too.
bool HasGap(float from, float to, int tileStart, int tileEnd) {
  // Touching the tile's border still counts as a gap; a cell that reaches past either side has
  // none on this axis.
  return from >= static_cast<float>(tileStart) && to <= static_cast<float>(tileEnd);
}

}  // namespace

RectF CellEdges::Uncut(const RectF& cell, const Rect32& tile) {
  RectF uncut = cell;
  // Each axis is decided by itself. A cell from 10.3 to 19.6 in a tile from 10 to 20 grows to 10
  // to 20. As the tile's sides are whole numbers, rounding outwards can't leave the tile.
  if (HasGap(cell.left, cell.right, tile.left, tile.right)) {
    uncut.left = std::floor(cell.left);
    uncut.right = std::ceil(cell.right);
  }
  if (HasGap(cell.top, cell.bottom, tile.top, tile.bottom)) {
    uncut.top = std::floor(cell.top);
    uncut.bottom = std::ceil(cell.bottom);
  }
  return uncut;
}

template <typename CellOn>
Vector<float> CellEdges::CoveredAlong(const PixelTiles::Axis& axis, int first, int end,
                                      CellOn cellOn) {
  Vector<float> all(static_cast<size_t>(end - first), 1.0f);
  axis.ForEachIn(first, end, [&](int tileStart, int tileEnd) {
    const auto [from, to] = cellOn(tileStart, tileEnd);
    if (!HasGap(from, to, tileStart, tileEnd)) return;
    for (int place = std::max(first, tileStart); place < std::min(end, tileEnd); ++place) {
      const auto pixel = static_cast<float>(place);
      const float covered = std::min(pixel + 1, to) - std::max(pixel, from);
      // For a cell from 10.3 to 19.6, pixel 10 gets 0.7 and pixel 19 gets 0.6. Pixels wholly in
      // the gap keep 1, as the clip from Uncut lets nothing be drawn there that would need
      // cutting.
      if (covered > 0) all[static_cast<size_t>(place - first)] = covered;
    }
  });
  return all;
}

CellEdges::CellEdges(const PixelTiles& tiles, const RectF& cell, const Rect32& area)
    : area_(ToRect16(area)),
      columns_(CoveredAlong(tiles.Columns(), area.left, area.right,
                            [&](int start, int end) {
                              const RectF there = tiles.CellOn({start, 0, end, 1}, cell);
                              return std::pair(there.left, there.right);
                            })),
      rows_(CoveredAlong(tiles.Rows(), area.top, area.bottom,
                         [&](int start, int end) {
                           const RectF there = tiles.CellOn({0, start, 1, end}, cell);
                           return std::pair(there.top, there.bottom);
                         })),
      softPixels_(NewEmptyRun()) {
  Vector<RunSpan> softColumns;
  for (int x = area_.left; x < area_.right; ++x) {
    if (columns_[static_cast<size_t>(x - area_.left)] == 1) continue;
    // Adjoining soft columns are joined into one span; the end of 0 is replaced right below.
    if (softColumns.empty() || softColumns.back().end != x)
      softColumns.push_back({static_cast<int16_t>(x), 0});
    softColumns.back().end = static_cast<int16_t>(x + 1);
  }
  if (softColumns.empty() && std::ranges::count(rows_, 1.0f) == std::ssize(rows_)) return;
  const RunSpan whole{area_.left, area_.right};
  SpanRunBuilder run(area_.top);
  // In a partly covered row each pixel is soft, in other rows only the soft columns are.
  for (const float covered : rows_)
    run.AddRow(covered == 1 ? std::span<const RunSpan>(softColumns) : std::span(&whole, 1));
  softPixels_ = run.Finish(area_.left, area_.right);
}

template <typename Visit>
void CellEdges::ForSoftPixels(Visit visit) const {
  const Rect16& bounds = softPixels_->bounds;
  SpanRows rows(*softPixels_, bounds.top);
  for (int y = bounds.top; y < bounds.bottom; ++y)
    for (const RunSpan& span : rows.Next())
      for (int x = span.start; x < span.end; ++x) visit(x, y);
}

bool CellEdges::ShowIn(const PixelRows& pixels) const {
  bool show = false;
  ForSoftPixels([&](int x, int y) { show |= *pixels.Pixel(x, y) != 0; });
  return show;
}

void CellEdges::Cut(const PixelRows& pixels, const PixelRows& shapes) const {
  ForSoftPixels([&](int x, int y) {
    const int shape = *shapes.Pixel(x, y);
    const int most = UnitToByte(columns_[static_cast<size_t>(x - area_.left)] *
                                rows_[static_cast<size_t>(y - area_.top)]);
    // Also keeps the division below from dividing by zero: beyond this line, shape is greater than
    // most, which is at least 0.
    if (shape <= most) return;
    uint8_t* pixel = pixels.Pixel(x, y);
    // Scales the first byte, and with a shape also the alpha after it, by most / shape, rounded.
    // With shape 200 and most 128, 200 becomes 128 and an alpha of 100 becomes 64.
    for (int i = 0; i <= pixels.format.hasShape; ++i)
      pixel[i] = static_cast<uint8_t>((pixel[i] * most + shape / 2) / shape);
  });
}

}  // namespace olm
