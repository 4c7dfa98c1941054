// Scan conversion: which pixels a path covers.
//
// A pixel is inside when any part of its square lies inside the shape, with one exception: a row
// that the shape only touches from above gets no pixels that the row above hasn't. So even a line
// without any width covers the pixels that it passes through.
#pragma once

#include "coverage_rows.h"
#include "run_buffer.h"
#include "scan_edges.h"

namespace olm {

RunRef ScanConvertPath(std::span<const FixedPathPoint> points, FillRule rule, const Rect16& clip,
                       ScanScratch& scratch);
// The same in quarter pixels, which become coverage.
RunRef ScanConvertPath(const DevicePath::QuarterPixels& path, FillRule rule, ScanScratch& scratch);

}  // namespace olm
