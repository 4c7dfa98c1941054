// The record of installed files and applications. A removal deletes only what the setup itself has
// put on the machine.
//
// A file of the table belongs to the applications in its list of owners (install_file.h). The
// record of a path (file_record.h) tells whether the file there is the setup's own. Both are stored
// before the file is touched, so that a removal finds what a killed run has left.
#pragma once

#include <string>

namespace dorwin {

// Whether any application has installed the file.
bool HasOwnerList(const std::string& name);
bool OwnsAnyFile(const std::string& appId);
// Whether the application has a record, an uninstall entry or a file.
bool IsInstalled(const std::string& appId);
// Whether any other application has an uninstall entry or a file.
bool OthersAreInstalled(const std::string& appId);

}  // namespace dorwin
