// A port's blending gamma: a function by which samples are mixed in linear light.
#pragma once

#include <cstdint>

#include "function.h"
#include "row_painter.h"

namespace olm {

class LinearizationTable {
 public:
  // Null removes the function. A function that doesn't rise from 0 to 1 all the way leaves the
  // table invalid.
  void SetFunction(Ref<Function> function);

  bool IsValid() const { return valid_; }
  const Ref<Function>& GetFunction() const { return function_; }

  // The table for colours of a family. Null when the table is invalid, and for Lab, whose numbers are no amounts of
  // light. Ink takes as much light away as its complement has.
  const GammaTable* SamplesFor(ColorFamily family) const {
    if (!valid_ || family == ColorFamily::Lab) return nullptr;
    return IsAdditive(family) ? &light_ : &ink_;
  }

 private:
  bool Build(const Function& function);

  Ref<Function> function_;
  bool valid_ = false;
  GammaTable light_, ink_;
};

}  // namespace olm
