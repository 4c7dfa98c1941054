// The steps of an installation, and the sequence for each file. A file's sequence returns the code
// of the error that was ignored, whereupon the file is rolled back: it is either installed whole or
// as it was.

#include "install_engine.h"

#include "exceptions.h"
#include "install_classes.h"
#include "network_server.h"
#include "paths.h"
#include "restart_changes.h"
#include "settings_transfer.h"
#include "setup_registry.h"
#include "shortcuts.h"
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

// Keeps the old installation's settings out of the way of the next run.
void RetireKeyProfile() {
  const std::string profile = AppendPath(WindowsFolder(), kKeyProfile);
  if (!FileExists(profile)) return;
  const SystemError error =
      MoveFile(profile, AppendPath(WindowsFolder(), "DUVOKEY.old"), IfExists::Replace);
  if (Failed(error)) RaiseFileError(profile, kAccessDenied, error);
}

}  // namespace

InstallEngine::InstallEngine(const SetupOptions& options)
    : files(BuildFileTable(options.removeMode)),
      languages(BuildLanguageTable()),
      options_(options) {}

int InstallEngine::RunInstall() {
  const int failure = RunAbortable([this] {
    Say("");
    if (tempFolder_.empty()) CreateTempFolder();  // an earlier run has removed it
    WriteSetupValues(options_, installTime_, languages);
    const ServerFileNames serverFiles = CollectServerFiles(
        AppendPath(PathPart(options_.configurationFile, kParentFolder), kKeyProfile));
    InstallAndVerifyFiles(serverFiles);
    RegisterInstallation(serverFiles);
    RemoveTempFiles();
  });
  log_.EmptyLine();
  if (failure != 0) {
    log_.WriteLog("Setup has finished with errors (" + std::to_string(failure) + ')', true);
    return failure;
  }
  log_.Line(kLogFinished);
  return restartRequired_ ? status::kRestartRequired : status::kSuccess;
}

void InstallEngine::InstallAndVerifyFiles(const ServerFileNames& serverFiles) {
  BeginStep(kCopyingFiles);
  CopySupportFiles(serverFiles);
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
  CheckInstalledModules();
  log_.EmptyLine();
  Say(kDone);
}

void InstallEngine::RegisterInstallation(const ServerFileNames& serverFiles) {
  GuardedStep(kStoringUninstall, kLogStoringUninstall,
              [&] { WriteUninstallEntry(options_, diskPath_); });
  if (options_.shortcuts)
    GuardedStep(kCreatingShortcuts, kLogCreatingShortcuts,
                [&] { CreateShortcuts(options_.installFolder); });

  const bool asService = options_.gui ? (tools_ & tool::kService) != 0 : options_.serverAsService;
  if ((tools_ & tool::kServer) && asService)
    GuardedStep(kInstallingService, kLogInstallingService,
                [&] { InstallService(files[slot::kServer].TargetPath()); });

  const bool transferred = GuardedStep(kTransferringSettings, kLogTransferringSettings, [&] {
    TransferSettings(options_, AppendPath(tempFolder_, kKeyProfile));
  });
  Pump();
  if (!serverFiles.Empty())
    GuardedStep(kInstallingServerFiles, kLogInstallingServerFiles, [&] {
      RewriteServerFiles(serverFiles, AppendPath(options_.installFolder, kServerFolder));
    });
  if (transferred) RetireKeyProfile();
}

void InstallEngine::InstallFiles() {
  bool allDone = true;
  for (size_t index = 0; index < files.size(); ++index) {
    if (!files[index].selected) continue;
    log_.Line(kLogInstallingFile, files[index].TargetPath());
    const bool done = Record(WorkOnFile(index, &InstallEngine::InstallOneFile));
    log_.Line(done ? kLogDone : kLogFailed);
    allDone &= done;
    Pump();
  }
  allDone &= Record(Attempt(CInstallFile::CommitOwners));
  Say(allDone ? kDone : kFailed);
}

// Runs the sequence for one file, and ends it with Finish or Rollback.
InstallCode InstallEngine::WorkOnFile(size_t index,
                                      InstallCode (InstallEngine::*work)(size_t, CInstallFile&)) {
  const std::unique_ptr<CInstallFile> file = MakeOperation(files[index], tempFolder_);
  file->SetOwner(options_.appId);
  try {
    if (const InstallCode failure = (this->*work)(index, *file); failure != None) {
      file->Rollback();
      return failure;
    }
    Attempt([&] { file->Finish(); });  // a backup that stays is no reason to undo the file
    return None;
  } catch (const std::exception&) {
    file->Rollback();
    throw;
  }
}

InstallCode InstallEngine::InstallOneFile(size_t index, CInstallFile& file) {
  const auto addOwner = [&] {
    return HasOwners(index) ? Attempt([&] { file.AddShared(); }) : None;
  };
  if (file.CheckTarget()) {
    const InstallCode verdict = CompareWithInstalled(index, file);
    if (verdict == SameFile) {
      // A removal that had to leave the file for the next start has unregistered it already.
      const bool wasRemoved = CancelDeleteAtRestart(file.TargetPath());
      const InstallCode failure = wasRemoved ? Attempt([&] { file.Install(); }) : None;
      return failure == None ? addOwner() : failure;
    }
    if (verdict != None) return verdict;
    GainAccess(file);
    if (!DriverMustStay(file)) ReportOnly([&] { file.Uninstall(); });
    if (HasOwners(index)) ReportOnly([&] { file.RemoveShared(); });
  }

  InstallCode failure = PutInPlace(file);
  if (failure == None && !DriverMustStay(file)) failure = Attempt([&] { file.Install(); });
  if (failure == None) failure = addOwner();
  if (failure == None) restartRequired_ |= file.restartNeeded;
  return failure;
}

// None to replace the installed file, SameFile to keep it, or else the fault of the source.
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

bool InstallEngine::DriverMustStay(const CInstallFile& file) const {
  return runtimeBusy_ && file.NameIs("DUVOKEY.SYS");
}

}  // namespace dorwin
