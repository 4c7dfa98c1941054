/*
 * Keeps the one device manager of the process and the list of functions to be told when the
 * desktop's display mode changes. Startup creates the colour manager and then the device manager,
 * which enters itself in a global pointer; shutdown takes both down again. The listeners live in a
 * fixed array apart from the manager, so they can be registered before it exists.
 */
#include "device_manager.h"

#include <algorithm>

#include "color_mgr.h"
#include "composite_color_space.h"
#include "paint_server.h"

namespace olm {
namespace {

constexpr size_t kMostListeners = 5;

constinit RasDevManager* manager = nullptr;
constinit DisplayListener* listeners[kMostListeners] = {};
constinit size_t listenerCount = 0;

}  // namespace

RasDevManager::RasDevManager() : mode_(DisplayMode::OfDesktop()) {
  if (manager) throw OLMInternalException();
  manager = this;
}

void RasDevManager::CheckDisplay() {
  if (DisplayMode::OfDesktop() == mode_) return;
  // Stored before anyone is told, so a listener that checks the display again finds no change and
  // starts no second round.
  mode_ = DisplayMode::OfDesktop();
  // A listener may register others, and unregister itself or those that haven't been told yet.
  const Vector<DisplayListener*> toTell(listeners, listeners + listenerCount);
  for (DisplayListener* listener : toTell)
    if (std::ranges::count(listeners, listeners + listenerCount, listener)) listener();
}

void RasDevManager::FlushCaches() {
  groupPixels = {};
  // A new cache with the same limit takes the place of the old one, which drops the entries but
  // keeps the setting.
  drawnAreas = PatternCache(drawnAreas.Limit());
}

RasDevManager::~RasDevManager() { manager = nullptr; }

RasDevManager* RasDevManager::Get() { return manager; }

bool RegisterDisplayListener(DisplayListener* listener) {
  if (listenerCount == kMostListeners) return false;
  listeners[listenerCount++] = listener;
  return true;
}

bool UnregisterDisplayListener(DisplayListener* listener) {
  DisplayListener** end = listeners + listenerCount;
  DisplayListener** found = std::find(listeners, end, listener);
  if (found == end) return false;
  // Closes the gap and keeps the order of the others. A listener registered twice loses only its
  // first entry.
  std::copy(found + 1, end, found);
  --listenerCount;
  return true;
}

bool OLMCoreStartup(uint32_t version) {
  // The lowest byte is ignored: 0x40803 is accepted, 0x40900 isn't.
  if ((version & 0xFFFF00) != 0x40800) return false;
  CreateColorMgr();
  new RasDevManager;
  return true;
}

void OLMCoreShutdown() {
  delete manager;
  ReleaseDefaultColorServer();
  FlushCompositeSpaceCache();
  DestroyColorMgr();
  ColorSpace::ReleaseDeviceGray();
}

}  // namespace olm
