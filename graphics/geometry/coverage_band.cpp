#include "coverage_band.h"

#include "box_path.h"
#include "path_shape.h"
#include "scan_converter.h"

namespace olm {

namespace {

// What ends on the boundary of two pixels touches the next.
bool Misses(const DevicePath& path, const Rect16& clip) {
  RectF bounds;
  return path.GetBounds(bounds) && (bounds.left >= clip.right || bounds.top >= clip.bottom ||
                                    bounds.right < clip.left || bounds.bottom < clip.top);
}

}  // namespace

bool ScanCoverage(const DevicePath& path, FillRule rule, const Rect16& clip, ScanScratch& scratch,
                  CoverageSink& sink) {
  if (Rect16 rect; rule != FillRule::Outline && IsWholeRectangle(path.Points(), rect)) {
    if (IntersectRect(rect, clip, rect)) sink.PutBand({rect, nullptr, 0, true});
    return true;
  }
  if (PutBoxes(path.Points(), rule, clip, sink)) return true;
  const auto quarters = path.GetSupersampledPoints(clip);
  if (!quarters) return Misses(path, clip);
  ScanConvert(SquarePath(*quarters), rule, scratch, {}, sink);
  return true;
}

}  // namespace olm
