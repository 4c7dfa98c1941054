// Deletions and moves that wait for the machine's next start. NT keeps them in the registry, the
// 95/98 line in the [rename] section of WININIT.INI. Only paths on C: are ever touched.
//
// Both lists know files by name alone, and by the next start another program, the user or a new
// installation may have put another file there. So for each name the setup also notes which file it
// means. A change whose name has passed to another file is void: nothing here sees it any more, and the
// next start drops it. Whoever gives a name to a new file need not care what waited for the old one.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "system_error_code.h"

namespace dorwin {

inline constexpr char kWininitFile[] = "C:\\WINDOWS\\WININIT.INI";

// Deletes a file or an empty folder. Replaces what has waited for the name.
SystemError DeleteFileAtRestart(std::string_view path);
// For a name that is still to be taken: by `file`, or, where that is empty, by one that is noted later.
SystemError DeleteFileAtRestart(std::string_view path, std::string_view file);
// Puts a new file in the place of one that is in use. It may be written later, and is noted then.
SystemError ReplaceFileAtRestart(std::string_view path, std::string_view newFile);
// For a name that is free only then, after the other changes of that name.
SystemError MoveFileAtRestart(std::string_view from, std::string_view to);

// Notes that what waits for this name is meant for the file that has it now.
SystemError NoteFileForRestart(std::string_view path);

// Forgets what waits for the name, and deletes the new file that was to get it. False when nothing did.
bool CancelRestartOperations(std::string_view path);

// Where the file lies now that will have this name after the start: elsewhere while a replacement or a
// return waits. Empty when there will be none.
std::string FileAfterRestart(const std::string& path);

// The file that this one is to replace at the next start, empty when it is to be deleted then.
// Nothing when neither waits for it.
std::optional<std::string> RestartTargetOf(std::string_view source);

// Whether anything at all in this folder waits for the start.
bool HasRestartOperationIn(std::string_view folder);

// Does what a start of the machine does with both lists. What can't be done, as with a file in use,
// stays listed until it can, and so does the deletion of that file's folder.
void ApplyRestartOperations();

}  // namespace dorwin
