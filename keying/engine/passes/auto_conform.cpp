// One pair of colours doesn't determine a whole curve, so as little as possible is changed in each
// channel: the colour that becomes black, that which becomes white, both of them or the bend
// between them, whichever moves its sliders the least. Distances are counted in the sliders' range:
// a colour that turns from bright to dark then darkens all of them, instead of cutting most off.

#include <algorithm>
#include <cmath>
#include <limits>

#include "conform.h"
#include "passes.h"

namespace kvx {
namespace {

constexpr double kGammaByPoint = 1 / 0.66;  // as ConformCurve has it

struct Curve {
  double Level() const { return 1 / (white - black); }

  double black, white;  // the colours that become 0 and 1
  double bend,
      point;  // point: the place where the curve, from black to white, goes through one half
};

// Keeps the candidate with the shortest distance, of equals the first. Curves whose white is no
// brighter than their black are ignored.
class Choice {
 public:
  explicit Choice(const Curve& curve) : chosen_(curve) {}

  void Offer(double distance, const Curve& candidate) {
    if (!(distance < shortest_) || candidate.white <= candidate.black) return;
    shortest_ = distance;
    chosen_ = candidate;
  }
  const Curve& Chosen() const { return chosen_; }

 private:
  double shortest_ = std::numeric_limits<double>::infinity();
  Curve chosen_;
};

// The curve that makes `to` of `from`.
Curve Solve(const Curve& now, double from, double to) {
  const double square = 1 - now.bend;
  Choice choice(now);

  // Where on the curve, from black 0 to white 1, `to` is reached. The parabola has a second such
  // place, on its falling side: there white would become black.
  const double inner = std::max(now.bend * now.bend + 4 * square * to, 0.0);
  const double root = square == 0 ? to : (std::sqrt(inner) - now.bend) / (2 * square);
  Curve moved = now;
  if (root != 1) {
    moved.black = (from - root * now.white) / (1 - root);
    choice.Offer(std::max(std::abs(moved.black - now.black), std::abs(moved.Level() - now.Level())),
                 moved);
  }
  moved = now;
  if (root != 0) {
    moved.white = now.black + (from - now.black) / root;
    choice.Offer(std::abs(moved.Level() - now.Level()), moved);
  }
  const double place = (from - now.black) / (now.white - now.black);
  if (place > 0 && place < 1) {
    Curve bent = now;
    bent.bend = (to - place * place) / (place - place * place);
    bent.point = PointOf(bent.bend);
    // Farther bent, the curve would fall at one of its ends.
    if (bent.bend >= 0 && bent.bend <= 2)
      choice.Offer(kGammaByPoint * std::abs(bent.point - now.point), bent);
  }
  // Moving black and white by the same distance shifts the whole curve. That counts double: it is
  // meant for colours for which one end alone would have to move next to the other, or beyond it.
  const double way = from - (now.black + root * (now.white - now.black));
  choice.Offer(2 * std::abs(way), {now.black + way, now.white + way, now.bend, now.point});
  return choice.Chosen();
}

// The controls of one channel.
struct Stored {
  int32_t black, level, gamma;

  double At(double color) const {
    return PixelCurve(ConformCurve(black, level, gamma), 1).At(color, 0);
  }
};

// The controls are whole numbers. Where a curve is steep, rounding them to the nearest can miss `to`
// by far, so this tries those around: the closest that turn `from` into `to`, give or take 1/255.
Stored Rounded(const Curve& curve, double from, double to) {
  const double top = std::max(curve.white, curve.black + 0.01);
  const Stored nearest{ToInt(std::round(-100 * curve.black)),
                       ToInt(std::round(100 / (top - curve.black))),
                       ToInt(std::round(100 * kGammaByPoint * (0.5 - curve.point)))};
  Stored best = nearest;
  double least = std::numeric_limits<double>::infinity();
  constexpr int kReach = 3;
  for (int black = -kReach; black <= kReach; ++black) {
    for (int level = -kReach; level <= kReach; ++level) {
      for (int gamma = -kReach; gamma <= kReach; ++gamma) {
        const Stored tried{nearest.black + black, nearest.level + level, nearest.gamma + gamma};
        const double missed = std::max(std::abs(tried.At(from) - to) - 1 / 255.0, 0.0);
        const double cost = 1000 * missed + std::abs(black) + std::abs(level) + std::abs(gamma);
        if (cost < least) least = cost, best = tried;
      }
    }
  }
  return best;
}

}  // namespace

void AutoConformColors(ControlTable& controls) {
  const Triple foreground = controls.GetFGSampleRaw(), background = controls.GetBGSampleRaw();
  Triple black = controls.GetBlackRaw(), level = controls.GetLevelRaw();
  Triple gamma = controls.GetGammaRaw();
  const double full = std::max(controls.GetPixMax(), 1);
  for (int c = 0; c < 3; ++c) {
    const ConformCurve set(black[c], level[c], gamma[c]);
    const Curve now{set.black, set.black + set.span, set.bend, PointOf(set.bend)};
    const double from = std::min(foreground[c] / full, 1.0);
    const double to = std::min(background[c] / full, 1.0);
    // A channel in which the colours match already stays as it is.
    if (std::abs(Stored{black[c], level[c], gamma[c]}.At(from) - to) < 0.5 / 255) continue;
    const Stored found = Rounded(Solve(now, from, to), from, to);
    black[c] = found.black;
    level[c] = found.level;
    gamma[c] = found.gamma;
  }
  controls.SetBlackRaw(black[0], black[1], black[2]);
  controls.SetLevelRaw(level[0], level[1], level[2]);
  controls.SetGammaRaw(gamma[0], gamma[1], gamma[2]);
}

}  // namespace kvx
