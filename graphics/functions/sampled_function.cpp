#include "sampled_function.h"

#include <array>
#include <cmath>

namespace olm {
namespace {

// The cubic convolution kernel with a = -0.5, at distances of i / 128.
constexpr std::array<float, 256> kKernel = [] {
  std::array<float, 256> kernel{};
  for (size_t i = 0; i < 255; ++i) {
    const double t = static_cast<double>(i) / 128;
    kernel[i] = static_cast<float>(t < 1 ? (1.5 * t - 2.5) * t * t + 1
                                         : ((-0.5 * t + 2.5) * t - 4) * t + 2);
  }
  return kernel;
}();

// Between the second and the third of four samples.
template <typename GetSample>
float Cubic(float fraction, GetSample sample) {
  const auto weight = [](float distance) {
    return kKernel[static_cast<size_t>(distance * 127.5f)];
  };
  return sample(-1) * weight(fraction + 1) + sample(0) * weight(fraction) +
         sample(1) * weight(1 - fraction) + sample(2) * weight(2 - fraction);
}

}  // namespace

// An input that falls between two samples.
struct SampledFunction::Cell {
  uint64_t step;  // from the one to the other
  float fraction;
};

// A place along one side of the grid.
struct SampledFunction::Position {
  explicit Position(float encoded) : sample(FloorToInt(encoded)) {
    const float rest = encoded - static_cast<float>(sample);
    fraction = rest > 0 ? std::min(rest, 1.0f) : 0;
  }

  int64_t sample;
  float fraction;  // towards the next one
};

SampledFunction::SampledFunction(const FunctionSignature& signature,
                                 const OLMSampledFunctionParams& params, Ref<ObjDataSource> source)
    : Function(FunctionType::Sampled, signature),
      order_(params.order),
      source_(std::move(source)),
      samples_(dynamic_cast<const SampleFunctionDataSource*>(source_.get())) {
  if (Range().empty() || !params.size || DimIn() > kMostInputs) throw OLMInternalException();
  size_.assign(params.size, params.size + DimIn());
  if (std::ranges::count(size_, 0u)) throw OLMInternalException();

  encode_ = CopyOr(params.encode, Domain().size(), {0});
  if (!params.encode)
    for (size_t i = 0; i < size_.size(); ++i) encode_[2 * i + 1] = static_cast<float>(size_[i] - 1);
  decode_ = CopyOr(params.decode ? params.decode : Range().data(), Range().size(), {});
  if (samples_)
    largestSample_ =
        static_cast<float>((uint64_t{1} << std::clamp(samples_->BitsPerSample(), 1u, 32u)) - 1);
}

float SampledFunction::Encoded(int input, float value) const {
  const float* domain = &Domain()[2 * input];
  const float* encode = &encode_[2 * input];
  return encode[0] + (value - domain[0]) * (encode[1] - encode[0]) / (domain[1] - domain[0]);
}

float SampledFunction::Decoded(int output, float sample) const {
  const float* decode = &decode_[2 * output];
  sample = std::clamp(sample, 0.0f, largestSample_);  // cubic interpolation overshoots
  return ClampOutput(output, decode[0] + sample * (decode[1] - decode[0]) / largestSample_);
}

float SampledFunction::Sample(uint64_t point, int output) const {
  if (!samples_) return 0;
  return static_cast<float>(samples_->ReadSample(point * static_cast<uint64_t>(DimOut()) +
                                                 static_cast<uint64_t>(output)));
}

float SampledFunction::ReadGridSample(int64_t x, int64_t y, int output) const {
  const auto within = [](int64_t place, uint32_t size) {
    return static_cast<uint64_t>(std::clamp<int64_t>(place, 0, size - 1));
  };
  const uint64_t row = y ? within(y, size_[1]) : 0;
  return Sample(row * size_[0] + within(x, size_[0]), output);
}

// ---- Points ----

float SampledFunction::Interpolate(std::span<const Cell> cells, uint64_t point, int output) const {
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
    if (at.sample >= 0 && at.sample < last && at.fraction > 0)
      cells[between++] = {step, at.fraction};
  }
  for (int j = 0; j < DimOut(); ++j) out[j] = Decoded(j, Interpolate({cells, between}, point, j));
  return FunctionError::None;
}

// ---- Runs ----

float SampledFunction::CubicAlongX(Position x, int64_t y, int output) const {
  return Cubic(x.fraction, [&](int k) { return ReadGridSample(x.sample + k, y, output); });
}

void SampledFunction::EvaluateRun(const FunctionRun& run, float start, float step) const {
  for (int i = 0; i < run.count; ++i) {
    const Position x(Encoded(0, start + static_cast<float>(i) * step));
    for (int j = 0; j < DimOut(); ++j) {
      const float sample = order_ != kLinear
                               ? CubicAlongX(x, 0, j)
                               : x.fraction * ReadGridSample(x.sample + 1, 0, j) +
                                     (1 - x.fraction) * ReadGridSample(x.sample, 0, j);
      run.Put(i, j, Decoded(j, sample));
    }
  }
}

void SampledFunction::EvaluateRow(const FunctionRun& run, const FunctionRow& row) const {
  const int outputs = DimOut();
  if (order_ != kLinear) {
    for (int i = 0; i < run.count; ++i) {
      const FloatPoint point = row.At(i);
      const Position x(Encoded(0, point.x)), y(Encoded(1, point.y));
      for (int j = 0; j < outputs; ++j) {
        const auto alongX = [&](int k) { return CubicAlongX(x, y.sample + k, j); };
        run.Put(i, j, Decoded(j, Cubic(y.fraction, alongX)));
      }
    }
    return;
  }

  // The corners of a cell are read once for all the pixels in it.
  Vector<std::array<float, 4>> corners(static_cast<size_t>(outputs));
  std::optional<std::pair<int64_t, int64_t>> cell;
  for (int i = 0; i < run.count; ++i) {
    const FloatPoint point = row.At(i);
    const Position x(Encoded(0, point.x)), y(Encoded(1, point.y));
    if (cell != std::pair(x.sample, y.sample)) {
      cell.emplace(x.sample, y.sample);
      for (int j = 0; j < outputs; ++j)
        for (int k = 0; k < 4; ++k)
          corners[j][k] = ReadGridSample(x.sample + k % 2, y.sample + k / 2, j);
    }
    for (int j = 0; j < outputs; ++j) {
      const std::array<float, 4>& s = corners[j];
      const float upper = (1 - x.fraction) * s[0] + x.fraction * s[1];
      const float lower = (1 - x.fraction) * s[2] + x.fraction * s[3];
      run.Put(i, j, Decoded(j, upper * (1 - y.fraction) + lower * y.fraction));
    }
  }
}

bool SampledFunction::Equal(const Function& other) const {
  if (this == &other) return true;
  if (!Function::Equal(other)) return false;
  const auto& sampled = static_cast<const SampledFunction&>(other);
  return order_ == sampled.order_ && size_ == sampled.size_ && encode_ == sampled.encode_ &&
         decode_ == sampled.decode_ && source_->Equal(*sampled.source_);
}

}  // namespace olm
