#include "sql_tables.h"

#include <algorithm>
#include <exception>
#include <filesystem>
#include <optional>
#include <system_error>
#include <utility>

#include "engine_error.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "retry.h"
#include "table_data.h"

namespace krv {

namespace {

TKRVLocalCursor& Opened(TKRVLocalCursor& cursor, const TKRVTableName& name, bool inMemoryOnly) {
  cursor.InMemory = inMemoryOnly;
  try {
    cursor.Open();
  } catch (const std::exception& error) {
    throw EKRVException::CreateFmt(errors::TableNotOpened,
                                   "Cannot open table %s, InMemory = %d: %s", name.TableName,
                                   name.InMemory, error.what());
  }
  return cursor;
}

bool IsSame(const TKRVLocalCursor& table, const TKRVLocalSession& session, std::string_view name) {
  return table.Session->DatabaseData() == session.DatabaseData() &&
         EqualIgnoringCase(table.TableName, name);
}

}  // namespace

TOpenTable::TOpenTable(TKRVLocalSession& session, const TKRVTableName& name, bool inMemoryOnly)
    : Name(name), Cursor(session, name.TableName), Record(Opened(Cursor, name, inMemoryOnly)) {}

void RequireNoTransaction(const TKRVLocalSession& session, std::string_view otherDatabase) {
  if (!session.InTransaction) return;
  throw EKRVException::CreateFmt(
      errors::ChangeOutsideTransaction,
      "Cannot change '%s' in a transaction: ROLLBACK takes back changes of the query's own "
      "database only. End the transaction first",
      otherDatabase);
}

TKRVLocalSession& TKRVSQLTables::GetSession(const TKRVTableName& name) {
  if (IsInOtherFile(name)) RequireNoTransaction(context_.GetSession(), name.DatabaseName);
  CloseIdle();
  return FindSession(name);
}

TKRVLocalSession& TKRVSQLTables::GetSessionOf(const std::string& databaseName,
                                              const TKRVTableName& name) {
  if (databaseName.empty() || name.InMemory || context_.InMemory) return GetSession(name);
  TKRVLocalSession& session = context_.GetSessionOf(databaseName);
  if (&session != &context_.GetSession()) RequireNoTransaction(context_.GetSession(), databaseName);
  return session;
}

// The name may also be that of the query's own file. This must not get a second session, in which a
// statement would wait for its own locks.
bool TKRVSQLTables::IsInOtherFile(const TKRVTableName& name) const {
  if (name.DatabaseName.empty() || name.InMemory || context_.InMemory) return false;
  std::error_code isMissing;
  return !std::filesystem::equivalent(name.DatabaseName, context_.GetSession().DatabaseFileName,
                                      isMissing);
}

// The session of the database that holds the table: the query's, the MEMORY database or another
// file.
TKRVLocalSession& TKRVSQLTables::FindSession(const TKRVTableName& name) {
  if (name.InMemory || context_.InMemory) return context_.GetMemorySession();
  if (!IsInOtherFile(name)) return context_.GetSession();
  TKRVLocalSession& session = files_[name.DatabaseName];
  if (session.GetConnected()) return session;
  session.DatabaseName = name.DatabaseName;
  session.DatabaseFileName = name.DatabaseName;
  session.Password.Text = name.Password;
  session.MultiUser = context_.GetSession().MultiUser;
  const RecursiveLock::Unlocked others;  // another program may lock that file for long
  try {
    session.SetConnected(true);
  } catch (const EKRVException& error) {
    // This process has the file open in the other mode.
    constexpr int32_t kOtherMode = errors::OtherUserMode;
    if (error.NativeError != kOtherMode) throw;
    session.MultiUser = !session.MultiUser;
    session.SetConnected(true);
  }
  return session;
}

TKRVLocalSession& TKRVSQLTables::GetTempSession() {
  if (!temp_.GetConnected()) {
    temp_.DatabaseName = "TEMP";
    temp_.IsAlone = true;
    temp_.SetConnected(true);
  }
  return temp_;
}

void TKRVSQLTables::LockForReading(TKRVLocalCursor& cursor) {
  if (std::ranges::find(locked_, &cursor) != locked_.end()) return;
  if (!cursor.LockTable(TKRVTableLockType::Read, isChanging_ ? kOneTry : kLongestWait)) {
    throw TKRVTableInUse(
        EKRVException(errors::StatementTableLocked, GetCursorStatusText(csTableLocked)));
  }
  locked_.push_back(&cursor);
}

void TKRVSQLTables::Unlock(TKRVLocalCursor& cursor) noexcept {
  if (std::erase(locked_, &cursor) == 0) return;
  try {
    cursor.UnlockTable(TKRVTableLockType::Read);
  } catch (const std::exception&) {
    // The lock ends with the session at the latest.
  }
}

void TKRVSQLTables::RunChange(const std::function<void()>& change) {
  using std::chrono::steady_clock;
  std::exception_ptr refusal;
  std::optional<steady_clock::time_point> editedSince;
  bool isEdited = false;
  const struct WaitEnd {
    ~WaitEnd() { TKRVThreadWaits::End(); }
  } end;
  const auto isDone = [&] {
    // The thread that edits the record may wait for a change of this transaction: a deadlock.
    if (std::exchange(isEdited, false) && TKRVThreadWaits::DoEditorsWait())
      std::rethrow_exception(refusal);
    refusal = nullptr;
    UnlockAll();  // also the tables that planning has read
    const struct Changing {
      bool& is;
      explicit Changing(bool& is) : is(is) { is = true; }
      ~Changing() { is = false; }
    } changing(isChanging_);
    try {
      change();
      return true;
    } catch (const TKRVTableInUse&) {
      refusal = std::current_exception();
    } catch (const EKRVEngineError& error) {
      if (error.ErrorCode != csRecordLocked) throw;
      const auto now = steady_clock::now();
      if (now - editedSince.value_or(now) > kLongestWaitForEditor) throw;
      if (!editedSince) editedSince = now;
      refusal = std::current_exception();
      isEdited = true;
    }
    UnlockAll();
    if (isEdited) TKRVThreadWaits::Pause();
    return false;
  };
  if (!RetryUnlocked(kLongestWait, isDone)) std::rethrow_exception(refusal);
}

void TKRVSQLTables::UnlockAll() noexcept {
  while (!locked_.empty()) Unlock(*locked_.back());
}

void TKRVSQLTables::NoteLook(const TKRVTableName& name, bool isThere) {
  if (!name.InMemory && !context_.InMemory && !IsInOtherFile(name))
    context_.NoteLook(name.TableName, isThere);
}

std::unique_ptr<TOpenTable> TKRVSQLTables::OpenAlone(const TKRVTableName& name) {
  try {
    auto table = std::make_unique<TOpenTable>(FindSession(name), name, context_.DisableTempFiles);
    NoteLook(name, true);
    return table;
  } catch (...) {
    NoteLook(name, false);
    throw;
  }
}

void TKRVSQLTables::KeepDatabase(std::optional<RecursiveLock::Purpose> purpose) {
  if (kept_ && !(purpose && kept_->MayGoOn())) kept_.reset();
  keepsFor_ = purpose;
}

void TKRVSQLTables::KeepDatabaseOf(const TKRVLocalSession& session) {
  TKRVDatabaseData& database = *session.DatabaseData();
  if (!kept_ || !kept_->IsOf(database.Lock())) {
    kept_.reset();
    kept_.emplace(database.Lock(), *keepsFor_);
  }
  // Within a transaction, others don't see the changes yet.
  const bool isCommitted = *keepsFor_ == RecursiveLock::Purpose::Change && !session.InTransaction;
  if (database.IsShared() || isCommitted) database.KeepOthersOut();
}

TKRVSQLTables::TTablePtr TKRVSQLTables::Open(const TKRVTableName& name) {
  if (keepsFor_ && used_.empty()) KeepDatabaseOf(FindSession(name));
  const auto found = std::ranges::find(idle_, name, &TOpenTable::Name);
  std::unique_ptr<TOpenTable> table;
  if (found == idle_.end()) {
    if (first_ && IsSame(*first_, FindSession(name), name.TableName)) first_->OpenIfThere();
    table = OpenAlone(name);
  } else {
    table = std::move(*found);
    idle_.erase(found);
  }
  used_.push_back(table.get());
  return {table.release(), TReturn{this}};
}

bool TKRVSQLTables::IsRead(const TKRVLocalCursor& table) const {
  const auto isIt = [&](const auto& open) {
    return open->Cursor.IsOpen() && IsSame(table, *open->Cursor.Session, open->Cursor.TableName);
  };
  return std::ranges::any_of(used_, isIt) || std::ranges::any_of(idle_, isIt);
}

TKRVSQLTables::TTablePtr TKRVSQLTables::OpenToChange(const TKRVTableName& name) {
  if (IsInOtherFile(name)) RequireNoTransaction(context_.GetSession(), name.DatabaseName);
  return Open(name);
}

void TKRVSQLTables::Keep(TOpenTable* returned) {
  constexpr size_t kMaxIdle = 16;
  std::unique_ptr<TOpenTable> table(returned);
  std::erase(used_, returned);
  // A cursor whose view of the table was changed isn't put back into the pool.
  if (idle_.size() == kMaxIdle || !table->Cursor.IsOpen() || table->Cursor.InImplicitTransaction())
    return;
  table->Cursor.SetSQLFilterExpression(nullptr);
  table->Cursor.SetIndexName({});
  table->Cursor.CancelRange();
  table->Cursor.WantedRecords = 0;
  table->Cursor.Needed = nullptr;
  table->Cursor.OldRecordBuffer = nullptr;
  table->Cursor.SetToBegin();
  table->Record.Select();
  idle_.push_back(std::move(table));
}

}  // namespace krv
