#include "table_data.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include "amount.h"
#include "btree_record_index.h"
#include "names.h"
#include "native_errors.h"
#include "process_locks.h"
#include "table_scan.h"
#include "thread_number.h"

namespace krv {

TKRVTableData::TKRVTableData(TKRVDatabaseData& database, std::string_view name)
    : Database(database),
      Name(name),
      Constraints(*this),
      locks_(std::make_unique<TKRVProcessLocks>(*this)) {}

TKRVTableData::~TKRVTableData() = default;

void TKRVTableData::TakeOver(TKRVCursor& cursor) {
  const TKRVSessionID session = cursor.Session->SessionID;
  if (Database.HasOtherWriters()) ReadMostUpdated(session);
  Indexes->RebuildStaleTemporaryIndexes(session);
  if (cursor.FollowsIndexes) cursor.TakeIndexDefs(*this);
}

void TKRVTableData::TakeOverToRead(TKRVCursor& cursor) {
  TakeOver(cursor);
  cursor.RequireIndex();
}

// Structure

void TKRVTableData::TakeDefinitions(const TKRVFieldDefs& fields, const TKRVIndexDefs& indexes,
                                    const TKRVConstraintDefs& constraints) {
  if (fields.IsEmpty())
    throw EKRVException(errors::NewTableWithoutFields,
                        "Error creating table - no fields were specified");
  indexes.CheckNames("index");
  const auto giveIDs = [&](auto& defs) {
    for (auto& def : defs) def.ObjectID = Database.GetNextObjectID();
  };
  TKRVFieldDefs ownFields = fields;
  giveIDs(ownFields);
  Fields.SetDefs(ownFields);
  Indexes->Defs = indexes;
  giveIDs(Indexes->Defs);
  Constraints.Defs = constraints;
  giveIDs(Constraints.Defs);
  Constraints.BindConstraints();
}

void TKRVTableData::LockForCursor(TKRVCursor& cursor) {
  if (cursor.Exclusive && !isExclusive_)
    RequireNoCursors(cursor, errors::ExclusiveAccessRefused,
                     "Cannot access table '%s' in exclusive mode. Probably the table is open by "
                     "another cursors");
  const auto type = cursor.Exclusive ? TKRVTableLockType::Exclusive : TKRVTableLockType::Open;
  const TKRVLockID session = cursor.Session->LockID;
  const bool mustWait = cursor.Exclusive && !Database.MayChange(session);
  if (mustWait) RequireEnd(Database.Turn.Await(session));
  if (mustWait || locks_->LockTable(session, type) != TKRVLockAnswer::Locked) {
    if (!cursor.Exclusive)
      throw TKRVTableInUse(EKRVException::CreateFmt(
          errors::OpenTableLocked, "Cannot open table '%s'. Table is locked", Name));
    const auto inUse = EKRVException::CreateFmt(errors::ExclusiveOpenLocked, kNotAlone, Name);
    if (mustWait) throw TKRVTableInUse(inUse);
    AwaitOthers(cursor, inUse);
  }
  cursor.OpenLock = type;
  cursor.Opener = ThisThread();
}

void TKRVTableData::UnlockForCursor(TKRVCursor& cursor) {
  if (!cursor.OpenLock) return;
  locks_->UnlockTable(cursor.Session->LockID, *cursor.OpenLock);
  cursor.OpenLock.reset();
}

void TKRVTableData::RequireNoCursors(const TKRVCursor& cursor, int32_t code,
                                     std::string_view format) const {
  if (!HasCursors()) return;
  const auto inUse = EKRVException::CreateFmt(code, format, Name);
  const bool isOwn = std::ranges::any_of(cursors_, [&](const TKRVCursor* other) {
    return other->Session == cursor.Session || other->Opener == ThisThread();
  });
  if (isOwn) throw inUse;
  AwaitOthers(cursor, inUse);
}

void TKRVTableData::AwaitOthers(const TKRVCursor& cursor, const EKRVException& inUse) const {
  const TKRVLockID session = cursor.Session->LockID;
  const auto answer = locks_->Await(session, TKRVTableLockType::Exclusive);
  if (answer == TKRVThreadWaits::Answer::GoOn) throw TKRVTableInUse(inUse);
  Database.EndWait(session);
  if (answer == TKRVThreadWaits::Answer::IsInCircle) throw TKRVTableWantedByOthers(inUse);
  throw inUse;
}

void TKRVTableData::OpenCursor(TKRVCursor& cursor) {
  if (!cursor.OpenLock) LockForCursor(cursor);
  cursors_.push_back(&cursor);
  isExclusive_ = cursor.Exclusive;
}

void TKRVTableData::CloseCursor(TKRVCursor& cursor) {
  UnlockForCursor(cursor);
  std::erase(cursors_, &cursor);
  if (!HasCursors()) pendingBlobs_.Clear();
}

bool TKRVTableData::AskHandler(TKRVCursor& cursor, const std::byte* record) {
  struct Call {
    std::vector<int>& handlers;
    explicit Call(std::vector<int>& handlers) : handlers(handlers) {
      handlers.push_back(ThisThread());
    }
    ~Call() { handlers.erase(std::ranges::find(handlers, ThisThread())); }
  } const call(handlers_);
  bool accepts;
  {
    const RecursiveLock::Unlocked others;
    accepts = cursor.filterCallback_(record);
  }
  if (Database.HasOtherWriters())
    ReadMostUpdated(cursor.Session->SessionID);  // other threads have read what their sessions see
  return accepts;
}

void TKRVTableData::TestCopies(const TKRVCursor& cursor, const std::function<void()>& test) {
  bool areOthersIn;
  {
    const RecursiveLock::Pause pause(Database.Lock());
    areOthersIn = static_cast<bool>(pause);
    test();
  }
  if (areOthersIn && Database.HasOtherWriters())
    ReadMostUpdated(cursor.Session->SessionID);  // other threads have read what their sessions see
}

void TKRVTableData::LetOthersIn(const TKRVCursor& cursor) {
  if (Database.Lock().GiveWay() && Database.HasOtherWriters())
    ReadMostUpdated(cursor.Session->SessionID);
}

void TKRVTableData::RequireNoHandler() const {
  if (std::ranges::find(handlers_, ThisThread()) == handlers_.end()) return;
  throw EKRVException::CreateFmt(errors::ChangeWhileFiltering,
                                 "Table '%s' can't be changed while a filter tests its records",
                                 Name);
}

void TKRVTableData::RenameField(std::string_view oldName, std::string_view newName) {
  Database.RequireWritable();
  const std::lock_guard lock(Database.Lock());
  TKRVFieldDef* field = Fields.Defs.FindByName(oldName);
  if (!field) throw FieldNotFound(errors::RenameFieldUnknown, oldName);
  if (const TKRVFieldDef* other = Fields.Defs.FindByName(newName); other && other != field)
    throw EKRVException::CreateFmt(errors::RenameFieldTaken,
                                   "Cannot rename field '%s'. Field '%s' already exists", oldName,
                                   newName);
  CheckName(newName);
  field->Name = newName;
  Indexes->RenameField(oldName, newName);
  Constraints.RenameField(oldName, newName);
  StructureChanged(kSystemSession);
  CommitChanges(kSystemSession, false);
}

// Rounds the stored amounts of the table, as older versions have stored them with rounding errors. All keys of a new
// index should be in the order of the amounts, and other versions must find them by the stored records. Amounts in
// unique indexes stay: without their errors, two might be the same.
void TKRVTableData::SettleAmounts(TKRVSessionID session) {
  std::vector<size_t> amounts;
  for (size_t i = 0; i < Fields.Defs.GetCount(); ++i)
    if (Fields.Defs[i].Type == BaseType::Currency &&
        !Indexes->Defs.HasUniqueWith(Fields.Defs[i].Name))
      amounts.push_back(i);
  const size_t size = Fields.Defs.GetMemoryRecordSize();
  const OwnedRecord record = AllocBytes(size), settled = AllocBytes(size);
  TKRVBookmark place{.RecordID = {}, .Bof = true};
  while (Records->Step(session, place, true, record.get()) == TKRVGetResult::Ok) {
    bool hasTrace = false;
    for (const size_t i : amounts) {
      const std::byte* const amount = record.get() + Fields.Defs[i].MemoryOffset;
      const double shown = LoadAmount(amount);
      if (IsBitSet(i, record.get()) || std::memcmp(amount, &shown, sizeof shown) == 0) continue;
      if (!std::exchange(hasTrace, true)) std::memcpy(settled.get(), record.get(), size);
      std::memcpy(settled.get() + Fields.Defs[i].MemoryOffset, &shown, sizeof shown);
    }
    if (!hasTrace) continue;
    Indexes->UpdateRecordKeys(session, record.get(), settled.get(), place.RecordID);
    Records->UpdateRecord(session, settled.get(), place.RecordID);
  }
  for (TKRVIndexDef& index : Indexes->Defs)
    for (TKRVIndexColumn& column : index.Columns)
      column.MayHaveTraces &= Indexes->Defs.HasUniqueWith(column.Name);
}

void TKRVTableData::CreateIndex(TKRVCursor& cursor, const TKRVIndexDef& index) {
  const std::lock_guard lock(Database.Lock());
  if (!index.Temporary) RequireNoHandler();
  const auto requireNew = [&] {
    if (Indexes->Defs.FindByName(index.Name))
      throw EKRVException::CreateFmt(errors::IndexNameTaken,
                                     "Cannot create index '%s'. Index already exists", index.Name);
    CheckName(index.Name);
  };
  requireNew();
  const auto type = index.Temporary ? TKRVTableLockType::Read : LockToStoreDefinitions();
  ChangeStructure(cursor, type, [&](TKRVSessionID session) {
    requireNew();
    const bool hasAmount = std::ranges::any_of(index.Columns, [&](const TKRVIndexColumn& column) {
      const TKRVFieldDef* const field = Fields.Defs.FindByName(column.Name);
      return field && field->Type == BaseType::Currency;
    });
    if (hasAmount && !index.Temporary) SettleAmounts(session);
    const int32_t id = Indexes->AddIndex(session, index);
    if (!index.Temporary && !cursor.IsTemporary)
      Constraints.AddIndexConstraint(*Indexes->Defs.FindByObjectID(id));
    return index.Temporary;
  });
}

// Removes an index and its constraint. Returns whether it was a temporary index.
bool TKRVTableData::RemoveIndex(TKRVSessionID session, const TKRVIndexDef& index) {
  const int32_t id = index.ObjectID;
  const bool isTemporary = index.Temporary;
  Indexes->DropIndex(session, id);
  if (!isTemporary) Constraints.RemoveIndexConstraint(id);
  return isTemporary;
}

void TKRVTableData::DropIndex(TKRVCursor& cursor, std::string_view name) {
  const std::lock_guard lock(Database.Lock());
  RequireNoHandler();
  const auto find = [&]() -> const TKRVIndexDef& {
    if (const TKRVIndexDef* index = Indexes->Defs.FindByName(name)) return *index;
    throw EKRVException::CreateFmt(errors::DropIndexUnknown,
                                   "Cannot delete index '%s'. Index not found", name);
  };
  ChangeStructure(cursor, LockToDropIndexes(find().Temporary),
                  [&](TKRVSessionID session) { return RemoveIndex(session, find()); });
}

void TKRVTableData::DropAllIndexes(TKRVCursor& cursor) {
  const std::lock_guard lock(Database.Lock());
  RequireNoHandler();
  const bool areTemporary = std::ranges::all_of(Indexes->Defs, &TKRVIndexDef::Temporary);
  ChangeStructure(cursor, LockToDropIndexes(areTemporary), [&](TKRVSessionID session) {
    bool wereTemporary = true;
    while (!Indexes->Defs.IsEmpty()) wereTemporary &= RemoveIndex(session, Indexes->Defs[0]);
    return wereTemporary;
  });
}

std::string TKRVTableData::CreateTemporaryIndex(TKRVCursor& cursor,
                                                std::span<const TKRVIndexColumn> columns) {
  std::string name;
  ChangeStructure(cursor, TKRVTableLockType::Read, [&](TKRVSessionID session) {
    const int32_t id = Indexes->FindOrCreateTemporaryIndex(session, columns);
    name = Indexes->Defs.FindByObjectID(id)->Name;
    return true;
  });
  return name;
}

// Other processes read the definitions when they open the table: none may have it open while these change.
TKRVTableLockType TKRVTableData::LockToStoreDefinitions() const {
  Database.RequireWritable();
  return Database.IsShared() ? TKRVTableLockType::Exclusive : TKRVTableLockType::Write;
}

// Where sessions have the same ID, they have the same temporary indexes, and others may be reading by them.
TKRVTableLockType TKRVTableData::LockToDropIndexes(bool areTemporary) const {
  if (!areTemporary) return LockToStoreDefinitions();
  return Database.HasOtherWriters() ? TKRVTableLockType::Read : TKRVTableLockType::Write;
}

// `change` tells whether all that it changed was temporary.
void TKRVTableData::ChangeStructure(TKRVCursor& cursor, TKRVTableLockType type, auto change) {
  const std::lock_guard lock(Database.Lock());
  const TKRVSessionID session = cursor.Session->SessionID;
  const bool mustBeAlone = type == TKRVTableLockType::Exclusive;
  const TKRVOperationLock use(*locks_, cursor, type, mustBeAlone ? kOneTry : kLongestWait);
  if (mustBeAlone && !use)
    AwaitOthers(cursor, EKRVException::CreateFmt(errors::TableDataLocked, kNotAlone, Name));
  use.Require(errors::TableDataLocked);
  TakeOver(cursor);
  PageSavepoint pages(Pages(), session), temporaryPages(Indexes->TemporaryPages(), session);
  const TKRVIndexDefs indexes = Indexes->Defs;
  const TKRVConstraintDefs constraints = Constraints.Defs;
  if (type != TKRVTableLockType::Read && cursor.Session->InTransaction) NoteChange(*cursor.Session);
  bool isTemporary;
  try {
    isTemporary = change(session);
    if (!isTemporary) StructureChanged(session);
  } catch (...) {
    Indexes->RestoreDefs(indexes);
    Constraints.Defs = constraints;
    throw;
  }
  pages.Keep();
  temporaryPages.Keep();
  // Building a temporary index must not commit pending changes of this session, or of one that
  // shares its ID.
  CommitChanges(session, isTemporary || cursor.Session->InTransaction);
}

// Reading

// Runs `read` without a lock, on the pages of the last commit that are in memory. False when these aren't enough:
// then `read` has to begin anew, with the table locked.
bool TKRVTableData::ReadInMemory(const TKRVCursor& cursor, auto read) {
  // A filter may run other code, which needs the file.
  if (!Database.HasOtherWriters() || cursor.IsFiltered() || HasToLock()) return false;
  // A failed attempt costs about as much as the lock. If one search after the other fails, as in a table that memory
  // doesn't hold, most don't try.
  constexpr int kMostSkipped = 15;
  if (readsToSkip_ > 0) {
    --readsToSkip_;
    return false;
  }
  const TKRVPageManager::MemoryOnly memoryOnly(Pages());
  if (!memoryOnly) return false;
  const TKRVIndexPositionCache place = *cursor.positionCache_;
  try {
    read();
    failedReads_ = 0;
    return true;
  } catch (const TKRVPageManager::NotInMemory&) {
    // In a damaged index, the search for the cursor's key may lead elsewhere, so that a walk would have no end.
    *cursor.positionCache_ = place;
    readsToSkip_ = failedReads_;
    failedReads_ = std::min(failedReads_ + 1, kMostSkipped);
    return false;
  }
}

// Returns the result of `read` for the table as it was last committed. `read` may run twice.
auto TKRVTableData::WhileReading(TKRVCursor& cursor, int32_t refusal, auto read) {
  const std::lock_guard lock(Database.Lock());
  decltype(read()) result;
  const auto readLast = [&] {
    TakeOverToRead(cursor);
    result = read();
  };
  if (ReadInMemory(cursor, readLast)) return result;
  const TKRVOperationLock reading(*locks_, cursor, TKRVTableLockType::Read);
  reading.Require(refusal);
  readLast();
  return result;
}

TKRVGetResult TKRVTableData::GetRecord(TKRVCursor& cursor, TKRVGetMode mode) {
  TKRVGetResult result;
  const auto read = [&] {
    if (mode != TKRVGetMode::Current || cursor.NeedsRecordBitmap() || Records->RecordCount == 0)
      TakeOverToRead(cursor);
    result = Records->RecordCount == 0 ? TKRVGetResult::Eof
             : mode == TKRVGetMode::Current
                 ? ReadCurrent(cursor)
                 : Step(cursor, mode == TKRVGetMode::Next, cursor.RecordBuffer);
  };
  WhileUnchanged(cursor, std::ref(read));
  return result;
}

void TKRVTableData::WhileUnchanged(const TKRVCursor& cursor, const std::function<void()>& read) {
  const std::lock_guard lock(Database.Lock());
  if (ReadInMemory(cursor, std::ref(read))) return;
  const TKRVOperationLock reading(*locks_, cursor, TKRVTableLockType::Read);
  // Without an error, a walk would seem to have come to its end.
  reading.Require(errors::ReadRecordTableLocked);
  read();
}

TKRVGetResult TKRVTableData::ReadCurrent(TKRVCursor& cursor) {
  if (cursor.Bof || cursor.Eof ||
      !Records->ReadRecord(cursor.Session->SessionID, cursor.CurrentRecordID, cursor.RecordBuffer))
    return TKRVGetResult::NotFound;
  cursor.CurrentRecordID.Write(cursor.RecordBuffer + cursor.DataSize);
  cursor.scan_->StandOn(cursor.CurrentRecordID, cursor.RecordBuffer);
  return !cursor.NeedsRecordBitmap() || cursor.scan_->Accepts(cursor.RecordBuffer)
             ? TKRVGetResult::Ok
             : TKRVGetResult::NotFound;
}

TKRVGetResult TKRVTableData::Step(TKRVCursor& cursor, bool forward, std::byte* record) {
  TKRVBookmark place = cursor.GetBookmark();
  TKRVGetResult result;
  if (cursor.NeedsRecordBitmap() || cursor.IsIndexSelected()) {
    result = cursor.scan_->Step(place, forward, record);
  } else if (forward ? place.Eof : place.Bof) {
    return forward ? TKRVGetResult::Eof : TKRVGetResult::Bof;
  } else {
    try {
      result = Records->Step(cursor.Session->SessionID, place, forward, record);
    } catch (...) {
      cursor.SetBookmark(place);  // perhaps behind what can't be read
      throw;
    }
  }
  if (result == TKRVGetResult::NotFound) return result;
  cursor.SetBookmark(place);
  if (result == TKRVGetResult::Ok) place.RecordID.Write(record + cursor.DataSize);
  return result;
}

size_t TKRVTableData::GetNextRecords(TKRVCursor& cursor, std::byte* records, size_t count,
                                     bool forward) {
  const std::lock_guard lock(Database.Lock());
  const TKRVOperationLock reading(*locks_, cursor, TKRVTableLockType::Read);
  reading.Require(errors::SearchTableLocked);
  TakeOverToRead(cursor);
  if (Records->RecordCount == 0) return 0;
  return cursor.scan_->Read(records, count, forward);
}

void TKRVTableData::AppendRecord(TKRVCursor& cursor, const std::byte* record) {
  const std::lock_guard lock(Database.Lock());
  Records->InsertRecord(cursor.Session->SessionID, record);
}

void TKRVTableData::AppendWithBlobs(TKRVCursor& cursor) {
  const std::lock_guard lock(Database.Lock());
  const TKRVSessionID session = cursor.Session->SessionID;
  for (const size_t i : Fields.BlobFields()) {
    std::byte* const slot = cursor.RecordBuffer + Fields.Defs[i].MemoryOffset;
    const TKRVBlobImage* const image = pendingBlobs_.Find(slot);
    if (!image) continue;
    Blobs()->WriteBlob(session, *image).Write(slot);
    pendingBlobs_.Drop(slot);
  }
  Records->InsertRecord(session, cursor.RecordBuffer);
}

bool TKRVTableData::FindFirst(TKRVCursor& cursor, TKRVScan& scan, bool forward) {
  TKRVBookmark place;
  (forward ? place.Bof : place.Eof) = true;
  if (Records->RecordCount == 0 ||
      scan.Step(place, forward, cursor.RecordBuffer) != TKRVGetResult::Ok)
    return false;
  StandOnRecord(cursor, place.RecordID);
  return true;
}

// RecordBuffer has the record.
void TKRVTableData::StandOnRecord(TKRVCursor& cursor, TKRVRecordID id) {
  id.Write(cursor.RecordBuffer + cursor.DataSize);
  cursor.StandOn(cursor.RecordBuffer);
}

bool TKRVTableData::Locate(TKRVCursor& cursor, TKRVBaseExpression& condition) {
  const std::lock_guard lock(Database.Lock());
  TKRVOperationLock reading(*locks_, cursor, TKRVTableLockType::Read);
  reading.Require(errors::SearchTableLocked);
  // A search by key mostly ends at once, and shouldn't stand back for a writer that waits until others have read. Without
  // a lock that others see, it keeps them out of the database: held twice, that lock isn't released for tests. Only
  // searches that may take more than about a millisecond let the writer go first.
  constexpr int64_t kFew = 10'000;
  std::unique_lock alone(Database.Lock(), std::defer_lock);
  if (!reading.Show()) {
    TakeOverToRead(cursor);
    if (TKRVScan(*this, cursor, &condition).Estimate() <= kFew) {
      alone.lock();
    } else {
      reading.Take(kLongestWait);
      reading.Require(errors::SearchTableLocked);
    }
  }
  TakeOverToRead(cursor);
  TKRVBookmark place;
  if (Records->RecordCount == 0 ||
      !TKRVScan(*this, cursor, &condition).FindFirst(place, cursor.RecordBuffer))
    return false;
  StandOnRecord(cursor, place.RecordID);
  return true;
}

bool TKRVTableData::FindKey(TKRVCursor& cursor, TKRVKeyRelation relation, const std::byte* key,
                            int32_t fieldCount) {
  if (!cursor.IsIndexSelected())
    throw EKRVException(errors::KeyBufferWithoutIndex,
                        "No active index is set for Key search. Set Table.IndexName to the index "
                        "on search fields.");
  return WhileReading(cursor, errors::FindKeyTableLocked, [&] {
    TKRVBTreeRecordIndex& index = Indexes->GetIndex(cursor.IndexID());
    const size_t all = index.ColumnCount();
    const size_t columns = fieldCount > 0 ? std::min<size_t>(fieldCount, all) : all;
    const TKRVIndexBound bound = {relation, key, columns};
    // The nearest key: the last one of those before.
    const bool isAfter =
        relation != TKRVKeyRelation::Less && relation != TKRVKeyRelation::LessOrEqual;
    if (cursor.NeedsRecordBitmap()) {
      TKRVScan scan(*this, cursor, nullptr, bound);
      return FindFirst(cursor, scan, isAfter);
    }
    TKRVKeyPath path;
    if (!index.Seek(cursor.Session->SessionID, bound, isAfter, path)) return false;
    const TKRVRecordID id = index.RecordAt(cursor.Session->SessionID, path);
    if (!Records->ReadRecord(cursor.Session->SessionID, id, cursor.RecordBuffer))
      throw EKRVException(errors::ChangedRecordUnreadable, "Cannot retreive record for index");
    StandOnRecord(cursor, id);
    return true;
  });
}

int64_t TKRVTableData::GetRecordCount(TKRVCursor& cursor) {
  return WhileReading(cursor, errors::CountTableLocked, [&] {
    return cursor.NeedsRecordBitmap() ? cursor.scan_->Count()
                                      : Records->CountRecords(cursor.Session->SessionID);
  });
}

int64_t TKRVTableData::EstimateRecordCount(TKRVCursor& cursor) {
  return WhileReading(cursor, errors::CountTableLocked, [&] { return cursor.scan_->Estimate(); });
}

std::optional<int64_t> TKRVTableData::CountInIndex(TKRVCursor& cursor) {
  return WhileReading(cursor, errors::CountTableLocked,
                      [&] { return cursor.scan_->CountInIndex(); });
}

size_t TKRVTableData::CountColumnsInOrder(TKRVCursor& cursor, const std::byte* record,
                                          size_t columns) {
  return WhileReading(cursor, errors::SearchTableLocked, [&] {
    return Indexes->GetIndex(cursor.IndexID())
        .CutBehindTraces(cursor.Session->SessionID, {TKRVKeyRelation::Equal, record, columns})
        .Columns;
  });
}

int64_t TKRVTableData::GetRecNo(TKRVCursor& cursor) {
  return WhileReading(cursor, errors::ReadRecordTableLocked, [&]() -> int64_t {
    if (cursor.Bof || cursor.Eof) return -1;
    const TKRVSessionID session = cursor.Session->SessionID;
    if (cursor.NeedsRecordBitmap()) return cursor.scan_->GetRecNo(cursor.GetBookmark());
    if (!cursor.IsIndexSelected())
      return Records->GetPhysicalRecNo(session, cursor.CurrentRecordID);
    const OwnedRecord record = AllocBytes(Fields.Defs.GetMemoryRecordSize());
    if (!Records->ReadRecord(session, cursor.CurrentRecordID, record.get())) return -1;
    return Indexes->GetIndex(cursor.IndexID())
        .GetRecNo(session, cursor.CurrentRecordID, record.get());
  });
}

void TKRVTableData::SetRecNo(TKRVCursor& cursor, int64_t number) {
  const auto id =
      WhileReading(cursor, errors::SetRecNoTableLocked, [&]() -> std::optional<TKRVRecordID> {
        const TKRVSessionID session = cursor.Session->SessionID;
        const int64_t count =
            cursor.NeedsRecordBitmap() ? cursor.scan_->Count() : Records->CountRecords(session);
        if (count == 0) return {};
        const int64_t wanted = std::clamp<int64_t>(number, 1, count);
        if (cursor.NeedsRecordBitmap()) return cursor.scan_->SeekRecNo(wanted);
        if (cursor.IsIndexSelected())
          return Indexes->GetIndex(cursor.IndexID()).SeekRecNo(session, wanted);
        return Records->SeekPhysicalRecNo(session, wanted);
      });
  if (!id) return;
  TKRVBookmark place;
  place.RecordID = *id;
  cursor.SetBookmark(place);
}

// Sessions

void TKRVTableData::CommitChanges(TKRVSessionID session, bool inTransaction) {
  if (!inTransaction) Pages().ApplyChanges(session);
  if (&Indexes->TemporaryPages() != &Pages()) Indexes->TemporaryPages().ApplyChanges(session);
}

void TKRVTableData::RollbackChanges(TKRVSessionID session, bool inTransaction) {
  const auto forget = [&] {
    // The counter of changes is back where it was: it will come to the same numbers again.
    StartEpoch();
    AfterRollback(session);
  };
  try {
    if (!inTransaction) Pages().CancelChanges(session);
  } catch (...) {
    // The changes are gone, and must not be counted; only the space that they took in the file is lost.
    forget();
    throw;
  }
  forget();
}

void TKRVTableData::AfterRollback(TKRVSessionID session) { ReadMostUpdated(session); }

void TKRVTableData::ReadMostUpdated(TKRVSessionID) {}

}  // namespace krv
