/*
 * Computes c0 + x^n * (c1 - c0) for one input x, for a single point or a run of pixels. Evaluate
 * does one point, with input and outputs clamped. EvaluateRun cuts a run into stretches and sends
 * them down one of two paths. PutWords packs three or four outputs into four-byte pixels when the
 * exponent is 1; otherwise PutOutputs computes the powers of a stretch first, then writes one
 * output after the other. The free functions are the inner loops, which run through InWideVectors.
 */
#include "interp_function.h"

#include <cmath>
#include <cstring>

#include "wide_vectors.h"

namespace olm {
namespace {

// Multiplies afresh for each value instead of adding up steps, so rounding errors don't pile up
// along a run.
void Count(double start, double step, float* values, int count) {
  for (int i = 0; i < count; ++i) values[i] = static_cast<float>(start + step * i);
}

// The order of the arguments matters for NaN: std::max(least, NaN) returns its first argument, so
// such a value ends up as least.
void Interpolate(const float* powers, int count, float c0, float c1, float least, float most,
                 float* values) {
  for (int i = 0; i < count; ++i)
    values[i] = std::min(std::max(least, c0 + powers[i] * (c1 - c0)), most);
}

// The constants of one output, from the power of its input to a byte.
struct Channel {
  float c0, c1, least, most, mapLeast, mapScale;

  uint32_t LevelAt(float power) const {
    const float value = std::min(std::max(least, c0 + power * (c1 - c0)), most);
    return FunctionRun::ToLevel((value - mapLeast) * mapScale);
  }
};

// Writes all outputs of four-byte pixels at once, for the exponent 1. Other bytes of the words keep
// their values.
template <int kOutputs>
void InterpolateWords(double start, double step, int count, const Channel* given, uint8_t* pixels) {
  // For three outputs this is 0xFF000000, which keeps the fourth byte. The remainder keeps the
  // shift valid for four outputs, where it isn't used but is still compiled.
  constexpr uint32_t kOthers = kOutputs < 4 ? ~0u << 8 * kOutputs % 32 : 0;
  Channel channels[kOutputs];
  std::copy_n(given, kOutputs, channels);
  const auto put = [&](int i) {
    const float power = static_cast<float>(start + step * i);
    uint32_t word;
    std::memcpy(&word, pixels + 4 * i, sizeof word);
    word &= kOthers;
    for (int j = 0; j < kOutputs; ++j) word |= channels[j].LevelAt(power) << 8 * j;
    std::memcpy(pixels + 4 * i, &word, sizeof word);
  };
  // Whole vectors, of which the last may overlap the one before.
  constexpr int kTogether = 16;
  // With 40 pixels, i is 0, 16 and then 24 rather than 32. Writing pixels 24 to 31 twice does no
  // harm, as put depends on nothing but i and the bytes it keeps.
  for (int i = 0; count >= kTogether; i = std::min(i + kTogether, count - kTogether)) {
    for (int k = 0; k < kTogether; ++k) put(i + k);
    if (i == count - kTogether) return;
  }
  for (int i = 0; i < count; ++i) put(i);
}

}  // namespace

InterpFunction::InterpFunction(const FunctionSignature& signature,
                               const OLMInterpFunctionParams& params)
    : Function(FunctionType::Exponential, signature),
      c0_(params.c0, signature.outputs, {0}),
      c1_(params.c1, signature.outputs, {1}),
      exponent_(params.exponent) {}

float InterpFunction::Power(double x) const {
  return static_cast<float>(exponent_ == 1 ? x : std::pow(x, double{exponent_}));
}

FunctionError InterpFunction::Evaluate(const float* in, float* out) const {
  const float power = Power(ClampInput(0, in[0]));
  for (int j = 0; j < DimOut(); ++j) out[j] = ClampOutput(j, c0_[j] + power * (c1_[j] - c0_[j]));
  return FunctionError::None;
}

// Fills powers up to the first input whose power is undefined and returns how many it filled. With
// exponent -1, start -1 and step 0.25 in a domain from -1 to 1 that is 4, since the fifth input is
// 0.
int InterpFunction::Powers(double start, double step, std::span<float> powers) const {
  const int count = static_cast<int>(powers.size());
  if (exponent_ == 1) {
    InWideVectors<Count>(start, step, powers.data(), count);
    return count;
  }
  const bool whole = exponent_ == std::floor(exponent_);
  for (int i = 0; i < count; ++i) {
    const double t = std::clamp<double>(start + step * i, Domain()[0], Domain()[1]);
    if ((exponent_ < 0 && t == 0) || (!whole && t < 0)) return i;
    powers[i] = Power(t);
  }
  return count;
}

// Gradients are made of these runs, so they go in stretches that the compiler can vectorise.
void InterpFunction::EvaluateRun(const FunctionRun& run, float start, float step) const {
  constexpr int kStretch = FunctionRun::kStretch;
  const bool fillsWords = exponent_ == 1 && run.stride == 4 && DimOut() >= 3;
  for (int first = 0; first < run.count; first += kStretch) {
    const FunctionRun part = run.Part(first, std::min(run.count - first, kStretch));
    const double from = start + double{step} * first;
    if (fillsWords)
      PutWords(part, from, step);
    else if (!PutOutputs(part, from, step))
      return;
  }
}

// Writes one output after the other. False if the power is undefined somewhere.
bool InterpFunction::PutOutputs(const FunctionRun& run, double start, double step) const {
  float powers[FunctionRun::kStretch], values[FunctionRun::kStretch];
  const int count = Powers(start, step, {powers, static_cast<size_t>(run.count)});
  for (int j = 0; j < DimOut(); ++j) {
    InWideVectors<Interpolate>(powers, count, c0_[j], c1_[j], ClampOutput(j, -HUGE_VALF),
                               ClampOutput(j, HUGE_VALF), values);
    run.Part(0, count).PutAll(j, values);
  }
  return count == run.count;
}

void InterpFunction::PutWords(const FunctionRun& run, double start, double step) const {
  Channel channels[4] = {};
  // Without a map, 0 and 1 leave the value as it is. A map of -1 and 0.5 turns 0 into (0 + 1) *
  // 0.5 = 0.5.
  for (int j = 0; j < DimOut(); ++j)
    channels[j] = {c0_[j],
                   c1_[j],
                   ClampOutput(j, -HUGE_VALF),
                   ClampOutput(j, HUGE_VALF),
                   run.outputMap ? run.outputMap[2 * j] : 0,
                   run.outputMap ? run.outputMap[2 * j + 1] : 1};
  if (DimOut() == 4)
    return InWideVectors<InterpolateWords<4>>(start, step, run.count, channels, run.bytes);
  // The word of the last pixel may reach beyond the run.
  const int last = run.count - 1;
  InWideVectors<InterpolateWords<3>>(start, step, last, channels, run.bytes);
  // Goes byte by byte. In a run of one pixel, last is 0 and this is all the work; the run may not
  // be empty.
  const float power = static_cast<float>(start + step * last);
  for (int j = 0; j < 3; ++j)
    run.bytes[4 * last + j] = static_cast<uint8_t>(channels[j].LevelAt(power));
}

bool InterpFunction::Equal(const Function& other) const {
  if (this == &other) return true;
  if (!Function::Equal(other)) return false;
  const auto& interp = static_cast<const InterpFunction&>(other);
  return c0_ == interp.c0_ && c1_ == interp.c1_ && exponent_ == interp.exponent_;
}

}  // namespace olm
