#include "recursive_lock.h"

#include <thread>
#include <utility>

#include "futex.h"

namespace krv {
namespace {

constexpr uint32_t kPatient = 1, kHurried = 2;  // bits by which the futex tells them apart
constexpr std::chrono::milliseconds kLongestKeeping{1};

}  // namespace

// To avoid deadlock, a thread that holds other RecursiveLocks releases them while it waits, then takes them all.
void RecursiveLock::Await(Purpose purpose) {
  if (held_) {
    Unlocked all;
    all.locks_[all.count_++] = {this, 0, 0};
  } else {
    Sleep(purpose);
    Link();
  }
}

// Sleeps until this thread has taken the lock. Others may still sleep, so its state becomes kAwaited, and the next
// release wakes one of them.
void RecursiveLock::Sleep(Purpose purpose) {
  using std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kPatience{2};
  const auto patientUntil = steady_clock::now() + kPatience;
  bool isHurried = false;
  ++sleepers_;
  if (Spin()) {
    --sleepers_;
    return;
  }
  while (state_.exchange(kAwaited) != kFree) {
    if (!isHurried && (purpose == Purpose::Change || steady_clock::now() >= patientUntil)) {
      isHurried = true;
      ++hurried_;
    }
    isHurried ? SleepWhile(state_, kAwaited, kHurried)
              : SleepWhile(state_, kAwaited, kPatient, patientUntil);
  }
  hurried_ -= isHurried;
  --sleepers_;
}

// The lock is mostly free again sooner than a thread could fall asleep and wake up. So one waiting thread may spin
// for that time, unless others are in a hurry. The caller tries the lock once more after a failure.
bool RecursiveLock::Spin() {
  using std::chrono::steady_clock;
  constexpr std::chrono::microseconds kLongest{20};
  static const bool hasOtherCores = std::thread::hardware_concurrency() > 1;
  if (!hasOtherCores || hurried_ > 0 || hasSpinner_.exchange(true)) return false;
  const auto end = steady_clock::now() + kLongest;
  bool isTaken = false;
  do {
    for (int looks = 0; looks < 50 && state_.load(std::memory_order_relaxed) != kFree; ++looks)
      __builtin_ia32_pause();
    isTaken = state_.load(std::memory_order_relaxed) == kFree && state_.exchange(kAwaited) == kFree;
  } while (!isTaken && steady_clock::now() < end);
  hasSpinner_ = false;
  return isTaken;
}

// When a thread spins, or a hurried one exists, no patient thread is woken: the other takes the lock, and wakes the
// next one when it releases it.
void RecursiveLock::WakeNext() {
  if (hurried_ > 0)
    WakeOne(state_, kHurried);
  else if (!hasSpinner_)
    WakeOne(state_, kHurried | kPatient);
}

// The algorithm of std::lock: block on one lock without holding the others, then only try these. When one of them is
// taken, release all and block on that.
void RecursiveLock::TakeTogether(std::span<const Held> locks) {
  for (size_t first = 0, other;; first = other) {
    if (!locks[first].lock->TryToTake()) locks[first].lock->Sleep();
    other = 0;
    while (other < locks.size() && (other == first || locks[other].lock->TryToTake())) ++other;
    if (other == locks.size()) return;
    if (first > other) locks[first].lock->Release();
    for (size_t taken = other; taken-- > 0;) locks[taken].lock->Release();
  }
}

void RecursiveLock::Unlink() {
  RecursiveLock* above = held_;
  while (above->next_ != this) above = above->next_;
  above->next_ = next_;
}

RecursiveLock::Unlocked::Unlocked() {
  while (held_ && count_ + 1 < locks_.size()) {
    RecursiveLock& lock = *held_;
    locks_[count_++] = {&lock, std::exchange(lock.depth_, 0), std::exchange(lock.kept_, 0)};
    lock.Leave();
  }
}

RecursiveLock::Unlocked::~Unlocked() {
  if (count_ > 0) TakeTogether(std::span(locks_).first(count_));
  while (count_ > 0) {
    const Held& held = locks_[--count_];
    held.lock->Link();
    held.lock->depth_ = held.depth;
    if (held.kept) held.lock->BeginKeeping();
  }
}

// Kept

RecursiveLock::Kept::Kept(RecursiveLock& lock, Purpose purpose)
    : lock_(lock.IsOwn() ? nullptr : &lock) {
  if (!lock_) return;
  lock_->Take(purpose);
  lock_->depth_ = 1;
  lock_->BeginKeeping();
}

RecursiveLock::Kept::~Kept() {
  if (lock_ && lock_->IsOwn() && std::exchange(lock_->kept_, 0)) lock_->unlock();
}

bool RecursiveLock::Kept::MayGoOn() const {
  return lock_ && lock_->IsOwn() && lock_->kept_ && lock_->sleepers_ == 0 &&
         !lock_->IsKeptFor(kLongestKeeping);
}

void RecursiveLock::BeginKeeping() {
  kept_ = 1;
  keptSince_ = std::chrono::steady_clock::now();
}

bool RecursiveLock::IsKeptFor(std::chrono::microseconds time) const {
  return std::chrono::steady_clock::now() - keptSince_ >= time;
}

void RecursiveLock::EndLongKeeping() {
  if (!IsKeptFor(kLongestKeeping)) return;
  kept_ = 0;
  unlock();
}

// Whether a Pause may release the lock: the thread has locked it once, and no other RecursiveLock. A Kept around this
// use prevents that only for a moment. After that the work is a long one, and the Kept is ended.
bool RecursiveLock::IsOnlyUse() {
  constexpr std::chrono::microseconds kMoment{200};
  if (held_ != this || next_ || depth_ - kept_ != 1) return false;
  if (kept_ && !IsKeptFor(kMoment)) return false;
  depth_ -= std::exchange(kept_, 0);
  return true;
}

bool RecursiveLock::GiveWay() {
  constexpr std::chrono::microseconds kTimeToWakeUp{50};
  if (sleepers_ == 0) return false;
  const Pause pause(*this);
  if (pause) std::this_thread::sleep_for(kTimeToWakeUp);
  return static_cast<bool>(pause);
}

}  // namespace krv
