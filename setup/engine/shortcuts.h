// The product's group in the start menu. Shortcuts are named in the interface language.
#pragma once

#include <string>

namespace dorwin {

// Makes the group anew, with a shortcut for each program and help file that is installed. Throws
// CBsrException when the group or one of them can't be created.
void CreateShortcuts(const std::string& installFolder);

// Deletes the shortcuts of programs that are gone and, unless something is shared, the group.
void RemoveShortcuts(const std::string& installFolder, bool anythingShared);

}  // namespace dorwin
