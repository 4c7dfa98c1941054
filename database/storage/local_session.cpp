/*
 * Ties a session to the data of its database file and carries its transactions there. SetConnected
 * takes that data from DatabaseDataList and gives it back; each Use or UseNew that succeeds has to
 * be matched by one EndUse, also after an exception. StartTransaction takes a turn on the data,
 * which Commit and Rollback end. Both need databaseData_ as well as InTransaction, while flushing
 * and the like do nothing without a database.
 */
#include <memory>
#include <utility>

#include "database_list.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "session.h"

namespace krv {

TKRVLocalSession::~TKRVLocalSession() {
  try {
    SetConnected(false);
  } catch (const std::exception&) {
    // The database is closed as far as it could be.
  }
}

void TKRVLocalSession::SetConnected(bool connected) {
  if (connected == GetConnected()) return;
  // An inherited session drops its data without DisconnectSession or EndUse, and gets a lock of
  // its own. Asked to connect, it goes on below like a new one.
  if (IsInherited()) {
    databaseData_ = nullptr;
    InTransaction = false;
    Turn = std::make_shared<TKRVConnectionLock>();
    if (!connected) return;
  }
  DatabaseDataList& databases = DatabaseDataList::Instance();
  if (connected) {
    TKRVDatabaseData& database = databases.Use(*this);
    try {
      database.ConnectSession(*this);
    } catch (...) {
      databases.EndUse(database);
      throw;
    }
    // Set only after ConnectSession has succeeded, so a failed attempt leaves the pointer null.
    databaseData_ = &database;
    ReadOnly = database.ReadOnly;
    return;
  }
  // The pointer is cleared first and the guard calls EndUse last, even if DisconnectSession
  // throws.
  TKRVDatabaseData& database = *std::exchange(databaseData_, nullptr);
  const std::unique_ptr<TKRVDatabaseData, void (*)(TKRVDatabaseData*)> end(
      &database, [](TKRVDatabaseData* used) { DatabaseDataList::Instance().EndUse(*used); });
  database.DisconnectSession(*this);
}

// Doesn't connect this session: the data is used for this call only. UseNew gives null if the
// database is open already.
void TKRVLocalSession::CreateDatabase() {
  DatabaseDataList& databases = DatabaseDataList::Instance();
  TKRVDatabaseData* const database = databases.UseNew(*this);
  if (!database)
    throw EKRVException(errors::DatabaseAlreadyOpen,
                        "Cannot create database. Database is already open");
  const std::unique_ptr<TKRVDatabaseData, void (*)(TKRVDatabaseData*)> end(
      database, [](TKRVDatabaseData* used) { DatabaseDataList::Instance().EndUse(*used); });
  database->CreateDatabase();
}

// Works before the session is connected, too: it then connects for this call.
std::vector<std::string> TKRVLocalSession::GetTablesList() {
  const bool wasConnected = GetConnected();
  SetConnected(true);
  std::vector<std::string> names = databaseData_->GetTablesList();
  SetConnected(wasConnected);
  std::erase_if(names, [](const std::string& name) { return name.starts_with(kUnfinishedTable); });
  return names;
}

bool TKRVLocalSession::TableExists(std::string_view name) {
  const bool wasConnected = GetConnected();
  SetConnected(true);
  const bool exists = databaseData_->TableExists(name);
  SetConnected(wasConnected);
  return exists;
}

void TKRVLocalSession::RequireTransaction() const {
  if (!InTransaction || !databaseData_)
    throw EKRVException(errors::NotInTransaction,
                        "Database is not in transaction. Cannot perform operation");
}

void TKRVLocalSession::StartTransaction() {
  // The turn comes before the flag: if TakeTurn throws, no transaction has begun.
  if (databaseData_ && !InTransaction) databaseData_->TakeTurn(*this);
  InTransaction = true;
  HasHalfChange = false;
}

void TKRVLocalSession::Commit(bool flushBuffers) {
  RequireTransaction();
  if (HasHalfChange)
    throw EKRVException(errors::CommitUnfinished,
                        "A statement failed and could not be taken back whole, as on a full disk. "
                        "The transaction can only be rolled back");
  // If this throws, InTransaction and the turn remain, so Rollback is still possible.
  databaseData_->Commit(SessionID, flushBuffers);
  InTransaction = false;
  databaseData_->EndTurn(*this);
  // The transaction has ended, even if flushing fails: repeating it would apply its changes twice.
  if (flushBuffers) databaseData_->FlushBuffers();
}

void TKRVLocalSession::Rollback() {
  RequireTransaction();
  const std::lock_guard lock(databaseData_->Lock());
  // Checked before anything is undone: if it throws, the transaction is still whole and open.
  databaseData_->RequireNoHandler();
  databaseData_->Rollback(SessionID);
  InTransaction = false;
  databaseData_->EndTurn(*this);
}

void TKRVLocalSession::FlushBuffers() {
  if (databaseData_) databaseData_->FlushBuffers();
}

void TKRVLocalSession::MarkComplete() {
  if (databaseData_) databaseData_->MarkComplete();
}

bool TKRVLocalSession::SaveLastCommit(TKRVStream& copy, const std::function<bool()>& goesOn) {
  // Without a database there is nothing to save, which counts as success.
  return !databaseData_ || databaseData_->SaveLastCommit(copy, goesOn);
}

void TKRVLocalSession::TruncateDatabaseFile() {
  if (databaseData_) databaseData_->TruncateFreeTail();
}

}  // namespace krv
