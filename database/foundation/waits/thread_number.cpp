#include "thread_number.h"

#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <set>

#include "forks.h"
#include "program_end.h"

namespace krv {
namespace {

// The threads of this process that have used a database and haven't ended. The kernel's list isn't used: there, a
// thread may outlive its join().
struct TThreads {
  // In a forked process, only the forking thread goes on, and gets a new number.
  TThreads() { threads::number = 0; }

  std::mutex mutex;
  std::set<int> living;
};

struct TThreadEnd {
  ~TThreadEnd() {
    TThreads& all = OfThisProcess<TThreads>();
    const std::lock_guard guard(all.mutex);
    all.living.erase(threads::number);
  }
};

}  // namespace

int BeginThread() {
  const int thread = gettid();
  {
    TThreads& all = OfThisProcess<TThreads>();
    const std::lock_guard guard(all.mutex);
    all.living.insert(thread);
  }
  static thread_local const TThreadEnd end;
  return thread;
}

bool IsThreadAlive(int thread) {
  TThreads& all = OfThisProcess<TThreads>();
  const std::lock_guard guard(all.mutex);
  return all.living.contains(thread);
}

// exit() destroys the thread_local objects of its thread before the static ones.
bool IsProgramEnding() { return !IsThreadAlive(ThisThread()); }

bool AreOtherThreadsAlive() {
  const int own = ThisThread();
  TThreads& all = OfThisProcess<TThreads>();
  const std::lock_guard guard(all.mutex);
  return std::ranges::any_of(all.living, [own](int thread) { return thread != own; });
}

}  // namespace krv
