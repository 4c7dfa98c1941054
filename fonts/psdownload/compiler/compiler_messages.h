// The compiler's warnings and errors. The formats are those of FormatText.
#pragma once

#include <string_view>
#include <utility>

#include "font_compiler.h"
#include "postscript_text.h"

namespace kerjet {

class CompilerMessages {
 public:
  explicit CompilerMessages(FontCompilerCallbacks callbacks = {})
      : callbacks_(std::move(callbacks)) {}

  void BeginFile(std::string_view name) {
    fileName_ = name;
    headerSent_ = false;
  }

  bool Wanted() const { return callbacks_.message != nullptr; }
  void Send(MessageLevel level, std::string_view text) const {
    if (Wanted()) callbacks_.message(level, text);
  }

  // The first of these messages about a file follows a line with its name.
  template <typename... Arguments>
  void ParseWarning(std::string_view format, const Arguments&... arguments) {
    SendAboutFile(MSG_WARNING, FormatText(format, arguments...));
  }
  template <typename... Arguments>
  [[noreturn]] void ParseFatal(std::string_view format, const Arguments&... arguments) {
    SendAboutFile(MSG_FATAL, FormatText(format, arguments...));
    throw FontCompilerError();
  }

  // The message of CompilerFatal ends with the file's name.
  template <typename... Arguments>
  [[noreturn]] void CompilerFatal(std::string_view format, const Arguments&... arguments) {
    const String text = FormatText(format, arguments...);
    Send(MSG_FATAL, fileName_.empty() ? text : text + FormatText(" [%s]", fileName_));
    throw FontCompilerError();
  }

 private:
  void SendAboutFile(MessageLevel level, std::string_view text) {
    if (!fileName_.empty() && !std::exchange(headerSent_, true))
      Send(level, FormatText("--- %s", fileName_));
    Send(level, text);
  }

  FontCompilerCallbacks callbacks_;
  String fileName_;
  bool headerSent_ = false;
};

}  // namespace kerjet
