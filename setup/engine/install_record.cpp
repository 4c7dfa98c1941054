// The names of a value are joined by backslashes, which no file name has.

#include "install_record.h"

#include <algorithm>

#include "exceptions.h"
#include "file_copy.h"
#include "file_system.h"
#include "file_table.h"
#include "install_exception.h"
#include "install_file.h"
#include "machine.h"
#include "paths.h"
#include "product.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "setup_options.h"
#include "setup_registry.h"
#include "texts.h"

namespace dorwin {
namespace {

using platform::EqualIgnoringCase;

std::vector<std::string> Split(std::string_view list) {
  std::vector<std::string> names;
  while (!list.empty()) {
    names.emplace_back(list.substr(0, list.find('\\')));
    list.remove_prefix(std::min(names.back().size() + 1, list.size()));
  }
  return names;
}

std::string Without(const std::string& list, const std::string& name) {
  std::string rest;
  for (const std::string& other : Split(list))
    if (!EqualIgnoringCase(other, name)) rest = JoinParts(rest, other);
  return rest;
}

// The start of the ".HLP" names of older versions, which end with a language's code.
constexpr std::pair<const char*, const char*> kOldHelpFiles[] = {
    {kBinFolder, "NQSVM"}, {kServerFolder, "NQSV"}, {kSetupFolder, "README"}};

// Its values are named by the folders that the setup has made above its own.
constexpr char kMadeFoldersKey[] =
    "HKEY_LOCAL_MACHINE\\Software\\DUVO-SYSTEMS\\DUVO-KEY\\Setup\\Folders";

// Its values are named by the paths of the support files. Each holds the digest of what the setup has
// put there, and before it that of the file which this was to replace, if that was the setup's too.
constexpr char kSupportFilesKey[] =
    "HKEY_LOCAL_MACHINE\\Software\\DUVO-SYSTEMS\\DUVO-KEY\\Setup\\SupportFiles";

// What follows a file's name while it is set aside.
constexpr char kSetAside[] = ".before-setup";

// The name of the first such file, and of those that the user has put there later.
std::string KeptName(const std::string& path, int number = 1) {
  return path + kSetAside + (number == 1 ? "" : std::to_string(number));
}

// The digest of a support file; empty unless it is recorded.
std::string RecordedDigest(const std::string& path) {
  const auto recorded = MachineRegistry().GetText(kSupportFilesKey, FullPath(path));
  const std::string digest = recorded ? CopyDigest(path) : "";
  return !digest.empty() && (' ' + *recorded + ' ').find(' ' + digest + ' ') != digest.npos ? digest
                                                                                            : "";
}

bool OwnsAnyFile(auto isOwner) {
  return std::ranges::any_of(MachineRegistry().Values(kSharedFilesKey), [&](const auto& list) {
    return isOwner(list.AsText().value_or("unreadable"));
  });
}

}  // namespace

void RecordedNames::Add(const std::string& name) const {
  if (Contains(name)) return;
  MachineRegistry().EditText(kSetupKey, valueName_, [name](const std::string& list) {
    return JoinParts(Without(list, name), name);
  });
}

void RecordedNames::Remove(const std::string& name) const {
  if (!Contains(name)) return;
  MachineRegistry().EditText(kSetupKey, valueName_,
                             [name](const std::string& list) { return Without(list, name); });
}

bool RecordedNames::Contains(const std::string& name) const {
  return std::ranges::any_of(List(), [&](auto& other) { return EqualIgnoringCase(other, name); });
}

std::vector<std::string> RecordedNames::List() const {
  return Split(MachineRegistry().GetText(kSetupKey, valueName_).value_or(""));
}

void AdoptOlderSupportFiles(const std::string& installFolder) {
  platform::Registry& registry = MachineRegistry();
  if (registry.HasKey(kSupportFilesKey)) return;
  const bool isOlder = registry.HasKey(ApplicationKey("")) && IsStoredInstallFolder(installFolder);
  registry.CreateKey(kSupportFilesKey);
  const RecordedNames found(kFoundFilesValue);
  if (!isOlder) return;
  for (const std::string& path : SupportFiles(installFolder))
    if (FileExists(path) && !found.Contains(PathPart(path, kFileName)))
      registry.SetText(kSupportFilesKey, FullPath(path), CopyDigest(path));
}

// What waits for its deletion is the rest of an earlier installation.
bool IsOwnSupportFile(const std::string& path) {
  return RestartTargetOf(path) || !RecordedDigest(path).empty();
}

bool ClaimSupportFile(const std::string& path, const std::string& source) {
  const std::string before = RecordedDigest(path);
  MachineRegistry().SetText(kSupportFilesKey, FullPath(path),
                            before + ' ' + CopyDigest(source, CopyMode::Expanded));
  return RestartTargetOf(path) || !before.empty();
}

void ForgetSupportFile(const std::string& path) {
  MachineRegistry().DeleteValue(kSupportFilesKey, FullPath(path));
}

// The key stays: it tells that there is a record.
void ForgetSupportFiles() {
  for (const platform::RegistryValue& value : MachineRegistry().Values(kSupportFilesKey))
    MachineRegistry().DeleteValue(kSupportFilesKey, value.name);
}

// A backup keeps the first name too until the setup's file replaces it. A read-only file would never
// be replaced, so it gives that name up at once.
std::string SetAside(const std::string& path) {
  // In the spelling that the file has, which is that in which it will get its name back.
  const std::string host = HostPath(path);
  const std::string spelled =
      AppendPath(PathPart(path, kParentFolder), host.substr(host.rfind('/') + 1));
  // An earlier file of the user may be kept already. So may this one, by a run that was killed, or
  // another with the same content.
  const std::string digest = CopyDigest(path);
  const auto holdsFile = [&](const std::string& name) {
    return IsSameFile(path, name) || (!digest.empty() && CopyDigest(name) == digest);
  };
  std::string kept = KeptName(spelled);
  for (int number = 2; FileExists(kept) && !holdsFile(kept); ++number)
    kept = KeptName(spelled, number);
  const bool isKept = FileExists(kept);
  FileInfo info;
  SystemError error = SystemError::None;
  if (!Failed(GetFileInfo(path, info)) && info.readOnly)
    error = MoveFile(path, kept, isKept ? IfExists::Replace : IfExists::Fail);
  else if (!isKept)
    error = BackUpFile(path, kept);
  if (Failed(error)) throw CInstallException(InstallCode::CannotRename, path);
  // Once the name is given up, it leads to another file if there is one that differs in case only.
  const bool isGivenUp = info.readOnly || (!isKept && !IsSameFile(path, kept));
  if (isGivenUp && FileExists(path)) SetAside(path);
  return kept;
}

bool IsSetAside(const std::string& path) { return FileExists(KeptName(path)); }

std::vector<std::string> FilesSetAside(const std::string& installFolder) {
  // The user may have files with such an ending too.
  std::vector<std::string> names = {GetProgramText(message::kLogName)};
  for (const std::string& path : SupportFiles(installFolder))
    names.push_back(PathPart(path, kFileName));
  std::vector<std::string> paths;
  for (const char* name : {kHelpFolder, kServerFolder, kSetupFolder}) {
    const std::string folder = AppendPath(installFolder, name);
    std::vector<FolderEntry> entries;
    ListFolder(folder, std::string("*") + kSetAside, entries);
    for (const FolderEntry& entry : entries) {
      const std::string first =
          entry.name.substr(0, entry.name.size() - std::string_view(kSetAside).size());
      if (std::ranges::any_of(names, [&](auto& known) { return EqualIgnoringCase(known, first); }))
        paths.push_back(AppendPath(folder, first));
    }
  }
  return paths;
}

void GiveBack(const std::string& path) {
  // A run that ended early may have left a second name to a file that still has its first.
  for (int number = 2; FileExists(KeptName(path, number)); ++number)
    if (IsSameFile(path, KeptName(path, number)))
      MoveFile(KeptName(path, number), path, IfExists::Replace);
  const std::string kept = KeptName(path);
  if (!FileExists(path) || IsSameFile(path, kept))
    MoveFile(kept, path, IfExists::Replace);
  else if (FileExists(kept) && RestartTargetOf(path) == "" && !RestartTargetOf(kept))
    Succeeds([&] { ScheduleMoveAtRestart(kept, path); });
}

std::vector<std::string> SupportFiles(const std::string& installFolder) {
  std::vector<std::string> paths;
  const auto add = [&](const char* folder, const std::string& name) {
    paths.push_back(AppendPath(installFolder, folder, name));
  };
  for (const std::string& name : RecordedNames(kServerFilesValue).List())
    add(kServerFolder, platform::UpperCase(name));  // as they are copied
  for (const Language& language : kLanguages) {
    for (const auto& [folder, start] : kOldHelpFiles)
      add(folder, std::string(start) + language.code + ".HLP");
    add(kHelpFolder, HelpFileName(language.code));
    add(kSetupFolder, LanguageModulePath(kInternalName, language.code, false));
  }
  add(kSetupFolder, kProgramFile);
  return paths;
}

std::vector<std::string> MissingFolders(const std::string& folder) {
  constexpr size_t kDriveRoot = std::string_view("C:\\").size();
  std::vector<std::string> missing;
  if (!IsOnSystemDrive(folder)) return missing;
  for (std::string path = FullPath(folder); path.size() > kDriveRoot && !FolderExists(path);
       path = PathPart(path, kParentFolder))
    missing.push_back(path);
  return missing;
}

void RecordFoldersAbove(const std::string& folder) {
  const std::string programs = ProgramFilesFolder();
  for (const std::string& missing : MissingFolders(PathPart(FullPath(folder), kParentFolder)))
    if (!EqualIgnoringCase(missing, programs))
      MachineRegistry().SetText(kMadeFoldersKey, missing, "");
}

std::vector<std::string> RecordedFolders() {
  std::vector<std::string> folders;
  for (const platform::RegistryValue& value : MachineRegistry().Values(kMadeFoldersKey))
    folders.push_back(value.name);
  std::ranges::sort(folders, std::greater(), &std::string::size);
  return folders;
}

bool IsInstalled(const std::string& appId) {
  return MachineRegistry().HasKey(ApplicationKey(appId)) ||
         MachineRegistry().HasKey(UninstallKey(appId)) ||
         OwnsAnyFile([&](const std::string& owners) { return owners.find(appId) != owners.npos; });
}

bool OthersAreInstalled(const std::string& appId) {
  const auto isOther = [&](const std::string& id) {
    return !EqualIgnoringCase(id, appId) && MachineRegistry().HasKey(UninstallKey(id));
  };
  return std::ranges::any_of(MachineRegistry().Subkeys(ApplicationKey("")), isOther) ||
         OwnsAnyFile([&](const std::string& owners) {
           return !owners.empty() && !EqualIgnoringCase(owners, appId);
         });
}

}  // namespace dorwin
