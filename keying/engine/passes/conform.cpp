#include "conform.h"

#include <algorithm>
#include <cmath>

#include "to_int.h"

namespace kvx {

double BendFor(double point) { return (0.5 / point - point) / (1 - point); }

double PointOf(double bend) {
  if (bend == 1) return 0.5;
  return (std::sqrt(bend * bend + 2 * (1 - bend)) - bend) / (2 * (1 - bend));
}

ConformCurve::ConformCurve(int32_t blackControl, int32_t levelControl, int32_t gammaControl)
    : black(-blackControl / 100.0),
      span(1 / std::max(levelControl / 100.0, 0.01)),
      bend(BendFor(std::clamp(0.5 - 0.66 * gammaControl / 100.0, 0.0001, 0.9999))) {}

LogHsv LogHsvFromRgb(const std::array<int, 3>& rgb, const std::vector<double>& logs) {
  const auto [r, g, b] = rgb;
  const double fullLog = logs.back();
  const int least = std::min({r, g, b}), most = std::max({r, g, b});
  const double low = logs[least], high = logs[most], range = high - low;
  LogHsv color{0, range / fullLog, high / fullLog};
  if (least == most) return color;
  const double t = (logs[r + g + b - least - most] - low) / range;
  if (r >= g && g >= b) color.hue = t;
  if (g >= r && r >= b) color.hue = 2 - t;
  if (g >= b && b >= r) color.hue = 2 + t;
  if (b >= g && g >= r) color.hue = 4 - t;
  if (b >= r && r >= g) color.hue = 4 + t;
  if (r >= b && b >= g) color.hue = 6 - t;
  return color;
}

std::array<int, 3> RgbFromLogHsv(const LogHsv& color, double fullLog) {
  const double top = color.value * fullLog;
  const double range = color.saturation * fullLog;
  double hue = color.hue;
  if (!(hue >= 0 && hue <= 6)) hue -= 6 * std::floor(hue / 6);
  const int sector = std::clamp(ToInt(hue), 0, 5);
  const double part = hue - sector;
  const double t = sector % 2 ? 1 - part : part;
  // A hair more, as for the curves.
  const auto channel = [](double log) { return ToInt(std::exp(log) - 1 + 1e-6); };
  const int low = channel(top - range), mid = channel(top - range * (1 - t)), high = channel(top);
  switch (sector) {
    case 0:
      return {high, mid, low};
    case 1:
      return {mid, high, low};
    case 2:
      return {low, high, mid};
    case 3:
      return {low, mid, high};
    case 4:
      return {mid, low, high};
    default:
      return {high, low, mid};
  }
}

Conform::Conform(const ControlTable& controls, int maxValue)
    : full_(maxValue),
      changesHue_(controls.GetHueRaw() || controls.GetSaturationRaw() ||
                  controls.GetBrightnessRaw()),
      hue_(controls.GetHueRaw() / 100.0),
      saturation_(std::exp(controls.GetSaturationRaw() / 100.0)),
      brightness_(controls.GetBrightnessRaw() / 100.0 / std::log(maxValue + 1.0)) {
  const Triple black = controls.GetBlackRaw(), level = controls.GetLevelRaw();
  const Triple gamma = controls.GetGammaRaw();
  for (int c = 0; c < 3; ++c)
    curves_[c] = PixelCurve(ConformCurve(black[c], level[c], gamma[c]), maxValue);
  if (!changesHue_) return;
  logs_.resize(maxValue + 1);
  for (int i = 0; i <= maxValue; ++i) logs_[i] = std::log(i + 1.0);
}

std::array<int, 3> Conform::ChangeHue(const std::array<int, 3>& rgb) const {
  LogHsv color = LogHsvFromRgb(rgb, logs_);
  color.hue += hue_;
  color.saturation *= saturation_;
  color.value += brightness_;
  std::array<int, 3> changed = RgbFromLogHsv(color, logs_.back());
  for (int& channel : changed) channel = std::clamp(channel, 0, full_);
  return changed;
}

}  // namespace kvx
