/*
 * Looks procs up in the binder and keeps them in tables that holders call through. GetMethodTable
 * finds the table for a container's signature; if its stamp is current it is handed out at once,
 * otherwise FetchMethodTable refills it where it lies. A signature not met before gets a new table
 * at the head of the list. The last two functions ask the binder for an instance.
 */
#include <cstdint>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "binder_procs.h"
#include "zev_holders.h"
#include "zev_methods.h"

namespace ZEV_HIDDEN zev {

// A table is never freed, and doesn't lie in the binder's memory: see the header.
struct TZEVVTab {
  TZEVVTab* next;
  std::string signature;
  std::vector<ZEVProc> procs;
  uint64_t stamp;  // BinderStamp when they were fetched
};

namespace {

using Procs = std::vector<ZEVProc, ZEVAllocator<ZEVProc>>;

const _t_ZEVContainerInterface& Containers() { return BinderProcs<_t_ZEVContainerInterface>(); }

}  // namespace

bool FetchMethodTable(std::span<const ZEVProcName> names, ZEVContainer* container,
                      MethodFallback* fallback, std::span<ZEVProc> procs) {
  // In this form a miss ends the fetch before the fallback is asked.
  const bool engine = CurrentClientForm() == ClientForm::FontEngine;
  // Found procs are gathered here first, so that a miss halfway leaves the caller's table whole.
  Procs found(names.size());
  for (size_t i = 0; i < names.size(); ++i) {
    const ZEVStringAtomRef proc(names[i].proc), method(names[i].method);
    // With a fallback, or in the font engine's form, a miss must come back as null instead of an
    // error, since it is handled below.
    const bool mustFind = !fallback && !engine;
    Check(Containers().GetMethod(&found[i], container, method.get(), proc.get(), mustFind));
    if (!found[i] && engine) return false;
    if (!found[i] && fallback) found[i] = fallback(container, names[i].method, names[i].proc);
    if (!found[i]) throw CZEVError("missing method", "ZEV");
  }
  std::memcpy(procs.data(), found.data(), found.size() * sizeof(ZEVProc));
  return true;
}

const void* GetMethodTable(ZEVVTabList& list, std::span<const ZEVProcName> names,
                           ZEVContainer* container, MethodFallback* fallback) {
  const char* signature = container ? PrimaryInstance(container).signature : nullptr;
  if (!signature || !*signature) throw HVNException("couldn't get signature");

  // Read before the fetch: if something is unregistered meanwhile, the table carries the older
  // stamp and is fetched again.
  const uint64_t stamp = BinderStamp();
  for (TZEVVTab* table = list.first; table; table = table->next) {
    if (table->signature != signature) continue;
    if (table->stamp != stamp) {
      // On failure the old stamp stays, so the next use tries again.
      if (!FetchMethodTable(names, container, fallback, table->procs)) return nullptr;
      table->stamp = stamp;
    }
    return table->procs.data();
  }

  std::vector<ZEVProc> procs(names.size());
  if (!FetchMethodTable(names, container, fallback, procs)) return nullptr;
  list.first = new TZEVVTab{list.first, signature, std::move(procs), stamp};
  return list.first->procs.data();
}

void* GetContainerInstance(ZEVContainer* container, const ZEVStringAtomRef& implementation) {
  void* instance = nullptr;
  Check(Containers().NGetInstance(&instance, container, implementation.get()));
  return instance;
}

void* FindContainerInstance(ZEVContainer* container, const ZEVStringAtomRef& implementation) {
  return Containers().GetInstance(container, implementation.get());
}

}  // namespace zev
