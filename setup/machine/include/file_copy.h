// Replaces files atomically: even after a power failure, the target has its old content or the
// whole new one. A new file is written beside the target, gets its time and mode, reaches the disk,
// and then takes the target's name in one step.
#pragma once

#include <string>
#include <string_view>

#include "system_error_code.h"

namespace dorwin {

// The suffix of an unfinished copy, after the target's name. It is always the same, so that the
// next run replaces what a killed one left.
inline constexpr char kUnfinishedCopy[] = ".part";

enum class CopyMode {
  Plain,
  Expanded,        // a compressed source (szdd.h) is expanded
  PrivateProgram,  // mode 0700
};

enum class CopyResult { Done, SourceUnreadable, TargetRefused, Failed };

// The source must be a regular file. The copy keeps its modification time and execute bits, is
// writable by its owner and never set-id. A target in use is replaced, a read-only one refused.
// Copying a file onto itself is done at once. After a failure the target is as it was.
CopyResult CopyFile(std::string_view source, std::string_view target,
                    CopyMode mode = CopyMode::Plain);

// Writes a text in the same way. Nothing but a regular file is replaced.
SystemError WriteWholeFile(std::string_view target, std::string_view text);

// The digest of the copy that CopyFile would make in this mode: checksum and size, without blanks.
// Empty when the file can't be read.
std::string CopyDigest(std::string_view source, CopyMode mode = CopyMode::Plain);
// The same for a text.
std::string TextDigest(std::string_view text);

}  // namespace dorwin
