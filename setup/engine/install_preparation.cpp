// Before anything is replaced, all that the run needs is copied from the package's disks: the
// setup's own files to their places, the selected files into a temporary folder. Language modules
// are checked there, and again once they are installed.

#include "exceptions.h"
#include "ignoring_case.h"
#include "install_engine.h"
#include "machine.h"
#include "network_server.h"
#include "paths.h"
#include "questions.h"
#include "restart_changes.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;

void RequireFolder(const std::string& folder) {
  if (!IsOnSystemDrive(folder) || !Succeeds([&] { CreateFolderChain(folder); }) ||
      !FolderExists(folder))
    throw CBsrException(status::kCannotCreateFolder, folder);
}

}  // namespace

void InstallEngine::PrepareInstall() {
  log_.CloseLog();
  RemoveTempFiles();
  RequireFolder(options_.installFolder);
  RequireFolder(options_.companyFolder);
  for (const char* name : {kBinFolder, kHelpFolder, kServerFolder, kSetupFolder})
    RequireFolder(AppendPath(options_.installFolder, name));
  RequireFolder(AppendPath(options_.companyFolder, kCompanySystemFolder));

  log_.OpenLog(options_.installFolder);
  installTime_ = log_.WriteTimeStamp();
  CreateTempFolder();
  CheckFreeSpace(tempFolder_, 5000, kNoSpaceForTempFiles);
  CheckFreeSpace(SystemFolder(), 1000, kNoSpaceForSystemFiles);
  CheckFreeSpace(options_.installFolder, 5000, kNoSpaceForProductFiles);
}

void InstallEngine::CreateTempFolder() {
  if (Failed(CreateUnderTempName(FolderOrWindows(kTempFolder), "drv", tempFolder_, MakeFolder)))
    throw CBsrException(status::kNoTempFolder);
}

void InstallEngine::CheckFreeSpace(const std::string& folder, int kilobytes, int text) {
  while (!HasFreeSpace(folder, uint64_t{1024} * kilobytes)) {
    const MessageBox box = {FormatText(GetText(text), {folder, std::to_string(kilobytes)}),
                            MessageBox::Icon::Warning, MessageBox::Buttons::AbortRetryIgnore,
                            Answer::None};
    const Answer answer = options_.errorMessages ? ShowMessage(box) : Answer::None;
    if (answer == Answer::None) throw CBsrException(status::kNoSpace);
    if (answer == Answer::Abort) throw CBsrException(status::kAborted);
    if (answer == Answer::Ignore) return;
  }
}

void InstallEngine::CopySupportFiles(const ServerFileNames& serverFiles) {
  const std::string own = PathPart(ModuleFile(), kParentFolder);
  const auto installed = [&](const char* name) { return AppendPath(options_.installFolder, name); };
  CopySupportFile(kKeyProfile, PathPart(options_.configurationFile, kParentFolder), tempFolder_);
  // Whatever this program is called, the uninstall entry names its copy.
  const std::string program = AppendPath(installed(kSetupFolder), kProgramFile);
  Record(Attempt([&] { CInstallFile::CopyExpanded(ModuleFile(), program); }));
  CancelDeleteAtRestart(program);
  for (const LanguageEntry& language : languages) {
    if (!language.selected) continue;
    CopySupportFile(LanguageModulePath(kInternalName, language.code, false), own,
                    installed(kSetupFolder));
    CopySupportFile(HelpFileName(language.code), own, installed(kHelpFolder));
  }
  for (const auto* names : {&serverFiles.servers, &serverFiles.hlm})
    for (const std::string& name : *names) CopySupportFile(name, own, installed(kServerFolder));
}

void InstallEngine::CopySupportFile(const std::string& name, const std::string& from,
                                    const std::string& to) {
  const std::string source = AppendPath(from, name);
  const std::string target = platform::UpperCase(AppendPath(to, name));
  if (FileExists(source)) Record(Attempt([&] { CInstallFile::CopyExpanded(source, target); }));
}

void InstallEngine::CopyToTemp() {
  diskPath_ = options_.sourcePath;
  for (int disk = 1; disk <= options_.disks; ++disk) {
    if (disk > 1 && options_.gui && !AskNextDisk(disk, diskPath_))
      throw CBsrException(static_cast<int>(InstallCode::Cancelled));
    for (FileTableEntry& entry : files) {
      if (!entry.selected || entry.disk != disk) continue;
      entry.selected = Record(Attempt([&] {
        CInstallFile::CopyExpanded(AppendPath(diskPath_, entry.sourcePath),
                                   AppendPath(tempFolder_, entry.name));
      }));
      Pump();
    }
  }
}

// Logs why the file's module doesn't fit, and returns the number of that message; 0 when it fits or
// is missing.
int InstallEngine::CheckModule(LanguageModules& modules, const std::string& code) {
  try {
    modules.CheckLanguageModule(code);
    return 0;
  } catch (const CBsrException& error) {
    const std::string module = PathPart(modules.Path(code), kFileName);
    const std::string reason = FormatArgs(GetProgramText(error.code), error.arguments);
    log_.Line(kLogModuleWrong, module + " (" + reason + ')');
    return error.code;
  }
}

// True when every module is there and fits.
bool InstallEngine::CheckTempModules() {
  bool sound = true;
  for (const FileTableEntry& entry : files) {
    if (!entry.selected || entry.category != Category::HasModules) continue;
    LanguageModules modules(AppendPath(tempFolder_, entry.name), entry.name, entry.is16Bit);
    for (const LanguageEntry& language : languages) {
      if (!language.selected || language.id == kEnglish) continue;
      const std::string module = modules.Path(language.code);
      const bool present = FileExists(module);
      if (!present) log_.Line(kLogModuleMissing, PathPart(module, kFileName));
      sound &= present && !CheckModule(modules, language.code);
    }
  }
  return sound;
}

void InstallEngine::CheckInstalledModules() {
  for (const FileTableEntry& entry : files) {
    const std::string file = entry.TargetPath();
    if (entry.category != Category::HasModules || !FileExists(file)) continue;
    LanguageModules modules(file, entry.name, entry.is16Bit);
    for (const LanguageEntry& language : languages) {
      const int fault = language.id == kEnglish ? 0 : CheckModule(modules, language.code);
      if (fault == 0) continue;
      const std::string module = modules.Path(language.code);
      const CInstallException outOfDate(InstallCode::ModuleOutOfDate, module, file);
      const Answer answer =
          fault == kModuleVersionWrong ? ReportInstallError(outOfDate) : Answer::Yes;
      if (answer == Answer::Abort) throw outOfDate;
      if (answer == Answer::Yes) RemoveFile(module);
    }
  }
}

void InstallEngine::RemoveTempFiles() {
  const std::string folder = std::exchange(tempFolder_, {});
  std::vector<FolderEntry> copies;
  ListFolder(folder, "*.*", copies);
  for (const FolderEntry& copy : copies) {
    const std::string path = AppendPath(folder, copy.name);
    if (!Failed(RemoveFile(path))) continue;
    if (options_.errorMessages)
      ShowMessage({FormatText(GetText(kCannotDeleteTempFile), {path}), MessageBox::Icon::Error});
    return;
  }
  RemoveEmptyFolder(folder);
}

}  // namespace dorwin
