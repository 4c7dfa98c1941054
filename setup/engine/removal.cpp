// A removal deletes the recorded files first, then the records, then the folders that are empty. A
// removal that was killed can therefore be repeated.

#include "removal.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "exceptions.h"
#include "file_copy.h"
#include "file_record.h"
#include "install_classes.h"
#include "install_folders.h"
#include "install_plan.h"
#include "install_record.h"
#include "machine.h"
#include "network_server.h"
#include "older_setups.h"
#include "paths.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "setup_registry.h"
#include "shortcuts.h"
#include "support_files.h"
#include "system_helpers.h"
#include "temp_folder.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;
using enum InstallCode;

constexpr int kNoText = 0;

// Files are removed in the opposite order of their installation, except that the 32-bit runtime
// comes before its drivers: while the runtime is in use, the drivers have to stay loaded.
std::vector<size_t> RemovalOrder(size_t count) {
  std::vector<size_t> order(count);
  std::iota(order.rbegin(), order.rend(), 0);
  std::swap(*std::ranges::find(order, slot::kRuntime32),
            *std::ranges::find(order, slot::kDosRuntime));
  return order;
}

}  // namespace

int Removal::Run(bool wasInstalled) {
  const auto work = [&] {
    if (!IsRegistryWritable() || IsInstalled(options_.appId)) {
      RemovePackage();
      return TellRemains(report_.restartRequired);
    }
    if (!wasInstalled) report_.FailStep(kNotInstalled);
    report_.Say(kNotInstalled);
  };
  return report_.Run(work, CommitRegistry);
}

void Removal::RemovePackage() {
  const bool mayRemove = IsOnSystemDrive(options_.installFolder);
  // If the folder is missing but the application has an uninstall entry, the user has moved or
  // deleted the folder. The files elsewhere are removed all the same. Without an entry, a first
  // installation was killed before it made the folder.
  const bool isFolderLost = !FolderExists(options_.installFolder) &&
                            MachineRegistry().HasKey(UninstallKey(options_.appId));
  if (isFolderLost || !mayRemove) report_.Say(kUninstallCorrupt);
  if (isFolderLost) {
    report_.FailStep(kUninstallCorrupt);
    report_.Say(
        FormatArgs(GetText(kFolderNotFound), std::array<std::string, 1>{options_.installFolder}));
  }
  report_.BeginStep(kUninstallingFiles);
  if (!mayRemove) throw CBsrException(kUninstallCorrupt);
  TempFolder::RemoveAbandoned();
  // A removal that was killed may have left its unfinished copy.
  RemoveFile(AppendPath(FolderOrWindows(kTempFolder), kProgramFile) + kUnfinishedCopy);
  SetTargetFolders(options_, files_);
  CompleteFileRecords(options_.installFolder, files_);
  const bool allGone = RemoveFiles();
  report_.abortable = false;  // the rest deletes what a second run would need to finish it
  report_.EndStep(report_.AllFilesDone());
  TellRemains(report_.restartRequired || !allGone || isFolderLost);
  if (driverShared_) report_.Say(kDriverShared);
  if (toolsShared_) report_.Say(kToolsShared);

  const bool isLast =
      allGone && !driverShared_ && !toolsShared_ && !OthersAreInstalled(options_.appId);
  report_.GuardedStep(kUninstallingIcons, kNoText, status::kCannotCreateGroup, [&] {
    report_.restartRequired |= !RemoveShortcuts(options_.installFolder, !isLast);
  });
  // While a file of this application remains, its uninstall entry and the setup program stay too,
  // so that the user can repeat the removal.
  if (!allGone) return;
  for (const std::string& path : ControlPanelHelpFiles())
    if (!IsRecordedForeign(path))
      report_.restartRequired |= DeleteNowOrAtRestart(path) == Deletion::AtRestart;
  const auto guarded = [this](int text, const RunReport::Step& step) {
    return report_.GuardedStep(text, kNoText, status::kRegistryError, step);
  };
  if (!isLast) {
    guarded(kNoText, [&] { RemoveKeys(options_.appId, Leaving::Application); });
    return;
  }
  if (!guarded(kNoText,
               [&] { report_.restartRequired |= !RemoveSupportFiles(options_.installFolder); }))
    return;
  const std::vector<std::string> foldersAbove = RecordedFolders();
  guarded(kUninstallingRegistry, [&] { RemoveKeys(options_.appId, Leaving::Settings); });
  bool foldersGone = false;
  guarded(kUninstallingFolders, [&] { foldersGone = RemoveFolders(options_, foldersAbove); });
  TellRemains(!foldersGone);
}

// Says once that something is left.
void Removal::TellRemains(bool remains) {
  if (remains && !std::exchange(toldRemains_, true)) report_.Say(kNotAllRemoved);
}

// Removes the files that have a list of owners, whatever the system is now. False when this application
// still owns one.
bool Removal::RemoveFiles() {
  bool allGone = true;
  for (const size_t index : RemovalOrder(files_.size())) {
    const FileTableEntry& entry = files_[index];
    if (!HasOwnerList(entry.name)) continue;
    const bool done =
        work_.Run(entry, "", [&](CInstallFile& file) { return RemoveOneFile(index, file); });
    allGone &= done;
    if (done && !HasOwnerList(entry.name)) {
      report_.restartRequired |= HasWaitingFile(entry.TargetPath());
      GiveBack(entry.TargetPath());
      ForgetPath(entry.TargetPath());
      kFoundFiles.Remove(entry.name);
    }
    report_.Pump();
  }
  return report_.Do(CInstallFile::CommitOwners) && allGone;
}

InstallCode Removal::RemoveOneFile(size_t index, CInstallFile& file) {
  bool kept = file.IsSharedByOthers();
  if (index == slot::kServer && !kept) RemoveService(file.TargetPath());
  const auto removeOwner = [&] {
    try {
      file.RemoveShared();
    } catch (const CInstallException& error) {
      if (error.code != Shared) throw;
      kept = true;
    }
  };
  const std::string& path = file.TargetPath();
  const bool isForeign = HolderOf(path) == Holder::Other;
  // The setup may have made the service for a driver that was there without one.
  const bool isOwnService = !isForeign || (IsRecordedForeign(path) && !WasForeignInstalled(path));
  const bool present = !isForeign && file.CheckTarget();
  if (present) work_.GainAccess(file);
  // A file that fails to unregister itself is deleted all the same; otherwise it could never be
  // removed. The kernel driver's service can be removed without its file.
  const bool registered =
      present || (isOwnService && index == slot::kKernelDriver && HasKernelDriverService());
  file.mustStayLoaded = work_.DriverMustStay(file);
  const auto unregister = [&] {
    try {
      file.Uninstall();
    } catch (const CInstallException&) {
      if (index != slot::kKernelDriver) throw;
      file.mustStayLoaded = true;
      file.Uninstall();
    }
  };
  if (!kept && registered) report_.Do(unregister);
  InstallCode failure = report_.Attempt(removeOwner);
  // A file with other owners counts as shared even if it is missing: those applications need the
  // registry for their own removal.
  if (kept) {
    driverShared_ |= index < slot::kFirstTool;
    toolsShared_ |= index >= slot::kFirstTool && index < slot::kFirstModule;
  }
  if (kept || failure != None) return failure;

  file.DeleteLeftovers();
  if (isForeign) return None;
  if (present)
    failure = report_.Attempt([&] {
      if (file.restartNeeded) return file.DeleteAtRestart();
      if (file.DeleteTarget() != None) throw CInstallException(CannotDelete, file.TargetPath());
    });
  report_.restartRequired |= file.restartNeeded && failure == None;
  if (failure != None) return failure;
  GiveBack(file.TargetPath());
  // The foreign file that was there before has its name back now, and is registered again. Only the
  // path is registered: where the setup's file keeps the name until the next start, that file
  // registers the path for the foreign one.
  if (!file.CheckTarget() || !WasForeignInstalled(file.TargetPath())) return None;
  try {
    file.Install();
  } catch (const CInstallException&) {  // the foreign file wasn't in service before, either
  }
  return None;
}

}  // namespace dorwin
