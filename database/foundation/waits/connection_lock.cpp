#include "connection_lock.h"

#include <chrono>

#include "krv_exception.h"
#include "native_errors.h"
#include "thread_waits.h"

namespace krv {
namespace {

class Count {
 public:
  explicit Count(std::atomic<int>& count) : count_(count) { ++count_; }
  ~Count() { --count_; }
  Count(const Count&) = delete;

 private:
  std::atomic<int>& count_;
};

}  // namespace

void TKRVConnectionLock::Refuse() {
  throw EKRVException(errors::ConnectionInherited,
                      "This connection belongs to the process that forked this one. Open the "
                      "database anew, after forking");
}

bool TKRVConnectionLock::try_lock() {
  if (IsInherited()) return false;
  const int thread = ThisThread();
  if (holder_.load(std::memory_order_relaxed) != thread && !TryToTake(thread)) return false;
  if (depth_++ == 0) kind_.Taken(true);
  return true;
}

// A thread that is just beginning to wait may miss this notification. It looks again after a moment, which is cheaper
// than excluding that in each unlock.
void TKRVConnectionLock::WakeNext() {
  const std::lock_guard guard(mutex_);
  isFree_.notify_one();
}

bool TKRVConnectionLock::Leave() {
  if (depth_ > 1) return false;
  unlock();
  return true;
}

// Fairness: a thread that takes the connection again and again would mostly have it when a waiting one wakes up. So
// once a thread has waited for a moment, all newcomers queue up too.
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
  const struct WaitEnd {
    ~WaitEnd() { TKRVThreadWaits::End(); }
  } end;
  using enum TKRVWaitOrder::Kind;
  do {
    const auto answer =
        TKRVThreadWaits::Await(mayGiveUp ? Connection : MustGoOn, {TKRVHolder::Thread(Holder())});
    if (mayGiveUp && answer == TKRVThreadWaits::Answer::IsInCircle)
      throw EKRVException(errors::ConnectionsInCircle,
                          "Threads of this program wait for each other's connections: this one has "
                          "to give up");
  } while (!isFree_.wait_for(lock, 20 * kMoment, isTaken));
}

}  // namespace krv
