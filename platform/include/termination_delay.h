// Work that must not be left half done, though the user presses Ctrl-C or closes the terminal:
// while an object of this class lives, its thread isn't ended or stopped by signals that ask for
// it. They have their effect afterwards.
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
  sigset_t before_;
};

}  // namespace platform
