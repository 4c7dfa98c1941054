// New paints.

#include "constant_paint_cache.h"
#include "interfaces.h"
#include "proc_conventions.h"

namespace olm {
namespace {

ZEVContainer* OLMNewConstantServerProcV2(ZEVContainer* space, const float* values) {
  return Reported<ZEVContainer*>(nullptr, [&] {
    ConstantPaintCache* cache = constantPaintCache.get();
    if (!cache) cache = &constantPaintCache.Emplace();
    return HandleOf(cache->GetPaint(Required<ColorSpace>(space), &Given(values)));
  });
}

// ---- Paints that are still to come ----

constexpr char kNoShadings[] = "shadings can't be painted yet";
constexpr char kNoPatterns[] = "patterns and soft masks can't be painted yet";
constexpr char kNoImages[] = "images can't be painted yet";

constexpr ::OLMNewAxialShadingServerProcV2& OLMNewAxialShadingServerProcV2 = NotYet<kNoShadings>;
constexpr ::OLMNewRadialShadingServerProcV2& OLMNewRadialShadingServerProcV2 = NotYet<kNoShadings>;
constexpr ::OLMNewFunctionShadingServerProcV2& OLMNewFunctionShadingServerProcV2 =
    NotYet<kNoShadings>;
constexpr ::OLMNewMeshShadingServerProcV2& OLMNewMeshShadingServerProcV2 = NotYet<kNoShadings>;
constexpr ::OLMNewLatticeShadingServerProcV2& OLMNewLatticeShadingServerProcV2 =
    NotYet<kNoShadings>;
constexpr ::OLMNewMeshShadingFloatServerProc& OLMNewMeshShadingFloatServerProc =
    NotYet<kNoShadings>;
constexpr ::OLMNewGradientServerProcV3& OLMNewGradientServerProcV3 = NotYet<kNoShadings>;
constexpr ::OLMNewGradientServerProcV4& OLMNewGradientServerProcV4 = NotYet<kNoShadings>;
constexpr ::OLMNewPatternServerProcV6& OLMNewPatternServerProcV6 = NotYet<kNoPatterns>;
constexpr ::OLMNewSoftMaskServerProc& OLMNewSoftMaskServerProc = NotYet<kNoPatterns>;
constexpr ::OLMNewImageServerProcV2& OLMNewImageServerProcV2 = NotYet<kNoImages>;
constexpr ::OLMNewCompositeServerProcV2& OLMNewCompositeServerProcV2 = NotYet<kNoImages>;
constexpr ::OLMNewCompositeServerProcV3& OLMNewCompositeServerProcV3 = NotYet<kNoImages>;
constexpr ::OLMNewEPSServerProc& OLMNewEPSServerProc = NotYet<kNoImages>;
constexpr ::OLMNewEPSServerProcV2& OLMNewEPSServerProcV2 = NotYet<kNoImages>;
constexpr ::OLMNewEPSServer2Proc& OLMNewEPSServer2Proc = NotYet<kNoImages>;

}  // namespace

std::span<const PublishedInterface> PaintInterfaces() {
  static const zev::ProcRow procs[] = {OLMNewPaintInterface_PROCS(ZEV_PROC_ROW)
                                           OLMNewPaintInterface_EARLIER_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMNewPaintInterface", procs}};
  return interfaces;
}

}  // namespace olm
