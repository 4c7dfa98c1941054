// A cursor at work on its table.
//
// Between processes a table is shared by locks: a record is locked from Edit to Post or Cancel, the
// table itself for as long as a change takes. Whoever waits for a table leaves the database to the
// other threads meanwhile.

#include <algorithm>
#include <cstring>

#include "btree_record_index.h"
#include "cursor.h"
#include "field_search.h"
#include "retry.h"
#include "table_data.h"
#include "table_scan.h"

namespace krv {
namespace {

constexpr int kRecordTries = 15, kRecordDelayMs = 100;

}  // namespace

TKRVLocalCursor::TKRVLocalCursor(TKRVLocalSession& session, std::string_view tableName) {
  Session = &session;
  TableName = tableName;
}

TKRVLocalCursor::~TKRVLocalCursor() {
  RecordBuffer = nullptr;  // its owner may be gone
  try {
    Close();
  } catch (const std::exception&) {
    // What failed was told by the operation that needed it.
  }
}

TKRVDatabaseData& TKRVLocalCursor::Database() const {
  if (!Session->DatabaseData()) throw EKRVException(20151, "Pointer is nil");
  return *Session->DatabaseData();
}

TKRVTableData& TKRVLocalCursor::Table(int32_t code) const {
  if (!tableData_) throw EKRVException(code, "Nil pointer occured");
  return *tableData_;
}

// Tables

// Runs `change` on the table's object, with the cursor closed before and after.
void TKRVLocalCursor::ChangeTable(auto change) {
  Close();
  TKRVDatabaseData& database = Database();
  const std::lock_guard lock(database.Lock());
  TKRVTableData& table = database.GetTableData(TableName);
  const auto release = [&] {
    if (!table.HasCursors() && table.EndsWithLastCursor()) database.FreeTableData(&table);
  };
  try {
    change(table);
  } catch (...) {
    release();
    throw;
  }
  release();
}

void TKRVLocalCursor::RequireTable(int32_t code) const {
  if (!Database().TableExists(TableName))
    throw EKRVException::CreateFmt(code, "Table '%s' not found", TableName);
}

void TKRVLocalCursor::CreateTable(const TKRVFieldDefs& fields, const TKRVIndexDefs& indexes,
                                  const TKRVConstraintDefs& constraints) {
  const std::lock_guard lock(Database().Lock());
  Close();
  if (Database().TableExists(TableName)) DeleteTable();
  ChangeTable(
      [&](TKRVTableData& table) { table.CreateTable(*this, fields, indexes, constraints); });
}

void TKRVLocalCursor::DeleteTable() {
  const std::lock_guard lock(Database().Lock());
  RequireTable(20132);
  ChangeTable([&](TKRVTableData& table) { table.DeleteTable(*this); });
}

void TKRVLocalCursor::EmptyTable() {
  const std::lock_guard lock(Database().Lock());
  RequireTable(20133);
  ChangeTable([&](TKRVTableData& table) { table.EmptyTable(*this); });
}

void TKRVLocalCursor::RenameTable(std::string_view newName) {
  const std::lock_guard lock(Database().Lock());
  RequireTable(20134);
  if (newName == TableName)
    throw EKRVException::CreateFmt(30452, "Cannot rename table '%s' into itself", newName);
  if (!EqualIgnoringCase(newName, TableName) && Database().TableExists(newName))
    throw EKRVException::CreateFmt(30451, "Table %s already exists", newName);
  ChangeTable([&](TKRVTableData& table) { table.RenameTable(*this, newName); });
  TableName = newName;
}

void TKRVLocalCursor::ExchangeNames(TKRVLocalCursor& other) {
  Database().ExchangeNames(*this, other);
}

void TKRVLocalCursor::Open() {
  if (tableData_) return;
  TKRVDatabaseData& database = Database();
  const std::lock_guard lock(database.Lock());
  TKRVTableData* table = database.FindTableToOpen(TableName);
  if (!table) throw EKRVException::CreateFmt(10028, "Table not found, table name = %s", TableName);
  tableData_ = table;
  try {
    table->OpenCursor(*this);
    InitFieldDefs();
    scan_ = std::make_unique<TKRVScan>(*table, *this);
    if (!IndexName().empty()) SetIndexName(IndexName());
  } catch (...) {
    Close();
    throw;
  }
  SetToBegin();
}

void TKRVLocalCursor::Close() {
  if (!tableData_) return;
  TKRVDatabaseData& database = tableData_->Database;
  const std::lock_guard lock(database.Lock());
  CloseAllBlobs();
  scan_ = nullptr;
  SetFilter(nullptr);
  TKRVTableData* const table = std::exchange(tableData_, nullptr);
  table->CloseCursor(*this);
  if (!table->HasCursors() && table->EndsWithLastCursor()) database.FreeTableData(table);
}

void TKRVLocalCursor::InitFieldDefs() {
  TKRVTableData& table = Table(10260);
  TableFieldDefs = table.Fields.Defs;
  IndexDefs = table.Indexes->Defs;
  ConstraintDefs = table.Constraints.Defs;
  DataSize = TableFieldDefs.GetMemoryRecordSize();
  BufferSize = RecordSize();
  if (projectionSet_) return;
  FieldDefs = TableFieldDefs;
  for (size_t i = 0; i < FieldDefs.GetCount(); ++i)
    FieldDefs[i].TableFieldNo = static_cast<int32_t>(i);
}

bool TKRVLocalCursor::LockTable(TKRVTableLockType type, int tries, int delayMs) {
  TKRVTableData& table = Table(20221);
  const std::lock_guard lock(table.Database.Lock());
  return tableData_->WaitForTable(Session->SessionID, type, tries, delayMs);
}
void TKRVLocalCursor::UnlockTable(TKRVTableLockType type) {
  TKRVTableData& table = Table(20222);
  const std::lock_guard lock(table.Database.Lock());
  table.UnlockTable(Session->SessionID, type, false);
}

void TKRVLocalCursor::LockTableData() { Table(10260).Database.Lock().lock(); }
void TKRVLocalCursor::UnlockTableData() { Table(10261).Database.Lock().unlock(); }

// Structure

void TKRVLocalCursor::TakeIndexDefs() {
  IndexDefs = tableData_->Indexes->Defs;
  ConstraintDefs = tableData_->Constraints.Defs;
  SetIndexName(IndexName());
}

void TKRVLocalCursor::RenameField(std::string_view oldName, std::string_view newName) {
  Table(10260).RenameField(oldName, newName);
  InitFieldDefs();
}

void TKRVLocalCursor::AddIndex(const TKRVIndexDef& index) {
  TKRVTableData& table = Table(10260);
  if (table.Indexes->Defs.FindByName(index.Name))
    throw EKRVException::CreateFmt(20022, "Cannot create index '%s'. Index already exists",
                                   index.Name);
  table.CreateIndex(*this, index);
  TakeIndexDefs();
}

void TKRVLocalCursor::DeleteIndex(std::string_view name) {
  const TKRVIndexDef* index = Table(10260).Indexes->Defs.FindByName(name);
  if (!index)
    throw EKRVException::CreateFmt(20021, "Cannot delete index '%s'. Index not found", name);
  tableData_->DropIndex(*this, index->ObjectID);
  TakeIndexDefs();
}

void TKRVLocalCursor::DeleteAllIndexes() {
  const auto& defs = Table(10260).Indexes->Defs;
  while (!defs.IsEmpty()) tableData_->DropIndex(*this, defs[0].ObjectID);
  TakeIndexDefs();
}

std::string TKRVLocalCursor::CreateTemporaryIndex(std::span<const TKRVIndexColumn> columns) {
  std::vector<TKRVIndexColumn> own(columns.begin(), columns.end());
  for (TKRVIndexColumn& column : own) {
    // It may be a name under which only this cursor knows the field.
    if (TableFieldDefs.FindByName(column.Name)) continue;
    if (const TKRVFieldDef* shown = FieldDefs.FindByName(column.Name))
      column.Name = TableFieldDefs[shown->TableFieldNo].Name;
  }
  const std::string name = Table(10260).CreateTemporaryIndex(*this, own);
  TakeIndexDefs();
  return name;
}

void TKRVLocalCursor::ActivateTemporaryIndex(std::span<const TKRVIndexColumn> columns) {
  SetIndexName(CreateTemporaryIndex(columns));
  SetDistinctKeyCount(static_cast<int32_t>(columns.size()));
}

// Reading

void TKRVLocalCursor::InitRecord(std::byte* record, bool applyDefaults) {
  const size_t bitmapSize = NullBitmapSize(TableFieldDefs.GetCount());
  std::memset(record, 0xFF, bitmapSize);
  std::memset(record + bitmapSize, 0, DataSize - bitmapSize);
  if (!applyDefaults || IsTemporary) return;
  TKRVTableData& table = Table(10260);
  table.Fields.ApplyDefaults(record);
  table.ApplyBlobDefaults(*this, record);
}

void TKRVLocalCursor::FreeRecordBuffer(OwnedRecord& record) {
  if (record && tableData_) tableData_->DropPendingBlobs(record.get());
  record = nullptr;
}

TKRVGetResult TKRVLocalCursor::GetRecord(TKRVGetMode mode) {
  return Table(10260).GetRecord(*this, mode);
}

size_t TKRVLocalCursor::GetNextRecords(std::byte* records, size_t count) {
  return Table(10260).GetNextRecords(*this, records, count);
}

void TKRVLocalCursor::SetToBegin() {
  Bof = true;
  Eof = false;
}
void TKRVLocalCursor::SetToEnd() {
  Bof = false;
  Eof = true;
}

int64_t TKRVLocalCursor::GetRecordCount() { return Table(10260).GetRecordCount(*this); }
int64_t TKRVLocalCursor::GetRecNo() { return Table(10260).GetRecNo(*this); }
void TKRVLocalCursor::SetRecNo(int64_t number) { Table(10260).SetRecNo(*this, number); }

bool TKRVLocalCursor::Locate(std::string_view fields, std::span<const TKRVVariant> values,
                             LocateOptions options) {
  std::vector<std::string_view> names;
  for (size_t from = 0; !fields.empty() && from <= fields.size();) {
    const size_t end = std::min(fields.find(';', from), fields.size());
    std::string_view name = fields.substr(from, end - from);
    name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
    name = name.substr(0, name.find_last_not_of(' ') + 1);
    names.push_back(name);
    from = end + 1;
  }
  if (names.size() != values.size())
    throw EKRVException::CreateFmt(30112,
                                   "Count of FieldNames (%d) not equal counts of KeyValues (%d)",
                                   names.size(), values.size());
  FieldSearch search(options);
  for (size_t i = 0; i < names.size(); ++i)
    search.Add(*this, names[i], TKRVKeyRelation::Equal, values[i]);
  return Locate(search);
}

bool TKRVLocalCursor::Locate(TKRVBaseExpression& condition) {
  return Table(10260).Locate(*this, condition);
}

bool TKRVLocalCursor::LocateByComparison(std::string_view field, TKRVKeyRelation relation,
                                         const TKRVVariant& value) {
  FieldSearch search;
  search.Add(*this, field, relation, value);
  return Locate(search);
}

bool TKRVLocalCursor::FindKey(TKRVKeyRelation relation, const std::byte* key, int32_t fieldCount) {
  return Table(10260).FindKey(*this, relation, key, fieldCount);
}

// Editing

// The record as it is stored now, which may be missing.
OwnedRecord TKRVLocalCursor::ReadStored() {
  OwnedRecord stored = AllocRecordBuffer();
  if (!tableData_->Records->ReadRecord(Session->SessionID, CurrentRecordID, stored.get()))
    stored = nullptr;
  return stored;
}

void TKRVLocalCursor::EndEdit() {
  tableData_->UnlockRecord(Session->SessionID, CurrentRecordID);
  if (!Session->InTransaction)
    tableData_->UnlockTable(Session->SessionID, TKRVTableLockType::Edit, false);
}

void TKRVLocalCursor::Edit() {
  TKRVTableData& table = Table(10260);
  const std::lock_guard lock(table.Database.Lock());
  StatusCode = csOk;
  if (table.IsAppendOnly()) {
    StatusCode = csUpdateOfTemporary;
    return;
  }
  if (!Session->MultiUser) return;

  const int32_t session = Session->SessionID;
  const TKRVTableLockType type =
      Session->InTransaction ? TKRVTableLockType::Transaction : TKRVTableLockType::Edit;
  if (!table.WaitForTable(Session->SessionID, type, 900, 100)) {
    StatusCode = csTableLocked;
    return;
  }
  if (!table.LockRecord(session, CurrentRecordID, kRecordTries, kRecordDelayMs)) {
    table.UnlockTable(session, type, false);
    StatusCode = csRecordLocked;
    return;
  }
  try {
    const OwnedRecord stored = ReadStored();
    if (!stored)
      StatusCode = csUpdateOfDeleted;
    else if (!table.Fields.RecordBuffersEqual(RecordBuffer, stored.get()))
      StatusCode = csUpdateOfModified;
  } catch (...) {
    EndEdit();
    throw;
  }
  if (StatusCode != csOk) EndEdit();
}

void TKRVLocalCursor::Post(bool isInsert) {
  TKRVTableData& table = Table(10260);
  const std::lock_guard lock(table.Database.Lock());
  if (!Session->MultiUser) {
    PostRecord(isInsert);
    return;
  }
  const TKRVTableLockType type =
      Session->InTransaction ? TKRVTableLockType::Transaction : TKRVTableLockType::Write;
  if (!table.WaitForTable(Session->SessionID, type, 2250, 40)) {
    StatusCode = csTableLocked;
    return;
  }
  const auto release = [&] {
    // After a refusal the user may mend the record and post again.
    if (!isInsert && StatusCode != csPostFailed) EndEdit();
    if (!Session->InTransaction) table.UnlockTable(Session->SessionID, type, false);
  };
  try {
    PostRecord(isInsert);
  } catch (...) {
    release();
    throw;
  }
  release();
}

void TKRVLocalCursor::PostRecord(bool isInsert) {
  TKRVTableData& table = *tableData_;
  StatusCode = csOk;
  StatusText.clear();
  try {
    if (isInsert) {
      if (Session->MultiUser) table.ReadMostUpdated(Session->SessionID);
      table.Fields.ApplyAutoincValues(*Session, RecordBuffer);
    }
    if (!IsTemporary && !table.IsAppendOnly())
      table.Constraints.CheckConstraints(Session->SessionID, RecordBuffer,
                                         isInsert ? nullptr : OldRecordBuffer);
  } catch (const std::exception& failure) {
    StatusCode = csPostFailed;
    StatusText = failure.what();
    return;
  }
  CloseAllBlobs(true);

  if (isInsert) {
    constexpr std::byte kInserted{3};
    table.InsertRecord(*this);
    CurrentRecordID.Write(RecordBuffer + DataSize);
    RecordBuffer[FullRecordSize()] = kInserted;
    return;
  }
  CurrentRecordID = TKRVRecordID::Read(RecordBuffer + DataSize);
  const OwnedRecord stored = ReadStored();
  if (table.IsAppendOnly())
    StatusCode = csUpdateFailed;
  else if (!stored)
    StatusCode = csUpdateOfDeleted;
  else if (!table.Fields.RecordBuffersEqual(OldRecordBuffer, stored.get()))
    StatusCode = csUpdateOfModified;
  else if (!table.UpdateRecord(*this))
    StatusCode = csUpdateFailed;
}

void TKRVLocalCursor::Delete() {
  TKRVTableData& table = Table(10260);
  const std::lock_guard lock(table.Database.Lock());
  if (table.IsAppendOnly()) {
    StatusCode = csDeleteOfTemporary;
    return;
  }
  CurrentRecordID = TKRVRecordID::Read(RecordBuffer + DataSize);
  if (!Session->MultiUser) {
    DeleteRecord();
    return;
  }
  const int32_t session = Session->SessionID;
  const TKRVRecordID id = CurrentRecordID;
  const TKRVTableLockType type =
      Session->InTransaction ? TKRVTableLockType::Transaction : TKRVTableLockType::Write;
  if (!table.WaitForTable(Session->SessionID, type, 900, 100)) {
    StatusCode = csTableLocked;
    return;
  }
  const auto release = [&] {
    table.UnlockRecord(session, id);
    if (!Session->InTransaction) table.UnlockTable(session, type, false);
  };
  if (!table.LockRecord(session, id, kRecordTries, kRecordDelayMs)) {
    table.UnlockTable(session, type, false);
    StatusCode = csRecordLocked;
    return;
  }
  try {
    DeleteRecord();
  } catch (...) {
    release();
    throw;
  }
  release();
}

// Until nobody else is editing the current record; false, with a status, when that takes too long.
bool TKRVLocalCursor::WaitForEditor() {
  TKRVTableData& table = Table(10260);
  StatusCode = csOk;
  if (!Session->MultiUser || !table.IsRecordLocked(Session->SessionID, CurrentRecordID)) {
    return true;
  }
  const bool isFree = RetryWithSleep(kRecordTries, std::chrono::milliseconds(kRecordDelayMs), [&] {
    return !table.IsRecordLocked(Session->SessionID, CurrentRecordID);
  });
  if (!isFree) StatusCode = csRecordLocked;
  return isFree;
}

void TKRVLocalCursor::Replace() {
  TKRVTableData& table = Table(10260);
  const std::lock_guard lock(table.Database.Lock());
  if (WaitForEditor()) PostRecord(false);
}

void TKRVLocalCursor::Remove() {
  TKRVTableData& table = Table(10260);
  const std::lock_guard lock(table.Database.Lock());
  if (!WaitForEditor()) return;
  CurrentRecordID = TKRVRecordID::Read(RecordBuffer + DataSize);
  DeleteRecord();
}

void TKRVLocalCursor::DeleteRecord() {
  const OwnedRecord stored = ReadStored();
  if (!stored)
    StatusCode = csDeleteOfDeleted;
  else if (!tableData_->Fields.RecordBuffersEqual(RecordBuffer, stored.get()))
    StatusCode = csDeleteOfModified;
  else
    StatusCode = tableData_->DeleteRecord(*this) ? csOk : csDeleteFailed;
}

void TKRVLocalCursor::Cancel(bool isInsert) {
  TKRVTableData& table = Table(10260);
  const std::lock_guard lock(table.Database.Lock());
  StatusCode = csOk;
  CloseAllBlobs(true);
  if (RecordBuffer) table.DropPendingBlobs(RecordBuffer);
  if (Session->MultiUser && !isInsert) EndEdit();
}

bool TKRVLocalCursor::CheckConstraints(bool isInsert) {
  TKRVTableData& table = Table(10260);
  const std::lock_guard lock(table.Database.Lock());
  try {
    table.Constraints.CheckConstraints(Session->SessionID, RecordBuffer,
                                       isInsert ? nullptr : OldRecordBuffer);
    return true;
  } catch (const EKRVException&) {
    return false;
  }
}

void TKRVLocalCursor::AppendRecord(const std::byte* record) {
  Table(10260).AppendRecord(*this, record);
}

int64_t TKRVLocalCursor::GetLastAutoincValue(size_t field) {
  return Table(10260).Fields.GetLastAutoincValue(*Session, field);
}

// BLOB fields

TKRVLocalBLOBStream* TKRVLocalCursor::OpenBlob(size_t field, TKRVBlobOpenMode mode, bool isInsert,
                                               bool isEdit) {
  TKRVTableData& table = Table(10113);
  const std::lock_guard lock(table.Database.Lock());
  if (field >= FieldDefs.GetCount())
    throw EKRVException::CreateFmt(10110, "Invalid field number - FieldNo = %d, FieldCount = %d",
                                   field, FieldDefs.GetCount());
  const auto fieldNo = static_cast<size_t>(FieldDefs[field].TableFieldNo);
  const auto isOpenForWriting = [&](const auto& stream) {
    return stream->FieldNo() == fieldNo && stream->IsWritable();
  };
  if (mode != TKRVBlobOpenMode::Read && std::ranges::any_of(blobStreams_, isOpenForWriting))
    throw EKRVException::CreateFmt(10115, "BLOB field already opened. FieldNo = %d, FieldName = %s",
                                   fieldNo, TableFieldDefs[fieldNo].Name);

  const bool isShared = Session->MultiUser;
  if (isShared && !table.WaitForTable(Session->SessionID, TKRVTableLockType::Read, 2250, 40))
    return nullptr;
  const auto release = [&] {
    if (isShared) table.UnlockTable(Session->SessionID, TKRVTableLockType::Read, false);
  };
  TKRVLocalBLOBStream* opened = nullptr;
  try {
    if (!isShared || isInsert || isEdit || ReadStored())
      opened = blobStreams_.emplace_back(table.OpenBlob(*this, fieldNo, mode)).get();
  } catch (...) {
    release();
    throw;
  }
  release();
  return opened;
}

void TKRVLocalCursor::CloseBlob(TKRVLocalBLOBStream* stream) {
  const auto found =
      std::ranges::find(blobStreams_, stream, [](const auto& owned) { return owned.get(); });
  if (found == blobStreams_.end()) return;
  // It leaves the list first: whoever is told of its end may ask the cursor to close it.
  const std::unique_ptr<TKRVLocalBLOBStream> closed = std::move(*found);
  blobStreams_.erase(found);
  if (closed->IsWritable()) tableData_->CloseBlob(RecordBuffer, *closed);
}

void TKRVLocalCursor::CloseBlobs(auto matches) {
  for (;;) {
    const auto found = std::ranges::find_if(blobStreams_, matches);
    if (found == blobStreams_.end()) return;
    CloseBlob(found->get());
  }
}

void TKRVLocalCursor::CloseBlob(size_t field) {
  if (field >= FieldDefs.GetCount())
    throw EKRVException::CreateFmt(10118, "Invalid field number - FieldNo = %d, FieldCount = %d",
                                   field, FieldDefs.GetCount());
  const auto fieldNo = static_cast<size_t>(FieldDefs[field].TableFieldNo);
  CloseBlobs([=](const auto& stream) { return stream->FieldNo() == fieldNo; });
}

void TKRVLocalCursor::CloseAllBlobs(bool onlyWritable) {
  CloseBlobs([=](const auto& stream) { return !onlyWritable || stream->IsWritable(); });
}

// Transactions of one operation

void TKRVLocalCursor::BeginImplicitTransaction() {
  if (!Session->InTransaction) inImplicitTransaction_ = true;
}

void TKRVLocalCursor::CommitImplicitTransaction() {
  if (Session->InTransaction || !inImplicitTransaction_) return;
  const std::lock_guard lock(Table(10260).Database.Lock());
  tableData_->CommitChanges(Session->SessionID, false);
  inImplicitTransaction_ = false;
}

void TKRVLocalCursor::RollbackImplicitTransaction() {
  if (Session->InTransaction || !inImplicitTransaction_) return;
  inImplicitTransaction_ = false;
  const std::lock_guard lock(Table(10260).Database.Lock());
  tableData_->RollbackChanges(Session->SessionID, false);
}

}  // namespace krv
