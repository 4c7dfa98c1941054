// State, initialisation and termination of the client glue. It fetches the binder's five base
// procs, then the essential interfaces, then starts the library's own objects.

#include <exception>

#include "binder_procs.h"
#include "zev_client.h"
#include "zev_errors.h"
#include "zev_methods.h"

namespace ZEV_HIDDEN zev {
namespace {

// The procs of the interface "ZEV" that every library needs. ZEVAssertNoObjects does nothing, and a
// binder may lack it.
#define BASE_PROCS(PROC)                               \
  PROC(ZEVRegisterProcAddress, ZEVRegisterProcAddress) \
  PROC(ZEVReportError, ZEVReportError)                 \
  PROC(ZEVUnregisterInterface, ZEVUnregisterInterface) \
  PROC(ZEVGetUnregisterCount, ZEVGetUnregisterCount)   \
  PROC(ZEVIsMultiThreaded, ZEVIsMultiThreaded)
// One list makes both the fields and the table of names, so both have the same order;
// FetchBaseProcs copies by position and needs that.
struct BaseProcs {
  BASE_PROCS(ZEV_SLOT) static constexpr ZEVProcName kProcs[] = {BASE_PROCS(ZEV_PROC_NAME)};
};

struct Client {
  // Set while the glue is up, null while it is down.
  ZEVGetProcAddress* getProcAddress = nullptr;
  BaseProcs base{};
  std::span<LazyTerminate* const> objects;
  ClientForm form = ClientForm::Graphics;
  // Only counts up, so that BinderStamp differs after a restart and procs cached earlier are
  // fetched again.
  uint32_t starts = 0;
  bool started = false;  // from here on a missing proc is an error
};
constinit Client client;

bool FetchBaseProcs(ZEVGetProcAddress* getProcAddress) {
  // Collected here first, so a missing proc leaves client.base as it was.
  ZEVProc procs[std::size(BaseProcs::kProcs)];
  static_assert(sizeof procs == sizeof(BaseProcs));
  for (size_t i = 0; i < std::size(procs); ++i) {
    procs[i] = getProcAddress("ZEV", BaseProcs::kProcs[i].method, BaseProcs::kProcs[i].proc);
    if (!procs[i]) return false;
  }
  std::memcpy(&client.base, procs, sizeof procs);
  return true;
}

bool StartObjects() {
  for (size_t i = 0; i < client.objects.size(); ++i) {
    bool started = false;
    try {
      started = client.objects[i]->Initialize();
    } catch (const CZEVError&) {  // reported when it was made
    } catch (const std::exception& failure) {
      ZEVClientReportError(failure.what());
    } catch (...) {
    }
    // Only the objects before the failed one have started: if object 2 fails, 1 and then 0 are
    // terminated, and 2 itself is not.
    if (!started) {
      while (i > 0) client.objects[--i]->Terminate();
      return false;
    }
  }
  return true;
}

}  // namespace

bool ZEVClientInitialize(ZEVGetProcAddress* getProcAddress, std::span<LazyTerminate* const> objects,
                         ClientForm form) {
  if (client.getProcAddress) return true;
  if (!getProcAddress || !FetchBaseProcs(getProcAddress)) return false;
  // BinderStamp and the lookups below work only once this is set; a failure after this point must
  // clear it again.
  client.getProcAddress = getProcAddress;
  client.objects = objects;
  client.form = form;
  client.started = false;
  ++client.starts;
  // These calls also fill cachedProcs, which EssentialProcs reads without a check.
  if (GetInterfaceProcs<_t_ZEVContainerInterface>() && GetInterfaceProcs<_t_ZEVErrorInterface>() &&
      GetInterfaceProcs<_t_ZEVStringInterface>() && GetInterfaceProcs<_t_ZEVMemoryInterface>()) {
    // Set before the objects start, so a proc missing in their Initialize can throw, and
    // StartObjects turns that into a failed start.
    client.started = true;
    primaryInstanceOffset =
        GetInterfaceProcs<_t_ZEVContainerInterface>()->GetOffsetToPrimaryInstance(nullptr);
    if (StartObjects()) return true;
  }
  client.getProcAddress = nullptr;
  return false;
}

void ZEVClientTerminate() {
  if (!client.getProcAddress) return;
  // The objects may still call the binder here, so the pointer is cleared only afterwards.
  for (size_t i = client.objects.size(); i > 0;) client.objects[--i]->Terminate();
  client.getProcAddress = nullptr;
}

void ZEVClientUnload() {
  for (size_t i = client.objects.size(); i > 0;) client.objects[--i]->Unload();
  client.getProcAddress = nullptr;
  // The stamps stay as they are, so GetInterfaceProcs goes on handing out these records and late
  // releases end in the empty procs. A new start changes the stamp, and the real ones are fetched
  // again.
  cachedProcs<_t_ZEVContainerInterface>.procs.Release = [](ZEVContainer*) {};
  cachedProcs<_t_ZEVStringInterface>.procs.DeleteStringAtom = [](ZEVStringAtom*) {};
  cachedProcs<_t_ZEVErrorInterface>.procs.Release = [](ZEVError*) {};
  cachedProcs<_t_ZEVSharedBuffInterface>.procs.Release = [](ZEVSharedBuff*) {};
  cachedProcs<_t_ZEVMemoryInterface>.procs.Free = [](void*) {};
}

uint64_t BinderStamp() {
  if (!client.getProcAddress) return 0;
  // The third start with 5 unregistrations gives 3 * 2^32 + 5 = 12884901893. The cast keeps a
  // negative count from spreading its sign into the upper half. `starts` is at least 1 here, so
  // the stamp of a running glue differs from the 0 above.
  return uint64_t{client.starts} << 32 | static_cast<uint32_t>(client.base.ZEVGetUnregisterCount());
}

ClientForm CurrentClientForm() { return client.form; }

ZEVProc ZEVClientGetProcAddress(const char* interfaceName, const char* method, const char* proc) {
  if (!client.getProcAddress) return nullptr;
  const ZEVProc address = client.getProcAddress(interfaceName, method, proc);
  // No error can be made for a missing interface of the binder itself: making one needs the binder.
  if (!address && client.started && client.form == ClientForm::Graphics &&
      !std::string_view(interfaceName).starts_with("ZEV"))
    throw CZEVError("Missing Interface", "ZEV");
  return address;
}

bool ZEVClientRegisterProcAddress(const char* interfaceName, const char* method, const char* proc,
                                  ZEVProc address) {
  return client.getProcAddress &&
         client.base.ZEVRegisterProcAddress(interfaceName, method, proc, address) != 0;
}

void ZEVClientUnregisterInterface(const char* interfaceName) {
  if (client.getProcAddress) client.base.ZEVUnregisterInterface(interfaceName);
}

int32_t ZEVClientGetUnregisterCount() {
  return client.getProcAddress ? client.base.ZEVGetUnregisterCount() : 0;
}

void ZEVClientReportError(const char* text) {
  if (client.getProcAddress) client.base.ZEVReportError(text);
}

// On false the front of `procs` may already be overwritten, so GetInterfaceProcs passes a local
// array and copies it only after success.
bool FetchInterfaceProcs(std::span<const ZEVProcName> names, const char* interfaceName,
                         std::span<ZEVProc> procs) {
  for (size_t i = 0; i < names.size(); ++i) {
    procs[i] = ZEVClientGetProcAddress(interfaceName, names[i].method, names[i].proc);
    if (!procs[i]) return false;
  }
  return true;
}

// Rows registered before the refused one stay registered until the interface is unregistered.
bool RegisterProcs(std::span<const ProcRow> rows, const char* interfaceName,
                   RegisterProc* registerProc) {
  for (const ProcRow& row : rows)
    if (!registerProc(interfaceName, row.method, row.proc, row.address)) return false;
  return true;
}

}  // namespace zev
