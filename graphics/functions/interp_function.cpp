#include "interp_function.h"

#include <cmath>

namespace olm {

InterpFunction::InterpFunction(const FunctionSignature& signature,
                               const OLMInterpFunctionParams& params)
    : Function(FunctionType::Exponential, signature),
      c0_(CopyOr(params.c0, signature.outputs, {0})),
      c1_(CopyOr(params.c1, signature.outputs, {1})),
      exponent_(params.exponent) {}

float InterpFunction::Power(double x) const {
  return static_cast<float>(exponent_ == 1 ? x : std::pow(x, double{exponent_}));
}

FunctionError InterpFunction::Evaluate(const float* in, float* out) const {
  const float power = Power(ClampInput(0, in[0]));
  for (int j = 0; j < DimOut(); ++j) out[j] = Output(j, power);
  return FunctionError::None;
}

void InterpFunction::EvaluateRun(const FunctionRun& run, float start, float step) const {
  const bool whole = exponent_ == std::floor(exponent_);
  for (int i = 0; i < run.count; ++i) {
    const double t = start + double{step} * i;
    if ((exponent_ < 0 && t == 0) || (!whole && t < 0)) return;
    const float power = Power(t);
    for (int j = 0; j < DimOut(); ++j) run.Put(i, j, Output(j, power));
  }
}

bool InterpFunction::Equal(const Function& other) const {
  if (this == &other) return true;
  if (!Function::Equal(other)) return false;
  const auto& interp = static_cast<const InterpFunction&>(other);
  return c0_ == interp.c0_ && c1_ == interp.c1_ && exponent_ == interp.exponent_;
}

}  // namespace olm
