// Questions and progress on the controlling terminal, /dev/tty.

#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>

#include "dialogs.h"
#include "format_text.h"

namespace krv {

namespace {

// Work that ends within this time, or has come half way by then, isn't worth a word.
constexpr auto kPatience = std::chrono::milliseconds(500);

constexpr char kInterrupt = 3;

// Typed characters don't show while this object lives.
class HiddenInput {
 public:
  explicit HiddenInput(int terminal) : terminal_(terminal) {
    if (tcgetattr(terminal_, &before_) != 0) return;
    termios hidden = before_;
    // An interrupt would leave the terminal without echo: meanwhile it is a character that ends the
    // line.
    hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO | ISIG);
    hidden.c_cc[VEOL] = kInterrupt;
    changed_ = tcsetattr(terminal_, TCSAFLUSH, &hidden) == 0;
  }
  ~HiddenInput() {
    if (changed_) tcsetattr(terminal_, TCSAFLUSH, &before_);
  }
  HiddenInput(const HiddenInput&) = delete;

 private:
  int terminal_;
  termios before_{};
  bool changed_ = false;
};

class TerminalDialogs : public TKRVDialogs {
 public:
  explicit TerminalDialogs(int terminal) : terminal_(terminal) {}
  ~TerminalDialogs() override { close(terminal_); }

  std::optional<std::string> AskPassword(std::string_view fileName) override {
    Print(FormatText("Password for %s: ", {fileName}));
    std::optional<std::string> password;
    {
      const HiddenInput hidden(terminal_);
      password = ReadLine();
    }
    Print("\n");
    // Enter alone gives up, as an interrupt does.
    if (!password || password->empty() || password->ends_with(kInterrupt)) return {};
    return password;
  }

  bool Confirm(std::string_view question) override {
    Print(FormatText("%s [y/N] ", {question}));
    const auto answer = ReadLine();
    return answer && (answer->starts_with('y') || answer->starts_with('Y'));
  }

  void ShowMessage(std::string_view text) override { Print(FormatText("%s\n", {text})); }

  void StartWait(std::string_view message) override {
    message_ = message;
    start_ = std::chrono::steady_clock::now();
    shown_ = -1;
  }

  bool ShowProgress(int percent) override {
    const bool worthIt =
        shown_ >= 0 || (percent <= 50 && std::chrono::steady_clock::now() - start_ > kPatience);
    if (worthIt && percent != shown_) {
      Print(FormatText("\r%s %d%%", {message_, percent}));
      shown_ = percent;
    }
    return true;
  }

  void StopWait() override {
    if (shown_ >= 0) Print("\n");
    shown_ = -1;
  }

 private:
  void Print(std::string_view text) {
    while (!text.empty()) {
      const ssize_t count = write(terminal_, text.data(), text.size());
      if (count <= 0) return;
      text.remove_prefix(static_cast<size_t>(count));
    }
  }

  std::optional<std::string> ReadLine() {
    std::string line;
    char c;
    while (read(terminal_, &c, 1) == 1) {
      if (c == '\n') return line;
      line += c;
      if (c == kInterrupt) return line;
    }
    return {};
  }

  int terminal_;
  std::string message_;
  std::chrono::steady_clock::time_point start_;
  int shown_ = -1;  // per cent; -1: nothing yet
};

}  // namespace

std::unique_ptr<TKRVDialogs> MakeTerminalDialogs() {
  const int terminal = open("/dev/tty", O_RDWR | O_CLOEXEC);
  if (terminal < 0) return std::make_unique<TKRVDialogs>();
  return std::make_unique<TerminalDialogs>(terminal);
}

}  // namespace krv
