/*
 * Looks outputs up in a grid of samples and interpolates between them. An input is encoded to a
 * place along its side of the grid, the samples around it are read and weighed, and the sum is
 * decoded to the output's range. Evaluate does this for one point by recursion over the inputs
 * that fall between samples. Runs and rows share Filter, which reads the grid as a line or a
 * plane, with two or four samples in each direction. Points of the grid are numbered with the
 * first input running fastest.
 */
#include "sampled_function.h"

#include <array>
#include <cmath>

namespace olm {
namespace {

// The weights of the kTaps samples around a place that lies `fraction` past the middle left one. They
// add up to 1; those of four are the cubic convolution kernel with a = -0.5.
template <int kTaps>
std::array<float, kTaps> WeightsAt(float fraction) {
  // Halfway between two samples the four weights are -0.0625, 0.5625, 0.5625 and -0.0625. At 0
  // they are 0, 1, 0 and 0, so the curve passes through the samples. The negative weights can
  // carry a sum beyond the largest sample.
  const float t = fraction;
  if constexpr (kTaps == 2)
    return {1 - t, t};
  else
    return {((-0.5f * t + 1) * t - 0.5f) * t, (1.5f * t - 2.5f) * t * t + 1,
            ((-1.5f * t + 2) * t + 0.5f) * t, (0.5f * t - 0.5f) * t * t};
}

template <size_t kTaps>
float Weighed(const std::array<float, kTaps>& samples, const std::array<float, kTaps>& weights) {
  float sum = samples[0] * weights[0];
  for (size_t i = 1; i < kTaps; ++i) sum += samples[i] * weights[i];
  return sum;
}

}  // namespace

// An input that falls between two samples.
struct SampledFunction::Cell {
  uint64_t step;  // from the one to the other
  float fraction;
};

// A place along one side of the grid.
struct SampledFunction::Position {
  Position() = default;
  // Rounds down, not towards 0: 2.75 becomes sample 2 and fraction 0.75, and -0.25 becomes -1 and
  // 0.75. The limit keeps the conversion to int32_t defined, and the fraction is clamped because
  // it would be huge for a place beyond the limit.
  explicit Position(float encoded) {
    constexpr float kFarthest = 0x1p30f;
    const float below = std::floor(Clamp(encoded, -kFarthest, kFarthest));
    sample = static_cast<int32_t>(below);
    fraction = Clamp(encoded - below, 0, 1);
  }

  int32_t sample;
  float fraction;  // towards the next one
};

SampledFunction::SampledFunction(const FunctionSignature& signature,
                                 const OLMSampledFunctionParams& params, Ref<ObjDataSource> source)
    : Function(FunctionType::Sampled, signature),
      order_(params.order),
      source_(std::move(source)),
      samples_(dynamic_cast<const SampleFunctionDataSource*>(source_.get())) {
  if (Range().empty() || !params.size || DimIn() > kMostInputs)
    throw OLMInternalException("a sampled function needs a range, its sizes and at most 8 inputs");
  size_.assign(params.size, params.size + DimIn());
  if (std::ranges::count(size_, 0u))
    throw OLMInternalException("a sampled function has no samples along an input");

  if (params.encode)
    encode_.assign(params.encode, params.encode + Domain().size());
  else
    for (const uint32_t size : size_)
      encode_.insert(encode_.end(), {0, static_cast<float>(size - 1)});
  const float* decode = params.decode ? params.decode : Range().data();
  decode_.assign(decode, decode + Range().size());
  // Samples of 8 bits go up to 255. The shift needs 64 bits for a width of 32, and the clamp keeps
  // the result at 1 or more, as Decoded divides by it.
  if (samples_)
    largestSample_ =
        static_cast<float>((uint64_t{1} << std::clamp(samples_->BitsPerSample(), 1u, 32u)) - 1);
}

// A domain from 0 to 1 with an encode pair of 0 and 3 puts 0.5 at 1.5, halfway between samples 1
// and 2.
float SampledFunction::Encoded(int input, float value) const {
  const float* domain = &Domain()[2 * input];
  const float* encode = &encode_[2 * input];
  return encode[0] + (value - domain[0]) * (encode[1] - encode[0]) / (domain[1] - domain[0]);
}

float SampledFunction::Decoded(int output, float sample) const {
  const float* decode = &decode_[2 * output];
  sample = Clamp(sample, 0, largestSample_);  // cubic interpolation overshoots
  return ClampOutput(output, decode[0] + sample * (decode[1] - decode[0]) / largestSample_);
}

// The outputs of a point lie side by side: with three outputs, output 1 of point 5 has the index
// 16.
float SampledFunction::Sample(uint64_t point, int output) const {
  if (!samples_) return 0;
  return static_cast<float>(samples_->ReadSample(point * static_cast<uint64_t>(DimOut()) +
                                                 static_cast<uint64_t>(output)));
}

float SampledFunction::ReadGridSample(int64_t x, int64_t y, int output) const {
  const auto within = [](int64_t place, uint32_t size) {
    return static_cast<uint64_t>(std::clamp<int64_t>(place, 0, size - 1));
  };
  // A function of one input has no size_[1], so its callers pass 0 for y.
  const uint64_t row = y ? within(y, size_[1]) : 0;
  return Sample(row * size_[0] + within(x, size_[0]), output);
}

// ---- Points ----

float SampledFunction::Interpolate(std::span<const Cell> cells, uint64_t point, int output) const {
  // Each cell doubles the readings, so n inputs that fall between samples take 2^n of them.
  if (cells.empty()) return Sample(point, output);
  const float low = Interpolate(cells.subspan(1), point, output);
  const float high = Interpolate(cells.subspan(1), point + cells[0].step, output);
  return low + cells[0].fraction * (high - low);
}

FunctionError SampledFunction::Evaluate(const float* in, float* out) const {
  Cell cells[kMostInputs];
  size_t between = 0;
  uint64_t point = 0, step = 1;
  for (int i = 0; i < DimIn(); step *= size_[i++]) {
    const Position at(Encoded(i, ClampInput(i, in[i])));
    const int64_t last = size_[i] - 1;
    point += step * static_cast<uint64_t>(std::clamp<int64_t>(at.sample, 0, last));
    // An input on a sample or at an edge adds no cell, so nothing past the last sample is read.
    // With sizes 4 and 3 and places 1.5 and 2, point is 1 + 4 * 2 = 9 with one cell of step 1, and
    // the result is the mean of points 9 and 10.
    if (at.sample >= 0 && at.sample < last && at.fraction > 0)
      cells[between++] = {step, at.fraction};
  }
  for (int j = 0; j < DimOut(); ++j) out[j] = Decoded(j, Interpolate({cells, between}, point, j));
  return FunctionError::None;
}

// ---- Runs ----

// Interpolates each pixel from the kTaps by kRows samples around it. Neighbouring pixels between
// the same samples share the reading.
template <int kTaps, int kRows, typename PointAt>
void SampledFunction::Filter(const FunctionRun& run, PointAt pointAt) const {
  constexpr int kStretch = FunctionRun::kStretch;
  for (int first = 0; first < run.count; first += kStretch) {
    const int count = std::min(run.count - first, kStretch);
    Position xs[kStretch], ys[kStretch];
    for (int i = 0; i < count; ++i) {
      const FloatPoint point = pointAt(first + i);
      xs[i] = Position(Encoded(0, point.x));
      ys[i] = Position(kRows > 1 ? Encoded(1, point.y) : 0);
    }
    for (int j = 0; j < DimOut(); ++j) {
      std::array<float, kTaps> cell[kRows];
      float values[kStretch];
      for (int i = 0; i < count; ++i) {
        const Position x = xs[i], y = ys[i];
        // The first pixel must read, as cell starts out unset for each output. The readings begin
        // (kTaps - 1) / 2 samples before the place: sample 5 reads 5 and 6 with two taps and 4 to
        // 7 with four.
        if (i == 0 || x.sample != xs[i - 1].sample || y.sample != ys[i - 1].sample)
          for (int row = 0; row < kRows; ++row)
            for (int tap = 0; tap < kTaps; ++tap)
              cell[row][tap] = ReadGridSample(x.sample + tap - (kTaps - 1) / 2,
                                              y.sample + row - (kRows - 1) / 2, j);
        const std::array<float, kTaps> alongX = WeightsAt<kTaps>(x.fraction);
        std::array<float, kRows> rows;
        for (int row = 0; row < kRows; ++row) rows[row] = Weighed(cell[row], alongX);
        if constexpr (kRows > 1) rows[0] = Weighed(rows, WeightsAt<kRows>(y.fraction));
        values[i] = rows[0];
      }
      for (int i = 0; i < count; ++i) values[i] = Decoded(j, values[i]);
      run.Part(first, count).PutAll(j, values);
    }
  }
}

void SampledFunction::EvaluateRun(const FunctionRun& run, float start, float step) const {
  const auto pointAt = [=](int i) { return FloatPoint{start + static_cast<float>(i) * step, 0}; };
  order_ == kLinear ? Filter<2, 1>(run, pointAt) : Filter<4, 1>(run, pointAt);
}

// Asks for four steps per sample passed, so that details as narrow as a sample aren't skipped.
// Going from place 0 to place 99 takes 396 steps, or kUsualSteps if that is more.
double SampledFunction::StepsBetween(float from, float to) const {
  constexpr double kPerSample = 4;
  return std::max(kUsualSteps,
                  kPerSample * std::abs(double{Encoded(0, to)} - double{Encoded(0, from)}));
}

void SampledFunction::EvaluateRow(const FunctionRun& run, const FunctionRow& row) const {
  const auto pointAt = [=](int i) { return row.At(i); };
  order_ == kLinear ? Filter<2, 2>(run, pointAt) : Filter<4, 4>(run, pointAt);
}

bool SampledFunction::Equal(const Function& other) const {
  if (this == &other) return true;
  if (!Function::Equal(other)) return false;
  const auto& sampled = static_cast<const SampledFunction&>(other);
  return order_ == sampled.order_ && size_ == sampled.size_ && encode_ == sampled.encode_ &&
         decode_ == sampled.decode_ && source_->Equal(*sampled.source_);
}

}  // namespace olm
