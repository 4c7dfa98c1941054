#include <cstdint>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "binder_procs.h"
#include "zev_holders.h"
#include "zev_methods.h"

namespace zev {

// Never freed, and not the binder's memory: see the header.
struct TZEVVTab {
  TZEVVTab* next;
  std::string signature;
  std::vector<ZEVProc> procs;
  uint64_t stamp;  // BinderStamp when they were fetched
};

namespace {

using Procs = std::vector<ZEVProc, ZEVAllocator<ZEVProc>>;

const _t_ZEVContainerInterface& Containers() { return BinderProcs<_t_ZEVContainerInterface>(); }

// The offset of the primary instance in a container, asked of the binder once, to spare a call.
constinit ptrdiff_t primaryOffset = -1;
void FindPrimaryOffset() {
  if (primaryOffset < 0) primaryOffset = Containers().GetOffsetToPrimaryInstance(nullptr);
}

const ZEVPrimaryInstance& PrimaryInstance(ZEVContainer* container) {
  FindPrimaryOffset();
  return *reinterpret_cast<const ZEVPrimaryInstance*>(reinterpret_cast<const char*>(container) +
                                                      primaryOffset);
}

[[gnu::noinline]] void* AskForInstance(ZEVContainer* container,
                                       const ZEVStringAtomRef& implementation) {
  FindPrimaryOffset();
  void* instance = nullptr;
  Check(Containers().NGetInstance(&instance, container, implementation.get()));
  return instance;
}

}  // namespace

bool FetchMethodTable(std::span<const ZEVProcName> names, ZEVContainer* container,
                      MethodFallback* fallback, std::span<ZEVProc> procs) {
  const bool engine = CurrentClientForm() == ClientForm::FontEngine;
  Procs found(names.size());
  for (size_t i = 0; i < names.size(); ++i) {
    const ZEVStringAtomRef proc(names[i].proc), method(names[i].method);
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

  const uint64_t stamp = BinderStamp();
  for (TZEVVTab* table = list.first; table; table = table->next) {
    if (table->signature != signature) continue;
    if (table->stamp != stamp) {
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

// Called for every handle that a client passes: the usual case must be short.
void* GetContainerInstance(ZEVContainer* container, const ZEVStringAtomRef& implementation) {
  if (container && primaryOffset >= 0) {
    const ZEVPrimaryInstance& primary = PrimaryInstance(container);
    if (primary.implementation && primary.implementation == implementation.Text())
      return primary.instance;
  }
  return AskForInstance(container, implementation);
}

void* FindContainerInstance(ZEVContainer* container, const ZEVStringAtomRef& implementation) {
  return Containers().GetInstance(container, implementation.get());
}

}  // namespace zev
