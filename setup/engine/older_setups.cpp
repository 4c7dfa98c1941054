// The names of a value are joined by backslashes, which no file name has.

#include "older_setups.h"

#include <algorithm>

#include "exceptions.h"
#include "file_record.h"
#include "install_classes.h"
#include "install_file.h"
#include "install_record.h"
#include "machine.h"
#include "paths.h"
#include "settings.h"
#include "setup_options.h"
#include "setup_registry.h"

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

// The key files that the server's settings name. The oldest setups copied them and kept no list.
std::vector<std::string> ServedFiles() {
  std::vector<std::string> names;
  CBsrSettings settings;
  const auto add = [&](const std::string& value) {
    Succeeds([&] { names.push_back(PathPart(settings.ReadString(value), kFileName)); });
  };
  settings.SelectLocation(CBsrSettings::Location::ServerFiles, CBsrSettings::Access::Read);
  for (const std::string& server : settings.EnumSubkeys()) {
    settings.SelectLocation(CBsrSettings::Location::ServerFiles, CBsrSettings::Access::Read);
    settings.SelectSubkey(server);
    add("ServerFile");
  }
  settings.SelectLocation(CBsrSettings::Location::HlmFiles, CBsrSettings::Access::Read);
  for (const std::string& value : settings.EnumValues()) add(value);
  return names;
}

// The paths that files beside those of the table may have.
std::vector<std::string> SupportFiles(const std::string& installFolder) {
  std::vector<std::string> paths;
  const auto add = [&](const char* folder, const std::string& name) {
    if (!name.empty()) paths.push_back(AppendPath(installFolder, folder, name));
  };
  for (const auto& names : {kServerFiles.List(), ServedFiles()})
    for (const std::string& name : names)
      add(kServerFolder, platform::UpperCase(name));  // the copies have names in capitals
  for (const Language& language : kLanguages) {
    for (const auto& [folder, start] : kOldHelpFiles)
      add(folder, std::string(start) + language.code + ".HLP");
    add(kHelpFolder, HelpFileName(language.code));
    add(kSetupFolder, LanguageModulePath(kInternalName, language.code, false));
  }
  add(kSetupFolder, kProgramFile);
  return paths;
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

std::vector<std::string> ControlPanelHelpFiles() {
  std::vector<FolderEntry> entries;
  for (const char* pattern : {"NQCPL_*.HLP", "NQCPL_*.GID"})
    ListFolder(SystemFolder(), pattern, entries);
  std::vector<std::string> paths;
  for (const FolderEntry& entry : entries)
    if (entry.kind == FileKind::Regular) paths.push_back(AppendPath(SystemFolder(), entry.name));
  return paths;
}

void CompleteFileRecords(const std::string& installFolder, std::span<const FileTableEntry> files) {
  const std::string program = AppendPath(installFolder, kSetupFolder, kProgramFile);
  if (HasCompleteRecords()) return NoteCompleteRecords(program);  // the folder may be a new one
  const bool isInstalled =
      MachineRegistry().HasKey(ApplicationKey("")) && IsStoredInstallFolder(installFolder);

  // The oldest setups recorded no support file.
  if (isInstalled && !HasFileRecords())
    for (const std::string& path : SupportFiles(installFolder))
      if (FileExists(path) && !kFoundFiles.Contains(PathPart(path, kFileName)))
        AdoptFile(path, MarkOfCopy(path));
  // Older setups also recorded their temporary copies, which need no record.
  for (const std::string& path : RecordedPaths())
    if (IsInFolder(path, kTempFolder)) ForgetPath(path);

  for (const FileTableEntry& entry : files) {
    const std::string path = entry.TargetPath();
    if (!HasOwnerList(entry.name) || !FileExists(path)) continue;
    if (kFoundFiles.Contains(entry.name))
      RecordForeignFile(path);
    else
      AdoptFile(path, MarkOfProgram(path));
  }
  const std::string inf = DriverInfPath();
  if (FileExists(inf) &&
      (HasOwnerList(files[slot::kDeviceDriver].name) || HasOwnerList(files[slot::kVxd].name)))
    AdoptFile(inf, MarkOfCopy(inf));
  if (!isInstalled)
    for (const std::string& path : ControlPanelHelpFiles()) RecordForeignFile(path);
  NoteCompleteRecords(program);
}

}  // namespace dorwin
