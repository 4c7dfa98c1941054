// The linear colour-difference keyer. A pixel's clearness is the part of it that is backing: 1
// where that is clean, 0 on the subject. All steps but the shrink and the blur of the matte concern
// one pixel alone: the fast render takes each run of pixels through them at once, the full render
// puts the clearness and the colours into planes in between. Each step wants whole numbers of the
// one before, in 8 bits as in 16: that is what the time goes into.

#include <cmath>
#include <limits>
#include <vector>

#include "backing_model.h"
#include "classic_planes.h"
#include "color_run.h"
#include "conform.h"
#include "image_utils.h"
#include "log.h"
#include "passes.h"

namespace kvx {
namespace {

// The controls as the factors that the steps calculate with. With its control at 0, gate1 is 1 and
// gate2 0.5; at 300 both are 0. A white balance of 50 gives 0.5, one of 125 gives 1.
struct ClassicSettings {
  ClassicSettings(const ControlTable& controls, int maxValue)
      : full(maxValue),
        density(controls.GetClassicMatteDensityRaw() / 100.0),
        gloss(controls.GetClassicBlackGlossRaw() * full / -255),
        warm(1 - controls.GetClassicWarmDensityRaw() / 100.0),
        cool(1 - controls.GetClassicCoolDensityRaw() / 100.0),
        white((controls.GetClassicWhiteBalanceRaw() - 50.0) / 150.0 + 0.5),
        grey(controls.GetClassicGrayBalanceRaw() / 100.0),
        black(controls.GetClassicBlackBalanceRaw() / 100.0),
        gate1(2 * (1 - (controls.GetClassicGate1Raw() + 300.0) / 600.0)),
        gate2(1 - (controls.GetClassicGate2Raw() + 300.0) / 600.0),
        cleanUp(controls.GetClassicCleanUpRaw() / 100.0),
        threshold(controls.GetClassicCUThresholdRaw() / full),
        suppressesFlare(controls.SuppressesSpill()),
        cleansUp(controls.GetCleanup()),
        isOpaque(controls.GetNoOutputMatte()) {
    std::ranges::copy(controls.GetBackingColorRaw(), backing);
    std::ranges::copy(controls.GetClassicReflectedRaw(), reflected);
    for (int role = 0; role < 3; ++role) veiling[role] = controls.GetClassicVeiling()[role] / 100.0;
  }

  // full has to stay the first member: members are initialised in this order, and gloss and
  // threshold are calculated from it.
  double full, density, gloss, warm, cool;
  double white, grey, black, gate1, gate2;
  double cleanUp, threshold;
  bool suppressesFlare, cleansUp;
  bool isOpaque;                                // the output holds the colours alone
  double backing[3], reflected[3], veiling[3];  // in role order
};

// The state of a run of pixels on its way. Colours are whole numbers.
struct ClassicRun {
  // The steps go through all kRun places even when a run at the end of a row is shorter. The zeros
  // give the places beyond its count a defined value.
  alignas(64) double color[3][kRun] = {};
  alignas(64) double backing[3][kRun] = {};
  alignas(64) double clearness[kRun] = {};
};

// Compares how far the key channel stands above each of the two others with how far it does in the
// backing, and takes the lower ratio. With a backing of 30, 60, 200, density 1, no gloss, and warm
// and cool at 0, a pixel of 30, 60, 115 has 85 / 170 = 0.5 and 55 / 140 = 0.393, so its clearness
// is 0.393.
void PullClearness(const ClassicSettings& settings, ClassicRun& run) {
  // The loop writes doubles through `run`, which might overlap a referenced struct; a local copy
  // lets the compiler keep the factors in registers.
  const ClassicSettings set = settings;
  for (int i = 0; i < kRun; ++i) {
    // The lower limits, 10 here and 1 for the spans, keep the divisions below from dividing by
    // zero on dark or grey backing.
    const double backing = Max(run.backing[2][i] - set.gloss, 10.0);
    const double spanP = Max(backing - set.density * run.backing[0][i], 1.0);
    const double spanQ = Max(backing - set.density * run.backing[1][i], 1.0);
    const double key = Max(run.color[2][i] - set.gloss, 0.0);
    const double byP = (key - set.density * run.color[0][i]) / spanP;
    const double byQ = (key - set.density * run.color[1][i]) / spanQ;
    double clearness = Min(byP, byQ);
    // Lifts the clearness towards the higher ratio: with byP 0.5, byQ 0.8 and warm 0.9, 0.72
    // exceeds 0.5, and 1.02 * 0.72 = 0.734 is taken. With its control at 100, warm is 0 and this
    // has no effect.
    clearness = set.warm * byQ > clearness ? 1.02 * set.warm * byQ : clearness;
    clearness = set.cool * byP > clearness ? 1.02 * set.cool * byP : clearness;
    // At most the key channel's own share of the backing. That may be above 1 where a pixel is
    // brighter than the backing, and SubtractBacking() counts on this.
    run.clearness[i] = Min(Max(clearness, 0.0), key / backing);
  }
}

// Takes from each colour the part of the backing that shows through: at clearness 0.5, full
// veiling and a backing of 200, a key channel of 115 becomes 15.
void SubtractBacking(const ClassicSettings& set, ClassicRun& run) {
  const double full = set.full;
  for (int role = 0; role < 3; ++role) {
    const double veiling = set.veiling[role];
    for (int i = 0; i < kRun; ++i) {
      const double backing = std::trunc(run.backing[role][i] * veiling + kHair);
      run.color[role][i] =
          std::trunc(Limit(run.color[role][i] - backing * run.clearness[i] + kHair, 0.0, full));
    }
  }
  // Limited only after the colours are done: a key channel of 220 over a backing of 200 has
  // clearness 1.1 and so becomes 0, where a limit of 1 would have left 20.
  for (double& clearness : run.clearness) clearness = Min(clearness, 1.0);
}

// Exchanges the excess of the backing's channel over the two others for the light of the
// surroundings.
void SuppressFlare(const ClassicSettings& settings, ClassicRun& run) {
  const ClassicSettings set = settings;
  const double key = OneForZero(set.backing[2]);
  // Counts only when the reflected light itself leans towards the backing's channel; for grey
  // light it is 0.
  const double excess = Max(set.reflected[2] - Max(set.reflected[0], set.reflected[1]), 0.0);
  const double changeS = (set.reflected[2] + excess - set.backing[2]) / key;
  const double takeS = set.reflected[2] / key;
  const double changeP = (set.reflected[0] - set.backing[0]) / key;
  const double changeQ = (set.reflected[1] - set.backing[1]) / key;
  for (int i = 0; i < kRun; ++i) {
    const double p = run.color[0][i], q = run.color[1][i], s = run.color[2][i];
    // The key channel's light as the balances weigh it. The grey part is strongest at half of full
    // scale and 0 at both ends; the black part is strongest in dark, opaque pixels and fades as
    // they become clear.
    const double level = Max(s * set.white + set.grey * Min(s, set.full - s) +
                                 set.black * (set.full - s - run.clearness[i] * set.full),
                             0.0);
    // One of p and q is the lower, so at least one gate term is 0: gate1 acts where q is higher,
    // gate2 where p is.
    const double low = Min(p, q);
    const double flare = Max(level - low - set.gate1 * (q - low) - set.gate2 * (p - low), 0.0);
    const double sure = Max(level - Max(p, q), 0.0);
    // For a pixel of 50, 80, 200 with level 200 and gate1 1, flare is 200 - 50 - 30 = 120 and sure
    // is 120. With a backing of 30, 60, 200 and reflected light of 100, 100, 100, changeS is -0.5
    // and takeS 0.5, so s falls to 80; q rises by 120 * 0.2 to 104, p by 120 * 0.35 to 92.
    run.color[2][i] = std::trunc(Limit(s + flare * changeS - sure * takeS + kHair, 0.0, set.full));
    run.color[1][i] = std::trunc(Limit(q + sure * changeQ + kHair, 0.0, set.full));
    run.color[0][i] = std::trunc(Limit(p + sure * changeP + kHair, 0.0, set.full));
  }
}

// Makes what is clearer than the threshold clearer still, and darkens its colour to match. With
// threshold 0.1 and cleanUp 1, a clearness of 0.6 gives removed = 0.5: the colours are halved and
// the clearness becomes 0.8. At or below the threshold nothing is removed.
void CleanUp(const ClassicSettings& set, ClassicRun& run) {
  for (int i = 0; i < kRun; ++i) {
    const double removed = Limit((run.clearness[i] - set.threshold) * set.cleanUp, 0.0, 1.0);
    for (int role = 0; role < 3; ++role)
      run.color[role][i] = std::trunc(run.color[role][i] * (1 - removed) + kHair);
    run.clearness[i] = Min(run.clearness[i] + removed * (1 - run.clearness[i]), 1.0);
  }
}

// The images of a render, read and written a run at a time.
template <typename T>
class ClassicShot {
 public:
  // Keeps references to the pass and the images, so both must outlive it.
  ClassicShot(const PassContext& pass, const ClassicImages& images)
      : settings(pass.controls, pass.maxValue),
        pass_(pass),
        colorIndex_(pass.controls.GetColorIndex()),
        choice_(pass.controls.GetOutBuff()),
        foreground_(images.foreground),
        at_(GetRoleOffsets(images.foreground, colorIndex_)),
        cleanPlate_(Input(images.cleanPlate, images)),
        background_(Input(images.background, images)),
        garbage_(Input(images.garbage, images)),
        holdout_(Input(images.holdout, images)),
        output_(images.output),
        to_(GetRoleOffsets(images.output, colorIndex_)),
        alpha_(GetChannelOffsets(images.output).a),
        matte_(images.matte ? *images.matte : images.output),
        matteAlpha_(images.matte ? GetChannelOffsets(*images.matte).a : 0),
        images_(images) {}

  const ClassicSettings settings;

  // Colours and backing of a run of the foreground.
  void Load(int x, int y, int count, ClassicRun& run) {
    colors_.Load(foreground_, x, y, count);
    // Copied out at once, because the clean plate is loaded into the same buffer next.
    Spread(colors_, at_, run.color);
    if (images_.cleanPlate) {
      colors_.Load(cleanPlate_, x, y, count);
      Spread(colors_, GetRoleOffsets(*images_.cleanPlate, colorIndex_), run.backing);
    } else {
      for (int role = 0; role < 3; ++role)
        std::fill_n(run.backing[role], kRun, settings.backing[role]);
    }
  }

  // Merges garbage and holdout matte.
  void Merge(int x, int y, int count, ClassicRun& run) {
    // The matte's alpha is the part to keep: at 0 the colours turn black and the clearness becomes
    // 1, at full scale nothing changes. This comes before the holdout matte, which can so bring
    // back what the garbage matte has removed.
    if (images_.garbage) {
      colors_.Load(garbage_, x, y, count);
      const T* const keep = colors_[GetChannelOffsets(*images_.garbage).a];
      for (int i = 0; i < kRun; ++i) {
        const double kept = keep[i] / settings.full;
        for (int role = 0; role < 3; ++role)
          run.color[role][i] = std::trunc(run.color[role][i] * kept + kHair);
        run.clearness[i] = 1 - (1 - run.clearness[i]) * kept;
      }
    }
    if (images_.holdout) {
      colors_.Load(holdout_, x, y, count);
      const T* const held = colors_[GetChannelOffsets(*images_.holdout).a];
      // The shot is read from the image again, as colors_ now holds the holdout matte.
      const T* pixel = foreground_.Row(y) + x * foreground_.step;
      for (int i = 0; i < count; ++i, pixel += foreground_.step) {
        const double part = PartHeld(held[i] / settings.full, 1 - run.clearness[i]);
        if (part <= 0) continue;
        const T shot[] = {pixel[at_.p], pixel[at_.q], pixel[at_.s]};
        for (int role = 0; role < 3; ++role) {
          double& color = run.color[role][i];
          // Moves the keyed colour towards that of the shot: from 20 towards 100 with part 0.25
          // gives 40, while below a clearness of 0.8 falls to 0.6.
          color = std::trunc(color + (shot[role] - color) * part + kHair);
        }
        run.clearness[i] *= 1 - part;
      }
    }
  }

  // Writes a run as the matte alone, as a composite over the background, or as colours with the
  // matte in their alpha. A separate matte image is looked at first: when there is one, it gets
  // the opacity, the output gets the colours, and neither the output choice nor the background
  // matters.
  void Store(int x, int y, int count, const ClassicRun& run) {
    T opacity[kRun];
    for (int i = 0; i < kRun; ++i)
      opacity[i] = static_cast<T>(int32_t((1 - run.clearness[i]) * settings.full + kHair));

    if (images_.matte) {
      T* out = matte_.Row(y) + x * matte_.step + matteAlpha_;
      if (matte_.step == 1) {
        std::copy_n(opacity, count, out);
      } else {
        for (int i = 0; i < count; ++i, out += matte_.step) *out = opacity[i];
      }
    } else if (choice_ == kMatteOnly) {
      result_.Fill(alpha_, pass_.maxValue);
      for (const int place : {to_.p, to_.q, to_.s}) std::copy_n(opacity, kRun, result_[place]);
      return result_.Store(output_, x, y, count);
    } else if (images_.background) {
      colors_.Load(background_, x, y, count);
      const RoleOffsets behind = GetRoleOffsets(*images_.background, colorIndex_);
      result_.Fill(alpha_, pass_.maxValue);
      Add(run.color[0], colors_[behind.p], run.clearness, result_[to_.p]);
      Add(run.color[1], colors_[behind.q], run.clearness, result_[to_.q]);
      Add(run.color[2], colors_[behind.s], run.clearness, result_[to_.s]);
      return result_.Store(output_, x, y, count);
    }
    if (settings.isOpaque) {
      result_.Fill(alpha_, pass_.maxValue);
    } else {
      std::copy_n(opacity, kRun, result_[alpha_]);
    }
    const int places[] = {to_.p, to_.q, to_.s};
    for (int role = 0; role < 3; ++role) {
      T* __restrict out = result_[places[role]];
      for (int i = 0; i < kRun; ++i) out[i] = static_cast<T>(int32_t(run.color[role][i]));
    }
    result_.Store(output_, x, y, count);
  }

 private:
  static constexpr int kMatteOnly = 16;

  // The Pixels members need an image to be made from, so an input that wasn't given gets the
  // foreground. It is never read as that input, since each use checks the pointer in images_
  // first.
  static const KelImg& Input(const KelImg* image, const ClassicImages& images) {
    return image ? *image : images.foreground;
  }
  static void Spread(const ColorRun<T>& run, RoleOffsets at, double (*colors)[kRun]) {
    const T *p = run[at.p], *q = run[at.q], *s = run[at.s];
    for (int i = 0; i < kRun; ++i) {
      colors[0][i] = p[i];
      colors[1][i] = q[i];
      colors[2][i] = s[i];
    }
  }
  // The colour has already lost its backing, so only the background is weighed: a colour of 15
  // over a background of 100 at clearness 0.5 gives 65. The sum is limited because both parts can
  // be bright.
  void Add(const double* color, const T* behind, const double* clearness, T* __restrict out) const {
    const double full = settings.full;
    for (int i = 0; i < kRun; ++i)
      out[i] = static_cast<T>(int32_t(Min(behind[i] * clearness[i] + color[i] + kHair, full)));
  }

  const PassContext& pass_;
  const int colorIndex_, choice_;
  const Pixels<const T> foreground_;
  const RoleOffsets at_;
  const Pixels<const T> cleanPlate_, background_, garbage_, holdout_;
  const Pixels<T> output_;
  const RoleOffsets to_;
  const int alpha_;
  const Pixels<T> matte_;
  const int matteAlpha_;
  const ClassicImages& images_;
  // Buffers that each image overwrites in turn. An object therefore belongs to one group of rows
  // and can't be shared between threads.
  ColorRun<T> colors_, result_;
};

// The run is in role order, but the conform curves belong to the image's channels, so the pointers
// are sorted by channel first. The hue comes last, as it needs all three channels after their
// curves.
void ConformRun(const Conform& conform, int colorIndex, double full, ClassicRun& run) {
  double* channels[3];
  for (int role = 0; role < 3; ++role)
    channels[KeyChannelIndex(colorIndex, role)] = run.color[role];
  for (int c = 0; c < 3; ++c) {
    const PixelCurve curve = conform.Curve(c);
    double* const color = channels[c];
    for (int i = 0; i < kRun; ++i)
      color[i] = Limit(curve.At(color[i], run.clearness[i]), 0.0, full);
  }
  if (conform.ChangesHue()) conform.ChangeHue(channels[0], channels[1], channels[2]);
}

// The planes that the full render keeps between its steps.
template <typename T>
struct ClassicState {
  // Takes the pass's work planes 0 to 4; whatever else writes to them before BlurAndStore() has
  // ended would spoil the render.
  explicit ClassicState(const PassContext& pass)
      : colors{{pass, 0}, {pass, 1}, {pass, 2}}, levels(pass, 3), shrunk(pass, 4) {}

  ClassicPlane<T> colors[3];             // in role order
  // int32_t rather than T, because PullMatte() also stores a clearness above 1, which is more than
  // full scale.
  ClassicPlane<int32_t> levels, shrunk;  // clearness, as a level of full scale
};

// Calls body(shot, run, x, y, count) for every run of the frame, with its colours loaded.
template <typename T, typename Body>
void ForClassicRuns(const PassContext& pass, const ClassicImages& images, const Body& body) {
  pass.workers.ForRows(pass.height, [&](int first, int last) {
    ClassicShot<T> shot(pass, images);
    ClassicRun run;
    for (int y = first; y < last; ++y) {
      ForRuns(pass.width, [&](int x, int count) {
        shot.Load(x, y, count, run);
        body(shot, run, x, y, count);
      });
    }
  });
}

// Stores the clearness alone, since the shrink needs the whole matte before any colour is
// corrected. CorrectColors() loads the colours from the images again.
template <typename T>
void PullMatte(const PassContext& pass, const ClassicImages& images, const ClassicState<T>& state) {
  ForClassicRuns<T>(pass, images,
                    [&](ClassicShot<T>& shot, ClassicRun& run, int x, int y, int count) {
                      PullClearness(shot.settings, run);
                      int32_t* const level = state.levels.Row(y) + x;
                      for (int i = 0; i < count; ++i)
                        level[i] = static_cast<int32_t>(run.clearness[i] * pass.maxValue + kHair);
                    });
}

// Takes the backing off the colours, and more where the matte has shrunk.
template <typename T>
void CorrectColors(const PassContext& pass, const ClassicImages& images, bool isShrunk,
                   const ClassicState<T>& state) {
  const ControlTable& controls = pass.controls;
  const Conform conform(controls, pass.maxValue);
  const double full = pass.maxValue;
  ForClassicRuns<T>(
      pass, images, [&](ClassicShot<T>& shot, ClassicRun& run, int x, int y, int count) {
        // Read here and overwritten below with the corrected clearness. That works in place
        // because a pixel needs no level but its own.
        int32_t* const level = state.levels.Row(y) + x;
        for (int i = 0; i < count; ++i) run.clearness[i] = level[i] / full;
        SubtractBacking(shot.settings, run);
        if (isShrunk) {
          const int32_t* const more = state.shrunk.Row(y) + x;
          for (int i = 0; i < count; ++i) {
            // The shrink's plane tells how much of the remaining opacity goes: with part 0.5, a
            // clearness of 0.4 becomes 0.7 and the colours are halved. Above 1, part would turn
            // the colours negative.
            const double part = Min(more[i] / full, 1.0);
            for (int role = 0; role < 3; ++role)
              run.color[role][i] = std::trunc(run.color[role][i] * (1 - part) + kHair);
            const double clearness = run.clearness[i] + part * (1 - run.clearness[i]);
            // Brought to a whole level again, as it was when read from the plane.
            run.clearness[i] = std::trunc(clearness * full + kHair) / full;
          }
        }
        // Comes before the conform, whose curves would move the colours away from the backing and
        // reflected colours they are measured by here.
        if (shot.settings.suppressesFlare) SuppressFlare(shot.settings, run);
        if (controls.GetColorConform()) ConformRun(conform, controls.GetColorIndex(), full, run);
        for (int i = 0; i < count; ++i) level[i] = int32_t(run.clearness[i] * full + kHair);
        for (int role = 0; role < 3; ++role) {
          T* const color = state.colors[role].Row(y) + x;
          for (int i = 0; i < count; ++i) color[i] = static_cast<T>(int32_t(run.color[role][i]));
        }
      });
}

// The last step reads neighbouring pixels, so blurred rows go into buffers of their own and the
// planes stay unchanged while other groups of rows read them.
template <typename T>
void BlurAndStore(const PassContext& pass, const ClassicImages& images,
                  const ClassicState<T>& state) {
  const double full = pass.maxValue;
  const int blur = std::clamp(pass.controls.GetClassicBlurRaw(), 0, 5);
  // Colours are blurred only where the matte is clear by at least one level of 8 bits, however deep
  // the pixels are: a trace of clearness in the middle of the subject would blur all around.
  constexpr int32_t kLeastSoft = std::numeric_limits<T>::max() / 255;
  pass.workers.ForRows(pass.height, [&](int first, int last) {
    ClassicShot<T> shot(pass, images);
    ClassicRun run;
    std::vector<ClassicBlur<T>> blurColors(3, {pass.width, blur});
    ClassicBlur<int32_t> blurLevel(pass.width, blur);
    std::vector<T> softColors[3];
    for (std::vector<T>& row : softColors) row.resize(pass.width);
    std::vector<int32_t> softLevels(pass.width);
    for (int y = first; y < last; ++y) {
      if (blur > 0) {
        blurLevel.Run(state.levels, y, softLevels.data());
        for (int role = 0; role < 3; ++role)
          blurColors[role].Run(state.colors[role], y, softColors[role].data());
      }
      ForRuns(pass.width, [&](int x, int count) {
        // Without a blur the planes are read directly, and `soft` below is the sharp row itself,
        // so that either choice gives the same colour.
        const int32_t* const level = (blur > 0 ? softLevels.data() : state.levels.Row(y)) + x;
        for (int i = 0; i < count; ++i) run.clearness[i] = level[i] / full;
        for (int role = 0; role < 3; ++role) {
          const T* const color = state.colors[role].Row(y) + x;
          const T* const soft = blur > 0 ? softColors[role].data() + x : color;
          for (int i = 0; i < count; ++i) {
            const double blurred = soft[i], sharp = color[i];
            // The level tested is the blurred one, so an opaque pixel beside an edge turns soft
            // once enough clearness has reached it. For uint16_t the limit is 65535 / 255 = 257:
            // at level 200 the colour stays sharp.
            run.color[role][i] = level[i] >= kLeastSoft ? blurred : sharp;
          }
        }
        if (shot.settings.cleansUp) CleanUp(shot.settings, run);
        // Merged only now, so that held parts come back from the shot without blur or clean-up.
        shot.Merge(x, y, count, run);
        shot.Store(x, y, count, run);
      });
    }
  });
}

// Takes the steps in the same order as the full render, but the clearness keeps its fraction
// between them instead of being cut to a level in a plane, so results can differ slightly.
template <typename T>
void RenderFast(const PassContext& pass, const ClassicImages& images) {
  ForClassicRuns<T>(pass, images,
                    [](ClassicShot<T>& shot, ClassicRun& run, int x, int y, int count) {
                      PullClearness(shot.settings, run);
                      SubtractBacking(shot.settings, run);
                      if (shot.settings.suppressesFlare) SuppressFlare(shot.settings, run);
                      if (shot.settings.cleansUp) CleanUp(shot.settings, run);
                      shot.Merge(x, y, count, run);
                      shot.Store(x, y, count, run);
                    });
}

// Each step finishes the whole frame before the next begins, because shrink and blur look at
// pixels around the one they work on. When the shrink is off its plane isn't filled, and
// CorrectColors() is told not to read it.
template <typename T>
void RenderInSteps(const PassContext& pass, const ClassicImages& images) {
  const ClassicState<T> state(pass);
  const ClassicShrink shrink(pass.controls);
  PullMatte(pass, images, state);
  if (shrink.IsOn()) shrink.Run(pass, state.levels, state.shrunk);
  CorrectColors(pass, images, shrink.IsOn(), state);
  BlurAndStore(pass, images, state);
}

}  // namespace

void ClassicRender(const PassContext& pass, const ClassicImages& images) {
  if (pass.width <= 0 || pass.height <= 0) return;
  const ControlTable& controls = pass.controls;
  // The fast render has none of these three steps, so a single one of them calls for the full
  // render.
  const bool isFast =
      !controls.GetClassicShrink() && !controls.GetClassicBlur() && !controls.GetColorConform();
  LogPrintf(isFast ? "calling classic fast render" : "calling classic render");
  // The foreground's component type is used for every image of the render, so all of them must
  // have the same.
  WithComponentType(images.foreground, [&](auto zero) {
    (isFast ? RenderFast<decltype(zero)> : RenderInSteps<decltype(zero)>)(pass, images);
  });
}

}  // namespace kvx
