// The part of TKRVDatabaseTableLockManager that is about waiting: who goes first, and who has to give up.
//
// A session that waits tells so in the file (table_waits.h). From there, and from the locks themselves, each
// one that waits sees who keeps it waiting, who keeps those waiting, and so on: when that leads back to itself,
// nobody in this circle would ever get on.

#include <algorithm>
#include <functional>
#include <iterator>
#include <set>

#include "connection_lock.h"
#include "krv_exception.h"
#include "process_locks.h"
#include "table_lock_manager.h"
#include "waits_across_files.h"

namespace krv {
namespace {

using Type = TKRVTableLockType;

// Who had to give up mostly begins anew at once. Until then it leaves tables to those who wait for
// them: they look for the lock only every few milliseconds, and would meet it in a circle again.
constexpr auto kLongestGivingWay = std::chrono::milliseconds(20);
thread_local std::chrono::steady_clock::time_point givesWayUntil;

[[noreturn]] void FailInCircle() {
  givesWayUntil = std::chrono::steady_clock::now() + kLongestGivingWay;
  throw EKRVException(errors::WaitInCircle,
                      "This transaction and another one wait for each other's tables. Undo this "
                      "one with ROLLBACK and run it again");
}

}  // namespace

bool TKRVDatabaseTableLockManager::GivesWay(const Table& table, int32_t session, Type type) const {
  using std::chrono::steady_clock;
  if (givesWayUntil == steady_clock::time_point() || type == Type::Open || type == Type::Read)
    return false;
  if (steady_clock::now() > givesWayUntil) {
    givesWayUntil = {};
    return false;
  }
  const int32_t page = table.file.StartPage();
  return TKRVTableWaits(table.file.Pages()).IsAwaitedElsewhere(page) ||
         std::ranges::any_of(waiting_, [&](const auto& waiting) {
           return waiting.first != session && waiting.second.wait &&
                  waiting.second.wait->locksPage == page;
         });
}

// Whether another session of this process waits until the readers of the table are done.
bool TKRVDatabaseTableLockManager::IsRequested(const Table& table, int32_t session) const {
  return std::ranges::any_of(waiting_, [&](const auto& waiting) {
    return waiting.first != session && waiting.second.requests.contains(table.file.StartPage());
  });
}

bool TKRVDatabaseTableLockManager::Held::HasLocks() const {
  return record || std::any_of(counts.begin() + 1, counts.end(), std::identity());
}

bool TKRVDatabaseTableLockManager::HasLocks(int32_t session) const {
  return std::ranges::any_of(tables_, [session](const auto& table) {
    const auto held = table.second.sessions.find(session);
    return held != table.second.sessions.end() && held->second.HasLocks();
  });
}

// Whether a reader who is about to begin lets a writer go first. Readers with locks don't, whichever file these
// are in: the writer may be waiting for them. Nobody does for long, as the writer may have to wait much
// longer.
bool TKRVDatabaseTableLockManager::MustYield(Table& table, int32_t session) {
  constexpr auto kLongest = std::chrono::seconds(10);
  auto& since = table.sessions[session].yieldsSince;
  if (!IsRequested(table, session) && !table.file.IsRequestedElsewhere()) {
    since.reset();
    return false;
  }
  const auto own = waiting_.find(session);
  if (HasLocks(session) || (own != waiting_.end() && own->second.hasLocksInOtherFiles))
    return false;
  const auto now = std::chrono::steady_clock::now();
  if (!since) since = now;
  return now - *since < kLongest;
}

// Who has a lock that keeps `session` from getting the one it waits for.
auto TKRVDatabaseTableLockManager::FindHolders(int32_t session, TKRVTableWait wait,
                                               const TKRVTableLocksFile& file)
    -> std::vector<Holder> {
  std::vector<Holder> holders;
  if (const auto table = tables_.find(wait.locksPage); table != tables_.end())
    for (const auto& [other, locks] : table->second.sessions)
      for (size_t i = 0; i < kTableLockTypes; ++i)
        if (other != session && Excludes(wait.type, i) && locks.counts[i] > 0)
          holders.push_back({other, static_cast<Type>(i)});
  for (size_t i = 0; i < kRecordLock; ++i)
    if (Excludes(wait.type, i))
      for (const int32_t other : file.FindSessionsElsewhere(i))
        holders.push_back({other, static_cast<Type>(i)});
  return holders;
}

auto TKRVDatabaseTableLockManager::FindHolders(int32_t session, TKRVTableWait wait,
                                               TKRVDiskPageManager& pages) -> std::vector<Holder> {
  TKRVTableLocksFile file(pages);
  try {
    file.OpenFile(wait.locksPage);
  } catch (const EKRVException&) {
    return {};  // the wait is over, and the table deleted
  }
  return FindHolders(session, wait, file);
}

std::optional<TKRVTableWait> TKRVDatabaseTableLockManager::FindWait(
    int32_t session, const TKRVTableWaits& waits) const {
  const auto own = waiting_.find(session);
  return own != waiting_.end() && own->second.wait ? own->second.wait
                                                   : waits.FindElsewhere(session);
}

// Follows who waits for whom, from the holders of what `session` waits for. Sessions with higher
// IDs aren't followed: each circle is found by the highest one in it, and by no other.
bool TKRVDatabaseTableLockManager::IsInCircle(int32_t session, std::vector<Holder> holders,
                                              const TKRVTableLocksFile& file) {
  std::set<int32_t> seen;
  while (!holders.empty()) {
    const int32_t holder = holders.back().session;
    holders.pop_back();
    if (holder == session) return true;
    if (holder > session || !seen.insert(holder).second) continue;
    if (const auto wait = FindWait(holder, TKRVTableWaits(file.Pages())))
      std::ranges::copy(FindHolders(holder, *wait, file.Pages()), std::back_inserter(holders));
  }
  return false;
}

std::optional<int> TKRVDatabaseTableLockManager::UserOf(int32_t session) {
  const std::lock_guard guard(mutex_);
  return FindUser(session);
}

std::optional<int> TKRVDatabaseTableLockManager::FindUser(int32_t session) const {
  return HasLocks(session) ? std::optional(users_[session]) : std::nullopt;
}

std::vector<int32_t> TKRVDatabaseTableLockManager::SessionsOf(int thread) {
  const std::lock_guard guard(mutex_);
  std::vector<int32_t> sessions;
  for (int32_t session = 0; session < std::ssize(users_); ++session)
    if (users_[session] == thread && HasLocks(session)) sessions.push_back(session);
  return sessions;
}

bool TKRVDatabaseTableLockManager::IsWaiting(int32_t session, TKRVDiskPageManager& pages) {
  const std::lock_guard guard(mutex_);
  return FindWait(session, TKRVTableWaits(pages)).has_value();
}

std::vector<int32_t> TKRVDatabaseTableLockManager::FindBlockers(int32_t session,
                                                                TKRVDiskPageManager& pages) {
  const std::lock_guard guard(mutex_);
  std::vector<int32_t> sessions;
  if (const auto wait = FindWait(session, TKRVTableWaits(pages)))
    for (const Holder& holder : FindHolders(session, *wait, pages))
      sessions.push_back(holder.session);
  return sessions;
}

void TKRVDatabaseTableLockManager::Await(int32_t session, Type type,
                                         const TKRVTableLocksFile& file) {
  AwaitInFile(session, type, file);
  const auto [isInCircle, hasOtherLocks] = TKRVWaitsAcrossFiles::Await(*this, session);
  if (isInCircle) FailInCircle();
  if (!hasOtherLocks) return;
  const std::lock_guard guard(mutex_);
  waiting_.at(session).hasLocksInOtherFiles = true;
}

// A thread with two connections would wait for itself, unless it has handed the other one's transaction to
// another thread, which has this long to show up.
void TKRVDatabaseTableLockManager::RequireOtherUser(Waiting& waiting, bool isOwn) {
  constexpr auto kLongest = std::chrono::seconds(2);
  const auto now = std::chrono::steady_clock::now();
  if (!isOwn)
    waiting.forItselfSince.reset();
  else if (!waiting.forItselfSince)
    waiting.forItselfSince = now;
  else if (now - *waiting.forItselfSince > kLongest)
    throw EKRVException(errors::ChangedByOtherConnection, kInOwnTransaction);
}

void TKRVDatabaseTableLockManager::AwaitInFile(int32_t session, Type type,
                                               const TKRVTableLocksFile& file) {
  const std::lock_guard guard(mutex_);
  const TKRVTableWait wait{file.StartPage(), type};
  Waiting& waiting = waiting_.try_emplace(session, Waiting{{}, file, {}}).first->second;
  if (waiting.wait != wait) {
    if (waiting.wait) TKRVTableWaits(file.Pages()).End(session, *waiting.wait);
    TKRVTableWaits(file.Pages()).Tell(session, wait);
    waiting.wait = wait;
    waiting.circles = 0;
  }
  const std::vector<Holder> holders = FindHolders(session, wait, file);
  bool isOwn = false;
  for (const Holder& holder : holders)
    if (const auto user = FindUser(holder.session)) {
      RequireNoWaitOf(*user);
      isOwn |= *user == ThisThread();
    }
  RequireOtherUser(waiting, isOwn);

  // Readers are asked only when they alone are in the way: otherwise they would wait for nothing.
  const bool isForReaders = type == Type::Write && std::ranges::all_of(holders, [](Holder holder) {
                              return holder.type == Type::Read;
                            });
  const auto request = waiting.requests.find(file.StartPage());
  if (request == waiting.requests.end()) {
    if (isForReaders) waiting.requests.insert({file.StartPage(), {file, file.LockRequest()}});
  } else if (!isForReaders) {
    if (request->second.isShown) file.UnlockRequest();
    waiting.requests.erase(request);
  } else if (!request->second.isShown) {
    request->second.isShown = file.LockRequest();
  }

  // Not everything is seen at the same moment. A circle that is real is still there the next time.
  waiting.circles = IsInCircle(session, holders, file) ? waiting.circles + 1 : 0;
  if (waiting.circles > 1) FailInCircle();
}

void TKRVDatabaseTableLockManager::EndWait(int32_t session) {
  TKRVWaitsAcrossFiles::EndWait();
  const std::lock_guard guard(mutex_);
  const auto found = waiting_.find(session);
  if (found == waiting_.end()) return;
  const Waiting& waiting = found->second;
  if (waiting.wait) TKRVTableWaits(waiting.file.Pages()).End(session, *waiting.wait);
  for (const auto& [page, request] : waiting.requests)
    if (request.isShown) request.file.UnlockRequest();
  waiting_.erase(found);
}

}  // namespace krv
