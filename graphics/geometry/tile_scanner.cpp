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

// Bands that are handed out together are few tiles wide, but many.
size_t PixelRoom(size_t tiles) {
  const size_t bands = tiles <= TileScan::kNarrow + 2 ? TileScan::kStacked : 1;
  constexpr size_t kPixelRows = ShapeLines::kMostBandRows / 4, kPixels = TileMemory::kColumns / 4;
  return bands * kPixelRows * (tiles * kPixels + CoverageBand::kSlack);
}

}  // namespace

void PutVisible(const Rect32& area, const Rect16& visible, const CoverageBand& band,
                CoverageSink& sink) {
  Rect32 common;
  if (!IntersectRect(area, RectCast<int32_t>(visible), common)) return;
  const uint8_t* bytes = band.bytes;
  if (bytes)
    bytes += common.left - area.left + static_cast<size_t>(common.top - area.top) * band.rowBytes;
  // Copied field by field: a wide load of several fields that were just stored singly would stall, as the processor
  // can't forward them.
  sink.PutBand({RectCast<int16_t>(common), bytes, band.rowBytes, band.isRectangle, band.repeats});
}

void ScanTiles(const TileScan& scan) {
  // One more tile takes the crossings to the right of the area.
  const auto tiles = static_cast<size_t>(
      (scan.lines.area.right - scan.lines.area.left) / TileMemory::kColumns + 2);
  const int planes = PlanesFor(scan.rule, scan.lines.turns);
  TileRoom& room = scan.room;
  room.touched.Reserve(tiles);
  room.covered.Reserve(tiles);
  room.crossed.Reserve(tiles * static_cast<size_t>(planes));
  if (room.marked.size() <= tiles / 64) room.marked.resize(tiles / 64 + 1);
  const size_t bytes = PixelRoom(tiles);
  if (!scan.spans && room.pixels.size() < bytes) room.pixels.resize(bytes);
  const size_t changes = ShapeLines::kMostBandRows * tiles * (TileMemory::kColumns + 1);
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

void ScanStretches(StretchScan&& scan, TileRoom& room) {
  const size_t bytes =
      PixelRoom(static_cast<size_t>((scan.area.right - scan.area.left) / TileMemory::kColumns + 1));
  if (room.pixels.size() < bytes) room.pixels.resize(bytes);
  scan.pixels = room.pixels.data();
  switch (vectorWidth) {
    case VectorWidth::Bits512:
      return ScanStretchesAvx512(scan);
    case VectorWidth::Bits256:
      return ScanStretchesAvx2(scan);
    default:
      return ScanStretchesSse4(scan);
  }
}

}  // namespace olm
