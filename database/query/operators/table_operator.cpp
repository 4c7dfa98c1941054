#include "table_operator.h"

#include <algorithm>
#include <ranges>

#include "field_search.h"

namespace krv {

TKRVAOTable::TKRVAOTable(TKRVSQLTables& tables, const TKRVTableName& name, const std::string& alias)
    : tables_(tables), table_(tables.Open(name)), rows_(table_->Cursor, alias), alias_(alias) {
  const TKRVFieldDefs& fields = table_->Cursor.TableFieldDefs;
  SetRecords({table_->Cursor.DataSize});
  for (size_t i = 0; i < fields.GetCount(); ++i) {
    TKRVFieldLink& link = Fields.emplace_back();
    link.FieldName = link.SourceName = fields[i].Name;
    link.TableName = name.TableName;
    link.Alias = alias;
    link.Column = DescribeColumn(fields[i], i);
    link.Column.Record = &row_[0];
    link.Column.Rows = &rows_;
    link.BlobCompressionAlgorithm = fields[i].BlobCompressionAlgorithm;
    link.BlobCompressionMode = fields[i].BlobCompressionMode;
    link.BlobBlockSize = fields[i].BlobBlockSize;
  }
}

void TKRVAOTable::TakeConditions(TKRVExpression& conditions) {
  scanCondition_.AndWith(
      conditions.TakeConditions([this](TKRVExprNode& node) { return node.AppliesTo(*this); }));
}

void TKRVAOTable::Bind(const TKRVScope& outer) {
  if (scanCondition_.IsEmpty()) return;
  scanCondition_.BindToScan(std::make_unique<TKRVTableRows>(table_->Cursor, alias_), outer);
}

TKRVAOTable::~TKRVAOTable() { tables_.Unlock(table_->Cursor); }

void TKRVAOTable::Lock() {
  if (!tables_.MayChange) tables_.LockForReading(table_->Cursor);
}

void TKRVAOTable::First() {
  Lock();
  isInKept_ = StartInKept();
  if (!isInKept_) Start(order_, scanCondition_);
}

// Anew for each run, since values of enclosing queries may be others now.
void TKRVAOTable::Start(const TOrder& order, TKRVBaseExpression& condition) {
  TKRVLocalCursor& cursor = table_->Cursor;
  if (cursor.IndexName() != order.Index) cursor.SetIndexName(order.Index);
  cursor.SetSQLFilterExpression(condition.IsEmpty() ? nullptr : &condition);
  order.IsBackwards ? cursor.SetToEnd() : cursor.SetToBegin();
  isBackwards_ = order.IsBackwards;
  next_ = records_.data();
  end_ = next_;
  wanted_ = 1;
}

// With `keepsEqual`, rows that are equal in these columns come in the order of the storage.
std::optional<TKRVAOTable::TOrder> TKRVAOTable::FindOrder(
    const std::vector<std::pair<size_t, bool>>& columns, bool keepsEqual) const {
  const TKRVLocalCursor& cursor = table_->Cursor;
  for (const TKRVIndexDef& index : cursor.IndexDefs) {
    if (index.Temporary || index.Columns.size() < columns.size()) continue;
    const bool isBackwards = index.Columns[0].Descending != columns[0].second;
    if (keepsEqual && index.Columns.size() > columns.size()) continue;
    if (keepsEqual && isBackwards && !index.Unique && !index.Primary) continue;
    const bool fits = std::ranges::equal(
        columns, index.Columns | std::views::take(columns.size()),
        [&](const std::pair<size_t, bool>& column, const TKRVIndexColumn& indexed) {
          return !indexed.CaseInsensitive && (indexed.Descending != column.second) == isBackwards &&
                 EqualIgnoringCase(indexed.Name, cursor.TableFieldDefs[column.first].Name);
        });
    if (fits) return TOrder{index.Name, isBackwards};
  }
  return std::nullopt;
}

// Rows that a condition picks are found better in another way.
bool TKRVAOTable::TakeOrder(const std::vector<std::pair<size_t, bool>>& columns) {
  if (!scanCondition_.IsEmpty()) return false;
  const std::optional<TOrder> order = FindOrder(columns, true);
  if (order) order_ = *order;
  return order.has_value();
}

bool TKRVAOTable::GoToEnd(size_t column, bool highest) {
  if (!scanCondition_.IsEmpty() || !condition_.IsEmpty()) return false;
  const std::optional<TOrder> order = FindOrder({{column, highest}}, false);
  if (!order) return false;
  Lock();
  const TKRVFieldDef& field = table_->Cursor.TableFieldDefs[column];
  FieldSearch hasValue;
  hasValue.Add(table_->Cursor, field.Name, TKRVKeyRelation::Greater, TKRVVariant(field.Type));
  Start(*order, hasValue);
  if (!MakeRow()) row_[0] = nullptr;
  table_->Cursor.SetSQLFilterExpression(nullptr);
  return true;
}

// From the second run on, where no index of the table helps.
bool TKRVAOTable::StartInKept() {
  if (scanCondition_.IsEmpty() || ++runs_ < enoughRuns_ || tables_.MayChange) return false;
  comparisons_.clear();
  scanCondition_.ListComparisons(comparisons_);
  if (!kept_) {
    TKRVLocalCursor& cursor = table_->Cursor;
    const std::vector<size_t> fields = TKeptTable::ChooseFields(cursor, comparisons_);
    const bool hasIndex = std::ranges::any_of(cursor.IndexDefs, [&](const TKRVIndexDef& index) {
      return std::ranges::any_of(fields, [&](size_t field) {
        return EqualIgnoringCase(index.Columns[0].Name, cursor.TableFieldDefs[field].Name);
      });
    });
    if (fields.empty() || hasIndex) {
      enoughRuns_ = 2 * runs_;  // the values of a later run may allow more
      return false;
    }
    cursor.SetSQLFilterExpression(nullptr);
    kept_ = std::make_unique<TKeptTable>(cursor, fields, !tables_.Context().DisableTempFiles);
  }
  return kept_->Find(comparisons_, candidates_);
}

bool TKRVAOTable::MakeRow() {
  if (isInKept_) {
    while (!candidates_.empty()) {
      row_[0] = candidates_.front();
      candidates_ = candidates_.subspan(1);
      scanCondition_.AssignRecordBuffer(row_[0]);
      if (scanCondition_.IsTrue()) return true;
    }
    return false;
  }
  if (next_ == end_) ReadOn();
  if (next_ == end_) return false;
  row_[0] = next_;
  next_ += table_->Cursor.RecordSize();
  return true;
}

// Whoever wants one row pays for one; whoever takes more gets them cheaper.
void TKRVAOTable::ReadOn() {
  constexpr size_t kMost = 64;
  const size_t size = table_->Cursor.RecordSize();
  records_.resize(std::max(records_.size(), wanted_ * size));
  next_ = records_.data();
  end_ = next_ + table_->Cursor.GetNextRecords(records_.data(), wanted_, !isBackwards_) * size;
  wanted_ = std::min(wanted_ * 4, kMost);
}

int64_t TKRVAOTable::CountRows() {
  return scanCondition_.IsEmpty() ? table_->Cursor.GetRecordCount() : -1;
}

}  // namespace krv
