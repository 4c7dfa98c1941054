// The steps of an installation, and the sequence for each file. A file's sequence returns the code
// of the error that was ignored, whereupon the file is rolled back: it is either installed whole or
// as it was. Before the first file is touched, the application is recorded as an owner of them all,
// and it is recorded whose files are there (file_record.h).

#include "install_engine.h"

#include <algorithm>

#include "exceptions.h"
#include "file_record.h"
#include "install_classes.h"
#include "install_record.h"
#include "machine.h"
#include "network_server.h"
#include "paths.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "settings_transfer.h"
#include "setup_registry.h"
#include "shortcuts.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;
using enum InstallCode;

std::unique_ptr<CInstallFile> MakeOperation(const FileTableEntry& entry, const std::string& from) {
  const std::string &name = entry.name, &to = entry.targetFolder;
  switch (entry.kind) {
    case EntryKind::KernelDriver:
      return std::make_unique<CInstallKernelDriver>(name, from, to);
    case EntryKind::DeviceDriver:
      return std::make_unique<CInstallDeviceInf>(name, from, to);
    case EntryKind::Vxd:
      return std::make_unique<CInstallDriverInf>(name, from, to);
    case EntryKind::SelfRegistering:
      return std::make_unique<CInstallSelfRegister>(name, from, to);
    default:
      return std::make_unique<CInstallFile>(name, from, to);
  }
}

// The two libraries of the system itself are never removed, so they have no list of owners.
bool HasOwners(size_t index) { return index > slot::kOleProperties; }

// Keeps the settings of an older runtime out of the way of the next run. The file stays that runtime's:
// RestoreKeyProfile gives it its name back.
void RetireKeyProfile() {
  const std::string profile = AppendPath(WindowsFolder(), kKeyProfile);
  const std::string retired = AppendPath(WindowsFolder(), kRetiredKeyProfile);
  if (!FileExists(profile)) return;
  RecordForeignFile(retired, profile);
  try {
    CInstallFile::CommitOwners();
    if (FileExists(retired)) SetAside(retired);
  } catch (const CInstallException&) {
    RaiseFileError(retired, kAccessDenied, SystemError::AccessDenied);
  }
  const SystemError error = MoveFile(profile, retired, IfExists::Replace);
  if (Failed(error)) RaiseFileError(profile, kAccessDenied, error);
}

}  // namespace

InstallEngine::InstallEngine(const SetupOptions& options, bool wasInstalled)
    : files(BuildFileTable()),
      languages(BuildLanguageTable()),
      options_(options),
      wasInstalled_(wasInstalled) {}

InstallEngine::~InstallEngine() { RemoveTempFiles(); }

bool InstallEngine::AwaitsRestart() const {
  return std::ranges::any_of(replacedAtRestart_, [](const std::string& path) {
    return ReplacementAtRestart(path).has_value();
  });
}

int InstallEngine::RunInstall() {
  // The record comes first, so that a removal finds what a killed run has left.
  RecordFoldersAbove(options_.installFolder);
  RecordFoldersAbove(options_.companyFolder);
  if (SetupOptions stored; !ReadInstallFolders(stored)) {
    MoveRecords(stored.installFolder, options_.installFolder);
    MoveStoredPaths(stored.installFolder, options_.installFolder);
  }
  CompleteFileRecords(options_.installFolder, files);
  WriteSetupValues(options_, installTime_, languages);
  Succeeds([this] { WriteInstallFolders(options_); });  // with all that was recorded so far
  MakeFolders();
  createdFolders_.clear();  // they are the installation's from now on
  log_.OpenLog(options_.installFolder);
  const auto run = [this] {
    Say("");
    // An earlier run has removed it, or the system has while the wizard stood open.
    if (!FolderExists(tempFolder_.Path())) CreateTempFolder();
    KeyFiles keyFiles = {AppendPath(options_.installFolder, kServerFolder),
                         CollectServerFiles(AppendPath(
                             PathPart(options_.configurationFile, kParentFolder), kKeyProfile))};
    InstallAndVerifyFiles(keyFiles);
    RegisterInstallation(keyFiles);
    RemoveTempFiles();
  };
  int failure = 0;
  try {
    failure = RunAbortable(run);
  } catch (const CBsrException&) {
    if (!wasInstalled_ && !OwnsAnyFile(options_.appId)) ForgetInstallation();
    throw;
  }
  log_.EmptyLine();
  if (failure != 0) {
    log_.EndWithErrors(failure);
    return failure;
  }
  log_.EndWithSuccess();
  return restartRequired_ ? status::kRestartRequired : status::kSuccess;
}

void InstallEngine::InstallAndVerifyFiles(KeyFiles& keyFiles) {
  BeginStep(kCopyingFiles);
  CopySupportFiles(keyFiles);
  CopyToTemp();
  Say(failure_ == None ? kDone : kFailed);

  BeginStep(kVerifyingModules);
  log_.EmptyLine();
  Say(CheckTempModules() ? GetText(kDone) : "");

  BeginStep(kInstallingFiles);
  log_.EmptyLine();
  InstallFiles();
  if (!IsVxdCurrent()) {
    restartRequired_ = true;
    log_.Line(kLogVxdRunning);
  }
  if (restartRequired_) log_.Line(kLogRestartRequired);

  BeginStep(kVerifyingInstalledModules);
  log_.EmptyLine();
  const bool allFit = CheckInstalledModules();
  log_.EmptyLine();
  Say(allFit ? kDone : kFailed);
}

void InstallEngine::RegisterInstallation(const KeyFiles& keyFiles) {
  constexpr int kServiceFailed = static_cast<int>(CannotInstall);
  GuardedStep(kStoringUninstall, kLogStoringUninstall, status::kRegistryError,
              [&] { WriteUninstallEntry(options_, diskPath_); });
  if (options_.shortcuts)
    GuardedStep(kCreatingShortcuts, kLogCreatingShortcuts, status::kCannotCreateGroup,
                [&] { CreateShortcuts(options_.installFolder); });

  // A service follows its program into another folder, whichever application has brought it.
  const std::string server = files[slot::kServer].TargetPath();
  const bool asService = options_.gui ? (tools_ & tool::kService) != 0 : options_.serverAsService;
  const bool isAskedFor = (tools_ & tool::kServer) && asService;
  if (GetOsInfo().isNT && (isAskedFor || IsServiceLeftBehind(server)))
    GuardedStep(kInstallingService, kLogInstallingService, kServiceFailed,
                [&] { InstallService(server); });

  SettingsLeft left;
  const bool transferred =
      GuardedStep(kTransferringSettings, kLogTransferringSettings, status::kRegistryError, [&] {
        TransferSettings(options_, AppendPath(tempFolder_.Path(), kKeyProfile), keyFiles, left);
      });
  for (const std::string& setting : left.kept) log_.Line(kLogSettingKept, setting);
  for (const auto* settings : {&left.unknown, &left.malformed})
    for (const std::string& setting : *settings) log_.Line(kLogSettingLeftOut, setting);
  Pump();
  if (!keyFiles.paths.empty())
    GuardedStep(kInstallingServerFiles, kLogInstallingServerFiles, status::kRegistryError,
                [&] { RewriteServerFiles(keyFiles); });
  if (!transferred) return;
  try {
    RetireKeyProfile();
  } catch (const CBsrException& error) {
    RecordFailedStep(status::kRegistryError, error);
  }
}

void InstallEngine::InstallFiles() {
  bool allDone = ClaimFiles();
  for (size_t index = 0; index < files.size(); ++index) {
    if (!files[index].selected) continue;
    log_.Line(kLogInstallingFile, files[index].TargetPath());
    const bool done = Record(WorkOnFile(index, &InstallEngine::InstallOneFile));
    log_.Line(done ? kLogDone : kLogFailed);
    if (done) files[index].claimed = false;
    allDone &= done;
    Pump();
  }
  ReleaseClaims();  // stored with the uninstall entry
  Say(allDone ? kDone : kFailed);
}

// Makes the application an owner of every selected file, and stores that with whose files are there.
// A file for which this fails isn't installed.
bool InstallEngine::ClaimFiles() {
  bool allDone = true;
  for (size_t index = 0; index < files.size(); ++index) {
    FileTableEntry& entry = files[index];
    if (!entry.selected || !HasOwners(index)) continue;
    const std::unique_ptr<CInstallFile> file = MakeOperation(entry, tempFolder_.Path());
    file->SetOwner(options_.appId);
    entry.selected = Record(Attempt([&] { entry.claimed = file->AddShared(); }));
    allDone &= entry.selected;
    if (!entry.selected) continue;
    const FileMark mark = MarkOfProgram(AppendPath(tempFolder_.Path(), entry.name));
    entry.isForeign = ClaimPath(entry.TargetPath(), mark) == Holder::Other;
    if (!entry.isForeign) continue;
    foundFiles_.Add(entry.name);
    if (file->IsForeignOneInstalled()) NoteForeignInstalled(entry.TargetPath());
  }
  if (Record(Attempt(CInstallFile::CommitOwners))) return allDone;
  for (FileTableEntry& entry : files) entry.selected = false;
  return false;
}

// For the files that weren't installed after all. Stored by the next commit.
void InstallEngine::ReleaseClaims() {
  for (FileTableEntry& entry : files) {
    if (!std::exchange(entry.claimed, false)) continue;
    CInstallFile file(entry.name, "", entry.targetFolder);
    file.SetOwner(options_.appId);
    ReportOnly([&] { file.RemoveShared(); });
  }
}

// Runs the sequence for one file, and ends it with Finish or Rollback.
InstallCode InstallEngine::WorkOnFile(size_t index,
                                      InstallCode (InstallEngine::*work)(size_t, CInstallFile&)) {
  const std::unique_ptr<CInstallFile> file = MakeOperation(files[index], tempFolder_.Path());
  file->SetOwner(options_.appId);
  const auto undo = [&] {
    file->Rollback();
    if (files[index].isForeign) GiveBack(file->TargetPath());
  };
  try {
    if (const InstallCode failure = (this->*work)(index, *file); failure != None) {
      undo();
      return failure;
    }
    Attempt([&] { file->Finish(); });  // a backup that stays is no reason to undo the file
    return None;
  } catch (const std::exception&) {
    undo();
    throw;
  }
}

InstallCode InstallEngine::InstallOneFile(size_t index, CInstallFile& file) {
  file.CheckTarget();
  const InstallCode verdict = CompareWithInstalled(index, file);
  InstallCode failure = None;
  if (verdict == SameFile && files[index].isForeign) {
    RecordForeignFile(file.TargetPath());  // and it stays so, whatever becomes of it
    return None;
  }
  if (verdict == SameFile) {
    // A removal that had to leave the file for the next start has unregistered it already. A run
    // that was killed may have copied it and not yet registered it. The user may have lost the rest.
    if (!CancelDeleteAtRestart(file.TargetPath()) && !file.WasInterrupted() && file.IsInstalled())
      return None;
    failure = Attempt([&] { file.Install(); });
    if (failure == None) file.DeleteLeftovers();
  } else if (verdict != None) {
    return verdict;
  } else {
    if (files[index].isForeign) failure = Attempt([&] { log_.SetAsideForeign(file.TargetPath()); });
    if (failure != None) return failure;
    if (file.CheckTarget()) {
      GainAccess(file);
      if (!DriverMustStay(file)) ReportOnly([&] { file.Uninstall(); });
    }
    failure = PutInPlace(file);
    if (failure == None && !DriverMustStay(file)) failure = Attempt([&] { file.Install(); });
  }
  if (failure != None) return failure;
  if (verdict == None) foundFiles_.Remove(files[index].name);  // the setup's file has the name now
  restartRequired_ |= file.restartNeeded;
  if (file.restartNeeded) replacedAtRestart_.push_back(file.TargetPath());
  return None;
}

// None to put the new file in place, SameFile to keep the installed one, or else the fault of the
// source.
InstallCode InstallEngine::CompareWithInstalled(size_t index, CInstallFile& file) {
  using Versions = CInstallFile::Versions;
  const bool isProgram = files[index].kind == EntryKind::Program;
  for (;;) {
    try {
      const InstallCode verdict =
          file.CompareFileVersions(isProgram ? Versions::OfProgram : Versions::OfAnyFile);
      // A run that was killed may have copied the file and not yet registered it.
      return file.WasInterrupted() ? None : verdict;
    } catch (const CInstallException& error) {
      // A program without a version that isn't the setup's is the user's own.
      if (error.code == Corrupt && error.first == file.TargetPath() && files[index].isForeign)
        return None;
      const Answer answer = ReportInstallError(error);
      if (answer == Answer::Abort) throw;
      if (answer == Answer::Yes) return SameFile;
      if (answer != Answer::Retry) return file.SourceIsSound() ? None : error.code;
    }
  }
}

InstallCode InstallEngine::PutInPlace(CInstallFile& file) {
  if (file.restartNeeded) return Attempt([&] { file.ReplaceAtRestart(); });
  const InstallCode failure = Attempt([&] { file.Replace(); });
  if (failure == None) return None;
  // Ignoring the error gives the user's leave to override a read-only mark.
  try {
    file.ClearReadOnly();
    file.Replace();
    return None;
  } catch (const CInstallException&) {
    return failure;
  }
}

// Ignoring that the installed file is read-only clears the mark; ignoring that it is in use defers
// its change to the next start. Once one file is deferred, the others follow without a question.
void InstallEngine::GainAccess(CInstallFile& file) {
  const Step check = [&] {
    try {
      file.CheckAccess();
    } catch (const CInstallException& error) {
      if (error.code != InUse || !restartRequired_) throw;
      file.restartNeeded = true;
    }
  };
  InstallCode ignored = Attempt(check);
  if (ignored == ReadOnly) {
    file.ClearReadOnly();
    ignored = Attempt(check);  // it may be in use as well
  }
  file.restartNeeded |= ignored == InUse;
  runtimeBusy_ |= file.restartNeeded && file.NameIs("NQWIN32.DLL");
}

// The kernel driver can't be stopped while its runtime is in use. A service that doesn't exist is made.
bool InstallEngine::DriverMustStay(const CInstallFile& file) const {
  return runtimeBusy_ && file.NameIs("DUVOKEY.SYS") && HasKernelDriverService();
}

}  // namespace dorwin
