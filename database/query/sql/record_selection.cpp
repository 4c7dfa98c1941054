#include "record_selection.h"

#include <exception>
#include <mutex>
#include <vector>

#include "engine_error.h"
#include "made_records.h"
#include "native_errors.h"
#include "row_store.h"
#include "table_data.h"
#include "table_rows.h"

namespace krv {

namespace {

// A lock on the cursor's table while this object lives. In a transaction the lock stays until its
// end, unless the statement fails before it has changed anything: others may need the table until
// the statement runs again.
class TTableLock {
 public:
  TTableLock(TKRVLocalCursor& cursor, TKRVTableLockType type)
      : cursor_(cursor), type_(type), changes_(cursor.ChangeCount) {
    if (!cursor.LockTable(type))
      throw EKRVException(errors::ScanTableLocked, GetCursorStatusText(csTableLocked));
  }
  ~TTableLock() {
    const bool stays = type_ == TKRVTableLockType::Transaction &&
                       cursor_.LockForChange() == type_ &&
                       (std::uncaught_exceptions() == 0 || cursor_.ChangeCount != changes_);
    if (stays) return;
    try {
      cursor_.UnlockTable(type_);
    } catch (const std::exception&) {
      // The lock ends with the session at the latest.
    }
  }
  TTableLock(const TTableLock&) = delete;

 private:
  TKRVLocalCursor& cursor_;
  const TKRVTableLockType type_;
  const int64_t changes_;
};

// Call the next two functions under a transaction's table lock, which keeps others from beginning
// to edit.

bool IsAnyEdited(TKRVLocalCursor& cursor) {
  TKRVTableData& table = *cursor.TableData();
  const std::lock_guard lock(table.Database.Lock());
  return !table.Locks().IsOnlyEditor(cursor.Session->LockID) || table.IsEditedHere(cursor);
}

void RequireNoEditors(TKRVLocalCursor& cursor, const TRecordList& records) {
  TKRVTableData& table = *cursor.TableData();
  const std::lock_guard lock(table.Database.Lock());
  records.ForEach([&](TKRVRecordID id) {
    if (table.Locks().HasToAwaitEditor(cursor.Session->LockID, id))
      CheckEngineResult(csRecordLocked, {});
  });
}

void RequireNoOwnEditors(TKRVLocalCursor& cursor, const TRecordList& records) {
  const TKRVTableData& table = *cursor.TableData();
  const std::lock_guard lock(table.Database.Lock());
  if (!table.IsEditedHere(cursor)) return;
  records.ForEach([&](TKRVRecordID id) {
    if (table.IsEditedHere(cursor, id)) CheckEngineResult(csEditedHere, {});
  });
}

// The records that the table's cursor finds, as rows that can be sorted: the values of the columns
// in ORDER BY, and the record's ID.
class TFoundRecords final : public TKRVAO {
 public:
  TFoundRecords(TOpenTable& table, std::string_view pseudonym,
                const std::vector<TKRVSortSpecification>& order)
      : table_(table), tableRows_(table.Cursor, pseudonym) {
    tableRows_.Record = table.Record.Bytes();
    for (const TKRVSortSpecification& by : order) {
      TKRVColumn& column = columns_.emplace_back();
      if (!tableRows_.FindColumn(by.TableName, by.FieldName, column)) {
        throw EKRVException::CreateFmt(errors::OrderByFieldUnknown,
                                       "Column '%s' from ORDER BY clause not found",
                                       QualifiedName(by.TableName, by.FieldName));
      }
      values_.AddColumn({column.Declared, column.Length});
    }
    SetRecords({0, TKRVRecordID::kSize});
    values_.Finish(&row_[0], this);
    recordSizes_[0] = values_.RecordSize();
    record_.resize(values_.RecordSize());
    row_[0] = record_.data();
    row_[1] = tableRows_.Record + table.Cursor.DataSize;
    for (size_t i = 0; i < order.size(); ++i) {
      if (values_.Column(i).Type == BaseType::Blob) continue;  // has no order
      Order.emplace_back(*this, values_.Column(i), order[i].Descending);
    }
  }

  std::vector<TSortColumn> Order;

  void First() override { table_.Cursor.SetToBegin(); }

 protected:
  bool MakeRow() override {
    if (table_.Cursor.GetNextRecords(table_.Record.Bytes(), 1) == 0) return false;
    for (size_t i = 0; i < columns_.size(); ++i) values_.Copy(record_.data(), i, columns_[i]);
    return true;
  }

 private:
  TOpenTable& table_;
  TKRVTableRows tableRows_;
  std::vector<TKRVColumn> columns_;  // of the table, in the order of ORDER BY
  TRecordLayout values_;
  std::vector<std::byte> record_;
};

}  // namespace

TKRVRecordSelection::TKRVRecordSelection(TOpenTable& table, TKRVExpression& condition,
                                         std::string_view pseudonym,
                                         const std::vector<TKRVSortSpecification>& order,
                                         const std::function<void()>& onFound)
    : table_(table) {
  TKRVLocalCursor& cursor = table.Cursor;
  if (!condition.IsEmpty()) {
    auto rows = std::make_unique<TKRVTableRows>(cursor, pseudonym);
    rows->AreChanged = true;
    condition.BindToScan(std::move(rows));
    cursor.SetSQLFilterExpression(&condition);
  }
  if (!order.empty()) {
    // `onFound` comes after sorting, so that a ROWNUM in it counts in this order.
    TFoundRecords found(table, pseudonym, order);
    TRowStore rows(!cursor.InMemory);
    rows.Read(found);
    rows.Sort(found.Order);
    for (size_t i = 0; i < rows.Count(); ++i) records_.Add(TKRVRecordID::Read(rows[i][1]));
    cursor.SetSQLFilterExpression(nullptr);
    if (onFound) {
      records_.ForEach([&](TKRVRecordID id) {
        cursor.GoTo(id);
        onFound();
      });
    }
    return;
  }
  // With `onFound`, records are read one by one, since each must be the current one when it is
  // called.
  const size_t together = onFound ? 1 : 64;
  std::vector<std::byte> several(onFound ? 0 : together * cursor.RecordSize());
  std::byte* const first = onFound ? table.Record.Bytes() : several.data();
  cursor.SetToBegin();
  for (size_t count = together; count == together;) {
    count = cursor.GetNextRecords(first, together);
    for (size_t i = 0; i < count; ++i) {
      records_.Add(TKRVRecordID::Read(first + i * cursor.RecordSize() + cursor.DataSize));
      if (onFound) onFound();
    }
  }
  cursor.SetSQLFilterExpression(nullptr);
}

int64_t TKRVRecordSelection::ForEach(const std::function<void(size_t)>& change) {
  TKRVLocalCursor& cursor = table_.Cursor;
  RequireNoOwnEditors(cursor, records_);
  // Others may be editing a record. Under a lock that keeps them from beginning to edit, one check
  // is enough. In a transaction, the check must come before the first change, or half of the
  // statement would remain.
  constexpr size_t kMany = 8;
  std::optional<TTableLock> noEditing;
  if (records_.Size() > kMany || cursor.Session->InTransaction) {
    noEditing.emplace(cursor, TKRVTableLockType::Transaction);
    if (IsAnyEdited(cursor)) RequireNoEditors(cursor, records_);
  }
  int64_t count = 0;
  size_t number = 0;
  records_.ForEach([&](TKRVRecordID id) {
    const size_t current = number++;
    if (!cursor.GoTo(id)) return;
    change(current);
    ++count;
  });
  return count;
}

std::optional<int64_t> RemoveAllRecords(TKRVLocalCursor& cursor) {
  const TTableLock noEditing(cursor, TKRVTableLockType::Transaction);
  if (IsAnyEdited(cursor)) return {};
  return cursor.RemoveAll();
}

void AsOneChange(TKRVSQLTables& tables, TKRVLocalCursor& cursor, const std::function<void()>& work,
                 const std::function<void()>& prepare) {
  tables.RunChange([&] {
    // In a file of one program, changes take turns, and the lock to write waits until others have
    // ended theirs. So data read before could still be rolled back: there, `prepare` runs under the
    // write lock.
    const bool mayOthersRead = prepare && cursor.TableData()->Database.IsShared();
    std::optional<TTableLock> preparing, writing;
    if (mayOthersRead) {
      preparing.emplace(cursor, TKRVTableLockType::Transaction);
      prepare();
    }
    try {
      writing.emplace(cursor, cursor.LockForChange());
    } catch (const EKRVException& error) {
      // A deadlock: two statements read each other's tables. This one releases what it has read,
      // and begins anew.
      if (!preparing || cursor.Session->InTransaction || error.NativeError != errors::WaitInCircle)
        throw;
      throw TKRVTableInUse(error);
    }
    // One read lock for the whole change saves locking for every single read.
    const TTableLock reading(cursor, TKRVTableLockType::Read);
    cursor.BeginImplicitTransaction();
    cursor.BeginChanges();
    try {
      if (prepare && !mayOthersRead) prepare();
      work();
      cursor.EndChanges();
    } catch (...) {
      try {
        cursor.RollbackImplicitTransaction();
      } catch (const std::exception&) {
        // The changes are lost anyway, and the first error says why.
      }
      cursor.EndChanges();
      throw;
    }
    cursor.CommitImplicitTransaction();
  });
}

}  // namespace krv
