// Work that is better not left half done, though the user presses Ctrl-C or closes the terminal:
// while an object of this class lives, its thread isn't interrupted by signals that ask a program to
// end, or to stop. They have their effect afterwards. In a process with several threads, another one
// may get them at once.
#pragma once

#include <csignal>
#include <initializer_list>

namespace platform {
inline namespace quennel {

class TerminationDelay {
 public:
  TerminationDelay() {
    sigset_t delayed;
    sigemptyset(&delayed);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP, SIGQUIT, SIGTSTP})
      sigaddset(&delayed, signal);
    pthread_sigmask(SIG_BLOCK, &delayed, &before_);
  }
  ~TerminationDelay() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
  TerminationDelay(const TerminationDelay&) = delete;
  TerminationDelay& operator=(const TerminationDelay&) = delete;

 private:
  sigset_t before_;  // what the thread blocked
};

}  // namespace quennel
}  // namespace platform
