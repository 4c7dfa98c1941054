// The product's group in the start menu. Shortcuts are named in the interface language.
#pragma once

#include <string>

namespace dorwin {

// Fills the group anew, with a shortcut for each program and help file that is installed. Throws
// CBsrException when the group or one of them can't be created.
void CreateShortcuts(const std::string& installFolder);

// Deletes the setup's shortcuts, and then the group if it is empty. When other applications share
// anything, only the shortcuts to files that are missing, or are deleted at the machine's start,
// are deleted. False when a shortcut is in use, and is deleted at the machine's start. Both
// functions leave all other files of the group alone.
bool RemoveShortcuts(const std::string& installFolder, bool anythingShared);

}  // namespace dorwin
