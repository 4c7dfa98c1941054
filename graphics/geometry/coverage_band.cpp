#include "coverage_band.h"

#include "scan_converter.h"

namespace olm {

bool ScanCoverage(const DevicePath& path, FillRule rule, const Rect16& clip, ScanScratch& scratch,
                  CoverageSink& sink) {
  const auto quarters = path.GetSupersampledPoints(clip);
  if (quarters) ScanConvert(SquarePath(*quarters), rule, scratch, Columns::Clipped, sink);
  return quarters.has_value();
}

}  // namespace olm
