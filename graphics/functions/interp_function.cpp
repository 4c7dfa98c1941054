#include "interp_function.h"

#include <cmath>

#include "wide_vectors.h"

namespace olm {
namespace {

void Count(double start, double step, float* values, int count) {
  for (int i = 0; i < count; ++i) values[i] = static_cast<float>(start + step * i);
}

void Interpolate(const float* powers, int count, float c0, float c1, float least, float most,
                 float* values) {
  for (int i = 0; i < count; ++i)
    values[i] = std::min(std::max(least, c0 + powers[i] * (c1 - c0)), most);
}

}  // namespace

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
  for (int j = 0; j < DimOut(); ++j) out[j] = ClampOutput(j, c0_[j] + power * (c1_[j] - c0_[j]));
  return FunctionError::None;
}

int InterpFunction::Powers(double start, double step, std::span<float> powers) const {
  const int count = static_cast<int>(powers.size());
  if (exponent_ == 1) {
    InWideVectors<Count>(start, step, powers.data(), count);
    return count;
  }
  const bool whole = exponent_ == std::floor(exponent_);
  for (int i = 0; i < count; ++i) {
    const double t = start + step * i;
    if ((exponent_ < 0 && t == 0) || (!whole && t < 0)) return i;
    powers[i] = Power(t);
  }
  return count;
}

// Gradients are made of these runs, so they go in stretches that the compiler can vectorise.
void InterpFunction::EvaluateRun(const FunctionRun& run, float start, float step) const {
  constexpr int kStretch = FunctionRun::kStretch;
  float powers[kStretch], values[kStretch];
  for (int first = 0; first < run.count; first += kStretch) {
    const int wanted = std::min(run.count - first, kStretch);
    const int count =
        Powers(start + double{step} * first, step, {powers, static_cast<size_t>(wanted)});
    for (int j = 0; j < DimOut(); ++j) {
      InWideVectors<Interpolate>(powers, count, c0_[j], c1_[j], ClampOutput(j, -HUGE_VALF),
                                 ClampOutput(j, HUGE_VALF), values);
      run.Part(first, count).PutAll(j, values);
    }
    if (count < wanted) return;
  }
}

bool InterpFunction::Equal(const Function& other) const {
  if (this == &other) return true;
  if (!Function::Equal(other)) return false;
  const auto& interp = static_cast<const InterpFunction&>(other);
  return c0_ == interp.c0_ && c1_ == interp.c1_ && exponent_ == interp.exponent_;
}

}  // namespace olm
