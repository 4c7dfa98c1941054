// For tests of windows: an X server of its own (Xvfb) that lives as long as the object.
#pragma once

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <string>

namespace platform {

class TestDisplay {
 public:
  // Returns once the server takes connections. It picks a free number itself.
  explicit TestDisplay(const std::string& size = "1280x1024") {
    const std::string screen = size + "x24";
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return;
    posix_spawn_file_actions_t streams;
    posix_spawn_file_actions_init(&streams);
    posix_spawn_file_actions_adddup2(&streams, ends[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&streams, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    // The server ends with this process, even if that is killed.
    const char* const words[] = {"setpriv", "--pdeathsig", "TERM",    "Xvfb", "-displayfd",
                                 "1",       "-noreset",    "-screen", "0",    screen.c_str(),
                                 nullptr};
    if (posix_spawnp(&server_, words[0], &streams, nullptr, const_cast<char* const*>(words),
                     environ) != 0)
      server_ = 0;
    posix_spawn_file_actions_destroy(&streams);
    close(ends[1]);
    for (char digit; read(ends[0], &digit, 1) == 1 && digit != '\n';) number_ += digit;
    close(ends[0]);
  }
  TestDisplay(const TestDisplay&) = delete;
  TestDisplay& operator=(const TestDisplay&) = delete;
  ~TestDisplay() {
    if (server_ != 0 && kill(server_, SIGTERM) == 0) waitpid(server_, nullptr, 0);
  }

  // False when Xvfb is missing or didn't start.
  explicit operator bool() const { return !number_.empty(); }
  // The value for $DISPLAY.
  std::string Name() const { return ':' + number_; }

  // Presses keys, named as xdotool names them ("Tab Return"). False when that program is missing.
  bool Type(const std::string& keys) const {
    return Xdotool(keys.empty() ? "version" : "key " + keys);
  }

  // Runs commands of xdotool ("mousemove 5 5 click 1"). The server has their events when it
  // returns.
  bool Xdotool(const std::string& commands) const {
    return std::system(
               ("DISPLAY=" + Name() + " xdotool " + commands + " >/dev/null 2>&1").c_str()) == 0;
  }

 private:
  pid_t server_ = 0;
  std::string number_;
};

}  // namespace platform
