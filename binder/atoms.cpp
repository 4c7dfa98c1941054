// The table is made when the binder starts and given up when it stops. Atoms that clients still
// hold then stay where they are, for good: their memory may have been the host's. They know by the
// number of their table that there is nothing to leave any more.
//
// An atom enters and leaves the table, and comes to life, only under the lock; other references are
// counted without it. So a text never has two atoms.

#include "atoms.h"

#include <cstring>
#include <mutex>
#include <unordered_set>

#include "errors.h"
#include "memory.h"
#include "registry.h"

namespace binder {
namespace {

struct Hash {
  using is_transparent = void;
  size_t operator()(const ZEVStringAtom* atom) const noexcept { return atom->hash; }
  size_t operator()(const Name& name) const noexcept { return name.hash; }
};
struct Equal {
  using is_transparent = void;
  bool operator()(const ZEVStringAtom* a, const ZEVStringAtom* b) const { return a == b; }
  bool operator()(const Name& name, const ZEVStringAtom* atom) const {
    return name.hash == atom->hash && name.text == std::string_view(atom->text, atom->length);
  }
};
using Table = std::unordered_set<ZEVStringAtom*, Hash, Equal, Allocator<ZEVStringAtom*>>;

constinit std::mutex lock;
constinit Table* table = nullptr;
constinit uint32_t tableNumber = 0;

ZEVStringAtom* MakeAtom(const Name& name) {
  const std::lock_guard guard(lock);
  if (!table) throw HVNException("no string atoms before the binder starts");
  if (const auto found = table->find(name); found != table->end()) {
    (*found)->references.fetch_add(1, std::memory_order_relaxed);
    return *found;
  }
  void* block = Allocate(sizeof(ZEVStringAtom) + name.text.size() + 1);
  auto* atom = new (block) ZEVStringAtom{1, tableNumber, name.hash, name.text.size()};
  name.text.copy(atom->text, name.text.size());
  atom->text[name.text.size()] = 0;
  try {
    table->insert(atom);
  } catch (...) {
    Free(atom);
    throw;
  }
  return atom;
}

void ShareAtom(ZEVStringAtom* atom) {
  if (atom) atom->references.fetch_add(1, std::memory_order_relaxed);
}

void DropAtom(ZEVStringAtom* atom) {
  if (!atom) return;
  int32_t references = atom->references.load(std::memory_order_relaxed);
  while (references > 1)
    if (atom->references.compare_exchange_weak(references, references - 1,
                                               std::memory_order_release))
      return;

  const std::lock_guard guard(lock);
  if (atom->references.fetch_sub(1, std::memory_order_acq_rel) > 1) return;
  if (!table || atom->table != tableNumber) return;
  table->erase(atom);
  Free(atom);
}

// ---- Procs ----

ZEVStringAtom* ZEVNewStringAtomProc(const char* text) {
  return ResultOr<ZEVStringAtom*>(nullptr, [&] { return MakeAtom(text); });
}
void ZEVDeleteStringAtomProc(ZEVStringAtom* atom) { DropAtom(atom); }
const char* ZEVGetCStringProc(ZEVStringAtom* atom) { return atom ? atom->text : nullptr; }
void ZEVAddRefStringAtomProc(ZEVStringAtom* atom) { ShareAtom(atom); }

}  // namespace

Name::Name(const ZEVStringAtom* atom) : Name("") {
  if (atom) {
    text = {atom->text, atom->length};
    hash = atom->hash;
  }
}

Atom::Atom(const Name& name) : atom_(MakeAtom(name)) {}

Atom Atom::Share(ZEVStringAtom* atom) {
  ShareAtom(atom);
  Atom shared;
  shared.atom_ = atom;
  return shared;
}

Atom::~Atom() { DropAtom(atom_); }

void StartAtoms() {
  table = New<Table>();
  ++tableNumber;
}

void StopAtoms() {
  Table* stopped = std::exchange(table, nullptr);
  if (!stopped) return;
  if (stopped->empty())
    Delete(stopped);
  else
    Report("string memory leak");
}

bool RegisterStringInterface() {
  return RegisterInterface("ZEVStringInterface", {ZEVStringInterface_PROCS(ZEV_PROC_ROW)});
}

}  // namespace binder
