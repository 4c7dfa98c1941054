// Removing the package. Each file loses this application as an owner, and is deleted when no other
// owner is left. The settings and folders go only with the last application.
//
// What is recorded is deleted first, then the record, then the folders that are empty. So a removal
// that was killed can be repeated.

#include <algorithm>
#include <array>
#include <numeric>

#include "exceptions.h"
#include "file_copy.h"
#include "file_record.h"
#include "install_classes.h"
#include "install_engine.h"
#include "install_record.h"
#include "machine.h"
#include "network_server.h"
#include "paths.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "setup_registry.h"
#include "shortcuts.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;
using enum InstallCode;

constexpr int kNoText = 0;

// Files go in the opposite order of their installation, but the 32-bit runtime before its drivers: while it is
// in use, those have to stay loaded.
std::vector<size_t> RemovalOrder(size_t count) {
  std::vector<size_t> order(count);
  std::iota(order.rbegin(), order.rend(), 0);
  std::swap(*std::ranges::find(order, slot::kRuntime32),
            *std::ranges::find(order, slot::kDosRuntime));
  return order;
}

// A copy of the setup that this very process runs is moved out of the way of its folder, unless
// somebody else's file is there.
bool RemoveOwnProgram(const std::string& path) {
  const std::string aside = AppendPath(FolderOrWindows(kTempFolder), kProgramFile);
  return IsSameFile(path, ModuleFile()) && (!FileExists(aside) || RestartTargetOf(aside)) &&
         Succeeds([&] { ScheduleDeleteAtRestart(aside); }) &&
         !Failed(MoveFile(path, aside, IfExists::Replace));
}

// Gives the settings file of an older runtime its name back.
void RestoreKeyProfile() {
  const std::string retired = AppendPath(WindowsFolder(), kRetiredKeyProfile);
  if (IsRecordedForeign(retired))
    MoveFile(retired, AppendPath(WindowsFolder(), kKeyProfile), IfExists::Fail);
}

}  // namespace

int InstallEngine::RunUninstall() {
  const int failure = RunAbortable([this] {
    if (IsRegistryWritable() && !IsInstalled(options_.appId)) {
      if (!wasInstalled_) stepFailure_ = kNotInstalled;  // else another run was faster
      return Say(kNotInstalled);
    }
    const bool mayRemove = IsOnSystemDrive(options_.installFolder);
    // A first run that was killed may have left its records only, and neither folder nor entry. Else the
    // user has moved or deleted the folder, and all that is elsewhere still goes.
    const bool isFolderLost = !FolderExists(options_.installFolder) &&
                              MachineRegistry().HasKey(UninstallKey(options_.appId));
    if (isFolderLost || !mayRemove) Say(kUninstallCorrupt);
    if (isFolderLost) {
      stepFailure_ = kUninstallCorrupt;
      Say(FormatArgs(GetText(kFolderNotFound), std::array<std::string, 1>{options_.installFolder}));
    }
    BeginStep(kUninstallingFiles);
    if (!mayRemove) throw CBsrException(kUninstallCorrupt);
    TempFolder::RemoveAbandoned();
    SelectRecordedFiles();
    SetTargetFolders();
    CompleteFileRecords(options_.installFolder, files);
    const bool allGone = UninstallFiles();
    abortable_ = false;  // the rest deletes what a second run would need to finish it
    Say(failure_ == None ? kDone : kFailed);
    const bool incomplete = restartRequired_ || !allGone || isFolderLost;
    if (incomplete) Say(kNotAllRemoved);
    if (driverShared_) Say(kDriverShared);
    if (toolsShared_) Say(kToolsShared);

    const bool isLast =
        allGone && !driverShared_ && !toolsShared_ && !OthersAreInstalled(options_.appId);
    GuardedStep(kUninstallingIcons, kNoText, status::kCannotCreateGroup,
                [&] { RemoveShortcuts(options_.installFolder, !isLast); });
    // While a file of this application remains, so does its means of trying again.
    if (!allGone) return;
    for (const std::string& path : ControlPanelHelpFiles())
      if (!IsRecordedForeign(path)) RemoveFile(path);
    if (!isLast) {
      GuardedStep(kNoText, kNoText, status::kRegistryError,
                  [&] { RemoveKeys(options_.appId, Leaving::Application); });
      return;
    }
    if (!GuardedStep(kNoText, kNoText, status::kRegistryError, [&] { RemoveSupportFiles(); }))
      return;
    const std::vector<std::string> foldersAbove = RecordedFolders();
    GuardedStep(kUninstallingRegistry, kNoText, status::kRegistryError,
                [&] { RemoveKeys(options_.appId, Leaving::Settings); });
    bool foldersGone = false;
    GuardedStep(kUninstallingFolders, kNoText, status::kRegistryError,
                [&] { foldersGone = RemoveFolders(foldersAbove); });
    if (!foldersGone && !incomplete) Say(kNotAllRemoved);
  });
  return failure == 0 && restartRequired_ ? status::kRestartRequired : failure;
}

// What remains of a first installation that ended before any file of the package was in place.
void InstallEngine::ForgetInstallation() {
  log_.Restart();
  Succeeds([this] {
    const bool isLast = !OthersAreInstalled(options_.appId);
    if (isLast) RemoveSupportFiles();
    const std::vector<std::string> foldersAbove = RecordedFolders();
    RemoveKeys(options_.appId, isLast ? Leaving::Setup : Leaving::Application);
    if (isLast) RemoveFolders(foldersAbove);
  });
}

// Only the files that have a list of owners, whatever the system is now.
void InstallEngine::SelectRecordedFiles() {
  for (FileTableEntry& entry : files) entry.selected = HasOwnerList(entry.name);
}

// False when this application still owns a file.
bool InstallEngine::UninstallFiles() {
  bool allGone = true;
  for (const size_t index : RemovalOrder(files.size())) {
    const FileTableEntry& entry = files[index];
    if (!entry.selected) continue;
    const bool done = Record(WorkOnFile(index, &InstallEngine::UninstallOneFile));
    allGone &= done;
    if (done && !HasOwnerList(entry.name)) {
      GiveBack(entry.TargetPath());
      ForgetPath(entry.TargetPath());
      foundFiles_.Remove(entry.name);
    }
    Pump();
  }
  return Record(Attempt(CInstallFile::CommitOwners)) && allGone;
}

InstallCode InstallEngine::UninstallOneFile(size_t index, CInstallFile& file) {
  bool kept = file.IsSharedByOthers();
  if (index == slot::kServer && !kept) RemoveService(file.TargetPath());
  const Step removeOwner = [&] {
    try {
      file.RemoveShared();
    } catch (const CInstallException& error) {
      if (error.code != Shared) throw;
      kept = true;
    }
  };
  const bool isForeign = HolderOf(file.TargetPath()) == Holder::Other;
  const bool present = !isForeign && file.CheckTarget();
  if (present) GainAccess(file);
  // A file that can't unregister itself goes all the same, or it never would. The kernel driver's
  // service needs no file to be removed.
  const bool registered =
      present || (!isForeign && index == slot::kKernelDriver && HasKernelDriverService());
  file.mustStayLoaded = DriverMustStay(file);
  const Step unregister = [&] {
    try {
      file.Uninstall();
    } catch (const CInstallException&) {
      if (index != slot::kKernelDriver) throw;
      file.mustStayLoaded = true;
      file.Uninstall();
    }
  };
  if (!kept && registered) Record(Attempt(unregister));
  InstallCode failure = Attempt(removeOwner);
  // The other owners of a missing file need the registry too, for their own removal.
  if (kept) {
    driverShared_ |= index < slot::kFirstTool;
    toolsShared_ |= index >= slot::kFirstTool && index < slot::kFirstModule;
  }
  if (isForeign && !kept && ReplacementAtRestart(file.TargetPath()))
    UndoReplaceAtRestart(file.TargetPath());
  if (kept || failure != None) return failure;

  file.DeleteLeftovers();
  if (isForeign) return None;
  if (present)
    failure = Attempt([&] {
      if (file.restartNeeded) return file.DeleteAtRestart();
      if (file.DeleteTarget() != None) throw CInstallException(CannotDelete, file.TargetPath());
    });
  restartRequired_ |= file.restartNeeded && failure == None;
  if (failure != None || file.restartNeeded) return failure;
  GiveBack(file.TargetPath());
  if (!file.CheckTarget() || !WasForeignInstalled(file.TargetPath())) return None;
  try {
    file.Install();
  } catch (const CInstallException&) {  // then it wasn't in service before
  }
  return None;
}

// Deletes all that the setup has put anywhere and is still there; a file in use goes at the next
// start. Then the files that had their names before get them back. The installed program comes last:
// it is what a removal is started with.
void InstallEngine::RemoveSupportFiles() {
  RestoreKeyProfile();
  const std::string log = SetupLog::PathIn(options_.installFolder);
  std::vector<std::string> paths = RecordedPaths();
  std::stable_partition(paths.begin(), paths.end(), [](const std::string& path) {
    return !platform::EqualIgnoringCase(PathPart(path, kFileName), kProgramFile);
  });
  paths.insert(paths.begin(), log);
  for (const std::string& path : paths) {
    RemoveFile(path + kUnfinishedCopy);
    const bool isOwn = path == log ? SetupLog::IsOwn(log) : HolderOf(path) == Holder::Setup;
    if (isOwn) {
      SetReadOnly(path, false);
      if (Failed(RemoveFile(path)) && !RemoveOwnProgram(path))
        Succeeds([&] { ScheduleDeleteAtRestart(path); });
    }
    GiveBack(path);
    // The other records go with the key. A removal that is repeated after a kill needs them until then.
    if (!IsRecordedForeign(path)) ForgetPath(path);
  }
  if (Failed(CommitRegistry())) throw CBsrException(status::kRegistryError);
}

// Deletes the folders that are empty. One that holds a file which waits for the next start follows
// it then. False when any remains of the installation's own; those above may be in use by others.
bool InstallEngine::RemoveFolders(const std::vector<std::string>& foldersAbove) {
  const auto remove = [](const std::string& folder) {
    if (!FolderExists(folder) || !Failed(RemoveEmptyFolder(folder))) return true;
    if (HasRestartOperationIn(folder)) ScheduleDeleteAtRestart(folder);
    return false;
  };
  std::vector<std::string> folders;
  for (const char* name : {kServerFolder, kHelpFolder, kBinFolder, kSetupFolder, ""})
    folders.push_back(JoinParts(options_.installFolder, name));
  if (IsOnSystemDrive(options_.companyFolder))
    for (const char* name : {kCompanySystemFolder, ""})
      folders.push_back(JoinParts(options_.companyFolder, name));
  bool allGone = true;
  for (const std::string& folder : folders)
    if (FullPath(folder) != "C:\\") allGone &= remove(folder);
  for (const std::string& folder : foldersAbove) remove(folder);
  return allGone;
}

}  // namespace dorwin
