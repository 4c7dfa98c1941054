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

// The target's name with "_" as its last character. That name may be taken: two targets can differ
// in this character alone (the modules .LDE and .LDK), and compressed files have such names. Then
// the "_" is appended. Only the restart list tells whose a file is, so it is always written first.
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
  // What an earlier run left under that name may still be in use, which a move doesn't mind.
  if (Failed(RemoveFile(waiting)) && FileExists(waiting)) {
    const std::string aside = TempFileName(PathPart(target, kParentFolder));
    ScheduleDeleteAtRestart(aside, waiting);
    MoveFile(waiting, aside, IfExists::Replace);
  }
  // In an order that a kill may cut short anywhere: at worst a change waits for a missing file.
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
