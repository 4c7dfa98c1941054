// The setup's folders: those of an installation, and the ones above them that it had to make. A removal
// deletes no others.
#pragma once

#include <string>
#include <vector>

#include "setup_options.h"

namespace dorwin {

// Makes the folders of an installation, and returns those that were missing. After a failure, a
// CBsrException with status::kCannotCreateFolder, none of them is left.
std::vector<std::string> MakeFolders(const SetupOptions& options);
// Whether the folders can be made: makes them, and takes them away again. Throws the same.
void TryFolders(const SetupOptions& options);

// Records the missing folders above those, which an installation is about to make, except for the
// system's own folder of programs. Stored by the next commit.
void RecordFoldersAbove(const SetupOptions& options);
// The deepest first.
std::vector<std::string> RecordedFolders();

// Deletes the folders that are empty. One that holds a file which waits for the next start follows it
// then. False when any remains of the installation's own; those above may be in use by others.
bool RemoveFolders(const SetupOptions& options, const std::vector<std::string>& foldersAbove);

}  // namespace dorwin
