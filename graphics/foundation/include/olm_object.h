// Objects that clients may hold as handles: colour spaces, paints, images, ports and their kin.
//
// Inside the library an object is held by Ref<T>, a plain count. A client holds it through a binder
// container, which is made when the first handle is asked for and stays the object's only one. All
// Refs together hold one reference to that container:
//
//     Ref, Ref, Ref ──> object ──(while there are Refs: 1 reference)──> container <── clients
//                         ^                                                │
//                         └────────── deleted with the container ──────────┘
//
// A getter can therefore return a borrowed handle, without a reference for the caller, of any
// object that the library holds. An object that only clients hold is deleted with its container;
// one without a container, with its last Ref. Counts aren't atomic: one thread at a time uses the
// graphics manager.
//
// An operation may run a client's code in its middle: a cursor procedure, the tiles of an image,
// the artwork of a pattern. Until the operation has ended, that code can neither delete the object
// (KeptAlive) nor begin another operation on it (Operation).
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "olm_errors.h"
#include "olm_memory.h"
#include "zev_client.h"
#include "zev_methods.h"

namespace olm {

// The names under which objects are published: an implementation and an interface each.
enum class ObjectClass : uint8_t {
  Port,
  ColorSpace,
  ColorSpaceList,
  ColorProfile,
  Paint,
  Image,
  ImageList,
  DataSource,
  Function,
  FunctionList,
  Halftone,
  HalftoneList,
  EPSClient,
  OPI,
  VirtualImageTile,
  VirtualImageClient,
};
inline constexpr size_t kObjectClasses = 16;

class OLMObject : public Allocated {
 public:
  explicit OLMObject(ObjectClass objectClass) : class_(objectClass) {}
  OLMObject(const OLMObject&) = delete;
  OLMObject& operator=(const OLMObject&) = delete;
  virtual ~OLMObject() = default;

  void AddRef() const {
    if (references_++ == 0 && container_) HoldContainer();
  }
  void Release() const {
    if (--references_ == 0) LetGo();
  }

  // The borrowed handle: no reference is added for the caller. New procs return it for an object
  // that nobody holds yet. Needs the binder.
  ZEVContainer* GetContainer() const;

  // Drops a reference without deleting the object, even if it was the last: a client is about to
  // get the handle.
  void ReleaseToClient() const;

 private:
  friend class KeptAlive;
  friend class Operation;
  friend class OpenedToClient;

  void HoldContainer() const;
  void LetGo() const;
  void LoseContainer();
  void End() const;
  void EndKept() const;

  mutable ZEVContainer* container_ = nullptr;
  mutable int32_t references_ = 0;
  mutable int32_t keepers_ = 0;    // scopes of KeptAlive
  mutable bool hasEnded_ = false;  // only KeptAlive scopes still hold it
  mutable bool isInOperation_ = false;
  ObjectClass class_;
};

// Scope guard that defers an object's deletion when its last reference is released.
class KeptAlive {
 public:
  KeptAlive() = default;
  explicit KeptAlive(const OLMObject& object) { Keep(object); }
  KeptAlive(const KeptAlive&) = delete;
  ~KeptAlive() {
    if (object_ && --object_->keepers_ == 0 && object_->hasEnded_) object_->EndKept();
  }

  void Keep(const OLMObject& object) {  // only one
    object_ = &object;
    ++object.keepers_;
  }
  const OLMObject* get() const { return object_; }

 private:
  const OLMObject* object_ = nullptr;
};

// Scope guard against reentrancy: a second operation on the object, which only a client's callback
// can begin, throws. The object must be kept alive meanwhile.
class Operation {
 public:
  explicit Operation(const OLMObject& object) : object_(object) {
    if (object.isInOperation_) Refuse();
    object.isInOperation_ = true;
  }
  Operation(const Operation&) = delete;
  ~Operation() { object_.isInOperation_ = false; }

 private:
  [[noreturn]] static void Refuse();

  const OLMObject& object_;
};

// Scope within an Operation in which a client's callback may begin operations on the object.
class OpenedToClient {
 public:
  explicit OpenedToClient(const OLMObject& object)
      : object_(object), wasInOperation_(std::exchange(object.isInOperation_, false)) {}
  OpenedToClient(const OpenedToClient&) = delete;
  ~OpenedToClient() { object_.isInOperation_ = wasInOperation_; }

 private:
  const OLMObject& object_;
  bool wasInOperation_;
};

// The implementation names of the classes, as interned by the binder: equal names have the same
// address, so comparing pointers tells a container's class. Null before the library starts and
// after it ends.
constinit inline const char* implementationNames[kObjectClasses] = {};

// The fast path of GetContainerImpl, without a call to the binder: finds the object of a container
// that the library made; null for others.
inline OLMObject* PeekContainerImpl(ZEVContainer* container, ObjectClass objectClass) {
  if (!container) [[unlikely]]
    return nullptr;
  const ZEVPrimaryInstance& primary = zev::PrimaryInstance(container);
  const bool isOfClass =
      primary.implementation == implementationNames[static_cast<size_t>(objectClass)];
  return isOfClass ? static_cast<OLMObject*>(primary.instance) : nullptr;
}

// The object behind a handle. Throws the binder's error when the container holds none of the class.
OLMObject* AskForContainerImpl(ZEVContainer* container, ObjectClass objectClass);
inline OLMObject* GetContainerImpl(ZEVContainer* container, ObjectClass objectClass) {
  OLMObject* object = PeekContainerImpl(container, objectClass);
  return object ? object : AskForContainerImpl(container, objectClass);
}
// As above, but returns null for a container without the class, and for a null container.
OLMObject* FindContainerImpl(ZEVContainer* container, ObjectClass objectClass);

// One reference to an object of the library. T has AddRef and Release.
template <typename T>
class Ref {
 public:
  Ref() = default;
  Ref(std::nullptr_t) {}
  explicit Ref(T* object) : object_(object) {
    if (object_) object_->AddRef();
  }
  Ref(const Ref& other) : Ref(other.object_) {}
  Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <typename U>
  requires std::convertible_to<U*, T*> Ref(const Ref<U>& other)
      : Ref(static_cast<T*>(other.get())) {}
  Ref& operator=(Ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Ref() {
    if (object_) object_->Release();
  }

  T* get() const { return object_; }
  T& operator*() const { return *object_; }
  T* operator->() const { return object_; }
  explicit operator bool() const { return object_; }
  bool operator==(const Ref& other) const { return object_ == other.object_; }
  T* Yield() { return std::exchange(object_, nullptr); }  // the reference is the caller's now

 private:
  T* object_ = nullptr;
};

template <typename T, typename... Arguments>
Ref<T> New(Arguments&&... arguments) {
  return Ref<T>(new T(std::forward<Arguments>(arguments)...));
}

// The result of a New proc: the handle without a reference for the caller, who adds the first. Make
// no temporary Ref of the object before that: its end would delete the object.
template <typename T>
ZEVContainer* HandOver(Ref<T>&& object) {
  ZEVContainer* container = object->GetContainer();
  object.Yield()->ReleaseToClient();
  return container;
}

// The 32 atoms behind ObjectClass; one of the library's lazy objects.
class OLMAtoms : public zev::LazyTerminate {
 public:
  bool Initialize() override;
  void Terminate() override;
  void Unload() override;
};
extern constinit OLMAtoms olmAtoms;

}  // namespace olm
