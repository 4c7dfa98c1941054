// The rendering core, from its start to its end, and what it knows of the display: the desktop of surfaces.h.
#pragma once

#include <cstdint>

#include "group_pixels.h"
#include "olm_memory.h"
#include "pattern_cache.h"
#include "screen_palette.h"

namespace olm {

class RasDevManager : public Allocated {
 public:
  // There can be only one at a time: OLMInternalException for a second.
  RasDevManager();
  ~RasDevManager();
  RasDevManager(const RasDevManager&) = delete;
  RasDevManager& operator=(const RasDevManager&) = delete;

  static RasDevManager* Get();  // null while the rendering core is down

  const DisplayMode& Mode() const { return mode_; }  // at the latest check
  void CheckDisplay();  // calls the listeners when the display has changed

  // Caches that all ports share: their limits hold for all ports together.
  GroupPixels groupPixels;
  PatternCache drawnAreas{0x8000000};
  void FlushCaches();

 private:
  DisplayMode mode_;
};

// Listeners are called when the display has changed. At most five can be registered: registering a
// sixth returns false. Unregistering returns false for a listener that isn't registered.
using DisplayListener = void();
bool RegisterDisplayListener(DisplayListener* listener);
bool UnregisterDisplayListener(DisplayListener* listener);

// Starts what painting needs. False for versions other than 0x0408xx.
bool OLMCoreStartup(uint32_t version);
void OLMCoreShutdown();  // also after a start that failed

}  // namespace olm
