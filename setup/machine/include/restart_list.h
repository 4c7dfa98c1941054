// Deletions and moves that wait for the machine's next start. NT keeps them in the registry, the
// 95/98 line in the [rename] section of WININIT.INI. Only paths on C: are ever touched.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "system_error_code.h"

namespace dorwin {

inline constexpr char kWininitFile[] = "C:\\WINDOWS\\WININIT.INI";

// Adds a file or an empty folder to NT's list.
SystemError DeleteFileAtRestart(std::string_view path);
// Adds a file that is to take another name, in place of whatever has it then.
SystemError MoveFileAtRestart(std::string_view from, std::string_view to);

// Adds lines of the forms "NUL = path" and "target = source" to the end of the [rename] section.
// The file and the section are created where they are missing.
SystemError AddWininitLines(std::string_view lines);

// Takes from both lists whatever would delete or replace this file. False when nothing would.
bool CancelRestartOperations(std::string_view path);

// Whether anything at all in this folder waits for the start.
bool HasRestartOperationIn(std::string_view folder);

// The file that this one is to replace at the next start, empty when it is to be deleted then.
// Nothing when neither waits for it.
std::optional<std::string> RestartTargetOf(std::string_view source);

// The file that waits to take this one's name. Nothing when none does.
std::optional<std::string> ReplacementAtRestart(std::string_view path);

// Does what a start of the machine does with both lists. What can't be done, as with a file in use,
// stays listed until it can, and so does the deletion of that file's folder.
void ApplyRestartOperations();

}  // namespace dorwin
