/*
 * Formats a script, has the host's window evaluate it and logs what fails, and quotes texts so
 * that each stands in a script as one word.
 */
#include "messenger.h"

#include <cstdarg>

#include "format_text.h"
#include "log.h"

namespace kvx {

int kvxMessenger::Send(const char* format, ...) const {
  // The same result as for a script that succeeded.
  if (!window_) return 0;
  std::va_list arguments;
  va_start(arguments, format);
  const std::string script = FormatText(format, arguments);
  va_end(arguments);

  const ScriptHost::Result result = window_->Evaluate(script);
  if (result.code != 0) {
    LogPrintf("kvxMessenger::bad message %s returned:%s", script.c_str(), result.text.c_str());
  }
  return result.code;
}

std::string ScriptWord(std::string_view text) {
  // Inside braces everything stands for itself, except braces without a partner and backslashes.
  int depth = 0;
  bool plain = true;
  for (const char c : text) {
    if (c == '{') ++depth;
    // The depth falls below 0 where a brace closes before any opens, as in "} {", although the
    // count ends at 0 again.
    if (c == '}' && --depth < 0) plain = false;
    if (c == '\\') plain = false;
  }
  std::string word;
  if (plain && depth == 0) return word.append("{").append(text).append("}");

  for (const char c : text) {
    if (c == '\n') {
      word += "\\n";
      continue;
    }
    if (std::string_view("{}[]$\"\\; \t\r#").find(c) != std::string_view::npos) word += '\\';
    word += c;
  }
  return word;
}

}  // namespace kvx
