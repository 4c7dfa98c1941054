// One pair of colours doesn't tell a whole curve. So only one thing is moved in each channel: the
// colour that becomes black, that which becomes white or the bend between them, whichever has the
// shortest way to go.

#include <array>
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

// Keeps the candidate with the shortest way. Of equal ones the first stays.
class Choice {
 public:
  explicit Choice(const Curve& curve) : chosen_(curve) {}

  void Offer(double distance, const Curve& candidate) {
    if (!(distance < shortest_)) return;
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
  if (now.white == now.black) return now;

  // Where on the curve, from black 0 to white 1, `to` is reached.
  std::array<double, 2> roots;
  int count = 0;
  if (square == 0) {
    roots[count++] = to;
  } else if (const double inner = now.bend * now.bend + 4 * square * to; inner >= 0) {
    roots[count++] = (std::sqrt(inner) - now.bend) / (2 * square);
    roots[count++] = (-std::sqrt(inner) - now.bend) / (2 * square);
  }
  for (int i = 0; i < count; ++i) {
    const double root = roots[i];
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
  }
  const double place = (from - now.black) / (now.white - now.black);
  if (place != place * place) {
    Curve bent = now;
    bent.bend = (to - place * place) / (place - place * place);
    bent.point = PointOf(bent.bend);
    choice.Offer(std::abs(bent.point - now.point), bent);
  }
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
