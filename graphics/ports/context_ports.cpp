/*
 * Connects raster ports with the platform's drawing contexts. A window port borrows a context for
 * each span of device access: its callback attaches one to the surface before and detaches it
 * afterwards. A port made for a given context has it attached from the start, and the pixels of a
 * port can also be copied to a context in one go.
 */
#include "context_ports.h"

#include "context_surface.h"

namespace olm {

// ---- Windows ----

WindowPort::WindowPort(SurfaceWindow* window, void* value)
    : RasterPort(nullptr, nullptr), record_{window, nullptr, value, 0, nullptr, nullptr} {
  SetDeviceDCProc(WindowDCCallback);
}

void WindowPort::WindowDCCallback(Phase phase, RasDev& device, RasterPort& port) {
  auto& window = static_cast<WindowPort&>(port);
  if (phase == kBefore)
    window.AcquireContext(*device.Surface());
  else
    window.ReleaseContext(*device.Surface());
}

void WindowPort::AcquireContext(ContextSurface& surface) {
  void* context = nullptr;
  if (record_.contextProc)
    record_.contextProc(OLMContextAcquire, record_.window, &context, nullptr, record_.contextData);
  else
    context = (ownContext_ = ContextOfWindow(static_cast<SurfaceWindow*>(record_.window))).get();
  surface.Attach(static_cast<SurfaceContext*>(context));
  // The origin is read through the surface, so the context must be attached by now.
  const SurfacePoint origin = SurfaceGetViewportOrigin(surface.Context());
  const Rect16 limited = ToRect16({origin.x, origin.y, 0, 0});
  SetViewportOrigin(limited.left, limited.top);
}

// Whether `ownContext_` is set decides who gets the context back, so one the port got itself never
// goes to a client procedure installed in between.
void WindowPort::ReleaseContext(ContextSurface& surface) noexcept {
  void* context = surface.Detach();
  if (ownContext_)
    ownContext_.reset();
  else if (context && record_.contextProc)
    record_.contextProc(OLMContextRelease, record_.window, &context, nullptr, record_.contextData);
}

// ---- Device contexts ----

Ref<RasterPort> CreateDCRasterPort(SurfaceContext* context) {
  constexpr int32_t kHighestLowResolution = 199;
  const SurfaceInfo info = InfoOf(context);
  const SurfaceDevice& hardware = info.device;
  if (!hardware.takesPixels) return nullptr;
  const bool isFine =
      std::max(hardware.dotsPerInchX, hardware.dotsPerInchY) > kHighestLowResolution;
  // Resolution counts only for displays: 200 dots per inch in either direction make a fine screen,
  // while 600 on other hardware still make a printer.
  const DeviceKind kind = hardware.technology != SurfaceDisplay ? DeviceKind::Printer
                          : isFine                              ? DeviceKind::HighResScreen
                                                                : DeviceKind::Screen;
  SurfaceBitmap* bitmap = hardware.technology == SurfaceMetafile ? nullptr : info.bitmap;
  const auto device = New<RasDev>(kind, MakeImageFromDC(context, bitmap));
  device->Surface()->Attach(context);
  return New<RasterPort>(device, nullptr);
}

void PlatformBlitToDC(RasterPort& port, SurfaceContext* context, const BlitOptions& options) {
  bool keepsShape = false;
  port.GetImage(0, -1, &keepsShape);
  // Called only to learn whether the port keeps a shape; the rows below must say so in their
  // format before they are copied.
  const Ref<ImageObj> image = port.GetImageData(0, RectCast<int32_t>(kWholeRange));
  if (!image) throw OLMInternalException("the port has no pixels to show");
  PixelRows rows = image->Rows();
  rows.format.hasShape = keepsShape;
  BlitToContext(rows, image->GetColorSpace(), context, options);
}

}  // namespace olm
