#include "restart_changes.h"

#include "exceptions.h"
#include "file_copy.h"
#include "ignoring_case.h"
#include "paths.h"
#include "restart_list.h"
#include "system_helpers.h"

namespace dorwin {
namespace {

using namespace message;

// The name under which a file waits for the restart: that of its target, with "_" as the last
// character. Where another file has this name, "_" is appended instead: two targets can differ in
// the last character alone (the modules .LDE and .LDK), and compressed files have such names. Only
// the restart list tells which target a waiting file belongs to, so the list is always written
// first.
std::string WaitingName(const std::string& target) {
  const std::string usual = target.substr(0, target.size() - 1) + '_', longer = target + '_';
  const auto isOurs = [&](const std::string& name) {
    const auto awaited = RestartTargetOf(name);
    return awaited && (awaited->empty() || platform::EqualIgnoringCase(*awaited, FullPath(target)));
  };
  const bool isFree = !RestartTargetOf(usual) && !FileExists(usual);
  return !isOurs(longer) && (isFree || isOurs(usual)) ? usual : longer;
}

void Check(SystemError error, const std::string& path) {
  if (!Failed(error)) return;
  if (GetOsInfo().isNT) throw CBsrException(kCannotWrite, path);
  throw CBsrException(FileExists(kWininitFile) ? kCannotWrite : kCannotCreate, kWininitFile);
}

}  // namespace

void ScheduleDeleteAtRestart(const std::string& path) { Check(DeleteFileAtRestart(path), path); }

void ScheduleDeleteAtRestart(const std::string& path, const std::string& file) {
  Check(DeleteFileAtRestart(path, file), path);
}

void ScheduleMoveAtRestart(const std::string& from, const std::string& to) {
  Check(MoveFileAtRestart(from, to), to);
}

Deletion DeleteNowOrAtRestart(const std::string& path) {
  SetReadOnly(path, false);
  if (!Failed(RemoveFile(path)) || !FileExists(path)) {
    CancelRestartOperations(path);
    return Deletion::Done;
  }
  return Succeeds([&] { ScheduleDeleteAtRestart(path); }) ? Deletion::AtRestart : Deletion::Failed;
}

bool RemoveFolderNowOrAtRestart(const std::string& folder) {
  if (!FolderExists(folder) || !Failed(RemoveEmptyFolder(folder))) return true;
  if (HasRestartOperationIn(folder)) Succeeds([&] { ScheduleDeleteAtRestart(folder); });
  return false;
}

void ScheduleReplaceAtRestart(const std::string& target, const std::string& source) {
  const bool isNT = GetOsInfo().isNT;
  const std::string waiting = WaitingName(target);
  // A file that an earlier run left under the waiting name may still be in use. It can't be deleted
  // then, but it can be moved.
  if (Failed(RemoveFile(waiting)) && FileExists(waiting)) {
    const std::string aside = TempFileName(PathPart(target, kParentFolder));
    ScheduleDeleteAtRestart(aside, waiting);
    MoveFile(waiting, aside, IfExists::Replace);
  }
  // The list is written before the files are changed. A run that is killed in between leaves at
  // worst an entry for a missing file.
  try {
    if (isNT) ScheduleDeleteAtRestart(waiting, target);
    if (isNT && Failed(BackUpFile(target, waiting)))
      throw CBsrException(kCannotRenameTempFile, waiting);
    if (!isNT) Check(ReplaceFileAtRestart(target, waiting), target);
    if (CopyFile(source, isNT ? target : waiting) != CopyResult::Done)
      throw CBsrException(kCannotCreate, target);
    if (!isNT) Check(NoteFileForRestart(waiting), target);
  } catch (const CBsrException&) {
    UndoReplaceAtRestart(target);
    throw;
  }
}

bool HasWaitingFile(const std::string& target) {
  const std::string waiting = WaitingName(target);
  return RestartTargetOf(waiting) && FileExists(waiting);
}

void UndoReplaceAtRestart(const std::string& target) {
  const std::string waiting = WaitingName(target);
  if (GetOsInfo().isNT) {
    MoveFile(waiting, target, IfExists::Replace);
    CancelRestartOperations(waiting);
  } else {
    RemoveFile(waiting);
    CancelRestartOperations(target);
  }
}

}  // namespace dorwin
