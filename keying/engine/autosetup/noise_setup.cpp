// Clean-up and shadow controls from clicked transparencies. One tool keeps what its pixels show,
// the other removes it; neither undoes more of the other's work than it must.

#include <algorithm>
#include <cmath>

#include "auto_setup.h"
#include "set_changed.h"

namespace kvx {
namespace {

// The distance that ShadowLo and ShadowHi keep from each other, in component units.
int ShadowRange(const ControlTable& controls) {
  return 64 * std::max(controls.GetPixMax() / 255, 1);
}

// The distance that the clean-up threshold keeps from a sample, as a share of full scale.
constexpr double kMargin = 0.12;

// The clean-up of either keyer, in shares of full scale: a pixel loses (transparency - threshold) * gain of
// its opacity, and is clear from 1 on.
struct Cleanup {
  double threshold, gain;

  // Gives the pixels of a stroke their opacity back by a higher threshold. The gain rises with it, so that haze
  // stays clear, such as that between strands of hair. Above kSteepest it would show grain that is nearly clear:
  // the threshold stops there, and some pixels stay thinned. Only the least transparent one may lose no more than
  // kSmallLoss. For its sake the gain may rise almost to the end of its slider: haze that came back would have to
  // be removed by another stroke.
  Cleanup Keeping(std::span<const int> transparencies, double fullScale) const {
    constexpr double kSteepest = 2.5, kAlmostMost = 4.9;
    constexpr double kHaze = 0.7;  // clear pixels from this transparency on stay clear
    constexpr double kSmallLoss = 0.15;
    if (gain <= 0) return *this;
    double steep = std::max(gain, kSteepest);
    const double clear = threshold + 1 / gain;
    const double haze = std::max(clear, kHaze);
    double most = 0, least = 1;
    for (const int transparency : transparencies) {
      const double share = transparency / fullScale;
      if (share < haze) most = std::max(most, share);
      least = std::min(least, share);
    }
    double raised = most > 0 ? std::min(most + kMargin, haze - 1 / steep) : threshold;
    if (least < 1 && (least - std::max(raised, threshold)) * steep > kSmallLoss) {
      raised = least;
      steep = std::max(steep, kAlmostMost);
    }
    if (raised <= threshold) return *this;
    const double needed = 1 / (std::max(clear, raised + 1 / steep) - raised);
    return {raised, needed > gain + 1e-6 ? needed + 0.01 : gain};
  }
};

}  // namespace

void HoldShadowSetup(int transparency, ControlTable& controls) {
  const int low = std::max(controls.GetShadowLoRaw(), transparency);
  const int high = controls.GetShadowHiRaw(), range = ShadowRange(controls);
  controls.SetShadowLoRaw(low);
  if (high - range < low) controls.SetShadowHiRaw(std::min(low + range, controls.GetPixMax()));
}

void ShadowNoiseSetup(int transparency, ControlTable& controls) {
  const int high = std::min(controls.GetShadowHiRaw(), transparency);
  const int range = ShadowRange(controls);
  controls.SetShadowHiRaw(high);
  if (high - range < controls.GetShadowLoRaw()) controls.SetShadowLoRaw(std::max(high - range, 0));
}

void DetailCleanupSetup(std::span<const int> transparencies, ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  const Cleanup before{controls.GetCUThresholdRaw() / fullScale, controls.GetCleanUpRaw() / 100.0};
  const Cleanup after = before.Keeping(transparencies, fullScale);
  SetChanged(controls, Control::CUThreshold, fullScale, before.threshold, after.threshold);
  SetChanged(controls, Control::CleanUp, 100, before.gain, after.gain);
}

// The clean-up makes a pixel clear when (transparency - threshold) * gain reaches 1: either the
// gain or the threshold can see to that, and the smaller change wins.
void NoiseCleanupSetup(int transparency, ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  const double share = transparency / fullScale;
  if (share >= 1) return;

  const double oldGain = controls.GetCleanUpRaw() / 100.0;
  const double oldThreshold = controls.GetCUThresholdRaw() / fullScale;
  double gain = oldGain;
  double threshold = std::max(std::min(oldThreshold, share - kMargin), 0.0);

  const bool gainHelps = share > threshold;
  const double neededGain = gainHelps ? 1 / (share - threshold) + 0.01 : 0;
  const double neededThreshold = gain != 0 ? share - 1 / gain - 0.01 : -1;
  const bool thresholdHelps =
      neededThreshold >= 0 && neededThreshold <= 1 && share >= neededThreshold;
  if (thresholdHelps &&
      (!gainHelps || std::abs(neededThreshold - threshold) < std::abs(neededGain - gain))) {
    threshold = std::min(threshold, neededThreshold);
  } else if (gainHelps) {
    gain = std::max(gain, neededGain);
  }
  SetChanged(controls, Control::CleanUp, 100, oldGain, gain);
  SetChanged(controls, Control::CUThreshold, fullScale, oldThreshold, threshold);
}

void ClassicDetailSetup(std::span<const int> transparencies, ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  const Cleanup before{controls.GetClassicCUThresholdRaw() / fullScale,
                       controls.GetClassicCleanUpRaw() / 100.0};
  const Cleanup after = before.Keeping(transparencies, fullScale);
  SetChanged(controls, Control::ClassicCUThreshold, fullScale, before.threshold, after.threshold);
  SetChanged(controls, Control::ClassicCleanUp, 100, before.gain, after.gain);
}

void ClassicNoiseSetup(int transparency, ControlTable& controls) {
  if (transparency <= 0) return;
  const double fullScale = std::max(controls.GetPixMax(), 1);
  const int highest = ToInt(std::max(transparency - kMargin * fullScale, 0.0));
  const int threshold = std::min(controls.GetClassicCUThresholdRaw(), highest);
  controls.SetClassicCUThresholdRaw(threshold);
  controls.SetClassicCleanUpRaw(std::max(controls.GetClassicCleanUpRaw(),
                                         ToInt(fullScale / (transparency - threshold) * 100)));
}

// The matte sees a pixel as backing when density * (1 - gloss * distance) reaches 1 in all
// channels.
void MonoNoiseSetup(const Triple& color, const Triple& backing, ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  Triple densities = controls.GetMonoDensityRaw();
  Triple glosses = controls.GetMonoGlossRaw();
  for (int i = 0; i < 3; ++i) {
    const double apart = std::abs(double(backing[i]) - color[i]) / fullScale;
    const double density = densities[i] / 100.0, gloss = glosses[i] / 100.0;
    if (apart == 0 || density == 0) continue;

    // Make the smaller change. More density can't help where the gloss makes the colour opaque.
    // Less gloss helps only with more than the usual density: with that, it would have to be 0, and
    // then every colour is backing.
    const bool densityHelps = gloss * apart < 1;
    const double neededDensity = 1 / (1 - gloss * apart);
    const double dense = densityHelps ? density : std::max(density, 2.0);
    const double neededGloss = (dense - 1) / (dense * apart);
    if (densityHelps &&
        (neededGloss <= 0 || std::abs(neededDensity - density) <= std::abs(neededGloss - gloss))) {
      densities[i] = std::max(densities[i], ToInt(100 * neededDensity + 1));
    } else {
      densities[i] = std::max(densities[i], ToInt(100 * dense));
      glosses[i] = std::max(std::min(glosses[i], ToInt(100 * neededGloss - 0.5)), 0);
    }
  }
  controls.SetRaw(Control::MonoDensity, densities);
  controls.SetRaw(Control::MonoGloss, glosses);
}

}  // namespace kvx
