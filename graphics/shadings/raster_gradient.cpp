#include "raster_gradient.h"

#include <cmath>
#include <limits>

namespace olm {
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

RampRange RasterGradientPaintServer::RangeFor(ExtendMode mode) const {
  constexpr float kEndless = std::numeric_limits<float>::infinity();
  const float last = static_cast<float>(LastIndex());
  const bool endsBefore = mode == ExtendMode::None || mode == ExtendMode::After;
  const bool endsAfter = mode == ExtendMode::None || mode == ExtendMode::Before;
  return {.last = last,
          .least = endsBefore ? 0 : -kEndless,
          .most = endsAfter ? std::nextafter(last + 1, 0.0f) : kEndless,
          .period = mode == ExtendMode::Repeat    ? last
                    : mode == ExtendMode::Reflect ? 2 * last
                                                  : 0};
}

}  // namespace olm
