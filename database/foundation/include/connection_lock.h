// Threads that share a connection take turns with it: each statement, and each call of a data set, has
// it for itself. And connections belong to the process that opened them: one that was forked off has
// copies in its memory, but both would write to the same file under the same locks.
#pragma once

#include <pthread.h>
#include <sys/single_threaded.h>

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace krv {

namespace forks {
inline constinit int count = 0;                // that lie behind this process
inline constinit thread_local int thread = 0;  // see ThisThread
}  // namespace forks

int BeginThread();  // for ThisThread
// A number that no other living thread has.
inline int ThisThread() {
  if (forks::thread == 0) forks::thread = BeginThread();
  return forks::thread;
}
bool IsThreadAlive(int thread);  // one that knows its number by ThisThread
// Before this thread waits for what another one has: ConnectionsInCircle when that waits for a connection of
// this one.
void RequireNoWaitOf(int thread);

// Nests. Who waits gets a turn soon, also beside a thread that does nothing else.
//
// It is taken before the locks of the sessions, of the list of databases and of a database: who has one
// of those never waits for a connection.
class TKRVConnectionLock {
 public:
  TKRVConnectionLock();

  // ConnectionInherited in a process that was forked off since; ConnectionsInCircle when threads wait
  // for each other's connections, unless this one must not give up.
  void lock(bool mayGiveUp = true) {
    if (IsInherited()) Refuse();
    const int thread = ThisThread();
    if (holder_.load(std::memory_order_relaxed) != thread &&
        (impatient_.load(std::memory_order_relaxed) > 0 || !TryToTake(thread))) {
      Await(thread, mayGiveUp);
    }
    ++depth_;
  }
  bool try_lock();  // false also for an inherited one
  void unlock() {
    if (IsInherited() || --depth_ > 0) return;
    holder_.store(0, std::memory_order_release);
    if (waiting_.load(std::memory_order_relaxed) > 0) WakeNext();
  }

  // Lets others have a turn, unless an operation around this one needs it to itself: false then.
  bool Leave();
  void Return() { lock(false); }

  bool IsInherited() const { return generation_ != forks::count; }
  void RequireOwn() const {  // ConnectionInherited
    if (IsInherited()) Refuse();
  }

  int Holder() const { return holder_.load(std::memory_order_relaxed); }  // 0: nobody

 private:
  bool TryToTake(int thread) {
    int nobody = 0;
    if (__libc_single_threaded && holder_.load(std::memory_order_relaxed) == nobody) {
      holder_.store(thread, std::memory_order_relaxed);
      return true;
    }
    return holder_.compare_exchange_strong(nobody, thread, std::memory_order_acquire,
                                           std::memory_order_relaxed);
  }
  [[noreturn]] static void Refuse();
  void WakeNext();
  void Await(int thread, bool mayGiveUp);

  std::atomic<int> holder_ = 0;  // see ThisThread
  int depth_ = 0;
  const int generation_;

  std::atomic<int> waiting_ = 0, impatient_ = 0;  // threads; the second for more than a moment
  std::mutex mutex_;
  std::condition_variable isFree_;
};

// The connections that one operation holds until it ends.
class TKRVHeldConnections {
 public:
  explicit TKRVHeldConnections(bool mayGiveUp = true) : mayGiveUp_(mayGiveUp) {}
  ~TKRVHeldConnections() { Release(); }
  TKRVHeldConnections(const TKRVHeldConnections&) = delete;
  TKRVHeldConnections& operator=(const TKRVHeldConnections&) = delete;

  void Add(std::shared_ptr<TKRVConnectionLock> connection) {  // waits for it
    connection->lock(mayGiveUp_);
    first_ ? others_.push_back(std::move(connection)) : void(first_ = std::move(connection));
  }
  bool TryToAdd(std::shared_ptr<TKRVConnectionLock> connection);  // false: another thread has it
  void Release() {
    for (; !others_.empty(); others_.pop_back()) others_.back()->unlock();
    if (first_) std::exchange(first_, nullptr)->unlock();
  }

 private:
  const bool mayGiveUp_;
  std::shared_ptr<TKRVConnectionLock> first_;
  std::vector<std::shared_ptr<TKRVConnectionLock>> others_;  // there are hardly ever any
};

// For what a process has inherited from the one that forked it: it stays in memory, and its destructor
// never runs.
void KeepForever(void* object);
// What all threads of a process share, and sessions still find that end with it: it is never destroyed. A
// process that was forked off begins with a new one, whatever other threads were doing to the old one.
template <class T>
T& OfThisProcess() {
  static T* object = nullptr;
  static const int isWatched = (object = new T, pthread_atfork(nullptr, nullptr, [] {
                                  KeepForever(object);
                                  object = new T;
                                }));
  static_cast<void>(isWatched);
  return *object;
}
template <class T>
void LeaveToOtherProcess(std::unique_ptr<T>& owned) {
  if (owned) KeepForever(owned.release());
}

}  // namespace krv
