// The screen as one port draws on it, which is that of a window. Each port has its own: its device context
// and its profile are the window's, and a callback may draw in one window while another is painted.
#pragma once

#include "raster_device.h"
#include "screen_palette.h"

namespace olm {

class ScreenDevice {
 public:
  // Makes the device, and makes it anew when the display has changed. Does nothing while the rendering core is down.
  void Refresh();
  RasDev* Get() const { return device_.get(); }  // null before the first Refresh

  // The screen keeps the profile when its mode changes. While the mode has colours of another family, the profile has
  // no effect. Fails as RasDev::SetProfile does.
  void SetProfile(Ref<ColorProfile> profile);

 private:
  DisplayMode mode_;  // that the device was made for
  Ref<RasDev> device_;
  Ref<ColorProfile> profile_;
};

}  // namespace olm
