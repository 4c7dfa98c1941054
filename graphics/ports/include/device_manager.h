// The devices of ports that were made without one: the screen, which is the desktop of surfaces.h.
#pragma once

#include <cstdint>

#include "raster_device.h"
#include "screen_palette.h"

namespace olm {

class RasDevManager : public Allocated {
 public:
  // One at a time: OLMInternalException for a second.
  RasDevManager();
  ~RasDevManager();
  RasDevManager(const RasDevManager&) = delete;
  RasDevManager& operator=(const RasDevManager&) = delete;

  static RasDevManager* Get();  // null while the rendering core is down

  RasDev* NthDevice(int index) const;  // 0 is the screen; null past the last

  // When the desktop has changed, makes a new screen device and then calls the listeners.
  void CheckDisplay();

 private:
  void BuildScreenDevice();

  DisplayMode mode_;
  Ref<RasDev> screen_;
};

// Called without arguments when the display has changed. At most five; false for a sixth, and for
// one that isn't registered.
using DisplayListener = void();
bool RegisterDisplayListener(DisplayListener* listener);
bool UnregisterDisplayListener(DisplayListener* listener);

// Starts what painting needs. False for versions other than 0x0408xx.
bool OLMCoreStartup(uint32_t version);
void OLMCoreShutdown();  // also after a start that failed

}  // namespace olm
