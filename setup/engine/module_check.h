// Checks whether the language modules fit their programs, and logs why one doesn't.
#pragma once

#include <span>
#include <string>

#include "file_table.h"
#include "run_report.h"

namespace dorwin {

// Checks the modules of the programs that are going to be installed; `folder` holds copies of both.
// False when a module is missing or doesn't fit.
bool CheckNewModules(const std::string& folder, std::span<const LanguageEntry> languages,
                     std::span<const FileTableEntry> files, RunReport& report);
// Checks the modules of all installed programs. Deletes the setup's modules that don't fit, after
// asking about those of another version. False when this run has installed one of them.
bool CheckInstalledModules(std::span<const LanguageEntry> languages,
                           std::span<const FileTableEntry> files, RunReport& report);

}  // namespace dorwin
