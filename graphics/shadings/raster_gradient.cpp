#include "raster_gradient.h"

#include <cmath>
#include <limits>

#include "wide_vectors.h"

namespace olm {
namespace {

// Into 0..last, with a period of `last`, or there and back again.
OLM_WIDE_VECTORS void Fold(double* positions, int count, double last, bool reflect) {
  const double period = reflect ? 2 * last : last, perPeriod = 1 / period;
  for (int i = 0; i < count; ++i) {
    const double rest = positions[i] - std::floor(positions[i] * perPeriod) * period;
    positions[i] = rest > last ? period - rest : rest;
  }
}

// The nearest entries. What isn't within `least` and `most` gets the index after the last.
OLM_WIDE_VECTORS void ToIndexes(const double* positions, int count, float last, float least,
                                float most, int32_t* indexes) {
  for (int i = 0; i < count; ++i) {
    const float position = static_cast<float>(positions[i] + 0.5);
    const float atLeast = position > 0 ? position : 0;
    const float held = atLeast < last ? atLeast : last;
    indexes[i] = static_cast<int32_t>((position >= least) & (position <= most) ? held : last + 1);
  }
}

}  // namespace

bool RasterGradientPaintServer::AllowsOverPrint() const {
  return !paint_.GetColorSpace() || paint_.GetColorSpace()->GetOPM();
}

void RasterGradientPaintServer::SetUpColors(const PaintContext& context, ChannelMask& channels) {
  if (!paint_.Functions().empty()) return BuildColorRamp(t0_, t1_, context, channels);

  // The stops are converted and mixed in the output space.
  const Ref<ColorSpace>& space = GetColorSpace();
  const bool linear = paint_.Placement().transfer && space->GetRange().empty();
  const GammaTable* gamma = linear ? context.gamma : nullptr;
  const Ref<FunctionList> functions =
      paint_.Gradient()->BuildFunctions({space, context.port, &channels, gamma});
  ColorRamp ramp(functions->Objects(), *space, t0_, t1_);
  if (gamma) ramp.FromLinearLight(*gamma);
  SetRamp(std::move(ramp));
  if (linear) ForgetColors();  // the port's gamma may change without notice
}

std::span<double> RasterGradientPaintServer::Positions(int count) {
  const size_t size = static_cast<size_t>(count);
  if (positions_.size() < size) {
    indexes_.resize(size);
    positions_.resize(size);
  }
  return std::span(positions_).first(size);
}

void RasterGradientPaintServer::PaintPositions(ExtendMode mode, bool mayBeOutside, ShadedRow& row) {
  constexpr float kEndless = std::numeric_limits<float>::infinity();
  const float last = static_cast<float>(LastIndex());
  if (mode == ExtendMode::Repeat || mode == ExtendMode::Reflect)
    Fold(positions_.data(), row.count, last, mode == ExtendMode::Reflect);
  const bool endsBefore = mode == ExtendMode::None || mode == ExtendMode::After;
  const bool endsAfter = mode == ExtendMode::None || mode == ExtendMode::Before;
  ToIndexes(positions_.data(), row.count, last, endsBefore ? 0 : -kEndless,
            endsAfter ? std::nextafter(last + 1, 0.0f) : kEndless, indexes_.data());
  PaintFromRamp(std::span(indexes_).first(static_cast<size_t>(row.count)),
                mayBeOutside || endsBefore || endsAfter, row);
}

}  // namespace olm
