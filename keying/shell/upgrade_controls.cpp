#include "upgrade_controls.h"

namespace kvx {

void UpgradeControls(ControlTable& controls) {
  constexpr int kVersion = 150;
  if (controls.GetControlsVersion() == kVersion) return;

  // All of this is for blocks of before version 150. A later version adds steps of its own, and leaves 150 out here.
  using enum Control;
  // The classic settings had other meanings.
  for (const Control control :
       {ClassicWhiteBalance, ClassicGrayBalance, ClassicBlackBalance, ClassicGate1, ClassicGate2,
        ClassicVeiling, ClassicReflected, ClassicMatteDensity, ClassicBlackGloss,
        ClassicCoolDensity, ClassicWarmDensity, ClassicShrink, ClassicBlur, ClassicCUThreshold,
        ClassicCleanUp}) {
    controls.Reset(control);
  }
  controls.SetAlgorithm(kMainAlgorithm);
  controls.SetProxy(1);
  controls.SetDynaProxy(1);
  controls.SetControlsVersion(kVersion);
  controls.SetDetailRectX(0);
  controls.SetDetailRectY(0);
  controls.SetDetailRectW(controls.GetReferenceWidth());
  controls.SetDetailRectH(controls.GetReferenceHeight());

  controls.FollowBacking(kBlueBacking);  // older versions had those defaults for all
}

}  // namespace kvx
