/*
 * Takes the path from the registry and falls back to a fixed folder under the machine's root;
 * neither is checked here.
 */
#include "plugin_folder.h"

#include "machine_root.h"
#include "registry.h"

namespace kvx {

std::string PluginFolder() {
  return platform::Registry()
      .GetText("HKEY_LOCAL_MACHINE\\SOFTWARE\\Kelvane\\Corvane", "Pathname")
      .value_or(DefaultPluginFolder());
}

std::string DefaultPluginFolder() { return platform::MachineRoot() + "/Corvane"; }

}  // namespace kvx
