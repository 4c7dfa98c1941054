// Removing the package. Each file loses this application as an owner, and is deleted when no other
// owner is left. The settings and folders go only with the last owner.

#include "exceptions.h"
#include "install_engine.h"
#include "machine.h"
#include "network_server.h"
#include "paths.h"
#include "restart_changes.h"
#include "setup_registry.h"
#include "shortcuts.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;
using enum InstallCode;

constexpr int kNoLogText = 0;

void RemoveSetupFiles(const std::string& appId) {
  for (const char* pattern : {"NQCPL_*.HLP", "NQCPL_*.GID"})
    DeleteMatching(SystemFolder(), pattern);
  RemoveApplicationKeys(appId);
}

void RemoveRegistryEntries() {
  RemoveProductKey();
  RemoveFile(AppendPath(WindowsFolder(), kKeyProfile));
}

// Subfolders stay, and with them the folder.
void RemoveWithFiles(const std::string& folder) {
  DeleteMatching(folder, "*.*");
  RemoveEmptyFolder(folder);
}

}  // namespace

int InstallEngine::RunUninstall() {
  return RunAbortable([this] {
    const bool known =
        IsOnSystemDrive(options_.installFolder) && FolderExists(options_.installFolder);
    if (!known) Say(kUninstallCorrupt);
    BeginStep(kUninstallingFiles);
    if (!known) throw CBsrException(status::kAborted);
    MarkInstalledFiles();
    PlanSystemFiles();
    SetTargetPaths();
    const bool allGone = UninstallFiles();
    Say(failure_ == None ? kDone : kFailed);
    if (restartRequired_ || !allGone) Say(kNotAllRemoved);
    if (driverShared_) Say(kDriverShared);
    if (toolsShared_) Say(kToolsShared);

    const bool othersNeedIt = driverShared_ || toolsShared_ || !allGone;
    GuardedStep(kUninstallingIcons, kNoLogText,
                [&] { RemoveShortcuts(options_.installFolder, othersNeedIt); });
    // While a file of this application remains, so does its means of trying again.
    if (allGone) Succeeds([&] { RemoveSetupFiles(options_.appId); });
    if (othersNeedIt) return;
    GuardedStep(kUninstallingRegistry, kNoLogText, RemoveRegistryEntries);
    GuardedStep(kUninstallingFolders, kNoLogText, [&] { RemoveFolders(); });
  });
}

void InstallEngine::MarkInstalledFiles() {
  if (!MachineRegistry().HasKey(kSharedFilesKey)) throw CBsrException(status::kRegistryError);
  for (FileTableEntry& entry : files)
    entry.selected = MachineRegistry().Find(kSharedFilesKey, entry.name) != nullptr;
}

// False when this application still owns a file.
bool InstallEngine::UninstallFiles() {
  bool allGone = true;
  for (size_t index = files.size(); index--;) {
    if (!files[index].selected) continue;
    allGone &= Record(WorkOnFile(index, &InstallEngine::UninstallOneFile));
    Pump();
  }
  return Record(Attempt(CInstallFile::CommitOwners)) && allGone;
}

InstallCode InstallEngine::UninstallOneFile(size_t index, CInstallFile& file) {
  bool kept = file.IsSharedByOthers();
  if (index == slot::kServer && !kept) Succeeds([&] { RemoveService(file.TargetPath()); });
  const Step removeOwner = [&] {
    try {
      file.RemoveShared();
    } catch (const CInstallException& error) {
      if (error.code != Shared) throw;
      kept = true;
    }
  };
  if (!file.CheckTarget()) return Attempt(removeOwner);

  GainAccess(file);
  // A file that can't unregister itself goes all the same, or it never would.
  if (!kept && !DriverMustStay(file)) Record(Attempt([&] { file.Uninstall(); }));
  InstallCode failure = Attempt(removeOwner);
  if (kept) {
    driverShared_ |= index < slot::kFirstTool;
    toolsShared_ |= index >= slot::kFirstTool && index < slot::kFirstModule;
  }
  if (kept || failure != None) return failure;

  failure = Attempt([&] {
    if (file.restartNeeded) return file.DeleteAtRestart();
    if (file.DeleteTarget() != None) throw CInstallException(CannotDelete, file.TargetPath());
  });
  restartRequired_ |= file.restartNeeded && failure == None;
  return failure;
}

void InstallEngine::RemoveFolders() {
  if (IsOnSystemDrive(options_.companyFolder)) {
    RemoveWithFiles(AppendPath(options_.companyFolder, kCompanySystemFolder));
    RemoveEmptyFolder(options_.companyFolder);  // the setup puts no file there
  }
  const std::string& folder = options_.installFolder;
  for (const char* name : {kServerFolder, kHelpFolder, kBinFolder, kSetupFolder})
    RemoveWithFiles(AppendPath(folder, name));
  if (IsFolderEmpty(folder)) {
    RemoveEmptyFolder(folder);
    return;
  }
  const std::string setupFolder = AppendPath(folder, kSetupFolder);
  for (const std::string& path : {AppendPath(setupFolder, kProgramFile), setupFolder, folder})
    if (FileExists(path) || FolderExists(path)) ScheduleDeleteAtRestart(path);
}

}  // namespace dorwin
