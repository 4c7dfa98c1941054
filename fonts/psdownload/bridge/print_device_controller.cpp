/*
 * Provides a controller that stands on two streams and the given settings. The state lives in a
 * PrintDeviceController inside a container; the procedures of kMethods receive the container and
 * reach that state through GetImpl. RegisterPrintDeviceControllerImpl publishes them under the
 * interface name with which NewStreamDeviceController makes its containers, so it has to run
 * first. As FindPSResource finds nothing, HoldProcSet registers a new record and sends the set
 * again at each call.
 */
#include "print_device_controller.h"

#include "engine_memory.h"
#include "engine_status.h"

namespace kerjet {
namespace {

constexpr char kInterfaceName[] = "KJPrintDeviceControllerInterface";
constexpr char kImplementationName[] = "KJPrintDeviceControllerImpl";
constexpr int32_t kUnknownVersion = -1;

struct PrintDeviceController : Allocated {
  ~PrintDeviceController() {
    // Each record is freed by its own procedure, since the code that made it knows its full type
    // and this one doesn't.
    for (KJPSResource* record : resources) record->Free(record);
  }

  KJStream* asciiStream = nullptr;
  KJStream* binaryStream = nullptr;
  KJPSDeviceSettings settings{};
  Vector<KJPSResource*> resources;  // kept only to be freed
};

// The containers made here have one instance, which the binder shows without a search.
PrintDeviceController& GetImpl(ZEVContainer* container) {
  const ptrdiff_t offset =
      zev::GetInterfaceProcs<_t_ZEVContainerInterface>()->GetOffsetToPrimaryInstance(container);
  const auto* primary =
      reinterpret_cast<const ZEVPrimaryInstance*>(reinterpret_cast<char*>(container) + offset);
  // instance is the pointer that NewStreamDeviceController gave to the container, so the cast goes
  // back to the type it had.
  return *static_cast<PrintDeviceController*>(primary->instance);
}

constexpr Controller kMethods = {
    .MakePSVMAvail = [](ZEVContainer*, int32_t) {},
    .FindPSResource = [](ZEVContainer*, const void*) -> KJPSResource* { return nullptr; },
    .RegisterPSResource = [](ZEVContainer* c, KJPSResource* record) -> KJBool {
      // True means that the device now owns the record and frees it in its destructor;
      // RecordOfProcSet lets go of its own pointer only on that answer.
      return Guarded([&] { return GetImpl(c).resources.emplace_back(record) != nullptr; });
    },
    .GetASCIIStream = [](ZEVContainer* c) { return GetImpl(c).asciiStream; },
    .GetBinaryStream = [](ZEVContainer* c) { return GetImpl(c).binaryStream; },
    .GetCanDoBinary = [](ZEVContainer* c) { return GetImpl(c).settings.canDoBinary; },
    .SetCanDoBinary = [](ZEVContainer* c, KJBool can) { GetImpl(c).settings.canDoBinary = can; },
    .GetTTFontDownload = [](ZEVContainer* c) { return GetImpl(c).settings.ttFontDownload; },
    .GetPSFontDownload = [](ZEVContainer* c) { return GetImpl(c).settings.psFontDownload; },
    .GetPSSupportLevel = [](ZEVContainer* c) { return GetImpl(c).settings.languageLevel; },
    .SetPSSupportLevel = [](ZEVContainer* c, int32_t n) { GetImpl(c).settings.languageLevel = n; },
    .GetPSVersion = [](ZEVContainer*) { return kUnknownVersion; },
    .QueryPrinterRes = [](ZEVContainer*, const char*, const char*, uint8_t*, uint8_t*) -> KJBool {
      return false;
    },
    .FontResStatusChng = [](ZEVContainer*, const char*, int32_t, int32_t, const char*, const char*,
                            const char*, int32_t) -> KJBool { return false; },
    .GetProgress = [](ZEVContainer*) -> ZEVProgress* { return nullptr; },
    .AbortJob = [](ZEVContainer*) { return 0; },
    .GetFontSubstitutionPolicy = [](ZEVContainer*) -> int32_t { return KJSubstituteOblique; },
};

}  // namespace

size_t WriteToStream(KJStream* stream, std::span<const uint8_t> data) {
  if (!stream || !stream->proc || data.empty()) return 0;
  // count goes in as the bytes offered and comes back as the bytes taken. If 200 of 500 are taken
  // the answer is 200, which HoldProcSet treats as a failure.
  size_t count = data.size();
  stream->proc(stream, KJStreamWrite, const_cast<uint8_t*>(data.data()), &count);
  return count;
}

void RegisterPrintDeviceControllerImpl() {
// Each method in the interface's list becomes a row with its name, the procedure's name and the
// address from kMethods.
#define METHOD_ROW(method, proc) {#method, #proc, reinterpret_cast<ZEVProc>(kMethods.method)},
  const zev::ProcRow rows[] = {OLMPrintDeviceControllerInterface_PROCS(METHOD_ROW)};
#undef METHOD_ROW
  if (!zev::RegisterProcs(rows, kInterfaceName)) throw StatusError(Status::Refused);
}

void UnregisterPrintDeviceControllerImpl() { zev::ZEVClientUnregisterInterface(kInterfaceName); }

ControllerRef NewStreamDeviceController(KJStream* asciiStream, KJStream* binaryStream,
                                        const KJPSDeviceSettings& settings) {
  const zev::ZEVStringAtomRef interfaceName(kInterfaceName), implementation(kImplementationName);
  // A plain pointer, because the container deletes the device through the procedure passed below.
  auto* device = new PrintDeviceController;
  device->asciiStream = asciiStream;
  device->binaryStream = binaryStream;
  device->settings = settings;
  ControllerRef controller(zev::NewZEVFullContainer(
      device, interfaceName, implementation,
      [](void* object) { delete static_cast<PrintDeviceController*>(object); }));
  // A null container has already thrown in the constructor; this catches one that lacks a method.
  if (!controller) throw StatusError(Status::Refused);
  return controller;
}

}  // namespace kerjet
