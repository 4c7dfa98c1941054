// The folders that all of the maker's programs share: "Fonts", and "VeriVar" for the engine's data.
//
// Each may exist in two places: in the machine's common-files folder, which the registry names and
// a setup program fills, and in the data folder that comes with the library.
#pragma once

#include <optional>
#include <string_view>

#include "engine_memory.h"

namespace kerjet {

// The host path of the machine's folder; nothing when it doesn't exist. Creates nothing.
std::optional<String> FindCommonFilesFolder();

enum class SharedFolder { VeriVar, Fonts };
// The existing folders of that name, the machine's first.
Vector<String> SharedFolders(SharedFolder which);

// The first file of that name in the "VeriVar" folders, then in the "Fonts" folders.
std::optional<String> FindInSharedFolders(std::string_view fileName);

}  // namespace kerjet
