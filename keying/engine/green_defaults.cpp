/*
 * When ColorIndex is 1, moves three controls and YCrCbVal from their factory values to others, and
 * reports each of the three to four widgets.
 */
#include "green_defaults.h"

namespace kvx {

void SetGreenDefaults(ControlTable& controls, const kvxMessenger& messenger) {
  constexpr int kGreen = 1;
  if (controls.GetColorIndex() != kGreen) return;

  struct Default {
    Control control;
    int32_t factory, green;
  };
  for (const auto& [control, factory, green] : {Default{Control::ClassicGate2, 300, 0},
                                                {Control::ClassicGate1, -300, 50},
                                                {Control::Gate2, 100, 50}}) {
    // Any other value stays as it is, so one set by hand survives.
    if (controls.Get(control)[0] != factory) continue;
    controls.Set(control, {green});
    for (const char* widget : {"def", "user", "auto", "slider"}) {
      messenger.Send("sync_%s_%s\t%d", widget, InfoOf(control).key, green);
    }
  }
  if (controls.GetYCrCbVal() == 30) controls.SetYCrCbVal(50);
}

}  // namespace kvx
