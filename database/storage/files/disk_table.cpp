// Definitions change with the table's structure. Their file, compressed, has:
//
//   fields, indexes, constraints   as their lists write themselves; no temporary index
//   4  root page of the index of record pages
//   4  root page of the index of BLOB pages, -1 without BLOB fields
//
// Counters change with every record and have a file of their own:
//
//   4          number of fields
//   8 for each the last autoincrement value
//   4          change counter of the records
//   4          number of records

#include "disk_table.h"

#include <algorithm>
#include <array>

#include "btree_record_index.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "names.h"
#include "native_errors.h"
#include "onlooker_locks.h"
#include "retry.h"
#include "shared_locks.h"
#include "stream.h"

namespace krv {

TKRVDiskTableData::TKRVDiskTableData(TKRVDiskDatabaseData& database, std::string_view name)
    : TKRVTableData(database, name), database_(database) {
  if (Database.IsOnlooker()) locks_ = std::make_unique<TKRVOnlookerLocks>(*this);
}

TKRVDiskTableData::~TKRVDiskTableData() { Unload(); }

// Loading

// The managers of a table, still without definitions.
void TKRVDiskTableData::Prepare(bool inMemory, int32_t tableID) {
  TKRVDiskPageManager& pages = database_.Pages();
  temporaryPages_.emplace(inMemory);
  Indexes = std::make_unique<TKRVBaseIndexManager>(*this, pages, *temporaryPages_);
  Records =
      std::make_unique<TKRVDiskRecordManager>(pages, Fields, tableID, database_.RecordPageOwners());
  blobs_.emplace(pages);
}

void TKRVDiskTableData::LoadTable(const TKRVTableInfo& table, TKRVCursor& cursor) {
  TKRVDiskPageManager& pages = database_.Pages();
  Name = table.name;
  Prepare(cursor.InMemory, table.tableID);
  metadata_.emplace(pages, PageType::TableMetadata, table.metadataPage);
  mostUpdated_.emplace(pages, PageType::TableMostUpdated, table.mostUpdatedPage);
  // Under the cursor's lock, others can't change the definitions, but the counters. These are read later, when an
  // operation takes a lock to read records.
  const TKRVSessionID session = cursor.Session->SessionID;
  if (hasLocksInFile_ && !cursor.Exclusive) return ReadMetadata(session);
  const TKRVDiskPageManager::NoCommits noCommits(pages);
  ReadMetadata(session);
  ReadMostUpdated(session);
}

void TKRVDiskTableData::Unload() {
  Indexes.reset();
  Records.reset();
  blobs_.reset();
  temporaryPages_.reset();
  metadata_.reset();
  mostUpdated_.reset();
}

void TKRVDiskTableData::OpenCursor(TKRVCursor& cursor) {
  const std::lock_guard lock(Database.Lock());
  const TablesLock tables(database_, TablesLock::Reading);
  try {
    const TKRVTableInfo& table = tables.List().GetTableInfo(Name);
    OpenLocks(table, cursor.Session->SessionID);
    LockForCursor(cursor);
    // From here on nobody changes the definitions.
    if (!HasCursors()) LoadTable(table, cursor);
    TKRVTableData::OpenCursor(cursor);
  } catch (...) {
    CloseCursor(cursor);
    throw;
  }
}

// In a shared file, a table's locks are in its locks file. If that is damaged, only a copy can open the table, and does
// without locks: nobody else can change the table meanwhile.
void TKRVDiskTableData::OpenLocks(const TKRVTableInfo& table, TKRVSessionID session) {
  TKRVDiskPageManager& pages = database_.Pages();
  if (hasLocksInFile_) return;
  if (!table.locks) {
    const auto file = std::make_shared<TKRVTableLocksFile>(pages);
    try {
      file->OpenFile(table.locksPage);
    } catch (const EKRVException&) {
      if (pages.IsCopying(session)) return;
      throw;
    }
    table.locks = file;
  }
  if (!Database.IsShared()) return;
  locks_ = std::make_unique<TKRVSharedLocks>(*this, database_.Locks(), *table.locks);
  hasLocksInFile_ = true;
}

void TKRVDiskTableData::CloseCursor(TKRVCursor& cursor) {
  const std::lock_guard lock(Database.Lock());
  TKRVTableData::CloseCursor(cursor);
  if (!HasCursors()) Unload();
}

// Definitions and counters

void TKRVDiskTableData::ReadMetadata(TKRVSessionID session) {
  definitionsAt_ = metadata_->GetChangeCounter(session);
  const TTableDefinitions& stored =
      database_.KnownDefinitions().Parse(metadata_->ReadStored(session));
  TKRVIndexDefs indexes = stored.Indexes;
  // Temporary indexes of those who have the table open stay.
  for (const TKRVIndexDef& index : Indexes->Defs)
    if (index.Temporary) indexes.Add(index);
  Constraints.Defs = stored.Constraints;
  Fields.SetDefs(stored.Fields);
  Indexes->SetDefs(indexes);
  countersOf_ = kNoSession;
  DiskRecords().Init();
  DiskRecords().SetRootPageNo(stored.RecordsRoot);
  blobs_->SetRootPageNo(stored.BlobsRoot);
}

// Whether the list of tables has this one. A table that is replaced first exchanges names with the
// new one, and is deleted later: until then, it has the name of an unfinished table, and doesn't
// count.
bool TKRVDiskTableData::IsListed() const {
  const TablesLock tables(database_, TablesLock::Reading);
  return std::ranges::any_of(tables.List().Tables(), [this](const TKRVTableInfo& table) {
    return table.metadataPage == metadata_->StartPage() &&
           !table.name.starts_with(TKRVLocalSession::kUnfinishedTable);
  });
}

bool TKRVDiskTableData::IsCurrent(std::string_view name) {
  if (!IsCurrent()) return false;
  if (!Database.IsOnlooker() || !metadata_) return true;
  const TablesLock tables(database_, TablesLock::Reading);
  return tables.List().GetTableInfo(name).metadataPage == metadata_->StartPage();
}

bool TKRVDiskTableData::IsCurrent() {
  const uint32_t commits = database_.Pages().CommitsOfOthers();
  if (!Database.IsOnlooker() || !metadata_ || knownCurrentAt_ == commits) return true;
  try {
    const int32_t change = metadata_->GetChangeCounter(kSystemSession);
    if (change == PageHeader::kFreed || !IsListed()) return false;
    if (change != definitionsAt_) {
      // Fields keep their IDs as long as the table exists.
      const TTableDefinitions& stored =
          database_.KnownDefinitions().Parse(metadata_->ReadStored(kSystemSession));
      if (!std::ranges::equal(stored.Fields, Fields.Defs, {}, &TKRVFieldDef::ObjectID,
                              &TKRVFieldDef::ObjectID))
        return false;
      ReadMetadata(kSystemSession);
    }
  } catch (const EKRVException&) {
    return false;  // the pages of its definitions are something else, or gone
  }
  knownCurrentAt_ = commits;
  return true;
}

void TKRVDiskTableData::WriteMetadata(TKRVSessionID session) {
  TKRVMemoryStream stream;
  Fields.Defs.SaveToStream(stream);
  MakeStoredIndexes(Indexes->Defs, Fields.Defs).SaveToStream(stream);
  Constraints.Defs.SaveToStream(stream);
  SaveValue(DiskRecords().GetRootPageNo(), stream, errors::SaveTableRoots);
  SaveValue(blobs_->GetRootPageNo(), stream, errors::SaveTableRoots);
  metadata_->WriteFile(session, stream.Memory(), TKRVCompressionAlgorithm::Zlib, 1);
}

void TKRVDiskTableData::ReadMostUpdated(TKRVSessionID session) {
  if (deferredBy_ == session) return;
  StoreDeferredCounters();
  // Values that were drawn but not yet stored are ahead of the file: it is read only when it
  // changed.
  const bool isLoaded = countersOf_ == session;
  int32_t change = PageHeader::kFreed;  // unless it can be read
  try {
    change = mostUpdated_->GetChangeCounter(session);
    if (isLoaded && countersAt_ == change) return;
    countersOf_ = kNoSession;
    ReadCounters(session);
  } catch (const EKRVException&) {
    if (!database_.Pages().IsCopying(session)) throw;
    if (isLoaded && countersAt_ == change) return;
    // The autoincrement values go on behind those that the copy has.
    Fields.InitAutoincCounters();
    Records->RecordCount = -1;
  }
  DiskRecords().CorrectCount(session);
  countersOf_ = session;
  countersAt_ = change;
}

void TKRVDiskTableData::ReadCounters(TKRVSessionID session) {
  const std::vector<std::byte> content = mostUpdated_->ReadFile(session);
  std::vector<int64_t>& autoinc = Fields.AutoincCounters;
  const size_t size = 4 + 8 * autoinc.size() + 8;
  if (content.size() < size || Load<int32_t>(content, 0) != static_cast<int32_t>(autoinc.size()))
    throw EKRVException(errors::TableHeaderInvalid, "Invalid table header data");
  for (size_t i = 0; i < autoinc.size(); ++i) autoinc[i] = Load<int64_t>(content, 4 + 8 * i);
  Records->ChangeCounter = Load<int32_t>(content, size - 8);
  Records->RecordCount = Load<int32_t>(content, size - 4);
}

void TKRVDiskTableData::WriteMostUpdated(TKRVSessionID session) {
  const std::vector<int64_t>& autoinc = Fields.AutoincCounters;
  std::array<std::byte, 1024> small;
  std::vector<std::byte> large;
  const size_t size = 4 + 8 * autoinc.size() + 8;
  if (size > small.size()) large.resize(size);
  const std::span<std::byte> content = large.empty() ? std::span(small).first(size) : large;
  Store(content, 0, static_cast<int32_t>(autoinc.size()));
  for (size_t i = 0; i < autoinc.size(); ++i) Store(content, 4 + 8 * i, autoinc[i]);
  Store(content, size - 8, Records->ChangeCounter);
  Store(content, size - 4, static_cast<int32_t>(Records->RecordCount));
  mostUpdated_->WriteFile(session, content);
}

void TKRVDiskTableData::AfterChange(TKRVCursor& cursor) {
  if (cursor.IsInChanges()) {
    deferredBy_ = cursor.Session->SessionID;
  } else {
    WriteMostUpdated(cursor.Session->SessionID);
  }
}

void TKRVDiskTableData::StoreDeferredCounters() {
  if (deferredBy_ != kNoSession) WriteMostUpdated(std::exchange(deferredBy_, kNoSession));
}

void TKRVDiskTableData::StructureChanged(TKRVSessionID session) {
  WriteMetadata(session);
  database_.Pages().SecureNextCommit();
  if (structureChangedBy_ != kNoSession || session == kSystemSession) return;
  if (hasLocksInFile_) Locks().LockTable(TKRVLockID{SlotOf(session)}, TKRVTableLockType::Exclusive);
  structureChangedBy_ = session;
}

void TKRVDiskTableData::CommitChanges(TKRVSessionID session, bool inTransaction) {
  try {
    TKRVTableData::CommitChanges(session, inTransaction);
  } catch (...) {
    // Roll back, so that a change reported as failed doesn't slip into the next commit.
    if (!inTransaction && database_.Pages().CanRollBack()) RollbackChanges(session, inTransaction);
    throw;
  }
  if (!inTransaction && structureChangedBy_ == session) EndStructureChange();
}

void TKRVDiskTableData::EndStructureChange() {
  const TKRVLockID lock{SlotOf(std::exchange(structureChangedBy_, kNoSession))};
  if (hasLocksInFile_) Locks().UnlockTable(lock, TKRVTableLockType::Exclusive, true);
}

void TKRVDiskTableData::AfterRollback(TKRVSessionID session) {
  if (deferredBy_ == session) deferredBy_ = kNoSession;
  if (!HasCursors()) return;
  // The trees of temporary indexes stay whole, to be made anew from the records that there are.
  temporaryPages_->ApplyChanges(session);
  Indexes->MarkTemporaryStale(session);
  countersOf_ = kNoSession;
  if (structureChangedBy_ == session) {
    ReadMetadata(session);
    EndStructureChange();
  }
  // Where others may write the file, the next operation reads the counters, with the locks for
  // that.
  if (!Database.HasOtherWriters()) ReadMostUpdated(session);
}

// Whole tables

// Scope guard that opens the table exclusively for one operation.
class TKRVDiskTableData::ExclusiveOpening {
 public:
  ExclusiveOpening(TKRVDiskTableData& table, TKRVCursor& cursor)
      : table_(table), cursor_(cursor), wasExclusive_(std::exchange(cursor.Exclusive, true)) {
    try {
      table.OpenCursor(cursor);
    } catch (...) {
      cursor.Exclusive = wasExclusive_;
      throw;
    }
  }
  ~ExclusiveOpening() {
    table_.CloseCursor(cursor_);
    cursor_.Exclusive = wasExclusive_;
  }

 private:
  TKRVDiskTableData& table_;
  TKRVCursor& cursor_;
  const bool wasExclusive_;
};

void TKRVDiskTableData::CreateTable(TKRVCursor& cursor, const TKRVFieldDefs& fields,
                                    const TKRVIndexDefs& indexes,
                                    const TKRVConstraintDefs& constraints) {
  database_.RequireWritable();
  for (const TKRVFieldDef& field : fields) CheckName(field.Name);
  for (const TKRVIndexDef& index : indexes) CheckName(index.Name);
  const std::lock_guard lock(Database.Lock());
  const TablesLock tables(database_, TablesLock::Changing);
  TKRVDiskPageManager& pages = database_.Pages();
  TKRVTableInfo table{.name = Name, .tableID = database_.GetNextObjectID()};
  try {
    Prepare(cursor.InMemory, table.tableID);
    TakeDefinitions(fields, indexes, constraints);
    DiskRecords().Init();
    table.locksPage = TKRVTableLocksFile(pages).CreateFile(database_.MaxConnections());
    table.metadataPage =
        metadata_.emplace(pages, PageType::TableMetadata).CreateFile(kSystemSession);
    table.mostUpdatedPage =
        mostUpdated_.emplace(pages, PageType::TableMostUpdated).CreateFile(kSystemSession);
    WriteMostUpdated(kSystemSession);
    DiskRecords().CreateStorage(kSystemSession);
    if (Fields.HasBlobFields()) blobs_->CreateBlobStorage(kSystemSession);
    Indexes->BuildAllIndexes(kSystemSession);
    WriteMetadata(kSystemSession);
    tables.List().AddTable(table);
    tables.Commit();
  } catch (...) {
    Unload();
    tables.Cancel();
    throw;
  }
  Unload();
}

void TKRVDiskTableData::DeleteAllBlobs(TKRVSessionID session) {
  if (!Fields.HasBlobFields()) return;
  const OwnedRecord record = AllocBytes(Fields.Defs.GetMemoryRecordSize());
  TKRVBookmark place{.RecordID = {}, .Bof = true};
  std::vector<int32_t> smallPages;
  while (Records->Step(session, place, true, record.get()) == TKRVGetResult::Ok)
    for (const size_t i : Fields.BlobFields()) {
      const auto reference = TKRVBlobReference::Read(record.get() + Fields.Defs[i].MemoryOffset);
      if (!IsBitSet(i, record.get()) && reference.IsValue() &&
          !blobs_->DeleteIfLarge(session, reference) &&
          (smallPages.empty() || smallPages.back() != reference.Page))
        smallPages.push_back(reference.Page);
    }
  blobs_->DeleteAllSmall(session, std::move(smallPages));
}

void TKRVDiskTableData::DeleteTable(TKRVCursor& cursor) {
  database_.RequireWritable();
  const std::lock_guard lock(Database.Lock());
  RequireNoCursors(cursor, errors::DeleteTableInUse,
                   "Cannot delete table '%s'. Table is open by another dataset");
  const TablesLock tables(database_, TablesLock::Changing);
  TKRVDiskPageManager& pages = database_.Pages();
  const ExclusiveOpening opening(*this, cursor);
  try {
    PageSavepoint savepoint(pages, kSystemSession);
    DeleteAllBlobs(kSystemSession);
    if (Fields.HasBlobFields()) blobs_->DropBlobStorage(kSystemSession);
    Indexes->DropAllIndexes(kSystemSession);
    DiskRecords().DropStorage(kSystemSession);
    metadata_->DeleteFile(kSystemSession);
    mostUpdated_->DeleteFile(kSystemSession);
    savepoint.Keep();
    TKRVTableLocksFile locks(pages);
    locks.OpenFile(tables.List().GetTableInfo(Name).locksPage);
    locks.DeleteFile();
  } catch (const EKRVException&) {
    // A damaged table is deleted all the same. Its pages are leaked, since they can't be
    // identified.
  }
  tables.List().DeleteTable(Name);
  tables.Commit();
  Database.ForgetSequences(Fields.Defs);
  Name.clear();
}

void TKRVDiskTableData::EmptyTable(TKRVCursor& cursor) {
  database_.RequireWritable();
  const std::lock_guard lock(Database.Lock());
  const ExclusiveOpening opening(*this, cursor);
  const TKRVSessionID session = cursor.Session->SessionID;
  if (cursor.Session->InTransaction) {
    NoteChange(*cursor.Session);
    if (hasLocksInFile_) Locks().LockTable(cursor.Session->LockID, TKRVTableLockType::Transaction);
  }
  PageSavepoint savepoint(database_.Pages(), session);
  Fields.InitAutoincCounters();
  Indexes->EmptyAllIndexes(session);
  DeleteAllBlobs(session);
  Records->Clear(session);
  WriteMostUpdated(session);
  savepoint.Keep();
  database_.Pages().SecureNextCommit();
  CommitChanges(session, cursor.Session->InTransaction);
}

void TKRVDiskTableData::RenameTable(TKRVCursor& cursor, std::string_view newName) {
  database_.RequireWritable();
  const std::lock_guard lock(Database.Lock());
  const TablesLock tables(database_, TablesLock::Changing);
  const ExclusiveOpening opening(*this, cursor);
  tables.List().RenameTable(Name, newName);
  tables.Commit();
  Name.clear();
}

bool TKRVDiskTableData::HasToLock() const {
  return deferredBy_ != kNoSession ||
         (Database.IsOnlooker() && knownCurrentAt_ != database_.Pages().CommitsOfOthers());
}

}  // namespace krv
