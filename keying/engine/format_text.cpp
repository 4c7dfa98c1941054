/*
 * Formats printf-style arguments into a std::string by measuring first and writing second.
 */
#include "format_text.h"

#include <cstdio>

namespace kvx {

std::string FormatText(const char* format, std::va_list arguments) {
  std::va_list again;
  // The measuring call uses up `arguments`, so the writing call needs its own copy.
  va_copy(again, arguments);
  const int length = std::vsnprintf(nullptr, 0, format, arguments);
  // A negative length, which reports a failure, gives an empty string.
  std::string text(length > 0 ? length : 0, '\0');
  // The string keeps room for the terminator.
  std::vsnprintf(text.data(), text.size() + 1, format, again);
  va_end(again);
  return text;
}

std::string FormatText(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  std::string text = FormatText(format, arguments);
  va_end(arguments);
  return text;
}

}  // namespace kvx
