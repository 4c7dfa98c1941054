// Halftones: screening parameters that are kept for clients, and never interpreted.
#pragma once

#include <cstdint>
#include <span>

#include "function.h"
#include "zev_holders.h"

namespace olm {

class Halftone;
class HalftoneList;

// The numbers of the PostScript halftone dictionaries.
enum class HalftoneType : int32_t {
  Screen = 1,
  PerColorant = 5,
  Thresholds = 6,
  AngledThresholds = 10,
  WideThresholds = 16,
};

// Members that a type doesn't use stay empty.
struct HalftoneParameters {
  HalftoneType type;
  zev::ZEVStringAtomRef name = {};
  Ref<Function> transfer = {};

  float frequency = 0, angle = 0;
  Ref<Function> spot = {};
  bool accurate = false;

  Ref<Halftone> defaultHalftone = {};
  Ref<HalftoneList> colorants = {};

  zev::CZEVPositionableStream thresholds = {};
  uint32_t width = 0, height = 0, width2 = 0, height2 = 0;
};

// Halftones with the names of their colorants, in the order in which they came.
class HalftoneList : public OLMObject {
 public:
  struct HalftoneElement {
    Ref<Halftone> halftone;
    zev::ZEVStringAtomRef colorant;
  };

  HalftoneList() : OLMObject(ObjectClass::HalftoneList) {}

  void Add(HalftoneElement element) { elements_.push_back(std::move(element)); }
  std::span<const HalftoneElement> Objects() const { return elements_; }

 private:
  Vector<HalftoneElement> elements_;
};

class Halftone : public OLMObject {
 public:
  explicit Halftone(HalftoneParameters parameters)
      : OLMObject(ObjectClass::Halftone), parameters_(std::move(parameters)) {}

  const HalftoneParameters& Parameters() const { return parameters_; }

 private:
  HalftoneParameters parameters_;
};

}  // namespace olm
