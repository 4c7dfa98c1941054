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

}  // namespace

void ScheduleRenamesAtRestart(const std::string& lines) {
  const int failure = FileExists(kWininitFile) ? kCannotWrite : kCannotCreate;
  if (Failed(AddWininitLines(lines))) throw CBsrException(failure, kWininitFile);
}

void ScheduleDeleteAtRestart(const std::string& path) {
  if (!GetOsInfo().isNT)
    ScheduleRenamesAtRestart("NUL = " + path + "\r\n");
  else if (Failed(DeleteFileAtRestart(path)))
    throw CBsrException(kCannotWrite, path);
}

void ScheduleMoveAtRestart(const std::string& from, const std::string& to) {
  if (!GetOsInfo().isNT)
    ScheduleRenamesAtRestart(to + " = " + from + "\r\n");
  else if (Failed(MoveFileAtRestart(from, to)))
    throw CBsrException(kCannotWrite, to);
}

bool CancelDeleteAtRestart(const std::string& path) {
  return (GetOsInfo().isNT || !FileExists(WaitingName(path))) && CancelRestartOperations(path);
}

void ScheduleReplaceAtRestart(const std::string& target, const std::string& source) {
  const bool isNT = GetOsInfo().isNT;
  const std::string waiting = WaitingName(target);
  // What an earlier run left under that name may still be in use, which a move doesn't mind.
  if (Failed(RemoveFile(waiting)) && FileExists(waiting)) {
    const std::string aside = TempFileName(PathPart(target, kParentFolder));
    MoveFile(waiting, aside, IfExists::Replace);
    ScheduleDeleteAtRestart(aside);
  }
  CancelRestartOperations(target);  // they were meant for the old file
  // In an order that a kill may cut short anywhere: at worst a change waits for a missing file.
  try {
    if (isNT) ScheduleDeleteAtRestart(waiting);
    if (isNT && Failed(BackUpFile(target, waiting)))
      throw CBsrException(kCannotRenameTempFile, waiting);
    if (!isNT)
      ScheduleRenamesAtRestart("NUL = " + target + "\r\n" + target + " = " + waiting + "\r\n");
    if (CopyFile(source, isNT ? target : waiting) != CopyResult::Done)
      throw CBsrException(kCannotCreate, target);
  } catch (const CBsrException&) {
    UndoReplaceAtRestart(target);
    throw;
  }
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
