// Ports that offer only the earlier drawing procs keep their errors to themselves. An adapter in
// the method table calls the earlier proc, then asks the port whether it holds an error.

#include "olm_port_client.h"

#include <cstring>

namespace ZEV_HIDDEN olm {
namespace {

// Looks a proc up by its name and type name, and lets FindOLMPortMethodAdapter offer a substitute.
// The earlier type names passed here aren't among those it substitutes, so the search can't go
// round in circles. Proc has to be the type that the name's second string gives, since the cast
// checks nothing.
template <typename Proc>
Proc* FindEarlier(ZEVContainer* port, const ZEVProcName& name) {
  ZEVProc found;
  zev::FetchMethodTable({&name, 1}, port, FindOLMPortMethodAdapter, {&found, 1});
  return reinterpret_cast<Proc*>(found);
}

constexpr ZEVProcName kPeekError = {"PeekError", "OLMPortPeekErrorProc"};

// The earlier proc merely says whether there is an error, so the caller gets ZEVErrorUnknown
// without details, or null if there is none. NewReference gives the caller a reference that
// outlasts the temporary.
ZEVError* OLMPortPeekErrorAdapter(ZEVContainer* port) {
  if (!FindEarlier<OLMPortPeekErrorProc>(port, kPeekError)(port)) return nullptr;
  return zev::CZEVError(ZEVErrorUnknown).NewReference();
}

// An entry holds the method, the proc type that callers want and the type that a port may offer
// instead. The list is expanded once into names and once into fallbacks, so both stay in step.
#define ADAPTED_PROCS(PROC)                                                    \
  PROC(Clip, OLMPortClipProcV2, OLMPortClipProc)                               \
  PROC(EOClip, OLMPortEOClipProcV2, OLMPortEOClipProc)                         \
  PROC(StrokePathClip, OLMPortStrokePathClipProcV2, OLMPortStrokePathClipProc) \
  PROC(Fill, OLMPortFillProcV2, OLMPortFillProc)                               \
  PROC(EOFill, OLMPortEOFillProcV2, OLMPortEOFillProc)                         \
  PROC(FillClip, OLMPortFillClipProcV2, OLMPortFillClipProc)                   \
  PROC(TextClip, OLMPortTextClipProcV2, OLMPortTextClipProc)                   \
  PROC(Stroke, OLMPortStrokeProcV2, OLMPortStrokeProc)                         \
  PROC(Show, OLMPortShowProcV3, OLMPortShowProcV2)                             \
  PROC(ShowFloat, OLMPortShowFloatProcV3, OLMPortShowFloatProcV2)              \
  PROC(Image, OLMPortImageProcV2, OLMPortImageProc)                            \
  PROC(ShadingFill, OLMPortShadingFillProcV2, OLMPortShadingFillProc)          \
  PROC(StartTransparencyGroup, OLMPortStartTransparencyGroupProcV2,            \
       OLMPortStartTransparencyGroupProc)                                      \
  PROC(EndTransparencyGroup, OLMPortEndTransparencyGroupProcV2, OLMPortEndTransparencyGroupProc)

// The names must be variables of the namespace, because Adapter takes one by reference as a
// template argument, which needs static storage.
#define EARLIER_NAME(method, wanted, earlier) \
  constexpr ZEVProcName kEarlier##method = {#method, #earlier};
ADAPTED_PROCS(EARLIER_NAME)

template <const ZEVProcName& kName, typename Earlier, typename... Arguments>
ZEVError* Adapter(ZEVContainer* port, Arguments... arguments) {
  // The result of the earlier proc is dropped. The error comes from the question that follows, so
  // no other call to the port may come between the two.
  FindEarlier<Earlier>(port, kName)(port, arguments...);
  return OLMPortPeekErrorAdapter(port);
}

struct Fallback {
  const char* wanted;
  const ZEVProcName& earlier;
  ZEVProc adapter;
};

// The cast to the wanted type lets the compiler deduce Arguments from that signature. The earlier
// proc gets the same arguments, so a pair that doesn't fit fails to compile.
#define FALLBACK(method, wanted, earlier) \
  {#wanted, kEarlier##method,             \
   reinterpret_cast<ZEVProc>(static_cast<wanted*>(Adapter<kEarlier##method, earlier>))},

// New points to one of the interface's fields, each of which takes the error's address as its last
// argument. The error is checked before the port is returned.
template <auto New, typename... Arguments>
ZEVContainer* NewRasterPort(Arguments... arguments) {
  ZEVError* error = nullptr;
  ZEVContainer* port = (RequireProcs<_t_OLMNewRasterPortInterface>().*New)(arguments..., &error);
  zev::Check(error);
  return port;
}

ZEVContainer* Valid(ZEVContainer* port) {
  if (!port) throw zev::HVNException("invalid container");
  return port;
}

}  // namespace

ZEVProc FindOLMPortMethodAdapter(ZEVContainer* container, const char*, const char* proc) {
  const Fallback fallbacks[] = {
      {"OLMPortGetZEVErrorProc", kPeekError, reinterpret_cast<ZEVProc>(OLMPortPeekErrorAdapter)},
      ADAPTED_PROCS(FALLBACK)};
  for (const Fallback& fallback : fallbacks) {
    if (std::strcmp(fallback.wanted, proc) != 0) continue;
    // The result is dropped, as the adapter looks the proc up anew on each call. Asking here
    // brings any failure of the search forward to the time when the method is fetched.
    FindEarlier<void()>(container, fallback.earlier);
    return fallback.adapter;
  }
  return nullptr;
}

PortClient::PortClient(ZEVContainer* port)
    : port_(Valid(port)), methods_(zev::GetMethodTable<OLMPortMethods>(port)) {
  // In the font engine, the glue to the binder returns null instead of throwing.
  if (!methods_) throw zev::CZEVError("missing method", "ZEV");
}

COLMRasterPort::COLMRasterPort(ZEVContainer* port) : COLMPort(port) {
  // The interface isn't kept. Asking for it now makes its absence show when the port is made.
  if (!zev::GetInterfaceProcs<_t_OLMGStatePortInterface>())
    throw zev::HVNException("couldn't construct gstate port interface");
}

COLMRasterPort COLMRasterPort::OfImage(ZEVContainer* image) {
  return COLMRasterPort(NewRasterPort<&_t_OLMNewRasterPortInterface::NewImagePort>(image));
}

COLMRasterPort COLMRasterPort::OfWindow(void* window, void* value) {
  return COLMRasterPort(NewRasterPort<&_t_OLMNewRasterPortInterface::NewWindowPort>(window, value));
}

COLMRasterPort COLMRasterPort::OfBitmap(void* deviceContext, void* unused) {
  return COLMRasterPort(
      NewRasterPort<&_t_OLMNewRasterPortInterface::NewBitmapPort>(deviceContext, unused));
}

COLMDisplayListPort::COLMDisplayListPort(const zev::CZEVPositionableStream& stream,
                                         bool snapshotPaints, bool dropComments)
    : COLMPort(RequireProcs<_t_OLMDisplayListPortInterface>().NewPort(stream.get(), snapshotPaints,
                                                                      dropComments)) {}

}  // namespace olm
