// Drawing on a port that is known only by its handle. The port may be any component's: all that it
// needs are the methods of OLMPortMethods_PROCS, or the earlier versions of those that return an
// error, together with PeekError.
//
// Everything here needs the glue to the binder (zev_client.h) to be up.
#pragma once

#include "olm.h"
#include "zev_holders.h"

namespace ZEV_HIDDEN olm {

struct OLMPortMethods {
  OLMPortMethods_PROCS(ZEV_SLOT) static constexpr ZEVProcName kProcs[] = {
      OLMPortMethods_PROCS(ZEV_PROC_NAME)};
};

// A stand-in for a proc that the container has in its earlier version only; null for other procs.
// Throws CZEVError "missing method" when the earlier one is missing too.
ZEVProc FindOLMPortMethodAdapter(ZEVContainer* container, const char* method, const char* proc);

// A port and its methods, without a reference: for ports that are known to outlive their use.
class PortClient {
 public:
  // Throws HVNException "invalid container" for null, CZEVError for a port that lacks a method.
  explicit PortClient(ZEVContainer* port);

  ZEVContainer* get() const { return port_; }

  // Calls a method. An error that it returns is thrown as CZEVError; the methods without a result
  // leave their errors in the port.
  template <auto Method, typename... Arguments>
  auto Call(Arguments... arguments) const {
    if constexpr (std::is_same_v<decltype((methods_->*Method)(port_, arguments...)), ZEVError*>)
      zev::Check((methods_->*Method)(port_, arguments...));
    else
      return (methods_->*Method)(port_, arguments...);
  }

 private:
  ZEVContainer* port_;
  const OLMPortMethods* methods_;
};

// A PortClient that holds a reference to its port.
class COLMPort : private zev::ZEVContainerRef, public PortClient {
 public:
  explicit COLMPort(ZEVContainer* port) : ZEVContainerRef(port), PortClient(port) {}

  using PortClient::get;
};

// The procs of an interface of the graphics manager. Throws when they aren't registered.
template <typename Procs>
const Procs& RequireProcs() {
  const Procs* procs = zev::GetInterfaceProcs<Procs>();
  if (!procs) throw zev::HVNException("invalid container");
  return *procs;
}

// A new raster port. Errors while it is made are thrown as CZEVError.
class COLMRasterPort : public COLMPort {
 public:
  static COLMRasterPort OfImage(ZEVContainer* image);
  static COLMRasterPort OfWindow(void* window, void* value);
  static COLMRasterPort OfBitmap(void* deviceContext, void* unused);

 private:
  explicit COLMRasterPort(ZEVContainer* port);
};

// A new display list, which records into `stream`.
class COLMDisplayListPort : public COLMPort {
 public:
  COLMDisplayListPort(const zev::CZEVPositionableStream& stream, bool snapshotPaints,
                      bool dropComments);
};

}  // namespace olm

template <>
inline constexpr zev::MethodFallback* zev::methodFallback<olm::OLMPortMethods> =
    olm::FindOLMPortMethodAdapter;
