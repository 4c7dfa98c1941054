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

// The target's name with "_" as its last character. Two targets may differ in that character alone
// (the modules .LDE and .LDK); the second to wait then gets the "_" appended.
std::string WaitingName(const std::string& target) {
  const std::string usual = target.substr(0, target.size() - 1) + '_', longer = target + '_';
  const std::string awaited = RestartTargetOf(usual);
  const bool taken = !awaited.empty() && !platform::EqualIgnoringCase(awaited, FullPath(target));
  return taken || !RestartTargetOf(longer).empty() ? longer : usual;
}

}  // namespace

void ScheduleRenameAtRestart(const std::string& line) {
  const int failure = FileExists(kWininitFile) ? kCannotWrite : kCannotCreate;
  if (Failed(AddWininitLine(line))) throw CBsrException(failure, kWininitFile);
}

void ScheduleDeleteAtRestart(const std::string& path) {
  if (!GetOsInfo().isNT)
    ScheduleRenameAtRestart("NUL = " + path + "\r\n");
  else if (Failed(DeleteFileAtRestart(path)))
    throw CBsrException(kCannotWrite, path);
}

bool CancelDeleteAtRestart(const std::string& path) {
  return (GetOsInfo().isNT || !FileExists(WaitingName(path))) && CancelRestartOperations(path);
}

void ScheduleReplaceAtRestart(const std::string& target, const std::string& source) {
  const bool isNT = GetOsInfo().isNT;
  const std::string waiting = WaitingName(target);
  CancelRestartOperations(target);  // they were meant for the old file
  // What an earlier run left under that name may still be in use, which a move doesn't mind.
  if (Failed(RemoveFile(waiting)) && FileExists(waiting)) {
    const std::string aside = TempFileName(PathPart(target, kParentFolder));
    MoveFile(waiting, aside, IfExists::Replace);
    ScheduleDeleteAtRestart(aside);
  }
  if (isNT && Failed(BackUpFile(target, waiting)))
    throw CBsrException(kCannotRenameTempFile, waiting);
  try {
    if (CopyFile(source, isNT ? target : waiting) != CopyResult::Done)
      throw CBsrException(kCannotCreate, target);
    ScheduleDeleteAtRestart(isNT ? waiting : target);
    if (!isNT) ScheduleRenameAtRestart(target + " = " + waiting + "\r\n");
  } catch (const CBsrException&) {
    UndoReplaceAtRestart(target);
    throw;
  }
}

void UndoReplaceAtRestart(const std::string& target) {
  const std::string waiting = WaitingName(target);
  if (GetOsInfo().isNT) {
    CancelRestartOperations(waiting);
    MoveFile(waiting, target, IfExists::Replace);
  } else {
    CancelRestartOperations(target);
    RemoveFile(waiting);
  }
}

}  // namespace dorwin
