#include "connection_lock.h"

#include <pthread.h>
#include <unistd.h>

#include <chrono>
#include <map>
#include <set>
#include <utility>

#include "krv_exception.h"

namespace krv {
namespace {

// The threads of this process that have used a database, until they end. The kernel has them a little
// longer: for it, one may outlive its join().
struct TThreads {
  std::mutex mutex;
  std::set<int> living;
  std::map<int, const TKRVConnectionLock*> awaited;  // by those that have waited for a moment
};
TThreads* threads = nullptr;

struct TThreadEnd {
  ~TThreadEnd() {
    const std::lock_guard guard(threads->mutex);
    threads->living.erase(forks::thread);
  }
};

class TLongWait {
 public:
  TLongWait(int thread, const TKRVConnectionLock& connection) : thread_(thread) {
    const std::lock_guard guard(threads->mutex);
    threads->awaited.emplace(thread, &connection);
  }
  ~TLongWait() {
    const std::lock_guard guard(threads->mutex);
    threads->awaited.erase(thread_);
  }
  TLongWait(const TLongWait&) = delete;

 private:
  const int thread_;
};

class Count {
 public:
  explicit Count(std::atomic<int>& count) : count_(count) { ++count_; }
  ~Count() { --count_; }
  Count(const Count&) = delete;

 private:
  std::atomic<int>& count_;
};

// The only thread of the new process is the one that forked. Others may have held the mutex.
void BeginProcess() {
  ++forks::count;
  forks::thread = 0;
  KeepForever(threads);
  threads = new TThreads;
}

int Generation() {
  static const int isWatched =
      (threads = new TThreads, pthread_atfork(nullptr, nullptr, BeginProcess));
  static_cast<void>(isWatched);
  return forks::count;
}

}  // namespace

int BeginThread() {
  Generation();
  const int thread = gettid();
  {
    const std::lock_guard guard(threads->mutex);
    threads->living.insert(thread);
  }
  static thread_local const TThreadEnd end;
  return thread;
}

bool IsThreadAlive(int thread) {
  if (!threads) return false;
  const std::lock_guard guard(threads->mutex);
  return threads->living.contains(thread);
}

void RequireNoWaitOf(int thread) {
  if (!threads) return;
  const std::lock_guard guard(threads->mutex);
  for (size_t i = 0; i < threads->awaited.size(); ++i) {
    const auto wait = threads->awaited.find(thread);
    if (wait == threads->awaited.end()) return;
    thread = wait->second->Holder();
    if (thread == ThisThread())
      throw EKRVException(errors::ConnectionsInCircle,
                          "Threads of this program wait for each other's connections: this one has "
                          "to give up");
  }
}

// Where checkers of memory find it.
void KeepForever(void* object) {
  static std::vector<void*>& kept = *new std::vector<void*>;
  kept.push_back(object);
}

TKRVConnectionLock::TKRVConnectionLock() : generation_(Generation()) {}

void TKRVConnectionLock::Refuse() {
  throw EKRVException(errors::ConnectionInherited,
                      "This connection belongs to the process that forked this one. Open the "
                      "database anew, after forking");
}

bool TKRVConnectionLock::try_lock() {
  if (IsInherited()) return false;
  const int thread = ThisThread();
  if (holder_.load(std::memory_order_relaxed) != thread && !TryToTake(thread)) return false;
  ++depth_;
  return true;
}

// One who begins to wait just now may miss the call, and looks again after a moment. That is cheaper than
// making sure with each unlock.
void TKRVConnectionLock::WakeNext() {
  const std::lock_guard guard(mutex_);
  isFree_.notify_one();
}

bool TKRVConnectionLock::Leave() {
  if (depth_ > 1) return false;
  unlock();
  return true;
}

// A thread that takes the connection again and again mostly has it when another one wakes up. So once
// somebody has waited for a moment, whoever comes waits too.
void TKRVConnectionLock::Await(int thread, bool mayGiveUp) {
  constexpr auto kMoment = std::chrono::microseconds(200);
  std::unique_lock lock(mutex_);
  const Count waiting(waiting_);
  const auto isTaken = [&] { return TryToTake(thread); };
  if (impatient_ > 0)
    isFree_.wait_for(lock, kMoment);
  else if (isFree_.wait_for(lock, kMoment, isTaken))
    return;
  const Count impatient(impatient_);
  const TLongWait wait(thread, *this);
  do {
    if (mayGiveUp) RequireNoWaitOf(Holder());
  } while (!isFree_.wait_for(lock, 20 * kMoment, isTaken));
}

bool TKRVHeldConnections::TryToAdd(std::shared_ptr<TKRVConnectionLock> connection) {
  if (!connection->try_lock()) return false;
  first_ ? others_.push_back(std::move(connection)) : void(first_ = std::move(connection));
  return true;
}

}  // namespace krv
