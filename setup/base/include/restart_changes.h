// Replacing and deleting files that are in use, with the help of the machine's next start
// (restart_list.h). Failures are CBsrException.
#pragma once

#include <string>

namespace dorwin {

void ScheduleDeleteAtRestart(const std::string& path);
// Schedules the deletion before `path` has its file: `file` is the one that will be moved there.
// Where `file` is empty, NoteFileForRestart has to follow once the file is there.
void ScheduleDeleteAtRestart(const std::string& path, const std::string& file);

// Schedules a move to a name that is taken until the restart.
void ScheduleMoveAtRestart(const std::string& from, const std::string& to);

// Deletes a file of the setup, even a read-only one, and cancels the changes that wait for its
// name. A file in use is deleted at the restart. Never throws.
enum class Deletion { Done, AtRestart, Failed };
Deletion DeleteNowOrAtRestart(const std::string& path);

// Deletes a folder if it is empty. If changes wait for files in it, its deletion is scheduled as
// well. False when the folder remains for now.
bool RemoveFolderNowOrAtRestart(const std::string& folder);

// Replaces a file that is in use. On NT the new file is in place at once, and the old one waits for
// its deletion under the target's name ending in "_". Elsewhere the new file waits under that name.
// After a failure the old file is in place.
void ScheduleReplaceAtRestart(const std::string& target, const std::string& source);

// Whether the old or the new file of an earlier ScheduleReplaceAtRestart still waits beside the
// target.
bool HasWaitingFile(const std::string& target);

// Takes a ScheduleReplaceAtRestart back. Never throws.
void UndoReplaceAtRestart(const std::string& target);

}  // namespace dorwin
