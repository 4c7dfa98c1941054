// What is installed, and which folders were made for it. A removal deletes what the setup itself has
// put on the machine, and nothing else.
//
// A file of the table belongs to the applications in its list of owners (install_file.h). Whose file
// lies under a name is in the record of its path (file_record.h). Both are stored before the file is
// touched, so that a removal finds what a killed run has left.
#pragma once

#include <string>
#include <vector>

namespace dorwin {

// Of the folder and those above it the ones that don't exist, the deepest first. None for a folder
// that isn't on C:.
std::vector<std::string> MissingFolders(const std::string& folder);
// Records the missing folders above this one, which an installation is about to make, except for the
// system's own folder of programs. Stored by the next commit.
void RecordFoldersAbove(const std::string& folder);
// The deepest first.
std::vector<std::string> RecordedFolders();

// Whether any application has installed the file.
bool HasOwnerList(const std::string& name);
bool OwnsAnyFile(const std::string& appId);
// Whether the application has a record, an uninstall entry or a file.
bool IsInstalled(const std::string& appId);
// Whether any other application has an uninstall entry or a file.
bool OthersAreInstalled(const std::string& appId);

}  // namespace dorwin
