// With room for N sessions, a table's locks file has 12 * N bytes:
//
//   t * N + s        locked while session s has the lock of type t, from 0 to 4
//   5 * N + s        locked while session s has a record locked
//   6 * N + 6 * s    the ID of that record, 6 bytes
//
// Locks are tested and taken while the whole file is locked; an exclusive lock is to keep it so.
// Where a stronger lock of the same session covers another, that gets its byte when the stronger
// one goes.

#include "table_locks.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <set>
#include <utility>

#include "connection_lock.h"
#include "krv_exception.h"
#include "waits_across_files.h"

namespace krv {
namespace {

using Type = TKRVTableLockType;

// Whether nobody can get anything from a session's table with `strong` that `weak` would refuse.
constexpr bool Covers(Type strong, Type weak) {
  return std::ranges::all_of(kExcludedLocks, [=](uint8_t excluded) {
    return !(excluded >> static_cast<size_t>(weak) & 1) ||
           (excluded >> static_cast<size_t>(strong) & 1);
  });
}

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

class FileLock {
 public:
  explicit FileLock(const TKRVInternalDBDirectAccessFile& file)
      : file_(file), locked_(file.LockFile()) {}
  ~FileLock() {
    if (locked_) file_.UnlockFile();
  }
  explicit operator bool() const { return locked_; }
  void Keep() { locked_ = false; }

 private:
  const TKRVInternalDBDirectAccessFile& file_;
  bool locked_;
};

}  // namespace

int32_t TKRVTableLocksFile::CreateFile(int32_t maxConnections) {
  return file_.CreateFile(kBytesPerSession * maxConnections);
}

TKRVDatabaseTableLockManager::Table& TKRVDatabaseTableLockManager::TableOf(
    const TKRVTableLocksFile& file) {
  const auto found = tables_.find(file.StartPage());
  if (found != tables_.end()) return found->second;
  return tables_.emplace(file.StartPage(), Table{file, {}, 0}).first->second;
}

TKRVLockAnswer TKRVDatabaseTableLockManager::LockTable(int32_t session, Type type,
                                                       const TKRVTableLocksFile& file) {
  if (session < 0 || session >= file.Sessions())
    throw EKRVException(errors::TooManyTableLocks,
                        "Cannot set table lock. Try to repair database or to increase number of "
                        "allowed connections");
  const std::lock_guard guard(mutex_);
  Table& table = TableOf(file);
  Held& held = table.sessions[session];
  held.user = ThisThread();
  if (held.Has(type)) {
    if (type == Type::Edit) return TKRVLockAnswer::Refused;
    ++held.counts[static_cast<size_t>(type)];
    return TKRVLockAnswer::Locked;
  }
  if (!GivesWay(table, session, type) && TryLockTable(table, session, type))
    return TKRVLockAnswer::Locked;
  ForgetUnused();
  return TKRVLockAnswer::Busy;
}

bool TKRVDatabaseTableLockManager::Held::Covers(Type type) const {
  for (const Type own : {Type::Read, Type::Edit, Type::Transaction, Type::Write, Type::Exclusive})
    if (hasByte[static_cast<size_t>(own)] && krv::Covers(own, type)) return true;
  return false;
}

bool TKRVDatabaseTableLockManager::Held::HasUncovered() const {
  for (const Type type : {Type::Write, Type::Transaction, Type::Edit, Type::Read, Type::Open})
    if (Has(type) && !hasByte[static_cast<size_t>(type)] && !Covers(type)) return true;
  return false;
}

bool TKRVDatabaseTableLockManager::TryLockTable(Table& table, int32_t session, Type type) {
  const TKRVInternalDBDirectAccessFile& file = table.file.file_;
  Held& held = table.sessions[session];
  if (!held.Covers(type)) {
    for (const auto& [other, locks] : table.sessions)
      for (size_t i = 0; i < kTableLockTypes; ++i)
        if (other != session && Excludes(type, i) &&
            (locks.counts[i] > 0 || (i == kRecordLock && locks.record)))
          return false;

    if (type == Type::Read && TryReadLock(table, session)) {
      held.yieldsSince.reset();
    } else {
      if (type == Type::Read && MustYield(table, session)) return false;
      FileLock lock(file);
      if (!lock) return false;
      const int32_t sessions = table.file.Sessions();
      for (int32_t first = 0; first <= static_cast<int32_t>(kRecordLock);) {
        int32_t last = first;
        while (last <= static_cast<int32_t>(kRecordLock) && Excludes(type, last)) ++last;
        if (last > first && file.AreLockedElsewhere(first * sessions, (last - first) * sessions))
          return false;
        first = last + 1;
      }
      if (type == Type::Exclusive)
        lock.Keep();
      else if (!file.LockBytes(table.file.ByteOf(type, session)))
        throw EKRVException(errors::TableLockFailed, "Cannot set table lock");
    }
    held.hasByte[static_cast<size_t>(type)] = true;
  }
  held.counts[static_cast<size_t>(type)] = 1;
  return true;
}

// The fast path of short read locks, without the lock of the whole file: a writer either holds
// that, or has locked its own byte, or will see this one. False when there may be a writer; then
// the slow path decides.
bool TKRVDatabaseTableLockManager::TryReadLock(Table& table, int32_t session) const {
  if (IsRequested(table, session)) return false;
  const TKRVInternalDBDirectAccessFile& file = table.file.file_;
  const int32_t sessions = table.file.Sessions();
  const int32_t byte = table.file.ByteOf(Type::Read, session);
  if (!file.LockBytes(byte)) return false;
  const int32_t firstWriter = table.file.ByteOf(Type::Write, 0);
  // When no other process uses the table, one look at all locks tells.
  if (table.locksAmongOthers > 0) {
    --table.locksAmongOthers;
  } else if (file.IsInFirstPage(firstWriter + sessions)) {
    if (!file.IsUsedElsewhere(firstWriter + sessions)) return true;
    table.locksAmongOthers = 100;
  }
  if (!file.IsFileLockedOrRequestedElsewhere() && !file.AreLockedElsewhere(firstWriter, sessions))
    return true;
  file.UnlockBytes(byte);
  return false;
}

// Waiting

bool TKRVDatabaseTableLockManager::GivesWay(const Table& table, int32_t session, Type type) const {
  using std::chrono::steady_clock;
  if (givesWayUntil == steady_clock::time_point() || type == Type::Open || type == Type::Read)
    return false;
  if (steady_clock::now() > givesWayUntil) {
    givesWayUntil = {};
    return false;
  }
  const int32_t page = table.file.StartPage();
  return table.file.Waits().IsAwaitedElsewhere(page) ||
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

// Whether a reader who is about to begin lets a writer go first. Readers with locks don't: the
// writer may be waiting for these. Nobody does for long, as the writer may have to wait much
// longer.
bool TKRVDatabaseTableLockManager::MustYield(Table& table, int32_t session) {
  constexpr auto kLongest = std::chrono::seconds(10);
  auto& since = table.sessions[session].yieldsSince;
  if (!IsRequested(table, session) && !table.file.file_.IsRequestedElsewhere()) {
    since.reset();
    return false;
  }
  if (HasLocks(session)) return false;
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
  const int32_t sessions = file.Sessions();
  for (int32_t i = 0; i < static_cast<int32_t>(kRecordLock); ++i)
    if (Excludes(wait.type, i))
      for (const int32_t byte : file.file_.FindLockedElsewhere(i * sessions, sessions))
        holders.push_back({byte - i * sessions, static_cast<Type>(i)});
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
    if (const auto wait = FindWait(holder, file.Waits()))
      std::ranges::copy(FindHolders(holder, *wait, file.file_.Manager()),
                        std::back_inserter(holders));
  }
  return false;
}

std::optional<int> TKRVDatabaseTableLockManager::UserOf(int32_t session) {
  const std::lock_guard guard(mutex_);
  return FindUser(session);
}

std::optional<int> TKRVDatabaseTableLockManager::FindUser(int32_t session) const {
  for (const auto& [page, table] : tables_) {
    const auto held = table.sessions.find(session);
    if (held != table.sessions.end() && held->second.HasLocks()) return held->second.user;
  }
  return {};
}

std::vector<int32_t> TKRVDatabaseTableLockManager::SessionsOf(int thread) {
  const std::lock_guard guard(mutex_);
  std::set<int32_t> found;
  for (const auto& [page, table] : tables_)
    for (const auto& [session, held] : table.sessions)
      if (held.user == thread && held.HasLocks()) found.insert(session);
  return {found.begin(), found.end()};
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
  if (TKRVWaitsAcrossFiles::Await(*this, session)) FailInCircle();
}

void TKRVDatabaseTableLockManager::AwaitInFile(int32_t session, Type type,
                                               const TKRVTableLocksFile& file) {
  const std::lock_guard guard(mutex_);
  const TKRVTableWait wait{file.StartPage(), type};
  Waiting& waiting = waiting_.try_emplace(session, Waiting{{}, file, {}}).first->second;
  if (waiting.wait != wait) {
    if (waiting.wait) file.Waits().End(session, *waiting.wait);
    file.Waits().Tell(session, wait);
    waiting.wait = wait;
    waiting.circles = 0;
  }
  const std::vector<Holder> holders = FindHolders(session, wait, file);
  for (const Holder& holder : holders)
    if (const auto user = FindUser(holder.session)) RequireNoWaitOf(*user);

  // Readers are asked only when they alone are in the way: otherwise they would wait for nothing.
  const bool isForReaders = type == Type::Write && std::ranges::all_of(holders, [](Holder holder) {
                              return holder.type == Type::Read;
                            });
  const auto request = waiting.requests.find(file.StartPage());
  if (request == waiting.requests.end()) {
    if (isForReaders) waiting.requests.insert({file.StartPage(), {file, file.file_.LockRequest()}});
  } else if (!isForReaders) {
    if (request->second.hasByte) file.file_.UnlockRequest();
    waiting.requests.erase(request);
  } else if (!request->second.hasByte) {
    request->second.hasByte = file.file_.LockRequest();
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
  if (waiting.wait) waiting.file.Waits().End(session, *waiting.wait);
  for (const auto& [page, request] : waiting.requests)
    if (request.hasByte) request.file.file_.UnlockRequest();
  waiting_.erase(found);
}

void TKRVDatabaseTableLockManager::Clear() {
  const std::lock_guard guard(mutex_);
  tables_.clear();
  waiting_.clear();
}

bool TKRVDatabaseTableLockManager::KeepsWritersOut(int32_t session,
                                                   const TKRVTableLocksFile& file) {
  const std::lock_guard guard(mutex_);
  const auto table = tables_.find(file.StartPage());
  if (table == tables_.end()) return false;
  const auto held = table->second.sessions.find(session);
  return held != table->second.sessions.end() &&
         (held->second.Has(Type::Read) || held->second.Has(Type::Transaction) ||
          held->second.Has(Type::Write) || held->second.Has(Type::Exclusive));
}

// Gives bytes to the locks that are no longer covered.
void TKRVDatabaseTableLockManager::ShowCovered(const Table& table, int32_t session, Held& held) {
  for (const Type type : {Type::Write, Type::Transaction, Type::Edit, Type::Read, Type::Open}) {
    bool& hasByte = held.hasByte[static_cast<size_t>(type)];
    if (!held.Has(type) || hasByte || held.Covers(type)) continue;
    if (!table.file.file_.LockBytes(table.file.ByteOf(type, session)))
      throw EKRVException(errors::TableLockFailed, "Cannot set table lock");
    hasByte = true;
  }
}

void TKRVDatabaseTableLockManager::ReleaseByte(Table& table, int32_t session, Type type) {
  Held& held = table.sessions[session];
  if (type == Type::Transaction) {
    held.isOnlyEditor = false;
    if (held.record && !held.hasByte[kRecordLock]) ShowRecord(table, session, held);
  }
  if (!std::exchange(held.hasByte[static_cast<size_t>(type)], false)) return;
  const TKRVInternalDBDirectAccessFile& file = table.file.file_;
  if (type == Type::Exclusive) {
    ShowCovered(table, session, held);
  } else if (held.HasUncovered()) {
    // Nobody may look for locks in between.
    if (!RetryAreaLock([&] { return file.LockFile(); }))
      throw EKRVException(errors::TableUnlockFailed, "Cannot unlock table");
    ShowCovered(table, session, held);
    file.UnlockFile();
  }
  const bool released = type == Type::Exclusive
                            ? file.UnlockFile()
                            : file.UnlockBytes(table.file.ByteOf(type, session));
  if (!released) throw EKRVException(errors::TableUnlockFailed, "Cannot unlock table");
}

void TKRVDatabaseTableLockManager::UnlockTable(int32_t session, Type type,
                                               const TKRVTableLocksFile& file, bool onlyIfHeld) {
  const std::lock_guard guard(mutex_);
  Table& table = TableOf(file);
  int& count = table.sessions[session].counts[static_cast<size_t>(type)];
  if (count == 0) {
    if (onlyIfHeld) return;
    throw EKRVException(errors::TableLockMissing, "Cannot remove table lock. Lock not found");
  }
  if (--count > 0) return;
  ReleaseByte(table, session, type);
  if (type == Type::Open || type == Type::Exclusive) ForgetUnused();
}

// Every cursor has a lock of one of those types, so this finds tables that nobody uses any more.
// Their locks file may be deleted next, and its page belong to another one.
void TKRVDatabaseTableLockManager::ForgetUnused() {
  std::erase_if(tables_, [](const auto& table) {
    return std::ranges::all_of(table.second.sessions,
                               [](const auto& held) { return held.second.IsEmpty(); });
  });
}

// Records

TKRVLockAnswer TKRVDatabaseTableLockManager::LockRecord(int32_t session,
                                                        const TKRVTableLocksFile& file,
                                                        TKRVRecordID record) {
  const std::lock_guard guard(mutex_);
  Table& table = TableOf(file);
  if (table.sessions[session].record) return TKRVLockAnswer::Refused;
  return TryLockRecord(table, session, record) ? TKRVLockAnswer::Locked : TKRVLockAnswer::Busy;
}

bool TKRVDatabaseTableLockManager::TryLockRecord(Table& table, int32_t session,
                                                 TKRVRecordID record) {
  const TKRVInternalDBDirectAccessFile& file = table.file.file_;
  Held& held = table.sessions[session];
  if (IsOnlyEditor(table, session, held)) {
    held.record = record;
    return true;
  }
  std::optional<FileLock> lock;
  if (!held.Has(Type::Exclusive)) {
    lock.emplace(file);
    if (!*lock || IsRecordLockedByOthers(table, session, record)) return false;
  }
  held.record = record;
  ShowRecord(table, session, held);
  return true;
}

// Tells the others which record the session has locked.
void TKRVDatabaseTableLockManager::ShowRecord(const Table& table, int32_t session, Held& held) {
  const TKRVInternalDBDirectAccessFile& file = table.file.file_;
  const int32_t sessions = table.file.Sessions();
  std::array<std::byte, TKRVRecordID::kSize> id;
  held.record->Write(id.data());
  try {
    file.DirectWriteBuffer(id, 6 * (sessions + session));
    if (!file.LockBytes(static_cast<int32_t>(kRecordLock) * sessions + session))
      throw EKRVException(errors::RecordLockFailed, "Cannot lock record");
  } catch (...) {
    held.record.reset();
    throw;
  }
  held.hasByte[kRecordLock] = true;
}

// The lock of a transaction lets nobody begin to edit: those there are now are all. Without any,
// nobody needs to be told which records the session locks.
bool TKRVDatabaseTableLockManager::IsOnlyEditor(const Table& table, int32_t session, Held& held) {
  if (held.isOnlyEditor || !held.Has(Type::Transaction)) return held.isOnlyEditor;
  const TKRVInternalDBDirectAccessFile& file = table.file.file_;
  const int32_t sessions = table.file.Sessions();
  held.isOnlyEditor =
      std::ranges::none_of(table.sessions,
                           [session](const auto& other) {
                             return other.first != session &&
                                    (other.second.record || other.second.Has(Type::Edit));
                           }) &&
      !file.AreLockedElsewhere(static_cast<int32_t>(Type::Edit) * sessions, sessions) &&
      !file.AreLockedElsewhere(static_cast<int32_t>(kRecordLock) * sessions, sessions);
  return held.isOnlyEditor;
}

bool TKRVDatabaseTableLockManager::IsRecordLockedByOthers(const Table& table, int32_t session,
                                                          TKRVRecordID record) {
  for (const auto& [other, locks] : table.sessions)
    if (other != session && locks.record == record) return true;

  const TKRVInternalDBDirectAccessFile& file = table.file.file_;
  const int32_t sessions = table.file.Sessions();
  const int32_t firstByte = static_cast<int32_t>(kRecordLock) * sessions;
  if (!file.AreLockedElsewhere(firstByte, sessions)) return false;
  std::vector<std::byte> ids(TKRVRecordID::kSize * sessions);
  file.DirectReadBuffer(ids, 6 * sessions);
  for (int32_t other = 0; other < sessions; ++other)
    if (TKRVRecordID::Read(&ids[TKRVRecordID::kSize * other]) == record &&
        file.AreLockedElsewhere(firstByte + other, 1))
      return true;
  return false;
}

bool TKRVDatabaseTableLockManager::IsRecordLocked(int32_t session, const TKRVTableLocksFile& file,
                                                  TKRVRecordID record) {
  const std::lock_guard guard(mutex_);
  Table& table = TableOf(file);
  Held& held = table.sessions[session];
  return !IsOnlyEditor(table, session, held) && IsRecordLockedByOthers(table, session, record);
}

bool TKRVDatabaseTableLockManager::IsOnlyEditor(int32_t session, const TKRVTableLocksFile& file) {
  const std::lock_guard guard(mutex_);
  Table& table = TableOf(file);
  return IsOnlyEditor(table, session, table.sessions[session]);
}

void TKRVDatabaseTableLockManager::UnlockRecord(int32_t session, const TKRVTableLocksFile& file) {
  const std::lock_guard guard(mutex_);
  Table& table = TableOf(file);
  Held& held = table.sessions[session];
  if (!held.record) return;
  held.record.reset();
  if (!std::exchange(held.hasByte[kRecordLock], false)) return;
  if (!table.file.file_.UnlockBytes(static_cast<int32_t>(kRecordLock) * table.file.Sessions() +
                                    session))
    throw EKRVException(errors::RecordUnlockFailed, "Cannot unlock record");
}

// Transactions

std::vector<TKRVTableLocksFile> TKRVDatabaseTableLockManager::TablesWith(int32_t session,
                                                                         auto condition) {
  const std::lock_guard guard(mutex_);
  std::vector<TKRVTableLocksFile> files;
  for (const auto& [page, table] : tables_) {
    const auto held = table.sessions.find(session);
    if (held != table.sessions.end() && condition(held->second)) files.push_back(table.file);
  }
  return files;
}

bool TKRVDatabaseTableLockManager::LockModifiedTables(int32_t session) {
  const auto changed =
      TablesWith(session, [](const Held& held) { return held.Has(Type::Transaction); });
  const struct WaitEnd {
    TKRVDatabaseTableLockManager& locks;
    int32_t session;
    ~WaitEnd() { locks.EndWait(session); }
  } end{*this, session};
  // All or none at a time: whoever reads one of them may need another one to finish.
  return RetryWithSleep(900, std::chrono::milliseconds(100), [&] {
    for (size_t i = 0; i < changed.size(); ++i) {
      if (LockTable(session, Type::Write, changed[i]) == TKRVLockAnswer::Locked) continue;
      for (size_t locked = i; locked-- > 0;) UnlockTable(session, Type::Write, changed[locked]);
      Await(session, Type::Write, changed[i]);
      return false;
    }
    return true;
  });
}

void TKRVDatabaseTableLockManager::ReleaseTransactionLocks(int32_t session) {
  const auto edited =
      TablesWith(session, [](const Held& held) { return held.record && !held.Has(Type::Edit); });
  for (const TKRVTableLocksFile& file : edited) LockTable(session, Type::Edit, file);

  const std::lock_guard guard(mutex_);
  for (auto& [page, table] : tables_) {
    const auto held = table.sessions.find(session);
    if (held == table.sessions.end()) continue;
    for (const Type type : {Type::Transaction, Type::Write})
      if (std::exchange(held->second.counts[static_cast<size_t>(type)], 0) > 0)
        ReleaseByte(table, session, type);
  }
  ForgetUnused();
}

}  // namespace krv
