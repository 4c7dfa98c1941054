// The files beside those of the table: the setup's own program, its texts and help, and the key files of
// the network server.
#pragma once

#include <span>
#include <string>

#include "file_table.h"
#include "network_server.h"
#include "run_report.h"

namespace dorwin {

// Copies the support files into the install folder, and leaves only those in `keyFiles` that the
// package has.
void CopySupportFiles(const SetupOptions& options, std::span<const LanguageEntry> languages,
                      KeyFiles& keyFiles, RunReport& report);

// Deletes every recorded file that the setup has put on the machine. The files that were set aside
// for them get their names back. False when a file is in use, and is deleted at the next start.
// Throws CBsrException with status::kRegistryError.
bool RemoveSupportFiles(const std::string& installFolder);

}  // namespace dorwin
