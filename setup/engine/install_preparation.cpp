// Before anything is replaced, all that the run needs is copied from the package's disks: the
// setup's own files to their places, the selected files into a temporary folder. Language modules
// are checked there, and again once they are installed.

#include <algorithm>
#include <set>

#include "exceptions.h"
#include "file_record.h"
#include "ignoring_case.h"
#include "install_engine.h"
#include "install_record.h"
#include "machine.h"
#include "network_server.h"
#include "paths.h"
#include "questions.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {

using namespace message;

void InstallEngine::TryFolders() {
  MakeFolders();
  UndoFolders();
}

void InstallEngine::PrepareInstall() {
  RemoveTempFiles();
  CreateTempFolder();
  CheckFreeSpace(tempFolder_.Path(), 5000, kNoSpaceForTempFiles);
  CheckFreeSpace(SystemFolder(), 1000, kNoSpaceForSystemFiles);
  CheckFreeSpace(options_.installFolder, 5000, kNoSpaceForProductFiles);
}

void InstallEngine::MakeFolders() try {
  RequireFolder(options_.installFolder);
  RequireFolder(options_.companyFolder);
  for (const char* name : {kBinFolder, kHelpFolder, kServerFolder, kSetupFolder})
    RequireFolder(AppendPath(options_.installFolder, name));
  RequireFolder(AppendPath(options_.companyFolder, kCompanySystemFolder));
} catch (const CBsrException&) {
  UndoFolders();
  throw;
}

void InstallEngine::RequireFolder(const std::string& folder) {
  const std::vector<std::string> missing = MissingFolders(folder);
  createdFolders_.insert(createdFolders_.end(), missing.rbegin(), missing.rend());
  if (!IsOnSystemDrive(folder) || !Succeeds([&] { CreateFolderChain(folder); }) ||
      !FolderExists(folder))
    throw CBsrException(status::kCannotCreateFolder, folder);
}

// Deletes the folders that MakeFolders created, so far as they are empty.
void InstallEngine::UndoFolders() {
  for (; !createdFolders_.empty(); createdFolders_.pop_back())
    RemoveEmptyFolder(createdFolders_.back());
}

void InstallEngine::CreateTempFolder() {
  if (!Succeeds([this] { tempFolder_.Create(); })) throw CBsrException(status::kNoTempFolder);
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

// Leaves only those key files in `keyFiles` that the package has.
std::vector<InstallEngine::SupportFile> InstallEngine::ListSupportFiles(KeyFiles& keyFiles) {
  // The program may be that of another package, or an installed one.
  const std::string folders[] = {PathPart(options_.configurationFile, kParentFolder),
                                 PathPart(ModuleFile(), kParentFolder)};
  // Whatever this program is called, the uninstall entry names its copy.
  std::vector<SupportFile> list = {
      {ModuleFile(), AppendPath(options_.installFolder, kSetupFolder, kProgramFile)}};
  const auto addIfAny = [&](const std::string& path, const char* folder) {
    const std::string target =
        AppendPath(options_.installFolder, folder, PathPart(path, kFileName));
    for (const std::string& from : folders) {
      const std::string source = AppendPath(from, path);
      if (!FileExists(source)) continue;
      list.push_back({source, platform::UpperCase(target)});
      return true;
    }
    return false;
  };
  for (const LanguageEntry& language : languages) {
    // A removal speaks the language of the installation, also when no program does.
    if (language.selected || language.id == options_.setupLanguageId)
      addIfAny(LanguageModulePath(kInternalName, language.code, false), kSetupFolder);
    if (language.selected) addIfAny(HelpFileName(language.code), kHelpFolder);
  }
  // One may lie in a subfolder, or bear the path that it has on the package maker's machine.
  std::erase_if(keyFiles.paths, [&](const std::string& path) {
    const std::string name = PathPart(path, kFileName);
    const bool isFound = (FindPart(path, kFolder) == 0 && addIfAny(path, kServerFolder)) ||
                         addIfAny(name, kServerFolder);
    if (!isFound) log_.Line(kLogKeyFileMissing, name);
    return !isFound;
  });
  return list;
}

void InstallEngine::CopySupportFiles(KeyFiles& keyFiles) {
  const std::string profile =
      AppendPath(PathPart(options_.configurationFile, kParentFolder), kKeyProfile);
  if (FileExists(profile))
    Record(Attempt(
        [&] { CInstallFile::CopyExpanded(profile, AppendPath(tempFolder_.Path(), kKeyProfile)); }));
  std::vector<SupportFile> list = ListSupportFiles(keyFiles);
  if (ClaimSupportFiles(list))
    for (const SupportFile& file : list) CopySupportFile(file);
}

// Records whose files are there, and stores that. One that is to be copied onto itself, because the
// package was unpacked there, is used where it is and stays the user's.
bool InstallEngine::ClaimSupportFiles(std::vector<SupportFile>& supportFiles) {
  std::erase_if(supportFiles, [this](const SupportFile& file) {
    if (!IsSameFile(file.source, file.target)) return false;
    if (IsSameFile(PathPart(options_.configurationFile, kParentFolder),
                   PathPart(file.source, kParentFolder)))
      ForgetPath(file.target);
    return true;
  });
  for (SupportFile& file : supportFiles) {
    file.holder = ClaimPath(file.target, MarkOfCopy(file.source));
    if (IsInFolder(file.target, AppendPath(options_.installFolder, kServerFolder)))
      serverFiles_.Add(PathPart(file.source, kFileName));
  }
  return Record(Attempt(CInstallFile::CommitOwners));
}

// A file of somebody else's is set aside.
void InstallEngine::CopySupportFile(const SupportFile& file) {
  const bool copied = Record(Attempt([&] {
    if (file.holder == Holder::Other) log_.SetAsideForeign(file.target);
    if (file.holder == Holder::Setup) SetReadOnly(file.target, false);
    CInstallFile::CopyExpanded(file.source, file.target);
  }));
  if (copied)
    CancelDeleteAtRestart(file.target);  // it was meant for the old file
  else if (file.holder == Holder::Other)
    GiveBack(file.target);
}

// Until there is such a folder.
void InstallEngine::AskForDisk(int disk) {
  do
    if (!AskNextDisk(disk, diskPath_)) throw CBsrAbortException(status::kAborted);
  while (!FolderExists(diskPath_));
}

void InstallEngine::CopyToTemp() {
  diskPath_ = options_.sourcePath;
  std::set<int> disks;
  for (const FileTableEntry& entry : files)
    if (entry.selected) disks.insert(entry.disk);
  for (const int disk : disks) {
    if (disk > 1 && options_.gui) AskForDisk(disk);
    for (FileTableEntry& entry : files) {
      if (!entry.selected || entry.disk != disk) continue;
      entry.selected = Record(Attempt([&] {
        CInstallFile::CopyExpanded(AppendPath(diskPath_, entry.sourcePath),
                                   AppendPath(tempFolder_.Path(), entry.name));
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
    LanguageModules modules(AppendPath(tempFolder_.Path(), entry.name), entry.name, entry.is16Bit);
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

// Deletes the setup's modules that don't fit their programs. False when this run has installed one of them.
bool InstallEngine::CheckInstalledModules() {
  bool allFit = true;
  for (const FileTableEntry& entry : files) {
    const std::string target = entry.TargetPath();
    // A program in use is replaced at the machine's start, and its modules have to fit the new one.
    const std::string file = ReplacementAtRestart(target).value_or(target);
    if (entry.category != Category::HasModules || !FileExists(file)) continue;
    LanguageModules modules(file, entry.name, entry.is16Bit);
    for (const LanguageEntry& language : languages) {
      const std::string module = modules.Path(language.code);
      if (language.id == kEnglish || HolderOf(module) != Holder::Setup ||
          ReplacementAtRestart(module))
        continue;
      const int fault = CheckModule(modules, language.code);
      if (fault == 0) continue;
      const CInstallException outOfDate(InstallCode::ModuleOutOfDate, module, file);
      const Answer answer =
          fault == kModuleVersionWrong ? ReportInstallError(outOfDate) : Answer::Yes;
      if (answer == Answer::Abort) throw outOfDate;
      if (answer != Answer::Yes) continue;
      SetReadOnly(module, false);
      if (Failed(RemoveFile(module)))  // it is in use
        restartRequired_ |= Succeeds([&] { ScheduleDeleteAtRestart(module); });
      const bool isNew = std::ranges::any_of(files, [&](const FileTableEntry& other) {
        return other.selected && other.category == Category::LanguageModule &&
               other.language == language.id && &files[other.parent] == &entry;
      });
      if (isNew && stepFailure_ == 0) stepFailure_ = static_cast<int>(outOfDate.code);
      allFit &= !isNew;
    }
  }
  return allFit;
}

void InstallEngine::RemoveTempFiles() {
  const std::string stuck = tempFolder_.Remove();
  if (!stuck.empty() && options_.errorMessages)
    ShowMessage({FormatText(GetText(kCannotDeleteTempFile), {stuck}), MessageBox::Icon::Error});
}

}  // namespace dorwin
