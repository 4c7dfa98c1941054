// The files beside those of the table: the setup's own program, its texts and help, and the key files of
// the network server.
#pragma once

#include <span>
#include <string>

#include "file_table.h"
#include "network_server.h"
#include "run_report.h"

namespace dorwin {

// Copies them into the install folder, and leaves only those in `keyFiles` that the package has.
void CopySupportFiles(const SetupOptions& options, std::span<const LanguageEntry> languages,
                      KeyFiles& keyFiles, RunReport& report);

// Deletes all that the setup has put anywhere and is still there. Then the files that had their names
// before get them back. False when a file is in use, and goes at the next start. Throws CBsrException
// with status::kRegistryError.
bool RemoveSupportFiles(const std::string& installFolder);

}  // namespace dorwin
