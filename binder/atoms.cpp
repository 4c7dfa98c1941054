// The table of interned strings (atoms).
//
// When the binder stops, atoms that clients still hold are never freed: their memory may have been
// the host's. Each atom carries the number of its session, so a late release knows that its table
// is gone.
//
// An atom enters and leaves the table, and its count rises from zero, only under the lock; other
// references are counted without it. So a text never has two atoms.

#include "atoms.h"

#include <mutex>

#include "errors.h"
#include "hash_trees.h"
#include "memory.h"
#include "registry.h"
#include "single_thread.h"

namespace binder {
namespace {

constinit std::mutex lock;
constinit HashTrees<ZEVStringAtom, 16384> table;
constinit uint32_t session = 0;  // counts the starts of the binder
constinit bool isUp = false;

// Finds an atom and adds a reference to it; null when there is none. The caller holds the lock.
ZEVStringAtom* FindAtom(const Name& name) {
  ZEVStringAtom* atom = table.Find(name.hash, [&](const ZEVStringAtom& other) {
    return name.text == std::string_view(other.text, other.length);
  });
  if (atom) AddTo(atom->references, 1, std::memory_order_relaxed);
  return atom;
}

ZEVStringAtom* MakeAtom(const Name& name) {
  {
    const std::lock_guard guard(lock);
    if (!isUp) throw HVNException("no string atoms before the binder starts");
    if (ZEVStringAtom* atom = FindAtom(name)) return atom;
  }
  void* block = Allocate(sizeof(ZEVStringAtom) + name.text.size() + 1);
  auto* made = new (block) ZEVStringAtom{1, session, {}, name.hash, name.text.size()};
  name.text.copy(made->text, name.text.size());
  made->text[name.text.size()] = 0;

  std::unique_lock held(lock);
  ZEVStringAtom* atom = FindAtom(name);  // another thread may have made it meanwhile
  if (!atom) {
    table.Insert(made);
    return made;
  }
  held.unlock();
  Free(made);
  return atom;
}

void ShareAtom(ZEVStringAtom* atom) {
  if (atom) AddTo(atom->references, 1, std::memory_order_relaxed);
}

void DropAtom(ZEVStringAtom* atom) {
  if (!atom) return;
  int32_t references = atom->references.load(std::memory_order_relaxed);
  if (references > 1 && HasOneThread())
    return atom->references.store(references - 1, std::memory_order_relaxed);
  while (references > 1)
    if (atom->references.compare_exchange_weak(references, references - 1,
                                               std::memory_order_release))
      return;

  std::unique_lock held(lock);
  if (atom->references.fetch_sub(1, std::memory_order_acq_rel) > 1) return;
  if (!isUp || atom->session != session) return;
  table.Remove(atom);
  held.unlock();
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

Name::Name(const ZEVStringAtom* atom)
    : text(atom ? std::string_view(atom->text, atom->length) : std::string_view()),
      hash(atom ? atom->hash : std::hash<std::string_view>()(text)) {}

Atom::Atom(const Name& name) : atom_(MakeAtom(name)) {}

Atom Atom::Share(ZEVStringAtom* atom) {
  ShareAtom(atom);
  Atom shared;
  shared.atom_ = atom;
  return shared;
}

Atom::~Atom() { DropAtom(atom_); }

void StartAtoms() {
  ++session;
  isUp = true;
}

void StopAtoms() {
  if (!std::exchange(isUp, false)) return;
  if (table.Take([](const ZEVStringAtom&) { return true; })) Report("string memory leak");
}

bool RegisterStringInterface() {
  return RegisterInterface("ZEVStringInterface", {ZEVStringInterface_PROCS(ZEV_PROC_ROW)});
}

}  // namespace binder
