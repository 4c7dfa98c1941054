/*
 * Implements containers: counted objects that carry interfaces, whose procs the registry finds by
 * name, and instances, each with an optional delete proc. A container starts without references;
 * the release of its last one runs the delete procs, then puts it on a free list or deletes it.
 * Names are atoms and are compared by pointer. The procs near the end wrap the inner functions,
 * turning exceptions into errors or default results. StartContainers must run before containers
 * are made, since releases do nothing while no session is open.
 */
#include "containers.h"

#include <algorithm>
#include <limits>
#include <mutex>
#include <vector>

#include "memory.h"
#include "registry.h"
#include "spin_lock.h"

namespace {

template <typename T>
using Vector = std::vector<T, binder::Allocator<T>>;

struct Instance {
  binder::Atom implementation;
  // Null when the container doesn't own the object, as in a clone.
  ZEVDeleteProc* release = nullptr;
  void* object = nullptr;

  void End() {
    // The proc is cleared before it is called, so that it runs once even if End is reached again.
    if (ZEVDeleteProc* end = std::exchange(release, nullptr)) end(object);
  }
};

}  // namespace

// Clients read the first member without a call. It changes only when something is registered, so
// that a container may be read by several threads.
struct ZEVContainer {
  // Must stay the first member, because clients are told that its offset is 0. The signature is
  // empty until an interface is registered.
  ZEVPrimaryInstance primary = {.implementation = nullptr, .signature = "", .instance = nullptr};
  std::atomic<int32_t> references = 0;
  // The session it was made in; Release ignores the container in a later one.
  uint32_t session;
  // Keeps the text alive that primary.signature points to.
  binder::Atom signature;
  Vector<binder::Atom> interfaces;  // in the order of registration, as are the instances
  Vector<Instance> instances;
};

namespace binder {
namespace {

// Counts the times that the binder was started; 0 while it is down. Containers from an earlier
// session are never destroyed: what they hold may be gone.
constinit std::atomic<uint32_t> session = 0;
// Isn't reset when the binder stops, so a number doesn't come back. After a stop and a new start
// the session is 2, and a container of session 1 is told apart.
constinit uint32_t sessions = 0;

// A free list of containers with one interface and one instance, which is the usual kind.
struct Spares {
  // Guards the array and the count. The first `count` slots are filled.
  SpinLock lock;
  ZEVContainer* containers[32] = {};
  size_t count = 0;
};
constinit Spares spares;

ZEVContainer* TakeSpare() {
  const std::lock_guard guard(spares.lock);
  return spares.count ? spares.containers[--spares.count] : nullptr;
}

// On false the container still belongs to the caller, who deletes it. Other shapes are refused
// because NewFullContainer writes to slot 0 of both vectors without looking at their sizes.
bool KeepSpare(ZEVContainer* container) {
  if (container->interfaces.size() != 1 || container->instances.size() != 1) return false;
  const std::lock_guard guard(spares.lock);
  if (spares.count == std::size(spares.containers)) return false;
  spares.containers[spares.count++] = container;
  return true;
}

// ---- References ----

void AddReference(ZEVContainer* container) {
  // Relaxed is enough: whoever adds a reference has the container already, and nothing is read on
  // the strength of the count.
  AddTo(container->references, 1, std::memory_order_relaxed);
}

// A container that never had a reference is destroyed by its first release.
void Release(ZEVContainer* container) {
  // Read once, so that both tests below see the same session.
  const uint32_t now = session.load(std::memory_order_relaxed);
  if (!container || !now || container->session != now) return;
  // AddTo answers the count from before: at 2 the container stays, at 1 or 0 it ends. The stronger
  // order lets the last release see what other threads did before theirs.
  if (AddTo(container->references, -1, std::memory_order_acq_rel) > 1) return;
  // The delete procs may add and drop references to the container. The high count keeps them from
  // destroying it again.
  container->references.store(std::numeric_limits<int32_t>::max() / 2, std::memory_order_relaxed);
  // The instance registered last ends first, so one may rely on those registered before it.
  for (size_t i = container->instances.size(); i > 0;) container->instances[--i].End();
  if (!KeepSpare(container)) Delete(container);
}

// ---- Building ----

void AddInstance(ZEVContainer* container, const Instance& instance) {
  // This can throw, so it comes before the primary instance is changed. The newest instance
  // becomes the primary one.
  Required(container).instances.push_back(instance);
  container->primary.implementation = instance.implementation.Text();
  container->primary.instance = instance.object;
}

// Makes a container with room for one interface and one instance, which are still to be named.
ZEVContainer* NewSpare() {
  // Nothing else refers to the container yet, so a failure here has to delete it.
  ZEVContainer* container = NewContainer();
  try {
    container->interfaces.resize(1);
    container->instances.resize(1);
  } catch (...) {
    Delete(container);
    throw;
  }
  return container;
}

// A container from the free list mostly has the right names already, since programs make many
// objects of a kind.
ZEVContainer* NewFullContainer(void* object, ZEVStringAtom* implementation, ZEVDeleteProc* release,
                               ZEVStringAtom* interfaceName) {
  ZEVContainer* container = TakeSpare();
  if (!container) {
    try {
      container = NewSpare();
    } catch (...) {
      // The object was handed over with the call, so it is ended when there is no container to
      // hold it.
      if (release) release(object);
      throw;
    }
  }
  Atom& name = container->interfaces[0];
  Instance& instance = container->instances[0];
  // With a single interface the signature is that interface's name, so both take the same atom.
  // When the name matches already, no atom is touched.
  if (name.get() != interfaceName) container->signature = name = Atom::Share(interfaceName);
  if (instance.implementation.get() != implementation)
    instance.implementation = Atom::Share(implementation);
  instance.release = release;
  instance.object = object;
  // A container from the free list still has the high count that Release gave it, 1073741823, and
  // would otherwise not end again.
  container->references.store(0, std::memory_order_relaxed);
  container->primary = {instance.implementation.Text(), name.Text(), object};
  return container;
}

ZEVContainer* CloneContainer(ZEVContainer* source) {
  Required(source);
  // Holds a reference while the clone is built, so that it is freed if a step throws.
  ContainerRef clone(NewContainer());
  for (const Atom& name : source->interfaces) RegisterContainerInterface(clone.get(), name);
  const Atom holder("ZEVContainerCloneInst");
  // The clone keeps its source alive through an instance whose delete proc drops this reference.
  // If registering that instance fails, RegisterInstance runs the same proc, so the count comes
  // out right. The objects are then listed without delete procs, since the source still ends them.
  AddReference(source);
  RegisterInstance(clone.get(), source, holder,
                   [](void* held) { Release(static_cast<ZEVContainer*>(held)); });
  // Last, so that the clone shows the same primary instance.
  for (const Instance& instance : source->instances)
    RegisterInstance(clone.get(), instance.object, instance.implementation, nullptr);
  return clone.Yield();
}

// ---- Looking up ----

// Searches the first `count` interfaces, the last one first.
ZEVProc FindMethod(const ZEVContainer* container, size_t count, const ZEVStringAtom* method,
                   const ZEVStringAtom* proc) {
  const Name methodName(method), procName(proc);
  // A later interface overrides an earlier one: for A, B and C the search goes C, B, A.
  while (count > 0)
    if (ZEVProc found = FindProc(container->interfaces[--count].get(), methodName, procName))
      return found;
  return nullptr;
}

ZEVProc GetMethod(ZEVContainer* container, ZEVStringAtom* method, ZEVStringAtom* proc,
                  bool mustFind) {
  // Covers the whole list, where GetParentMethod stops short of the named interface.
  const size_t count = Required(container).interfaces.size();
  const ZEVProc found = FindMethod(container, count, method, proc);
  if (!found && mustFind) ThrowNotOffered();
  return found;
}

ZEVProc GetParentMethod(ZEVContainer* container, ZEVStringAtom* interfaceName,
                        ZEVStringAtom* method, ZEVStringAtom* proc) {
  const auto& names = Required(container).interfaces;
  // Only interfaces registered before the child count as its parents. For A, B and C with child B,
  // just A is searched. The first interface has none, and a name that isn't registered gives null.
  const auto child = std::ranges::find(names, interfaceName, &Atom::get);
  return child == names.end() ? nullptr
                              : FindMethod(container, child - names.begin(), method, proc);
}

// ---- Procs ----

void ZEVReleaseContainerProc(ZEVContainer* container) { Release(container); }
ZEVError* ZEVNewFullContainerV2Proc(ZEVContainer** container, void* instance,
                                    ZEVStringAtom* implementation, ZEVDeleteProc* release,
                                    ZEVStringAtom* interfaceName) {
  *container = nullptr;
  // If this throws, the caller gets the error and the null set above.
  return ErrorOf(
      [&] { *container = NewFullContainer(instance, implementation, release, interfaceName); });
}
ZEVError* ZEVNewContainerV2Proc(ZEVContainer** container) {
  *container = nullptr;
  return ErrorOf([&] { *container = NewContainer(); });
}
ZEVError* ZEVCloneContainerProc(ZEVContainer** container, ZEVContainer* source) {
  *container = nullptr;
  return ErrorOf([&] { *container = CloneContainer(source); });
}
int32_t ZEVAddRefContainerV2Proc(ZEVContainer* container) {
  if (container) AddReference(container);
  return container != nullptr;
}
// Doesn't destroy the container even when the count reaches 0, so a reference can be given up
// while the container is handed on.
void ZEVDecrementWithoutDeleteProc(ZEVContainer* container) {
  if (container) AddTo(container->references, -1, std::memory_order_acq_rel);
}
ZEVError* ZEVRegisterInterfaceV2Proc(ZEVContainer* container, ZEVStringAtom* interfaceName) {
  return ErrorOf(
      [&] { RegisterContainerInterface(&Required(container), Atom::Share(interfaceName)); });
}
ZEVError* ZEVRegisterInstanceV2Proc(ZEVContainer* container, void* instance,
                                    ZEVStringAtom* implementation, ZEVDeleteProc* release) {
  // The container isn't checked here but further in, where a failure also ends the instance.
  return ErrorOf(
      [&] { RegisterInstance(container, instance, Atom::Share(implementation), release); });
}
ZEVError* ZEVGetMethodV3Proc(ZEVProc* found, ZEVContainer* container, ZEVStringAtom* method,
                             ZEVStringAtom* proc, uint8_t mustFind) {
  *found = nullptr;
  return ErrorOf([&] { *found = GetMethod(container, method, proc, mustFind); });
}
ZEVError* ZEVGetParentMethodV2Proc(ZEVProc* found, ZEVContainer* container,
                                   ZEVStringAtom* interfaceName, ZEVStringAtom* method,
                                   ZEVStringAtom* proc) {
  *found = nullptr;
  return ErrorOf([&] {
    *found = GetParentMethod(container, interfaceName, method, proc);
    // GetParentMethod answers null for a miss; this proc makes it an error.
    if (!*found) ThrowMissingMethod();
  });
}
void* ZEVGetInstanceProc(ZEVContainer* container, ZEVStringAtom* implementation) {
  return container ? FindInstance(container, implementation) : nullptr;
}
ZEVError* ZEVNGetInstanceProc(void** instance, ZEVContainer* container,
                              ZEVStringAtom* implementation) {
  *instance = nullptr;
  return ErrorOf([&] {
    *instance = FindInstance(&Required(container), implementation);
    // An instance registered with a null object counts as missing too.
    if (!*instance) ThrowMissingMethod();
  });
}
const char* ZEVGetSignatureProc(ZEVContainer* container) {
  return container ? container->primary.signature : nullptr;
}
int32_t* ZEVGetRefCountAddrProc(ZEVContainer*) { return nullptr; }
// Holds as long as the primary instance is the first member of ZEVContainer.
ptrdiff_t ZEVGetOffsetToPrimaryInstProc(ZEVContainer*) { return 0; }

// ---- Earlier procs ----

ZEVContainer* ZEVNewContainerProc() { return ResultOr<ZEVContainer*>(nullptr, NewContainer); }
ZEVContainer* ZEVNewFullContainerProc(void* instance, ZEVStringAtom* implementation,
                                      ZEVDeleteProc* release, ZEVStringAtom* interfaceName) {
  return ResultOr<ZEVContainer*>(
      nullptr, [&] { return NewFullContainer(instance, implementation, release, interfaceName); });
}
void ZEVRegisterInterfaceProc(ZEVContainer* container, ZEVStringAtom* interfaceName) {
  // ResultOr needs a value, so the lambda returns one that nobody reads.
  ResultOr(false, [&] {
    RegisterContainerInterface(&Required(container), Atom::Share(interfaceName));
    return true;
  });
}
// This proc can't report a failure and its caller goes on using the instance, so a failure must not
// release it.
void ZEVRegisterInstanceProc(ZEVContainer* container, void* instance, ZEVStringAtom* implementation,
                             ZEVDeleteProc* release) {
  // Calls AddInstance directly, since RegisterInstance would run the delete proc on failure.
  ResultOr(false, [&] {
    AddInstance(container, {Atom::Share(implementation), release, instance});
    return true;
  });
}
ZEVProc ZEVGetMethodProc(ZEVContainer* container, ZEVStringAtom* method, ZEVStringAtom* proc) {
  return ResultOr<ZEVProc>(nullptr, [&] { return GetMethod(container, method, proc, true); });
}
ZEVError* ZEVGetMethodV2Proc(ZEVProc* found, ZEVContainer* container, ZEVStringAtom* method,
                             ZEVStringAtom* proc) {
  return ZEVGetMethodV3Proc(found, container, method, proc, true);
}
ZEVProc ZEVGetParentMethodProc(ZEVContainer* container, ZEVStringAtom* interfaceName,
                               ZEVStringAtom* method, ZEVStringAtom* proc) {
  // A miss gives null without an error, unlike in the second version above.
  return ResultOr<ZEVProc>(nullptr,
                           [&] { return GetParentMethod(container, interfaceName, method, proc); });
}

}  // namespace

// ---- What the rest of the binder uses ----

ContainerRef::ContainerRef(ZEVContainer* container) : container_(&Required(container)) {
  // Takes a reference of its own, so a new container goes from 0 to 1.
  AddReference(container);
}

// After Yield the pointer is null, which Release ignores.
ContainerRef::~ContainerRef() { Release(container_); }

ZEVContainer* ContainerRef::Yield() {
  // Drops the reference without ending the container. One that was just built goes back to 0 and
  // reaches the caller like a new one.
  AddTo(container_->references, -1, std::memory_order_acq_rel);
  return std::exchange(container_, nullptr);
}

ZEVContainer* NewContainer() {
  auto* container = New<ZEVContainer>();
  container->session = session;
  return container;
}

void RegisterContainerInterface(ZEVContainer* container, const Atom& interfaceName) {
  auto& interfaces = container->interfaces;
  // Registering a name again changes nothing, so it appears once in the signature.
  if (std::ranges::find(interfaces, interfaceName) != interfaces.end()) return;

  // The signature joins the names in the order of registration: A followed by B gives "A.B".
  // Clients choose their method tables by this text, so B followed by A is another signature.
  Atom signature = interfaceName;
  if (!interfaces.empty()) {
    String joined;
    joined.append(container->primary.signature).append(".").append(interfaceName.Text());
    signature = Atom(joined.c_str());
  }
  interfaces.push_back(interfaceName);
  // Points to the new text before the next line lets go of the atom with the old one.
  container->primary.signature = signature.Text();
  container->signature = std::move(signature);
}

// Owns the instance from the start: on failure it runs the delete proc, and the caller must not do
// so again.
void RegisterInstance(ZEVContainer* container, void* instance, const Atom& implementation,
                      ZEVDeleteProc* release) {
  try {
    AddInstance(container, {implementation, release, instance});
  } catch (...) {
    if (release) release(instance);
    throw;
  }
}

void* FindInstance(ZEVContainer* container, const ZEVStringAtom* implementation) {
  const auto& instances = container->instances;
  // Searched from the end, so of several instances under one name the newest is found.
  for (size_t i = instances.size(); i > 0;)
    if (instances[--i].implementation.get() == implementation) return instances[i].object;
  return nullptr;
}

// Counts up before use, so the first session is 1 and 0 is left to mean that the binder is down.
void StartContainers() { session = ++sessions; }

void StopContainers() {
  // Cleared first, so that releases beginning after this do nothing and add no more containers to
  // the list being emptied.
  session = 0;
  while (ZEVContainer* spare = TakeSpare()) Delete(spare);
}

bool RegisterContainerInterfaces() {
  // Current and earlier procs go under one interface name, so that clients of both kinds find
  // theirs.
  return RegisterInterface("ZEVContainerInterface",
                           {ZEVContainerInterface_PROCS(ZEV_PROC_ROW)
                                ZEVContainerInterface_EARLIER_PROCS(ZEV_PROC_ROW)});
}

}  // namespace binder
