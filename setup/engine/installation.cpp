// The steps of an installation, and the sequence for each file. Before anything is replaced, all
// that the run needs is copied from the package's disks: the setup's own files to their places, the
// selected files into a temporary folder. Before the first installed file is touched, the
// application is recorded as an owner of all selected files, and the files that are there are
// recorded as the setup's own or as foreign (file_record.h).

#include "installation.h"

#include <algorithm>
#include <set>

#include "exceptions.h"
#include "file_record.h"
#include "install_classes.h"
#include "install_folders.h"
#include "install_plan.h"
#include "install_record.h"
#include "machine.h"
#include "module_check.h"
#include "network_server.h"
#include "older_setups.h"
#include "paths.h"
#include "questions.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "settings_transfer.h"
#include "setup_registry.h"
#include "shortcuts.h"
#include "support_files.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;
using enum InstallCode;

// The two libraries of the system itself are never removed, so they have no list of owners.
bool HasOwners(size_t index) { return index > slot::kOleProperties; }

void CheckFreeSpace(const std::string& folder, int kilobytes, int text, bool mayAsk) {
  while (!HasFreeSpace(folder, uint64_t{1024} * kilobytes)) {
    const MessageBox box = {FormatText(GetText(text), {folder, std::to_string(kilobytes)}),
                            MessageBox::Icon::Warning, MessageBox::Buttons::AbortRetryIgnore,
                            Answer::None};
    const Answer answer = mayAsk ? ShowMessage(box) : Answer::None;
    if (answer == Answer::None) throw CBsrException(status::kNoSpace);
    if (answer == Answer::Abort) throw CBsrException(status::kAborted);
    if (answer == Answer::Ignore) return;
  }
}

// Repeats the question until the entered folder exists.
void AskForDisk(int disk, std::string& path) {
  do
    if (!AskNextDisk(disk, path)) throw CBsrAbortException(status::kAborted);
  while (!FolderExists(path));
}

// Deletes what is left of a first installation that ended before any file of the package was in
// place.
void ForgetInstallation(const SetupOptions& options) {
  const bool isLast = !OthersAreInstalled(options.appId);
  if (isLast) RemoveSupportFiles(options.installFolder);
  const std::vector<std::string> foldersAbove = RecordedFolders();
  RemoveKeys(options.appId, isLast ? Leaving::Setup : Leaving::Application);
  if (isLast) RemoveFolders(options, foldersAbove);
}

}  // namespace

void Installation::Prepare() {
  RemoveTempFiles();
  CreateTempFolder();
  const bool mayAsk = options_.errorMessages;
  CheckFreeSpace(tempFolder_.Path(), 5000, kNoSpaceForTempFiles, mayAsk);
  CheckFreeSpace(SystemFolder(), 1000, kNoSpaceForSystemFiles, mayAsk);
  CheckFreeSpace(options_.installFolder, 5000, kNoSpaceForProductFiles, mayAsk);
}

void Installation::Plan() {
  report_.log.Restart();  // the user may have gone back from another plan
  installTime_ = report_.log.WriteTimeStamp();
  SetTargetFolders(options_, files);
  SelectFiles(options_, languages, files);
  TellPlan(options_, languages, files, report_);
}

bool Installation::AwaitsRestart() const {
  return std::ranges::any_of(
      replacedAtRestart_, [](const std::string& path) { return FileAfterRestart(path) != path; });
}

int Installation::Run() {
  // An installation that came to its end has left an uninstall entry.
  const bool isFirst = !MachineRegistry().HasKey(UninstallKey(options_.appId));
  // The record comes first, so that a removal finds what a killed run has left.
  RecordFoldersAbove(options_);
  if (SetupOptions stored; !ReadInstallFolders(stored)) {
    MoveRecords(stored.installFolder, options_.installFolder);
    MoveStoredPaths(stored.installFolder, options_.installFolder);
  }
  CompleteFileRecords(options_.installFolder, files);
  WriteSetupValues(options_, installTime_, languages);
  Succeeds([this] { WriteInstallFolders(options_); });  // with all that was recorded so far
  MakeFolders(options_);
  report_.log.OpenLog(options_.installFolder);
  try {
    return report_.Run([this] { InstallPackage(); }, [this] { CleanUp(); });
  } catch (const CBsrException&) {
    if (isFirst && !OwnsAnyFile(options_.appId)) {
      report_.log.Restart();
      Succeeds([this] { ForgetInstallation(options_); });
    }
    throw;
  }
}

void Installation::InstallPackage() {
  report_.Say("");
  // The temporary folder may be missing: an earlier run of this wizard has removed it, or the
  // system has while the wizard was open.
  if (!FolderExists(tempFolder_.Path())) CreateTempFolder();
  KeyFiles keyFiles = {AppendPath(options_.installFolder, kServerFolder),
                       CollectServerFiles(options_.PackageProfile())};
  InstallAndVerifyFiles(keyFiles);
  RegisterInstallation(keyFiles);
  RemoveTempFiles();
  for (const auto& [path, kept] : report_.log.FilesSetAside())
    if (FileExists(kept)) report_.Say(FormatText(GetText(kKeptAs), {path, kept}));
}

// Cleans up after a run that ended early. The files that are installed completely stay.
void Installation::CleanUp() {
  ReleaseClaims();
  CommitRegistry();
  RemoveTempFiles();
}

void Installation::CreateTempFolder() {
  if (!Succeeds([this] { tempFolder_.Create(); })) throw CBsrException(status::kNoTempFolder);
}

void Installation::RemoveTempFiles() {
  const std::string stuck = tempFolder_.Remove();
  if (!stuck.empty() && options_.errorMessages)
    ShowMessage({FormatText(GetText(kCannotDeleteTempFile), {stuck}), MessageBox::Icon::Error});
}

void Installation::InstallAndVerifyFiles(KeyFiles& keyFiles) {
  SetupLog& log = report_.log;
  report_.BeginStep(kCopyingFiles);
  const std::string profile = options_.PackageProfile();
  if (FileExists(profile))
    report_.Do(
        [&] { CInstallFile::CopyExpanded(profile, AppendPath(tempFolder_.Path(), kKeyProfile)); });
  CopySupportFiles(options_, languages, keyFiles, report_);
  CopyToTemp();
  report_.EndStep(report_.AllFilesDone());

  report_.BeginStep(kVerifyingModules);
  log.EmptyLine();
  const bool sound = CheckNewModules(tempFolder_.Path(), languages, files, report_);
  report_.Say(sound ? GetText(kDone) : "");

  report_.BeginStep(kInstallingFiles);
  log.EmptyLine();
  InstallFiles();
  if (!IsVxdCurrent()) {
    report_.restartRequired = true;
    log.Line(kLogVxdRunning);
  }
  if (report_.restartRequired) log.Line(kLogRestartRequired);

  report_.BeginStep(kVerifyingInstalledModules);
  log.EmptyLine();
  const bool allFit = CheckInstalledModules(languages, files, report_);
  log.EmptyLine();
  report_.EndStep(allFit);
}

void Installation::CopyToTemp() {
  diskPath_ = options_.sourcePath;
  std::set<int> disks;
  for (const FileTableEntry& entry : files)
    if (entry.selected) disks.insert(entry.disk);
  for (const int disk : disks) {
    if (disk > 1 && options_.gui) AskForDisk(disk, diskPath_);
    for (FileTableEntry& entry : files) {
      if (!entry.selected || entry.disk != disk) continue;
      entry.selected = report_.Do([&] {
        CInstallFile::CopyExpanded(AppendPath(diskPath_, entry.sourcePath),
                                   AppendPath(tempFolder_.Path(), entry.name));
      });
      report_.Pump();
    }
  }
}

void Installation::InstallFiles() {
  bool allDone = ClaimFiles();
  for (FileTableEntry& entry : files) {
    if (!entry.selected) continue;
    report_.log.Line(kLogInstallingFile, entry.TargetPath());
    const bool done = work_.Run(entry, tempFolder_.Path(),
                                [&](CInstallFile& file) { return InstallOneFile(entry, file); });
    report_.log.Line(done ? kLogDone : kLogFailed);
    if (done) entry.claimed = false;
    allDone &= done;
    report_.Pump();
  }
  ReleaseClaims();  // stored with the uninstall entry
  report_.EndStep(allDone);
}

// Records the application as an owner of every selected file, and whether the file that is there is
// foreign. A file for which this fails isn't installed.
bool Installation::ClaimFiles() {
  bool allDone = true;
  for (size_t index = 0; index < files.size(); ++index) {
    FileTableEntry& entry = files[index];
    if (!entry.selected || !HasOwners(index)) continue;
    const std::unique_ptr<CInstallFile> file = work_.MakeOperation(entry, tempFolder_.Path());
    entry.selected = report_.Do([&] { entry.claimed = file->AddShared(); });
    allDone &= entry.selected;
    if (!entry.selected) continue;
    const FileMark mark = MarkOfProgram(AppendPath(tempFolder_.Path(), entry.name));
    const bool isKnown = IsRecordedForeign(entry.TargetPath());
    entry.isForeign = ClaimPath(entry.TargetPath(), mark) == Holder::Other;
    if (!entry.isForeign) {
      kFoundFiles.Remove(entry.name);  // a run that was killed may have left the name there
      continue;
    }
    kFoundFiles.Add(entry.name);
    // Noted only when the foreign file is first met: later, its service may be one that the setup
    // has made.
    if (!isKnown && file->IsForeignOneInstalled()) NoteForeignInstalled(entry.TargetPath());
  }
  if (report_.Do(CInstallFile::CommitOwners)) return allDone;
  for (FileTableEntry& entry : files) entry.selected = false;
  return false;
}

// Removes the application as an owner of the files that weren't installed after all. Stored by the
// next commit.
void Installation::ReleaseClaims() {
  for (FileTableEntry& entry : files)
    if (std::exchange(entry.claimed, false))
      report_.ReportOnly([&] { work_.MakeOperation(entry, "")->RemoveShared(); });
}

InstallCode Installation::InstallOneFile(const FileTableEntry& entry, CInstallFile& file) {
  Verdict verdict;
  if (const InstallCode fault = CompareWithInstalled(entry, file, verdict); fault != None)
    return fault;
  return verdict == Verdict::Keep ? KeepInstalled(entry, file) : ReplaceInstalled(entry, file);
}

// Decides what becomes of the installed file. Returns a fault of the source that the user has ignored.
InstallCode Installation::CompareWithInstalled(const FileTableEntry& entry, CInstallFile& file,
                                               Verdict& verdict) {
  using Versions = CInstallFile::Versions;
  const bool isProgram = entry.kind == EntryKind::Program;
  file.CheckTarget();
  for (;;) {
    try {
      verdict = file.CompareFileVersions(isProgram ? Versions::OfProgram : Versions::OfAnyFile);
      // A run that was killed may have copied the file and not yet registered it.
      if (file.WasInterrupted()) verdict = Verdict::Replace;
      if (verdict == Verdict::Keep) report_.log.Line(kLogFileKept);
      return None;
    } catch (const CInstallException& error) {
      verdict = Verdict::Replace;
      // An installed program without a version that isn't the setup's own belongs to the user. It
      // is set aside without a question.
      if (error.code == Corrupt && error.first == file.InstalledPath() && entry.isForeign)
        return None;
      const Answer answer = report_.Ask(error);
      if (answer == Answer::Abort) throw;
      if (answer == Answer::Yes) verdict = Verdict::Keep;
      if (answer != Answer::Retry)
        return verdict == Verdict::Keep || file.SourceIsSound() ? None : error.code;
    }
  }
}

// Keeps the installed file. Its service or INF is installed if it is missing.
InstallCode Installation::KeepInstalled(const FileTableEntry& entry, CInstallFile& file) {
  if (entry.isForeign)  // the file stays on record as foreign, even if it changes later
    RecordForeignFile(file.TargetPath(), file.InstalledPath());
  NoteWaiting(file);
  if (!file.WasInterrupted() && file.IsInstalled()) return None;
  const InstallCode failure = report_.Attempt([&] { file.Install(); });
  if (failure == None) file.DeleteLeftovers();
  return failure;
}

InstallCode Installation::ReplaceInstalled(const FileTableEntry& entry, CInstallFile& file) {
  InstallCode failure = None;
  if (!file.KeepWaitingTarget()) {
    if (entry.isForeign)
      failure = report_.Attempt([&] { report_.log.SetAsideForeign(file.TargetPath()); });
    if (failure != None) return failure;
    work_.GainAccess(file);
    if (file.CheckTarget() && !work_.DriverMustStay(file))
      report_.ReportOnly([&] { file.Uninstall(); });
    failure = PutInPlace(file);
  }
  if (failure == None && !work_.DriverMustStay(file))
    failure = report_.Attempt([&] { file.Install(); });
  if (failure != None) return failure;
  kFoundFiles.Remove(entry.name);  // the setup's file has the name now
  report_.restartRequired |= file.restartNeeded;
  NoteWaiting(file);
  return None;
}

// If the file was in use, in this run or an earlier one, the new or the old one waits for the restart:
// remembers that.
void Installation::NoteWaiting(const CInstallFile& file) {
  const std::string& target = file.TargetPath();
  if (FileAfterRestart(target) == target && !HasWaitingFile(target)) return;
  report_.restartRequired = true;
  replacedAtRestart_.push_back(target);
}

InstallCode Installation::PutInPlace(CInstallFile& file) {
  if (file.restartNeeded) return report_.Attempt([&] { file.ReplaceAtRestart(); });
  const InstallCode failure = report_.Attempt([&] { file.Replace(); });
  if (failure == None) return None;
  // By ignoring the error, the user has allowed the setup to override a read-only mark.
  try {
    file.ClearReadOnly();
    file.Replace();
    return None;
  } catch (const CInstallException&) {
    return failure;
  }
}

void Installation::RegisterInstallation(const KeyFiles& keyFiles) {
  constexpr int kServiceFailed = static_cast<int>(CannotInstall);
  report_.GuardedStep(kStoringUninstall, kLogStoringUninstall, status::kRegistryError,
                      [&] { WriteUninstallEntry(options_, diskPath_); });
  if (options_.shortcuts)
    report_.GuardedStep(kCreatingShortcuts, kLogCreatingShortcuts, status::kCannotCreateGroup,
                        [&] { CreateShortcuts(options_.installFolder); });

  // If the server program has moved to another folder, its service is installed anew, whichever
  // application brought the server.
  const std::string server = files[slot::kServer].TargetPath();
  const bool isAskedFor =
      (options_.chosenTools & tool::kServer) && (options_.chosenTools & tool::kService);
  if (GetOsInfo().isNT && (isAskedFor || IsServiceLeftBehind(server)))
    report_.GuardedStep(kInstallingService, kLogInstallingService, kServiceFailed,
                        [&] { InstallService(server); });

  SettingsLeft left;
  const bool transferred = report_.GuardedStep(
      kTransferringSettings, kLogTransferringSettings, status::kRegistryError, [&] {
        TransferSettings(options_, AppendPath(tempFolder_.Path(), kKeyProfile), keyFiles, left);
      });
  for (const std::string& setting : left.kept) report_.log.Line(kLogSettingKept, setting);
  for (const auto* settings : {&left.unknown, &left.malformed})
    for (const std::string& setting : *settings) report_.log.Line(kLogSettingLeftOut, setting);
  report_.Pump();
  if (!keyFiles.paths.empty())
    report_.GuardedStep(kInstallingServerFiles, kLogInstallingServerFiles, status::kRegistryError,
                        [&] { RewriteServerFiles(keyFiles); });
  if (!transferred) return;
  try {
    RetireKeyProfile();
  } catch (const CBsrException& error) {
    report_.FailStep(status::kRegistryError, error);
  }
}

}  // namespace dorwin
