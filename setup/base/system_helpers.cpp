#include "system_helpers.h"

#include <cstdio>
#include <ctime>
#include <iomanip>
#include <sstream>

#include "machine.h"
#include "paths.h"

namespace dorwin {

CBsrOsInfo GetOsInfo() {
  const platform::SystemVersion system = MachineVersion();
  return {system.majorNumber * 256 + system.minorNumber, system.isNT};
}

std::string MakeTempName(std::string_view prefix, uint16_t number, std::string_view suffix) {
  char digits[5];
  std::snprintf(digits, sizeof digits, "%04x", number);
  return std::string("~").append(prefix.substr(0, 3)).append(digits).append(suffix);
}

SystemError CreateUnderTempName(const std::string& folder, std::string_view prefix,
                                std::string& path,
                                const std::function<SystemError(const std::string&)>& create) {
  const time_t now = std::time(nullptr);
  SystemError error = SystemError::AlreadyExists;
  for (int step = 0; step <= UINT16_MAX && error == SystemError::AlreadyExists; ++step) {
    const std::string name =
        AppendPath(folder, MakeTempName(prefix, static_cast<uint16_t>(now + step), ".tmp"));
    error = create(name);
    if (!Failed(error)) path = name;
  }
  return error;
}

std::string FolderOrWindows(const std::string& folder) {
  return FolderExists(folder) ? folder : WindowsFolder();
}

SystemError DeleteKeyTree(const std::string& key) {
  return MachineRegistry().DeleteKey(key) ? CommitRegistry() : SystemError::FileNotFound;
}

bool HasFreeSpace(const std::string& path, uint64_t bytes) {
  return FreeSpace(path).value_or(bytes) >= bytes;
}

int DeleteMatching(const std::string& folder, std::string_view pattern) {
  std::vector<FolderEntry> entries;
  ListFolder(folder, pattern, entries);
  int count = 0;
  for (const FolderEntry& entry : entries)
    count += entry.kind != FileKind::Folder && !Failed(RemoveFile(AppendPath(folder, entry.name)));
  return count;
}

bool IsFolderEmpty(const std::string& folder) {
  std::vector<FolderEntry> entries;
  ListFolder(folder, "*.*", entries);
  return entries.empty();
}

std::string FormatCurrentTime(const char* pattern) {
  const time_t now = std::time(nullptr);
  tm local = {};
  localtime_r(&now, &local);
  std::ostringstream text;  // uses the classic locale, while Tcl may change the C library's
  text << std::put_time(&local, pattern);
  return text.str();
}

}  // namespace dorwin
