#include "termination_delay.h"

#include <initializer_list>

namespace platform {

TerminationDelay::TerminationDelay() {
  sigset_t delayed;
  sigemptyset(&delayed);
  for (const int signal : {SIGINT, SIGTERM, SIGHUP, SIGQUIT, SIGTSTP}) sigaddset(&delayed, signal);
  pthread_sigmask(SIG_BLOCK, &delayed, &before_);
}

TerminationDelay::~TerminationDelay() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

}  // namespace platform
