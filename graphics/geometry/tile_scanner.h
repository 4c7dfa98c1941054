// Which quarter pixels a shape covers, found tile by tile.
//
// A tile has a bit for each quarter of 8 by 8 pixels: 32 columns in each of 32 rows, which fit into
// two of the widest vectors. The lines of a shape leave two things in the tiles that they pass: the bits
// that they touch, and from where they cross a row on all bits behind, which tells inside from
// outside:
//
//      touched        crossed         covered
//      .##.....       .#######        .#######      one line, then
//      ..#...#.   +   ..####..    =   ..#####.      two
//
// A crossing changes all columns to its right. Behind its last tile this is not stored, but carried
// along when the tiles are read from left to right.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "coverage_band.h"
#include "row_stretches.h"
#include "shape_lines.h"

namespace olm {

// Zeroed memory, aligned for the widest vectors.
class TileMemory {
 public:
  static constexpr int kColumns = 32;  // of a tile: one bit each
  static constexpr size_t kTileBytes = kColumns / 8 * ShapeLines::kMostBandRows;

  std::byte* Get() const { return tiles_; }
  void Reserve(size_t tiles);
  void Clear();

 private:
  Vector<std::byte> bytes_;
  std::byte* tiles_ = nullptr;
  size_t size_ = 0;
};

// Takes rows of whole pixels, from the top down: spans in ascending order, with a gap between any two.
class SpanSink {
 public:
  virtual void PutRow(int y, std::span<const RunSpan> spans) = 0;

 protected:
  ~SpanSink() = default;
};

// The working memory of a scan. Between bands `touched`, `crossed` and `marked` are zero.
struct TileRoom {
  TileMemory touched;
  TileMemory crossed;       // winding numbers: for each tile a plane for each of their bits
  TileMemory covered;       // what tips ask for: the band without them
  Vector<uint64_t> marked;  // a bit for each tile in which one of these isn't zero
  // Chains that began in the bands above and go on: copies, read side by side once for each band.
  Vector<ShapeLines::Chain> goingOn;
  struct TipColumns {
    int row, tile;
    uint32_t bits;
  };
  Vector<TipColumns> tips;  // what tips cover in this band and in the first row of the next one
  Vector<uint8_t> pixels;   // the band that is handed out
  Vector<CoverageBand::Repeat> repeats;  // in that band
  Vector<int16_t> changes;  // in whole pixels: where each row begins and ends to be covered
};

struct TileScan {
  // Shapes that are few tiles wide are handed out in taller pieces: so many bands at once.
  static constexpr int kNarrow = 4;
  static constexpr size_t kStacked = 16;

  ShapeLines& lines;
  TileRoom& room;
  CoverageSink& sink;
  SpanSink* spans;  // not null: each bit is a pixel, and rows go there, as far as they reach
  Rect16 visible;   // pixels outside aren't handed out
  int x, y;         // the pixel in which the area of the lines begins
  FillRule rule;
  bool inOneBand;  // else parts of a row that lie far apart come in separate bands
};

// If the sink throws, the working memory is cleared for the next scan.
void ScanTiles(const TileScan& scan);

// The versions from which ScanTiles chooses. `planes`: the most that the winding numbers of a tile
// need.
void ScanTilesSse4(const TileScan& scan, int planes);
void ScanTilesAvx2(const TileScan& scan, int planes);
void ScanTilesAvx512(const TileScan& scan, int planes);

// A scan of a shape that covers one stretch of columns in each row.
struct StretchScan {
  const RowStretches::Rows& rows;
  const Rect32& area;  // of the stretches, in squares
  CoverageSink& sink;
  Rect16 visible;             // pixels outside aren't handed out
  int x, y;                   // the pixel in which the area begins
  uint8_t* pixels = nullptr;  // room for what is handed out at once
};
void ScanStretches(StretchScan&& scan, TileRoom& room);

void ScanStretchesSse4(const StretchScan& scan);
void ScanStretchesAvx2(const StretchScan& scan);
void ScanStretchesAvx512(const StretchScan& scan);

// Hands out what can be seen of an area of pixels, whose band has no bounds yet. Tiles may end beyond the last
// column that a device can have.
void PutVisible(const Rect32& area, const Rect16& visible, const CoverageBand& band,
                CoverageSink& sink);

// How many bits winding numbers need where so many lines cross a row. Since a shape is closed, they
// are at most half of that.
constexpr int PlanesFor(FillRule rule, int lines) {
  if (rule != FillRule::NonZero || lines < 4) return 1;
  return static_cast<int>(std::bit_width(static_cast<unsigned>(lines) / 2));
}

}  // namespace olm
