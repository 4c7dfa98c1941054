// The plan of an installation: which of the listed files are installed, and where.
#pragma once

#include <span>

#include "file_table.h"
#include "run_report.h"

namespace dorwin {

// Sets the folder that each file is installed in. A removal looks for the files there, too.
void SetTargetFolders(const SetupOptions& options, std::span<FileTableEntry> files);
// Selects among the listed files by system, chosen tools and languages.
void SelectFiles(const SetupOptions& options, std::span<const LanguageEntry> languages,
                 std::span<FileTableEntry> files);
void TellPlan(const SetupOptions& options, std::span<const LanguageEntry> languages,
              std::span<const FileTableEntry> files, RunReport& report);

}  // namespace dorwin
