// Removing the package. Each file loses this application as an owner, and is deleted when no other
// owner is left. The settings and folders go only with the last owner.

#include "exceptions.h"
#include "install_classes.h"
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
    abortable_ = false;  // the rest deletes what a second run would need to finish it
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
  const bool present = file.CheckTarget();
  if (present) GainAccess(file);
  // A file that can't unregister itself goes all the same, or it never would. The kernel driver's
  // service needs no file to be removed.
  const bool registered = present || (index == slot::kKernelDriver && HasKernelDriverService());
  if (!kept && registered && !DriverMustStay(file)) Record(Attempt([&] { file.Uninstall(); }));
  InstallCode failure = Attempt(removeOwner);
  // The other owners of a missing file need the registry too, for their own removal.
  if (kept) {
    driverShared_ |= index < slot::kFirstTool;
    toolsShared_ |= index >= slot::kFirstTool && index < slot::kFirstModule;
  }
  if (kept || !present || failure != None) return failure;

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
  constexpr const char* kSubfolders[] = {kServerFolder, kHelpFolder, kBinFolder, kSetupFolder};
  for (const char* name : kSubfolders) RemoveWithFiles(AppendPath(folder, name));
  if (IsFolderEmpty(folder)) {
    RemoveEmptyFolder(folder);
    return;
  }
  // Files in use are on the restart list already, and their folders follow them.
  const std::string program = AppendPath(folder, kSetupFolder, kProgramFile);
  if (FileExists(program)) ScheduleDeleteAtRestart(program);
  for (const char* name : kSubfolders)
    if (FolderExists(AppendPath(folder, name))) ScheduleDeleteAtRestart(AppendPath(folder, name));
  ScheduleDeleteAtRestart(folder);
}

}  // namespace dorwin
