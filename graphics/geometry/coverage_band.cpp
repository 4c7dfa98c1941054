#include "coverage_band.h"

#include "path_shape.h"
#include "scan_converter.h"

namespace olm {

bool ScanCoverage(const DevicePath& path, FillRule rule, const Rect16& clip, ScanScratch& scratch,
                  CoverageSink& sink) {
  if (Rect16 rect; rule != FillRule::Outline && IsWholeRectangle(path.Points(), rect)) {
    if (IntersectRect(rect, clip, rect)) sink.PutBand({rect, nullptr, 0, true});
    return true;
  }
  const auto quarters = path.GetSupersampledPoints(clip);
  if (quarters) ScanConvert(SquarePath(*quarters), rule, scratch, {}, sink);
  return quarters.has_value();
}

}  // namespace olm
