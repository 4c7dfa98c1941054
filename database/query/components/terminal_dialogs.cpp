// Questions and progress on the controlling terminal, /dev/tty.

#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <iterator>
#include <optional>

#include "dialogs.h"
#include "format_text.h"

namespace krv {

namespace {

// No progress is shown for work that ends within this time, or is half done by then.
constexpr auto kPatience = std::chrono::milliseconds(500);

constexpr char kInterrupt = 3;

// Scope guard that hides typed characters.
class HiddenInput {
 public:
  explicit HiddenInput(int terminal) : terminal_(terminal) {
    if (tcgetattr(terminal_, &before_) != 0) return;
    termios hidden = before_;
    // An interrupt would leave the terminal without echo. Meanwhile Ctrl+C is a character that ends
    // the line.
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

// Scope guard that defers terminating signals: one only asks the work to stop, so that it can roll
// back, and is delivered when the guard ends.
class HeldSignals {
 public:
  HeldSignals() {
    received = 0;
    struct sigaction hold {};
    hold.sa_handler = [](int signal) { received = signal; };
    hold.sa_flags = SA_RESTART;
    for (size_t i = 0; i < std::size(kSignals); ++i) {
      sigaction(kSignals[i], nullptr, &before_[i]);
      if (before_[i].sa_handler != SIG_IGN) sigaction(kSignals[i], &hold, nullptr);
    }
  }
  ~HeldSignals() {
    for (size_t i = 0; i < std::size(kSignals); ++i) sigaction(kSignals[i], &before_[i], nullptr);
    if (received) raise(received);
  }
  HeldSignals(const HeldSignals&) = delete;

  static bool IsAny() { return received != 0; }

 private:
  static constexpr int kSignals[] = {SIGINT, SIGTERM, SIGHUP};
  static inline volatile std::sig_atomic_t received = 0;
  struct sigaction before_[std::size(kSignals)];
};

// Without a terminal, progress isn't shown and every question is answered with no; standard error
// tells what was refused.
class TerminalDialogs : public TKRVDialogs {
 public:
  explicit TerminalDialogs(int terminal) : terminal_(terminal) {}
  ~TerminalDialogs() override {
    if (terminal_ >= 0) close(terminal_);
  }

  std::optional<std::string> AskPassword(std::string_view fileName) override {
    Print(FormatText("Database authentication: %s\nPassword: ", {fileName}));
    std::optional<std::string> password;
    {
      const HiddenInput hidden(terminal_);
      password = ReadLine();
    }
    Print("\n");
    if (password && password->ends_with(kInterrupt)) {
      raise(SIGINT);  // unless the program does something else then, it ends here
      return {};
    }
    if (!password || password->empty()) return {};  // Enter alone gives up
    return password;
  }

  bool Confirm(std::string_view question) override {
    if (terminal_ < 0) {
      const std::string text =
          FormatText("%s There is no terminal to answer on: no.\n", {question});
      std::fputs(text.c_str(), stderr);
      return false;
    }
    Print(FormatText("%s [y/N] ", {question}));
    const auto answer = ReadLine();
    return answer && (answer->starts_with('y') || answer->starts_with('Y'));
  }

  void ShowMessage(std::string_view text) override {
    const std::string line = FormatText("%s\n", {text});
    terminal_ < 0 ? void(std::fputs(line.c_str(), stderr)) : Print(line);
  }

  void StartWait(std::string_view message) override {
    message_ = message.empty() ? "Wait..." : message;
    start_ = std::chrono::steady_clock::now();
    shown_ = -1;
    signals_.emplace();
  }

  bool ShowProgress(int percent) override {
    const bool worthIt =
        shown_ >= 0 || (percent <= 50 && std::chrono::steady_clock::now() - start_ > kPatience);
    if (worthIt && percent != shown_) {
      if (shown_ < 0) Print("Please Wait... Ctrl+C: Abort. Ctrl+Z, then bg: Background Mode\n");
      Print(FormatText("\r%s %d%%", {message_, percent}));
      shown_ = percent;
    }
    return !HeldSignals::IsAny();
  }

  void StopWait() override {
    if (shown_ >= 0) Print("\n");
    shown_ = -1;
    signals_.reset();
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
  std::optional<HeldSignals> signals_;
};

}  // namespace

std::unique_ptr<TKRVDialogs> MakeTerminalDialogs() {
  return std::make_unique<TerminalDialogs>(open("/dev/tty", O_RDWR | O_CLOEXEC));
}

}  // namespace krv
