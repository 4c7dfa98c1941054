// The configuration file of a package, SETUP.INI. docs/setup-packages.md lists its keys.
#pragma once

#include <span>

#include "file_table.h"
#include "setup_options.h"

namespace dorwin {

// Whether the file is there; tells the user if it isn't. Makes its path a full one.
bool FindSetupIni(SetupOptions& options);

// Reads the file into the options and marks the files that it lists. False, after telling why, when
// its application id is invalid or it lists no file that can be installed; any other bad value throws
// CBsrException.
bool ReadSetupIni(SetupOptions& options, std::span<FileTableEntry> files);

// Derives the defaults, and the languages and tools on offer.
void ApplySetupSettings(SetupOptions& options, std::span<FileTableEntry> files,
                        std::span<LanguageEntry> languages);

// Ticks what the wizard shows at first: the system's language, the server and its monitor, and whatever is
// installed already, by any application.
void ChooseAtFirst(SetupOptions& options, std::span<const FileTableEntry> files,
                   std::span<LanguageEntry> languages, uint16_t systemLanguage);

}  // namespace dorwin
