// Functions of clients: tints, transfers, linearization.
#pragma once

#include <span>

#include "olm_object.h"

namespace olm {

class Function : public OLMObject {
 public:
  Function() : OLMObject(ObjectClass::Function) {}

  virtual int DimIn() const = 0;
  virtual int DimOut() const = 0;
  virtual std::span<const float> Domain() const = 0;  // a (least, most) pair for each input
  virtual std::span<const float> Range() const = 0;   // the same for outputs; empty: none given
  virtual void Evaluate(const float* in, float* out) const = 0;
  virtual bool Equal(const Function& other) const { return this == &other; }
};

// Null equals null.
inline bool FunctionEqual(const Function* a, const Function* b) {
  return a == b || (a && b && a->Equal(*b));
}

}  // namespace olm
