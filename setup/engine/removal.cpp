// What is recorded is deleted first, then the record, then the folders that are empty. So a removal
// that was killed can be repeated.

#include "removal.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "exceptions.h"
#include "file_record.h"
#include "install_classes.h"
#include "install_folders.h"
#include "install_plan.h"
#include "install_record.h"
#include "machine.h"
#include "network_server.h"
#include "older_setups.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "setup_registry.h"
#include "shortcuts.h"
#include "support_files.h"
#include "temp_folder.h"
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
  // A first run that was killed may have left its records only, and neither folder nor entry. Else the
  // user has moved or deleted the folder, and all that is elsewhere still goes.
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
  // While a file of this application remains, so does its means of trying again.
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
  // A file that can't unregister itself goes all the same, or it never would. The kernel driver's
  // service needs no file to be removed.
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
  // The other owners of a missing file need the registry too, for their own removal.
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
  // What is registered is the path. Where the setup's file keeps it until the next start, it is the one that
  // registers it for the other.
  if (!file.CheckTarget() || !WasForeignInstalled(file.TargetPath())) return None;
  try {
    file.Install();
  } catch (const CInstallException&) {  // then it wasn't in service before
  }
  return None;
}

}  // namespace dorwin
