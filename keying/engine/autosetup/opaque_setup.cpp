// The main matte has two terms, one from each channel that isn't the backing's, and a pixel is
// opaque when the smaller of its two levels is 0. To make a colour opaque it is enough to change
// one parameter of one term: of all changes that would do, the smallest is made.

#include <algorithm>
#include <cmath>
#include <optional>

#include "auto_setup.h"
#include "set_changed.h"

namespace kvx {
namespace {

// Shares of full scale, and parameters as factors.
struct MatteModel {
  double p, q, s;  // the backing
  double density, gloss, cool, warm;
};

// One of the two terms, with what it takes from the other.
struct Side {
  double backing, otherBacking, keyBacking;
  double color, otherColor, keyColor;
  double offset, otherOffset;  // gloss, as an offset of each channel
  double density;              // weighs what this term exceeds the other by: cool or warm
};

struct Change {
  enum What { Nothing, Density, SideDensity, Offset } what;
  double value;
  double cost;
};

double Divide(double a, double b) { return b == 0 ? 0 : a / b; }

double TermDenominator(double backing, double key, double offset) {
  return (1 - offset) * key - (backing - offset);
}

// How much of a channel is the subject's own.
double ModelLevelTerm(double backing, double key, double color, double keyColor, double offset) {
  return Divide(key * (color - offset) - (backing - offset) * keyColor,
                TermDenominator(backing, key, offset));
}

double Offset(double gloss, double backing, double key) {
  return Divide(gloss * (key - backing), key);
}

// The assumption about the other term by which the formula of an offset was derived.
// CheckModelCandidate tells whether it holds for the offset.
enum class Other { Inactive, Smaller };
bool CheckModelCandidate(const Side& side, double offset, Other other) {
  if (TermDenominator(side.backing, side.keyBacking, offset) <= 0 ||
      TermDenominator(side.otherBacking, side.keyBacking, side.otherOffset) <= 0) {
    return false;
  }
  const double own =
      ModelLevelTerm(side.backing, side.keyBacking, side.color, side.keyColor, offset);
  const double others = ModelLevelTerm(side.otherBacking, side.keyBacking, side.otherColor,
                                       side.keyColor, side.otherOffset);
  return other == Other::Inactive ? own >= 0 && others <= 0 : others >= 0 && own >= others;
}

// The smallest change that makes the side's term opaque; none when nothing does.
std::optional<Change> SolveOpaqueSample(const Side& side, double density) {
  constexpr double kBeyond = 0.01;  // a little further than needed
  // K, S, N: the backing in this channel, the other one and the key channel. P, U, V: the colour in
  // these. u, x: the offsets of this side and the other.
  const auto [K, S, N, P, U, V, u, x, sideDensity] = side;
  const double own = std::max(ModelLevelTerm(K, N, P, V, u), 0.0);
  const double others = std::max(ModelLevelTerm(S, N, U, V, x), 0.0);
  const double excess = std::max(own - others, 0.0);
  if (V - (density * own + sideDensity * excess) <= 0) return Change{Change::Nothing, 0, 0};

  std::optional<Change> best;
  const auto offer = [&](Change::What what, double value, double cost) {
    if (!best || cost < best->cost) best = {what, value, cost};
  };

  if (own > 0) {
    const double value = (V - sideDensity * excess) / own + kBeyond;
    const auto reach = [K = K, N = N, u = u](double d) {
      return Divide(N * (1 - u) + (K - u) * (d - 1), N * d);
    };
    if (value >= 0) offer(Change::Density, value, std::abs(reach(value) - reach(density)));
  }
  if (excess > 0) {
    const double value = (V - density * own) / excess + kBeyond;
    offer(Change::SideDensity, value, std::abs(value - sideDensity));
  }

  const auto offerOffset = [&, K = K, u = u](double numerator, double denominator, Other other) {
    if (denominator == 0) return;
    const double value = numerator / denominator - std::copysign(kBeyond, denominator);
    if (value <= K && CheckModelCandidate(side, value, other)) {
      offer(Change::Offset, value, std::abs(value - u));
    }
  };
  const double both = density + sideDensity;
  const double aR = N * P - K * V;
  const double aS = V * (N - K);
  offerOffset(both * aR - aS, V * (1 - N) - both * (V - N), Other::Inactive);
  const double aU = N * (1 - x) - (S - x);
  const double aV = N * (U - x) - V * (S - x);
  offerOffset(-V * aU * (aS - both * aR) - (N - K) * sideDensity * aV,
              (V * (1 - N) - both * (V - N)) * V * aU + (1 - N) * sideDensity * aV, Other::Smaller);
  offerOffset(density * aR - aS, V * (1 - N) - density * (V - N), Other::Inactive);
  return best;
}

// The share of backing that the matte sees in a colour, times full scale: 0 or less is opaque. The
// last two numbers weigh how far the terms may lower each other.
double MatteModelLevel(const Triple& color, const Triple& backing, const MatteModel& model,
                       double fullScale, double reduction, double ratio) {
  const double key = backing[2], keyColor = color[2];
  int own[2];
  for (int i = 0; i < 2; ++i) {
    const int offset = ToInt(Divide(model.gloss * (key - backing[i]), key) * fullScale);
    own[i] = std::max(ToInt(Divide(key * (color[i] - offset) - keyColor * (backing[i] - offset),
                                   key * (fullScale - offset) / fullScale - (backing[i] - offset))),
                      0);
  }
  const int apart = ToInt(Divide(std::abs(double(own[0]) - own[1]), ratio));
  const int common = ToInt(ratio * std::min(own[0], own[1]));
  const double less = ToInt(reduction * std::min(apart, common));
  const double p = std::max(own[0] - less, 0.0), q = std::max(own[1] - less, 0.0);
  const double both = std::min(p, q);
  const double fromP = Divide(keyColor - model.density * p - model.warm * (p - both), key);
  const double fromQ = Divide(keyColor - model.density * q - model.cool * (q - both), key);
  return std::min(fromP, fromQ);
}

// Keeps the backing apart from the other channels and the gloss where the terms make sense.
void NormaliseMatteModel(MatteModel& model) {
  model.s = std::max(model.s, 0.0);
  for (double* other : {&model.p, &model.q}) {
    *other = std::max(std::min(*other, model.s - 0.01), 0.0);
    if (model.s == 0 || model.s == 1 || *other == 0) continue;
    const double limit = -(model.s - *other) / (1 - model.s) / *other;
    model.gloss =
        model.s < 1 ? std::max(model.gloss, limit + 0.01) : std::min(model.gloss, limit - 0.01);
  }
  model.gloss = std::min(model.gloss, 1.0);
  model.density = std::max(model.density, 0.0);
}

// Limits density and gloss so that the backing itself stays clear. The classic matte measures a
// colour by how far the backing's channel exceeds the others times the density, counted from the
// gloss. If nothing of that were left for the backing, all of it would turn opaque.
void KeepBackingClear(const Triple& backing, double& density, double& gloss) {
  constexpr double kKept = 0.25;  // of what there is without density and gloss
  const double other = std::max(backing[0], backing[1]), key = backing[2];
  if (backing == kUnsetColor || key <= other) return;
  const double most = key - kKept * (key - other);
  if (gloss + density * other <= most) return;
  gloss = std::min(gloss, most - other);
  if (other > 0) density = std::min(density, (most - gloss) / other);
}

}  // namespace

bool MainOpaqueSetup(const Triple& color, ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  const Triple backing = controls.GetBackingColorRaw();
  MatteModel model = {.p = backing[0] / fullScale,
                      .q = backing[1] / fullScale,
                      .s = backing[2] / fullScale,
                      .density = controls.GetMatteDensityRaw() / 100.0,
                      .gloss = controls.GetBlackGlossRaw() / 100.0,
                      .cool = controls.GetCoolDensityRaw() / 100.0,
                      .warm = controls.GetWarmDensityRaw() / 100.0};
  const Triple reflected = controls.GetClassicReflectedRaw();
  if (MatteModelLevel(color, backing, model, fullScale, reflected[0] / 100.0,
                      reflected[1] / 100.0) <= 0) {
    return false;
  }

  const double p = color[0] / fullScale, q = color[1] / fullScale, s = color[2] / fullScale;
  const double offsetP = Offset(model.gloss, model.p, model.s);
  const double offsetQ = Offset(model.gloss, model.q, model.s);
  const auto changeQ = SolveOpaqueSample(
      {model.q, model.p, model.s, q, p, s, offsetQ, offsetP, model.cool}, model.density);
  const auto changeP = SolveOpaqueSample(
      {model.p, model.q, model.s, p, q, s, offsetP, offsetQ, model.warm}, model.density);
  const bool useP = changeP && (!changeQ || changeP->cost < changeQ->cost);

  const MatteModel before = model;
  if (const auto& change = useP ? changeP : changeQ) {
    const double own = useP ? model.p : model.q;
    switch (change->what) {
      case Change::Density:
        model.density = change->value;
        break;
      case Change::SideDensity:
        (useP ? model.warm : model.cool) = change->value;
        break;
      case Change::Offset:
        if (model.s != own) model.gloss = change->value * model.s / (model.s - own);
        break;
      case Change::Nothing:
        break;
    }
  }
  NormaliseMatteModel(model);

  const auto pixel = [&](double share) { return ToInt(share * fullScale + 0.5); };
  controls.SetBackingColorRaw(pixel(model.p), pixel(model.q), pixel(model.s));
  SetChanged(controls, Control::MatteDensity, 100, before.density, model.density);
  SetChanged(controls, Control::BlackGloss, 100, before.gloss, model.gloss);
  SetChanged(controls, Control::CoolDensity, 100, before.cool, model.cool);
  SetChanged(controls, Control::WarmDensity, 100, before.warm, model.warm);
  return true;
}

void ClassicOpaqueSetup(const Triple& color, ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  double density = controls.GetClassicMatteDensityRaw() / 100.0;
  double gloss = -fullScale * controls.GetClassicBlackGlossRaw() / 255;
  const int brighter = std::max(color[0], color[1]);

  // Dark colours become opaque by gloss, others by density; the last of each kind is remembered.
  if (brighter <= fullScale / 3.4) {
    if (color[2] - density * brighter > gloss) {
      controls.SetRaw(Control::ClassicAutoGlossColor, color);
    }
  } else if (const double needed = (color[2] - gloss) / brighter; needed > density) {
    density = needed;
    controls.SetRaw(Control::ClassicAutoDensityColor, color);
  }

  // Gloss and density depend on each other, and settle after a few rounds.
  const auto [g0, g1, g2] = controls.GetClassicAutoGlossColorRaw();
  const auto [d0, d1, d2] = controls.GetClassicAutoDensityColorRaw();
  for (int round = 0; round < 25; ++round) {
    gloss = g2 - density * std::max(g0, g1) + 0.9 * fullScale / 255;
    density = Divide(d2 - gloss, std::max(d0, d1)) + 0.009;
  }
  KeepBackingClear(controls.GetBackingColorRaw(), density, gloss);
  controls.SetClassicMatteDensityRawFromDouble(100 * density);
  controls.SetClassicBlackGlossRawFromDouble(-255 * gloss / fullScale);
}

void MonoOpaqueSetup(const Triple& color, ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  const Triple backing = controls.GetBackingColorRaw();
  Triple gloss = controls.GetMonoGlossRaw();
  int best = -1;
  double bestCost = 0, needed = 0;
  for (int i = 0; i < 3; ++i) {
    // A channel in which colour and backing agree can't tell them apart.
    const double apart = std::abs(double(backing[i]) - color[i]) / fullScale;
    if (apart == 0) continue;
    const double cost = std::abs(1 / apart - gloss[i] / 100.0);
    if (best < 0 || cost < bestCost) best = i, bestCost = cost, needed = 100 / apart + 1;
  }
  if (best < 0) return;
  gloss[best] = std::max(gloss[best], ToInt(needed));
  controls.SetRaw(Control::MonoGloss, gloss);
}

}  // namespace kvx
