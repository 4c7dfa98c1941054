// Transfer functions on the pixels of a device.
#pragma once

#include <optional>

#include "color_converter.h"
#include "pixel_planes.h"
#include "raster_device.h"

namespace olm {

// The functions apply to the components of the page. The colours of a group in another space are
// converted to the page's space for them, and then back.
class PageTransfer {
 public:
  explicit PageTransfer(const RasDev& device);

  // A table for each component of the page, or null. Plates of a process space share its tables.
  using Tables = const uint8_t* [kMaxComponents];
  // Applies the tables to pixels that consist of the device's colour components alone.
  void Apply(const Tables& tables, uint8_t* pixels, int count);

 private:
  int components_;  // of the page
  int first_;       // the table of the first
  std::optional<ColorConverter> toPage_, fromPage_;
  Vector<uint8_t> row_;
};

}  // namespace olm
