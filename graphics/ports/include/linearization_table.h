// A port's blending gamma: a function by which samples are mixed in linear light.
#pragma once

#include <cstdint>

#include "function.h"
#include "row_painter.h"

namespace olm {

class LinearizationTable {
 public:
  // Null removes the function. One that doesn't rise from 0 to 1 all the way leaves the table
  // invalid.
  void SetFunction(Ref<Function> function);

  bool IsValid() const { return valid_; }
  const Ref<Function>& GetFunction() const { return function_; }

  const GammaTable& Samples() const { return samples_; }  // of a valid table

 private:
  bool Build(const Function& function);

  Ref<Function> function_;
  bool valid_ = false;
  GammaTable samples_;
};

}  // namespace olm
