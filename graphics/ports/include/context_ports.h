// Raster ports on the windows and device contexts of surfaces.h.
#pragma once

#include "device_context.h"
#include "platform_blit.h"
#include "raster_port.h"

namespace olm {

// Draws in a window. For the length of each operation the screen device gets a device context of the window: from the
// client's procedure, if there is one.
class WindowPort : public RasterPort {
 public:
  WindowPort(SurfaceWindow* window, void* value);

  OLMWindowRecord& Record() { return record_; }
  void* GetCallbackData() const override { return callbackData ? callbackData : &record_; }

 private:
  static void WindowDCCallback(Phase phase, RasDev& device, RasterPort& port);
  void AcquireContext(ContextSurface& surface);
  void ReleaseContext(ContextSurface& surface) noexcept;

  mutable OLMWindowRecord record_;  // the client may change it too
  OwnedContext ownContext_;         // while it draws without a procedure
};

// A port on a context, which stays the caller's and is drawn on for as long as it is valid. The
// device is a printer's unless the context is a display's. Null for a context that takes no pixels.
Ref<RasterPort> CreateDCRasterPort(SurfaceContext* context);

// Shows the first image of the port's present level on a context.
void PlatformBlitToDC(RasterPort& port, SurfaceContext* context, const BlitOptions& options = {});

}  // namespace olm
