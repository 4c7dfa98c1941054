#include "support_files.h"

#include <algorithm>

#include "exceptions.h"
#include "file_copy.h"
#include "file_record.h"
#include "install_file.h"
#include "machine.h"
#include "older_setups.h"
#include "paths.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "settings_transfer.h"
#include "system_helpers.h"
#include "texts.h"

namespace dorwin {
namespace {

struct SupportFile {
  std::string source, target;
  Holder holder = Holder::Nobody;  // of the target
};

// Leaves only those key files in `keyFiles` that the package has.
std::vector<SupportFile> ListSupportFiles(const SetupOptions& options,
                                          std::span<const LanguageEntry> languages,
                                          KeyFiles& keyFiles, SetupLog& log) {
  // The program may be that of another package, or an installed one.
  const std::string folders[] = {options.PackageFolder(), PathPart(ModuleFile(), kParentFolder)};
  // The installed copy has the name that the uninstall entry uses, whatever this program's file is
  // called.
  std::vector<SupportFile> list = {
      {ModuleFile(), AppendPath(options.installFolder, kSetupFolder, kProgramFile)}};
  const auto addIfAny = [&](const std::string& path, const char* folder) {
    const std::string target = AppendPath(options.installFolder, folder, PathPart(path, kFileName));
    for (const std::string& from : folders) {
      const std::string source = AppendPath(from, path);
      if (!FileExists(source)) continue;
      list.push_back({source, platform::UpperCase(target)});
      return true;
    }
    return false;
  };
  for (const LanguageEntry& language : languages) {
    // A removal uses the interface language of the installation, even if that isn't installed for
    // the programs.
    if (language.selected || language.id == options.setupLanguageId)
      addIfAny(LanguageModulePath(kInternalName, language.code, false), kSetupFolder);
    if (language.selected) addIfAny(HelpFileName(language.code), kHelpFolder);
  }
  // A key file may lie in a subfolder of the package, or be listed by its path on the package
  // maker's machine.
  std::erase_if(keyFiles.paths, [&](const std::string& path) {
    const std::string name = PathPart(path, kFileName);
    const bool isFound = (FindPart(path, kFolder) == 0 && addIfAny(path, kServerFolder)) ||
                         addIfAny(name, kServerFolder);
    if (!isFound) log.Line(message::kLogKeyFileMissing, name);
    return !isFound;
  });
  return list;
}

// Records for each target whether the file that is there is the setup's own or foreign. To be
// committed before one of them is touched. If the package was unpacked into the install folder, a
// file would be copied onto itself: it is used where it is, and still belongs to the user.
void ClaimSupportFiles(const SetupOptions& options, std::vector<SupportFile>& supportFiles) {
  std::erase_if(supportFiles, [&](const SupportFile& file) {
    if (!IsSameFile(file.source, file.target)) return false;
    if (IsSameFile(options.PackageFolder(), PathPart(file.source, kParentFolder)))
      ForgetPath(file.target);
    return true;
  });
  for (SupportFile& file : supportFiles) {
    file.holder = ClaimPath(file.target, MarkOfCopy(file.source));
    if (IsInFolder(file.target, AppendPath(options.installFolder, kServerFolder)))
      kServerFiles.Add(PathPart(file.source, kFileName));
  }
}

// Copies a file to its target. A foreign file that is there is set aside.
void CopySupportFile(const SupportFile& file, RunReport& report) {
  const bool copied = report.Do([&] {
    if (file.holder == Holder::Other) report.log.SetAsideForeign(file.target);
    if (file.holder != Holder::Other) SetReadOnly(file.target, false);
    CInstallFile::CopyExpanded(file.source, file.target);
    CancelRestartOperations(file.target);
  });
  if (!copied && file.holder == Holder::Other) GiveBack(file.target);
}

// If `path` is the program of this very process, moves it to the temporary folder, where the next
// start deletes it, so that its own folder can be deleted now. False when it is another file, or a
// foreign file is in the way.
bool RemoveOwnProgram(const std::string& path) {
  const std::string aside = AppendPath(FolderOrWindows(kTempFolder), kProgramFile);
  return IsSameFile(path, ModuleFile()) && FileAfterRestart(aside).empty() &&
         Succeeds([&] { ScheduleDeleteAtRestart(aside, path); }) &&
         !Failed(MoveFile(path, aside, IfExists::Replace));
}

}  // namespace

void CopySupportFiles(const SetupOptions& options, std::span<const LanguageEntry> languages,
                      KeyFiles& keyFiles, RunReport& report) {
  std::vector<SupportFile> list = ListSupportFiles(options, languages, keyFiles, report.log);
  ClaimSupportFiles(options, list);
  if (report.Do(CInstallFile::CommitOwners))
    for (const SupportFile& file : list) CopySupportFile(file, report);
}

// The installed program comes last: it is what a removal is started with.
bool RemoveSupportFiles(const std::string& installFolder) {
  RestoreKeyProfile();
  const std::string log = SetupLog::PathIn(installFolder);
  std::vector<std::string> paths = RecordedPaths();
  std::stable_partition(paths.begin(), paths.end(), [](const std::string& path) {
    return !platform::EqualIgnoringCase(PathPart(path, kFileName), kProgramFile);
  });
  paths.insert(paths.begin(), log);
  bool allGone = true;
  for (const std::string& path : paths) {
    RemoveFile(path + kUnfinishedCopy);
    const bool isOwn =
        path == log ? SetupLog::IsOwn(FileAfterRestart(log)) : HolderOf(path) == Holder::Setup;
    if (isOwn && !RemoveOwnProgram(path))
      allGone &= DeleteNowOrAtRestart(path) != Deletion::AtRestart;
    GiveBack(path);
    // The records of foreign files are deleted with the whole key. Until then, a removal that is
    // repeated after a kill needs them.
    if (!IsRecordedForeign(path)) ForgetPath(path);
  }
  if (Failed(CommitRegistry())) throw CBsrException(status::kRegistryError);
  return allGone;
}

}  // namespace dorwin
