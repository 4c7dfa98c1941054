// Repeats the pixels of one drawn cell over the rows of a fill.
//
// Tiles land on whole pixels, each at its exact place rounded, so they may overlap. There an opaque
// pixel wins, and the alphas of translucent ones add up, which closes the seam between two
// anti-aliased edges.
#pragma once

#include "olm_memory.h"
#include "pattern_cache.h"
#include "raster_paint.h"
#include "tile_grid.h"

namespace olm {

class Tiler {
 public:
  // `place` is where `cell` lies on the device in tile (0, 0). OLMInternalException when hundreds
  // of tiles would cross each pixel.
  Tiler(std::shared_ptr<const DrawnCell> cell, Rect32 place, const TileGrid& grid,
        const Rect16& band);

  // Of tiles that lie side by side: a stretch of the device's columns, or rows, shows the cell's from
  // `from` on.
  struct Piece {
    int start, end, from;
  };
  Tiler(std::shared_ptr<const DrawnCell> cell, Vector<Piece> columns, std::span<const Piece> rows,
        const TileGrid& grid, const Rect16& band);

  const PixelFormat& Format() const { return cell_->pixels.format; }

  // The pixels from (x, y) on, in `buffer` or in the tiler's own memory.
  const uint8_t* Row(int x, int y, int count, uint8_t* buffer);
  // Paints the whole band. False, and nothing painted, when the target needs rows.
  bool PaintDirect(const DirectTarget& target);

 private:
  // A row of the cell, repeated across the band.
  struct Strip {
    int place = -1;  // its number in `strips_`; -1 until it is made
    bool coversBand = false;
  };
  using MergeProc = void(const uint8_t* from, uint8_t* to, int count);
  static constexpr int kNoRow = -1, kSeveralRows = -2;

  void Stamp(int cellRow, int64_t left, int x, int count, uint8_t* to) const;
  size_t StripBytes() const;
  void PlanStrips();
  void StartStrips();
  const uint8_t* StripOf(int cellRow);
  const uint8_t* UprightRow(int x, int y, int count, uint8_t* buffer);
  void LaySideBySide();
  void PaintPieces(const DirectTarget& target) const;
  PixelRows Block(int y);

  std::shared_ptr<const DrawnCell> cell_;
  Rect32 place_;
  TileGrid grid_;
  Rect16 band_;
  size_t pixelBytes_;
  MergeProc* merge_;
  bool columnsOverlap_;  // or might: the grid isn't upright
  bool lieSideBySide_ = false;
  bool hasGaps_ = false;  // between their columns

  // On an upright grid every row of tiles is the same, so each row of the cell is repeated across
  // the band once, when it is first needed.
  Vector<Piece> columns_;
  Vector<Piece> rows_;     // of tiles that lie side by side
  Vector<int> cellRowAt_;  // for each row of the band: the cell's row there, kNoRow or kSeveralRows
  Vector<Strip> stripOfRow_;
  Vector<uint8_t> strips_;
  Vector<uint8_t> row_;  // for Block
};

// Slanted tiles that abut show seams, since they are placed on whole pixels and cover those of their
// edges in part. This makes them opaque where the cells on both sides are filled up to the edge.
// `filled` has the same cell, filled all over. False when no pixel has changed.
bool RepairTileEdges(const PixelRows& cell, const PixelRows& filled, const TileGrid& grid);

}  // namespace olm
