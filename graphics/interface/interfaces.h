// The lists of interfaces that the library registers, one for each source file.
#pragma once

#include <span>

#include "zev_client.h"

namespace olm {

// Registration offers the first row by itself and the others after it, so `procs` needs at least
// one row. Both fields only point at their data, which must outlast the library's use of it.
struct PublishedInterface {
  const char* name;
  std::span<const zev::ProcRow> procs;
};
using InterfacesOfFile = std::span<const PublishedInterface>();

// A list declared here is registered only if kFiles in olm.cpp names it too.
InterfacesOfFile ColorProfileInterfaces;
InterfacesOfFile ColorSpaceInterfaces;
InterfacesOfFile DataSourceInterfaces;
InterfacesOfFile FunctionInterfaces;
InterfacesOfFile HalftoneInterfaces;
InterfacesOfFile PaintQueryInterfaces;
InterfacesOfFile PaintInterfaces;
InterfacesOfFile PortInterfaces;
InterfacesOfFile RasterDeviceInterfaces;
InterfacesOfFile GStatePortInterfaces;
InterfacesOfFile RasterPortInterfaces;
InterfacesOfFile ImageInterfaces;
InterfacesOfFile DisplayListPortInterfaces;
InterfacesOfFile MultiPlexPortInterfaces;
InterfacesOfFile ResourcePortInterfaces;
InterfacesOfFile EPSClientInterfaces;
InterfacesOfFile UtilsInterfaces;
InterfacesOfFile VirtualImageInterfaces;

}  // namespace olm
