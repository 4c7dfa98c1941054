// Colour profiles. Without a colour engine they say what a space is, and conversions use the fixed
// formulas of the device families.
#pragma once

#include <span>

#include "olm_object.h"
#include "pixel_format.h"

namespace olm {

class ColorProfile : public OLMObject {
 public:
  ColorProfile() : OLMObject(ObjectClass::ColorProfile) {}

  virtual ColorFamily GetColorSpaceFamily() const = 0;
  virtual int GetNumComponents() const = 0;
  virtual std::span<const float> GetCalData() const { return {}; }
  virtual bool Equal(const ColorProfile& other) const { return this == &other; }
};

}  // namespace olm
