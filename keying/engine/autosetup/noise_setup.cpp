// Clean-up and shadow controls from clicked transparencies. One tool keeps what its pixels show,
// the other removes it; neither undoes more of the other's work than it must.

#include <algorithm>
#include <cmath>

#include "auto_setup.h"
#include "set_changed.h"

namespace kvx {
namespace {

// Kept between the lower and the upper end of the shadow's range, in its pixels' range.
int ShadowRange(const ControlTable& controls) {
  return 64 * std::max(controls.GetPixMax() / 255, 1);
}

// Kept beyond a sample in the clean-up.
constexpr double kMargin = 0.12;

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

void DetailCleanupSetup(int transparency, ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  const double threshold = controls.GetCUThresholdRaw() / fullScale;
  SetChanged(controls, Control::CUThreshold, fullScale, threshold,
             std::max(threshold, transparency / fullScale + kMargin));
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

// The clean-up leaves alone what is no more transparent than its threshold.
void ClassicDetailSetup(int transparency, ControlTable& controls) {
  controls.SetClassicCUThresholdRaw(std::max(controls.GetClassicCUThresholdRaw(), transparency));
}

void ClassicNoiseSetup(int transparency, ControlTable& controls) {
  if (transparency <= 0) return;
  controls.SetClassicCleanUpRaw(std::max(controls.GetClassicCleanUpRaw(),
                                         ToInt(double(controls.GetPixMax()) / transparency * 100)));
}

// The matte sees a pixel as backing when density * (1 - gloss * distance) reaches 1.
void MonoNoiseSetup(const Triple& color, const Triple& backing, ControlTable& controls) {
  const double fullScale = std::max(controls.GetPixMax(), 1);
  const Triple densities = controls.GetMonoDensityRaw();
  const Triple glosses = controls.GetMonoGlossRaw();
  for (int i = 0; i < 3; ++i) {
    const double apart = std::abs(double(backing[i]) - color[i]) / fullScale;
    const double density = densities[i] / 100.0, gloss = glosses[i] / 100.0;
    if (apart == 0 || density == 0) continue;

    // As ever, the smaller change: no density helps where the gloss makes the colour opaque. Of
    // several channels that change, the last one counts.
    const double neededDensity = 1 / (1 - gloss * apart);
    const double neededGloss = (density - 1) / (density * apart);
    if (std::abs(neededGloss - gloss) < std::abs(neededDensity - density)) {
      Triple changed = glosses;
      changed[i] = std::max(std::min(glosses[i], ToInt(100 * neededGloss - 0.5)), 0);
      if (changed != glosses) controls.SetRaw(Control::MonoGloss, changed);
    } else {
      Triple changed = densities;
      changed[i] = std::max(densities[i], ToInt(100 * neededDensity + 1));
      if (changed != densities) controls.SetRaw(Control::MonoDensity, changed);
    }
  }
}

}  // namespace kvx
