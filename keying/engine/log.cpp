/*
 * Appends formatted lines to a log file while logging is on, opening and closing it on each call.
 */
#include "log.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "format_text.h"

namespace kvx {

void LogPrintf(const char* format, ...) {
  if (!loggingEnabled) return;
  std::va_list arguments;
  va_start(arguments, format);
  const std::string text = FormatText(format, arguments);
  va_end(arguments);

  const char* path = std::getenv("KVX_LOG_FILE");
  const std::unique_ptr<FILE, int (*)(FILE*)> file(
      std::fopen(path ? path : "c:/kel_plugin.log", "a"), std::fclose);
  // Passed through %s, so that percent signs in the finished text stay as they are.
  if (file) std::fprintf(file.get(), "Logger::%s  \n", text.c_str());
}

}  // namespace kvx
