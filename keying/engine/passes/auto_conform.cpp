// One pair of colours doesn't tell a whole curve. So as little as possible is moved in each
// channel: the colour that becomes black, that which becomes white, both of them or the bend
// between them, whichever has the shortest way to go.

#include <algorithm>
#include <cmath>
#include <limits>

#include "conform.h"
#include "passes.h"

namespace kvx {
namespace {

struct Curve {
  double black, white;  // the colours that become 0 and 1
  double bend,
      point;  // point: the place where the curve, from black to white, goes through one half
};

// Keeps the candidate with the shortest way. Of equal ones the first stays. One whose white is no
// brighter than its black is none.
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
    choice.Offer(std::abs(moved.black - now.black), moved);
  }
  moved = now;
  if (root != 0) {
    moved.white = now.black + (from - now.black) / root;
    choice.Offer(std::abs(moved.white - now.white), moved);
  }
  const double place = (from - now.black) / (now.white - now.black);
  if (place > 0 && place < 1) {
    Curve bent = now;
    bent.bend = (to - place * place) / (place - place * place);
    bent.point = PointOf(bent.bend);
    choice.Offer(std::abs(bent.point - now.point), bent);
  }
  // To move both ends counts double. That is for colours which one end reaches only near the other
  // or beyond it.
  const double way = from - (now.black + root * (now.white - now.black));
  choice.Offer(2 * std::abs(way), {now.black + way, now.white + way, now.bend, now.point});
  return choice.Chosen();
}

// Truncates with a small epsilon, so that a whole number survives being divided and multiplied
// again.
int32_t Cut(double value) { return ToInt(value + (value < 0 ? -1e-6 : 1e-6)); }

}  // namespace

void AutoConformColors(ControlTable& controls) {
  const Triple foreground = controls.GetFGSampleRaw(), background = controls.GetBGSampleRaw();
  Triple black = controls.GetBlackRaw(), level = controls.GetLevelRaw();
  Triple gamma = controls.GetGammaRaw();
  const double full = std::max(controls.GetPixMax(), 1);
  for (int c = 0; c < 3; ++c) {
    const ConformCurve set(black[c], level[c], gamma[c]);
    const Curve now{set.black, set.black + set.span, set.bend, PointOf(set.bend)};
    const Curve solved =
        Solve(now, std::min(foreground[c] / full, 1.0), std::min(background[c] / full, 1.0));
    const double top = std::max(solved.white, solved.black + 0.01);
    black[c] = Cut(-100 * solved.black);
    level[c] = Cut(100 / (top - solved.black));
    gamma[c] = ToInt((0.5 - solved.point) * 100 * 1.5);
  }
  controls.SetBlackRaw(black[0], black[1], black[2]);
  controls.SetLevelRaw(level[0], level[1], level[2]);
  controls.SetGammaRaw(gamma[0], gamma[1], gamma[2]);
}

}  // namespace kvx
