#include "device_manager.h"

#include <algorithm>

#include "paint_server.h"

namespace olm {
namespace {

constexpr Rect32 kDesktop{0, 0, 1024, 768};
constexpr size_t kMostListeners = 5;

constinit RasDevManager* manager = nullptr;
constinit DisplayListener* listeners[kMostListeners] = {};
constinit size_t listenerCount = 0;

}  // namespace

RasDevManager::RasDevManager() {
  if (manager) throw OLMInternalException();
  const ImageLayout layout{.bounds = kDesktop, .bitsPerPixel = 32, .encoding = kReversed};
  const auto desktop = New<ImageObj>(ColorSpace::NewBase(ColorFamily::RGB, false), layout);
  desktop->InitBuffer(255);
  screen_ = New<RasDev>(DeviceKind::Screen, desktop);
  manager = this;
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
  new RasDevManager;
  return true;
}

void OLMCoreShutdown() {
  delete manager;
  ReleaseDefaultColorServer();
  ColorSpace::ReleaseDeviceGray();
}

}  // namespace olm
