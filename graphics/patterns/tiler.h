// Repeats the pixels of one drawn cell over the rows of a fill.
//
// Tiles land on whole pixels, each at its exact place rounded, so they may overlap. There an opaque
// pixel wins, and the alphas of translucent ones add up, which closes the seam between two
// anti-aliased edges.
#pragma once

#include "olm_memory.h"
#include "pixel_format.h"
#include "tile_grid.h"

namespace olm {

// Pixels of a cell begin with their alpha, or with their shape and then their alpha.
class Tiler {
 public:
  // `place` is where `cell` lies on the device in tile (0, 0). The pixels
  // must stay. OLMInternalException when hundreds of tiles would cross each pixel.
  Tiler(const PixelRows& cell, Rect32 place, const TileGrid& grid, const Rect16& band);

  // The pixels from (x, y) on, in `buffer` or in the tiler's own memory.
  const uint8_t* Row(int x, int y, int count, uint8_t* buffer);
  // Whole rows of the band from `y` on: as many as lie together, at least one. They are valid until
  // the next call; when all are opaque, their format may call the alpha a spare byte.
  PixelRows Rows(int y);

 private:
  // What a row of the cell has to give.
  struct CellRow {
    int first, end;  // outside these columns it is transparent
    bool isOpaque;   // between them
    // On an upright grid, once it is repeated across the band:
    int kept = -1;  // its number in `kept_`
    bool coversBand = false;
  };
  using MergeProc = void(const uint8_t* from, uint8_t* to, int count);

  CellRow Examine(const uint8_t* pixels) const;
  void Stamp(int cellRow, int64_t left, int x, int count, uint8_t* to) const;
  size_t KeptRowBytes() const;
  const uint8_t* RepeatedRow(int cellRow);
  template <typename Visit>
  void ForCellRowsAt(int y, Visit visit) const;
  int OnlyCellRowAt(int y) const;  // -1 unless there is exactly one
  const uint8_t* UprightRow(int x, int y, int count, uint8_t* buffer);

  PixelRows cell_;
  Rect32 place_;
  TileGrid grid_;
  Rect16 band_;
  size_t pixelBytes_;
  MergeProc* merge_;
  Vector<CellRow> rows_;

  // On an upright grid every row of tiles is the same, so each row of the cell is repeated across
  // the band once, when it is first needed.
  Vector<int> columns_;  // where the tiles begin
  Vector<uint8_t> kept_;
  Vector<uint8_t> row_;  // for Rows
};

// Anti-aliased tiles that abut show seams, since they are placed on whole pixels. This makes the
// border of `step`, a rectangle of pattern space, opaque, unless the cell is transparent along it.
void RepairTileEdges(const PixelRows& cell, const RectF& step, const FloatMatrix& toCell);

}  // namespace olm
