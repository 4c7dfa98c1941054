#include "install_record.h"

#include <algorithm>

#include "install_file.h"
#include "machine.h"
#include "paths.h"
#include "setup_registry.h"

namespace dorwin {
namespace {

using platform::EqualIgnoringCase;

// Its values are named by the folders that the setup has made above its own.
constexpr char kMadeFoldersKey[] =
    "HKEY_LOCAL_MACHINE\\Software\\DUVO-SYSTEMS\\DUVO-KEY\\Setup\\Folders";

bool HasFileOwnedBy(auto isOwner) {
  return std::ranges::any_of(MachineRegistry().Values(kSharedFilesKey), [&](const auto& list) {
    return isOwner(list.AsText().value_or("unreadable"));
  });
}

}  // namespace

std::vector<std::string> MissingFolders(const std::string& folder) {
  constexpr size_t kDriveRoot = std::string_view("C:\\").size();
  std::vector<std::string> missing;
  if (!IsOnSystemDrive(folder)) return missing;
  for (std::string path = FullPath(folder); path.size() > kDriveRoot && !FolderExists(path);
       path = PathPart(path, kParentFolder))
    missing.push_back(path);
  return missing;
}

void RecordFoldersAbove(const std::string& folder) {
  const std::string programs = ProgramFilesFolder();
  for (const std::string& missing : MissingFolders(PathPart(FullPath(folder), kParentFolder)))
    if (!EqualIgnoringCase(missing, programs))
      MachineRegistry().SetText(kMadeFoldersKey, missing, "");
}

std::vector<std::string> RecordedFolders() {
  std::vector<std::string> folders;
  for (const platform::RegistryValue& value : MachineRegistry().Values(kMadeFoldersKey))
    folders.push_back(value.name);
  std::ranges::sort(folders, std::greater(), &std::string::size);
  return folders;
}

bool HasOwnerList(const std::string& name) {
  return MachineRegistry().Find(kSharedFilesKey, name) != nullptr;
}

bool OwnsAnyFile(const std::string& appId) {
  return HasFileOwnedBy(
      [&](const std::string& owners) { return owners.find(appId) != owners.npos; });
}

bool IsInstalled(const std::string& appId) {
  return MachineRegistry().HasKey(ApplicationKey(appId)) ||
         MachineRegistry().HasKey(UninstallKey(appId)) || OwnsAnyFile(appId);
}

bool OthersAreInstalled(const std::string& appId) {
  const auto isOther = [&](const std::string& id) {
    return !EqualIgnoringCase(id, appId) && MachineRegistry().HasKey(UninstallKey(id));
  };
  return std::ranges::any_of(MachineRegistry().Subkeys(ApplicationKey("")), isOther) ||
         HasFileOwnedBy([&](const std::string& owners) {
           return !owners.empty() && !EqualIgnoringCase(owners, appId);
         });
}

}  // namespace dorwin
