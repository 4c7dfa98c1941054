// Removing the package. Each file loses this application as an owner, and is deleted when no other
// owner is left. The settings and folders go only with the last application.
//
// What is recorded is deleted first, then the record, then the folders that are empty. So a removal
// that was killed can be repeated.

#include "exceptions.h"
#include "file_copy.h"
#include "install_classes.h"
#include "install_engine.h"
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

bool HasOwnerList(const FileTableEntry& entry) {
  return MachineRegistry().Find(kSharedFilesKey, entry.name) != nullptr;
}

// A copy of the setup that this very process runs is moved out of the way of its folder, unless
// somebody else's file is there.
bool RemoveOwnProgram(const std::string& path) {
  const std::string aside = AppendPath(FolderOrWindows(kTempFolder), kProgramFile);
  return IsSameFile(path, ModuleFile()) && (!FileExists(aside) || RestartTargetOf(aside)) &&
         Succeeds([&] { ScheduleDeleteAtRestart(aside); }) &&
         !Failed(MoveFile(path, aside, IfExists::Replace));
}

}  // namespace

int InstallEngine::RunUninstall() {
  return RunAbortable([this] {
    if (IsRegistryWritable() && !IsInstalled(options_.appId)) {
      if (!wasInstalled_) stepFailure_ = kNotInstalled;  // else another run was faster
      return Say(kNotInstalled);
    }
    const bool known =
        IsOnSystemDrive(options_.installFolder) && FolderExists(options_.installFolder);
    if (!known) Say(kUninstallCorrupt);
    BeginStep(kUninstallingFiles);
    if (!known) throw CBsrException(kUninstallCorrupt);
    TempFolder::RemoveAbandoned();
    SelectRecordedFiles();
    SetTargetFolders();
    const bool allGone = UninstallFiles();
    abortable_ = false;  // the rest deletes what a second run would need to finish it
    Say(failure_ == None ? kDone : kFailed);
    const bool incomplete = restartRequired_ || !allGone;
    if (incomplete) Say(kNotAllRemoved);
    if (driverShared_) Say(kDriverShared);
    if (toolsShared_) Say(kToolsShared);

    const bool isLast =
        allGone && !driverShared_ && !toolsShared_ && !OthersAreInstalled(options_.appId);
    GuardedStep(kUninstallingIcons, kNoText, status::kCannotCreateGroup,
                [&] { RemoveShortcuts(options_.installFolder, !isLast); });
    // While a file of this application remains, so does its means of trying again.
    if (!allGone) return;
    for (const char* pattern : {"NQCPL_*.HLP", "NQCPL_*.GID"})
      DeleteMatching(SystemFolder(), pattern);
    if (!isLast) {
      GuardedStep(kNoText, kNoText, status::kRegistryError,
                  [&] { RemoveApplicationKeys(options_.appId, false); });
      return;
    }
    if (!GuardedStep(kNoText, kNoText, status::kRegistryError, [&] { RemoveSupportFiles(); }))
      return;
    const std::vector<std::string> foldersAbove = RecordedFolders();
    GuardedStep(kUninstallingRegistry, kNoText, status::kRegistryError,
                [&] { RemoveApplicationKeys(options_.appId, true); });
    bool foldersGone = false;
    GuardedStep(kUninstallingFolders, kNoText, status::kRegistryError,
                [&] { foldersGone = RemoveFolders(foldersAbove); });
    if (!foldersGone && !incomplete) Say(kNotAllRemoved);
  });
}

// Only the files that have a list of owners, whatever the system is now.
void InstallEngine::SelectRecordedFiles() {
  for (FileTableEntry& entry : files) entry.selected = HasOwnerList(entry);
}

// False when this application still owns a file.
bool InstallEngine::UninstallFiles() {
  bool allGone = true;
  for (size_t index = files.size(); index--;) {
    const FileTableEntry& entry = files[index];
    const bool done =
        !entry.selected || Record(WorkOnFile(index, &InstallEngine::UninstallOneFile));
    allGone &= done;
    // The user's file, also one that a run which was killed has set aside.
    if (done && foundFiles_.Contains(entry.name) && !HasOwnerList(entry))
      GiveBack(entry.TargetPath());
    if (entry.selected) Pump();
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
  // The setup found this file in place, and never replaced it.
  const bool isForeign = foundFiles_.Contains(files[index].name);
  const bool present = !isForeign && file.CheckTarget();
  if (present) GainAccess(file);
  // A file that can't unregister itself goes all the same, or it never would. The kernel driver's
  // service needs no file to be removed.
  const bool registered = present || (index == slot::kKernelDriver && HasKernelDriverService());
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
  if (kept || isForeign || failure != None) return failure;

  file.DeleteLeftovers();
  if (present)
    failure = Attempt([&] {
      if (file.restartNeeded) return file.DeleteAtRestart();
      if (file.DeleteTarget() != None) throw CInstallException(CannotDelete, file.TargetPath());
    });
  restartRequired_ |= file.restartNeeded && failure == None;
  if (failure == None && IsSetAside(file.TargetPath())) {
    // Stored before the file gets its name back, lest a removal that repeats this one delete it.
    foundFiles_.Add(files[index].name);
    failure = Attempt(CInstallFile::CommitOwners);
  }
  return failure;
}

// A file in use goes at the next start.
void InstallEngine::RemoveSupportFiles() {
  RemoveFile(AppendPath(WindowsFolder(), kKeyProfile));
  AdoptOlderSupportFiles(options_.installFolder);
  std::vector<std::string> paths = SupportFiles(options_.installFolder);
  const std::string log = SetupLog::PathIn(options_.installFolder);
  if (SetupLog::IsOwn(log)) paths.insert(paths.begin(), log);
  for (const std::string& path : paths) {
    RemoveFile(path + kUnfinishedCopy);
    if (!FileExists(path) || (path != log && !IsOwnSupportFile(path))) continue;
    SetReadOnly(path, false);
    if (Failed(RemoveFile(path)) && !RemoveOwnProgram(path))
      Succeeds([&] { ScheduleDeleteAtRestart(path); });
  }
  // From here on a file of these names is the user's, even one with the same content.
  ForgetSupportFiles();
  if (Failed(CommitRegistry())) throw CBsrException(status::kRegistryError);
  for (const std::string& path : FilesSetAside(options_.installFolder)) GiveBack(path);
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
