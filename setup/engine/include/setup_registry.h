// The setup's own traces in the registry: the uninstall entry, the record of the application, the
// status of the last run and the install folders. Where a function throws, it is a CBsrException
// with status::kRegistryError.
#pragma once

#include <span>
#include <string>

#include "file_table.h"
#include "setup_options.h"

namespace dorwin {

void WriteUninstallEntry(const SetupOptions& options, const std::string& sourcePath);
// The record of the application and the selected languages. Returns whether they were stored.
bool WriteSetupValues(const SetupOptions& options, const std::string& installTime,
                      std::span<const LanguageEntry> languages);
bool WriteSetupStatus(int status);

// The stored folders, else the defaults. True when the install folder exists on C:.
bool ReadInstallFolders(SetupOptions& options);
void WriteInstallFolders(const SetupOptions& options);

// The record of the application and its uninstall entry.
void RemoveApplicationKeys(const std::string& appId);
// The product's key, and the company's if nothing else is in it.
void RemoveProductKey();

// Throws status::kNotAdministrator on NT when the user isn't one.
void CheckAdministrator();

}  // namespace dorwin
