#include "record_selection.h"

#include "table_rows.h"

namespace krv {

TKRVRecordSelection::TKRVRecordSelection(TOpenTable& table, TKRVExpression& condition,
                                         std::string_view pseudonym,
                                         const std::function<void()>& onFound)
    : table_(table) {
  TKRVLocalCursor& cursor = table.Cursor;
  if (!condition.IsEmpty()) {
    condition.BindToScan(std::make_unique<TKRVTableRows>(cursor, pseudonym));
    cursor.SetSQLFilterExpression(&condition);
  }
  cursor.SetToBegin();
  while (cursor.GetRecord(TKRVGetMode::Next) == TKRVGetResult::Ok) {
    records_.push_back(cursor.CurrentRecordID);
    if (onFound) onFound();
  }
  cursor.SetSQLFilterExpression(nullptr);
}

int64_t TKRVRecordSelection::ForEach(const std::function<void(size_t)>& change) {
  TKRVLocalCursor& cursor = table_.Cursor;
  int64_t count = 0;
  for (size_t i = 0; i < records_.size(); ++i) {
    cursor.SetBookmark({.RecordID = records_[i]});
    if (cursor.GetRecord(TKRVGetMode::Current) != TKRVGetResult::Ok) continue;
    change(i);
    ++count;
  }
  return count;
}

void AsOneChange(TKRVLocalCursor& cursor, const std::function<void()>& work) {
  if (cursor.Session->InTransaction) {
    work();
    return;
  }
  constexpr int kLockTries = 1125, kLockDelayMs = 80;
  if (!cursor.LockTable(TKRVTableLockType::Write, kLockTries, kLockDelayMs)) {
    throw EKRVException(20223, "Table is locked");
  }
  try {
    cursor.BeginImplicitTransaction();
    try {
      work();
    } catch (...) {
      cursor.RollbackImplicitTransaction();
      throw;
    }
    cursor.CommitImplicitTransaction();
  } catch (...) {
    cursor.UnlockTable(TKRVTableLockType::Write);
    throw;
  }
  cursor.UnlockTable(TKRVTableLockType::Write);
}

}  // namespace krv
