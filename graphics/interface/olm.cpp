// Start-up and termination of the library. The glue to the binder starts first, with the objects
// that last as long as the library; then its interfaces; then the rendering core. They end in the
// reverse order.

#include "olm.h"

#include <utility>

#include "constant_paint_cache.h"
#include "device_manager.h"
#include "interfaces.h"
#include "olm_memory.h"
#include "olm_object.h"
#include "run.h"

namespace olm {
namespace {

constexpr int32_t kVersion = 0x00040812;

// The interfaces of each source file, in the order in which they are registered.
constexpr InterfacesOfFile* kFiles[] = {
    ColorProfileInterfaces,  ColorSpaceInterfaces,   DisplayListPortInterfaces,
    DataSourceInterfaces,    FunctionInterfaces,     HalftoneInterfaces,
    MultiPlexPortInterfaces, PaintQueryInterfaces,   PaintInterfaces,
    PortInterfaces,          RasterDeviceInterfaces, GStatePortInterfaces,
    RasterPortInterfaces,    ResourcePortInterfaces, ImageInterfaces,
    VirtualImageInterfaces,  EPSClientInterfaces,    UtilsInterfaces,
};

// Withdraws only what it registered: names that another library holds stay that library's.
class Registration : public zev::LazyTerminate {
 public:
  bool Initialize() override {
    for (InterfacesOfFile* file : kFiles) {
      for (const PublishedInterface& offered : file()) {
        if (!zev::RegisterProcs(offered.procs.first(1), offered.name)) return Fail();
        ++registered_;
        if (!zev::RegisterProcs(offered.procs.subspan(1), offered.name)) return Fail();
      }
    }
    return true;
  }
  void Terminate() override {
    for (InterfacesOfFile* file : kFiles)
      for (const PublishedInterface& offered : file())
        if (registered_ > 0) --registered_, zev::ZEVClientUnregisterInterface(offered.name);
  }

 private:
  bool Fail() {
    Terminate();
    return false;
  }

  int registered_ = 0;
};
constinit Registration registration;

constexpr zev::LazyTerminate* kLasting[] = {&olmAtoms, &runBaseTerminator, &constantPaintCache,
                                            &registration};
constinit bool initialized = false;

// The binder may be gone by the time the library is unloaded.
[[gnu::destructor]] void Detach() { zev::ZEVClientUnload(); }

}  // namespace
}  // namespace olm

int32_t OLMGetVersion() { return olm::kVersion; }

int32_t OLMInitialize(ZEVGetProcAddress* getProcAddress) {
  if (std::exchange(olm::initialized, true)) return 0;
  try {
    olm::UseBinderMemory();
    return zev::ZEVClientInitialize(getProcAddress, olm::kLasting) &&
           olm::OLMCoreStartup(olm::kVersion);
  } catch (...) {
    return 0;
  }
}

void OLMTerminate() {
  if (!std::exchange(olm::initialized, false)) return;
  olm::OLMCoreShutdown();
  zev::ZEVClientTerminate();
}
