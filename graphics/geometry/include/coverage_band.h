// The coverage of an anti-aliased path as plain bytes, for shapes that are painted once. The values
// equal those of the path's run (run_buffer.h), pixel for pixel.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "path.h"
#include "rect.h"
#include "run_buffer.h"

namespace olm {

// The coverage of a few rows of pixels, valid until the sink returns.
struct CoverageBand {
  // 64 bytes after each row can be read too.
  static constexpr size_t kSlack = 64;

  Rect16 bounds;         // within the clip
  const uint8_t* bytes;  // 0 to 255 for each pixel from the top left one on; null: all are covered
  size_t rowBytes;
  bool isRectangle = false;  // this is the whole shape, whose run is a plain rectangle

  // Columns in which each row repeats the coverage of the column before them. Their bytes aren't
  // written.
  struct Repeat {
    int16_t from, to;
  };
  std::span<const Repeat> repeats = {};  // only of bands that become a run
};

class CoverageSink {
 public:
  virtual void PutBand(const CoverageBand& band) = 0;

 protected:
  ~CoverageSink() = default;
};

// Hands out the bands of a path; pixels between them are empty. Bands come from the top down, and bands of the same
// rows from left to right. A path too large for 16-bit coordinates is scanned in parts, and this order holds within
// each part. A result of false means that nothing of the path lies in the clip.
bool ScanCoverage(const DevicePath& path, FillRule rule, const Rect16& clip, ScanScratch& scratch,
                  CoverageSink& sink);

}  // namespace olm
