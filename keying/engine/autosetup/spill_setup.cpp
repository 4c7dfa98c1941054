// The flare pass estimates how much backing light a colour holds from each of the two other
// channels, by five parameters. They are fitted one after the other, each to the samples that
// depend on it most: by how bright the light is and how far the two estimates differ.

#include <algorithm>
#include <cmath>
#include <utility>

#include "auto_setup.h"
#include "spill_model.h"

namespace kvx {
namespace {

using Color = std::array<double, 3>;  // shares of full scale

struct Parameters {
  double white, gray, black, gate1, gate2;
};

Parameters ParametersOf(const ControlTable& controls) {
  return {.white = controls.GetWhiteBalance() / 100.0,
          .gray = controls.GetGrayBalance() / 100.0,
          .black = controls.GetBlackBalance() / 100.0,
          .gate1 = controls.GetGate1() / 100.0,
          .gate2 = controls.GetGate2() / 100.0};
}

Color Normalised(const Triple& color, const ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  return {color[0] / fullScale, color[1] / fullScale, color[2] / fullScale};
}

double Divide(double a, double b) { return b == 0 ? 0 : a / b; }

double BackingLevel(double value, const Parameters& with) {
  return with.white * value + with.gray * std::min(value, 1 - value);
}

// The estimates from the two other channels.
std::array<double, 2> Estimates(const Color& x, double transparency, const Color& backing,
                                const Parameters& with) {
  const double level = BackingLevel(x[2], with);
  const double full = std::max(BackingLevel(backing[2], with),
                               LowestBackingLevel(backing[0], backing[1], backing[2]));
  std::array<double, 2> estimates;
  for (int i = 0; i < 2; ++i) {
    const double dark =
        Divide((1 - transparency) * with.black * (backing[2] - backing[i]), backing[2]);
    const double own = Divide(full * (x[i] - dark) - level * (backing[i] - dark),
                              (1 - dark) * full - (backing[i] - dark));
    estimates[i] = Divide(level - std::max(own, 0.0), full);
  }
  return estimates;
}

FlareLevels Levels(const std::array<double, 2>& estimates, const Parameters& with) {
  const double level = std::min(estimates[0], estimates[1]);
  return {level, level + with.gate1 * std::max(estimates[0] - estimates[1], 0.0) +
                     with.gate2 * std::max(estimates[1] - estimates[0], 0.0)};
}

// Where a parameter may lie. Samples that remove spill raise the lower end, samples that restore
// colour lower the upper one.
struct Range {
  double low, high;
  bool raised = false, lowered = false;

  void Take(const FlareSample& sample, double needed) {
    if (sample.remove && needed > low) low = needed, raised = true;
    if (!sample.remove && needed < high) high = needed, lowered = true;
  }

  // Moves a parameter into the range, as little as possible and with a margin to the ends that
  // samples have set. It isn't lowered beyond `lowEnough`, which gives the samples all of their
  // colour back: lower values would only bring back spill elsewhere.
  double Place(double parameter, double lowEnough = -INFINITY) {
    const double lowest = lowered ? std::min(parameter, lowEnough) : -INFINITY;
    if (high < low) {
      std::swap(low, high);
      std::swap(raised, lowered);
    }
    const double margin = 0.2 * (high - low);
    return std::max(lowest, std::min(std::max(parameter, low + (raised ? margin : 0)),
                                     high - (lowered ? margin : 0)));
  }
};

// Leaves out the samples that restore colour where none was taken: the user sees no change there, and later
// samples that remove spill would have no effect.
std::vector<FlareSample> WithSpill(std::vector<FlareSample> samples) {
  constexpr double kVisible = 0.02;
  for (FlareSample& sample : samples) {
    if (sample.remove) continue;
    for (double* const level : {&sample.levels.level, &sample.levels.gated})
      if (*level < kVisible) *level = 0;
  }
  std::erase_if(samples, [](const FlareSample& sample) {
    return !sample.remove && sample.levels.level == 0 && sample.levels.gated == 0;
  });
  return samples;
}

class Fit {
 public:
  Fit(const std::vector<FlareSample>& samples, const ControlTable& controls)
      : samples_(WithSpill(samples)),
        controls_(controls),
        backing_(Normalised(controls.GetBackingColorRaw(), controls)),
        found_(ParametersOf(controls)) {}

  Parameters Run() {
    constexpr double kDark = 0.15, kBright = 0.95, kApart = 0.15;
    const auto alike = [](const auto& p) { return std::abs(p[0] - p[1]) <= kApart; };
    FitBySteps(found_.gray, {-1, 1}, {0, 1}, [&](const auto& p) {
      const double level = std::min(p[0], p[1]);
      return alike(p) && level >= kDark && level <= kBright;
    });
    FitBySteps(found_.white, {0.5, 2}, {0.5, 2},
               [&](const auto& p) { return alike(p) && std::min(p[0], p[1]) > kBright; });
    FitBlack([&](const auto& p) { return alike(p) && std::min(p[0], p[1]) < kDark; });
    FitGate(found_.gate1, 0, kApart);
    FitGate(found_.gate2, 1, kApart);
    return found_;
  }

 private:
  // Calls use with each sample that isn't plain backing, its colour and its estimates.
  template <typename Use>
  void ForSamples(Use&& use) const {
    for (const FlareSample& sample : samples_) {
      if (sample.transparency > 0.99) continue;
      const Color color = Normalised(sample.color, controls_);
      use(sample, color, Estimates(color, sample.transparency, backing_, found_));
    }
  }

  // For a parameter that the level can't be solved for: tries values until the level is right.
  template <typename Suits>
  void FitBySteps(double& parameter, Range range, std::pair<double, double> limits,
                  const Suits& suits) {
    constexpr double kStep = 0.05;
    const double start = parameter;
    ForSamples([&](const FlareSample& sample, const Color& color, const auto& estimates) {
      if (!suits(estimates)) return;
      const auto levelNow = [&] {
        return Levels(Estimates(color, sample.transparency, backing_, found_), found_).level;
      };
      if (sample.remove) {
        while (levelNow() < sample.levels.level) {
          if ((parameter += kStep) > limits.second) break;
        }
      } else {
        while (levelNow() > sample.levels.level) {
          if ((parameter -= kStep) < limits.first) break;
        }
      }
      range.Take(sample, parameter);
      parameter = start;
    });
    parameter = range.Place(parameter);
  }

  template <typename Suits>
  void FitBlack(const Suits& suits) {
    const double b0 = backing_[0], b1 = backing_[1], b2 = backing_[2];
    if (b2 == b0 || b2 == b1) return;
    const double full = BackingLevel(b2, found_);
    Range range{-10, 10};
    if (full < 1 && full > b1 && full > b0) {
      range.low = std::max((full - b1) / (full - 1) * b2 / (b2 - b1),
                           (full - b0) / (full - 1) * b2 / (b2 - b0));
    }
    if (b2 > b1 && b2 > b0) range.high = std::min(b2 * b1 / (b2 - b1), b2 * b0 / (b2 - b0));

    const double lowest = range.low;
    double lowEnough = found_.black;
    ForSamples([&](const FlareSample& sample, const Color& color, const auto& estimates) {
      if (!suits(estimates)) return;
      const double level = BackingLevel(color[2], found_);
      const double target = sample.levels.level;
      const double slope = 1 - level - (1 - full) * target;
      if (slope == 0) return;
      double needed = -INFINITY;
      for (int i = 0; i < 2; ++i) {
        const double dark = (target * (full - backing_[i]) - (level - color[i])) / slope;
        if (full * (1 - dark) - (backing_[i] - dark) <= 0) return;
        needed = std::max(needed, dark * b2 / (b2 - backing_[i]));
      }
      range.Take(sample, needed / (1 - sample.transparency));
      if (!sample.remove) lowEnough = std::min(lowEnough, BlackThatRestores(sample, color, lowest));
    });
    found_.black = range.Place(found_.black, lowEnough);
  }

  // Lowers the parameter until nothing is taken from the colour any more.
  double BlackThatRestores(const FlareSample& sample, const Color& color, double lowest) const {
    constexpr double kStep = 0.05;
    Parameters with = found_;
    while (with.black > lowest) {
      const FlareLevels levels =
          Levels(Estimates(color, sample.transparency, backing_, with), with);
      if (std::max(levels.level, levels.gated) <= 0) break;
      with.black -= kStep;
    }
    return with.black;
  }

  // Fits a gate to the samples where the estimate from channel `larger` is the larger one.
  void FitGate(double& gate, int larger, double apart) {
    Range range{-4, 4};
    double lowEnough = gate;
    ForSamples([&](const FlareSample& sample, const Color&, const auto& estimates) {
      const double level = estimates[1 - larger], excess = estimates[larger] - level;
      if (excess <= apart || (!sample.remove && sample.levels.gated == 0)) return;
      range.Take(sample, (sample.levels.gated - level) / excess);
      if (!sample.remove) lowEnough = std::min(lowEnough, -level / excess);
    });
    // A gate above 1 takes more than all of the backing's light away, and skin turns crimson. Samples
    // that restore colour may still come down from wherever the gate stands.
    const double highest = std::clamp(gate, 1.0, range.high);
    if (!range.lowered) {
      range.high = highest;
      range.low = std::min(range.low, range.high);
    }
    gate = std::min(range.Place(gate, lowEnough), highest);
  }

  std::vector<FlareSample> samples_;
  const ControlTable& controls_;
  Color backing_;
  Parameters found_;
};

}  // namespace

FlareLevels FlareSampleModel(const Triple& color, double transparency,
                             const ControlTable& controls) {
  const Parameters with = ParametersOf(controls);
  const Color backing = Normalised(controls.GetBackingColorRaw(), controls);
  return Levels(Estimates(Normalised(color, controls), transparency, backing, with), with);
}

void FitFlareControls(const std::vector<FlareSample>& samples, ControlTable& controls) {
  const Parameters before = ParametersOf(controls);
  const Parameters found = Fit(samples, controls).Run();
  const auto set = [&](Control control, double from, double to) {
    controls.Set(control, {to == from ? controls.Get(control)[0] : ToInt(100 * to)});
  };
  set(Control::Gate1, before.gate1, found.gate1);
  set(Control::Gate2, before.gate2, found.gate2);
  set(Control::GrayBalance, before.gray, found.gray);
  set(Control::BlackBalance, before.black, found.black);
  set(Control::WhiteBalance, before.white, found.white);
}

}  // namespace kvx
