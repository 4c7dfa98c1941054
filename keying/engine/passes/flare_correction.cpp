// Spill suppression. Light of the backing on the subject shows as an excess of the backing's
// channel over the two others. Each of the two gives an estimate of how much of the colour is such
// light. The smaller one is certain; gates decide how far the larger is believed. That much of the
// backing's colour is then exchanged for the colour of the surroundings. Estimates for 8-bit pixels
// come out of tables; deeper pixels take several divisions each, and are slower for it.

#include <array>
#include <limits>
#include <memory>
#include <optional>

#include "backing_model.h"
#include "color_run.h"
#include "passes.h"
#include "spill_model.h"

namespace kvx {
namespace {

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
    backingLevel = OneForZero(Max(Level(b[2]), LowestBackingLevel(b[0], b[1], b[2])));
    for (int other = 0; other < 2; ++other) {
      blackest[other] = full * (b[2] - b[other]) / OneForZero(b[2]);
      lowest[other] = LowestGloss(b[other], backingLevel, full);
    }
    excess = Max(f[2] - Max(f[0], f[1]), 0.0);
  }

  // How bright a value of the backing's channel counts.
  double Level(double value) const { return value * white + grey * Min(value, full - value); }

  double full, white, grey, black, cool, warm, strength;
  double b[3], f[3];  // backing and surroundings, in role order
  double backingLevel;
  double blackest[2];  // how far black balance can raise the floor under P and Q
  double lowest[2];    // how far it can lower them
  double excess;       // of the surroundings' own light in the backing's channel
};

// The part of the backing in a colour, told from one of the other channels; 1 for the backing
// itself.
inline double FlareShare(double other, double level, double clearness, int role,
                         const FlareSettings& set) {
  const double floor =
      Max(double(int32_t(clearness * set.black * set.blackest[role])), set.lowest[role]);
  const double backing = set.b[role] - floor;
  const double span = (set.full - floor) * set.backingLevel / set.full - backing;
  const double rest = (set.backingLevel * (other - floor) - level * backing) / OneForZero(span);
  // The upper limit is beyond all that matters, and fits an int32_t.
  return (level - int32_t(Limit(rest, 0.0, 1e6))) / set.backingLevel;
}

// Tables of FlareShare for 8-bit pixels. They don't know the matte, which only matters with black
// balance.
struct ShareTables {
  ShareTables(WorkerPool& workers, const FlareSettings& set) {
    const auto share = [&](double other, double s, int role) {
      return FlareShare(other, set.Level(s), 0, role, set);
    };
    PairTable<double>::FillTwo(
        workers, byP, [&](double p, double s) { return share(p, s, 0); }, byQ,
        [&](double q, double s) { return share(q, s, 1); });
  }

  PairTable<double> byP, byQ;

  // The results for nearly black pixels, which clean backing leaves, and of which many shots
  // consist mostly. The index is made of the lower four bits of p, q and s, the entry of their
  // results, from the lowest byte up.
  static constexpr int kDark = 16;
  std::array<uint32_t, kDark * kDark * kDark> dark;
};

// Takes a run of pixels through the pass.
template <typename T>
class FlareCorrector {
 public:
  FlareCorrector(const FlareSettings& settings, const ShareTables* tables)
      : set_(settings), tables_(tables) {
    isWhole_ = IsByte(set_.strength);
    for (int role = 0; role < 3; ++role) isWhole_ &= IsByte(set_.b[role]) && IsByte(set_.f[role]);
  }

  void Run(const T* p, const T* q, const T* s, const T* opacity, T* outP, T* outQ, T* outS) {
    if constexpr (sizeof(T) == 1) {
      if (tables_ && IsDark(p, q, s)) return LookUpDark(p, q, s, outP, outQ, outS);
    }
    Compute(p, q, s, opacity, outP, outQ, outS);
  }

  // The same without the table of dark pixels, which is filled by this function.
  void Compute(const T* p, const T* q, const T* s, const T* opacity, T* outP, T* outQ, T* outS) {
    Share(p, q, s, opacity);
    Weigh();
    int32_t highest = 0;
    for (int i = 0; i < kRun; ++i) highest = Max(highest, Max(sure_[i], likely_[i]));
    if (highest == 0) {
      Cap(p, q, s, outP, outQ, outS);
    } else if (sizeof(T) == 1 && isWhole_ && highest <= 255) {
      ExchangeBytes(p, q, s, outP, outQ, outS);
    } else {
      Exchange(p, q, s, outP, outQ, outS);
    }
  }

 private:
  static bool IsByte(double value) { return value >= 0 && value <= 255; }

  static bool IsDark(const T* p, const T* q, const T* s) {
    uint8_t bits = 0;
    for (int i = 0; i < kRun; ++i) bits |= p[i] | q[i] | s[i];
    return bits < ShareTables::kDark;
  }

  void LookUpDark(const T* p, const T* q, const T* s, T* __restrict outP, T* __restrict outQ,
                  T* __restrict outS) const {
    uint16_t places[kRun];
    uint32_t colors[kRun];
    for (int i = 0; i < kRun; ++i) places[i] = static_cast<uint16_t>(p[i] | q[i] << 4 | s[i] << 8);
#pragma GCC unroll 16
    for (int i = 0; i < kRun; ++i) colors[i] = tables_->dark[places[i]];
    for (int i = 0; i < kRun; ++i) outP[i] = static_cast<T>(colors[i]);
    for (int i = 0; i < kRun; ++i) outQ[i] = static_cast<T>(colors[i] >> 8);
    for (int i = 0; i < kRun; ++i) outS[i] = static_cast<T>(colors[i] >> 16);
  }

  void Share(const T* p, const T* q, const T* s, const T* opacity) {
    if constexpr (sizeof(T) == 1) {
      if (tables_) {
        tables_->byP.Look(p, s, shareP_);
        tables_->byQ.Look(q, s, shareQ_);
        return;
      }
    }
    const FlareSettings set = set_;
    for (int i = 0; i < kRun; ++i) {
      const double level = set.Level(s[i]), clearness = (set.full - opacity[i]) / set.full;
      shareP_[i] = FlareShare(p[i], level, clearness, 0, set);
      shareQ_[i] = FlareShare(q[i], level, clearness, 1, set);
    }
  }

  // Lower and upper estimate of the spill in each pixel, in component units. Shares are far from
  // the limits of an int32_t.
  void Weigh() {
    const double full = set_.full, cool = set_.cool, warm = set_.warm;
    const int32_t most = int32_t(full);
    for (int i = 0; i < kRun; ++i) {
      const double byP = shareP_[i], byQ = shareQ_[i];
      const double less = Min(byP, byQ), more = Max(byP, byQ);
      const double gate = byP > byQ ? cool : warm;
      sure_[i] = int32_t(full * less);
      likely_[i] = int32_t(Limit(full * (less + gate * (more - less)), -1e9, 1e9));
    }
    for (int i = 0; i < kRun; ++i) {
      sure_[i] = Max(sure_[i], 0);
      likely_[i] = Limit(likely_[i], 0, most);
    }
  }

  // For pixels without the backing's light. S may exceed P and Q no further than in the
  // surroundings.
  void Cap(const T* p, const T* q, const T* s, T* __restrict outP, T* __restrict outQ,
           T* __restrict outS) const {
    const int32_t excess = int32_t(Min(set_.excess, set_.full));
    std::copy_n(p, kRun, outP);
    std::copy_n(q, kRun, outQ);
    for (int i = 0; i < kRun; ++i)
      outS[i] = static_cast<T>(Min<int32_t>(s[i], excess + Max(p[i], q[i])));
  }

  // Takes what is sure of the backing's colour out of P and Q, what is likely out of S, and puts
  // the colour of the surroundings in its place. The pixel's own colour is what exceeds the sure
  // part. All numbers are whole.
  void Exchange(const T* p, const T* q, const T* s, T* __restrict outP, T* __restrict outQ,
                T* __restrict outS) const {
    const FlareSettings set = set_;
    const double full = set.full;
    for (int i = 0; i < kRun; ++i) {
      const double x0 = p[i], x1 = q[i], x2 = s[i], sure = sure_[i], likely = likely_[i];
      const double own = Max(Max(full * x0 - sure * set.b[0], full * x1 - sure * set.b[1]),
                             Max(full * x2 - sure * set.b[2], 0.0));
      const double taken =
          int32_t(Limit((likely * set.strength + (100 - set.strength) * sure) / 100, -2e9, 2e9));
      const double y0 = x0 * (taken * set.f[0] + own) / OneForZero(sure * set.b[0] + own);
      const double y1 = x1 * (taken * set.f[1] + own) / OneForZero(sure * set.b[1] + own);
      const double y2 = x2 * (taken * set.f[2] + own) / OneForZero(likely * set.b[2] + own);

      const int32_t z0 = int32_t(Limit(y0, 0.0, full)), z1 = int32_t(Limit(y1, 0.0, full));
      const double cap = set.excess + Max(z0, z1) - Min(likely - sure, 0.0);
      outP[i] = static_cast<T>(z0);
      outQ[i] = static_cast<T>(z1);
      outS[i] = static_cast<T>(int32_t(Limit(Min(y2, cap), 0.0, full)));
    }
  }

  // color * taken / given, truncated; any number above 255 for larger results. The floating-point
  // quotient, made slightly smaller, is right or one too small: integers decide.
  static int32_t Quotient(int32_t color, int32_t taken, int32_t given) {
    const int32_t product = color * taken;
    const int32_t near = int32_t(Min(float(product) / float(given) * 0.999999f, 256.0f));
    return near + (product - near * given >= given);
  }

  // Like Exchange, for numbers whose products fit 32 bits. Numbers of one size fill the registers
  // best: bytes are widened before and packed afterwards.
  void ExchangeBytes(const T* p, const T* q, const T* s, T* __restrict outP, T* __restrict outQ,
                     T* __restrict outS) const {
    const int32_t b0 = int32_t(set_.b[0]), b1 = int32_t(set_.b[1]), b2 = int32_t(set_.b[2]);
    const int32_t f0 = int32_t(set_.f[0]), f1 = int32_t(set_.f[1]), f2 = int32_t(set_.f[2]);
    const int32_t strength = int32_t(set_.strength), excess = int32_t(set_.excess);
    alignas(64) int32_t x[3][kRun];
    std::copy_n(p, kRun, x[0]);
    std::copy_n(q, kRun, x[1]);
    std::copy_n(s, kRun, x[2]);
    for (int i = 0; i < kRun; ++i) {
      const int32_t x0 = x[0][i], x1 = x[1][i], x2 = x[2][i], sure = sure_[i], likely = likely_[i];
      const int32_t own =
          Max(Max(255 * x0 - sure * b0, 255 * x1 - sure * b1), Max(255 * x2 - sure * b2, 0));
      const int32_t taken = (likely * strength + (100 - strength) * sure) / 100;
      const int32_t z0 = Min(Quotient(x0, taken * f0 + own, Max(sure * b0 + own, 1)), 255);
      const int32_t z1 = Min(Quotient(x1, taken * f1 + own, Max(sure * b1 + own, 1)), 255);
      const int32_t z2 = Quotient(x2, taken * f2 + own, Max(likely * b2 + own, 1));
      x[0][i] = z0;
      x[1][i] = z1;
      x[2][i] = Min(z2, Min(excess + Max(z0, z1) - Min(likely - sure, 0), 255));
    }
    for (int i = 0; i < kRun; ++i) outP[i] = static_cast<T>(x[0][i]);
    for (int i = 0; i < kRun; ++i) outQ[i] = static_cast<T>(x[1][i]);
    for (int i = 0; i < kRun; ++i) outS[i] = static_cast<T>(x[2][i]);
  }

  const FlareSettings& set_;
  const ShareTables* const tables_;
  bool isWhole_;  // all numbers are in the range of 8-bit pixels
  alignas(64) double shareP_[kRun], shareQ_[kRun];
  alignas(64) int32_t sure_[kRun], likely_[kRun];
};

KVX_WIDE_VECTORS void FillDark(const FlareSettings& settings, ShareTables& tables) {
  FlareCorrector<uint8_t> corrector(settings, &tables);
  uint8_t p[kRun], q[kRun], s[kRun], outP[kRun], outQ[kRun], outS[kRun];
  for (size_t first = 0; first < tables.dark.size(); first += kRun) {
    for (size_t i = 0; i < kRun; ++i) {
      p[i] = (first + i) & 15;
      q[i] = (first + i) >> 4 & 15;
      s[i] = static_cast<uint8_t>((first + i) >> 8);
    }
    corrector.Compute(p, q, s, nullptr, outP, outQ, outS);
    for (size_t i = 0; i < kRun; ++i)
      tables.dark[first + i] = outP[i] | outQ[i] << 8 | outS[i] << 16;
  }
}

}  // namespace

void FlareCorrectPass(const PassContext& pass, const KelImg& input, const KelImg& matte,
                      const KelImg* clear, const KelImg& output) {
  WithComponentType(input, [&](auto zero) {
    using T = decltype(zero);
    const Pixels<const T> source(input), mattes(matte);
    const Pixels<T> result(output);
    const int colorIndex = pass.controls.GetColorIndex(), alpha = GetChannelOffsets(output).a;
    const RoleOffsets from = GetRoleOffsets(input, colorIndex);
    const RoleOffsets to = GetRoleOffsets(output, colorIndex);
    const FlareSettings settings(pass.controls, pass.maxValue);
    std::shared_ptr<ShareTables> tables;
    if (sizeof(T) == 1 && settings.black == 0) {
      tables = std::make_shared<ShareTables>(pass.workers, settings);
      FillDark(settings, *tables);
    }
    const auto correct = [=, region = clear ? std::optional(*clear) : std::nullopt,
                          width = pass.width](int first, int last) {
      ColorRun<T> colors, opacity, corrected;
      FlareCorrector<T> corrector(settings, tables.get());
      corrected.Fill(alpha, std::numeric_limits<T>::max());
      for (int y = first; y < last; ++y) {
        ForRuns(width, [&](int x, int count) {
          colors.Load(source, x, y, count);
          if (!tables) opacity.Load(mattes, x, y, count);
          corrector.Run(colors[from.p], colors[from.q], colors[from.s], opacity[0], corrected[to.p],
                        corrected[to.q], corrected[to.s]);
          if (region) {
            const Region cleared(*region);
            const uint8_t* bits = cleared.Row(y);
            for (int i = 0; i < count; ++i) {
              if (!cleared.Test(bits, x + i)) continue;
              corrected[to.p][i] = colors[from.p][i];
              corrected[to.q][i] = colors[from.q][i];
              corrected[to.s][i] = colors[from.s][i];
            }
          }
          corrected.Store(result, x, y, count);
        });
      }
    };
    pass.workers.ForRowsLater(pass.height, correct);
  });
}

}  // namespace kvx
