/*
 * Implements a cursor on one table for a session of this process. Once Open has registered the
 * cursor with the shared table object, reading, locating and index changes are passed on to that
 * object through Table(), which throws if the cursor is closed. Creating, deleting, emptying and
 * renaming instead close the cursor and reach the table by its name. Operations that others can
 * hold up run through WaitForOthers, which repeats them under the lock of the database. Close
 * gives back what Open took, including the turn of an implicit transaction, and frees the table
 * object if nobody needs it any more.
 */
#include <algorithm>
#include <cstring>

#include "btree_record_index.h"
#include "cursor.h"
#include "field_search.h"
#include "forks.h"
#include "names.h"
#include "native_errors.h"
#include "retry.h"
#include "table_data.h"
#include "table_locks.h"
#include "table_scan.h"
#include "thread_number.h"
#include "unique_name.h"

namespace krv {

// Only the session and the name are noted here. Whether the table exists shows up in Open.
TKRVLocalCursor::TKRVLocalCursor(TKRVLocalSession& session, std::string_view tableName) {
  Session = &session;
  TableName = tableName;
}

TKRVLocalCursor::~TKRVLocalCursor() {
  RecordBuffer = nullptr;  // its owner may be gone
  // An exception that leaves a destructor ends the program, and Close may throw, for instance
  // while it ends an edit.
  try {
    Close();
  } catch (const std::exception&) {
    // The failure was reported by the operation that needed the data.
  }
}

// Goes through the session, not the table, so it also works while the cursor is closed.
TKRVDatabaseData& TKRVLocalCursor::Database() const {
  if (!Session->DatabaseData()) throw EKRVException(errors::CursorWithoutSession, "Pointer is nil");
  return *Session->DatabaseData();
}

// The caller passes the error number, so that a closed cursor is reported differently by different
// operations.
TKRVTableData& TKRVLocalCursor::Table(int32_t code) const {
  if (!tableData_) throw EKRVException(code, "Nil pointer occured");
  return *tableData_;
}

// Tables

// Runs `work` with the lock of the database, and again as long as others have the table open, until the `limit` is
// over.
void TKRVLocalCursor::WaitForOthers(auto work, std::chrono::milliseconds limit) {
  // Holds the latest refusal. It also shows that `work` was refused at least once, and only then
  // is there a wait to end.
  std::optional<TKRVTableInUse> refusal;
  const auto endWait = [&] {
    if (refusal) Database().EndWait(Session->LockID);
  };
  // Only TKRVTableInUse leads to another attempt. Any other exception ends the wait and goes
  // straight to the caller.
  const auto isDone = [&] {
    // Held for a single attempt only. Between attempts the others need this lock to close the
    // table.
    const std::lock_guard lock(Database().Lock());
    try {
      work();
      endWait();
      return true;
    } catch (const TKRVTableInUse& inUse) {
      refusal = inUse;
      return false;
    } catch (...) {
      endWait();
      throw;
    }
  };
  if (RetryUnlocked(limit, isDone)) return;
  // Time is up. Ending the wait changes data of the database, so it needs the lock again. There is
  // a refusal to throw, since isDone returns false only after storing one.
  const std::lock_guard lock(Database().Lock());
  endWait();
  throw *refusal;
}

// The table may be gone after this call, so callers must not use the reference again. A table for
// which EndsWithLastCursor is false outlives its cursors.
void TKRVLocalCursor::FreeIfUnused(TKRVTableData& table) {
  if (!table.HasCursors() && table.EndsWithLastCursor()) table.Database.FreeTableData(&table);
}

// Runs `change` on the table's object, with the cursor closed before and after.
void TKRVLocalCursor::ChangeTable(auto change) {
  // The cursor would otherwise count as a user of the table itself, and tableData_ could be left
  // pointing to an object that FreeIfUnused deletes.
  Close();
  TKRVTableData& table = Database().GetTableData(TableName);
  try {
    change(table);
  } catch (...) {
    // The table object may have no cursor at all here, so it has to be released after a failure as
    // well.
    FreeIfUnused(table);
    throw;
  }
  FreeIfUnused(table);
}

void TKRVLocalCursor::RequireTable(int32_t code) const {
  if (!Database().TableExists(TableName))
    throw EKRVException::CreateFmt(code, "Table '%s' not found", TableName);
}

// Returns false, and changes nothing, if there is a table of that name already.
bool TKRVLocalCursor::CreateTable(const TKRVFieldDefs& fields, const TKRVIndexDefs& indexes,
                                  const TKRVConstraintDefs& constraints) {
  Close();
  bool isNew = false;
  const std::lock_guard lock(Database().Lock());
  // With the list in use, nobody else can create a table of that name after the check.
  const auto use = Database().ReadOnly ? TKRVTableListUse::Reading : TKRVTableListUse::Changing;
  Database().OpenTable(TableName, use, [&](TKRVTableData* there) {
    isNew = !there;
    // The existing table was needed only for the check and may have no cursor to free it later.
    if (there) return FreeIfUnused(*there);
    ChangeTable(
        [&](TKRVTableData& table) { table.CreateTable(*this, fields, indexes, constraints); });
  });
  return isNew;
}

void TKRVLocalCursor::DeleteTable(std::chrono::milliseconds limit) {
  WaitForOthers(
      [&] {
        // Checked in each attempt, because another session may delete or rename the table between
        // two of them.
        RequireTable(errors::DeleteTableUnknown);
        ChangeTable([&](TKRVTableData& table) { table.DeleteTable(*this); });
      },
      limit);
}

void TKRVLocalCursor::EmptyTable() {
  WaitForOthers([&] {
    RequireTable(errors::EmptyTableUnknown);
    ChangeTable([&](TKRVTableData& table) { table.EmptyTable(*this); });
  });
}

void TKRVLocalCursor::RenameTable(std::string_view newName) {
  WaitForOthers([&] { Rename(newName); });
}

void TKRVLocalCursor::Rename(std::string_view newName) {
  RequireTable(errors::TableUnknown);
  if (newName == TableName)
    throw EKRVException::CreateFmt(errors::RenameTableTaken, "Cannot rename table '%s' into itself",
                                   newName);
  // A change of case only, as from Orders to ORDERS, skips this check, which could take the
  // table's own name for a taken one.
  if (!EqualIgnoringCase(newName, TableName)) {
    try {
      Database().RequireFreeName(newName);
    } catch (const EKRVException&) {
      // Another session may just have given this name to this very table.
      RequireTable(errors::TableUnknown);
      throw;
    }
  }
  CheckName(newName);
  ChangeTable([&](TKRVTableData& table) { table.RenameTable(*this, newName); });
  // The name changes only after success, so a repeated attempt still looks for the table under its
  // old name.
  TableName = newName;
}

bool TKRVLocalCursor::ExchangeNames(TKRVLocalCursor& other) {
  return Database().ExchangeNames(*this, other);
}

// Does nothing if the cursor is open already. A table that others hold up is tried again, while a
// missing one throws CursorTableMissing at once.
void TKRVLocalCursor::Open() {
  if (tableData_) return;
  WaitForOthers([&] {
    Database().OpenTable(TableName, TKRVTableListUse::Reading, [this](TKRVTableData* table) {
      if (!table)
        throw EKRVException::CreateFmt(errors::CursorTableMissing,
                                       "Table not found, table name = %s", TableName);
      try {
        table->OpenCursor(*this);
      } catch (...) {
        FreeIfUnused(*table);
        throw;
      }
      // Set only after OpenCursor has succeeded, so that Close never signs off a cursor that the
      // table doesn't know.
      tableData_ = table;
    });
    // The table knows the cursor by now, so a failure has to go through Close and not just through
    // FreeIfUnused.
    try {
      InitFieldDefs();
      scan_ = std::make_unique<TKRVScan>(*tableData_, *this);
      if (IsReplaced) BeginImplicitTransaction();
    } catch (...) {
      Close();
      throw;
    }
  });
  SetToBegin();
}

bool TKRVLocalCursor::OpenIfThere() {
  try {
    Open();
    return true;
  } catch (const EKRVException& error) {
    // Only a missing table gives false. Errors such as a table in use still reach the caller.
    if (error.NativeError != errors::CursorTableMissing) throw;
    return false;
  }
}

void TKRVLocalCursor::Close() {
  if (!tableData_) return;
  // The table of an inherited session is left alone: no lock is taken and nothing is signed off,
  // the cursor merely lets go of its pointers.
  if (Session->IsInherited()) {
    tableData_ = nullptr;
    LeaveToOtherProcess(scan_);
    return;
  }
  // Fetched first, because the lock guard still needs the database after FreeIfUnused may have
  // deleted the table.
  TKRVDatabaseData& database = tableData_->Database;
  const std::lock_guard lock(database.Lock());
  CloseAllBlobs();
  EndEdit();
  scan_ = nullptr;
  stored_ = nullptr;
  SetFilter(nullptr);
  // With the pointer cleared before the last steps, another call of Close returns at once, even if
  // one of these steps throws.
  TKRVTableData* const table = std::exchange(tableData_, nullptr);
  EndImplicitTransaction(database);
  table->CloseCursor(*this);
  FreeIfUnused(*table);
}

// Copies the table's definitions into the cursor and works out the buffer sizes from them. It has
// to run again whenever the fields change, as in RenameField.
void TKRVLocalCursor::InitFieldDefs() {
  TKRVTableData& table = Table(errors::CursorClosed);
  // Open calls this while it holds the same lock, so the lock must allow one thread to take it
  // repeatedly.
  const std::lock_guard lock(table.Database.Lock());
  TableFieldDefs = table.Fields.Defs;
  indexDefsVersion_ = -1;
  TakeIndexDefs(table);
  DataSize = TableFieldDefs.GetMemoryRecordSize();
  BufferSize = RecordSize();
  // A projection has its own FieldDefs, which must stay. Without one, the cursor shows the table's
  // fields one to one, and field 3 refers to table field 3.
  if (projectionSet_) return;
  FieldDefs = TableFieldDefs;
  for (size_t i = 0; i < FieldDefs.GetCount(); ++i)
    FieldDefs[i].TableFieldNo = static_cast<int32_t>(i);
}

bool TKRVLocalCursor::LockTable(TKRVTableLockType type, std::chrono::milliseconds limit) {
  TKRVTableData& table = Table(errors::LockCursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  return table.Locks().WaitForTable(Session->LockID, type, limit);
}
void TKRVLocalCursor::UnlockTable(TKRVTableLockType type) {
  TKRVTableData& table = Table(errors::UnlockTableCursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  table.Locks().UnlockTable(Session->LockID, type);
}

// The cursor has to be open if the session is in a transaction, since tableData_ is then used
// without a check.
TKRVTableLockType TKRVLocalCursor::LockForChange() const {
  return Session->InTransaction && tableData_->Database.IsShared() ? TKRVTableLockType::Transaction
                                                                   : TKRVTableLockType::Write;
}

// The lock stays held after the return. Each call needs its own UnlockTableData, and the cursor
// must stay open in between, because the lock is found through the table.
void TKRVLocalCursor::LockTableData() { Table(errors::CursorClosed).Database.Lock().lock(); }
void TKRVLocalCursor::UnlockTableData() {
  Table(errors::UnlockCursorClosed).Database.Lock().unlock();
}

// Structure

void TKRVLocalCursor::UpdateIndexDefs() {
  TKRVTableData& table = Table(errors::CursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  TakeIndexDefs(table);
}

void TKRVLocalCursor::Refresh() {
  UpdateIndexDefs();
  InvalidateRecordBitmap();
}

void TKRVLocalCursor::RenameField(std::string_view oldName, std::string_view newName) {
  Table(errors::CursorClosed).RenameField(oldName, newName);
  // The cursor works on copies of the definitions, which still have the old name.
  InitFieldDefs();
}

// Waits for writers as readers do. Then others get five more seconds to close the table.
void TKRVLocalCursor::ChangeIndexes(auto change) {
  TKRVTableData& table = Table(errors::CursorClosed);
  {
    const std::lock_guard lock(table.Database.Lock());
    // The lock object lasts only for this statement. It serves to wait for writers, or to fail
    // with TableDataLocked, and doesn't cover the change below.
    TKRVOperationLock(table.Locks(), *this, TKRVTableLockType::Read)
        .Require(errors::TableDataLocked);
  }
  // Unlike ChangeTable, this leaves the cursor open, so `table` stays valid through all attempts.
  WaitForOthers([&] { change(table); });
  UpdateIndexDefs();
}

void TKRVLocalCursor::AddIndex(const TKRVIndexDef& index) {
  ChangeIndexes([&](TKRVTableData& table) { table.CreateIndex(*this, index); });
}

void TKRVLocalCursor::DeleteIndex(std::string_view name) {
  ChangeIndexes([&](TKRVTableData& table) { table.DropIndex(*this, name); });
}

void TKRVLocalCursor::DeleteAllIndexes() {
  ChangeIndexes([&](TKRVTableData& table) { table.DropAllIndexes(*this); });
}

std::string TKRVLocalCursor::CreateTemporaryIndex(std::span<const TKRVIndexColumn> columns) {
  std::vector<TKRVIndexColumn> own(columns.begin(), columns.end());
  for (TKRVIndexColumn& column : own) {
    // The name may be an alias, under which only this cursor knows the field.
    if (TableFieldDefs.FindByName(column.Name)) continue;
    // If the cursor shows the table's field Amount as Total, a column Total becomes Amount here. A
    // name that is unknown in both lists stays as it is.
    if (const TKRVFieldDef* shown = FieldDefs.FindByName(column.Name))
      column.Name = TableFieldDefs[shown->TableFieldNo].Name;
  }
  const std::string name = Table(errors::CursorClosed).CreateTemporaryIndex(*this, own);
  UpdateIndexDefs();
  return name;
}

void TKRVLocalCursor::ActivateTemporaryIndex(std::span<const TKRVIndexColumn> columns) {
  SetIndexName(CreateTemporaryIndex(columns));
  // All columns of the new index count as key columns, so an index on two columns sets 2.
  SetDistinctKeyCount(static_cast<int32_t>(columns.size()));
}

// Reading

void TKRVLocalCursor::InitRecord(std::byte* record, bool applyDefaults) {
  const size_t bitmapSize = NullBitmapSize(TableFieldDefs.GetCount());
  // A record starts with its null bitmap, followed by the values. With a DataSize of 40 and a
  // bitmap of 2 bytes, 2 bytes are set to 0xFF and the other 38 to zero, so nothing of the
  // buffer's former contents remains.
  std::memset(record, 0xFF, bitmapSize);
  std::memset(record + bitmapSize, 0, DataSize - bitmapSize);
  // Without defaults the table isn't needed, so this part also works for a cursor that isn't open.
  if (!applyDefaults || IsTemporary) return;
  TKRVTableData& table = Table(errors::CursorClosed);
  table.Fields.ApplyDefaults(record);
  table.ApplyBlobDefaults(*this, record);
}

void TKRVLocalCursor::FreeRecordBuffer(OwnedRecord& record) {
  // Pending BLOB values are found by the record's address, so they must go before the memory does.
  if (record && tableData_) tableData_->DropPendingBlobs(record.get());
  record = nullptr;
}

TKRVGetResult TKRVLocalCursor::GetRecord(TKRVGetMode mode) {
  return Table(errors::CursorClosed).GetRecord(*this, mode);
}

size_t TKRVLocalCursor::GetNextRecords(std::byte* records, size_t count, bool forward) {
  return Table(errors::CursorClosed).GetNextRecords(*this, records, count, forward);
}

// Only the flags change. No record is read, and the table isn't asked.
void TKRVLocalCursor::SetToBegin() {
  Bof = true;
  Eof = false;
}
void TKRVLocalCursor::SetToEnd() {
  Bof = false;
  Eof = true;
}

int64_t TKRVLocalCursor::GetRecordCount() {
  return Table(errors::CursorClosed).GetRecordCount(*this);
}
int64_t TKRVLocalCursor::EstimateRecordCount() {
  return Table(errors::CursorClosed).EstimateRecordCount(*this);
}
std::optional<int64_t> TKRVLocalCursor::CountInIndex() {
  return Table(errors::CursorClosed).CountInIndex(*this);
}
size_t TKRVLocalCursor::CountColumnsInOrder(const std::byte* record, size_t columns) {
  return Table(errors::CursorClosed).CountColumnsInOrder(*this, record, columns);
}
int64_t TKRVLocalCursor::GetRecNo() { return Table(errors::CursorClosed).GetRecNo(*this); }
void TKRVLocalCursor::SetRecNo(int64_t number) {
  Table(errors::CursorClosed).SetRecNo(*this, number);
}

// Finds a record whose fields equal the values, with field names separated by semicolons. "City;
// Name" needs two values, and a different number of values throws before anything is searched.
bool TKRVLocalCursor::Locate(std::string_view fields, std::span<const TKRVVariant> values,
                             LocateOptions options) {
  std::vector<std::string_view> names;
  if (values.size() == 1 && FieldDefs.FindByName(fields)) {
    names = {fields};  // which may hold a semicolon, or begin with a blank
    fields = {};
  }
  // The condition lets the loop run once more after a trailing semicolon, so "A;" gives two names,
  // the second one empty.
  for (size_t from = 0; !fields.empty() && from <= fields.size();) {
    const size_t end = std::min(fields.find(';', from), fields.size());
    const std::string_view piece = fields.substr(from, end - from);
    std::string_view name = piece;
    // For a piece of blanks only, find_first_not_of returns npos, which std::min limits to the
    // length. In the next statement npos + 1 becomes 0. Both leave an empty name.
    name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
    name = name.substr(0, name.find_last_not_of(' ') + 1);
    // The name without its outer blanks is preferred. If there is no such field, the piece counts
    // exactly as written.
    names.push_back(FieldDefs.FindByName(name) ? name : piece);
    from = end + 1;
  }
  if (names.size() != values.size())
    throw EKRVException::CreateFmt(errors::KeyValueCountDiffers,
                                   "Count of FieldNames (%d) not equal counts of KeyValues (%d)",
                                   names.size(), values.size());
  FieldSearch search(*this, options);
  for (size_t i = 0; i < names.size(); ++i) search.Add(names[i], TKRVKeyRelation::Equal, values[i]);
  return Locate(search);
}

bool TKRVLocalCursor::Locate(TKRVBaseExpression& condition) {
  return Table(errors::CursorClosed).Locate(*this, condition);
}

bool TKRVLocalCursor::LocateByComparison(std::string_view field, TKRVKeyRelation relation,
                                         const TKRVVariant& value) {
  FieldSearch search(*this);
  search.Add(field, relation, value);
  return Locate(search);
}

bool TKRVLocalCursor::FindKey(TKRVKeyRelation relation, const std::byte* key, int32_t fieldCount) {
  return Table(errors::CursorClosed).FindKey(*this, relation, key, fieldCount);
}

// Transactions of one operation

void TKRVLocalCursor::BeginChanges() {
  // What an earlier run of changes found out about other editors and the stored version no longer
  // holds.
  isInChanges_ = true;
  isOnlyEditor_ = false;
  storedVersion_.reset();
}

void TKRVLocalCursor::EndChanges() {
  // The flags are cleared first, so they are reset even if the cursor turns out to be closed and
  // Table throws.
  isInChanges_ = isOnlyEditor_ = false;
  const std::lock_guard lock(Table(errors::CursorClosed).Database.Lock());
  // Counters that were put off during the changes are stored once, at the end.
  tableData_->StoreDeferredCounters();
}

// Does nothing within an explicit transaction or if the cursor has the turn already, so it can be
// called before each change.
void TKRVLocalCursor::BeginImplicitTransaction() {
  if (Session->InTransaction) return;
  if (inImplicitTransaction_) return;
  Table(errors::CursorClosed).Database.TakeTurn(*Session);
  // Set only when TakeTurn has returned. A turn that was refused must not be given back later.
  inImplicitTransaction_ = true;
}

// The exchange makes sure that a turn is ended only once. The database is a parameter because
// Close calls this when tableData_ is null already.
void TKRVLocalCursor::EndImplicitTransaction(TKRVDatabaseData& database) {
  if (std::exchange(inImplicitTransaction_, false)) database.EndTurn(*Session);
}

void TKRVLocalCursor::CommitImplicitTransaction() {
  if (Session->InTransaction || !inImplicitTransaction_) return;
  const std::lock_guard lock(Table(errors::CursorClosed).Database.Lock());
  // If this throws, the turn is kept and inImplicitTransaction_ stays true, so
  // RollbackImplicitTransaction can still undo the changes.
  tableData_->CommitChanges(Session->SessionID, false);
  EndImplicitTransaction(tableData_->Database);
}

void TKRVLocalCursor::RollbackImplicitTransaction() {
  if (Session->InTransaction || !inImplicitTransaction_) return;
  TKRVDatabaseData& database = Table(errors::CursorClosed).Database;
  const std::lock_guard lock(database.Lock());
  // The turn ends even if the rollback fails, or other sessions would go on waiting for it.
  try {
    tableData_->RollbackChanges(Session->SessionID, false);
  } catch (...) {
    EndImplicitTransaction(database);
    throw;
  }
  EndImplicitTransaction(database);
}

}  // namespace krv
