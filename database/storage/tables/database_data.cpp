/*
 * Owns the tables of one database, lists the sessions connected to it and settles which of them
 * may change it. ConnectSession gives a session a lock ID, and table locks, turns and waits are
 * kept under that ID until DisconnectSession drops them. TakeTurn waits until a session may change
 * the database, and EndTurn gives that up again. The lists are guarded by lock_, which must be
 * recursive, since methods that hold it call others that take it again.
 */
#include "database_data.h"

#include <algorithm>
#include <atomic>

#include "code_page.h"
#include "native_errors.h"
#include "page_manager.h"
#include "process_locks.h"
#include "retry.h"
#include "table_data.h"

namespace krv {

namespace {
// Shared by the whole process and atomic, so that databases opened at the same time get different
// numbers, even under one name.
std::atomic<int64_t> openings = 0;
}

TKRVDatabaseData::TKRVDatabaseData(std::string_view name) : Name(name), Opening(++openings) {}

TKRVDatabaseData::~TKRVDatabaseData() = default;

void TKRVDatabaseData::RequireWritable() const {
  if (ReadOnly) throw EKRVException(errors::DatabaseReadOnly, "Database is open for reading only");
}

// Keeps a pointer to the session, which must therefore disconnect before it is destroyed. The
// SessionID is the same for all, so only the LockID tells sessions apart.
void TKRVDatabaseData::ConnectSession(TKRVLocalSession& session) {
  const std::lock_guard lock(lock_);
  sessions_.push_back(&session);
  session.SessionID = kOnlySession;
  session.LockID = MakeLockID();
}

void TKRVDatabaseData::DisconnectSession(TKRVLocalSession& session) {
  const std::lock_guard lock(lock_);
  std::erase(sessions_, &session);
  session.InTransaction = false;
  ForgetLocks(session.LockID);
}

TKRVLockID TKRVDatabaseData::MakeLockID() {
  static std::atomic<int32_t> last = 0;
  return TKRVLockID{++last};
}

void TKRVDatabaseData::ForgetLocks(TKRVLockID lockID) {
  Turn.EndSession(lockID);
  for (const auto& table : tables_) table->Locks().EndSession(lockID);
}

bool TKRVDatabaseData::HasTableLocks(TKRVLockID session) const {
  return std::ranges::any_of(tables_,
                             [=](const auto& table) { return table->Locks().HasLocks(session); });
}

// The list is searched by session alone, so a session waits for one table at a time. Asking again
// keeps the first time; otherwise the limit in IsAwaitedAlone would never run out.
void TKRVDatabaseData::AwaitAlone(TKRVLockID session, std::string_view table) {
  if (std::ranges::find(aloneWaits_, session, &AloneWait::session) == aloneWaits_.end())
    aloneWaits_.push_back({session, std::string(table), std::chrono::steady_clock::now()});
}

// A session's own wait doesn't count. Another's counts during its first second; later, say after
// 1.5 seconds, only if MayChange allows the waiting session.
bool TKRVDatabaseData::IsAwaitedAlone(TKRVLockID session, std::string_view table) const {
  constexpr auto kLong = std::chrono::seconds(1);
  return std::ranges::any_of(aloneWaits_, [&](const AloneWait& wait) {
    return wait.session != session && EqualIgnoringCase(wait.table, table) &&
           (std::chrono::steady_clock::now() - wait.since < kLong || MayChange(wait.session));
  });
}

void TKRVDatabaseData::EndWait(TKRVLockID session) {
  Turn.EndWait(session);
  Line.Leave(session);
  std::erase_if(aloneWaits_, [=](const AloneWait& wait) { return wait.session == session; });
}

std::vector<std::string> TKRVDatabaseData::GetTablesList() {
  const std::lock_guard lock(lock_);
  std::vector<std::string> names;
  for (const auto& table : tables_) names.push_back(table->Name);
  return names;
}

bool TKRVDatabaseData::TableExists(std::string_view name) {
  return std::ranges::any_of(
      GetTablesList(), [&](const std::string& other) { return EqualIgnoringCase(other, name); });
}

void TKRVDatabaseData::RequireFreeName(std::string_view name) {
  if (TableExists(name))
    throw EKRVException::CreateFmt(errors::TableExists, "Table %s already exists", name);
}

TKRVTableData* TKRVDatabaseData::FindTableData(std::string_view name) {
  const std::lock_guard lock(lock_);
  for (const auto& table : tables_)
    if (EqualIgnoringCase(table->Name, name)) return table.get();
  return nullptr;
}

// The lock spans search and creation, so two callers can't both create the table. If
// CreateTableData throws, the list stays as it was.
TKRVTableData& TKRVDatabaseData::GetTableData(std::string_view name) {
  const std::lock_guard lock(lock_);
  if (TKRVTableData* table = FindTableData(name)) return *table;
  return *tables_.emplace_back(CreateTableData(name));
}

// Afterwards GetLastAutoincValue fails for these fields until the session adds a record with a
// number again.
void TKRVDatabaseData::ForgetSequences(const TKRVFieldDefs& fields) {
  const std::lock_guard lock(lock_);
  for (TKRVLocalSession* session : sessions_)
    for (const TKRVFieldDef& field : fields) session->SequenceValues.erase(field.ObjectID);
}

void TKRVDatabaseData::FreeTableData(TKRVTableData* table) {
  const std::lock_guard lock(lock_);
  std::erase_if(tables_, [&](const auto& owned) { return owned.get() == table; });
}

bool TKRVDatabaseData::ExchangeNames(TKRVLocalCursor& first, TKRVLocalCursor& second) {
  const std::lock_guard lock(lock_);
  if (!first.IsOpen()) {
    second.RenameTable(first.TableName);
    return true;
  }
  first.Close();
  second.Close();
  // Both lookups are done before anything is swapped, so each table is found by its old name.
  std::swap(FindTableData(first.TableName)->Name, FindTableData(second.TableName)->Name);
  return true;
}

void TKRVDatabaseData::TakeTurn(const TKRVLocalSession& session) {
  const TKRVLockID own = session.LockID;
  const std::lock_guard lock(lock_);
  // Ends the wait on each way out, by return or exception. Declared after the guard, it is
  // destroyed first, so Turn changes while lock_ is still held.
  const struct WaitEnd {
    TKRVChangeTurn& turn;
    TKRVLockID session;
    ~WaitEnd() { turn.EndWait(session); }
  } end{Turn, own};
  const bool isItsTurn = RetryUnlocked(kLongestWait, [&] {
    if (MayChange(own)) return true;
    RequireEnd(Turn.Await(own));
    return false;
  });
  if (!isItsTurn) throw EKRVException(errors::ChangedByOtherConnection, kInTransactionForTooLong);
  Turn.Take(own, TKRVChangeTurn::Use::Transaction);
}

void TKRVDatabaseData::EndTurn(const TKRVLocalSession& session) {
  const std::lock_guard lock(lock_);
  Turn.Release(session.LockID, TKRVChangeTurn::Use::Transaction);
}

void TKRVDatabaseData::RequireNoHandler() const {
  for (const auto& table : tables_) table->RequireNoHandler();
}

void TKRVDatabaseData::Commit(TKRVSessionID session, bool) {
  const std::lock_guard lock(lock_);
  for (const auto& table : tables_) table->CommitChanges(session, false);
}

void TKRVDatabaseData::Rollback(TKRVSessionID session) {
  const std::lock_guard lock(lock_);
  for (const auto& table : tables_) table->RollbackChanges(session, false);
}

}  // namespace krv
