// Edit, Post, Delete and Cancel, with their locks.
//
// A record is locked from Edit to Post or Cancel, and the table itself for as long as a change takes.
// The stored record is compared with what the user saw, so that another
// user's change in between is reported and not overwritten.

#include <cstring>
#include <utility>

#include "cursor.h"
#include "native_errors.h"
#include "table_data.h"

namespace krv {

namespace {

// Repairs autoincrement counters. Older versions have moved them to numbers of other sites, past their own range, and
// then found no more numbers. Such a counter continues after the largest number of its range in the table. False when
// there is none.
bool BringCountersIntoRange(TKRVTableData& table, const TKRVLocalCursor& cursor) {
  TKRVBaseFieldManager& fields = table.Fields;
  bool wasAny = false;
  for (size_t i = 0; i < fields.Defs.GetCount(); ++i) {
    const TKRVFieldDef& def = fields.Defs[i];
    if (!IsAdvancedAutoincType(def.Declared) || def.AutoincCycled) continue;
    const int64_t last = std::exchange(fields.AutoincCounters[i], def.AutoincInitialValue);
    wasAny |= last != def.AutoincInitialValue && !fields.CountOn(i, last);
  }
  if (!wasAny) return false;
  const OwnedRecord none = cursor.AllocRecordBuffer(), record = cursor.AllocRecordBuffer();
  std::memset(none.get(), 0xFF, NullBitmapSize(fields.Defs.GetCount()));
  TKRVBookmark place{.RecordID = {}, .Bof = true};
  while (table.Records->Step(cursor.Session->SessionID, place, true, record.get()) ==
         TKRVGetResult::Ok)
    fields.CountChangedValues(none.get(), record.get());
  return true;
}

}  // namespace

// The current record as it is stored now: valid until the next call. Null when it is gone.
const std::byte* TKRVLocalCursor::ReadStored() {
  if (!stored_) stored_ = AllocRecordBuffer();
  // Nobody else changes the table between BeginChanges and EndChanges.
  const int64_t version = tableData_->Version();
  if (IsInChanges() && storedVersion_ == version && storedID_ == CurrentRecordID)
    return stored_.get();
  storedVersion_.reset();
  if (!tableData_->Records->ReadRecord(Session->SessionID, CurrentRecordID, stored_.get()))
    return nullptr;
  storedVersion_ = version;
  storedID_ = CurrentRecordID;
  return stored_.get();
}

void TKRVLocalCursor::Edit() {
  TKRVTableData& table = Table(errors::CursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  if (table.IsAppendOnly()) {
    StatusCode = csUpdateOfTemporary;
    return;
  }
  table.Database.RequireWritable();
  EndEdit();
  StatusCode = table.Locks().BeginEdit(*Session, CurrentRecordID);
  if (StatusCode != csOk) return;
  edited_ = CurrentRecordID;
  // Others, and statements of this program, may have written the record since it was read.
  try {
    const TKRVOperationLock reading(table.Locks(), *this, TKRVTableLockType::Read);
    const std::byte* const stored = reading ? ReadStored() : nullptr;
    if (!reading)
      StatusCode = csTableLocked;
    else if (!stored)
      StatusCode = csUpdateOfDeleted;
    else if (!table.Fields.RecordBuffersEqual(RecordBuffer, stored))
      StatusCode = csUpdateOfModified;
  } catch (...) {
    EndEdit();
    throw;
  }
  if (StatusCode != csOk) EndEdit();
}

void TKRVLocalCursor::EndEdit() {
  if (edited_) tableData_->Locks().EndEdit(Session->LockID, *std::exchange(edited_, {}));
}

void TKRVLocalCursor::Post(bool isInsert) {
  TKRVTableData& table = Table(errors::CursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  StatusCode = csTableLocked;
  const TKRVOperationLock writing(table.Locks(), *this, LockForChange());
  if (!writing) return;
  PostRecord(isInsert);
  // After a refusal the user may mend the record and post again.
  if (StatusCode != csPostFailed) EndEdit();
}

void TKRVLocalCursor::PostRecord(bool isInsert) {
  TKRVTableData& table = *tableData_;
  StatusCode = csOk;
  StatusText.clear();
  const auto takeBackNumbers = [&] {
    return isInsert && table.Fields.TakeBackAutoincValues(RecordBuffer);
  };
  const auto prepare = [&](bool isCounterBehind) {
    if (isInsert) {
      if (table.Database.IsShared()) table.ReadMostUpdated(Session->SessionID);
      int64_t tries = 0;  // each number that is taken has a record
      table.Fields.ApplyAutoincValues(RecordBuffer, [&](size_t field) {
        return (isCounterBehind || table.Fields.Defs[field].AutoincCycled) &&
               tries++ <= table.Records->RecordCount && table.HasKeyWith(*this, field);
      });
    }
    CloseAllBlobs(true);
    if (!IsTemporary && !table.IsAppendOnly()) table.Constraints.CheckConstraints(*this, isInsert);
  };
  try {
    try {
      prepare(false);
    } catch (const std::exception&) {
      // Older versions have left counters behind their columns, or past their ranges.
      const bool wasCounted = takeBackNumbers();
      if (!(isInsert && BringCountersIntoRange(table, *this)) && !wasCounted) throw;
      prepare(true);
    }
  } catch (const std::exception& failure) {
    StatusCode = csPostFailed;
    StatusText = failure.what();
    takeBackNumbers();
    return;
  }

  if (isInsert) {
    constexpr std::byte kInserted{3};
    try {
      table.InsertRecord(*this);
    } catch (...) {
      takeBackNumbers();
      throw;
    }
    table.Fields.RememberAutoincValues(*Session);
    CurrentRecordID.Write(RecordBuffer + DataSize);
    RecordBuffer[FullRecordSize()] = kInserted;
    return;
  }
  CurrentRecordID = TKRVRecordID::Read(RecordBuffer + DataSize);
  const std::byte* const stored = ReadStored();
  if (table.IsAppendOnly())
    StatusCode = csUpdateFailed;
  else if (!stored)
    StatusCode = csUpdateOfDeleted;
  else if (!table.Fields.RecordBuffersEqual(OldRecordBuffer, stored))
    StatusCode = csUpdateOfModified;
  else
    table.UpdateRecord(*this, stored);
}

void TKRVLocalCursor::Delete() {
  TKRVTableData& table = Table(errors::CursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  if (table.IsAppendOnly()) {
    StatusCode = csDeleteOfTemporary;
    return;
  }
  table.Database.RequireWritable();
  CurrentRecordID = TKRVRecordID::Read(RecordBuffer + DataSize);
  const TKRVLockID session = Session->LockID;
  const TKRVRecordID id = CurrentRecordID;
  const TKRVTableLockType type = LockForChange();
  StatusCode = table.Locks().WaitForRecord(session, type, id);
  if (StatusCode != csOk) return;
  const auto release = [&] {
    table.Locks().UnlockRecord(session, id);
    if (type == TKRVTableLockType::Write) table.Locks().UnlockTable(session, type);
  };
  try {
    DeleteRecord();
  } catch (...) {
    release();
    throw;
  }
  release();
}

// Waits until nobody else is editing the current record. Returns false, and sets the status, when that takes too long
// or the table is a temporary one.
bool TKRVLocalCursor::WaitForEditor(TKRVCursorStatus ofTemporary) {
  TKRVTableData& table = Table(errors::CursorClosed);
  StatusCode = table.IsAppendOnly() ? ofTemporary : csOk;
  if (StatusCode != csOk) return false;
  if (isOnlyEditor_) return true;
  const TKRVLockID session = Session->LockID;
  if (IsInChanges() ? table.Locks().HasToAwaitEditor(session, CurrentRecordID)
                    : !table.Locks().WaitForEditor(session, CurrentRecordID))
    StatusCode = csRecordLocked;
  isOnlyEditor_ = IsInChanges() && table.Locks().IsOnlyEditor(session);
  return StatusCode == csOk;
}

bool TKRVLocalCursor::GoTo(TKRVRecordID id) {
  const std::lock_guard lock(Table(errors::CursorClosed).Database.Lock());
  SetBookmark({.RecordID = id});
  const std::byte* const stored = ReadStored();
  if (!stored) return false;
  std::memcpy(RecordBuffer, stored, DataSize);
  id.Write(RecordBuffer + DataSize);
  StandOn(RecordBuffer);
  return true;
}

void TKRVLocalCursor::Add() {
  const std::lock_guard lock(Table(errors::CursorClosed).Database.Lock());
  PostRecord(true);
}

void TKRVLocalCursor::Replace() {
  TKRVTableData& table = Table(errors::CursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  if (WaitForEditor(csUpdateOfTemporary)) PostRecord(false);
}

void TKRVLocalCursor::Remove() {
  TKRVTableData& table = Table(errors::CursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  if (!WaitForEditor(csDeleteOfTemporary)) return;
  if (const std::byte* const stored = ReadStored())
    table.DeleteRecord(*this, stored);
  else
    StatusCode = csDeleteOfDeleted;
}

int64_t TKRVLocalCursor::RemoveAll() {
  TKRVTableData& table = Table(errors::CursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  StatusCode = table.IsAppendOnly() ? csDeleteOfTemporary : csOk;
  return StatusCode == csOk ? table.DeleteAllRecords(*this) : 0;
}

void TKRVLocalCursor::DeleteRecord() {
  const std::byte* const stored = ReadStored();
  if (!stored) {
    StatusCode = csDeleteOfDeleted;
  } else if (!tableData_->Fields.RecordBuffersEqual(RecordBuffer, stored)) {
    StatusCode = csDeleteOfModified;
  } else {
    StatusCode = csOk;
    const TKRVBookmark next = tableData_->FindNeighbour(*this);
    // A filter's handler may have read the large objects of other records.
    tableData_->DeleteRecord(*this, IsFiltered() ? ReadStored() : stored);
    SetBookmark(next);
  }
}

void TKRVLocalCursor::Cancel() {
  TKRVTableData& table = Table(errors::CursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  StatusCode = csOk;
  CloseAllBlobs(true);
  if (RecordBuffer) table.DropPendingBlobs(RecordBuffer);
  EndEdit();
}

void TKRVLocalCursor::PostponeKeys() {
  TKRVTableData& table = Table(errors::CursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  table.Indexes->Postpone();
}

void TKRVLocalCursor::MakeKeys(const std::function<void()>& onFilled) {
  TKRVTableData& table = Table(errors::CursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  StatusCode = csOk;
  try {
    table.Indexes->Fill(Session->SessionID, onFilled);
  } catch (const EKRVException& refusal) {
    if (!TKRVBaseConstraintManager::IsDuplicate(refusal)) throw;
    StatusCode = csPostFailed;
    StatusText = refusal.what();
  }
}

bool TKRVLocalCursor::CheckConstraints(bool isInsert) {
  TKRVTableData& table = Table(errors::CursorClosed);
  const std::lock_guard lock(table.Database.Lock());
  try {
    table.Constraints.CheckConstraints(*this, isInsert);
    return true;
  } catch (const EKRVException&) {
    return false;
  }
}

void TKRVLocalCursor::AppendRecord(const std::byte* record) {
  Table(errors::CursorClosed).AppendRecord(*this, record);
}

void TKRVLocalCursor::AppendWithBlobs() { Table(errors::CursorClosed).AppendWithBlobs(*this); }

void TKRVLocalCursor::ContinueCounters(const TKRVLocalCursor& source, std::span<const int> fields) {
  Table(errors::CursorClosed).ContinueCounters(*this, source.Table(errors::CursorClosed), fields);
}

int64_t TKRVLocalCursor::GetLastAutoincValue(size_t field) {
  TKRVTableData& table = Table(errors::CursorClosed);
  // Others may delete tables, and with them the values that were drawn for these.
  const std::lock_guard lock(table.Database.Lock());
  return table.Fields.GetLastAutoincValue(*Session, field);
}

}  // namespace krv
