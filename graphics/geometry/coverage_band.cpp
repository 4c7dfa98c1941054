/*
 * Finds a path's coverage by the first way that fits: whole-pixel rectangles and boxes straight
 * from their sides, other paths by scan conversion, in one piece or in parts.
 */
#include "coverage_band.h"

#include "box_path.h"
#include "path_shape.h"
#include "scan_converter.h"

namespace olm {

bool ScanCoverage(const DevicePath& path, FillRule rule, const Rect16& clip, ScanScratch& scratch,
                  CoverageSink& sink) {
  if (Rect16 rect;
      rule != FillRule::Outline && IsWholeRectangle(path.Points(), path.Origin(), rect)) {
    // A rectangle wholly outside the clip is done too, without a band.
    if (IntersectRect(rect, clip, rect)) sink.PutBand({rect, nullptr, 0, true});
    return true;
  }
  if (PutBoxes(path, rule, clip, sink)) return true;
  if (const auto quarters = path.GetSupersampledPoints(clip)) {
    ScanConvert(SquarePath(*quarters), rule, scratch, {}, sink);
    return true;
  }
  const Vector<Rect16> parts = path.GetLargeParts(clip);
  for (const Rect16& part : parts)
    ScanConvert(SquarePath(path.GetSupersampledPart(part)), rule, scratch, {}, sink);
  return !parts.empty();
}

}  // namespace olm
