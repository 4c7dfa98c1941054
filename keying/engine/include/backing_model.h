// How much of the backing a colour contains, told from how far the channel of the backing stands
// out from the two others. Colours are in role order: P and Q the others, S the channel of the
// backing.
//
// The functions are written without branches, for loops that the compiler turns into vector code.
#pragma once

#include <cmath>

#include "controls.h"

namespace kvx {

// Minimum and maximum by value, in a form that compiles to a vector instruction.
template <typename T>
constexpr T Min(T a, T b) {
  return a < b ? a : b;
}
template <typename T>
constexpr T Max(T a, T b) {
  return a > b ? a : b;
}
template <typename T>
constexpr T Limit(T value, T low, T high) {
  return Min(Max(value, low), high);
}

// A divisor for spans that the controls can make 0.
constexpr double OneForZero(double divisor) { return divisor == 0 ? 1 : divisor; }

// The lowest level from which P or Q of a backing may be counted. Farther down, at `end`, nothing
// of the span between backing and subject is left to measure by, and beyond it the two change
// places: white and faces would turn clear.
inline double LowestGloss(double other, double key, double full) {
  constexpr double kKept = 0.5;  // of the span: noise in white doubles, and no more
  // No backing is brighter than full scale: there the end is out of reach.
  const double end = full * (key - other) / Min(key - full, -full / 0xFFFF);
  return end + kKept * Max(std::abs(end), full / 0xFFFF);
}

struct MatteSettings {
  double density, gloss, cool, warm, full;

  MatteSettings(const ControlTable& controls, int maxValue)
      : density(controls.GetMatteDensityRaw() / 100.0),
        gloss(controls.GetBlackGlossRaw() / 100.0),
        cool(controls.GetCoolDensityRaw() / 100.0),
        warm(controls.GetWarmDensityRaw() / 100.0),
        full(maxValue) {}
};

// A backing colour with what follows from it alone. One without any S counts as the darkest there
// is.
struct Backing {
  double p, q, s;
  double glossP, glossQ;  // the levels from which P and Q are counted
  double spanP, spanQ;    // what P and Q of a colour without backing are measured by

  Backing(double p_, double q_, double s_, const MatteSettings& set)
      : p(p_),
        q(q_),
        s(Max(s_, 1.0)),
        glossP(Gloss(p, set)),
        glossQ(Gloss(q, set)),
        spanP(Span(p, glossP, set)),
        spanQ(Span(q, glossQ, set)) {}

  // How much of a colour without backing there is, told from P or Q.
  double Hue(double other, double key, double backing, double gloss, double span) const {
    return Max((s * (other - gloss) - key * (backing - gloss)) / span, 0.0);
  }

 private:
  double Gloss(double other, const MatteSettings& set) const {
    const double gloss = Min((s - other) * set.gloss / s * set.full, other);
    return Max(gloss, LowestGloss(other, s, set.full));
  }
  double Span(double other, double gloss, const MatteSettings& set) const {
    return OneForZero(s * (set.full - gloss) / set.full - (other - gloss));
  }
};

// 1 for clean backing, 0 for opaque subject. Never beyond half of full scale either way.
inline double BackingFraction(double p, double q, double s, const Backing& back,
                              const MatteSettings& set) {
  const double hueP = back.Hue(p, s, back.p, back.glossP, back.spanP);
  const double hueQ = back.Hue(q, s, back.q, back.glossQ, back.spanQ);
  const double hue = Min(hueP, hueQ);
  const double restP = s - set.density * hueP - set.warm * (hueP - hue);
  const double restQ = s - set.density * hueQ - set.cool * (hueQ - hue);
  return Limit(Min(restP, restQ) / back.s, -set.full / 2, set.full / 2);
}

// The same, told from P or Q alone. Without cool and warm density, BackingFraction is the smaller
// of the two.
inline double BackingFractionByOne(double hue, double s, const Backing& back,
                                   const MatteSettings& set) {
  return Limit((s - set.density * hue) / back.s, -set.full / 2, set.full / 2);
}

}  // namespace kvx
