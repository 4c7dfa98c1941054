// A pixel belongs to the clear region when its colour is close enough to the reference in both
// channels that aren't the backing's. Each has a tolerance, a gloss and a density of its own, which
// are fitted one after the other: every point bounds the value at which its vote would change, and
// the value nearest to a usual one is taken between the bounds.

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <span>
#include <utility>

#include "auto_setup.h"
#include "clear_model.h"

namespace kvx {
namespace {

// A point as one of the two channels sees it, in shares of full scale.
struct Point {
  double a, x;  // its colour: the backing's channel and this one
  double b, y;  // the same of the reference
};

std::vector<Point> PointsOf(std::span<const ClearPoint> points, int role, double fullScale) {
  std::vector<Point> result;
  for (const auto& [color, reference] : points) {
    result.push_back({color[2] / fullScale, color[role] / fullScale, reference[2] / fullScale,
                      reference[role] / fullScale});
  }
  return result;
}

struct ClearParameters {
  double tolerance, gloss, density;
};

double FitClearTolerance(const std::vector<Point>& yes, const std::vector<Point>& no) {
  constexpr double kUsual = 0.02;
  double low = -10, high = 10, room = 10;
  double gapLow = 10, gapHigh = -10;  // no value between these will do
  for (const auto& [a, x, b, y] : yes) {
    if (a > b) continue;
    low = std::max(low, x - y);
    if (a == b) continue;
    room = std::min(room, b - y);
    low = std::max(low, -y - 1);

    // Some gloss must tell this point from each that is no backing: where the two need the same
    // gloss, the tolerance is a root of a quadratic.
    for (const auto& [a2, x2, b2, y2] : no) {
      const double own = x * b - a * y, other = x2 * b2 - a2 * y2;
      const double N = a * b * (b2 - a2) - a2 * b2 * (b - a);
      const double B =
          -(b2 - a2) * (a * b * (b2 - y2) + b2 * own) + (b - a) * (a2 * b2 * (b - y) + b * other);
      const double C = own * b * (b2 - y2) * (b2 - a2) - other * b2 * (b - y) * (b - a);
      const double discriminant = B * B - 4 * N * C;
      if (discriminant < 0 || a2 > b2) continue;
      if (a2 == b2) {
        high = std::min(high, x2 - y2);
        continue;
      }
      const double root = std::sqrt(discriminant);
      const double most = std::min(b - y, b2 - y2);
      const auto allowed = [most](double value) { return value <= most; };
      if (N != 0) {
        const double first = (-B - std::copysign(root, N)) / (2 * N);
        const double second = (-B + std::copysign(root, N)) / (2 * N);
        if (!allowed(first)) continue;
        if (N > 0) low = std::max(low, first);
        if (N < 0) gapLow = std::min(gapLow, first);
        if (!allowed(second)) continue;
        if (N > 0) high = std::min(high, second);
        if (N < 0) gapHigh = std::max(gapHigh, second);
      }
      room = std::min(room, b2 - y2);
      low = std::max(low, -y2 - 1);
    }
  }
  high = std::min(high, room);

  if (low > kUsual && low < gapLow) return low;
  if (high < kUsual && high > gapHigh) return high;
  const double below = kUsual - gapLow, above = gapHigh - kUsual;
  if (below > 0 && above > below) return gapLow;
  if (above > 0 && below > above) return gapHigh;
  return kUsual;
}

double FitClearGloss(const std::vector<Point>& yes, const std::vector<Point>& no,
                     double tolerance) {
  double low = -100, high = 100;
  const auto bound = [&](const std::vector<Point>& points, auto&& take) {
    for (const auto& [a, x, b, y] : points) {
      if (a > b) continue;
      low = std::max(low, b < 1 ? -b / (1 - b) : low);
      const double farther = y + tolerance;
      if (farther < b && a != b) take(b * (x * b - farther * a) / ((b - farther) * (b - a)));
    }
  };
  bound(yes, [&](double gloss) { low = std::max(low, gloss); });
  bound(no, [&](double gloss) { high = std::min(high, gloss); });
  if (high < low) std::swap(low, high);
  return std::clamp(-0.02, low, high);
}

double FitClearDensity(const std::vector<Point>& yes, const std::vector<Point>& no,
                       double tolerance, double gloss) {
  double low = -1000, high = 1000;
  const auto bound = [&](const std::vector<Point>& points, auto&& take) {
    for (const auto& [a, x, b, y] : points) {
      if (a < b || b == 0) continue;
      const double farther = y + tolerance;
      const double offset = (b - farther) * gloss / b;
      const double own = b * (x - offset) - a * (farther - offset);
      if (own == 0) continue;
      if (a == b) {
        if (own > 0 && x > farther) take(0);
      } else {
        const double limit = (a - b) * (b * (1 - offset) - (farther - offset)) / own;
        if (limit > 0) take(limit);
      }
    }
  };
  bound(yes, [&](double density) { high = std::min(high, density); });
  bound(no, [&](double density) { low = std::max(low, density); });
  if (high < low) std::swap(low, high);
  return std::min(std::max(1.0, low), high);
}

// The points that one channel must exclude: those with at least as much of it as of the other
// channel. If there are none, the one that comes closest to that; of equals, the first or the last.
std::vector<ClearPoint> PointsToExclude(const std::vector<ClearPoint>& no, int role, int other,
                                        bool firstOfEquals) {
  const auto excess = [&](const ClearPoint& point) {
    return int64_t{point.color[other]} - point.color[role];
  };
  size_t closest = 0;
  for (size_t i = 1; i < no.size(); ++i) {
    const bool closer =
        firstOfEquals ? excess(no[i]) < excess(no[closest]) : excess(no[i]) <= excess(no[closest]);
    if (closer) closest = i;
  }
  std::vector<ClearPoint> result;
  for (size_t i = 0; i < no.size(); ++i) {
    if (i == closest || excess(no[i]) <= 0) result.push_back(no[i]);
  }
  return result;
}

// The controls of one channel, as they are stored.
struct StoredParameters {
  int32_t tolerance, gloss, density;

  // How many of the points the clear region would get wrong.
  int Mistakes(const std::vector<Point>& in, const std::vector<Point>& out,
               double fullScale) const {
    const auto isClear = [&](const Point& point) {
      const ClearSide side(point.y + tolerance / fullScale, point.b, density / 100.0,
                           gloss / 100.0);
      return side.Vote(point.x, point.a) != 0;
    };
    return static_cast<int>(std::ranges::count_if(in, std::not_fn(isClear)) +
                            std::ranges::count_if(out, isClear));
  }
};

// Rounds a fit to the whole numbers of the controls. As the fit lies on the limit of some point,
// the region is made a little larger or smaller, such that as few points as possible change sides.
StoredParameters Rounded(const ClearParameters& fit, int more, const std::vector<Point>& in,
                         const std::vector<Point>& out, double fullScale, int step) {
  const int tolerance = ToInt(fit.tolerance * fullScale / step);
  const double gloss = 100 * fit.gloss, density = 100 * fit.density;
  StoredParameters best{};
  int fewest = std::numeric_limits<int>::max();
  constexpr int kSteps[] = {1, 0, 2, -1, -2};
  for (const int byTolerance : kSteps) {
    for (const int byGloss : kSteps) {
      for (const int byDensity : kSteps) {
        const StoredParameters tried{(tolerance + byTolerance * more) * step,
                                     ToInt(gloss + byGloss * more),
                                     ToInt(density - byDensity * more)};
        const int mistakes = tried.Mistakes(in, out, fullScale);
        if (mistakes < fewest) fewest = mistakes, best = tried;
        if (fewest == 0) return best;
      }
    }
  }
  return best;
}

// Up to `most` of the points, evenly spread.
std::vector<Point> Thinned(const std::vector<Point>& points, size_t most) {
  const size_t step = (points.size() + most - 1) / most;
  std::vector<Point> result;
  for (size_t i = 0; i < points.size(); i += step) result.push_back(points[i]);
  return result;
}

// The fit for noisy shots. Among noise, no limits separate all points, and limits at the outermost
// points may take half of the subject into the region. This fit accepts a few wrong points, and
// takes in little that the user hasn't shown. The noise that it leaves in the region is filled as
// islands.
//
// A stroke that enlarges the region moves no limit inward: the results of earlier strokes stay, also
// where nobody has clicked. One that reduces it may move limits both ways, as black clothes leave the
// region by another limit than the one that holds a shadow.
class NoiseFit {
 public:
  // `latest`: the points of the last stroke, which are of the first kind when the region grows.
  NoiseFit(const StoredParameters& present, const std::vector<Point>& in,
           const std::vector<Point>& out, const std::vector<Point>& latest, bool growing,
           double fullScale, int step)
      : present_(present),
        in_(Thinned(in, kEnough)),
        out_(Thinned(out, kEnough)),
        latest_(latest),
        growing_(growing),
        fullScale_(fullScale),
        step_(step) {
    for (const Point& point : in_) {
      key_ += point.b / double(in_.size());
      backing_ += point.y / double(in_.size());
    }
  }

  // Returns `fit`, or other limits that cost clearly less.
  StoredParameters BetterThan(StoredParameters fit) const {
    fit = Bounded(fit);
    if (in_.empty() || key_ == 0) return fit;
    constexpr double kClearly = 0.02;
    const StoredParameters usual{ToInt(kUsualTolerance * fullScale_ / step_) * step_, -2, 100};
    const StoredParameters fromFit = Improved(fit), fromUsual = Improved(Bounded(usual));
    const StoredParameters& best = Cost(fromFit) < Cost(fromUsual) ? fromFit : fromUsual;
    return Cost(best) < Cost(fit) - kClearly ? best : fit;
  }

 private:
  static constexpr size_t kEnough = 500;
  static constexpr double kUsualTolerance = 0.02;

  StoredParameters Bounded(const StoredParameters& tried) const {
    if (!growing_) return tried;
    return {std::max(tried.tolerance, present_.tolerance), std::max(tried.gloss, present_.gloss),
            std::min(tried.density, present_.density)};
  }

  // Changes one value after the other as long as that lowers the cost.
  StoredParameters Improved(StoredParameters from) const {
    double least = Cost(from);
    for (bool isBetter = true; isBetter;) {
      isBetter = false;
      for (int32_t StoredParameters::*const value :
           {&StoredParameters::tolerance, &StoredParameters::gloss, &StoredParameters::density}) {
        const int unit = value == &StoredParameters::tolerance ? step_ : 1;
        for (int distance = 64; distance > 0; distance /= 2) {
          for (const int by : {distance, -distance}) {
            StoredParameters tried = from;
            tried.*value += by * unit;
            tried = Bounded(tried);
            const double cost = Cost(tried);
            if (cost < least) least = cost, from = tried, isBetter = true;
          }
        }
      }
    }
    return from;
  }

  // The cost of limits: the share of wrong points, with those of the last stroke counted again, and
  // penalties for a large region and for unusual values.
  double Cost(const StoredParameters& tried) const {
    constexpr double kLarge = 0.3, kUnusual = 0.01;
    // The weight of the last stroke. When the region shrinks it is lower, as a stroke along hair
    // touches backing, too.
    const double latest = growing_ ? 0.25 : 0.1;
    const int wrong = tried.Mistakes(in_, out_, fullScale_);
    const int latestWrong = growing_ ? tried.Mistakes(latest_, {}, fullScale_)
                                     : tried.Mistakes({}, latest_, fullScale_);
    const double tolerance = tried.tolerance / fullScale_ - kUsualTolerance;
    const double gloss = tried.gloss / 100.0, density = 1 - tried.density / 100.0;
    const double black = (key_ - backing_ - tolerance) * gloss / key_;  // the limit at black
    const double large = std::max(tolerance, 0.0) + std::max(black, 0.0) + std::max(density, 0.0);
    const double unusual = std::abs(tolerance) + std::abs(gloss) + std::abs(density);
    return wrong / double(in_.size() + out_.size()) +
           latest * latestWrong / std::max(1.0, double(latest_.size())) + kLarge * large +
           kUnusual * unusual;
  }

  const StoredParameters present_;
  const std::vector<Point> in_, out_, latest_;
  const bool growing_;
  const double fullScale_;
  const int step_;
  double key_ = 0, backing_ = 0;  // of the reference
};

}  // namespace

void ColorClearRegionSetup(const std::vector<ClearPoint>& yes, const std::vector<ClearPoint>& no,
                           std::span<const ClearPoint> latest, bool growing,
                           ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  const int step = controls.GetScale();  // which settings files can hold
  const auto fit = [&](const StoredParameters& present, int role, int other, bool firstOfEquals) {
    const auto in = PointsOf(yes, role, fullScale);
    const auto out = PointsOf(PointsToExclude(no, role, other, firstOfEquals), role, fullScale);
    ClearParameters found;
    found.tolerance = FitClearTolerance(in, out);
    found.gloss = FitClearGloss(in, out, found.tolerance);
    found.density = FitClearDensity(in, out, found.tolerance, found.gloss);
    std::vector<ClearPoint> last(latest.begin(), latest.end());
    if (!growing) last = PointsToExclude(last, role, other, firstOfEquals);
    return NoiseFit(present, in, out, PointsOf(last, role, fullScale), growing, fullScale, step)
        .BetterThan(Rounded(found, growing ? 1 : -1, in, out, fullScale, step));
  };
  const auto [toleranceP, toleranceQ, toleranceS] = controls.GetToleranceRaw();
  const StoredParameters q =
      fit({toleranceQ, controls.GetOuterBlackGlossRaw(), controls.GetOuterMatteDensityRaw()}, 1, 0,
          true);
  const StoredParameters p =
      fit({toleranceP, controls.GetOuterBlackGloss2Raw(), controls.GetOuterMatteDensity2Raw()}, 0,
          1, false);
  controls.SetToleranceRaw(p.tolerance, q.tolerance, toleranceS);
  controls.SetOuterMatteDensity(q.density);
  controls.SetOuterBlackGlossRaw(q.gloss);
  controls.SetOuterMatteDensity2(p.density);
  controls.SetOuterBlackGloss2Raw(p.gloss);
}

void autoPrelim(const std::vector<ClearPoint>& yes, const std::vector<ClearPoint>& no, bool growing,
                ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  const auto distances = [&](const ClearPoint& point) {
    std::array<double, 3> result;
    for (int i = 0; i < 3; ++i) {
      result[i] = std::abs(double(point.reference[i]) - point.color[i]) / fullScale;
    }
    return result;
  };

  constexpr double kNowhere = std::numeric_limits<double>::infinity();
  std::array<double, 3> farthestYes{0, 0, 0}, nearestNo{kNowhere, kNowhere, kNowhere};
  for (const ClearPoint& point : yes) {
    const auto distance = distances(point);
    for (int i = 0; i < 3; ++i) farthestYes[i] = std::max(farthestYes[i], distance[i]);
  }
  // The channel in which a point differs most has to keep it out.
  for (const ClearPoint& point : no) {
    const auto distance = distances(point);
    const size_t i = std::ranges::max_element(distance) - distance.begin();
    nearestNo[i] = std::min(nearestNo[i], distance[i]);
  }

  // A channel that has no point to exclude takes in little more than the clicked colours: a limit
  // halfway to full scale would take in the subject, too.
  constexpr double kMore = 0.02;
  const Triple present = controls.GetMonoRotoDensityRaw();
  Triple density;
  for (int i = 0; i < 3; ++i) {
    const double limit =
        nearestNo[i] == kNowhere ? farthestYes[i] + kMore : (farthestYes[i] + nearestNo[i]) / 2;
    density[i] = ToInt(100 * (limit < 1 ? 1 / (1 - limit) : 1.5));
    if (!growing) density[i] = std::min(density[i], present[i]);
  }
  controls.Set(Control::MonoRotoDensity, density);
}

}  // namespace kvx
