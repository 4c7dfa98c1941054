// Object handles: see "ZEVContainerInterface" in zev.h.
#pragma once

#include "atoms.h"
#include "errors.h"
#include "zev.h"

namespace binder {

// One reference to a container, while it is being built or used.
class ContainerRef {
 public:
  explicit ContainerRef(ZEVContainer* container);  // throws for null
  ContainerRef(const ContainerRef&) = delete;
  ContainerRef& operator=(const ContainerRef&) = delete;
  ~ContainerRef();

  ZEVContainer* get() const { return container_; }
  ZEVContainer* Yield();  // hands the container on without a reference

 private:
  ZEVContainer* container_;
};

ZEVContainer* NewContainer();
void RegisterContainerInterface(ZEVContainer* container, const Atom& interfaceName);
// If it fails, `release` is called with the instance.
void RegisterInstance(ZEVContainer* container, void* instance, const Atom& implementation,
                      ZEVDeleteProc* release);
// The instance, or null.
void* FindInstance(ZEVContainer* container, const ZEVStringAtom* implementation);

void StartContainers();
void StopContainers();  // from here on releases do nothing
bool RegisterContainerInterfaces();

}  // namespace binder
