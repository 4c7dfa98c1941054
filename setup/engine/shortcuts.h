// The product's group in the start menu. Shortcuts are named in the interface language.
#pragma once

#include <string>

namespace dorwin {

// Fills the group anew, with a shortcut for each program and help file that is installed. Throws
// CBsrException when the group or one of them can't be created.
void CreateShortcuts(const std::string& installFolder);

// Deletes the setup's shortcuts, or only those to files that are gone, or go at the machine's start, when
// something is shared. An empty group goes too. In both functions, whatever else is in the group stays.
// False when one is in use, and goes at the machine's start.
bool RemoveShortcuts(const std::string& installFolder, bool anythingShared);

}  // namespace dorwin
