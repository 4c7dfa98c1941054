// The procs of display lists, multiplex ports and resource ports.

#include "display_list_port.h"
#include "interfaces.h"
#include "multiplex_port.h"
#include "proc_conventions.h"
#include "resource_port.h"

namespace olm {
namespace {

// ---- Display lists ----

ZEVContainer* OLMDisplayListPortNewPortProcV5(ZEVContainer* stream, int32_t snapshotPaints,
                                              int32_t dropComments) {
  return Made([&] {
    return New<DispListPort>(zev::CZEVPositionableStream(stream), snapshotPaints != 0,
                             dropComments != 0);
  });
}
ZEVContainer* OLMDisplayListPortNewPortProcV4(ZEVContainer* stream, int32_t snapshotPaints) {
  return OLMDisplayListPortNewPortProcV5(stream, snapshotPaints, false);
}

int32_t OLMDisplayListPortIsDisplayListPortProc(ZEVContainer* port) {
  return Reported(0, [&] {
    return int{dynamic_cast<DispListPort*>(FindContainerImpl(port, ObjectClass::Port)) != nullptr};
  });
}

void OLMDisplayListPortPlayDisplayListProc(ZEVContainer* list, ZEVContainer* target,
                                           OLMCommentProc* comments) {
  Stored(list, [&](BasePort& p) { As<DispListPort>(p).Play(COLMPort(target), comments); });
}

void OLMDisplayListPortAddCommentProc(ZEVContainer* list, int32_t kind, const void* data,
                                      size_t length) {
  Stored(list, [&](BasePort& p) { As<DispListPort>(p).AddComment(kind, data, length); });
}

// ---- Multiplex ports ----

ZEVContainer* OLMMultiPlexPortNullPortV2Proc() { return Made(MultiPlexPort::Make); }

ZEVContainer* OLMMultiPlexPortNewPortV2Proc(ZEVContainer* first) {
  return Made([&] {
    auto port = MultiPlexPort::Make();
    port->AppendPort(COLMPort(first));
    return port;
  });
}

int32_t OLMMultiPlexPortAppendPortProc(ZEVContainer* multiplex, ZEVContainer* port) {
  return StoredOr(0, multiplex, [&](BasePort& p) {
    return int{As<MultiPlexPort>(p).AppendPort(COLMPort(port))};
  });
}

int32_t OLMMultiPlexPortRemovePortProc(ZEVContainer* multiplex, ZEVContainer* port) {
  return StoredOr(0, multiplex, [&](BasePort& p) {
    return int{As<MultiPlexPort>(p).RemovePort(PortClient(port).get())};
  });
}

// ---- Resource ports ----

using Resources = ResourcePort::Resources;

ZEVContainer* OLMResourcePortNewPortProc() { return Made(New<ResourcePort>); }

template <auto... kFlags>
int32_t UsesAny(ZEVContainer* port) {
  return StoredOr(0, port,
                  [](BasePort& p) { return int{((As<ResourcePort>(p).Used().*kFlags) || ...)}; });
}
constexpr auto& OLMResourcePortHasTransparencyProc =
    UsesAny<&Resources::usesTransparency, &Resources::usesNonNormalBlend>;
constexpr auto& OLMResourcePortHasNonNormalBlendModesProc = UsesAny<&Resources::usesNonNormalBlend>;
constexpr auto& OLMResourcePortHasNonIsolatedBlendsProc = UsesAny<&Resources::usesNonIsolatedBlend>;
constexpr auto& OLMResourcePortHasNonInkPreservingBlendModesProc =
    UsesAny<&Resources::usesNonInkPreservingBlend>;
constexpr auto& OLMResourcePortHasOverPrintProc = UsesAny<&Resources::usesOverPrint>;
constexpr auto& OLMResourcePortHasTextProc = UsesAny<&Resources::usesText>;
constexpr auto& OLMResourcePortHasGradientProc = UsesAny<&Resources::usesGradient>;
constexpr auto& OLMResourcePortHasGradientMeshProc = UsesAny<&Resources::usesGradientMesh>;
constexpr auto& OLMResourcePortMarksProcessPlatesProc = UsesAny<&Resources::marksProcessPlates>;

ZEVContainer* OLMResourcePortGetNthSpotColorProcV2(ZEVContainer* port, uint32_t index) {
  return StoredOr<ZEVContainer*>(nullptr, port, [&](BasePort& p) {
    const std::span<const Ref<ColorSpace>> spots = As<ResourcePort>(p).SpotColors();
    return index < spots.size() ? HandleOf(spots[index]) : nullptr;
  });
}

}  // namespace

std::span<const PublishedInterface> DisplayListPortInterfaces() {
  static const zev::ProcRow procs[] = {OLMDisplayListPortInterface_PROCS(ZEV_PROC_ROW)
                                           OLMDisplayListPortInterface_EARLIER_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMDisplayListPortInterface", procs}};
  return interfaces;
}

std::span<const PublishedInterface> MultiPlexPortInterfaces() {
  static const zev::ProcRow procs[] = {OLMMultiPlexPortInterface_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMMultiPlexPortInterface", procs}};
  return interfaces;
}

std::span<const PublishedInterface> ResourcePortInterfaces() {
  static const zev::ProcRow procs[] = {OLMResourcePortInterface_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMResourcePortInterface", procs}};
  return interfaces;
}

}  // namespace olm
