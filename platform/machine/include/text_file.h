// The small text files of the machine, read and replaced whole. Paths are host paths.
#pragma once

#include <string>
#include <string_view>
#include <system_error>

namespace platform {

// A missing file reads as empty; anything but a regular file is an error.
std::error_code ReadTextFile(const std::string& path, std::string& text);

// Writes beside the file and renames, so that a reader, or a kill, never meets half of it. An
// existing file keeps its mode; one that its owner may not write is refused.
std::error_code ReplaceTextFile(const std::string& path, std::string_view text);

// Takes the next line off the text and returns it without its LF or CR LF.
std::string_view TakeLine(std::string_view& text);

// The text without blanks and tabs at its ends.
std::string_view Trimmed(std::string_view text);

inline constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

}  // namespace platform
