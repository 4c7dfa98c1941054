// Ports that make pixels: their making, their runs, hit tests and images.

#include <cstring>

#include "context_ports.h"
#include "interfaces.h"
#include "proc_conventions.h"
#include "raster_port.h"

namespace olm {
namespace {

// ---- New ports ----

Ref<RasterPort> NewImagePort(ZEVContainer* image) {
  return New<RasterPort>(Required<ImageObj>(image));
}
Ref<RasterPort> NewCompositePort(ZEVContainer* images) {
  return New<RasterPort>(Required<ImageList>(images)->Objects());
}
Ref<RasterPort> NewWindowPort(void* window, void* value) {
  const auto port = New<WindowPort>(static_cast<SurfaceWindow*>(window), value);
  port->Record().port = port->GetContainer();
  return port;
}
Ref<RasterPort> NewBitmapPort(void* context) {
  return CreateDCRasterPort(static_cast<SurfaceContext*>(context));
}

ZEVContainer* Publish(Ref<RasterPort> port) { return port ? HandOver(std::move(port)) : nullptr; }

// The present procs tell the caller what failed; the earlier ones tell the host.
template <auto Make, typename Source, typename... More>
ZEVContainer* NewPortV3(Source* source, ZEVError** error, More... more) {
  try {
    if (!source || !error)
      throw OLMBadParamException(
          "the image, window or context, or the place for the error, is missing");
    *error = nullptr;
    return Publish(Make(source, more...));
  } catch (...) {
    if (error) *error = CurrentError().NewReference();
    return nullptr;
  }
}
template <auto Make, typename... Arguments>
ZEVContainer* NewPortV2(Arguments... arguments) {
  return Reported<ZEVContainer*>(nullptr, [&] { return Publish(Make(arguments...)); });
}

constexpr ::OLMRasterPortNewImagePortV3Proc& OLMRasterPortNewImagePortV3Proc =
    NewPortV3<NewImagePort>;
constexpr ::OLMRasterPortNewImagePortV2Proc& OLMRasterPortNewImagePortV2Proc =
    NewPortV2<NewImagePort>;
constexpr ::OLMRasterPortNewCompositePortV3Proc& OLMRasterPortNewCompositePortV3Proc =
    NewPortV3<NewCompositePort>;
constexpr ::OLMRasterPortNewCompositePortV2Proc& OLMRasterPortNewCompositePortV2Proc =
    NewPortV2<NewCompositePort>;

ZEVContainer* OLMRasterPortNewWindowPortV3Proc(void* window, void* value, ZEVError** error) {
  return NewPortV3<NewWindowPort>(window, error, value);
}
ZEVContainer* OLMRasterPortNewWindowPortV2Proc(void* window, void* value) {
  return NewPortV2<NewWindowPort>(window, value);
}
ZEVContainer* OLMRasterPortNewBitmapPortV3Proc(void* deviceContext, void*, ZEVError** error) {
  return NewPortV3<NewBitmapPort>(deviceContext, error);
}
ZEVContainer* OLMRasterPortNewBitmapPortV2Proc(void* deviceContext, void*) {
  return NewPortV2<NewBitmapPort>(deviceContext);
}

int32_t OLMRasterPortIsRasterPortProc(ZEVContainer* port) {
  return Reported(0, [&] {
    OLMObject* object = FindContainerImpl(port, ObjectClass::Port);
    return int{dynamic_cast<RasterPort*>(object) != nullptr};
  });
}

// ---- State ----

int32_t OLMRasterPortCurrentGStateLevelProc(ZEVContainer* port) {
  return StoredOr(0, port, [](const GStatePort& p) { return p.StateLevel(); });
}
constexpr ::OLMRasterPortGRestoreAllProc& OLMRasterPortGRestoreAllProc =
    StoredCall<&GStatePort::GRestoreAll>;
constexpr ::OLMRasterPortInitClipProc& OLMRasterPortInitClipProc =
    StoredCall<&GStatePort::InitClip>;
constexpr ::OLMRasterPortSetXORModeProc& OLMRasterPortSetXORModeProc =
    StoredCall<&GStatePort::SetXORMode>;
void OLMRasterPortSetMatrixProc(ZEVContainer* port, const OLMMatrix* matrix) {
  Stored(port, [&](GStatePort& p) { p.SetMatrix(MatrixOf(matrix)); });
}

template <auto Map>
int32_t MapPoint(ZEVContainer* port, OLMPoint* point) {
  return StoredOr(0, port, [&](const GStatePort& p) {
    FloatPoint mapped{Given(point).x, point->y};
    (p.*Map)(mapped);
    *point = {mapped.x, mapped.y};
    return 1;
  });
}
constexpr ::OLMRasterPortMapPointProc& OLMRasterPortMapPointProc = MapPoint<&GStatePort::MapPoint>;
constexpr ::OLMRasterPortInverseMapPointProc& OLMRasterPortInverseMapPointProc =
    MapPoint<&GStatePort::InverseMapPoint>;

void OLMRasterPortAttachCallbackDataProc(ZEVContainer* port, void* data) {
  Stored(port, [&](BasePort& p) { p.callbackData = data; });
}
void* OLMRasterPortGetCallbackDataProc(ZEVContainer* port) {
  return StoredOr<void*>(nullptr, port, [](const BasePort& p) { return p.GetCallbackData(); });
}
void OLMRasterPortDefineSpotColorPlateProc(ZEVContainer* port, ZEVContainer* space) {
  Stored(port, [&](BasePort& p) { p.DefineSpotColorPlate(Required<ColorSpace>(space)); });
}

void OLMRasterPortSetHalftoneOriginProc(ZEVContainer* port, int32_t x, int32_t y) {
  Stored(port, [&](RasterPort& p) {
    p.SetHalftoneOrigin(static_cast<int16_t>(x), static_cast<int16_t>(y));
  });
}
constexpr ::OLMRasterPortSetPatternCacheProc& OLMRasterPortSetPatternCacheProc =
    StoredCall<&RasterPort::SetPatternCache>;
void OLMRasterPortSetCursorProc(ZEVContainer* port, OLMCursorProc* proc) {
  Stored(port,
         [&](RasterPort& p) { p.SetCursorProc(reinterpret_cast<RasterPort::CursorProc*>(proc)); });
}
void OLMRasterPortSetVisRunProc(ZEVContainer*, const OLMRun*) {}
void OLMRasterPortEnableHalftoningProc(ZEVContainer*, int32_t) {}

// ---- Devices ----

int32_t OLMRasterPortSetDstProfileProcV2(ZEVContainer* port, ZEVContainer* profile, int32_t index) {
  return StoredOr(0, port, [&](RasterPort& p) {
    p.SetDstProfile(Required<ColorProfile>(profile), index);
    return 1;
  });
}

// A negative level is the present one.
ZEVContainer* OLMRasterPortGetImageProcV3(ZEVContainer* port, int32_t index, int32_t level,
                                          int32_t* keepsShape) {
  return StoredOr<ZEVContainer*>(nullptr, port, [&](RasterPort& p) {
    bool shape = false;
    ZEVContainer* image = HandleOf(p.GetImage(index, level, &shape));
    if (keepsShape) *keepsShape = shape;
    return image;
  });
}
ZEVContainer* OLMRasterPortGetImageProc(ZEVContainer* port, int32_t index) {
  return OLMRasterPortGetImageProcV3(port, index, -1, nullptr);
}
ZEVContainer* OLMRasterPortGetImageProcV2(ZEVContainer* port, int32_t index, int32_t depth) {
  return StoredOr<ZEVContainer*>(nullptr, port, [&](RasterPort& p) -> ZEVContainer* {
    const int32_t present = p.GetGState()->groupDepth;
    if (depth > present) return nullptr;
    return HandleOf(p.GetImage(index, depth < 0 ? 0 : present - depth, nullptr));
  });
}
ZEVContainer* OLMRasterPortGetImageDataProc(ZEVContainer* port, int32_t index,
                                            const OLMIntRect* rect) {
  return StoredOr<ZEVContainer*>(
      nullptr, port, [&](RasterPort& p) { return HandleOf(p.GetImageData(index, RectOf(rect))); });
}

// ---- Runs ----

static_assert(sizeof(OLMDeviceRect) == sizeof(Rect16));

const Run* RunOf(const OLMRun* run) { return reinterpret_cast<const Run*>(run); }

const OLMDeviceRect* BoundsOf(const Run* run) {
  return run ? reinterpret_cast<const OLMDeviceRect*>(&run->bounds) : nullptr;
}
FillRule RuleOf(int32_t evenOdd) { return evenOdd ? FillRule::EvenOdd : FillRule::NonZero; }

void OLMRasterPortRunClipProc(ZEVContainer* port, const OLMRun* run) {
  Stored(port, [&](RasterPort& p) { p.RunClip(RunOf(run)); });
}
void OLMRasterPortRunFillProc(ZEVContainer* port, const OLMRun* run) {
  Stored(port, [&](RasterPort& p) { p.RunFill(Given(RunOf(run))); });
}
constexpr auto& OLMRasterPortCacheClipProc = OLMRasterPortRunClipProc;
constexpr auto& OLMRasterPortCacheFillProc = OLMRasterPortRunFillProc;

// Finds a run of the port by `present`, and makes the client's result of it by `answer`.
template <typename Result, typename Present>
Result AnswerRun(ZEVContainer* port, Result (*answer)(const Run*), Present present) {
  return StoredOr(Result{}, port, [&](RasterPort& p) { return answer(present(p)); });
}
auto FillRunOf(int32_t evenOdd, int32_t withinClip) {
  return [=](RasterPort& p) { return p.CurrentFillRun(RuleOf(evenOdd), withinClip); };
}
auto StrokeRunOf(int32_t withinClip) {
  return [=](RasterPort& p) { return p.CurrentStrokeRun(withinClip); };
}
const Run* ClipRunOf(RasterPort& p) { return p.CurrentClipRun(); }

OLMRun* OLMRasterPortCurrentFillRunProc(ZEVContainer* port, int32_t evenOdd, int32_t withinClip) {
  return AnswerRun(port, CopyForClient, FillRunOf(evenOdd, withinClip));
}
OLMRun* OLMRasterPortCurrentStrokeRunProc(ZEVContainer* port, int32_t withinClip) {
  return AnswerRun(port, CopyForClient, StrokeRunOf(withinClip));
}
OLMRun* OLMRasterPortCurrentClipRunProc(ZEVContainer* port) {
  return AnswerRun(port, CopyForClient, ClipRunOf);
}
const OLMDeviceRect* OLMRasterPortCurrentFillRunBoundsProc(ZEVContainer* port, int32_t evenOdd,
                                                           int32_t withinClip) {
  return AnswerRun(port, BoundsOf, FillRunOf(evenOdd, withinClip));
}
const OLMDeviceRect* OLMRasterPortCurrentStrokeRunBoundsProc(ZEVContainer* port,
                                                             int32_t withinClip) {
  return AnswerRun(port, BoundsOf, StrokeRunOf(withinClip));
}
const OLMDeviceRect* OLMRasterPortCurrentClipRunBoundsProc(ZEVContainer* port) {
  return AnswerRun(port, BoundsOf, ClipRunOf);
}

template <typename Present>
void CopyBounds(ZEVContainer* port, OLMDeviceRect* bounds, Present present) {
  Stored(port, [&](RasterPort& p) {
    if (const OLMDeviceRect* found = BoundsOf(present(p))) Given(bounds) = *found;
  });
}
void OLMRasterPortCurrentFillBoundsProc(ZEVContainer* port, OLMDeviceRect* bounds) {
  CopyBounds(port, bounds, [](RasterPort& p) { return p.CurrentFillRun(); });
}
void OLMRasterPortCurrentStrokeBoundsProc(ZEVContainer* port, OLMDeviceRect* bounds) {
  CopyBounds(port, bounds, StrokeRunOf(true));
}
void OLMRasterPortCurrentClipBoundsProc(ZEVContainer* port, OLMDeviceRect* bounds) {
  CopyBounds(port, bounds, ClipRunOf);
}

// ---- Runs that clients cache as bytes ----

size_t OLMRasterPortCurrentFillCacheSizeProc(ZEVContainer* port, uint32_t flags) {
  return StoredOr(size_t{0}, port, [&](RasterPort& p) {
    return p.CurrentFillCacheSize(RuleOf(flags & OLMCacheEvenOdd), flags & OLMCacheWithinClip);
  });
}
void OLMRasterPortCurrentFillCacheProc(ZEVContainer* port, uint32_t flags, void* bytes) {
  Stored(port, [&](RasterPort& p) {
    if (!bytes) throw OLMBadParamException("the place for the bytes is missing");
    p.CurrentFillCache(RuleOf(flags & OLMCacheEvenOdd), flags & OLMCacheWithinClip, bytes);
  });
}
size_t OLMRasterPortCurrentStrokeCacheSizeProc(ZEVContainer* port, int32_t withinClip) {
  return StoredOr(size_t{0}, port,
                  [&](RasterPort& p) { return p.CurrentStrokeCacheSize(withinClip); });
}
void OLMRasterPortCurrentStrokeCacheProc(ZEVContainer* port, int32_t withinClip, void* bytes) {
  Stored(port, [&](RasterPort& p) {
    if (!bytes) throw OLMBadParamException("the place for the bytes is missing");
    p.CurrentStrokeCache(withinClip, bytes);
  });
}
size_t OLMRasterPortCurrentClipCacheSizeProc(ZEVContainer* port) {
  return StoredOr(size_t{0}, port, [](RasterPort& p) { return p.CurrentClipCacheSize(); });
}
void OLMRasterPortCurrentClipCacheProc(ZEVContainer* port, void* bytes) {
  Stored(port, [&](RasterPort& p) {
    if (!bytes) throw OLMBadParamException("the place for the bytes is missing");
    p.CurrentClipCache(bytes);
  });
}

// ---- Hit tests ----

template <typename Test>
int32_t Hit(ZEVContainer* port, Test test) {
  return StoredOr(0, port, [&](RasterPort& p) { return static_cast<int32_t>(test(p)); });
}
int32_t OLMRasterPortInFillProc(ZEVContainer* port, const OLMDeviceRect* rect) {
  return Hit(port, [&](RasterPort& p) { return p.InFill(RectOf(rect), FillRule::NonZero); });
}
int32_t OLMRasterPortInEOFillProc(ZEVContainer* port, const OLMDeviceRect* rect) {
  return Hit(port, [&](RasterPort& p) { return p.InFill(RectOf(rect), FillRule::EvenOdd); });
}
int32_t OLMRasterPortInStrokeProc(ZEVContainer* port, const OLMDeviceRect* rect) {
  return Hit(port, [&](RasterPort& p) { return p.InStroke(RectOf(rect)); });
}
int32_t OLMRasterPortInShowProcV2(ZEVContainer* port, const OLMDeviceRect* rect,
                                  const OLMTextRun* run, uint32_t mode) {
  return StoredOr(0, port, [&](RasterPort& p) {
    return static_cast<int32_t>(p.InShow(RectOf(rect), &Given(run), mode));
  });
}
int32_t OLMRasterPortInCacheProc(ZEVContainer* port, const OLMDeviceRect* rect, const OLMRun* run) {
  return Hit(port, [&](RasterPort& p) { return p.InCache(RectOf(rect), Given(RunOf(run))); });
}
int32_t OLMRasterPortClipClassProc(ZEVContainer* port, const OLMRect* userRect) {
  return Hit(port, [&](RasterPort& p) { return p.ClipClass(RectOf(userRect)); });
}
int32_t OLMRasterPortClipClassDevProc(ZEVContainer* port, const OLMDeviceRect* rect) {
  return Hit(port, [&](RasterPort& p) { return p.ClipClassDev(RectOf(rect)); });
}

// ---- Windows and device contexts ----

OLMWindowRecord* OLMRasterPortSetWinDCProcV2(ZEVContainer* port, OLMWinDCProc* proc, void* data) {
  return StoredOr<OLMWindowRecord*>(nullptr, port, [&](BasePort& p) {
    OLMWindowRecord& record = As<WindowPort>(p).Record();
    record.contextProc = proc;
    record.contextData = data;
    return &record;
  });
}

void PlatformDevice(RasterPort& port, void* context) {
  PlatformBlitToDC(port, static_cast<SurfaceContext*>(context));
}
void PlatformBlit(RasterPort& port, void* window) {
  PlatformBlitToDC(port, ContextOfWindow(static_cast<SurfaceWindow*>(window)).get());
}
void PlatformBitmap(RasterPort& port, void* bitmap) {
  PlatformBlitToDC(port, ContextOfBitmap(static_cast<SurfaceBitmap*>(bitmap)).get());
}

template <auto Show>
ZEVError* ShowV2(ZEVContainer* port, void* target) {
  return Returned(port, [&](RasterPort& p) { Show(p, target); });
}
template <auto Show>
int32_t ShowV1(ZEVContainer* port, void* target) {
  return StoredOr(0, port, [&](RasterPort& p) { return Show(p, target), 1; });
}
constexpr ::OLMRasterPortPlatformDeviceProcV2& OLMRasterPortPlatformDeviceProcV2 =
    ShowV2<PlatformDevice>;
constexpr ::OLMRasterPortPlatformBlitProcV2& OLMRasterPortPlatformBlitProcV2 = ShowV2<PlatformBlit>;
constexpr ::OLMRasterPortPlatformBitmapProcV2& OLMRasterPortPlatformBitmapProcV2 =
    ShowV2<PlatformBitmap>;
constexpr ::OLMRasterPortPlatformDeviceProc& OLMRasterPortPlatformDeviceProc =
    ShowV1<PlatformDevice>;
constexpr ::OLMRasterPortPlatformBlitProc& OLMRasterPortPlatformBlitProc = ShowV1<PlatformBlit>;
int32_t OLMRasterPortPlatformBitmapProc(ZEVContainer*, void*) { return 0; }

}  // namespace

std::span<const PublishedInterface> RasterPortInterfaces() {
  static const zev::ProcRow procs[] = {OLMRasterPortInterface_PROCS(ZEV_PROC_ROW)
                                           OLMRasterPortInterface_EARLIER_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow newProcs[] = {OLMNewRasterPortInterface_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMRasterPortInterface", procs},
                                                  {"OLMNewRasterPortInterface", newProcs}};
  return interfaces;
}

}  // namespace olm
