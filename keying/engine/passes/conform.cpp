/*
 * Turns the conform controls into what is applied to each pixel: a curve for each channel and,
 * only if hue, saturation or brightness is set, a table of logarithms.
 */
#include "conform.h"

#include <algorithm>
#include <cmath>

namespace kvx {

// Solves p * (bend + p * (1 - bend)) = 0.5 for the bend: 0.5 gives 1, a straight line. Points 0
// and 1 would divide by zero, so ConformCurve clamps short of them.
double BendFor(double point) { return (0.5 / point - point) / (1 - point); }

double PointOf(double bend) {
  // Without a square term the root below would be 0 / 0.
  if (bend == 1) return 0.5;
  return (std::sqrt(bend * bend + 2 * (1 - bend)) - bend) / (2 * (1 - bend));
}

ConformCurve::ConformCurve(int32_t blackControl, int32_t levelControl, int32_t gammaControl)
    : black(blackControl / -100.0),
      span(1 / std::max(levelControl / 100.0, 0.01)),
      bend(BendFor(std::clamp(0.5 - 0.66 * gammaControl / 100.0, 0.0001, 0.9999))) {}

Conform::Conform(const ControlTable& controls, int maxValue)
    : placesOfLevel_(maxValue == 255 ? 16 : 1),
      full_(maxValue),
      changesHue_(controls.GetHueRaw() || controls.GetSaturationRaw() ||
                  controls.GetBrightnessRaw()),
      hue_(controls.GetHueRaw() / 100.0),
      saturation_(std::exp(std::min(controls.GetSaturationRaw() / 100.0, 100.0))),
      brightness_(controls.GetBrightnessRaw() / 100.0) {
  const Triple black = controls.GetBlackRaw(), level = controls.GetLevelRaw();
  const Triple gamma = controls.GetGammaRaw();
  for (int c = 0; c < 3; ++c)
    curves_[c] = PixelCurve(ConformCurve(black[c], level[c], gamma[c]), maxValue);
  if (!changesHue_) return;
  const int last = maxValue * placesOfLevel_;
  // White is an index too: 8 bits need 255 * 16 + 1 = 4081 entries.
  logs_.resize(last + 1);
  for (int i = 0; i <= last; ++i) logs_[i] = std::log(i * 255.0 / last + 1);
}

}  // namespace kvx
