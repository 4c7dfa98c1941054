// How records change. Trees look at stored records when the columns of their keys are cut, which
// gives the order: a new record is stored before its keys; the keys of a changed or deleted one
// move before it does.
//
// Pages go back to what they were when something fails on the way. What engines keep elsewhere does
// not, so each step that could fail comes before those that they can't take back, or has its own
// way back.

#include <algorithm>
#include <optional>

#include "table_data.h"
#include "table_scan.h"

namespace krv {

// `change` does the work in the cursor's session. Returns the version of the table that it has changed.
int64_t TKRVTableData::Change(TKRVCursor& cursor, auto change) {
  // This comes before any page is taken: only the process that writes the file may know which are
  // free.
  Database.RequireWritable();
  RequireNoHandler();
  ++cursor.ChangeCount;
  Database.Turn.NoteWork(cursor.Session->LockID);
  if (cursor.Session->InTransaction) NoteChange(*cursor.Session);
  const TKRVSessionID session = cursor.Session->SessionID;
  TakeOver(cursor);
  const int64_t before = Version();
  const int64_t recordCount = Records->RecordCount;
  const int32_t changeCounter = Records->ChangeCounter;
  // If a failure leads to a rollback of everything, no savepoint is needed.
  const bool isPartOfAll = CanRollBack() && cursor.IsInChanges() && cursor.InImplicitTransaction();
  std::optional<PageSavepoint> pages, temporaryPages;
  if (!isPartOfAll) pages.emplace(Pages(), session);
  if (std::ranges::any_of(Indexes->Defs, &TKRVIndexDef::Temporary))
    temporaryPages.emplace(Indexes->TemporaryPages(), session);
  try {
    change(session);
  } catch (...) {
    Records->RecordCount = recordCount;
    Records->ChangeCounter = changeCounter;
    throw;
  }
  if (pages) pages->Keep();
  if (temporaryPages) temporaryPages->Keep();
  Indexes->MarkCurrent(session);
  if (!cursor.InImplicitTransaction()) CommitChanges(session, cursor.Session->InTransaction);
  return before;
}

void TKRVTableData::InsertRecord(TKRVCursor& cursor) {
  const std::lock_guard lock(Database.Lock());
  std::byte* const record = cursor.RecordBuffer;
  TKRVRecordID id;
  const int64_t before = Change(cursor, [&](TKRVSessionID session) {
    BlobChange blobs(*this, session, record, nullptr);
    id = Records->InsertRecord(session, record);
    try {
      Indexes->InsertRecordKeys(session, record, id);
    } catch (...) {
      Records->DeleteRecord(session, id);
      throw;
    }
    AfterChange(cursor);
    blobs.Finish();
  });
  DropPendingBlobs(record);
  TKRVBookmark place;
  place.RecordID = id;
  cursor.SetBookmark(place);
  id.Write(record + cursor.DataSize);  // for a filter that reads large objects
  cursor.scan_->RecordStored(before, id, record);
}

bool TKRVTableData::HasKeyWith(const TKRVCursor& cursor, size_t field) {
  if (Records->RecordCount == 0 || Indexes->ArePostponed() || cursor.IsTemporary) return false;
  return std::ranges::any_of(Indexes->Defs, [&](const TKRVIndexDef& def) {
    return (def.Unique || def.Primary) &&
           std::ranges::any_of(def.Columns,
                               [&](const TKRVIndexColumn& column) {
                                 return EqualIgnoringCase(column.Name, Fields.Defs[field].Name);
                               }) &&
           !Indexes->GetIndex(def.ObjectID)
                .CanInsertKey(cursor.Session->SessionID, cursor.RecordBuffer);
  });
}

void TKRVTableData::UpdateRecord(TKRVCursor& cursor, const std::byte* stored) {
  if (!HasPendingBlobs(cursor.RecordBuffer) &&
      Fields.RecordBuffersEqual(cursor.RecordBuffer, stored))
    return Database.RequireWritable();  // nothing to write
  const TKRVRecordID id = cursor.CurrentRecordID;
  std::byte* const record = cursor.RecordBuffer;
  const int64_t before = Change(cursor, [&](TKRVSessionID session) {
    BlobChange blobs(*this, session, record, stored);
    Indexes->UpdateRecordKeys(session, stored, record, id);
    Records->UpdateRecord(session, record, id);
    Fields.CountChangedValues(stored, record);
    AfterChange(cursor);
    blobs.Finish();
  });
  DropPendingBlobs(record);
  cursor.scan_->RecordStored(before, id, record);
}

void TKRVTableData::DeleteRecord(TKRVCursor& cursor, const std::byte* stored) {
  const TKRVRecordID id = cursor.CurrentRecordID;
  const int64_t before = Change(cursor, [&](TKRVSessionID session) {
    Indexes->DeleteRecordKeys(session, stored, id);
    Records->DeleteRecord(session, id);
    DeleteRecordBlobs(session, stored);
    AfterChange(cursor);
  });
  cursor.scan_->RecordDeleted(before, id);
}

// Trees are emptied whole, without a look at their keys.
int64_t TKRVTableData::DeleteAllRecords(TKRVCursor& cursor) {
  int64_t count = 0;
  Change(cursor, [&](TKRVSessionID session) {
    count = Records->CountRecords(session);
    Indexes->EmptyAllIndexes(session);
    if (Fields.HasBlobFields()) {
      const OwnedRecord record = cursor.AllocRecordBuffer();
      TKRVBookmark place{.RecordID = {}, .Bof = true};
      while (Records->Step(session, place, true, record.get()) == TKRVGetResult::Ok)
        DeleteRecordBlobs(session, record.get());
    }
    Records->Clear(session);
    AfterChange(cursor);
  });
  return count;
}

bool TKRVTableData::IsEditedHere(const TKRVCursor& besides,
                                 std::optional<TKRVRecordID> record) const {
  return std::ranges::any_of(cursors_, [&](const TKRVCursor* cursor) {
    return cursor != &besides && cursor->edited_ && (!record || cursor->edited_ == record) &&
           !locks_->IsRecordLocked(besides.Session->LockID, *cursor->edited_);
  });
}

void TKRVTableData::ContinueCounters(TKRVCursor& cursor, const TKRVTableData& source,
                                     std::span<const int> fields) {
  const std::lock_guard lock(Database.Lock());
  Change(cursor, [&](TKRVSessionID) {
    for (size_t i = 0; i < fields.size(); ++i)
      if (fields[i] >= 0) Fields.ContinueCounter(static_cast<size_t>(fields[i]), source.Fields, i);
    AfterChange(cursor);
  });
}

TKRVBookmark TKRVTableData::FindNeighbour(TKRVCursor& cursor) {
  const TKRVBookmark here = cursor.GetBookmark();
  const OwnedRecord scratch = cursor.AllocRecordBuffer();
  std::byte* const record = std::exchange(cursor.RecordBuffer, scratch.get());
  const auto restore = [&] {
    cursor.SetBookmark(here);
    cursor.RecordBuffer = record;
  };
  TKRVBookmark found;
  found.Bof = true;
  try {
    for (const TKRVGetMode mode : {TKRVGetMode::Next, TKRVGetMode::Prior}) {
      cursor.SetBookmark(here);
      if (GetRecord(cursor, mode) != TKRVGetResult::Ok) continue;
      found = cursor.GetBookmark();
      break;
    }
  } catch (...) {
    restore();
    throw;
  }
  restore();
  return found;
}

}  // namespace krv
