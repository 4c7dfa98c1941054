// Locks are tested and taken while the table's whole locks file is locked; an exclusive lock keeps it locked. While a
// stronger lock of the same session covers another one, other processes see only the stronger one. The weaker one is
// shown when the stronger one is released.

#include "table_lock_manager.h"

#include <algorithm>
#include <utility>

#include "krv_exception.h"
#include "native_errors.h"
#include "retry.h"
#include "table_locks.h"
#include "thread_number.h"

namespace krv {
namespace {

using Type = TKRVTableLockType;

// Whether a lock of type `strong` keeps others from every lock that one of type `weak` keeps them
// from.
constexpr bool Covers(Type strong, Type weak) {
  return std::ranges::all_of(kExcludedLocks, [=](uint8_t excluded) {
    return !(excluded >> static_cast<size_t>(weak) & 1) ||
           (excluded >> static_cast<size_t>(strong) & 1);
  });
}

bool AreOthersKeptOut(const TKRVTableLocksFile& file) { return file.Pages().AreOthersKeptOut(); }

class FileLock {
 public:
  explicit FileLock(const TKRVTableLocksFile& file) : file_(file), locked_(file.LockFile()) {}
  ~FileLock() {
    if (locked_) file_.UnlockFile();
  }
  explicit operator bool() const { return locked_; }
  void Keep() { locked_ = false; }

 private:
  const TKRVTableLocksFile& file_;
  bool locked_;
};

}  // namespace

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
  if (held.Has(type)) {
    if (type == Type::Edit) return TKRVLockAnswer::Refused;
    ++held.counts[static_cast<size_t>(type)];
    NoteThread(session, held, type, false);
    return TKRVLockAnswer::Locked;
  }
  if (!GivesWay(table, session, type) && !IsOthersTurn(table, session, type) &&
      TryLockTable(table, session, type)) {
    NoteThread(session, held, type, true);
    return TKRVLockAnswer::Locked;
  }
  ForgetUnused();
  return TKRVLockAnswer::Busy;
}

void TKRVDatabaseTableLockManager::NoteThread(int32_t session, Held& held, Type type, bool isNew) {
  if (type == Type::Read || type == Type::Open) held.thread = ThisThread();
  if (type == Type::Read || type == Type::Open) return;
  if (static_cast<size_t>(session) >= changers_.size()) changers_.resize(session + size_t{1});
  Changers& changers = changers_[session];
  changers.last = ThisThread();
  if (changers.locks == 0) {
    changers.first = changers.last;
    changers.since = Clock::now();
  }
  changers.locks += isNew;
}

TKRVHolder TKRVDatabaseTableLockManager::ChangerOf(int32_t session) const {
  if (static_cast<size_t>(session) >= changers_.size()) return {};
  return {.first = changers_[session].first, .last = changers_[session].last};
}

void TKRVDatabaseTableLockManager::NoteEnd(int32_t session, Type type) {
  if (type == Type::Read || type == Type::Open) return;
  Changers& changers = changers_[session];
  if (--changers.locks == 0) GiveWayAfter(Clock::now() - changers.since);
}

bool TKRVDatabaseTableLockManager::Held::Covers(Type type) const {
  for (const Type own : {Type::Read, Type::Edit, Type::Transaction, Type::Write, Type::Exclusive})
    if (isShown[static_cast<size_t>(own)] && krv::Covers(own, type)) return true;
  return false;
}

bool TKRVDatabaseTableLockManager::Held::HasUncovered() const {
  for (const Type type : {Type::Write, Type::Transaction, Type::Edit, Type::Read, Type::Open})
    if (Has(type) && !isShown[static_cast<size_t>(type)] && !Covers(type)) return true;
  return false;
}

bool TKRVDatabaseTableLockManager::TryLockTable(Table& table, int32_t session, Type type) {
  const TKRVTableLocksFile& file = table.file;
  Held& held = table.sessions[session];
  if (!held.Covers(type)) {
    for (const auto& [other, locks] : table.sessions)
      for (size_t i = 0; i < kTableLockTypes; ++i)
        if (other != session && Excludes(type, i) &&
            (locks.counts[i] > 0 || (i == kRecordLock && locks.record)))
          return false;

    const bool isShort = type == Type::Read || type == Type::Open;
    const bool isForAll = type == Type::Exclusive;
    const bool isHidden = !isForAll && AreOthersKeptOut(file) && !IsRequested(table, session, type);
    if (isHidden || (!isForAll && TryQuickLock(table, session, type))) {
      if (isShort && !yieldsSince_.empty()) yieldsSince_.erase({file.StartPage(), type});
    } else {
      if (isShort && MustYield(table, session, type)) return false;
      FileLock lock(file);
      if (!lock || file.IsExcludedElsewhere(type)) return false;
      if (isForAll)
        lock.Keep();
      else if (!file.Lock(static_cast<size_t>(type), session))
        throw EKRVException(errors::TableLockFailed, "Cannot set table lock");
    }
    held.isShown[static_cast<size_t>(type)] = !isHidden;
    hasUnshown_ |= isHidden;
  }
  held.counts[static_cast<size_t>(type)] = 1;
  return true;
}

// The fast path, which doesn't lock the whole locks file. The session shows its own lock first, and then looks for
// locks that exclude it. The holder of such a lock has locked the whole file, or shown the lock already, or will see
// this one. False when there may be such a lock; then the slow path decides.
bool TKRVDatabaseTableLockManager::TryQuickLock(Table& table, int32_t session, Type type) const {
  if (IsRequested(table, session, type)) return false;
  // A waiting session must not show the lock that it waits for, not even for a moment: others would
  // see a deadlock.
  if (type != Type::Open && type != Type::Read && waiting_.contains(session)) return false;
  const TKRVTableLocksFile& file = table.file;
  const auto byte = static_cast<size_t>(type);
  if (!file.Lock(byte, session)) return false;
  const auto isFree = [&] {
    if (type == Type::Open) return !file.IsExclusiveOrRequestedElsewhere();
    // When no other process uses the table, one look at all locks tells.
    if (table.locksAmongOthers > 0) {
      --table.locksAmongOthers;
    } else {
      if (file.IsUnusedElsewhere()) return true;
      table.locksAmongOthers = 100;
    }
    return type == Type::Read ? !file.HasWriterElsewhere() : !file.HasReaderOrWriterElsewhere();
  };
  if (isFree()) return true;
  file.Unlock(byte, session);
  return false;
}

void TKRVDatabaseTableLockManager::Begin(TKRVDiskPageManager& pages) {
  pages_ = &pages;
  number_ = pages.File().GetNumber();
  TKRVThreadWaits::AddFile(*this);
}

void TKRVDatabaseTableLockManager::End() {
  TKRVThreadWaits::RemoveFile(*this);
  const std::lock_guard guard(mutex_);
  tables_.clear();
  waiting_.clear();
  line_ = {};
  changers_.clear();
  told_.clear();
  yieldsSince_.clear();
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

void TKRVDatabaseTableLockManager::ShowAll() {
  const std::lock_guard guard(mutex_);
  if (!hasUnshown_) return;
  for (auto& [page, table] : tables_)
    for (auto& [session, held] : table.sessions) {
      ShowCovered(table, session, held);
      if (held.record && !held.isShown[kRecordLock] && !held.isOnlyEditor)
        ShowRecord(table, session, held);
    }
  hasUnshown_ = false;
}

// Shows the session's locks that no stronger one covers any more.
void TKRVDatabaseTableLockManager::ShowCovered(const Table& table, int32_t session, Held& held) {
  for (const Type type : {Type::Write, Type::Transaction, Type::Edit, Type::Read, Type::Open}) {
    bool& isShown = held.isShown[static_cast<size_t>(type)];
    if (!held.Has(type) || isShown || held.Covers(type)) continue;
    if (!table.file.Lock(static_cast<size_t>(type), session))
      throw EKRVException(errors::TableLockFailed, "Cannot set table lock");
    isShown = true;
  }
}

void TKRVDatabaseTableLockManager::Hide(Table& table, int32_t session, Type type) {
  Held& held = table.sessions[session];
  if (type == Type::Transaction) {
    held.isOnlyEditor = false;
    if (held.record && !held.isShown[kRecordLock]) {
      if (AreOthersKeptOut(table.file))
        hasUnshown_ = true;
      else
        ShowRecord(table, session, held);
    }
  }
  if (!std::exchange(held.isShown[static_cast<size_t>(type)], false)) return;
  const TKRVTableLocksFile& file = table.file;
  if (AreOthersKeptOut(file)) {
    hasUnshown_ = true;
  } else if (type == Type::Exclusive) {
    ShowCovered(table, session, held);
  } else if (held.HasUncovered()) {
    // No other process may test locks before the covered ones are shown.
    if (!RetryWithSleep(kLongestWait, [&] { return file.LockFile(); }))
      throw EKRVException(errors::TableUnlockFailed, "Cannot unlock table");
    ShowCovered(table, session, held);
    file.UnlockFile();
  }
  const bool released =
      type == Type::Exclusive ? file.UnlockFile() : file.Unlock(static_cast<size_t>(type), session);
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
  NoteEnd(session, type);
  Hide(table, session, type);
  WakeNext(table, type);
  file.Pages().ReleaseNotices().Send(file.StartPage());
  if (type == Type::Open || type == Type::Exclusive) ForgetUnused();
}

// Removes the tables that no cursor of this process uses any more: each cursor has an Open or an
// Exclusive lock. The locks file of such a table may be deleted next, and its start page reused for
// that of another table.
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
  const TKRVTableLocksFile& file = table.file;
  Held& held = table.sessions[session];
  if (IsOnlyEditor(table, session, held)) {
    held.record = record;
    return true;
  }
  std::optional<FileLock> lock;
  if (!held.Has(Type::Exclusive)) {
    if (!AreOthersKeptOut(file)) lock.emplace(file);
    if ((lock && !*lock) || !FindEditorsOf(table, session, record).empty()) return false;
  }
  held.record = record;
  if (AreOthersKeptOut(file)) return hasUnshown_ = true;
  try {
    ShowRecord(table, session, held);
  } catch (...) {
    held.record.reset();
    throw;
  }
  // Another process may have begun to change the table since this session got its lock to edit, and have looked for
  // editors before this session showed its record. Then the user's changes would be refused only when they are posted.
  if (held.Has(Type::Transaction) || held.Has(Type::Write) || held.Has(Type::Exclusive) ||
      !file.IsLockedElsewhere(static_cast<size_t>(Type::Transaction),
                              static_cast<size_t>(Type::Transaction)))
    return true;
  HideRecord(table, session, held);
  return false;
}

// Shows other processes which record the session has locked.
void TKRVDatabaseTableLockManager::ShowRecord(const Table& table, int32_t session, Held& held) {
  table.file.WriteRecord(session, *held.record);
  if (!table.file.Lock(kRecordLock, session))
    throw EKRVException(errors::RecordLockFailed, "Cannot lock record");
  held.isShown[kRecordLock] = true;
}

// While a session has the Transaction lock, no other session can begin to edit the table. If none
// edits it now, record locks of this session needn't be shown to other processes.
bool TKRVDatabaseTableLockManager::IsOnlyEditor(const Table& table, int32_t session, Held& held) {
  if (held.isOnlyEditor || !held.Has(Type::Transaction)) return held.isOnlyEditor;
  held.isOnlyEditor =
      std::ranges::none_of(table.sessions,
                           [session](const auto& other) {
                             return other.first != session &&
                                    (other.second.record || other.second.Has(Type::Edit));
                           }) &&
      (AreOthersKeptOut(table.file) ||
       !table.file.IsLockedElsewhere(static_cast<size_t>(Type::Edit), kRecordLock));
  return held.isOnlyEditor;
}

// A session that has locked a record also has a lock for changing the table, so ChangerOf knows its
// threads.
std::vector<TKRVHolder> TKRVDatabaseTableLockManager::FindEditorsOf(const Table& table,
                                                                    int32_t session,
                                                                    TKRVRecordID record) {
  std::vector<TKRVHolder> editors;
  for (const auto& [other, locks] : table.sessions)
    if (other != session && locks.record == record) editors.push_back(ChangerOf(other));
  if (!AreOthersKeptOut(table.file))
    for (const int32_t other : table.file.FindEditorsElsewhere(record))
      editors.push_back({.file = this, .session = other});
  if (!editors.empty()) table.file.Pages().ReleaseNotices().Expect(table.file.StartPage());
  return editors;
}

std::vector<TKRVHolder> TKRVDatabaseTableLockManager::FindEditors(int32_t session,
                                                                  const TKRVTableLocksFile& file,
                                                                  TKRVRecordID record) {
  const std::lock_guard guard(mutex_);
  Table& table = TableOf(file);
  if (IsOnlyEditor(table, session, table.sessions[session])) return {};
  return FindEditorsOf(table, session, record);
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
  if (held.record) HideRecord(table, session, held);
}

void TKRVDatabaseTableLockManager::HideRecord(const Table& table, int32_t session, Held& held) {
  held.record.reset();
  if (!std::exchange(held.isShown[kRecordLock], false)) return;
  if (!table.file.Unlock(kRecordLock, session))
    throw EKRVException(errors::RecordUnlockFailed, "Cannot unlock record");
  table.file.Pages().ReleaseNotices().Send(table.file.StartPage());
}

// Transactions

std::list<TKRVTableLocksFile> TKRVDatabaseTableLockManager::TablesWith(int32_t session,
                                                                       auto condition) {
  const std::lock_guard guard(mutex_);
  std::list<TKRVTableLocksFile> files;
  for (const auto& [page, table] : tables_) {
    const auto held = table.sessions.find(session);
    if (held != table.sessions.end() && condition(held->second)) files.push_back(table.file);
  }
  return files;
}

std::optional<int32_t> TKRVDatabaseTableLockManager::LockModifiedTables(int32_t session) {
  auto changed = TablesWith(session, [](const Held& held) { return held.Has(Type::Transaction); });
  const struct WaitEnd {
    TKRVDatabaseTableLockManager& locks;
    int32_t session;
    ~WaitEnd() { locks.EndWait(session); }
  } end{*this, session};
  std::optional<int32_t> refused;
  // To avoid deadlock, lock all of the tables or none: a reader of one may need another one to finish. The next try
  // begins with the table that was refused. If each try first locked others for a moment, that reader could take it for
  // a deadlock.
  const auto areLocked = [&] {
    for (auto file = changed.begin(); file != changed.end(); ++file) {
      if (LockTable(session, Type::Write, *file) == TKRVLockAnswer::Locked) continue;
      for (auto locked = file; locked != changed.begin();)
        UnlockTable(session, Type::Write, *--locked);
      changed.splice(changed.begin(), changed, file);
      refused = file->StartPage();
      RequireEnd(Await(session, Type::Write, *file));
      return false;
    }
    return true;
  };
  if (RetryUnlocked(kLongestWait, areLocked)) return {};
  return refused;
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
      if (std::exchange(held->second.counts[static_cast<size_t>(type)], 0) > 0) {
        NoteEnd(session, type);
        Hide(table, session, type);
        WakeNext(table, type);
        table.file.Pages().ReleaseNotices().Send(page);
      }
  }
  ForgetUnused();
}

}  // namespace krv
