// Repeats drawn pixels over the rows of a fill. Each pixel of the fill shows one of them.
#pragma once

#include "olm_memory.h"
#include "pattern_cache.h"
#include "raster_paint.h"
#include "step_map.h"

namespace olm {

class Tiler {
 public:
  using Piece = StepMap::Piece;
  // For tiles that lie in columns and rows.
  Tiler(std::shared_ptr<const DrawnCell> cell, Vector<Piece> columns, Vector<Piece> rows,
        const Rect16& band);
  // For all other tiles. The cell holds the map's bounds.
  Tiler(std::shared_ptr<const DrawnCell> cell, const StepMap& map, const Rect16& band);

  const PixelFormat& Format() const { return cell_->pixels.format; }

  // The pixels from (x, y) on, in `buffer` or in the tiler's own memory.
  const uint8_t* Row(int x, int y, int count, uint8_t* buffer);
  // Paints the whole band. False, and nothing painted, when the target needs rows.
  bool PaintDirect(const DirectTarget& target);

 private:
  // A row of the cell, repeated across the band.
  struct Strip {
    int place = -1;  // its number in `strips_`; -1 until it is made
    bool isOpaque = false;
  };

  size_t StripBytes() const;
  void PlanStrips();
  const uint8_t* StripOf(int cellRow);
  void MapRow(int x, int y, int count, uint8_t* to) const;
  void PaintPieces(const DirectTarget& target) const;
  PixelRows Block(int y);

  std::shared_ptr<const DrawnCell> cell_;
  Rect16 band_;
  size_t pixelBytes_;
  std::optional<StepMap> map_;  // unless there are columns and rows

  // On an upright grid every row of tiles is the same, so each row of the cell is repeated across
  // the band once, when it is first needed.
  Vector<Piece> columns_, rows_;
  Vector<int> cellRowAt_;  // for each row of the band
  Vector<Strip> stripOfRow_;
  Vector<uint8_t> strips_;
  Vector<uint8_t> block_;  // for Block
};

}  // namespace olm
