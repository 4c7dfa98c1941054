// A function given by samples on a grid. Points are always interpolated multilinearly; runs of an
// order other than 1 are cubic.
#pragma once

#include "data_source.h"
#include "function.h"
#include "olm_function.h"

namespace olm {

class SampledFunction : public Function {
 public:
  static constexpr int32_t kLinear = 1;
  static constexpr int kMostInputs = 8;

  // OLMInternalException without a range or sizes, for a size of 0 and for too many inputs. A
  // source that holds no samples reads as zeros.
  SampledFunction(const FunctionSignature& signature, const OLMSampledFunctionParams& params,
                  Ref<ObjDataSource> source);

  int32_t Order() const { return order_; }
  std::span<const float> Encode() const { return encode_; }
  std::span<const float> Decode() const { return decode_; }
  std::span<const uint32_t> Size() const { return size_; }
  const Ref<ObjDataSource>& Source() const { return source_; }

  FunctionError Evaluate(const float* in, float* out) const override;
  void EvaluateRun(const FunctionRun& run, float start, float step) const override;
  double StepsBetween(float from, float to) const override;
  void EvaluateRow(const FunctionRun& run, const FunctionRow& row) const override;
  bool Equal(const Function& other) const override;

 private:
  struct Cell;
  struct Position;

  float Encoded(int input, float value) const;
  float Decoded(int output, float sample) const;
  float Sample(uint64_t point, int output) const;
  float ReadGridSample(int64_t x, int64_t y, int output) const;  // repeats the grid's edges
  float Interpolate(std::span<const Cell> cells, uint64_t point, int output) const;
  template <int kTaps, int kRows, typename PointAt>
  void Filter(const FunctionRun& run, PointAt pointAt) const;

  int32_t order_;
  Vector<float> encode_, decode_;
  Vector<uint32_t> size_;
  Ref<ObjDataSource> source_;
  const SampleFunctionDataSource* samples_;  // of source_; null when it is a mesh
  float largestSample_ = 1;
};

}  // namespace olm
