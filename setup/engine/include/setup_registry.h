// The setup's own traces in the registry: the uninstall entry, the record of the application, the
// status of the last run and the install folders. Where a function throws, it is a CBsrException
// with status::kRegistryError.
#pragma once

#include <span>
#include <string>

#include "file_table.h"
#include "setup_options.h"

namespace dorwin {

inline constexpr char kSetupKey[] = "HKEY_LOCAL_MACHINE\\Software\\DUVO-SYSTEMS\\DUVO-KEY\\Setup";

// The keys of an application's record and of its uninstall entry.
std::string ApplicationKey(const std::string& appId);
std::string UninstallKey(const std::string& appId);

void WriteUninstallEntry(const SetupOptions& options, const std::string& sourcePath);
// The record of the application with its declined tools, and the selected languages, stored by the next commit.
void WriteSetupValues(const SetupOptions& options, const std::string& installTime,
                      std::span<const LanguageEntry> languages);
// Of the tools that are ticked at first, those that the user of the application's last installation has left out.
unsigned ReadDeclinedTools(const std::string& appId);
bool WriteSetupStatus(int status);

// The names of the stored folders among the general settings.
inline constexpr char kInstallFolderName[] = "Install Folder";
inline constexpr char kCompanyFolderName[] = "Company Folder";

// The system's folder for programs; empty where it names none.
std::string ProgramFilesFolder();

// The stored folders, else the defaults. True when the install folder exists on C:.
bool ReadInstallFolders(SetupOptions& options);
bool IsStoredInstallFolder(const std::string& folder);
void WriteInstallFolders(const SetupOptions& options);
// For an install folder that somebody has moved: settings that name its files, as a server's key file, and
// the uninstall entries of all applications lead to the new place.
void MoveStoredPaths(const std::string& from, const std::string& to);

// What goes with an application, in one step: its record and uninstall entry, then also all that the
// setup has noted, then also the key's settings.
enum class Leaving { Application, Setup, Settings };
void RemoveKeys(const std::string& appId, Leaving leaving);

// Throws status::kNotAdministrator on NT when the user isn't one.
void CheckAdministrator();

}  // namespace dorwin
