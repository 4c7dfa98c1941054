// Connects a library to the binder, starting from the one function that the host hands over.
//
// The library starts this glue with ZEVClientInitialize, ends it with ZEVClientTerminate, and calls
// ZEVClientUnload when it is detached without an end. In between it reaches any interface by the
// record that describes it (see zev.h):
//
//     GetInterfaceProcs<_t_ZEVProgressInterface>()->Update(progress, 0.5f, 0, 0);
//
// Every shared library carries its own copy of this code and of its state: all of it has hidden
// visibility. GCC therefore warns of a class that holds or extends something of `zev` and could be
// exported itself; hide such a class too (ZEV_HIDDEN), or compile with -fvisibility=hidden. The state
// is not locked: one thread at a time calls into the library.
#pragma once

#include <cstring>
#include <iterator>
#include <span>
#include <string_view>

#include "zev.h"

namespace ZEV_HIDDEN zev {

// An object that lives as long as the library and holds things of the binder's. The library lists
// such objects in the order in which they start; they end in the reverse one. They have no
// destructors, since static destructors run at a time when the binder may be gone.
class LazyTerminate {
 public:
  virtual bool Initialize() { return true; }  // false or an exception: the library does not start
  virtual void Terminate() {}                 // releases through the binder what it holds
  virtual void Unload() {}  // drops its pointers without a call: the binder may be gone

 protected:
  constexpr LazyTerminate() = default;
  ~LazyTerminate() = default;
};

// How the glue reports a missing interface, method or buffer: that of the font engine returns null,
// that of the graphics manager throws.
enum class ClientForm { Graphics, FontEngine };

// False when the binder lacks something or an object does not start; then nothing is left started.
// True at once while the glue is up. The list must live until ZEVClientTerminate.
bool ZEVClientInitialize(ZEVGetProcAddress* getProcAddress,
                         std::span<LazyTerminate* const> objects = {},
                         ClientForm form = ClientForm::Graphics);
void ZEVClientTerminate();
// After this every release through the glue does nothing.
void ZEVClientUnload();

// ---- The binder's own procs ----

// Looks a proc up. Null when it is missing. Once the glue is up, a missing proc throws CZEVError
// "Missing Interface", except in the font engine's form and for the binder's own interfaces.
ZEVProc ZEVClientGetProcAddress(const char* interfaceName, const char* method, const char* proc);
bool ZEVClientRegisterProcAddress(const char* interfaceName, const char* method, const char* proc,
                                  ZEVProc address);
void ZEVClientUnregisterInterface(const char* interfaceName);
int32_t ZEVClientGetUnregisterCount();
void ZEVClientReportError(const char* text);

// ---- Cached interfaces ----

// Finds all procs of an interface: false, or an exception as above, when one is missing.
bool FetchInterfaceProcs(std::span<const ZEVProcName> names, const char* interfaceName,
                         std::span<ZEVProc> procs);

// The generation of the registry: procs cached under another stamp must be fetched again. It
// changes when an interface is unregistered anywhere, and when the glue starts. 0 while the glue is
// down.
uint64_t BinderStamp();

template <typename Procs>
struct CachedProcs {
  Procs procs{};
  uint64_t stamp = 0;
};
template <typename Procs>
ZEV_HIDDEN constinit inline CachedProcs<Procs> cachedProcs;

// The procs of an interface; null when one is missing. Those of the binder itself outlast
// ZEVClientTerminate, for the sake of late releases.
template <typename Procs>
const Procs* GetInterfaceProcs() {
  constexpr bool kOfTheBinder = std::string_view(Procs::kInterface).starts_with("ZEV");
  CachedProcs<Procs>& cached = cachedProcs<Procs>;
  const uint64_t stamp = BinderStamp();
  if (cached.stamp != stamp) {
    ZEVProc found[std::size(Procs::kProcs)];
    static_assert(sizeof found == sizeof(Procs));
    if (stamp && FetchInterfaceProcs(Procs::kProcs, Procs::kInterface, found)) {
      std::memcpy(&cached.procs, found, sizeof found);
      cached.stamp = stamp;
    } else if (!kOfTheBinder || !cached.stamp) {
      return nullptr;
    }
  }
  return cached.stamp ? &cached.procs : nullptr;
}

// The same without a look at the registry, for the interfaces that the glue can't start without:
// containers, errors, strings and memory. For calls that are made with every object.
template <typename Procs>
const Procs& EssentialProcs() {
  return cachedProcs<Procs>.procs;
}

// ---- Publishing ----

// One proc of an interface that the library offers. The macro takes the pairs of an X_PROCS list
// and the functions of the same names in the current namespace; their types must agree with the
// header.
struct ProcRow {
  const char* method;
  const char* proc;
  ZEVProc address;
};
#define ZEV_PROC_ROW(method, proc) \
  {#method, #proc, reinterpret_cast<ZEVProc>(static_cast<::proc*>(&proc))},

using RegisterProc = bool(const char* interfaceName, const char* method, const char* proc,
                          ZEVProc address);

// Registers the rows in order and stops at the first that is refused: false.
bool RegisterProcs(std::span<const ProcRow> rows, const char* interfaceName,
                   RegisterProc* registerProc = ZEVClientRegisterProcAddress);

// Withdraws a file's interfaces when the library ends.
class ZEVRegister : public LazyTerminate {
 public:
  constexpr explicit ZEVRegister(std::span<const char* const> interfaces)
      : interfaces_(interfaces) {}
  void Terminate() override {
    for (const char* name : interfaces_) ZEVClientUnregisterInterface(name);
  }

 private:
  std::span<const char* const> interfaces_;
};

}  // namespace zev
