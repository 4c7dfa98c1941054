// The part of TKRVDatabaseTableLockManager that is about waiting.
//
// Deadlocks: a waiting session shows in the file what it waits for (table_waits.h). From there, and from the locks
// themselves, the search of the wait-for graph (thread_waits.h) learns who keeps the users of other processes waiting.
// A thread that gave up in a deadlock leaves the tables to the others for a moment: if it tried again at once, it would
// run into the same deadlock.
//
// Starvation: readers share a table, so there may always be one while a writer waits. Therefore the writer asks new
// readers to wait until it has had the table (AskNewcomers, MustYield). A session that wants the table exclusively asks
// the same of those that are about to open it. A thread that begins one long transaction after the other would always
// be quicker than other processes that wait. So it leaves them the tables for a moment, too.

#include <algorithm>
#include <functional>
#include <utility>

#include "krv_exception.h"
#include "table_lock_manager.h"
#include "thread_number.h"

namespace krv {
namespace {

using Type = TKRVTableLockType;

// How long a thread leaves tables to waiting sessions after it gave up in a deadlock, or has ended a long transaction.
// Most programs begin the next transaction at once, but other processes try for the lock only every few milliseconds.
constexpr auto kLongestGivingWay = std::chrono::milliseconds(20);
thread_local std::chrono::steady_clock::time_point givesWayUntil;

// Nothing for Open and Exclusive locks: these are seldom urgent, and don't use the waiting line.
std::optional<TKRVWaitingLine::Purpose> PurposeOf(Type type) {
  using enum TKRVWaitingLine::Purpose;
  if (type == Type::Read) return Read;
  if (type == Type::Write) return Write;
  if (type == Type::Edit || type == Type::Transaction) return Change;
  return {};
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
  // Sessions of this process go first only if they waited already when the transaction of this thread ended. If threads
  // gave way to each other, the table would stay unused.
  return !MayKeepOthersWaiting(session) &&
         IsAwaited(table.file, session, {}, givesWayUntil - kLongestGivingWay);
}

// Called when a session has released its last lock for changes, with how long it had one. Short changes leave others
// enough chances, and to look for waiting sessions would take as long as such a change.
void TKRVDatabaseTableLockManager::GiveWayAfter(Clock::duration change) {
  constexpr std::chrono::milliseconds kLong{2};
  if (change > kLong) givesWayUntil = Clock::now() + kLongestGivingWay;
}

// Whether a session that is about to change the table lets another thread of this process go first. It doesn't if its
// thread has locks, as the other thread may be waiting for them. Readers yield to writers of all processes, see
// MustYield.
bool TKRVDatabaseTableLockManager::IsOthersTurn(const Table& table, int32_t session,
                                                Type type) const {
  const auto purpose = PurposeOf(type);
  return purpose && type != Type::Read &&
         line_.AreOthersFirst(TKRVLockID{session}, {*purpose, &table}) &&
         !MayKeepOthersWaiting(session);
}

// Whether the session's thread has locks in any file. Then it doesn't let other sessions go first, as they may be
// waiting for these locks.
bool TKRVDatabaseTableLockManager::MayKeepOthersWaiting(int32_t session) const {
  const auto own = waiting_.find(session);
  return HasLocks(session) || (own != waiting_.end() && own->second.hasOtherLocks);
}

void TKRVDatabaseTableLockManager::WakeNext(const Table& table, Type ended) {
  for (const Type type : {Type::Read, Type::Write, Type::Transaction, Type::Edit})
    if (Excludes(type, static_cast<size_t>(ended))) line_.Wake({*PurposeOf(type), &table});
}

// Whether other sessions wait for a lock on the table: for any, or for one of this type. Those of this process count
// only if their wait began before `begunBefore`.
bool TKRVDatabaseTableLockManager::IsAwaited(const TKRVTableLocksFile& file, int32_t session,
                                             std::optional<Type> type,
                                             Clock::time_point begunBefore) const {
  const auto isMeant = [&](const TKRVTableWait& wait) {
    return wait.locksPage == file.StartPage() && wait.type == type.value_or(wait.type);
  };
  return std::ranges::any_of(TKRVTableWaits(file.Pages()).FindAllElsewhere(), isMeant) ||
         std::ranges::any_of(waiting_, [&](const auto& waiting) {
           return waiting.first != session && waiting.second.since < begunBefore &&
                  waiting.second.wait && isMeant(*waiting.second.wait);
         });
}

// Whether another session of this process has asked newcomers to wait (see Request). A session that has waited for
// longer than that one isn't a newcomer. For a moment, new readers may still go first, as in TKRVWaitingLine.
bool TKRVDatabaseTableLockManager::IsRequested(const Table& table, int32_t session,
                                               Type newcomers) const {
  if (waiting_.empty()) return false;
  constexpr std::chrono::milliseconds kMoment{1};
  const auto now = Clock::now();
  const auto own = waiting_.find(session);
  const auto since = own == waiting_.end() ? now : own->second.since;
  return std::ranges::any_of(waiting_, [&](const auto& waiting) {
    const auto& requests = waiting.second.requests;
    const auto request = requests.find(table.file.StartPage());
    return waiting.first != session && request != requests.end() && request->second.isMade &&
           request->second.newcomers == newcomers && waiting.second.since < since &&
           (newcomers == Type::Open || now - request->second.since > kMoment);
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

// Whether a session that is about to Read or Open a table lets another one go first. It doesn't if its thread has
// locks, in whichever file, or has the table open already: the other session may be waiting for these. Requests are
// short, unless the program that made one hangs, or more and more sessions make them. Therefore a newcomer yields only
// for so long that it can still get the lock before its own wait ends, which is after five seconds for Open.
bool TKRVDatabaseTableLockManager::MustYield(const Table& table, int32_t session, Type type) {
  const auto longest = std::chrono::seconds(type == Type::Open ? 2 : 10);
  const std::pair yielding(table.file.StartPage(), type);
  if (!IsRequested(table, session, type) && !table.file.IsRequestedElsewhere(type)) {
    yieldsSince_.erase(yielding);
    return false;
  }
  if (MayKeepOthersWaiting(session)) return false;
  if (type == Type::Open && std::ranges::any_of(table.sessions, [](const auto& other) {
        return other.second.Has(Type::Open) && other.second.thread == ThisThread();
      }))
    return false;
  const auto now = Clock::now();
  return now - yieldsSince_.try_emplace(yielding, now).first->second < longest;
}

void TKRVDatabaseTableLockManager::AskNewcomers(int32_t session, const TKRVTableLocksFile& file,
                                                const std::vector<Holder>& holders) {
  Waiting& waiting = waiting_.at(session);
  const Type type = waiting.wait->type;
  // Requests end in time also for the tables that the session has waited for before, as a commit does.
  const auto now = Clock::now();
  bool isOver = false;  // the one for this table
  for (auto& [page, request] : waiting.requests) {
    if (!request.isMade || now - std::max(request.since, waiting.awaitedSince) <= request.length)
      continue;
    if (std::exchange(request.isShown, false)) request.file.UnlockRequest(request.newcomers);
    request.isMade = false;
    request.length *= 2;
    isOver |= page == file.StartPage();
  }
  // A writer asks only when nothing but readers is in its way, and no other session goes first: otherwise new readers
  // would wait for nothing.
  const bool isUseful = type == Type::Exclusive ||
                        (type == Type::Write && !IsOthersTurn(TableOf(file), session, type) &&
                         std::ranges::all_of(holders, [](const Holder& holder) {
                           return holder.type == Type::Read;
                         }));
  const auto found = waiting.requests.find(file.StartPage());
  if (!isUseful) {
    if (found == waiting.requests.end()) return;
    if (found->second.isShown) file.UnlockRequest(found->second.newcomers);
    waiting.requests.erase(found);
    return;
  }
  const bool isNew = found == waiting.requests.end();
  const Request first{.file = file, .newcomers = type == Type::Exclusive ? Type::Open : Type::Read};
  Request& request = waiting.requests.try_emplace(file.StartPage(), first).first->second;
  // If another writer waits already, it has asked newcomers to wait for the present readers. This
  // request begins when these are done.
  if (isOver || (isNew && type == Type::Write && IsAwaited(file, session, type)))
    for (const Holder& holder : holders) request.longHolders.push_back(holder.session);
  std::erase_if(request.longHolders, [&](int32_t holder) {
    return std::ranges::find(holders, holder, &Holder::session) == holders.end();
  });
  if (!request.longHolders.empty()) return;
  if (!std::exchange(request.isMade, true)) request.since = now;
  if (!request.isShown) request.isShown = file.LockRequest(request.newcomers);
}

// Finds the locks that keep `session` from getting the one it waits for.
auto TKRVDatabaseTableLockManager::FindHolders(int32_t session, TKRVTableWait wait,
                                               const TKRVTableLocksFile& file)
    -> std::vector<Holder> {
  std::vector<Holder> holders;
  if (const auto table = tables_.find(wait.locksPage); table != tables_.end())
    for (const auto& [other, locks] : table->second.sessions)
      for (size_t i = 0; i < kTableLockTypes; ++i) {
        if (other == session || !Excludes(wait.type, i) || locks.counts[i] == 0) continue;
        const auto type = static_cast<Type>(i);
        const bool isChanger = type != Type::Read && type != Type::Open;
        holders.push_back(
            {other, type, isChanger ? ChangerOf(other) : TKRVHolder::Thread(locks.thread)});
      }
  for (size_t i = 0; i < kRecordLock; ++i)
    if (Excludes(wait.type, i))
      for (const int32_t other : file.FindSessionsElsewhere(i))
        holders.push_back({other, static_cast<Type>(i), {.file = this, .session = other}});
  return holders;
}

TKRVThreadWaits::Answer TKRVDatabaseTableLockManager::Await(int32_t session, Type type,
                                                            const TKRVTableLocksFile& file) {
  const auto answer =
      TKRVThreadWaits::Await({.kind = TKRVWaitOrder::Kind::Table, .file = number_, .who = session},
                             AwaitInFile(session, type, file));
  if (answer == TKRVThreadWaits::Answer::IsInCircle)
    givesWayUntil = Clock::now() + kLongestGivingWay;
  if (TKRVThreadWaits::HasLocksInFiles()) {
    const std::lock_guard guard(mutex_);
    waiting_.at(session).hasOtherLocks = true;
  }
  return answer;
}

std::vector<TKRVHolder> TKRVDatabaseTableLockManager::AwaitInFile(int32_t session, Type type,
                                                                  const TKRVTableLocksFile& file) {
  const std::lock_guard guard(mutex_);
  const TKRVTableWait wait{file.StartPage(), type};
  Waiting& waiting = waiting_.try_emplace(session, Waiting{{}, file, {}}).first->second;
  if (waiting.wait != wait) {
    line_.Leave(TKRVLockID{session});
    if (waiting.wait) TKRVTableWaits(file.Pages()).End(session, *waiting.wait);
    TKRVTableWaits(file.Pages()).Tell(session, wait);
    waiting.wait = wait;
    waiting.awaitedSince = Clock::now();
  }
  if (const auto purpose = PurposeOf(type))
    line_.Join(TKRVLockID{session}, {*purpose, &TableOf(file)});
  const std::vector<Holder> holders = FindHolders(session, wait, file);
  AskNewcomers(session, file, holders);
  file.Pages().ReleaseNotices().Expect(file.StartPage());
  std::vector<TKRVHolder> users;
  for (const Holder& holder : holders) users.push_back(holder.user);
  return users;
}

void TKRVDatabaseTableLockManager::EndWait(int32_t session) {
  TKRVThreadWaits::End();
  const std::lock_guard guard(mutex_);
  const auto found = waiting_.find(session);
  if (found == waiting_.end()) return;
  line_.Leave(TKRVLockID{session});
  const Waiting& waiting = found->second;
  if (waiting.wait) TKRVTableWaits(waiting.file.Pages()).End(session, *waiting.wait);
  for (const auto& [page, request] : waiting.requests)
    if (request.isShown) request.file.UnlockRequest(request.newcomers);
  waiting_.erase(found);
}

// Other processes

std::optional<TKRVSharedWaits::Wait> TKRVDatabaseTableLockManager::FindWait(int32_t session) {
  const std::lock_guard guard(mutex_);
  const auto wait = TKRVTableWaits(*pages_).FindElsewhere(session);
  if (!wait) return {};
  Wait found{{.kind = TKRVWaitOrder::Kind::Table, .file = number_, .who = session}, {}};
  TKRVTableLocksFile file(*pages_);
  try {
    file.OpenFile(wait->locksPage);
  } catch (const EKRVException&) {
    return {};  // the wait is over, and the table deleted
  }
  for (const Holder& holder : FindHolders(session, *wait, file))
    found.holders.push_back(holder.user);
  return found;
}

std::optional<TKRVSharedWaits::Wait> TKRVDatabaseTableLockManager::FindWait(
    int32_t session, std::span<TKRVSharedWaits* const> files) {
  if (auto wait = FindWait(session)) return wait;
  const auto told = TKRVTableWaits(*pages_).FindInOtherFile(session);
  if (!told) return {};
  // Files of different file systems may have the same number.
  for (TKRVSharedWaits* const file : files)
    if (told->IsIn(file->Number()))
      if (auto wait = file->FindWait(told->session)) return wait;
  return {};
}

bool TKRVDatabaseTableLockManager::TellOfWait(int thread, const TKRVWaitOrder& order) {
  const std::lock_guard guard(mutex_);
  std::vector<int32_t> sessions;
  for (const auto& [page, table] : tables_)
    for (const auto& [session, held] : table.sessions)
      if (held.HasLocks() && (session != order.who || order.file != number_) &&
          std::ranges::find(sessions, session) == sessions.end() &&
          ((held.Has(Type::Read) && held.thread == thread) ||
           (static_cast<size_t>(session) < changers_.size() && changers_[session].locks > 0 &&
            changers_[session].last == thread)))
        sessions.push_back(session);
  for (const int32_t session : sessions) {
    told_.push_back({thread, session, {MarkOfFile(order.file), order.who}});
    TKRVTableWaits(*pages_).TellOfOtherFile(session, told_.back().wait);
  }
  return !sessions.empty();
}

void TKRVDatabaseTableLockManager::EndTelling(int thread) {
  const std::lock_guard guard(mutex_);
  std::erase_if(told_, [&](const Told& told) {
    if (told.thread != thread) return false;
    TKRVTableWaits(*pages_).EndOfOtherFile(told.session, told.wait);
    return true;
  });
}

}  // namespace krv
