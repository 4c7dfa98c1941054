// A shortcut is the text file NAME.lnk, whose values are not escaped:
//
//   [Shortcut]
//   Target=C:\Program Files\DUVOKEY\Bin\RaVeDiv.exe
//   WorkingFolder=C:\Program Files\DUVOKEY\Bin
//   Description=NAME

#include "program_folder.h"

#include <algorithm>

#include "finder.h"
#include "machine.h"
#include "paths.h"

namespace dorwin {
namespace {

constexpr char kDefaultUserFoldersKey[] =
    "HKEY_USERS\\.DEFAULT\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders";

bool IsPlainName(const std::string& name) {
  const auto isRefused = [](unsigned char c) {
    return c < ' ' || c == 0x7F || c == '\\' || c == '/' || c == ':';
  };
  return !name.empty() && name != "." && name != ".." && std::ranges::none_of(name, isRefused);
}

class TreeRemover : public CBsrFinder {
  void OnFile(const std::string& path) override { RemoveFile(path); }
  void OnFolderDone(const std::string& folder) override { RemoveEmptyFolder(folder); }
};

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
                                       const std::string& target) {
  platform::FileDescriptor file;
  lastResult_ = IsPlainName(name) ? OpenFile(AppendPath(folder_, name + ".lnk"),
                                             FileAccess::ReadWrite, Disposition::CreateAlways, file)
                                  : SystemError::InvalidName;
  if (file && !file.WriteAll("[Shortcut]\r\nTarget=" + target + "\r\nWorkingFolder=" +
                             workingFolder + "\r\nDescription=" + name + "\r\n"))
    lastResult_ = SystemErrorOf(errno);
  return !Failed(lastResult_);
}

bool CBsrProgramFolder::DeleteShortcut(const std::string& name) {
  return IsPlainName(name) && !Failed(RemoveFile(AppendPath(folder_, name + ".lnk")));
}

void CBsrProgramFolder::RemoveFolder(const std::string& name) {
  if (!IsOnSystemDrive(folder_) || (name.empty() ? folder_ == programs_ : !IsPlainName(name)))
    return;
  TreeRemover remover;
  remover.Start({JoinParts(folder_, name), true, {{"*.*", true}}}, {});
  remover.Run();
  if (name.empty()) ResetFolder();
}

}  // namespace dorwin
