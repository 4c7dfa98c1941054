#include "install_folders.h"

#include <algorithm>
#include <functional>
#include <ranges>

#include "exceptions.h"
#include "machine.h"
#include "paths.h"
#include "product.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "setup_registry.h"

namespace dorwin {
namespace {

// The names of this key's values are the folders that the setup has made above its own.
constexpr char kMadeFoldersKey[] =
    "HKEY_LOCAL_MACHINE\\Software\\DUVO-SYSTEMS\\DUVO-KEY\\Setup\\Folders";

// The folders of an installation, each before its subfolders.
std::vector<std::string> OwnFolders(const SetupOptions& options) {
  const std::string &install = options.installFolder, &company = options.companyFolder;
  std::vector<std::string> folders = {company, AppendPath(company, kCompanySystemFolder), install};
  for (const char* name : {kSetupFolder, kBinFolder, kHelpFolder, kServerFolder})
    folders.push_back(AppendPath(install, name));
  return folders;
}

// The folder and those above it, as far as they are missing, the deepest first. Empty for a folder
// that isn't on C:.
std::vector<std::string> MissingFolders(const std::string& folder) {
  std::vector<std::string> missing;
  if (!IsOnSystemDrive(folder)) return missing;
  for (std::string path = FullPath(folder); path != kSystemDrive && !FolderExists(path);
       path = PathPart(path, kParentFolder))
    missing.push_back(path);
  return missing;
}

// Deletes the folders, the last one first, so far as they are empty.
void UndoFolders(const std::vector<std::string>& made) {
  for (const std::string& folder : std::views::reverse(made)) RemoveEmptyFolder(folder);
}

}  // namespace

std::vector<std::string> MakeFolders(const SetupOptions& options) {
  std::vector<std::string> made;
  for (const std::string& folder : OwnFolders(options)) {
    const std::vector<std::string> missing = MissingFolders(folder);
    made.insert(made.end(), missing.rbegin(), missing.rend());
    if (IsOnSystemDrive(folder) && Succeeds([&] { CreateFolderChain(folder); }) &&
        FolderExists(folder)) {
      CancelRestartOperations(folder);  // a removal has left its deletion for the restart
      continue;
    }
    UndoFolders(made);
    throw CBsrException(status::kCannotCreateFolder, folder);
  }
  return made;
}

void TryFolders(const SetupOptions& options) { UndoFolders(MakeFolders(options)); }

void RecordFoldersAbove(const SetupOptions& options) {
  const std::string programs = ProgramFilesFolder();
  for (const std::string& folder : {options.installFolder, options.companyFolder})
    for (const std::string& missing : MissingFolders(PathPart(FullPath(folder), kParentFolder)))
      if (!platform::EqualIgnoringCase(missing, programs))
        MachineRegistry().SetText(kMadeFoldersKey, missing, "");
}

std::vector<std::string> RecordedFolders() {
  std::vector<std::string> folders;
  for (const platform::RegistryValue& value : MachineRegistry().Values(kMadeFoldersKey))
    folders.push_back(value.name);
  std::ranges::sort(folders, std::greater(), &std::string::size);
  return folders;
}

bool RemoveFolders(const SetupOptions& options, const std::vector<std::string>& foldersAbove) {
  bool allGone = true;
  for (const std::string& folder : std::views::reverse(OwnFolders(options)))
    if (IsOnSystemDrive(folder) && FullPath(folder) != kSystemDrive)
      allGone &= RemoveFolderNowOrAtRestart(folder);
  for (const std::string& folder : foldersAbove) RemoveFolderNowOrAtRestart(folder);
  // On 95 and 98, older setups have made the start menu's group here.
  RemoveFolderNowOrAtRestart(AppendPath(WindowsFolder(), kProductName));
  return allGone;
}

}  // namespace dorwin
