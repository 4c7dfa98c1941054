// Exponential interpolation between two colours: c0 + x^exponent (c1 - c0).
#pragma once

#include "function.h"
#include "olm_function.h"

namespace olm {

class InterpFunction : public Function {
 public:
  InterpFunction(const FunctionSignature& signature, const OLMInterpFunctionParams& params);

  std::span<const float> C0() const { return c0_; }
  std::span<const float> C1() const { return c1_; }
  float Exponent() const { return exponent_; }

  FunctionError Evaluate(const float* in, float* out) const override;
  // Stops where the power is undefined; the rest of the run stays as it is.
  void EvaluateRun(const FunctionRun& run, float start, float step) const override;
  bool Equal(const Function& other) const override;

 private:
  bool PutOutputs(const FunctionRun& run, double start, double step) const;
  void PutWords(const FunctionRun& run, double start, double step) const;
  float Power(double x) const;
  int Powers(double start, double step, std::span<float> powers) const;  // how many are defined

  FewNumbers<4> c0_, c1_;
  float exponent_;
};

}  // namespace olm
