// Work that must not be left half done, though the user presses Ctrl-C or closes the terminal:
// while an object of this class lives, the process isn't ended by signals that ask for it, nor are
// its handlers for them called. They have their effect afterwards. In a process with one thread,
// SIGQUIT and Ctrl-Z wait as well.
//
// Handlers that the program sets meanwhile stay, and get their signals from then on. Signals that
// it ignores are none of this class's business.
#pragma once

#include <csignal>

namespace platform {

class TerminationDelay {
 public:
  TerminationDelay();
  ~TerminationDelay();
  TerminationDelay(const TerminationDelay&) = delete;
  TerminationDelay& operator=(const TerminationDelay&) = delete;

 private:
  const bool isOnlyThread_;
  sigset_t before_;  // what it blocked
};

}  // namespace platform
