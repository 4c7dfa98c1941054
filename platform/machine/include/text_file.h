// The small text files of the machine, as they are read. Paths are host paths.
#pragma once

#include <string>
#include <string_view>
#include <system_error>

namespace platform {

// A missing file reads as empty; anything but a regular file is an error.
std::error_code ReadTextFile(const std::string& path, std::string& text);

// Takes the next line off the text and returns it without its LF or CR LF.
std::string_view TakeLine(std::string_view& text);

// The text without blanks and tabs at its ends.
std::string_view Trimmed(std::string_view text);

// The content of a file in UTF-8, whatever encoding it was saved in: UTF-16 with a byte order mark, else each line in
// UTF-8 or, where it isn't valid UTF-8, in the code page 1252 of older editors.
std::string DecodeText(std::string_view bytes);

inline constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

}  // namespace platform
