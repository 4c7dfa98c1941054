// Replacing and deleting files that are in use, with the help of the machine's next start
// (restart_list.h). Failures are CBsrException.
#pragma once

#include <string>

namespace dorwin {

// Adds lines, each with its CR LF, to the [rename] section of WININIT.INI in one step.
void ScheduleRenamesAtRestart(const std::string& lines);

void ScheduleDeleteAtRestart(const std::string& path);

// For a name that is free only then.
void ScheduleMoveAtRestart(const std::string& from, const std::string& to);

// For a file that is to stay after all. A replacement that waits for the start is left alone.
// True when the file was to be deleted.
bool CancelDeleteAtRestart(const std::string& path);

// On NT the new file is in place at once, and the old one waits for its deletion under the target's
// name ending in "_". Elsewhere the new file waits under that name. After a failure the old file is
// in place.
void ScheduleReplaceAtRestart(const std::string& target, const std::string& source);

// Takes a ScheduleReplaceAtRestart back. Never throws.
void UndoReplaceAtRestart(const std::string& target);

}  // namespace dorwin
