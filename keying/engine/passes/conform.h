// What brings the colours of a subject to those of its new surroundings: a curve for each of red,
// green and blue, then a turn of the hue and changes of saturation and brightness.
#pragma once

#include <array>
#include <vector>

#include "controls.h"

namespace kvx {

// Lifts a channel by its black, stretches it by its level and bends it by its gamma.
struct ConformCurve {
  ConformCurve(int32_t blackControl, int32_t levelControl, int32_t gammaControl);

  // For colours from 0 to 1.
  double At(double color) const {
    const double u = (color - black) / span;
    return u * (u + (1 - u) * bend);
  }

  double black;  // the colour that becomes 0
  double span;   // from there to the colour that becomes 1
  double bend;   // 0: square, 1: straight
};

// The gamma factor of a curve that goes through one half at `point`, and back.
double BendFor(double point);
double PointOf(double bend);

// Colours by the logarithms of their channels. Hue goes round in 6, saturation is the distance from
// the largest to the smallest channel, value the largest; both are parts of `fullLog`, the
// logarithm of full scale + 1.
struct LogHsv {
  double hue, saturation, value;
};
LogHsv LogHsvFromRgb(const std::array<int, 3>& rgb, double fullLog);
std::array<int, 3> RgbFromLogHsv(const LogHsv& color, double fullLog);

// The curve of a channel for pixels that are in part backing and lack that part of their colour: it
// is applied around what is missing. Laid out for vector code.
struct PixelCurve {
  PixelCurve() = default;
  PixelCurve(const ConformCurve& curve, int maxValue)
      : full(maxValue),
        slope(1 / (maxValue * curve.span)),
        shift(0.5 / curve.span),
        start(-curve.black / curve.span),
        bend(curve.bend),
        half(curve.At(0.5)) {}

  // `clearness` is 1 for clean backing. Colours and results are components, these with a hair more,
  // so that a whole number stays what it is when it is cut.
  double At(double color, double clearness) const {
    const double u = color * slope + clearness * shift + start;
    return (u * (bend + u * (1 - bend)) - clearness * half) * full + 1e-6;
  }

  double full, slope, shift, start, bend, half;
};

class Conform {
 public:
  Conform(const ControlTable& controls, int maxValue);

  const PixelCurve& Curve(int channel) const { return curves_[channel]; }  // 0 red to 2 blue

  bool ChangesHue() const { return changesHue_; }
  std::array<int, 3> ChangeHue(const std::array<int, 3>& rgb) const;

 private:
  std::array<PixelCurve, 3> curves_;
  std::vector<double> logs_;  // empty while hues stay
  int full_;
  bool changesHue_;
  double hue_, saturation_, brightness_;
};

}  // namespace kvx
