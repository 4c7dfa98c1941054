#include "tile_scanner.h"

#include <algorithm>

#include "vector_width.h"

namespace olm {

void TileMemory::Reserve(size_t tiles) {
  if (tiles <= size_) return;
  size_ = 0;
  bytes_.clear();
  bytes_.resize((tiles + 1) * kTileBytes);
  size_ = tiles;
  const auto address = reinterpret_cast<uintptr_t>(bytes_.data());
  tiles_ = bytes_.data() + (-address & (kTileBytes - 1));
}

void TileMemory::Clear() { std::ranges::fill(bytes_, std::byte{}); }

namespace {

void Choose(const TileScan& scan, int planes) {
  switch (vectorWidth) {
    case VectorWidth::Bits512:
      return ScanTilesAvx512(scan, planes);
    case VectorWidth::Bits256:
      return ScanTilesAvx2(scan, planes);
    default:
      return ScanTilesSse4(scan, planes);
  }
}

}  // namespace

void ScanTiles(const TileScan& scan) {
  // One more takes what lies to the right of all.
  const auto tiles = static_cast<size_t>(
      (scan.lines.area.right - scan.lines.area.left) / TileMemory::kColumns + 2);
  const int planes = PlanesFor(scan.rule, scan.lines.turns);
  TileRoom& room = scan.room;
  room.touched.Reserve(tiles);
  room.covered.Reserve(tiles);
  room.crossed.Reserve(tiles * static_cast<size_t>(planes));
  if (room.marked.size() <= tiles / 64) room.marked.resize(tiles / 64 + 1);
  const size_t bands = tiles <= TileScan::kNarrow + 2 ? TileScan::kStacked : 1;
  constexpr size_t kPixelRows = ShapeLines::kBandRows / 4, kPixels = TileMemory::kColumns / 4;
  const size_t bytes = bands * kPixelRows * (tiles * kPixels + CoverageBand::kSlack);
  if (!scan.spans && room.pixels.size() < bytes) room.pixels.resize(bytes);
  const size_t changes = ShapeLines::kBandRows * tiles * (TileMemory::kColumns + 1);
  if (scan.spans && room.changes.size() < changes) room.changes.resize(changes);
  try {
    Choose(scan, planes);
  } catch (...) {  // out of memory, in the middle of a band
    room.touched.Clear();
    room.crossed.Clear();
    std::ranges::fill(room.marked, 0);
    throw;
  }
}

}  // namespace olm
