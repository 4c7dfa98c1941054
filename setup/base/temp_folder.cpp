#include "temp_folder.h"

#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>

#include "exceptions.h"
#include "machine.h"
#include "paths.h"
#include "system_helpers.h"

namespace dorwin {
namespace {

constexpr char kPrefix[] = "drv", kSuffix[] = ".tmp";

// Holds the folder's lock. `wait` is for the machine's temporary folder, which is locked only for
// the moment in which its subfolders are created or deleted.
platform::FileDescriptor Lock(const std::string& folder, bool wait) {
  const std::string host = HostPath(folder);
  platform::FileDescriptor lock(
      open(host.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (lock && flock(lock.Get(), LOCK_EX | (wait ? 0 : LOCK_NB)) != 0) lock = {};
  return lock;
}

bool HasOurName(std::string_view name) {
  const std::string pattern = MakeTempName(kPrefix, 0, kSuffix);
  constexpr std::string_view kHexDigits = "0123456789abcdef";
  return name.size() == pattern.size() &&
         std::ranges::equal(name, pattern, [&](char found, char expected) {
           return expected == '0' ? kHexDigits.find(found) != kHexDigits.npos : found == expected;
         });
}

std::string RemoveWithFiles(const std::string& folder) {
  std::vector<FolderEntry> copies;
  ListFolder(folder, "*.*", copies);
  for (const FolderEntry& copy : copies)
    if (const std::string path = AppendPath(folder, copy.name); Failed(RemoveFile(path)))
      return path;
  RemoveEmptyFolder(folder);
  return {};
}

void RemoveAbandonedIn(const std::string& parent) {
  std::vector<FolderEntry> entries;
  ListFolder(parent, "*.*", entries);
  for (const auto& [name, kind] : entries)
    if (kind == FileKind::Folder && HasOurName(name) && Lock(AppendPath(parent, name), false))
      RemoveWithFiles(AppendPath(parent, name));
}

}  // namespace

void TempFolder::Create() {
  const std::string parent = FolderOrWindows(kTempFolder);
  const platform::FileDescriptor turn = Lock(parent, true);
  RemoveAbandonedIn(parent);
  const SystemError error = CreateUnderTempName(parent, kPrefix, path_, MakeFolder);
  if (Failed(error)) RaiseFileError(parent, message::kCannotCreateFolder, error);
  lock_ = Lock(path_, false);
}

std::string TempFolder::Remove() {
  const std::string stuck = path_.empty() ? "" : RemoveWithFiles(path_);
  path_.clear();
  lock_ = {};
  return stuck;
}

void TempFolder::RemoveAbandoned() {
  const std::string parent = FolderOrWindows(kTempFolder);
  const platform::FileDescriptor turn = Lock(parent, true);
  RemoveAbandonedIn(parent);
}

}  // namespace dorwin
