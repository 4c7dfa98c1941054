// The folders of an installation, and the missing folders above them that the setup has made. A
// removal deletes no others.
#pragma once

#include <string>
#include <vector>

#include "setup_options.h"

namespace dorwin {

// Makes the folders of an installation, and returns those that were missing. After a failure, a
// CBsrException with status::kCannotCreateFolder, none of them is left.
std::vector<std::string> MakeFolders(const SetupOptions& options);
// Whether the folders can be made: makes them, and deletes them again. Throws like MakeFolders.
void TryFolders(const SetupOptions& options);

// Records the folders above the installation's own that are missing, since MakeFolders is about to
// make them, except for the system's folder of programs. Stored by the next commit.
void RecordFoldersAbove(const SetupOptions& options);
// The folders that RecordFoldersAbove has recorded, the deepest first.
std::vector<std::string> RecordedFolders();

// Deletes the folders that are empty. A folder whose files are deleted at the next start is deleted
// then, too. False when one of the installation's own folders remains; the ones above may be in use
// by others.
bool RemoveFolders(const SetupOptions& options, const std::vector<std::string>& foldersAbove);

}  // namespace dorwin
