#include "connection_lock.h"

#include <chrono>
#include <map>
#include <utility>

#include "krv_exception.h"

namespace krv {
namespace {

// What threads wait for that have waited for a moment.
struct TLongWaits {
  std::mutex mutex;
  std::map<int, const TKRVConnectionLock*> awaited;
};

class TLongWait {
 public:
  TLongWait(int thread, const TKRVConnectionLock& connection)
      : all_(OfThisProcess<TLongWaits>()), thread_(thread) {
    const std::lock_guard guard(all_.mutex);
    all_.awaited.emplace(thread, &connection);
  }
  ~TLongWait() {
    const std::lock_guard guard(all_.mutex);
    all_.awaited.erase(thread_);
  }
  TLongWait(const TLongWait&) = delete;

 private:
  TLongWaits& all_;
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

}  // namespace

void RequireNoWaitOf(int thread) {
  TLongWaits& all = OfThisProcess<TLongWaits>();
  const std::lock_guard guard(all.mutex);
  for (size_t i = 0; i < all.awaited.size(); ++i) {
    const auto wait = all.awaited.find(thread);
    if (wait == all.awaited.end()) return;
    thread = wait->second->Holder();
    if (thread == ThisThread())
      throw EKRVException(errors::ConnectionsInCircle,
                          "Threads of this program wait for each other's connections: this one has "
                          "to give up");
  }
}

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

}  // namespace krv
