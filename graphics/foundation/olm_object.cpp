/*
 * Ties an object's lifetime to its binder container. GetContainer makes the container on first
 * use; after that, the Ref count's steps from and to zero add and release one container reference,
 * and the container's deletion comes back through LoseContainer. Both ways of ending meet in End,
 * which deletes at once or leaves it to the last KeptAlive scope. The atoms must exist before
 * containers are made or searched.
 */
#include "olm_object.h"

#include <algorithm>

#include "zev_holders.h"

namespace olm {
namespace {

struct ClassNames {
  const char* implementation;
  const char* interfaceName;
};
// Indexed by ObjectClass, so the order must follow the enum. The two virtual image classes share
// an interface and differ only in implementation.
constexpr ClassNames kNames[kObjectClasses] = {
    {"OLMPortZEVImpl", "OLMPortInterface"},
    {"OLMColorSpaceImpl", "OLMColorSpaceInterface"},
    {"OLMColorSpaceListImpl", "OLMColorSpaceListInterface"},
    {"OLMColorProfileImpl", "OLMColorProfileInterface"},
    {"OLMPaintImpl", "OLMPaintInterface"},
    {"OLMImageImpl", "OLMImageInterface"},
    {"OLMImageListImpl", "OLMImageListInterface"},
    {"OLMDataSourceImpl", "OLMDataSourceInterface"},
    {"OLMFunctionImpl", "OLMFunctionInterface"},
    {"OLMFunctionListImpl", "OLMFunctionListInterface"},
    {"OLMHalftoneImpl", "OLMHalftoneInterface"},
    {"OLMHalftoneListImpl", "OLMHalftoneListInterface"},
    {"OLMEPSClientImpl", "OLMEPSClientInterface"},
    {"OLMOPIImpl", "OLMOPIInterface"},
    {"OLMVirtualImageTileImpl", "OLMVirtualImageInterface"},
    {"OLMVirtualImageClientImpl", "OLMVirtualImageInterface"},
};

struct Atoms {
  zev::ZEVStringAtomRef implementation[kObjectClasses];
  zev::ZEVStringAtomRef interfaceName[kObjectClasses];

  Atoms() {
    for (size_t i = 0; i < kObjectClasses; ++i) {
      implementation[i] = zev::ZEVStringAtomRef(kNames[i].implementation);
      interfaceName[i] = zev::ZEVStringAtomRef(kNames[i].interfaceName);
    }
  }
};
constinit zev::Lasting<Atoms> atoms;

const Atoms& RequireAtoms() {
  if (!atoms.get()) throw HVNException("the graphics manager is not initialized");
  return *atoms.get();
}

}  // namespace

constinit OLMAtoms olmAtoms;

bool OLMAtoms::Initialize() {
  const Atoms& made = atoms.Emplace();
  std::ranges::transform(made.implementation, implementationNames, &zev::ZEVStringAtomRef::Text);
  return true;
}
void OLMAtoms::Terminate() {
  // Cleared before the atoms go, so that PeekContainerImpl does not compare with names whose atoms
  // are released.
  std::ranges::fill(implementationNames, nullptr);
  atoms.Terminate();
}
void OLMAtoms::Unload() {
  std::ranges::fill(implementationNames, nullptr);
  atoms.Unload();
}

ZEVContainer* OLMObject::GetContainer() const {
  if (!container_) {
    const size_t names = static_cast<size_t>(class_);
    // A local, because a failing NewFullContainer calls LoseContainer, which deletes an object
    // without Refs or keepers. Check then throws, and no member is touched.
    ZEVContainer* container = nullptr;
    zev::Check(zev::EssentialProcs<_t_ZEVContainerInterface>().NewFullContainer(
        &container, const_cast<OLMObject*>(this), RequireAtoms().implementation[names].get(),
        [](void* object) { static_cast<OLMObject*>(object)->LoseContainer(); },
        RequireAtoms().interfaceName[names].get()));
    container_ = container;
    // Refs made before the container take their shared reference now: three Refs still add one.
    if (references_ > 0) HoldContainer();
  }
  return container_;
}

// Called when the container is deleted, and also when NewFullContainer fails, while Refs may still
// hold the object.
void OLMObject::LoseContainer() {
  // Cleared first: a later Release must reach End, not the deleted container.
  container_ = nullptr;
  if (references_ == 0) End();
}

void OLMObject::End() const {
  if (keepers_ == 0) {
    delete this;
  } else {
    // One reference on behalf of the KeptAlive scopes. Refs made and dropped meanwhile count 1, 2,
    // 1 and do not reach End again.
    references_ = 1;
    hasEnded_ = true;
  }
}

void OLMObject::EndKept() const {
  // Cleared before the release, because the object may live on if a new Ref or container holds it,
  // and can then end afresh.
  hasEnded_ = false;
  Release();
}

void Operation::Refuse() {
  // A silent error: it goes to the caller and to the host's callback, but no port keeps it and
  // stops drawing for it.
  throw CZEVError("The object is in the middle of an operation, which has called its client", "HVN",
                  ZEVErrorSilent);
}

void OLMObject::HoldContainer() const {
  zev::EssentialProcs<_t_ZEVContainerInterface>().AddRef(container_);
}

void OLMObject::LetGo() const {
  if (container_) {
    zev::EssentialProcs<_t_ZEVContainerInterface>().Release(container_);
  } else {
    End();
  }
}

void OLMObject::ReleaseToClient() const {
  // Gives back the Refs' container reference but leaves the container alive, even at zero. The
  // container must exist already; HandOver sees to that.
  if (--references_ == 0)
    zev::EssentialProcs<_t_ZEVContainerInterface>().DecrementWithoutDelete(container_);
}

OLMObject* AskForContainerImpl(ZEVContainer* container, ObjectClass objectClass) {
  if (OLMObject* object = FindContainerImpl(container, objectClass)) return object;
  zev::ZEVClientReportError("an object of another type is needed here");
  // Throws the binder's error, whose own text tells little.
  return static_cast<OLMObject*>(zev::GetContainerInstance(
      container, RequireAtoms().implementation[static_cast<size_t>(objectClass)]));
}

OLMObject* FindContainerImpl(ZEVContainer* container, ObjectClass objectClass) {
  return static_cast<OLMObject*>(zev::FindContainerInstance(
      container, RequireAtoms().implementation[static_cast<size_t>(objectClass)]));
}

}  // namespace olm
