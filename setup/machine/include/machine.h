// The machine that this process sets up: the root folder of machine_root.h, with its registry.
#pragma once

#include <cstdint>
#include <string>

#include "registry.h"
#include "system_error_code.h"
#include "system_version.h"

namespace dorwin {

inline constexpr char kTempFolder[] = "C:\\WINDOWS\\TEMP";
inline constexpr char kShellFoldersKey[] =
    "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders";
// The folders of the start menu and the like on 95 and 98.
inline constexpr char kDefaultUserFoldersKey[] =
    "HKEY_USERS\\.DEFAULT\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders";

// Reads the registry, and adds the folders and values of a bare system where the root lacks them.
// The values are stored with the first commit. What can't be added makes later steps fail.
void StartMachine();

// The process's one view of the registry. Changes last only once they are committed.
platform::Registry& MachineRegistry();

// Stores the changes; after a failure they wait for the next commit. It replaces the whole file, so
// a step of the setup commits once, not for each value.
SystemError CommitRegistry();

// The file and line that keep the registry from being read, for messages; empty when it can be
// read.
std::string RegistryFault();

// Whether a commit can be expected to succeed.
bool IsRegistryWritable();

platform::SystemVersion MachineVersion();

// Whether the root may be written.
bool IsAdministrator();

// The language of $LC_ALL or $LANG, such as "de": English for "C" and when neither is set.
std::string UserLocale();

// The host's name, in capitals and at most 15 characters long.
std::string MachineName();

}  // namespace dorwin
