// Whether the language modules fit their programs. What is wrong with one is in the log.
#pragma once

#include <span>
#include <string>

#include "file_table.h"
#include "run_report.h"

namespace dorwin {

// Of the programs that are going to be installed, in a folder with their copies. False when a module
// is missing or doesn't fit.
bool CheckNewModules(const std::string& folder, std::span<const LanguageEntry> languages,
                     std::span<const FileTableEntry> files, RunReport& report);
// Of all installed programs. Deletes the setup's modules that don't fit, after asking about those of
// another version. False when this run has installed one of them.
bool CheckInstalledModules(std::span<const LanguageEntry> languages,
                           std::span<const FileTableEntry> files, RunReport& report);

}  // namespace dorwin
