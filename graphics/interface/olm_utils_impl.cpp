// The utility procs: services that belong to no single object.

#include "band_renderer.h"
#include "color_mgr.h"
#include "composite_color_space.h"
#include "constant_paint_cache.h"
#include "context_ports.h"
#include "device_manager.h"
#include "gradient.h"
#include "interfaces.h"
#include "proc_conventions.h"

namespace olm {
namespace {

// ---- Runs ----

const Run& RunOf(const OLMRun* run) {
  if (!run) throw OLMBadParamException("the run is missing");
  return *reinterpret_cast<const Run*>(run);
}

template <auto Combine>
OLMRun* CombineRuns(const OLMRun* a, const OLMRun* b) {
  return Reported<OLMRun*>(nullptr,
                           [&] { return CopyForClient(Combine(RunOf(a), RunOf(b)).get()); });
}
constexpr auto& OLMUtilsIntersectRunsProc =
    CombineRuns<static_cast<RunRef (*)(const Run&, const Run&)>(RunIntersect)>;
constexpr auto& OLMUtilsUnionRunsProc = CombineRuns<RunUnion>;

void OLMUtilsReleaseRunProc(OLMRun* run) { ReleaseClientRun(run); }

OLMRun* OLMUtilsTranslateRunProc(OLMRun* run, int32_t dx, int32_t dy, int32_t copy) {
  return Reported<OLMRun*>(nullptr, [&]() -> OLMRun* {
    const Run& given = RunOf(run);
    OLMRun* moved = copy ? CopyForClient(&given) : run;
    if (RunTranslate(*reinterpret_cast<Run*>(moved), dx, dy)) return moved;
    if (copy) ReleaseClientRun(moved);
    return nullptr;
  });
}

const OLMDeviceRect* OLMUtilsGetRunBoundsProc(const OLMRun* run) {
  return run ? reinterpret_cast<const OLMDeviceRect*>(&RunOf(run).bounds) : nullptr;
}
size_t OLMUtilsGetRunSizeProc(const OLMRun* run) { return run ? RunOf(run).byteSize : 0; }

// ---- The display ----

int32_t OLMUtilsRegisterMonitorProc(OLMMonitorProc* proc) {
  return proc && RegisterDisplayListener(proc);
}
int32_t OLMUtilsUnregisterMonitorProc(OLMMonitorProc* proc) {
  UnregisterDisplayListener(proc);
  return 1;
}

void OLMUtilsResetDrawWindowProc(ZEVContainer* port, void* window) {
  Stored(port, [&](BasePort& p) {
    if (auto* drawsOnWindow = dynamic_cast<WindowPort*>(&p))
      drawsOnWindow->Record().window = window;
  });
}

int32_t OLMUtilsWinInitImageV3(void* deviceContext, void* bitmap, DCImageRecord* record) {
  return Reported(0, [&] {
    DCImageRecord& described = Given(record);
    described = DescribeDC(static_cast<SurfaceContext*>(deviceContext),
                           static_cast<SurfaceBitmap*>(bitmap));
    return 1;
  });
}
int32_t OLMUtilsWinInitImageV2(void* const* deviceContext, void* const* bitmap,
                               DCImageRecord* record) {
  return OLMUtilsWinInitImageV3(deviceContext ? *deviceContext : nullptr,
                                bitmap ? *bitmap : nullptr, record);
}

// ---- A paint as pixels ----

int32_t OLMUtilsPaintImageV2(ZEVContainer* paint, ZEVContainer* space, const OLMRect* area,
                             uint32_t resolution, uint32_t budget, int32_t mode, void* client,
                             OLMBandsEventProc* begin, OLMBandProc* band, OLMBandsEventProc* end) {
  return Reported(1, [&] {
    return int{
        RenderImageBands({Required<PaintServer>(paint), Required<ColorSpace>(space), RectOf(area),
                          resolution, budget, mode, client, begin, band, end}) != kBandsDone};
  });
}
int32_t OLMUtilsPaintImage() {
  return Reported(
      0, []() -> int { throw OLMInternalException("PaintImage of version 1 isn't available"); });
}

// ---- Gradients ----

OLMGradient* OLMUtilsOLMGradientNewV2(int32_t kind, int32_t stops, int32_t extend) {
  return Reported<OLMGradient*>(nullptr,
                                [&] { return New<OLMGradient>(kind, stops, extend).Yield(); });
}
OLMGradient* OLMUtilsOLMGradientNew(int32_t kind, int32_t stops) {
  return OLMUtilsOLMGradientNewV2(kind, stops, OLMGradientExtendBoth);
}

// 1 when `body` has run.
template <typename Body>
int32_t WithGradient(OLMGradient* gradient, Body body) {
  return Reported(0, [&] { return body(Given(gradient)), 1; });
}

int32_t OLMUtilsOLMGradientAddRef(OLMGradient* gradient) {
  return WithGradient(gradient, [](OLMGradient& g) { g.AddRef(); });
}
int32_t OLMUtilsOLMGradientRelease(OLMGradient* gradient) {
  return WithGradient(gradient, [](OLMGradient& g) { g.Release(); });
}

int32_t OLMUtilsOLMGradientSetColorStop(OLMGradient* gradient, int32_t index, float position,
                                        float midpoint, ZEVContainer* space, const float* values) {
  return WithGradient(gradient, [&](OLMGradient& g) {
    g.SetColorStop(index, position, midpoint, Required<ColorSpace>(space), &Given(values));
  });
}

int32_t OLMUtilsOLMGradientGetInfoV2(OLMGradient* gradient, int32_t* kind, int16_t* stops,
                                     int32_t* extend) {
  return WithGradient(gradient, [&](OLMGradient& g) {
    Put(kind, g.Kind());
    Put(stops, static_cast<int16_t>(g.Stops().size()));
    Put(extend, static_cast<int32_t>(g.GetExtendMode()));
  });
}
int32_t OLMUtilsOLMGradientGetInfo(OLMGradient* gradient, int32_t* kind, int16_t* stops) {
  return OLMUtilsOLMGradientGetInfoV2(gradient, kind, stops, nullptr);
}

int32_t OLMUtilsOLMGradientGetColorStopV2(OLMGradient* gradient, int16_t index, float* position,
                                          float* midpoint, ZEVContainer** space, float* values) {
  return WithGradient(gradient, [&](OLMGradient& g) {
    const GradientColorStop& stop = g.GetColorStop(static_cast<uint16_t>(index));
    Put(position, stop.position);
    Put(midpoint, stop.midpoint);
    Put(space, HandleOf(stop.space));
    if (values) std::ranges::copy(stop.values, values);
  });
}

int32_t OLMUtilsOLMGradientGetInkCount() { return 0; }
int32_t OLMUtilsOLMGradientGetInk() { return 0; }
int32_t OLMUtilsConvertToBeziersProc() { return 0; }

// ---- Colour management and caches ----

int32_t OLMUtilsSetUncalProfile(int32_t family, ZEVContainer* profile) {
  return Reported(0, [&] {
    RequireColorMgr().SetUncalProfile(ColorFamily{family}, Optional<ColorProfile>(profile));
    return 1;
  });
}
int32_t OLMUtilsSetUncalProfilePolicyV3(int32_t policy) {
  return Reported(0, [&] {
    return static_cast<int32_t>(RequireColorMgr().SetUncalProfilePolicy(UncalPolicy{policy}));
  });
}

uint32_t OLMUtilsGetXFormCacheSizeMaxProc() {
  return GetColorMgr() ? GetColorMgr()->Cache().Limit() : 0;
}
uint32_t OLMUtilsGetXFormCacheSizeUsedProc() {
  return GetColorMgr() ? GetColorMgr()->Cache().Count() : 0;
}
void OLMUtilsSetXFormCacheSizeMaxProc(uint32_t limit) {
  if (ColorMgr* manager = GetColorMgr()) manager->Cache().SetLimit(limit);
}
void OLMUtilsFlushXFormCacheProc() {
  if (ColorMgr* manager = GetColorMgr()) manager->FlushXFormCache();
}

int32_t OLMUtilsSetUncalProfilePolicyV2(int32_t unlessBothHave, int32_t always) {
  const int32_t policy = unlessBothHave ? OLMUncalUnlessBothHave
                         : always       ? OLMUncalAlways
                                        : OLMUncalForSpacesWithout;
  return OLMUtilsSetUncalProfilePolicyV3(policy) == OLMUncalUnlessBothHave;
}
int32_t OLMUtilsSetUncalProfilePolicy(int32_t unlessBothHave) {
  return OLMUtilsSetUncalProfilePolicyV2(unlessBothHave, false);
}

void OLMUtilsFlushGlobalCachesProc() {
  OLMUtilsFlushXFormCacheProc();
  constantPaintCache.Terminate();
  FlushCompositeSpaceCache();
  if (RasDevManager* manager = RasDevManager::Get()) manager->FlushCaches();
}

}  // namespace

std::span<const PublishedInterface> UtilsInterfaces() {
  static const zev::ProcRow procs[] = {OLMUtilsInterface_PROCS(ZEV_PROC_ROW)
                                           OLMUtilsInterface_EARLIER_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMUtilsInterface", procs}};
  return interfaces;
}

}  // namespace olm
