// The configuration file of a package, SETUP.INI. docs/setup-packages.md lists its keys.
#pragma once

#include <span>

#include "file_table.h"
#include "setup_options.h"

namespace dorwin {

// Whether the file is there; tells the user if it isn't. Makes its path a full one.
bool FindSetupIni(SetupOptions& options);

// Reads the file into the options and marks the files that it lists. False, after telling why, when
// its application id is invalid or it lists no file; any other bad value throws CBsrException.
bool ReadSetupIni(SetupOptions& options, std::span<FileTableEntry> files);

// Derives the defaults, the languages on offer and the tools on offer.
void ApplySetupSettings(SetupOptions& options, std::span<FileTableEntry> files,
                        std::span<LanguageEntry> languages);

}  // namespace dorwin
