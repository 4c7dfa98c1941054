// Raster devices. Their handles are the objects themselves.

#include "device_context.h"
#include "interfaces.h"
#include "proc_conventions.h"
#include "raster_device.h"

namespace olm {
namespace {

RasDev* DeviceOf(OLMRasterDevice* device) { return reinterpret_cast<RasDev*>(device); }

// A new device comes with one reference.
template <typename Make>
OLMRasterDevice* NewDevice(Make make) {
  return Reported<OLMRasterDevice*>(nullptr, [&] {
    Ref<RasDev> device = make();
    return reinterpret_cast<OLMRasterDevice*>(device.Yield());
  });
}

OLMRasterDevice* OLMRasterDeviceAddRefProc(OLMRasterDevice* device) {
  if (device) DeviceOf(device)->AddRef();
  return device;
}
void OLMRasterDeviceReleaseProc(OLMRasterDevice* device) {
  if (device) DeviceOf(device)->Release();
}

OLMRasterDevice* OLMRasterDeviceNewProc(ZEVContainer* image, int32_t highResolution) {
  return NewDevice([&] {
    return New<RasDev>(highResolution ? DeviceKind::HighResMemory : DeviceKind::LowResMemory,
                       Required<ImageObj>(image));
  });
}
OLMRasterDevice* OLMRasterDeviceNewNamedProc(ZEVContainer* image, const char* name) {
  DeviceKind kind;
  if (!name || !LookupNamedDevice(name, kind)) return nullptr;
  return NewDevice([&] { return New<RasDev>(kind, Required<ImageObj>(image)); });
}
OLMRasterDevice* OLMRasterDeviceNewGroupProc(OLMRasterDevice* parent, ZEVContainer* image,
                                             int32_t isolated, int32_t passThrough, int32_t shape) {
  return NewDevice([&] {
    if (!parent) throw OLMInternalException("the device of a group needs that of its parent");
    return New<RasDev>(
        Ref<RasDev>(DeviceOf(parent)), Required<ImageObj>(image),
        GroupFlags{
            .isolated = isolated != 0, .knockout = passThrough != 0, .keepsShape = shape != 0});
  });
}
int32_t OLMRasterDeviceAvailProc(const char* name) {
  DeviceKind kind;
  return name && LookupNamedDevice(name, kind);
}

int32_t OLMRasterDeviceResetProc(OLMRasterDevice* device, ZEVContainer* image) {
  return Reported(0, [&] { return int{Given(DeviceOf(device)).Reset(Required<ImageObj>(image))}; });
}
int32_t OLMRasterDeviceResetLiteProc(OLMRasterDevice* device, const OLMDeviceRect* bounds,
                                     ZEVSharedBuff* pixels, uint32_t byteWidth) {
  return Reported(0, [&] {
    return int{Given(DeviceOf(device))
                   .ResetLite(RectOf(bounds), zev::TZEVSharedBuffer::Share(pixels), byteWidth)};
  });
}

ZEVContainer* OLMRasterDevicePeekImageProc(OLMRasterDevice* device) {
  return Reported<ZEVContainer*>(nullptr,
                                 [&] { return HandleOf(Given(DeviceOf(device)).Image()); });
}
void OLMRasterDeviceSetUserData(OLMRasterDevice* device, uintptr_t data) {
  if (device) DeviceOf(device)->userData = data;
}
uintptr_t OLMRasterDeviceGetUserData(OLMRasterDevice* device) {
  return device ? DeviceOf(device)->userData : 0;
}
int32_t OLMRasterDeviceSetProfile(OLMRasterDevice* device, ZEVContainer* profile) {
  return Reported(0, [&] {
    Given(DeviceOf(device)).SetProfile(Required<ColorProfile>(profile));
    return 1;
  });
}

ZEVContainer* OLMRasterDeviceWinInitImageObjProcV2(void* deviceContext, void* bitmap) {
  return Made([&] {
    return MakeImageFromDC(static_cast<SurfaceContext*>(deviceContext),
                           static_cast<SurfaceBitmap*>(bitmap));
  });
}

}  // namespace

std::span<const PublishedInterface> RasterDeviceInterfaces() {
  static const zev::ProcRow procs[] = {OLMRasterDeviceInterface_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMRasterDeviceInterface", procs}};
  return interfaces;
}

}  // namespace olm
