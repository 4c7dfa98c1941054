// Light of the backing on the subject shows as an excess of the backing's channel over the two
// others. Each of the two gives a guess at how much of the colour is such light. The smaller one is
// certain; gates decide how far the larger is believed. That much of the backing's colour is then
// exchanged for the colour of the surroundings.

#include <limits>

#include "backing_model.h"
#include "color_run.h"
#include "passes.h"

namespace kvx {
namespace {

constexpr double OneForZero(double divisor) { return divisor == 0 ? 1 : divisor; }

struct FlareSettings {
  FlareSettings(const ControlTable& controls, int maxValue)
      : full(maxValue),
        white(controls.GetWhiteBalanceRaw() / 100.0),
        grey(controls.GetGrayBalanceRaw() / 100.0),
        black(controls.GetBlackBalanceRaw() / 100.0),
        cool(controls.GetGate1Raw() / 100.0),
        warm(controls.GetGate2Raw() / 100.0),
        strength(controls.GetFlareStrengthRaw()) {
    const Triple backing = controls.GetBackingColorRaw(), reflected = controls.GetReflectedRaw();
    std::ranges::copy(backing, b);
    std::ranges::copy(reflected, f);
    backingLevel = OneForZero(Level(b[2]));
    for (int other = 0; other < 2; ++other)
      blackest[other] = full * (b[2] - b[other]) / OneForZero(b[2]);
    excess = Max(f[2] - Max(f[0], f[1]), 0.0);
  }

  // How bright a value of the backing's channel counts.
  double Level(double value) const { return value * white + grey * Min(value, full - value); }

  double full, white, grey, black, cool, warm, strength;
  double b[3], f[3];  // backing and surroundings, in role order
  double backingLevel;
  double blackest[2];  // how far black balance can raise the floor under P and Q
  double excess;       // of the surroundings' own light in the backing's channel
};

// The part of the backing in a colour, told from one of the other channels; 1 for the backing
// itself.
inline double FlareShare(double other, double level, double clearness, int role,
                         const FlareSettings& set) {
  const double floor = int32_t(clearness * set.black * set.blackest[role]);
  const double backing = set.b[role] - floor;
  const double span = (set.full - floor) * set.backingLevel / set.full - backing;
  const double rest = (set.backingLevel * (other - floor) - level * backing) / OneForZero(span);
  // Beyond this nothing changes any more, and it is still an integer.
  return (level - Max(int32_t(Limit(rest, -1e9, 1e9)), 0)) / set.backingLevel;
}

template <typename T>
void Correct(const T* p, const T* q, const T* s, const T* opacity, const FlareSettings& set,
             T* __restrict outP, T* __restrict outQ, T* __restrict outS) {
  const double full = set.full;
  for (int i = 0; i < kRun; ++i) {
    const double x0 = p[i], x1 = q[i], x2 = s[i];
    const double level = set.Level(x2), clearness = (full - opacity[i]) / full;
    const double shareP = FlareShare(x0, level, clearness, 0, set);
    const double shareQ = FlareShare(x1, level, clearness, 1, set);
    const double sure = Min(shareP, shareQ);
    const double likely =
        Limit(sure + set.cool * Max(shareP - shareQ, 0.0) + set.warm * Max(shareQ - shareP, 0.0),
              -full / 2, full / 2);

    // From here on all numbers are whole.
    const double most = int32_t(Limit(full * likely, 0.0, full));
    const double least = int32_t(Limit(full * sure, 0.0, 1e9));
    const double own = Max(Max(full * x0 - least * set.b[0], full * x1 - least * set.b[1]),
                           Max(full * x2 - least * set.b[2], 0.0));
    const double taken = int32_t((most * set.strength + (100 - set.strength) * least) / 100);
    const double y0 = x0 * (taken * set.f[0] + own) / OneForZero(least * set.b[0] + own);
    const double y1 = x1 * (taken * set.f[1] + own) / OneForZero(least * set.b[1] + own);
    const double y2 = x2 * (taken * set.f[2] + own) / OneForZero(most * set.b[2] + own);

    const int32_t z0 = int32_t(Limit(y0, 0.0, full)), z1 = int32_t(Limit(y1, 0.0, full));
    // The backing's channel may exceed the others no further than in the surroundings.
    const double cap = set.excess + Max(z0, z1) - Min(most - least, 0.0);
    outP[i] = static_cast<T>(z0);
    outQ[i] = static_cast<T>(z1);
    outS[i] = static_cast<T>(int32_t(Limit(Min(y2, cap), 0.0, full)));
  }
}

}  // namespace

void FlareCorrectPass(const PassContext& pass, const KelImg& input, const KelImg& matte,
                      const KelImg* clear, const KelImg& output) {
  WithComponentType(input, [&](auto zero) {
    using T = decltype(zero);
    const Pixels<const T> source(input), mattes(matte);
    const Pixels<T> result(output);
    const int colorIndex = pass.controls.GetColorIndex();
    const RoleOffsets from = GetRoleOffsets(input, colorIndex),
                      to = GetRoleOffsets(output, colorIndex);
    const FlareSettings settings(pass.controls, pass.maxValue);
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      ColorRun<T> colors, opacity, corrected;
      corrected.Fill(GetChannelOffsets(output).a, pass.maxValue);
      for (int y = first; y < last; ++y) {
        ForRuns(pass.width, [&](int x, int count) {
          colors.Load(source, x, y, count);
          opacity.Load(mattes, x, y, count);
          Correct(colors[from.p], colors[from.q], colors[from.s], opacity[0], settings,
                  corrected[to.p], corrected[to.q], corrected[to.s]);
          if (clear) {
            const Region region(*clear);
            const uint8_t* bits = region.Row(y);
            for (int i = 0; i < count; ++i) {
              if (!region.Test(bits, x + i)) continue;
              corrected[to.p][i] = colors[from.p][i];
              corrected[to.q][i] = colors[from.q][i];
              corrected[to.s][i] = colors[from.s][i];
            }
          }
          corrected.Store(result, x, y, count);
        });
      }
    });
  });
}

}  // namespace kvx
