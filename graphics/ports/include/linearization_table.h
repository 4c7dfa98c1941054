// A port's blending gamma: a function by which samples are mixed in linear light.
#pragma once

#include <cstdint>

#include "function.h"

namespace olm {

class LinearizationTable {
 public:
  // Null removes the function. One that doesn't rise from 0 to 1 all the way leaves the table
  // invalid.
  void SetFunction(Ref<Function> function);

  bool IsValid() const { return valid_; }
  const Ref<Function>& GetFunction() const { return function_; }

  // Both need a valid table.
  uint16_t Linearize(uint8_t code) const { return forward_[code]; }
  uint8_t InverseLinearize(uint16_t value) const;  // the largest code whose threshold is reached

 private:
  bool Build(const Function& function);

  Ref<Function> function_;
  bool valid_ = false;
  uint16_t forward_[256];    // of i/255
  uint16_t threshold_[256];  // of (i - 0.5)/255: where code i begins
  uint8_t start_[256];       // the code at value s * 256, where the search for others begins
};

}  // namespace olm
