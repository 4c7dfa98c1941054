// For tests of Tk windows: a second wish on a test display, which evaluates scripts in the
// application under test through Tk's `send`.
#pragma once

#include <poll.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>

#include "test_display.h"

namespace platform {

class TestWish {
 public:
  // `application` is the name under which `send` finds it.
  TestWish(const TestDisplay& display, std::string application)
      : application_(std::move(application)) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return;
    posix_spawn_file_actions_t streams;
    posix_spawn_file_actions_init(&streams);
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO})
      posix_spawn_file_actions_adddup2(&streams, ends[1], stream);
    const std::string name = display.Name();
    const char* const words[] = {"wish8.6", "-display", name.c_str(), "-name", "driver", nullptr};
    if (posix_spawnp(&wish_, words[0], &streams, nullptr, const_cast<char* const*>(words), environ))
      wish_ = 0;
    posix_spawn_file_actions_destroy(&streams);
    close(ends[1]);
    socket_ = ends[0];
    Write("wm withdraw .; fconfigure stdout -encoding utf-8\n");
  }
  TestWish(const TestWish&) = delete;
  TestWish& operator=(const TestWish&) = delete;
  ~TestWish() {
    if (wish_ != 0 && kill(wish_, SIGKILL) == 0) waitpid(wish_, nullptr, 0);
    close(socket_);
  }

  // Asks by `send`, as `winfo interps` erases for good a name that is just being registered.
  bool IsApplicationThere() { return Send("expr 1") == "1"; }

  // Call this after the application was killed. Until the display forgets its window, a script for
  // the next application of that name could get lost there.
  void AwaitEnd() {
    for (int tries = 0;
         tries < 1000 && Run("expr {{" + application_ + "} in [winfo interps]}") != "0"; ++tries)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }

  // The result of a script in the application; "error: " and the message if it fails. Throws
  // std::runtime_error when no answer comes. The script may run in the middle of other work, if
  // that handles events.
  std::string Send(const std::string& script) {
    return Run("send {" + application_ + "} " + Quoted(script));
  }

  // Starts a script that may wait for the user, or close the window, and returns at once.
  void Post(const std::string& script) { Send("after 0 " + Quoted(script)); }

 private:
  // A Tcl word on one line that stands for any text.
  static std::string Quoted(const std::string& text) {
    std::string digits;
    for (const unsigned char byte : text)
      for (const int nibble : {byte >> 4, byte & 15}) digits += "0123456789abcdef"[nibble];
    return "[encoding convertfrom utf-8 [binary decode hex {" + digits + "}]]";
  }

  void Write(const std::string& line) { send(socket_, line.data(), line.size(), MSG_NOSIGNAL); }

  // Evaluates one line in the wish, whose answer ends with a zero byte.
  std::string Run(const std::string& line) {
    constexpr int kPatienceMs = 300'000;
    Write("if {[catch {" + line +
          "} r]} {set r \"error: $r\"}; puts -nonewline $r\\0; flush stdout\n");
    std::string answer;
    for (char byte;; answer += byte) {
      pollfd readable{socket_, POLLIN, 0};
      if (poll(&readable, 1, kPatienceMs) != 1 || read(socket_, &byte, 1) != 1)
        throw std::runtime_error("wish doesn't answer");
      if (byte == '\0') return answer;
    }
  }

  std::string application_;
  pid_t wish_ = 0;
  int socket_ = -1;
};

}  // namespace platform
