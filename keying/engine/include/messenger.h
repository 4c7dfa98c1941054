// kvxMessenger: the library updates its editing window by sending it lines of Tcl.
#pragma once

#include <string>
#include <string_view>

namespace kvx {

// The interface of a script interpreter. The shell implements it with Tcl, tests with a recorder.
class ScriptHost {
 public:
  struct Result {
    int code = 0;  // 0: success
    std::string text;
  };

  virtual ~ScriptHost() = default;
  virtual Result Evaluate(const std::string& script) = 0;
};

// Sends script to the window, and drops it when there is no window.
class kvxMessenger {
 public:
  explicit kvxMessenger(ScriptHost* window) : window_(window) {}

  bool HasWindow() const { return window_ != nullptr; }
  ScriptHost* GetWindow() const { return window_; }

  // Formats as printf does and evaluates the text. Returns the code of its result; failures are
  // logged. Texts from outside must be quoted by ScriptWord.
  [[gnu::format(printf, 2, 3)]] int Send(const char* format, ...) const;

 private:
  ScriptHost* window_;
};

// Quotes a text as one word of a script, so that nothing in it can end the word or run: {text}, or
// the text with backslashes where braces won't do.
std::string ScriptWord(std::string_view text);

}  // namespace kvx
