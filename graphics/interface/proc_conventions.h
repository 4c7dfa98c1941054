// The conventions of all procs: they find the objects behind their handles, call them, and let no
// exception out. A failure takes one of four ways to the client:
//
//   Reported   its text goes to the host's error callback, the proc answers its failure value
//   Stored     the port keeps the error
//   StoredOr   the same in procs that answer something
//   Returned   the port keeps the error and the proc returns it; a port that has one does nothing
//
// Most procs are therefore one call. The kind of port that a proc needs is that of its body's
// parameter:
//
//     void OLMRasterPortInitClipProc(ZEVContainer* port) {
//       Stored(port, [](GStatePort& p) { p.InitClip(); });
//     }
//
// A proc that only reads the port takes a const one (const GStatePort&). Clients may call such a
// proc at any time; all others are refused while an operation on the port has called its client.
#pragma once

#include <concepts>
#include <type_traits>

#include "data_source.h"
#include "halftone.h"
#include "image.h"
#include "olm.h"
#include "own_rounding.h"
#include "port.h"

namespace olm {

// ---- Arguments ----

template <typename T>
struct ClassOf;
template <ObjectClass kClass>
using IsOf = std::integral_constant<ObjectClass, kClass>;
template <>
struct ClassOf<BasePort> : IsOf<ObjectClass::Port> {};
template <>
struct ClassOf<ColorSpace> : IsOf<ObjectClass::ColorSpace> {};
template <>
struct ClassOf<ColorSpaceList> : IsOf<ObjectClass::ColorSpaceList> {};
template <>
struct ClassOf<ColorProfile> : IsOf<ObjectClass::ColorProfile> {};
template <>
struct ClassOf<PaintServer> : IsOf<ObjectClass::Paint> {};
template <>
struct ClassOf<ImageObj> : IsOf<ObjectClass::Image> {};
template <>
struct ClassOf<ImageList> : IsOf<ObjectClass::ImageList> {};
template <>
struct ClassOf<Function> : IsOf<ObjectClass::Function> {};
template <>
struct ClassOf<FunctionList> : IsOf<ObjectClass::FunctionList> {};
template <>
struct ClassOf<ObjDataSource> : IsOf<ObjectClass::DataSource> {};
template <>
struct ClassOf<Halftone> : IsOf<ObjectClass::Halftone> {};
template <>
struct ClassOf<HalftoneList> : IsOf<ObjectClass::HalftoneList> {};

// The object behind a handle, which need not have a reference. Throws for null and for other kinds.
template <typename T>
T& ObjectOf(ZEVContainer* handle) {
  if (!handle) [[unlikely]]
    throw HVNException("invalid container");
  return static_cast<T&>(*GetContainerImpl(handle, ClassOf<T>::value));
}

// A reference to the object behind a handle. A new object, which nobody holds yet, is deleted with
// it unless the callee keeps another.
template <typename T>
Ref<T> Required(ZEVContainer* handle) {
  return Ref<T>(&ObjectOf<T>(handle));
}
template <typename T>
Ref<T> Optional(ZEVContainer* handle) {
  return handle ? Required<T>(handle) : nullptr;
}

// A borrowed handle; null for null.
template <typename T>
ZEVContainer* HandleOf(const Ref<T>& object) {
  return object ? object->GetContainer() : nullptr;
}

// A borrowed array; null for an empty one.
template <typename T>
const T* DataOf(std::span<const T> values) {
  return values.empty() ? nullptr : values.data();
}

template <typename T>
T& Given(T* argument) {
  if (!argument) throw HVNException("an argument is missing");
  return *argument;
}

// Writes an output, unless the caller has left it out.
template <typename T>
void Put(T* output, std::type_identity_t<T> value) {
  if (output) *output = value;
}

// The object as one of a derived class; OLMInternalException when it is of another.
template <typename Derived, typename Base>
Derived& As(Base& object) {
  auto* derived = dynamic_cast<Derived*>(&object);
  if (!derived) throw OLMInternalException("an object of another type is needed here");
  return *derived;
}

inline FloatMatrix MatrixOf(const OLMMatrix* matrix) {
  if (!matrix) return {};
  return {matrix->a, matrix->b, matrix->c, matrix->d, matrix->tx, matrix->ty};
}
inline RectF RectOf(const OLMRect* rect) { return {Given(rect).x0, rect->y0, rect->x1, rect->y1}; }
inline Rect32 RectOf(const OLMIntRect* rect) {
  return {Given(rect).x0, rect->y0, rect->x1, rect->y1};
}
inline Rect16 RectOf(const OLMDeviceRect* rect) {
  return {Given(rect).x0, rect->y0, rect->x1, rect->y1};
}

// Copies a run for the client, who may free it by ReleaseClientRun at any later time. Both
// functions take null.
OLMRun* CopyForClient(const Run* run);
void ReleaseClientRun(OLMRun* run);

// ---- Failures; only inside a catch clause ----

CZEVError CurrentError();  // what was thrown, as an error of the binder's
void ReportCurrentError();
// The port may be null: its handle was no port's, and the error has only been reported.
void StoreCurrentError(BasePort* port);
ZEVError* StoreAndReturnCurrentError(BasePort* port);

// ---- The four ways ----

// For bodies without arithmetic: to read the host's rounding mode takes as long as many calls.
template <typename Result, typename Body>
Result ReportedInAnyRounding(Result failure, Body body) {
  try {
    return body();
  } catch (...) {
    ReportCurrentError();
    return failure;
  }
}
template <typename Result, typename Body>
Result Reported(Result failure, Body body) {
  const platform::OwnRounding rounding;
  return ReportedInAnyRounding(failure, body);
}
template <typename Body>
void Reported(Body body) {
  const platform::OwnRounding rounding;
  try {
    body();
  } catch (...) {
    ReportCurrentError();
  }
}

// The result of a New proc: the handle of the object that `make` returns, or null.
template <typename Make>
ZEVContainer* Made(Make make) {
  return Reported<ZEVContainer*>(nullptr, [&] { return HandOver(make()); });
}

// The result of `get` for the object behind a handle.
template <typename T, typename Get>
auto Ask(ZEVContainer* handle, Get get) {
  using Result = decltype(get(ObjectOf<T>(handle)));
  return Reported(Result{}, [&] { return get(ObjectOf<T>(handle)); });
}

template <typename Result, typename Body, typename Port>
std::type_identity<Port> ParameterOf(Result (Body::*)(Port&) const);

template <typename Port>
Port& PortAs(BasePort& port) {
  if constexpr (std::convertible_to<BasePort*, Port*>) {
    return port;
  } else {
    auto* wanted = dynamic_cast<Port*>(&port);
    if (!wanted) throw HVNException("ports of this kind can't do that");
    return *wanted;
  }
}

// The port of one call through a proc.
class CalledPort {
 public:
  BasePort& Find(ZEVContainer* handle) { return Keep(ObjectOf<BasePort>(handle)); }
  BasePort& Keep(BasePort& port) {
    kept_.Keep(port);
    return port;
  }
  // Null until it was found.
  BasePort* get() const { return static_cast<BasePort*>(const_cast<OLMObject*>(kept_.get())); }

  template <typename Body>
  static decltype(auto) Call(BasePort& port, Body& body) {
    using Port = typename decltype(ParameterOf(&Body::operator()))::type;
    if constexpr (std::is_const_v<Port>) {
      return body(PortAs<Port>(port));
    } else {
      const Operation operation(port);
      return body(PortAs<Port>(port));
    }
  }

 private:
  platform::OwnRounding rounding_;
  KeptAlive kept_;
};

template <typename Body>
void Stored(ZEVContainer* handle, Body body) {
  CalledPort port;
  try {
    CalledPort::Call(port.Find(handle), body);
  } catch (...) {
    StoreCurrentError(port.get());
  }
}

template <typename Result, typename Body>
Result StoredOr(Result failure, ZEVContainer* handle, Body body) {
  CalledPort port;
  try {
    return CalledPort::Call(port.Find(handle), body);
  } catch (...) {
    StoreCurrentError(port.get());
    return failure;
  }
}

template <typename Body>
ZEVError* Returned(ZEVContainer* handle, Body body) {
  CalledPort port;
  try {
    BasePort& found = port.Find(handle);
    if (const CZEVError& error = found.GetZEVError(); error.Error()) return error.NewReference();
    CalledPort::Call(found, body);
    return nullptr;
  } catch (...) {
    return StoreAndReturnCurrentError(port.get());
  }
}

// ---- Procs without a body of their own ----
//
// These procs take their parameters from the type in the public header:
//
//     constexpr ::OLMPortMoveToProc& OLMPortMoveToProc = StoredCall<&BasePort::MoveTo>;

template <typename Port, typename Result, typename... Parameters>
std::type_identity<Port> OwnerOf(Result (Port::*)(Parameters...));

template <auto Method, typename... Arguments>
[[gnu::noinline]] void StoredCallOfAny(ZEVContainer* port, Arguments... arguments) {
  using Port = typename decltype(OwnerOf(Method))::type;
  Stored(port, [&](Port& p) { (p.*Method)(arguments...); });
}
// A faster version, since it is called for every point of a path: the port behind a handle of the
// library is found without a call.
template <auto Method, typename... Arguments>
void StoredCall(ZEVContainer* handle, Arguments... arguments) {
  OLMObject* object = PeekContainerImpl(handle, ObjectClass::Port);
  if (!object) [[unlikely]]
    return StoredCallOfAny<Method>(handle, arguments...);
  using Port = typename decltype(OwnerOf(Method))::type;
  CalledPort port;
  BasePort& found = port.Keep(static_cast<BasePort&>(*object));
  try {
    const Operation operation(found);
    (PortAs<Port>(found).*Method)(arguments...);
  } catch (...) {
    StoreCurrentError(&found);
  }
}
template <auto Method, typename... Arguments>
ZEVError* ReturnedCall(ZEVContainer* port, Arguments... arguments) {
  using Port = typename decltype(OwnerOf(Method))::type;
  return Returned(port, [&](Port& p) { (p.*Method)(arguments...); });
}

// ---- Lists of objects ----

template <typename List, typename T>
ZEVContainer* NewListOf(ZEVContainer* first) {
  return Reported<ZEVContainer*>(nullptr, [&] {
    auto list = New<List>();
    list->Add(Required<T>(first));
    return HandOver(std::move(list));
  });
}
template <typename List, typename T>
void AddToList(ZEVContainer* list, ZEVContainer* object) {
  Reported([&] { ObjectOf<List>(list).Add(Required<T>(object)); });
}
template <typename List>
int32_t CountOfList(ZEVContainer* list) {
  return Reported(0, [&] { return static_cast<int32_t>(ObjectOf<List>(list).Objects().size()); });
}
template <typename List>
ZEVContainer* NthOfList(ZEVContainer* list, uint32_t index) {
  return Reported<ZEVContainer*>(nullptr, [&]() -> ZEVContainer* {
    const auto& objects = ObjectOf<List>(list).Objects();
    return index < objects.size() ? HandleOf(objects[index]) : nullptr;
  });
}

}  // namespace olm
