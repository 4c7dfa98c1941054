// One hash table over all three names. A look-up compares texts and makes no atoms; the entries
// hold atoms, so that the names of what is registered stay the same atoms.

#include "registry.h"

#include <atomic>
#include <mutex>
#include <unordered_map>

#include "errors.h"
#include "memory.h"

namespace binder {
namespace {

struct Key {
  Atom interfaceName, method, proc;
};
struct Names {
  const Name& interfaceName;
  const Name& method;
  const Name& proc;
};

struct Hash {
  using is_transparent = void;
  size_t operator()(const Names& names) const noexcept {
    constexpr size_t kOdd = 0x9E3779B97F4A7C15;
    return (names.interfaceName.hash * kOdd + names.method.hash) * kOdd + names.proc.hash;
  }
  size_t operator()(const Key& key) const noexcept {
    return (*this)({key.interfaceName.get(), key.method.get(), key.proc.get()});
  }
};
struct Equal {
  using is_transparent = void;
  bool operator()(const Names& names, const Key& key) const {
    return Same(names.proc, key.proc) && Same(names.method, key.method) &&
           Same(names.interfaceName, key.interfaceName);
  }
  bool operator()(const Key& a, const Key& b) const {
    return a.proc == b.proc && a.method == b.method && a.interfaceName == b.interfaceName;
  }
  static bool Same(const Name& name, const Atom& atom) {
    return name.hash == atom.get()->hash && name.text == Name(atom.get()).text;
  }
};
using Registry =
    std::unordered_map<Key, ZEVProc, Hash, Equal, Allocator<std::pair<const Key, ZEVProc>>>;

// Taken before the lock of the atoms, never after it.
constinit std::mutex lock;
constinit Registry* registry = nullptr;
constinit std::atomic<int32_t> unregisterCount = 0;
constinit bool isMultiThreaded = false;

// ---- Procs ----

int32_t ZEVRegisterProcAddress(const char* interfaceName, const char* method, const char* proc,
                               ZEVProc address) {
  return AddProc(interfaceName, method, proc, address);
}
void ZEVUnregisterInterface(const char* interfaceName) {
  unregisterCount.fetch_add(1, std::memory_order_relaxed);
  const Name name(interfaceName);
  const std::lock_guard guard(lock);
  if (registry)
    std::erase_if(*registry,
                  [&](const auto& entry) { return Equal::Same(name, entry.first.interfaceName); });
}
int32_t ZEVGetUnregisterCount() { return UnregisterCount(); }
void ZEVReportError(const char*) {}  // of a host without a callback
void ZEVAssertNoObjects() {}
uint8_t ZEVIsMultiThreaded() { return isMultiThreaded; }

}  // namespace

ZEVProc LookupProc(const char* interfaceName, const char* method, const char* proc) {
  return FindProc(interfaceName, method, proc);
}

ZEVProc FindProc(const Name& interfaceName, const Name& method, const Name& proc) {
  const std::lock_guard guard(lock);
  if (!registry) return nullptr;
  const auto found = registry->find(Names{interfaceName, method, proc});
  return found != registry->end() ? found->second : nullptr;
}

bool AddProc(const char* interfaceName, const char* method, const char* proc, ZEVProc address) {
  return ResultOr(false, [&] {
    Key key{Atom(interfaceName), Atom(method), Atom(proc)};
    std::unique_lock held(lock);
    if (!registry) return false;
    const bool added = registry->try_emplace(std::move(key), address).second;
    held.unlock();
    if (!added) Report("Unknown Hovan Error");
    return added;
  });
}

void StartRegistry(int32_t count) {
  Registry* made = New<Registry>();
  const std::lock_guard guard(lock);
  registry = made;
  unregisterCount = count;
}

void StopRegistry() {
  const std::lock_guard guard(lock);
  Delete(std::exchange(registry, nullptr));
}

int32_t UnregisterCount() { return unregisterCount.load(std::memory_order_relaxed); }

bool RegisterBaseProcs(::ZEVReportError* reportError, bool multiThreaded) {
  isMultiThreaded = multiThreaded;
  zev::ProcRow rows[] = {ZEV_PROCS(ZEV_PROC_ROW)};
  for (zev::ProcRow& row : rows)
    if (reportError && std::string_view(row.proc) == "ZEVReportError")
      row.address = reinterpret_cast<ZEVProc>(reportError);
  return zev::RegisterProcs(rows, "ZEV", AddProc);
}

}  // namespace binder
