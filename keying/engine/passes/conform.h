// Colour conform, which matches a subject's colours to its new surroundings: a curve for each of
// red, green and blue, then a turn of the hue and changes of saturation and brightness. These take
// three exponentials for each pixel, several times as long as the curves.
#pragma once

#include <array>
#include <bit>
#include <cmath>
#include <numbers>
#include <vector>

#include "backing_model.h"
#include "color_run.h"
#include "controls.h"

namespace kvx {

// Lifts a channel by its black, stretches it by its level and bends it by its gamma.
struct ConformCurve {
  ConformCurve(int32_t blackControl, int32_t levelControl, int32_t gammaControl);

  double black;  // the colour that becomes 0
  double span;   // from there to the colour that becomes 1
  double bend;   // 0: square, 1: straight
};

// The gamma factor of a curve that goes through one half at `point`, and back.
double BendFor(double point);
double PointOf(double bend);

// Colours by the logarithms of their channels. Hue goes round in 6, saturation is the distance from
// the largest to the smallest channel, value the largest; both are logarithms of levels + 1. Levels
// are those of 8 bits, whatever the pixels have: a logarithm depends on what counts as one.
struct LogHsv {
  double hue, saturation, value;
};

struct Rgb {
  double r, g, b;  // whole numbers
};

// The logarithms are those of the smallest, the middle and the largest channel.
inline LogHsv LogHsvFromRgb(const Rgb& color, double low, double middle, double high) {
  const auto [r, g, b] = color;
  const double t = (middle - low) / Max(high - low, 1e-9);
  const double redMost = b > g ? 6 - t : t, greenMost = b > r ? 2 + t : 2 - t;
  const double blueMost = r > g ? 4 + t : 4 - t;
  const double notRed = g >= b ? greenMost : blueMost;
  return {r >= Max(g, b) ? redMost : notRed, high - low, high};
}

// e^x for -700 <= x <= 700, to 12 digits.
inline double Exp(double x) {
  const double twos = std::floor(x * std::numbers::log2e + 0.5);
  const double r = x - twos * std::numbers::ln2;  // at most ln 2 / 2 either way
  // The series, written out: a loop within would keep loops around from vector code.
  double sum = 1 + r * (1 / 10.0);
  sum = 1 + r * (1 / 9.0) * sum;
  sum = 1 + r * (1 / 8.0) * sum;
  sum = 1 + r * (1 / 7.0) * sum;
  sum = 1 + r * (1 / 6.0) * sum;
  sum = 1 + r * (1 / 5.0) * sum;
  sum = 1 + r * (1 / 4.0) * sum;
  sum = 1 + r * (1 / 3.0) * sum;
  sum = 1 + r * (1 / 2.0) * sum;
  sum = 1 + r * sum;
  return sum * std::bit_cast<double>((int64_t{int32_t(twos)} + 1023) << 52);
}

// `step`: the component units of a level of 8 bits.
inline Rgb RgbFromLogHsv(const LogHsv& color, double full, double step) {
  // Along the circle, a channel is the largest for a third of the way, falls for a sixth, is the
  // smallest for a third and rises again.
  const auto channel = [&](double start) {
    const double turn = color.hue + start, k = turn - 6 * std::floor(turn / 6);
    const double log = color.value - color.saturation * Limit(Min(k, 4 - k), 0.0, 1.0);
    // An epsilon guards the truncation, as for the curves.
    return std::trunc(Limit((Exp(Limit(log, -700.0, 700.0)) - 1) * step + 1e-6, 0.0, full));
  };
  return {channel(5), channel(3), channel(1)};
}

// The curve of a channel for pixels that are in part backing and lack that part of their colour: it
// is applied around what is missing. Laid out for vector code.
struct PixelCurve {
  PixelCurve() = default;
  PixelCurve(const ConformCurve& curve, int maxValue)
      : full(maxValue),
        slope(1 / (maxValue * curve.span)),
        start(-curve.black / curve.span),
        bend(curve.bend),
        half(Bend(full / 2)) {}

  // `clearness` is 1 for clean backing. Colours and results are components, these with a hair more,
  // so that a whole number stays what it is when it is cut.
  double At(double color, double clearness) const {
    const double whole = color + clearness * full / 2, bent = Min(whole, full);
    // A colour exceeds white only where the matte doesn't fit it. The excess stays as it is.
    return (Bend(bent) - clearness * half) * full + (whole - bent) + 1e-6;
  }

 private:
  // From black, at 0, to white, at 1. Outside, the parabola would turn back: white would fall, and
  // black rise.
  double Bend(double color) const {
    const double u = Limit(color * slope + start, 0.0, 1.0);
    return Limit(u * (bend + u * (1 - bend)), 0.0, 1.0);
  }

  double full, slope, start, bend, half;
};

class Conform {
 public:
  Conform(const ControlTable& controls, int maxValue);

  const PixelCurve& Curve(int channel) const { return curves_[channel]; }  // 0 red to 2 blue

  bool ChangesHue() const { return changesHue_; }
  // Changes hue, saturation and brightness of a run of pixels. Their values may have fractions,
  // which make another hue near black.
  void ChangeHue(double* __restrict red, double* __restrict green, double* __restrict blue) const {
    int32_t least[kRun], middle[kRun], most[kRun];
    const double places = placesOfLevel_;
    for (int i = 0; i < kRun; ++i) {
      const int32_t r = int32_t(red[i] * places), g = int32_t(green[i] * places);
      const int32_t b = int32_t(blue[i] * places);
      least[i] = Min(Min(r, g), b);
      most[i] = Max(Max(r, g), b);
      middle[i] = r + g + b - least[i] - most[i];
    }
    double low[kRun], between[kRun], high[kRun];
    const double* const logs = logs_.data();
    for (int i = 0; i < kRun; ++i) {
      low[i] = logs[least[i]];
      between[i] = logs[middle[i]];
      high[i] = logs[most[i]];
    }
    const double hue = hue_, saturation = saturation_, brightness = brightness_, full = full_;
    const double step = full / 255;
    for (int i = 0; i < kRun; ++i) {
      LogHsv color = LogHsvFromRgb({red[i], green[i], blue[i]}, low[i], between[i], high[i]);
      color.hue += hue;
      color.saturation *= saturation;
      color.value += brightness;
      const Rgb changed = RgbFromLogHsv(color, full, step);
      red[i] = changed.r;
      green[i] = changed.g;
      blue[i] = changed.b;
    }
  }

 private:
  std::array<PixelCurve, 3> curves_;
  // How many logarithms the table has for each value of a component. Near black, the values of 8
  // bits lie far apart.
  int placesOfLevel_;
  std::vector<double> logs_;  // empty while hues stay
  int full_;
  bool changesHue_;
  double hue_, saturation_, brightness_;
};

}  // namespace kvx
