/*
 * Prepares the machine's root folder and registry, and answers questions about the machine from
 * them, the environment and the host. The functions share one registry object, created on first
 * use. StartMachine reloads it and adds missing values in memory, where they wait for
 * CommitRegistry, while missing folders are made at once.
 */
#include "machine.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "file_system.h"
#include "machine_root.h"

namespace dorwin {
namespace {

// Makes each level in turn, since a parent must exist first: "C:\WINDOWS\TEMP" gives "C:\WINDOWS",
// then the whole path when no backslash is left. Errors are ignored, as upper levels often exist.
void MakeFolders(const std::string& path) {
  if (!IsOnSystemDrive(path) || FolderExists(path)) return;
  for (size_t end = 2; end != std::string::npos;) {
    end = path.find('\\', end + 1);
    MakeFolder(path.substr(0, end));
  }
}

void AddText(const char* key, const char* name, const char* text) {
  if (!MachineRegistry().Find(key, name)) MachineRegistry().SetText(key, name, text);
}

}  // namespace

void StartMachine() {
  platform::Registry& registry = MachineRegistry();
  registry.Reload();
  platform::CreateMachineRoot();
  if (!IsAdministrator()) return;

  if (MachineVersion().isNT) AddText(platform::kNtVersionKey, "CurrentVersion", "5.0");
  AddText(platform::kWindowsVersionKey, "ProgramFilesDir", "C:\\Program Files");
  AddText(kShellFoldersKey, "Common Programs",
          "C:\\Documents and Settings\\All Users\\Start Menu\\Programs");

  // The values come before the folders, so that a start menu path already in the registry decides
  // which folder is made.
  for (const char* folder : {"SYSTEM", "SYSTEM32\\DRIVERS", "INF", "TEMP"})
    MakeFolders(std::string("C:\\WINDOWS\\") + folder);
  MakeFolders(registry.GetText(kShellFoldersKey, "Common Programs").value_or(""));
  if (MachineVersion().isNT) return;
  AddText(kDefaultUserFoldersKey, "Programs", "C:\\WINDOWS\\Start Menu\\Programs");
  MakeFolders(registry.GetText(kDefaultUserFoldersKey, "Programs").value_or(""));
}

platform::Registry& MachineRegistry() {
  static platform::Registry registry;
  return registry;
}

SystemError CommitRegistry() {
  if (!IsAdministrator()) return SystemError::AccessDenied;
  return SystemErrorOf(MachineRegistry().Flush().value());
}

std::string RegistryFault() {
  const platform::Registry& registry = MachineRegistry();
  if (!registry.ReadError()) return {};
  return platform::MachineRoot() + "/registry.reg (" +
         (registry.BadLine() != 0 ? "line " + std::to_string(registry.BadLine())
                                  : registry.ReadError().message()) +
         ')';
}

bool IsRegistryWritable() { return IsAdministrator() && !MachineRegistry().ReadError(); }

platform::SystemVersion MachineVersion() {
  return platform::SystemVersion::Read(MachineRegistry());
}

bool IsAdministrator() {
  const std::string root = platform::MachineRoot();
  struct stat status;
  // The owner's write bit is tested separately because access() lets the superuser write
  // regardless of it.
  return stat(root.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
         (status.st_mode & S_IWUSR) && access(root.c_str(), W_OK) == 0;
}

std::string UserLocale() {
  std::string locale;
  // LC_ALL comes last so that it overrides LANG; an empty variable changes nothing.
  for (const char* variable : {"LANG", "LC_ALL"})
    if (const char* value = std::getenv(variable); value && *value) locale = value;
  // "de_DE.UTF-8" is cut at index 2 to "de"; without a separator, npos is limited to the full
  // length.
  locale.resize(std::min(locale.find_first_of("_.@"), locale.size()));
  return locale.empty() || locale == "C" || locale == "POSIX" ? "en" : locale;
}

std::string MachineName() {
  char name[256] = {};
  gethostname(name, sizeof name - 1);
  return platform::UpperCase(std::string(name).substr(0, 15));
}

}  // namespace dorwin
