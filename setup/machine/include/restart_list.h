// Deletions and moves that wait for the machine's next start. NT keeps them in the registry, the
// 95/98 line in the [rename] section of WININIT.INI. Only paths on C: are ever touched.
//
// The two lists name files by their path only, and by the next start another program, the user or a
// new installation may have put another file there. For each path, the setup therefore also notes
// which file is meant. A change whose path has passed to another file is void: the functions here
// ignore it, and the next start drops it. Notes don't tell everything: after
// the machine was moved or restored from a backup, the new file may pass for the old one, and other
// programs leave none. Code that puts a new file under a path therefore cancels the changes that wait
// for the old one.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "system_error_code.h"

namespace dorwin {

inline constexpr char kWininitFile[] = "C:\\WINDOWS\\WININIT.INI";

// Schedules the deletion of a file or an empty folder. Replaces the changes that wait for this
// name.
SystemError DeleteFileAtRestart(std::string_view path);
// The same before the name has its file: `file` is the one that will be moved there. Where `file`
// is empty, NoteFileForRestart has to follow once the file is there.
SystemError DeleteFileAtRestart(std::string_view path, std::string_view file);
// Schedules the replacement of a file in use. The new file may be written later; NoteFileForRestart
// has to follow then.
SystemError ReplaceFileAtRestart(std::string_view path, std::string_view newFile);
// Schedules a move to a name that is taken until the start, after the other changes of that name.
SystemError MoveFileAtRestart(std::string_view from, std::string_view to);

// Notes that the changes which wait for this name are meant for the file that has it now.
SystemError NoteFileForRestart(std::string_view path);

// Cancels the changes that wait for the name, and deletes the new file that was to get it. False
// when there were none.
bool CancelRestartOperations(std::string_view path);

// The present path of the file that will have this name after the next start. That is another path
// while a replacement waits, or a file that was set aside is to return. Empty when no file will
// have the name.
std::string FileAfterRestart(const std::string& path);

// The path of the file that this one is to replace at the next start; empty when this one is to be
// deleted. Nothing when neither is scheduled.
std::optional<std::string> RestartTargetOf(std::string_view source);

// Whether a change waits for any file or folder in this folder.
bool HasRestartOperationIn(std::string_view folder);

// Applies the changes of both lists, as a start of the machine does. A change that fails, as for a
// file in use, stays listed, and so does the deletion of that file's folder.
void ApplyRestartOperations();

}  // namespace dorwin
