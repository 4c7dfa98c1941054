// Rows of levels from rows of pixels, then the processed foreground and the matte from these. A
// pixel's level says how much of it is backing: full scale where it is clean, 0 on the subject,
// less where the subject is more than opaque.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <optional>
#include <type_traits>
#include <vector>

#include "backing_model.h"
#include "color_run.h"
#include "pass_context.h"

namespace kvx {

// Levels reach up to half of full scale squared.
template <typename T>
using LevelOf = std::conditional_t<sizeof(T) == 1, int16_t, int32_t>;

template <typename T>
constexpr int kFull = std::numeric_limits<T>::max();

template <typename T>
constexpr int kLevelLimit = kFull<T>*(int64_t{kFull<T>}) / 2;

template <typename T>
LevelOf<T> LevelFor(double fraction) {
  return static_cast<LevelOf<T>>(static_cast<int32_t>(kFull<T> * fraction));
}

// Tables of the levels of 8-bit pixels before one backing colour, told from P and S, and from Q and
// S. The smaller level holds.
struct LevelTables {
  LevelTables(WorkerPool& workers, const Backing& back, const MatteSettings& set) {
    const auto level = [&](double hue, double s) {
      return LevelFor<uint8_t>(BackingFractionByOne(hue, s, back, set));
    };
    PairTable<int16_t>::FillTwo(
        workers, byP,
        [&](double p, double s) {
          return level(back.Hue(p, s, back.p, back.glossP, back.spanP), s);
        },
        byQ,
        [&](double q, double s) {
          return level(back.Hue(q, s, back.q, back.glossQ, back.spanQ), s);
        });
  }

  PairTable<int16_t> byP, byQ;
};

// The images and settings that all rows of a frame share.
template <typename T>
struct Shot {
  Shot(const PassContext& pass, const KelImg& foregroundImage, const KelImg& referenceImage)
      : width(pass.width),
        height(pass.height),
        colorIndex(pass.controls.GetColorIndex()),
        foreground(foregroundImage),
        reference(referenceImage),
        at(GetRoleOffsets(foregroundImage, colorIndex)),
        referenceAt(GetRoleOffsets(referenceImage, colorIndex)),
        hasReference(pass.controls.GetScreenCorrect() || pass.controls.GetCleanPlate()),
        isMono(pass.controls.GetMono()),
        settings(pass.controls, pass.maxValue),
        color(pass.controls.GetBackingColorRaw()),
        backing(color[0], color[1], color[2], settings),
        monoDensity(pass.controls.GetMonoDensityRaw()),
        monoGloss(pass.controls.GetMonoGlossRaw()),
        veiling(pass.controls.GetVeilingRaw()) {
    if constexpr (sizeof(T) == 1) {
      if (!hasReference && !isMono && settings.cool == 0 && settings.warm == 0)
        tables.emplace(pass.workers, backing, settings);
    }
  }

  const int width, height, colorIndex;
  const Pixels<const T> foreground, reference;
  const RoleOffsets at, referenceAt;
  const bool hasReference, isMono;
  const MatteSettings settings;
  const Triple color;
  const Backing backing;
  const Triple monoDensity, monoGloss, veiling;
  std::optional<LevelTables> tables;
};

template <typename T>
class Levels {
 public:
  using Level = LevelOf<T>;

  explicit Levels(const Shot<T>& shot) : shot_(shot), row_(shot.width + kRun) {}

  KVX_WIDE_VECTORS const Level* Row(int y) {
    ForRuns(shot_.width, [&](int x, int count) {
      Level* const level = row_.data() + x;
      colors_.Load(shot_.foreground, x, y, count);
      if (shot_.hasReference) references_.Load(shot_.reference, x, y, count);
      const T *p = colors_[shot_.at.p], *q = colors_[shot_.at.q], *s = colors_[shot_.at.s];
      if (shot_.isMono) {
        FromGrey(p, q, s, level);
      } else if (shot_.hasReference) {
        FromReference(p, q, s, shot_.settings, level);
      } else {
        FromBacking(p, q, s, shot_.settings, level);
      }
    });
    return row_.data();
  }

 private:
  void FromBacking(const T* p, const T* q, const T* s, MatteSettings set,
                   Level* __restrict level) const {
    if constexpr (sizeof(T) == 1) {
      if (shot_.tables) {
        Level byQ[kRun];
        shot_.tables->byP.Look(p, s, level);
        shot_.tables->byQ.Look(q, s, byQ);
        for (int i = 0; i < kRun; ++i) level[i] = Min(level[i], byQ[i]);
        return;
      }
    }
    const Backing backing = shot_.backing;
    for (int i = 0; i < kRun; ++i)
      level[i] = LevelFor<T>(BackingFraction(p[i], q[i], s[i], backing, set));
  }

  void FromReference(const T* p, const T* q, const T* s, MatteSettings set,
                     Level* __restrict level) const {
    const RoleOffsets at = shot_.referenceAt;
    const T *backP = references_[at.p], *backQ = references_[at.q], *backS = references_[at.s];
    for (int i = 0; i < kRun; ++i)
      level[i] = LevelFor<T>(
          BackingFraction(p[i], q[i], s[i], Backing(backP[i], backQ[i], backS[i], set), set));
  }

  // A black, white or grey backing has no channel that stands out: what counts is the distance.
  void FromGrey(const T* p, const T* q, const T* s, Level* __restrict level) const {
    constexpr double kLimit = kLevelLimit<T>;
    const RoleOffsets at = shot_.referenceAt;
    const int places[] = {at.p, at.q, at.s};
    const T* const colors[] = {p, q, s};
    double least[kRun];
    std::fill_n(least, kRun, kLimit);
    for (int role = 0; role < 3; ++role) {
      const double density = shot_.monoDensity[role] / 100.0, gloss = shot_.monoGloss[role] / 100.0;
      for (int i = 0; i < kRun; ++i) {
        const double backing =
            shot_.hasReference ? references_[places[role]][i] : shot_.color[role];
        const double distance = std::abs(colors[role][i] - backing);
        least[i] = Min(least[i], density * (kFull<T> - gloss * distance));
      }
    }
    for (int i = 0; i < kRun; ++i) level[i] = static_cast<Level>(int32_t(Max(least[i], -kLimit)));
  }

  const Shot<T>& shot_;
  std::vector<Level> row_;
  ColorRun<T> colors_, references_;
};

// The foreground less the backing in proportion to the levels.
template <typename T>
class ForegroundWriter {
 public:
  ForegroundWriter(const Shot<T>& shot, const KelImg& processed, const KelImg* clear)
      : shot_(shot),
        output_(processed),
        to_(GetRoleOffsets(processed, shot.colorIndex)),
        clear_(clear) {
    result_.Fill(GetChannelOffsets(processed).a, kFull<T>);
    for (int role = 0; role < 3; ++role)
      std::fill_n(backing_[role], kRun, static_cast<float>(shot.color[role]));
  }

  KVX_WIDE_VECTORS void Write(int y, const LevelOf<T>* levels) {
    const RoleOffsets at = shot_.at, backAt = shot_.referenceAt;
    ForRuns(shot_.width, [&](int x, int count) {
      colors_.Load(shot_.foreground, x, y, count);
      if (shot_.hasReference) {
        references_.Load(shot_.reference, x, y, count);
        std::copy_n(references_[backAt.p], kRun, backing_[0]);
        std::copy_n(references_[backAt.q], kRun, backing_[1]);
        std::copy_n(references_[backAt.s], kRun, backing_[2]);
      }
      LevelOf<T> highest = 0;
      for (int i = 0; i < kRun; ++i) highest = Max(highest, levels[x + i]);
      highest_ = highest;
      Subtract(0, colors_[at.p], levels + x, result_[to_.p]);
      Subtract(1, colors_[at.q], levels + x, result_[to_.q]);
      Subtract(2, colors_[at.s], levels + x, result_[to_.s]);
      if (clear_) {
        const Region region(*clear_);
        const uint8_t* bits = region.Row(y);
        for (int i = 0; i < count; ++i)
          if (region.Test(bits, x + i))
            result_[to_.p][i] = result_[to_.q][i] = result_[to_.s][i] = 0;
      }
      result_.Store(output_, x, y, count);
    });
  }

 private:
  void Subtract(int role, const T* color, const LevelOf<T>* level, T* __restrict rest) const {
    // Level times backing nearly always is a product of two components.
    const int constant = shot_.color[role];
    if (!shot_.hasReference && shot_.veiling[role] == 100 && constant >= 0 &&
        constant <= kFull<T> && int64_t{highest_} * constant <= int64_t{kFull<T>} * kFull<T>) {
      using Whole = Product<T>;
      constexpr int kBits = 8 * sizeof(T);
      const Whole factor = static_cast<Whole>(constant);
      for (int i = 0; i < kRun; ++i) {
        // Rounded up, as the rest is cut: by the same steps as in Scale.
        const Whole cleared = static_cast<Whole>(Max<LevelOf<T>>(level[i], 0));
        const Whole whole = static_cast<Whole>(cleared * factor + kFull<T> - 1);
        const Whole share = static_cast<Whole>(whole + 1 + (whole >> kBits)) >> kBits;
        rest[i] = static_cast<T>(color[i] - Min<Whole>(color[i], share));
      }
      return;
    }
    const float* const backing = backing_[role];
    // Slightly less than the exact factor: a share that rounding lifts above a whole number would
    // cost the rest one more unit.
    const double part = (1 - 0x1p-40) * shot_.veiling[role] / (100.0 * kFull<T>);
    for (int i = 0; i < kRun; ++i) {
      const double share = double(Max<int32_t>(level[i], 0)) * backing[i] * part;
      rest[i] = static_cast<T>(int32_t(Limit(color[i] - share, 0.0, double(kFull<T>))));
    }
  }

  const Shot<T>& shot_;
  const Pixels<T> output_;
  const RoleOffsets to_;
  const KelImg* const clear_;
  ColorRun<T> colors_, references_, result_;
  alignas(64) float backing_[3][kRun];
  LevelOf<T> highest_ = 0;  // of the run
};

// Full scale less the levels; 0 in the clear region (null: none).
template <typename T>
void WriteMatte(const Shot<T>& shot, int y, const LevelOf<T>* levels, const KelImg& matte,
                const KelImg* clear) {
  const Pixels<T> output(matte);
  ColorRun<T> opacity;
  ForRuns(shot.width, [&](int x, int count) {
    for (int i = 0; i < kRun; ++i)
      opacity[0][i] = static_cast<T>(kFull<T> - Limit<int32_t>(levels[x + i], 0, kFull<T>));
    if (clear) {
      const Region region(*clear);
      const uint8_t* bits = region.Row(y);
      for (int i = 0; i < count; ++i)
        if (region.Test(bits, x + i)) opacity[0][i] = 0;
    }
    opacity.Store(output, x, y, count);
  });
}

}  // namespace kvx
