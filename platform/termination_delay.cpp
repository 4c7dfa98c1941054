// An only thread blocks the signals. Where there are more, the system would give them to another
// one. So a handler stands in for those of the process: it notes the signal, and the end of the last
// delay sends it once more.
//
// Another thread may read the stand-in as the current handler and set it again later. Then it is
// called without a delay, and gives place to the handler that it stood for.
//
// Threads that work by turns without a pause could delay a signal for good. So once it has come, a
// thread that begins waits until the others are done and the signal has been sent.

#include "termination_delay.h"

#include <sys/single_threaded.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <cstring>
#include <initializer_list>
#include <mutex>
#include <utility>

namespace platform {
namespace {

using Action = struct sigaction;

// What the process has set, for the stand-in to read at any time. So none is ever changed or freed;
// a program has few.
struct KnownAction {
  const Action action;
  const KnownAction* const next;
};

struct DelayedSignal {
  const int number;
  bool isReplaced = false;
  const KnownAction* known = nullptr;
  std::atomic<const Action*> own = nullptr;  // one of these

  enum Note { None, BeingWritten, Complete, BeingSent };
  std::atomic<Note> note = None;
  siginfo_t info = {};
  pid_t thread = 0;  // that another one sent it to; 0: the process
};

std::mutex mutex;  // for all but what the stand-in uses
// Never destroyed: the program may end while threads wait.
std::condition_variable& delaysEnded = *new std::condition_variable;
int delays = 0;
thread_local int delaysOfThread = 0;
std::atomic<pid_t> delayedProcess = 0;  // a child doesn't inherit the delay, only the handlers
constinit DelayedSignal signals[] = {{SIGINT}, {SIGTERM}, {SIGHUP}};  // each costs two system calls

void StandIn(int number, siginfo_t* info, void*);

bool IsStandIn(const Action& action) {
  return (action.sa_flags & SA_SIGINFO) && action.sa_sigaction == StandIn;
}

bool IsSame(const Action& a, const Action& b) {
  constexpr size_t kMaskSize = 8;  // the system fills in no more
  return a.sa_flags == b.sa_flags && a.sa_handler == b.sa_handler &&
         std::memcmp(&a.sa_mask, &b.sa_mask, kMaskSize) == 0;
}

const Action* Keep(DelayedSignal& signal, const Action& action) {
  for (const KnownAction* known = signal.known; known; known = known->next)
    if (IsSame(known->action, action)) return &known->action;
  signal.known = new KnownAction{action, signal.known};
  return &signal.known->action;
}

bool IsIgnored(const Action& action) {
  return !(action.sa_flags & SA_SIGINFO) && action.sa_handler == SIG_IGN;
}

void Replace(DelayedSignal& signal) {
  Action standIn = {}, before;
  // An ignored signal stays so all the time: a program that another thread starts inherits that.
  if (!signal.isReplaced && sigaction(signal.number, nullptr, &before) == 0 && IsIgnored(before))
    return;
  standIn.sa_sigaction = StandIn;
  standIn.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
  sigaction(signal.number, &standIn, &before);
  signal.isReplaced = !IsIgnored(before);
  if (!signal.isReplaced)
    sigaction(signal.number, &before, nullptr);
  else if (!IsStandIn(before))
    signal.own = Keep(signal, before);
}

// Unless the process has set another handler since.
void PutBack(const DelayedSignal& signal) {
  Action current;
  sigaction(signal.number, signal.own, &current);
  if (!IsStandIn(current)) sigaction(signal.number, &current, nullptr);
}

// Whether there is a signal to send, and nobody else does.
bool TakeNote(DelayedSignal& signal) {
  auto complete = DelayedSignal::Complete;
  return signal.note.compare_exchange_strong(complete, DelayedSignal::BeingSent);
}

void Send(DelayedSignal& signal) {
  siginfo_t info = signal.info;
  const pid_t thread = signal.thread;
  signal.note = DelayedSignal::None;
  info.si_code = SI_QUEUE;  // the only one with which it may name its first sender
  if (thread != 0)
    syscall(SYS_rt_tgsigqueueinfo, getpid(), thread, signal.number, &info);
  else
    syscall(SYS_rt_sigqueueinfo, getpid(), signal.number, &info);
}

void StandIn(int number, siginfo_t* info, void*) {
  const int error = errno;
  for (DelayedSignal& signal : signals) {
    if (signal.number != number) continue;
    // Of several that come before one has its effect, the system too keeps the first.
    auto none = DelayedSignal::None;
    if (signal.note.compare_exchange_strong(none, DelayedSignal::BeingWritten)) {
      signal.info = *info;
      signal.thread = info->si_code == SI_TKILL ? static_cast<pid_t>(syscall(SYS_gettid)) : 0;
      signal.note = DelayedSignal::Complete;
    }
    if (delayedProcess == getpid() || !TakeNote(signal)) continue;
    PutBack(signal);
    Send(signal);
  }
  errno = error;
}

bool IsNoted(const DelayedSignal& signal) { return signal.note != DelayedSignal::None; }

// A child has only the thread that made it, and none of the signals.
void TakeOverInChild() {
  const bool wasDelayed = std::exchange(delays, delaysOfThread) > 0;
  delayedProcess = delays > 0 ? getpid() : 0;
  for (DelayedSignal& signal : signals) {
    if (wasDelayed && delays == 0 && signal.isReplaced) PutBack(signal);
    signal.note = DelayedSignal::None;
  }
  mutex.unlock();
}

}  // namespace

TerminationDelay::TerminationDelay() : isOnlyThread_(__libc_single_threaded) {
  if (isOnlyThread_) {
    sigset_t delayed;
    sigemptyset(&delayed);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP, SIGQUIT, SIGTSTP})
      sigaddset(&delayed, signal);
    pthread_sigmask(SIG_BLOCK, &delayed, &before_);
    return;
  }
  [[maybe_unused]] static const int forks =
      pthread_atfork([] { mutex.lock(); }, [] { mutex.unlock(); }, TakeOverInChild);
  std::unique_lock guard(mutex);
  if (delaysOfThread++ == 0)
    delaysEnded.wait(guard, [] { return delays == 0 || std::ranges::none_of(signals, IsNoted); });
  if (delays++ > 0) return;
  delayedProcess = getpid();
  for (DelayedSignal& signal : signals) Replace(signal);
}

TerminationDelay::~TerminationDelay() {
  if (isOnlyThread_) {
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    return;
  }
  {
    const std::lock_guard guard(mutex);
    --delaysOfThread;
    if (--delays > 0) return;
    for (const DelayedSignal& signal : signals)
      if (signal.isReplaced) PutBack(signal);
    delayedProcess = 0;
  }
  // Without the lock: a handler may end the program, which closes its files first.
  for (DelayedSignal& signal : signals)
    if (TakeNote(signal)) Send(signal);
  delaysEnded.notify_all();
}

}  // namespace platform
