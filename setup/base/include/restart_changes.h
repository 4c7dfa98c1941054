// Replacing and deleting files that are in use, with the help of the machine's next start
// (restart_list.h). Failures are CBsrException.
#pragma once

#include <string>

namespace dorwin {

void ScheduleDeleteAtRestart(const std::string& path);
// For a name that `file` is going to have; where that is empty, a file that NoteFileForRestart tells of.
void ScheduleDeleteAtRestart(const std::string& path, const std::string& file);

// For a name that is free only then.
void ScheduleMoveAtRestart(const std::string& from, const std::string& to);

// Deletes a file of the setup, also a read-only one, and forgets what waits for its name. One that is in
// use goes at the restart. Never throws.
enum class Deletion { Done, AtRestart, Failed };
Deletion DeleteNowOrAtRestart(const std::string& path);

// Deletes a folder if it is empty. One that only holds what goes at the restart goes with it then; false
// for that and any other that stays for now.
bool RemoveFolderNowOrAtRestart(const std::string& folder);

// On NT the new file is in place at once, and the old one waits for its deletion under the target's
// name ending in "_". Elsewhere the new file waits under that name. After a failure the old file is
// in place.
void ScheduleReplaceAtRestart(const std::string& target, const std::string& source);

// Whether one of the two files of an earlier ScheduleReplaceAtRestart still waits under that name.
bool HasWaitingFile(const std::string& target);

// Takes a ScheduleReplaceAtRestart back. Never throws.
void UndoReplaceAtRestart(const std::string& target);

}  // namespace dorwin
