// A shortcut is the text file NAME.lnk, whose values are not escaped:
//
//   [Shortcut]
//   Target=C:\Program Files\DUVOKEY\Bin\RaVeDiv.exe
//   WorkingFolder=C:\Program Files\DUVOKEY\Bin
//   Description=NAME

#include "program_folder.h"

#include <algorithm>

#include "file_copy.h"
#include "machine.h"
#include "paths.h"
#include "profile_file.h"
#include "restart_changes.h"
#include "restart_list.h"
#include "system_helpers.h"

namespace dorwin {
namespace {

bool IsPlainName(const std::string& name) {
  const auto isRefused = [](unsigned char c) {
    return c < ' ' || c == 0x7F || c == '\\' || c == '/' || c == ':';
  };
  return !name.empty() && name != "." && name != ".." && std::ranges::none_of(name, isRefused);
}

// The target of a shortcut; empty for a file that is no shortcut.
std::string TargetOf(const std::string& shortcut) {
  return platform::ProfileFile(shortcut).Get("Shortcut", "Target").value_or("");
}

}  // namespace

void CBsrProgramFolder::ResetFolder() {
  const auto named = MachineVersion().isNT
                         ? MachineRegistry().GetText(kShellFoldersKey, "Common Programs")
                         : MachineRegistry().GetText(kDefaultUserFoldersKey, "Programs");
  folder_ = programs_ = named && !named->empty() ? *named : WindowsFolder();
}

bool CBsrProgramFolder::CreateSubfolder(const std::string& name) {
  return IsPlainName(name) && IsOnSystemDrive(folder_) &&
         !Failed(MakeFolder(AppendPath(folder_, name))) && EnterSubfolder(name);
}

bool CBsrProgramFolder::EnterSubfolder(const std::string& name) {
  if (!IsPlainName(name) || !IsOnSystemDrive(folder_) || !FolderExists(AppendPath(folder_, name)))
    return false;
  folder_ = AppendPath(folder_, name);
  return true;
}

bool CBsrProgramFolder::CreateShortcut(const std::string& name, const std::string& workingFolder,
                                       const std::string& target, const Record& record) {
  if (!IsPlainName(name)) {
    lastResult_ = SystemError::InvalidName;
    return false;
  }
  std::string path = AppendPath(folder_, name + ".lnk");
  const auto isTaken = [&] {
    const std::string file = FileAfterRestart(path), other = TargetOf(file);
    return !file.empty() && (other.empty() || !FileAfterRestart(other).empty());
  };
  for (int number = 2; isTaken(); ++number)
    path = AppendPath(folder_, name + " (" + std::to_string(number) + ").lnk");
  const std::string text = TextOfShortcut(name, workingFolder, target);
  lastResult_ = record(path, text);
  if (!Failed(lastResult_)) lastResult_ = WriteWholeFile(path, text);
  if (!Failed(lastResult_)) CancelRestartOperations(path);
  return !Failed(lastResult_);
}

std::string CBsrProgramFolder::TextOfShortcut(const std::string& name,
                                              const std::string& workingFolder,
                                              const std::string& target) {
  return "[Shortcut]\r\nTarget=" + target + "\r\nWorkingFolder=" + workingFolder +
         "\r\nDescription=" + name + "\r\n";
}

std::vector<CBsrProgramFolder::Shortcut> CBsrProgramFolder::ListShortcuts() const {
  DeleteMatching(folder_, std::string("*.lnk") + kUnfinishedCopy);
  std::vector<FolderEntry> links;
  ListFolder(folder_, "*.lnk", links);
  std::vector<Shortcut> shortcuts;
  for (const FolderEntry& link : links) {
    const std::string path = AppendPath(folder_, link.name);
    FileInfo info;
    if (link.kind != FileKind::Regular || Failed(GetFileInfo(path, info)) ||
        FileAfterRestart(path).empty())
      continue;
    const std::string target = TargetOf(path);
    if (!target.empty() || info.size == 0)
      shortcuts.push_back({path, PathPart(link.name, kName), target});
  }
  return shortcuts;
}

bool CBsrProgramFolder::DeleteShortcut(const std::string& name) const {
  const std::string path = AppendPath(folder_, name + ".lnk");
  return FileExists(path) && DeleteNowOrAtRestart(path) != Deletion::Failed;
}

void CBsrProgramFolder::RemoveIfEmpty() {
  if (IsOnSystemDrive(folder_) && folder_ != programs_) RemoveFolderNowOrAtRestart(folder_);
  ResetFolder();
}

}  // namespace dorwin
