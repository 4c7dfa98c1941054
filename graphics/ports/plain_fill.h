// The commonest fill: one colour on pixels of whole bytes, mixed as Normal, where nothing but the clip
// cuts the shape. Such a fill skips the row-by-row pass of raster_painter.cpp, and a path needn't become a run.
#pragma once

#include <optional>

#include "raster_painter.h"

namespace olm {

class RunRowIndex;

class PlainFill {
 public:
  // Returns nothing when the fill isn't plain. The arguments must outlive the PlainFill.
  static std::optional<PlainFill> Find(RasDev& device, const IRasterPaint& clip,
                                       const PaintState& state, const PaintPort& port);

  void Paint(const Run& shape) const;
  // Fills an anti-aliased path. `area` lies in the clip's bounds, and holds all of the path that
  // lies in them.
  void Paint(const DevicePath& path, FillRule rule, const Rect16& area, ScanScratch& scratch) const;

 private:
  PlainFill(RasDev& device, const Run& clip, RunRowIndex* clipRows, const PaintState& state,
            const PaintPort& port)
      : device_(device), clip_(clip), clipRows_(clipRows), state_(state), port_(port) {}

  RasDev& device_;
  const Run& clip_;
  RunRowIndex* clipRows_;  // null: the clip is a rectangle
  const PaintState& state_;
  const PaintPort& port_;
};

}  // namespace olm
