#include "device_manager.h"

#include <algorithm>

#include "color_mgr.h"
#include "composite_color_space.h"
#include "device_context.h"
#include "paint_server.h"

namespace olm {
namespace {

constexpr size_t kMostListeners = 5;

constinit RasDevManager* manager = nullptr;
constinit DisplayListener* listeners[kMostListeners] = {};
constinit size_t listenerCount = 0;

}  // namespace

RasDevManager::RasDevManager() {
  if (manager) throw OLMInternalException();
  BuildScreenDevice();
  manager = this;
}

void RasDevManager::BuildScreenDevice() {
  const OwnedContext desktop = ContextOfWindow(SurfaceGetDesktopWindow());
  screen_ = New<RasDev>(DeviceKind::Screen, MakeImageFromDC(desktop.get(), nullptr));
  mode_ = DisplayMode::OfDesktop();
}

void RasDevManager::CheckDisplay() {
  if (DisplayMode::OfDesktop() == mode_) return;
  BuildScreenDevice();
  // A listener may unregister itself.
  const Vector<DisplayListener*> told(listeners, listeners + listenerCount);
  for (DisplayListener* listener : told) listener();
}

RasDevManager::~RasDevManager() { manager = nullptr; }

RasDevManager* RasDevManager::Get() { return manager; }

RasDev* RasDevManager::NthDevice(int index) const { return index == 0 ? screen_.get() : nullptr; }

bool RegisterDisplayListener(DisplayListener* listener) {
  if (listenerCount == kMostListeners) return false;
  listeners[listenerCount++] = listener;
  return true;
}

bool UnregisterDisplayListener(DisplayListener* listener) {
  DisplayListener** end = listeners + listenerCount;
  DisplayListener** found = std::find(listeners, end, listener);
  if (found == end) return false;
  std::copy(found + 1, end, found);
  --listenerCount;
  return true;
}

bool OLMCoreStartup(uint32_t version) {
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
