// Transfer functions on the pixels of a device.
#pragma once

#include <optional>

#include "color_converter.h"
#include "pixel_planes.h"
#include "raster_device.h"

namespace olm {

// The functions are for the components of the page. The colours of a group in another space become
// the page's for them, and then the group's again.
class PageTransfer {
 public:
  explicit PageTransfer(const RasDev& device);

  // A table for each component of the page, or null. Plates of a process space share its tables.
  using Tables = const uint8_t* [kMaxComponents];
  // Pixels of nothing but the device's colour components.
  void Apply(const Tables& tables, uint8_t* pixels, int count);

 private:
  int components_;  // of the page
  int first_;       // the table of the first
  std::optional<ColorConverter> toPage_, fromPage_;
  Vector<uint8_t> row_;
};

}  // namespace olm
