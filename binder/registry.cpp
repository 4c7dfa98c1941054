// One hash table over all three names. A look-up compares texts and makes no atoms; the entries
// hold atoms, so that the names of what is registered stay the same atoms.

#include "registry.h"

#include <atomic>
#include <mutex>

#include "errors.h"
#include "hash_trees.h"
#include "memory.h"

namespace binder {
namespace {

size_t Hash(const Name& interfaceName, const Name& method, const Name& proc) {
  constexpr size_t kOdd = 0x9E3779B97F4A7C15;
  return (interfaceName.hash * kOdd + method.hash) * kOdd + proc.hash;
}
bool Same(const Name& name, const Atom& atom) {
  return name.hash == atom.get()->hash && name.text == Name(atom.get()).text;
}

struct Entry {
  size_t hash;
  Atom interfaceName, method, proc;
  ZEVProc address;
  Entry* links[2] = {};  // in the table
};

constinit std::mutex lock;
constinit HashTrees<Entry, 4096> registry;
constinit std::atomic<int32_t> unregisterCount = 0;
constinit bool isMultiThreaded = false;

// The caller holds the lock.
Entry* FindEntry(const Name& interfaceName, const Name& method, const Name& proc) {
  return registry.Find(Hash(interfaceName, method, proc), [&](const Entry& entry) {
    return Same(proc, entry.proc) && Same(method, entry.method) &&
           Same(interfaceName, entry.interfaceName);
  });
}

template <typename Wanted>
void DeleteEntries(const Wanted& isWanted, int32_t addToCount = 0) {
  std::unique_lock held(lock);
  // The count must change under the lock: a client that sees the new count must no longer find the
  // old procs.
  unregisterCount.fetch_add(addToCount, std::memory_order_relaxed);
  Entry* entry = registry.Take(isWanted);
  held.unlock();
  while (entry) Delete(std::exchange(entry, entry->links[0]));
}

// ---- Procs ----

int32_t ZEVRegisterProcAddress(const char* interfaceName, const char* method, const char* proc,
                               ZEVProc address) {
  return AddProc(interfaceName, method, proc, address);
}
void ZEVUnregisterInterface(const char* interfaceName) {
  DeleteEntries(
      [name = Name(interfaceName)](const Entry& entry) { return Same(name, entry.interfaceName); },
      1);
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
  const Entry* entry = FindEntry(interfaceName, method, proc);
  return entry ? entry->address : nullptr;
}

bool AddProc(const char* interfaceName, const char* method, const char* proc, ZEVProc address) {
  return ResultOr(false, [&] {
    const Name names[] = {interfaceName, method, proc};
    auto* entry = New<Entry>(Hash(names[0], names[1], names[2]), Atom(names[0]), Atom(names[1]),
                             Atom(names[2]), address);
    std::unique_lock held(lock);
    if (!FindEntry(names[0], names[1], names[2])) {
      registry.Insert(entry);
      return true;
    }
    held.unlock();
    Delete(entry);
    Report("Unknown Hovan Error");
    return false;
  });
}

void StartRegistry(int32_t count) { unregisterCount = count; }

void StopRegistry() {
  DeleteEntries([](const Entry&) { return true; });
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
