// printf into a string of any length.
#pragma once

#include <cstdarg>
#include <string>

namespace kvx {

[[gnu::format(printf, 1, 0)]] std::string FormatText(const char* format, std::va_list arguments);
[[gnu::format(printf, 1, 2)]] std::string FormatText(const char* format, ...);

}  // namespace kvx
