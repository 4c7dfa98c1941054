#include "cell_edges.h"

#include "fixed_point.h"

namespace olm {
namespace {

// Without a gap, what lies beyond the tile's pixels belongs to other tiles, too.
bool HasGap(float from, float to, int tileStart, int tileEnd) {
  return from >= static_cast<float>(tileStart) && to <= static_cast<float>(tileEnd);
}

}  // namespace

RectF CellEdges::Uncut(const RectF& cell, const Rect32& tile) {
  RectF uncut = cell;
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
Vector<CellEdges::SoftPixel> CellEdges::SoftPixelsOf(const PixelTiles::Axis& axis, int first,
                                                     int end, CellOn cellOn) {
  Vector<SoftPixel> pixels;
  axis.ForEachIn(first, end, [&](int tileStart, int tileEnd) {
    const auto [from, to] = cellOn(tileStart, tileEnd);
    if (!HasGap(from, to, tileStart, tileEnd)) return;
    for (int place = std::max(first, tileStart); place < std::min(end, tileEnd); ++place) {
      const auto pixel = static_cast<float>(place);
      const float covered = std::min(pixel + 1, to) - std::max(pixel, from);
      if (covered > 0 && covered < 1) pixels.push_back({place, covered});
    }
  });
  return pixels;
}

CellEdges::CellEdges(const PixelTiles& tiles, const RectF& cell, const Rect32& area)
    : area_(area),
      columns_(SoftPixelsOf(tiles.Columns(), area.left, area.right,
                            [&](int start, int end) {
                              const RectF there = tiles.CellOn({start, 0, end, 1}, cell);
                              return std::pair(there.left, there.right);
                            })),
      rows_(SoftPixelsOf(tiles.Rows(), area.top, area.bottom, [&](int start, int end) {
        const RectF there = tiles.CellOn({0, start, 1, end}, cell);
        return std::pair(there.top, there.bottom);
      })) {}

void CellEdges::Cut(const PixelRows& pixels) const {
  const auto limit = [&](int x, int y, float covered) {
    uint8_t* pixel = pixels.Pixel(x, y);
    const uint8_t most = UnitToByte(covered);
    if (pixel[0] <= most) return;
    if (pixels.format.hasShape)
      pixel[1] = static_cast<uint8_t>((pixel[1] * most + pixel[0] / 2) / pixel[0]);
    pixel[0] = most;
  };
  Vector<float> coveredRows(static_cast<size_t>(area_.bottom - area_.top), 1.0f);
  for (const SoftPixel& row : rows_) {
    coveredRows[static_cast<size_t>(row.place - area_.top)] = row.covered;
    for (int x = area_.left; x < area_.right; ++x) limit(x, row.place, row.covered);
  }
  for (int y = area_.top; y < area_.bottom; ++y)
    for (const SoftPixel& column : columns_)
      limit(column.place, y, column.covered * coveredRows[static_cast<size_t>(y - area_.top)]);
}

}  // namespace olm
