/*
 * Keeps a raster device that matches the screen. Refresh makes a new one when the manager's mode
 * has changed, and carries over the profile from SetProfile if its colour family still fits.
 */
#include "screen_device.h"

#include "device_context.h"
#include "device_manager.h"

namespace olm {

void ScreenDevice::Refresh() {
  RasDevManager* manager = RasDevManager::Get();
  if (!manager) return;
  manager->CheckDisplay();
  if (device_ && mode_ == manager->Mode()) return;
  const OwnedContext desktop = ContextOfWindow(SurfaceGetDesktopWindow());
  device_ = New<RasDev>(DeviceKind::Screen, MakeImageFromDC(desktop.get(), nullptr));
  mode_ = manager->Mode();
  const ColorFamily family = device_->Image()->GetColorSpace()->GetBaseFamily();
  if (profile_ && profile_->GetColorSpaceFamily() == family) device_->SetProfile(profile_);
}

void ScreenDevice::SetProfile(Ref<ColorProfile> profile) {
  // Refresh must have made the device before this.
  device_->SetProfile(profile);
  profile_ = std::move(profile);
}

}  // namespace olm
