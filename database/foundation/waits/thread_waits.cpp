// The search of the wait-for graph is depth-first, from the holders of the lock that this thread wants. It skips
// waits that would have to give up before this one: their threads find the same cycle themselves.

#include "thread_waits.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <tuple>
#include <utility>

#include "forks.h"
#include "nap.h"
#include "thread_number.h"

namespace krv {
namespace {

using Clock = std::chrono::steady_clock;
using Kind = TKRVWaitOrder::Kind;

struct TWait {
  TKRVWaitOrder order;
  Clock::time_point begun, renewed;
  std::vector<TKRVHolder> holders;
  TKRVNap* nap;
  bool hasLocksInFiles = false;
  std::optional<Clock::time_point> forItselfSince = {}, inCircleSince = {};
};

struct TState {
  std::mutex mutex;
  std::map<int, TWait> waits;  // by thread
  std::vector<TKRVSharedWaits*> files;
  std::atomic<size_t> waitCount = 0;
};

TState& State() { return OfThisProcess<TState>(); }

constinit thread_local bool isWaiting = false;  // this thread, in the state

// The living threads that may release the lock.
std::vector<int> ThreadsOf(const TKRVHolder& holder) {
  std::vector<int> threads;
  for (const int thread : {holder.first, holder.last})
    if (thread != 0 && std::ranges::find(threads, thread) == threads.end() && IsThreadAlive(thread))
      threads.push_back(thread);
  return threads;
}

// One look at the wait-for graph.
class TSearch {
 public:
  // Follows only waits of this process that began by `begunBy` and were renewed since `renewedSince`.
  TSearch(const TState& state, int thread, Clock::time_point begunBy,
          Clock::time_point renewedSince = Clock::time_point::min())
      : state_(state),
        thread_(thread),
        own_(state.waits.at(thread)),
        begunBy_(begunBy),
        renewedSince_(renewedSince) {}

  bool FindCircle() {
    Follow(own_.holders, {.isSeenByAll = own_.order.kind == Kind::Table, .isStart = true});
    while (!open_.empty()) {
      const auto [holder, path] = open_.back();
      open_.pop_back();
      if (!seen_
               .insert({holder.file, holder.session, holder.first, holder.last, path.isSeenByAll,
                        path.hasLater, path.isStart})
               .second)
        continue;
      if (holder.file ? FollowSession(holder, path) : FollowThreads(holder, path)) return true;
    }
    return false;
  }

  // Wakes the threads of this process that FindCircle has met, if they sleep between two tries.
  void WakeOthers() const {
    for (const auto& holder : seen_)
      for (const int thread : {std::get<2>(holder), std::get<3>(holder)})
        if (const auto wait = state_.waits.find(thread);
            thread != thread_ && wait != state_.waits.end())
          wait->second.nap->Wake();
  }

 private:
  struct Path {
    bool isSeenByAll;       // other processes would find this cycle, too
    bool hasLater = false;  // and one of their waits gives up before this one
    bool isStart = false;
  };

  void Follow(const std::vector<TKRVHolder>& holders, Path path) {
    for (const TKRVHolder& holder : holders) open_.push_back({holder, path});
  }

  bool FollowSession(const TKRVHolder& holder, Path path) {
    const auto wait = holder.file->FindWait(holder.session, state_.files);
    if (!wait) return false;
    Follow(wait->holders, {.isSeenByAll = path.isSeenByAll,
                           .hasLater = path.hasLater || wait->order > own_.order});
    return false;
  }

  bool FollowThreads(const TKRVHolder& holder, Path path) {
    const std::vector<int> threads = ThreadsOf(holder);
    const bool isStuck = !threads.empty() && std::ranges::all_of(threads, [this](int thread) {
      return state_.waits.contains(thread);
    });
    if (!isStuck) return false;
    const int next = threads.back() == thread_ ? threads.front() : threads.back();
    // A thread that waits for itself isn't a deadlock yet: IsForItself gives it a grace period.
    if (next == thread_) return !path.isStart && (!path.isSeenByAll || !path.hasLater);
    const TWait& wait = state_.waits.at(next);
    // A later wait in TKRVWaitOrder gives up first: its own thread finds the cycle.
    if (wait.order > own_.order || wait.begun > begunBy_ || wait.renewed < renewedSince_)
      return false;
    Follow(wait.holders, {.isSeenByAll = path.isSeenByAll && wait.order.kind == Kind::Table,
                          .hasLater = path.hasLater});
    return false;
  }

  const TState& state_;
  const int thread_;
  const TWait& own_;
  const Clock::time_point begunBy_, renewedSince_;
  std::vector<std::pair<TKRVHolder, Path>> open_;
  std::set<std::tuple<const TKRVSharedWaits*, int32_t, int, int, bool, bool, bool>> seen_;
};

// The edges weren't read at the same moment: a thread may just have got its lock. A real deadlock is still there when
// all threads in it have tried again. If another cycle has taken the place of the first, it is given as much time.
bool IsInCircle(const TState& state, int thread, TWait& wait) {
  if (const auto since = wait.inCircleSince; since && TSearch(state, thread, *since).FindCircle())
    return TSearch(state, thread, *since, *since).FindCircle();
  const auto now = Clock::now();
  wait.inCircleSince.reset();
  TSearch search(state, thread, now);
  if (search.FindCircle()) {
    wait.inCircleSince = now;
    search.WakeOthers();
  }
  return false;
}

bool IsForItself(int thread, TWait& wait) {
  constexpr auto kLongest = std::chrono::seconds(2);
  const bool isOwn = std::ranges::any_of(wait.holders, [=](const TKRVHolder& holder) {
    const std::vector<int> threads = ThreadsOf(holder);
    return threads.size() == 1 && threads[0] == thread;
  });
  if (!isOwn)
    wait.forItselfSince.reset();
  else if (!wait.forItselfSince)
    wait.forItselfSince = wait.renewed;
  return isOwn && wait.renewed - *wait.forItselfSince > kLongest;
}

void EndTelling(const TState& state, int thread, const TWait& wait) {
  if (wait.order.kind != Kind::Table) return;
  for (TKRVSharedWaits* const file : state.files) file->EndTelling(thread);
}

TWait& BeginOrRenew(TState& state, int thread, const TKRVWaitOrder& order,
                    std::vector<TKRVHolder> holders) {
  const auto now = Clock::now();
  auto found = state.waits.find(thread);
  if (found != state.waits.end() && found->second.order != order) {
    EndTelling(state, thread, found->second);
    state.waits.erase(found);
    found = state.waits.end();
  }
  if (found == state.waits.end()) {
    found = state.waits.emplace(thread, TWait{order, now, now, {}, &TKRVNap::OfThisThread()}).first;
    state.waitCount = state.waits.size();
    isWaiting = true;
    if (order.kind == Kind::Table)
      for (TKRVSharedWaits* const file : state.files)
        found->second.hasLocksInFiles |= file->TellOfWait(thread, order);
  }
  TWait& wait = found->second;
  // Others may suspect a circle, and sleep until this thread has tried again.
  for (const auto& [other, suspicious] : state.waits)
    if (other != thread && suspicious.inCircleSince > wait.renewed) suspicious.nap->Wake();
  wait.renewed = now;
  wait.holders = std::move(holders);
  return wait;
}

// This thread's wait of that kind, or null.
TWait* FindOwn(TState& state, Kind kind) {
  const auto found = state.waits.find(ThisThread());
  return found == state.waits.end() || found->second.order.kind != kind ? nullptr : &found->second;
}

}  // namespace

TKRVThreadWaits::Answer TKRVThreadWaits::Await(Kind kind, std::vector<TKRVHolder> holders) {
  return Await({.kind = kind, .who = ThisThread()}, std::move(holders));
}

TKRVThreadWaits::Answer TKRVThreadWaits::Await(const TKRVWaitOrder& order,
                                               std::vector<TKRVHolder> holders) {
  TState& state = State();
  const int thread = ThisThread();
  const std::lock_guard guard(state.mutex);
  TWait& wait = BeginOrRenew(state, thread, order, std::move(holders));
  if (IsForItself(thread, wait)) return Answer::IsForItself;
  return IsInCircle(state, thread, wait) ? Answer::IsInCircle : Answer::GoOn;
}

void TKRVThreadWaits::AwaitEditors(std::vector<TKRVHolder> editors) {
  TState& state = State();
  const int thread = ThisThread();
  const std::lock_guard guard(state.mutex);
  BeginOrRenew(state, thread, {.kind = Kind::Record, .who = thread}, std::move(editors));
}

void TKRVThreadWaits::Pause() {
  TState& state = State();
  const std::lock_guard guard(state.mutex);
  if (TWait* const wait = FindOwn(state, Kind::Record)) wait->renewed = Clock::now();
}

bool TKRVThreadWaits::DoEditorsWait() {
  TState& state = State();
  const std::lock_guard guard(state.mutex);
  const TWait* const wait = FindOwn(state, Kind::Record);
  return wait && TSearch(state, ThisThread(), wait->renewed, wait->renewed).FindCircle();
}

void TKRVThreadWaits::WakeAfterEdit() {
  TState& state = State();
  if (state.waitCount == 0) return;
  const int thread = ThisThread();
  const std::lock_guard guard(state.mutex);
  for (const auto& [other, wait] : state.waits)
    if (wait.order.kind == Kind::Record &&
        std::ranges::any_of(wait.holders, [=](const TKRVHolder& editor) {
          return editor.first == thread || editor.last == thread;
        }))
      wait.nap->Wake();
}

bool TKRVThreadWaits::HasLocksInFiles() {
  TState& state = State();
  const std::lock_guard guard(state.mutex);
  const auto wait = state.waits.find(ThisThread());
  return wait != state.waits.end() && wait->second.hasLocksInFiles;
}

void TKRVThreadWaits::End() {
  if (!std::exchange(isWaiting, false)) return;
  TState& state = State();
  const std::lock_guard guard(state.mutex);
  const auto wait = state.waits.find(ThisThread());
  if (wait == state.waits.end()) return;
  EndTelling(state, wait->first, wait->second);
  state.waits.erase(wait);
  state.waitCount = state.waits.size();
}

void TKRVThreadWaits::AddFile(TKRVSharedWaits& file) {
  TState& state = State();
  const std::lock_guard guard(state.mutex);
  state.files.push_back(&file);
}

void TKRVThreadWaits::RemoveFile(const TKRVSharedWaits& file) {
  TState& state = State();
  const std::lock_guard guard(state.mutex);
  std::erase(state.files, &file);
}

}  // namespace krv
