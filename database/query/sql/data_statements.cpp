#include "data_statements.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <deque>
#include <numeric>
#include <optional>
#include <utility>

#include "beyond_memory_limit.h"
#include "bits_array.h"
#include "code_page.h"
#include "engine_error.h"
#include "field_order.h"
#include "field_value.h"
#include "krv_exception.h"
#include "made_records.h"
#include "native_errors.h"
#include "record_selection.h"
#include "syntax_hints.h"
#include "table_reader.h"
#include "table_rows.h"

namespace krv {

namespace {

size_t FindField(const TKRVCursor& cursor, std::string_view name) {
  const int field = cursor.FieldDefs.IndexOfName(name);
  if (field < 0) throw FieldNotFound(errors::FieldUnknown, name);
  return static_cast<size_t>(field);
}

// Starts a new record in the cursor's buffer, ready to be filled in.
void StartRecord(TOpenTable& target) { target.Cursor.InitRecord(target.Record.Bytes()); }

// Throws if the cursor has refused a record, and closes that record's open BLOBs.
void CheckCursor(TKRVLocalCursor& cursor) {
  if (cursor.StatusCode == csOk) return;
  const EKRVEngineError error(cursor.StatusCode, cursor.StatusText);
  cursor.CloseAllBlobs();
  throw error;
}

// Whether the bytes of the column can be copied to the field as they are.
bool FitsAsItIs(const TKRVColumn& from, const TKRVFieldDef& to) {
  const auto size = static_cast<size_t>(to.MemorySize);
  if (from.Type != to.Type || IsBaseBlobType(to.Type)) return false;
  return IsBaseStringType(to.Type) ? from.Size <= size : from.Size == size;
}

// Whether a whole record with these columns can be copied to the target, where column n goes to
// `fields[n]`.
bool HaveOneLayout(const std::vector<TKRVColumn>& columns, const TKRVCursor& target,
                   const std::vector<size_t>& fields) {
  if (fields.size() != target.FieldDefs.GetCount()) return false;
  for (size_t i = 0; i < fields.size(); ++i) {
    const TKRVColumn& from = columns[i];
    const TKRVFieldDef& to = target.FieldDefs[i];
    if (fields[i] != i || from.FieldNo != i || !FitsAsItIs(from, to) ||
        std::cmp_not_equal(from.Size, to.MemorySize) ||
        std::cmp_not_equal(from.Offset, to.MemoryOffset))
      return false;
  }
  return true;
}

// Throws for a numeric field whose value is a joined text, as from "stock + '4'".
void RefuseJoinedText(const TKRVFieldDef& field) {
  if (!IsBaseNumericType(field.Type)) return;
  throw EKRVException::CreateFmt(
      errors::ConversionImpossible,
      "A '+' or '-' beside a text joins texts, and cannot reckon a number for field '%s'. "
      "Write numbers without quotes, CAST(text AS FLOAT), or || to join",
      field.Name);
}

// Throws for values that can't be meant as they are written: joined texts, and 2024-01-31, which is
// 1992.
void RefuseMistake(const TKRVExpression& value, const TKRVFieldDef& field) {
  RefuseDateWithoutQuotes(*value.Root(), field.Type);
  if (value.Root()->GetFacts().IsJoinedByPlus) RefuseJoinedText(field);
}

// Throws for SET "name" = TRIM("name") and SET "name" = "first" || ' ' || "last", which would store the words. In
// SET "name" = "name" and SET "status" = UPPER("paid"), they may be what somebody has typed.
void RefuseTextForColumn(const TKRVExpression& value, const std::string& field,
                         TKRVRowSource& rows) {
  if (value.Root()->AsConst() || !value.Root()->IsFixed() || value.HasSubquery()) return;
  const bool isJoined = value.Root()->Operator == TKRVExprOperator::Concatenate;
  value.ForEachNode([&](TKRVExprNode& node) {
    const TKRVExprNodeConst* const text = node.AsConst();
    if (!text || !text->HasDoubleQuotes || text->Value.IsNull()) return true;
    const std::string name = text->Value.GetAsString();
    TKRVColumn column;
    if (name == field || (isJoined && rows.FindColumn("", name, column)))
      throw TextForColumn(*text);
    return true;
  });
}

void FillField(TOpenTable& target, size_t field, const std::byte* record, const TKRVColumn& from) {
  const TKRVFieldDef& to = target.Cursor.FieldDefs[field];
  std::byte* const copy = target.Record.Bytes();
  const std::byte* const value = record + from.Offset;
  const bool isNull = IsBitSet(from.FieldNo, record);
  if (isNull || FitsAsItIs(from, to)) {
    SetBitValue(isNull, to.TableFieldNo, copy);
    if (isNull) return;
    std::byte* const place = copy + to.MemoryOffset;
    std::memcpy(place, value, from.Size);
    std::fill(place + from.Size, place + to.MemorySize, std::byte{0});
  } else {
    CopyColumnValue(from, value, target.Cursor, field);
  }
}

// Undoes a statement that fails in a table in memory, which has no rollback, or in a transaction,
// whose rollback would undo all its statements. The records are changed back in reverse order, so
// that a unique index never sees a key twice.
class TStatementUndo {
 public:
  // `fields` are those that an UPDATE changes; empty for an INSERT.
  TStatementUndo(TOpenTable& table, const std::vector<size_t>& fields)
      : table_(table),
        isNeeded_(table.Cursor.Session->InTransaction ||
                  EqualIgnoringCase(table.Cursor.Session->DatabaseName, "MEMORY")),
        isUpdate_(!fields.empty()),
        rows_(table.Cursor, {}) {
    rows_.Record = table.Record.Bytes();
    if (!isNeeded_) return;
    for (const size_t field : fields) {
      const TKRVFieldDef& def = table.Cursor.FieldDefs[field];
      if (IsBaseBlobType(def.Type)) {
        objects_.emplace_back(field, std::string_view(), def.Name).Column.Bind({&rows_});
      } else {
        fields_.push_back(&def);
        fieldsSize_ += 1 + static_cast<size_t>(def.MemorySize);
      }
    }
  }

  void BeforeUpdate() {
    if (!isNeeded_) return;
    // Overwrites the values that a refused record has left behind those of the changes.
    bytes_.resize((changes_.Size() + 1) * fieldsSize_);
    std::byte* to = bytes_.data() + changes_.Size() * fieldsSize_;
    const std::byte* const record = table_.Record.Bytes();
    for (const TKRVFieldDef* field : fields_) {
      *to++ = std::byte{IsBitSet(field->TableFieldNo, record)};
      to = std::copy_n(record + field->MemoryOffset, field->MemorySize, to);
    }
    values_.resize(changes_.Size() * objects_.size());
    for (TObject& object : objects_) values_.push_back(object.Column.GetValue());
  }
  void Changed() {
    if (isNeeded_) changes_.Add(table_.Cursor.GetBookmark().RecordID);
  }

  // If a record can't get its old values back, as on a full disk, the transaction must not be
  // committed.
  void Undo() {
    const TKRVBeyondMemoryLimit mayFinish;
    while (changes_.Size() > 0) {
      try {
        UndoLast();
      } catch (const std::exception&) {
        table_.Cursor.Session->HasHalfChange = true;
      }
    }
  }

 private:
  void UndoLast() {
    TKRVLocalCursor& cursor = table_.Cursor;
    cursor.SetBookmark({.RecordID = changes_.TakeLast()});
    if (cursor.GetRecord(TKRVGetMode::Current) != TKRVGetResult::Ok) return;
    if (isUpdate_) {
      if (cursor.OldRecordBuffer)
        std::memcpy(cursor.OldRecordBuffer, table_.Record.Bytes(), cursor.BufferSize);
      PutBack(changes_.Size());
      cursor.Replace();
    } else {
      cursor.Remove();
    }
    CheckCursor(cursor);
  }

  struct TObject {
    TObject(size_t field, std::string_view table, std::string_view name)
        : Field(field), Column(table, name) {}
    size_t Field;
    TKRVExprNodeField Column;
  };

  void PutBack(size_t change) {
    std::byte* const record = table_.Record.Bytes();
    const std::byte* from = bytes_.data() + change * fieldsSize_;
    for (const TKRVFieldDef* field : fields_) {
      SetBitValue(*from++ != std::byte{0}, field->TableFieldNo, record);
      std::copy_n(from, field->MemorySize, record + field->MemoryOffset);
      from += field->MemorySize;
    }
    for (size_t i = 0; i < objects_.size(); ++i)
      AssignValueToField(table_.Cursor, objects_[i].Field, values_[change * objects_.size() + i]);
  }

  TOpenTable& table_;
  const bool isNeeded_, isUpdate_;
  TRecordList changes_;

  // The old values of each change. `bytes_` has a NULL byte and the value for each field, `values_`
  // the large objects.
  std::vector<const TKRVFieldDef*> fields_;
  size_t fieldsSize_ = 0;
  std::vector<std::byte> bytes_;
  TKRVTableRows rows_;
  std::deque<TObject> objects_;
  std::vector<TKRVVariant> values_;
};

void ChangeOrUndo(TStatementUndo& undo, const std::function<void()>& work) {
  try {
    work();
  } catch (...) {
    undo.Undo();
    throw;
  }
}

std::optional<RecursiveLock::Purpose> ToChangeUnless(bool readsMuch) {
  if (readsMuch) return {};
  return RecursiveLock::Purpose::Change;
}

}  // namespace

std::optional<RecursiveLock::Purpose> TKRVSQLInsert::KeepsDatabaseFor() const {
  return ToChangeUnless(Query ? Query->MakesTable() || !Query->IsOfOneTable()
                              : std::ranges::any_of(Values, &TKRVExpression::HasSubquery));
}

std::optional<RecursiveLock::Purpose> TKRVSQLUpdate::KeepsDatabaseFor() const {
  return ToChangeUnless(Condition.HasSubquery() ||
                        std::ranges::any_of(Values, &TKRVExpression::HasSubquery));
}

std::optional<RecursiveLock::Purpose> TKRVSQLDelete::KeepsDatabaseFor() const {
  return ToChangeUnless(Condition.HasSubquery());
}

void TKRVSQLInsert::Execute(TKRVSQLTables& tables) {
  RowsAffected = 0;
  if (!Query) {
    InsertValues(tables, *tables.OpenToChange(Table));
    return;
  }
  if (Query->MakesTable()) {
    Query->Execute(tables);
    const auto target = tables.OpenToChange(Table);
    TKRVLocalCursor* const made = Query->GetResultCursor();
    if (made) AsOneChange(tables, target->Cursor, [&] { InsertFrom(*target, *made); });
    return;
  }
  const bool isCopy = Query->OnlyCopiesRecordsTo(Table);
  const TKRVAO::Ptr rows = Query->BuildRows(tables);
  const auto target = tables.OpenToChange(Table);
  for (size_t i = 0; i < rows->Fields.size(); ++i)
    if (rows->Fields[i].Column.Facts.IsJoinedByPlus)
      RefuseJoinedText(
          target->Cursor.FieldDefs[FindFields(target->Cursor, rows->Fields.size())[i]]);
  // The query may read the target, as its largest number: others must not change that before the
  // rows are inserted. Each try binds anew, to forget what the last one has read.
  if (isCopy) {
    AsOneChange(tables, target->Cursor, [&] {
      rows->Bind({});
      std::vector<TKRVColumn> columns;
      for (const TKRVFieldLink& field : rows->Fields) columns.push_back(field.Column);
      rows->First();
      InsertRows(*target, columns, [&] { return rows->Next() ? rows->Row()[0] : nullptr; });
    });
    return;
  }
  std::optional<TResultTable> result;
  const auto read = [&] {
    rows->Bind({});
    result.emplace(tables, *rows);
    result->TakeRows(*rows);
  };
  AsOneChange(
      tables, target->Cursor, [&] { InsertFrom(*target, result->Cursor()); }, read);
}

// Inserts all records of a table.
void TKRVSQLInsert::InsertFrom(TOpenTable& target, TKRVLocalCursor& source) {
  std::vector<TKRVColumn> columns;
  TKRVTableRows sourceRows(source, {});
  for (size_t i = 0; i < source.TableFieldDefs.GetCount(); ++i) {
    columns.push_back(DescribeColumn(source.TableFieldDefs[i], i));
    columns.back().Rows = &sourceRows;
  }
  const TReadingOrder storageOrder;
  TKRVExpression all;
  TTableReader reader(source);
  reader.Start(storageOrder, all);
  InsertRows(target, columns, [&] { return reader.Next(); });
}

std::vector<size_t> TKRVSQLInsert::FindFields(const TKRVCursor& target, size_t valueCount) const {
  const size_t fieldCount = FieldNames.empty() ? target.FieldDefs.GetCount() : FieldNames.size();
  if (FieldNames.empty() ? valueCount > fieldCount : valueCount != fieldCount) {
    throw EKRVException::CreateFmt(
        errors::ValueCountDiffers,
        "Number of field names doesn't equal to the number of field values: %d <> %d", fieldCount,
        valueCount);
  }
  std::vector<size_t> fields(valueCount);
  std::iota(fields.begin(), fields.end(), size_t{0});
  for (size_t i = 0; i < FieldNames.size(); ++i) fields[i] = FindField(target, FieldNames[i]);
  return fields;
}

void TKRVSQLInsert::InsertValues(TKRVSQLTables& tables, TOpenTable& target) {
  const std::vector<size_t> fields = FindFields(target.Cursor, Values.size());
  const auto fill = [&] {
    StartRecord(target);
    for (size_t i = 0; i < Values.size(); ++i) {
      Values[i].Bind({});
      RefuseMistake(Values[i], target.Cursor.FieldDefs[fields[i]]);
      AssignValueToField(target.Cursor, fields[i], Values[i].GetValue());
    }
  };
  if (std::ranges::any_of(Values, &TKRVExpression::HasSubquery)) {
    AsOneChange(tables, target.Cursor, [&] {
      fill();
      target.Cursor.Add();
      CheckCursor(target.Cursor);
    });
  } else {
    fill();
    target.Cursor.Post(true);
    CheckCursor(target.Cursor);
  }
  RowsAffected = 1;
}

void TKRVSQLInsert::InsertRows(TOpenTable& target, const std::vector<TKRVColumn>& columns,
                               const std::function<const std::byte*()>& next) {
  RowsAffected = 0;
  const std::vector<size_t> fields = FindFields(target.Cursor, columns.size());
  const bool copiesWhole = HaveOneLayout(columns, target.Cursor, fields);
  std::vector<std::byte*> amounts;
  for (const size_t field : fields) {
    const TKRVFieldDef& def = target.Cursor.FieldDefs[field];
    if (def.Type == BaseType::Currency) amounts.push_back(target.Record.Bytes() + def.MemoryOffset);
  }
  TStatementUndo undo(target, {});
  const auto insert = [&](const std::byte* record) {
    if (copiesWhole) {
      std::memcpy(target.Record.Bytes(), record, target.Cursor.DataSize);
      // In a table's record, the spare bits of the null bitmap are set.
      for (size_t i = fields.size(); i % CHAR_BIT != 0; ++i)
        SetBitValue(true, i, target.Record.Bytes());
    } else {
      StartRecord(target);
      for (size_t i = 0; i < fields.size(); ++i) FillField(target, fields[i], record, columns[i]);
    }
    for (std::byte* const amount : amounts) UnifyFraction(BaseType::Currency, amount);
    target.Cursor.Add();
    CheckCursor(target.Cursor);
    undo.Changed();
    ++RowsAffected;
  };
  ChangeOrUndo(undo, [&] {
    while (const std::byte* record = next()) insert(record);
  });
}

void TKRVSQLUpdate::Execute(TKRVSQLTables& tables) {
  RowsAffected = 0;
  const auto table = tables.OpenToChange(Table);
  TKRVLocalCursor& cursor = table->Cursor;

  std::vector<size_t> fields;
  TKRVTableRows rows(cursor, Pseudonym);
  rows.Record = table->Record.Bytes();
  bool readsOtherRecords = false;
  for (size_t i = 0; i < Values.size(); ++i) {
    fields.push_back(FindField(cursor, FieldNames[i]));
    Values[i].Bind({&rows});
    if (HasQuotedNames) RefuseTextForColumn(Values[i], FieldNames[i], rows);
    RefuseMistake(Values[i], cursor.FieldDefs[fields[i]]);
    readsOtherRecords |= Values[i].HasSubquery();
  }

  const OwnedRecord old = cursor.AllocRecordBuffer();
  cursor.OldRecordBuffer = old.get();
  // Every value is computed from the old record. Subqueries may read other records of the table, so
  // all values are computed before the first change.
  std::vector<TKRVVariant> computed;
  const auto compute = [&] {
    for (TKRVExpression& value : Values) computed.push_back(value.GetValue());
  };
  TStatementUndo undo(*table, fields);
  const auto change = [&](size_t number) {
    undo.BeforeUpdate();
    if (!readsOtherRecords) {
      computed.clear();
      compute();
      number = 0;
    }
    std::memcpy(old.get(), table->Record.Bytes(), cursor.BufferSize);
    for (size_t i = 0; i < fields.size(); ++i) {
      AssignValueToField(cursor, fields[i], computed[number * fields.size() + i]);
    }
    cursor.Replace();
    CheckCursor(cursor);
    undo.Changed();
  };
  AsOneChange(tables, cursor, [&] {
    // Others may have changed tables before a second try: binding anew makes subqueries forget what
    // they have read.
    for (TKRVExpression& value : Values) value.Bind({&rows});
    computed.clear();
    TKRVRecordSelection records(*table, Condition, Pseudonym, Order,
                                readsOtherRecords ? compute : std::function<void()>());
    ChangeOrUndo(undo, [&] { RowsAffected = records.ForEach(change); });
  });
  cursor.OldRecordBuffer = nullptr;
}

void TKRVSQLDelete::Execute(TKRVSQLTables& tables) {
  RowsAffected = 0;
  const auto table = tables.OpenToChange(Table);
  AsOneChange(tables, table->Cursor, [&] {
    if (const auto all = Condition.IsEmpty() ? RemoveAllRecords(table->Cursor) : std::nullopt) {
      RowsAffected = *all;
      CheckCursor(table->Cursor);
      return;
    }
    RowsAffected = TKRVRecordSelection(*table, Condition, Pseudonym).ForEach([&](size_t) {
      table->Cursor.Remove();
      CheckCursor(table->Cursor);
    });
  });
}

}  // namespace krv
