// The plug-in's folder, in which the editing window keeps its preferences ("interface.prefs").
#pragma once

#include <string>

namespace kvx {

// The folder that the registry names, else DefaultPluginFolder(). It need not exist.
std::string PluginFolder();

// A folder in the machine's root.
std::string DefaultPluginFolder();

}  // namespace kvx
