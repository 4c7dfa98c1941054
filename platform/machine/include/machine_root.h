// The folder that stands for the machine. It holds drive C: as its subfolder "C" (drive_path.h)
// and the registry as "registry.reg" (registry.h).
#pragma once

#include <string>
#include <system_error>

namespace platform {

// The absolute host path of $MACHINE_ROOT, else of ${XDG_DATA_HOME:-~/.local/share}/machine-root.
// Reads the environment at each call and creates nothing.
std::string MachineRoot();

// Creates the root, with mode 0700, and drive C: in it, where they are missing.
std::error_code CreateMachineRoot();

}  // namespace platform
