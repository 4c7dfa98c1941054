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
// The tools that are ticked by default, but that the user left out at the application's last
// installation.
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
// Called after the install folder was moved. Corrects the paths of its files in the settings, such
// as that of a server's key file, and the uninstall entries of all applications.
void MoveStoredPaths(const std::string& from, const std::string& to);

// How much RemoveKeys deletes. Application: the record and uninstall entry of the application.
// Setup: also everything else that the setup has recorded. Settings: also the settings of the
// product.
enum class Leaving { Application, Setup, Settings };
void RemoveKeys(const std::string& appId, Leaving leaving);

// Throws status::kNotAdministrator on NT when the user isn't one.
void CheckAdministrator();

}  // namespace dorwin
