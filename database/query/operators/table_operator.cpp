/*
 * Supplies the records of one table as rows of a query: First begins a run, and each MakeRow puts
 * the next record's address in row_[0], or null at the end. A run draws either on reader_, which
 * follows the table or an index under scanCondition_, or on kept_, a copy made once earlier runs
 * have read enough. Bind precedes the runs, since it drops the copy and what was learned about the
 * condition. TakeOrder, NeedOnly and AllowAnyOrder also come before First, which hands their
 * settings to the reader. Counts and estimates reset the same cursor that the reader uses, so they
 * belong between runs.
 */
#include "table_operator.h"

#include <algorithm>
#include <utility>

#include "bits_array.h"
#include "code_page.h"
#include "collation.h"

namespace krv {

namespace {

constexpr int64_t kCostOfStart = 8;  // of a run that looks into an index, in tested records
// An index that leads to at most this many records is quicker than a search among the kept records.
constexpr int64_t kQuickRun = 4;

// A fixed subquery doesn't count itself, but its children are still searched.
bool HasCorrelatedSubquery(const TKRVExprNode& node) {
  return (node.IsSubquery() && !node.IsFixed()) ||
         std::ranges::any_of(node.Children,
                             [](const auto& child) { return HasCorrelatedSubquery(*child); });
}

}  // namespace

TKRVAOTable::TKRVAOTable(TKRVSQLTables& tables, const TKRVTableName& name, const std::string& alias)
    : tables_(tables),
      table_(tables.Open(name)),
      rows_(table_->Cursor, alias),
      alias_(alias),
      isNeeded_(std::make_unique<bool[]>(table_->Cursor.TableFieldDefs.GetCount())),
      reader_(table_->Cursor) {
  const TKRVFieldDefs& fields = table_->Cursor.TableFieldDefs;
  Fields.reserve(fields.GetCount());
  SetRecords({table_->Cursor.DataSize});
  for (size_t i = 0; i < fields.GetCount(); ++i) {
    TKRVFieldLink& link = Fields.emplace_back();
    link.FieldName = link.SourceName = fields[i].Name;
    link.TableName = name.TableName;
    link.Alias = alias;
    link.Column = DescribeColumn(fields[i], i);
    // Expressions get the address of the slot, not of a record, so they follow when another record
    // is put into row_[0].
    link.Column.Record = &row_[0];
    link.Column.Rows = &rows_;
    // The flags start as false. First and AreEqualKeysAlike rely on them, so a column in use must
    // be marked through this pointer before the first run.
    link.Column.IsNeeded = &isNeeded_[i];
    link.BlobCompressionAlgorithm = fields[i].BlobCompressionAlgorithm;
    link.BlobCompressionMode = fields[i].BlobCompressionMode;
    link.BlobBlockSize = fields[i].BlobBlockSize;
  }
}

// The kept records, the estimate and the index ends depend on the condition and the outer rows, so
// a new binding starts without them.
void TKRVAOTable::Bind(const TKRVScope& outer) {
  kept_.reset();
  estimate_.reset();
  ends_.clear();
  if (!IsFiltered()) return;
  // The scan tests records through a row object of its own. With rows_, testing would disturb the
  // row that the query is looking at.
  scanCondition_.Own.BindToScan(std::make_unique<TKRVTableRows>(table_->Cursor, alias_), outer);
}

TKRVAOTable::~TKRVAOTable() { tables_.Unlock(table_->Cursor); }

void TKRVAOTable::Lock() {
  if (!tables_.MayChange) tables_.LockForReading(table_->Cursor);
}

// TestedCount is a running total, so only its growth since the last call is added. With 100 tests
// counted before, a total of 130 and a work of 8, Work grows by 38.
void TKRVAOTable::CountWork(int64_t work) {
  const int64_t tests = scanCondition_.TestedCount();
  tables_.Work += work + tests - std::exchange(countedTests_, tests);
}

void TKRVAOTable::First() {
  scanCondition_.Own.StartRun();
  Lock();
  CountWork(kCostOfStart);
  const int64_t tested = scanCondition_.TestedCount();
  // The tests since the last First: a total of 130 with 127 noted then gives 3, which makes a
  // quick run.
  const int64_t testedLast = tested - std::exchange(testedBefore_, tested);
  // Without the test of runs_, the first run would pass for quick, as nothing has been tested yet.
  const bool wasQuick = !isInKept_ && runs_ > 0 && testedLast <= kQuickRun;
  isInKept_ = StartRunInKept(wasQuick, isInKept_ ? testedLast : 0);
  if (isInKept_) return;
  // The keys make the reader turn round each run of equal keys. That work is spared if nobody can
  // tell such records apart.
  if (!order_.Keys.empty() && AreEqualKeysAlike()) order_.Keys.clear();
  // AllowAnyOrder left the list of fields empty, since the flags in isNeeded_ may still change
  // until the first run. A list from NeedOnly is already in order_ and stays as it is.
  if (needed_ && !order_.Needed && order_.Index.empty()) {
    for (size_t i = 0; i < Fields.size(); ++i) {
      if (isNeeded_[i]) needed_->Fields.push_back(i);
    }
    order_.Needed = &*needed_;
  }
  reader_.Start(order_, scanCondition_);
}

// Doesn't replace a list that NeedOnly has set. A condition that counts rows depends on the order
// of reading, so it keeps its own.
void TKRVAOTable::AllowAnyOrder(bool skipRepeats) {
  if (!order_.Needed && !scanCondition_.Own.CountsRows()) needed_ = {{}, skipRepeats};
}

// Prepares the cursor for a question about the records that pass the filter, in storage order.
TKRVLocalCursor& TKRVAOTable::PrepareCursor(TKRVBaseExpression* filter) {
  Lock();
  TKRVLocalCursor& cursor = table_->Cursor;
  // The last run may have left an index, a range, a list of fields or a limit, and each of them
  // could change the answer.
  cursor.SetIndexName({});
  cursor.CancelRange();
  cursor.Needed = nullptr;
  cursor.WantedRecords = 0;
  cursor.SetSQLFilterExpression(filter);
  return cursor;
}

// Returns -1 if the filtered count can't be had from an index; the rows must then be read to count
// them.
int64_t TKRVAOTable::CountRows() {
  CountWork(kCostOfStart);
  if (!IsFiltered()) return PrepareCursor(nullptr).GetRecordCount();
  return PrepareCursor(&scanCondition_).CountInIndex().value_or(-1);
}

// The part that depends on the table and its own condition is computed once per binding. The kept
// records and the restricted share may change between calls, so they are applied anew to a copy.
TRowEstimate TKRVAOTable::Estimate() {
  if (!estimate_) {
    const auto all = static_cast<double>(PrepareCursor(nullptr).EstimateRecordCount());
    estimate_ = {all, all, true};
    if (IsFiltered()) {
      constexpr double kShareWithoutIndex = 0.1;
      const int64_t found = PrepareCursor(&scanCondition_.Own).EstimateRecordCount();
      // Subqueries are better run for the partners of another table's rows than for all records.
      const bool isCheap = std::ranges::any_of(scanCondition_.Own.GetConditions(), [](auto* node) {
        return !HasCorrelatedSubquery(*node);
      });
      // Of 1000 records, an index that finds 50 gives 50. If the estimate stays at 1000, no index
      // has narrowed it: a condition without a correlated subquery then gives 100, otherwise all
      // 1000 remain.
      estimate_->Rows = found < all ? static_cast<double>(found)
                        : isCheap   ? all * kShareWithoutIndex
                                    : all;
    }
  }
  TRowEstimate estimate = *estimate_;
  if (kept_) estimate.Rows = std::min(estimate.Rows, kept_->GetRecordsPerKey());
  estimate.Rows *= scanCondition_.GetRestrictedShare();
  return estimate;
}

TTableColumn TKRVAOTable::FindOrigin(const TKRVColumn& column) {
  return scanCondition_.Own.CountsRows() ? TTableColumn() : TTableColumn{this, column.FieldNo};
}

// The field may stand at any place in the index, while FindIndexLedBy wants it in front, where a
// search by this field alone can use it.
bool TKRVAOTable::HasIndexWith(size_t field) const {
  return std::ranges::any_of(table_->Cursor.IndexDefs, [&](const TKRVIndexDef& index) {
    return std::ranges::any_of(index.Columns, [&](const TKRVIndexColumn& column) {
      return EqualIgnoringCase(column.Name, Fields[field].SourceName);
    });
  });
}

const TKRVIndexDef* TKRVAOTable::FindIndexLedBy(size_t field) const {
  const TKRVIndexDefs& indexes = table_->Cursor.IndexDefs;
  const auto found = std::ranges::find_if(indexes, [&](const TKRVIndexDef& index) {
    return EqualIgnoringCase(index.Columns[0].Name, Fields[field].SourceName);
  });
  return found == indexes.end() ? nullptr : &*found;
}

// An index may have fewer columns than there are fields, but not others: a unique index on A and B
// serves the fields A, B and C, but not A alone.
bool TKRVAOTable::HasUniqueIndexWithin(const std::vector<size_t>& fields) const {
  return std::ranges::any_of(table_->Cursor.IndexDefs, [&](const TKRVIndexDef& index) {
    const auto isAmongFields = [&](const TKRVIndexColumn& column) {
      return std::ranges::any_of(fields, [&](size_t field) {
        return EqualIgnoringCase(column.Name, Fields[field].SourceName);
      });
    };
    return (index.Unique || index.Primary) && std::ranges::all_of(index.Columns, isAmongFields);
  });
}

// Estimates from the keys of some records that stand far from each other in the index.
std::optional<double> TKRVAOTable::EstimateRecordsPerValue(size_t field) {
  if (HasUniqueIndexWithin({field})) return 1;
  const TKRVIndexDef* const index = FindIndexLedBy(field);
  TKRVLocalCursor& cursor = PrepareCursor(nullptr);
  const int64_t records = cursor.EstimateRecordCount();
  // Gives no estimate without a lasting index that begins with the field, or for an empty table,
  // which has no record to sample.
  if (!index || index->Temporary || records == 0) return {};
  constexpr int64_t kSamples = 3;
  std::vector<std::byte> record(cursor.RecordSize());
  const TKRVColumn& column = Fields[field].Column;
  double found = 0;
  for (int64_t i = 0; i < kSamples; ++i) {
    // The index is set again for each sample, because the estimate at the end of the loop has
    // reset the cursor.
    PrepareCursor(nullptr).SetIndexName(index->Name);
    // Takes the middle of each third: of 600 records the numbers 101, 301 and 501. With a single
    // record, all three samples are number 1, so the number stays in range.
    cursor.SetRecNo(1 + records * (2 * i + 1) / (2 * kSamples));
    cursor.GetNextRecords(record.data(), 1);
    TKRVVariant value;
    // A set bit means NULL, and the value is then left empty. Otherwise it refers to the bytes in
    // the record, which must not change before the estimate is made.
    if (!IsBitSet(column.FieldNo, record.data()))
      value.SetReference({record.data() + column.Offset, column.Size}, column.Type);
    TScanCondition hasValue;
    TRestriction restriction(hasValue, 1);
    restriction.StartAlternative();
    restriction.AddComparison(column, TKRVKeyRelation::Equal, value, false);
    found += static_cast<double>(PrepareCursor(&hasValue).EstimateRecordCount());
  }
  return std::max(1.0, found / kSamples);
}

bool TKRVAOTable::RefusesNull(size_t field) const {
  const auto isField = [&](const TKRVConstraintDef::Reference& column) {
    return EqualIgnoringCase(column.Name, Fields[field].SourceName);
  };
  return std::ranges::any_of(table_->Cursor.ConstraintDefs, [&](const TKRVConstraintDef& rule) {
    if (rule.Type == TKRVConstraintType::NotNull) return isField(rule.Target);
    // A primary key of several columns refuses only NULL in all of them.
    return rule.Type == TKRVConstraintType::PrimaryKey && rule.Columns.size() == 1 &&
           isField(rule.Columns[0]);
  });
}

// Lets the scan skip records that repeat the same values in these fields. Has no effect if the
// condition has a subquery or counts rows.
void TKRVAOTable::NeedOnly(std::vector<size_t> fields) {
  if (scanCondition_.Own.HasSubquery() || scanCondition_.Own.CountsRows()) return;
  // The condition is tested on the same records, so its own columns are needed too. Fixed fields
  // don't come from the record being read.
  scanCondition_.Own.ForEachNode([&](TKRVExprNode& node) {
    if (node.AsField() && !node.IsFixed()) fields.push_back(node.AsField()->GetColumn()->FieldNo);
    return true;
  });
  needed_ = {std::move(fields), true};
  order_.Needed = &*needed_;
}

// Whether the condition has "field = value", so that all rows are equal in it.
bool TKRVAOTable::IsFixedByCondition(size_t field) const {
  const auto fixes = [&](TKRVExprNode& tested, TKRVExprNode& value) {
    const TKRVExprNodeField* const name = tested.AsField();
    // Comparing addresses makes sure that the name means this very column, not a field of the same
    // name elsewhere.
    if (!name || name->IsFixed() || FindField(name->TableName, name->FieldName) != &Fields[field])
      return false;
    const bool isPlain = value.AsConst() || value.AsField();
    return isPlain && value.IsFixed() &&
           TRestriction::CanCompare(Fields[field].Column, TKRVKeyRelation::Equal,
                                    AdvancedTypeToBaseType(value.GetDataType()));
  };
  // Both sides are tried, so "A = 5" and "5 = A" fix A alike.
  return std::ranges::any_of(scanCondition_.Own.GetConditions(), [&](TKRVExprNode* node) {
    return node->Operator == TKRVExprOperator::Equal &&
           (fixes(*node->Children[0], *node->Children[1]) ||
            fixes(*node->Children[1], *node->Children[0]));
  });
}

// Counts the leading index columns that can be used, and how many of them follow the order. For an
// ascending index on A, B and C, the order "B DESC" and the condition "A = 5", A is passed over as
// fixed, B is read backwards and C ends the search: Used is 2 and Ordered is 1.
TKRVAOTable::TIndexFit TKRVAOTable::FitIndex(const TKRVIndexDef& index,
                                             const TColumnOrder& order) const {
  TIndexFit fit{&index};
  for (const TKRVIndexColumn& column : index.Columns) {
    const int field = table_->Cursor.TableFieldDefs.IndexOfName(column.Name);
    // Such a column sorts in another way than the query, so neither it nor those behind it can
    // give the order.
    if (field < 0 || column.CaseInsensitive || column.HasOlderOrder) break;
    if (fit.Ordered < order.size() && order[fit.Ordered].first == static_cast<size_t>(field)) {
      const bool isBackwards = column.Descending != order[fit.Ordered].second;
      // An index can be read in one direction at a time. The first ordered column sets it:
      // ascending A and B serve "A DESC, B DESC", but not "A, B DESC".
      if (fit.Ordered > 0 && isBackwards != fit.IsBackwards) break;
      fit.IsBackwards = isBackwards;
      ++fit.Ordered;
    } else if (!IsFixedByCondition(static_cast<size_t>(field))) {
      break;
    }
    ++fit.Used;
  }
  return fit;
}

// The index that follows the order for the most columns. With `usesAllColumns`, an index must have
// no further columns, so that records that are equal in the order lie in storage order there.
TKRVAOTable::TIndexFit TKRVAOTable::FindIndex(const TColumnOrder& order,
                                              bool usesAllColumns) const {
  TIndexFit best;
  if (scanCondition_.Own.CountsRows()) return best;
  for (const TKRVIndexDef& index : table_->Cursor.IndexDefs) {
    const TIndexFit fit = FitIndex(index, order);
    // For an empty order no index has ordered columns, so none is found.
    if (index.Temporary || fit.Ordered == 0) continue;
    if (usesAllColumns && fit.Used < index.Columns.size()) continue;
    // More ordered columns win, then more used ones; on a tie the earlier index stays.
    if (std::pair(fit.Ordered, fit.Used) > std::pair(best.Ordered, best.Used)) best = fit;
  }
  return best;
}

// The fit must have an index. Columns is filled only if an amount stands before another used
// column: rounding errors split equal amounts into several keys, and the columns behind then start
// afresh in each. The reader sorts by Columns to mend this, and doesn't sort if it is empty.
TReadingOrder TKRVAOTable::OrderOf(const TIndexFit& fit, int64_t wanted) const {
  TReadingOrder order = {fit.Index->Name, fit.IsBackwards, {}, {}, wanted};
  bool isBehindAmount = false;
  for (const TKRVIndexColumn& column : std::span(fit.Index->Columns).first(fit.Used)) {
    const TKRVColumn& field = FindField({}, column.Name)->Column;
    order.Columns.emplace_back(*this, field, column.Descending != fit.IsBackwards);
    isBehindAmount |=
        &column != &fit.Index->Columns[fit.Used - 1] && field.Type == BaseType::Currency;
  }
  if (!isBehindAmount) order.Columns.clear();
  return order;
}

// Returns how many leading columns of the order the reading will follow; the caller has to sort by
// the rest. With 0, nothing is promised.
size_t TKRVAOTable::TakeOrder(const TColumnOrder& order, int64_t wanted) {
  if (order.empty()) order_.Wanted = wanted;
  const TIndexFit fit = FindIndex(order, true);
  if (!fit.Index) {
    // Without an index the kept records may still be sorted by the first column. StartInOrder
    // tries that, as it isn't known before a run whether they are used.
    if (!order.empty() && wanted > 0) keptOrder_ = order[0];
    wantedInOrder_ = static_cast<size_t>(wanted);
    return 0;
  }
  order_ = OrderOf(fit, wanted);
  std::vector<TSortColumn> keys;
  bool isUnique = fit.Index->Unique || fit.Index->Primary;
  for (const TKRVIndexColumn& column : fit.Index->Columns) {
    const TKRVColumn& field = FindField({}, column.Name)->Column;
    keys.emplace_back(*this, field);
    isUnique &= field.Type != BaseType::Currency;  // it may have 3.3 and 3.3000000000000003
  }
  // With a unique index no two records tie, so further columns of the order can't matter: for "ID,
  // Name" and a primary key on ID, the result is 2.
  if (isUnique) return order.size();
  // Reading backwards would also reverse the storage order among equal keys. With Keys set, the
  // reader turns each such group round again.
  if (fit.IsBackwards) order_.Keys = std::move(keys);
  return fit.Ordered;
}

// First decides where the run reads, so isInKept_ means nothing for this run before it. The result
// is at most 1, since kept records are sorted by one column.
size_t TKRVAOTable::StartInOrder() {
  First();
  return isInKept_ && keptOrder_ && SortKept(keptOrder_->first, keptOrder_->second, wantedInOrder_)
             ? 1
             : 0;
}

// Remembers the answer for each column and direction until Bind. An end without an index is
// remembered too, with an empty Order.Index, so the indexes aren't searched again.
TKRVAOTable::TEnd& TKRVAOTable::FindEnd(size_t column, bool highest) {
  const auto known = std::ranges::find_if(
      ends_, [&](const TEnd& end) { return end.Column == column && end.IsHighest == highest; });
  if (known != ends_.end()) return *known;
  TEnd& end = ends_.emplace_back(TEnd{column, highest});
  const TIndexFit fit = FindIndex({{column, highest}}, false);
  if (!fit.Index) return end;
  end.Order = OrderOf(fit, 1);
  // True if the conditions use no column outside the used part of the index, and so also if there
  // are no conditions.
  end.IsRange = std::ranges::all_of(scanCondition_.Own.GetConditions(), [&](TKRVExprNode* node) {
    return std::ranges::all_of(TKRVExpression::ListOwnColumns(*node), [&](const auto& own) {
      const auto used = std::span(fit.Index->Columns).first(fit.Used);
      return std::ranges::any_of(used, [&](const TKRVIndexColumn& part) {
        return EqualIgnoringCase(part.Name, Fields[own.FieldNo].SourceName);
      });
    });
  });
  end.AsksForValue =
      fit.Used == 1 && std::ranges::any_of(scanCondition_.Own.GetConditions(), [](auto* node) {
        return node->Operator == TKRVExprOperator::Equal;
      });
  return end;
}

// Makes the record with the lowest or highest value the current row, or null if none is found.
// False means that no such search was made, and the caller has to go through the rows.
bool TKRVAOTable::GoToEnd(size_t column, bool highest) {
  if (kept_ && GoToEndOfKept(column, highest)) {
    CountWork(kCostOfStart);
    return true;
  }
  TEnd& end = FindEnd(column, highest);
  if (end.Order.Index.empty()) return false;
  // If a condition on another column leaves few records, reading them all is quicker than following
  // the order.
  constexpr int64_t kFewRecords = 32;
  if (end.AsksForValue && PrepareCursor(&scanCondition_).EstimateRecordCount() <= kFewRecords)
    return false;
  Lock();
  CountWork(kCostOfStart);
  // This counts as a run, so repeated searches for an end can also lead to keeping the records. If
  // a run over them can begin, the caller is sent there.
  if (StartRunInKept(end.IsQuick, 0)) return false;
  const int64_t tested = scanCondition_.TestedCount();
  // Stays set until IsTextAlone has read the neighbour. GoToFirstSpelling doesn't need it, as it
  // tests for NULL itself.
  scanCondition_.RequiredField = column;
  reader_.Start(end.Order, scanCondition_);
  row_[0] = reader_.Next();
  end.IsQuick = scanCondition_.TestedCount() - tested <= kQuickRun;
  const bool isText = row_[0] && IsBaseStringType(Fields[column].Column.Type);
  // Another spelling is assumed unless the index proves otherwise. IsTextAlone comes last, because
  // it reads a further record.
  const bool hasOtherSpelling =
      isText && !(end.IsRange && scanCondition_.Own.IsAllListed() && IsTextAlone(column));
  scanCondition_.RequiredField.reset();
  if (hasOtherSpelling) GoToFirstSpelling(column);
  return true;
}

// Whether the text of the next record differs in more than case. The current record stays.
bool TKRVAOTable::IsTextAlone(size_t column) {
  const TKRVColumn& field = Fields[column].Column;
  // The reader may reuse its buffer for the next batch, so the current record is copied before
  // reading on.
  endRecord_.assign(row_[0], row_[0] + recordSizes_[0]);
  row_[0] = endRecord_.data();
  const std::byte* const next = reader_.Next();
  if (!next) return true;
  TKRVVariant text, other;
  field.Read(row_[0] + field.Offset, text);
  field.Read(next + field.Offset, other);
  return other.Compare(text, true) != 0;
}

// Goes from the current record to the first one in storage order whose text is equal but for case.
// In an index these texts lie together, so its first one may have another spelling.
void TKRVAOTable::GoToFirstSpelling(size_t column) {
  const TKRVColumn& field = Fields[column].Column;
  TKRVVariant text, other;
  field.Read(row_[0] + field.Offset, other);
  text = other;
  TRestriction spellings(scanCondition_, 1);
  spellings.StartAlternative();
  // The two bounds enclose all spellings: for "Abc" they are "abc" and "ABC". Other texts may lie
  // between them, so isSame still tests each record.
  for (const bool isLast : {false, true}) {
    if (text.IsWideString()) {
      other.SetAsWideString(GetSpelling(text.GetAsWideString(), isLast));
    } else {
      other.SetAsNarrowText(isLast ? UpperCase(text.Text()) : LowerCase(text.Text()));
    }
    const auto relation = isLast ? TKRVKeyRelation::LessOrEqual : TKRVKeyRelation::GreaterOrEqual;
    spellings.AddComparison(field, relation, other, false);
  }
  // The reader keeps the address of the order, so it must live until the last record of the run is
  // read.
  const TReadingOrder storageOrder;
  reader_.Start(storageOrder, scanCondition_);
  const auto isSame = [&](const std::byte* record) {
    if (IsBitSet(column, record)) return false;
    field.Read(record + field.Offset, other);
    return other.Compare(text, true) == 0;
  };
  do row_[0] = reader_.Next();
  while (row_[0] && !isSame(row_[0]));
}

// Keeps the records once the runs before have together read as much as keeping them costs.
void TKRVAOTable::KeepIfWorthwhile() {
  constexpr int64_t kCostOfKeeping = 2;  // in scans of the table
  const int64_t work = kCostOfStart * runs_ + scanCondition_.TestedCount();
  // The copy doesn't follow an index, and it would become outdated if the tables may change.
  if (work < nextReview_ || !order_.Index.empty() || tables_.MayChange) return;
  TKRVLocalCursor& cursor = PrepareCursor(nullptr);
  const int64_t enough = kCostOfKeeping * cursor.EstimateRecordCount();
  // For 1000 records, 2000 is enough. Work of 580 puts off the next look until 2000; at 2080 the
  // copy is considered, and if it is refused below, the next look comes at 4160.
  nextReview_ = work < enough ? enough : 2 * work;
  if (work < enough) return;
  // With neither values to search by nor a filter, a run needs all the records anyway.
  if (!scanCondition_.FindFewestValues() && !IsFiltered()) return;

  recordsPerRun_ = static_cast<size_t>(1 + scanCondition_.TestedCount() / runs_);
  auto kept =
      std::make_unique<TKeptRecords>(*this, scanCondition_, !tables_.Context().DisableTempFiles);
  const TReadingOrder storageOrder;
  // The copy is made without a condition, as later runs may look for other values.
  TScanCondition all;
  reader_.Start(storageOrder, all);
  while (const std::byte* record = reader_.Next()) kept->Add(record);
  kept_ = std::move(kept);
}

// Begins a run over the kept records. False when the table has to be read, or an index is quicker;
// when that is always so, the kept records are dropped. `testedInKept`: the number of them that the
// last run tested.
bool TKRVAOTable::StartRunInKept(bool wasQuick, int64_t testedInKept) {
  constexpr size_t kCostOfFetch = 4, kCostOfSearch = 16;  // in kept records
  constexpr size_t kMostInVain = 256;
  if (!kept_ && !wasQuick) KeepIfWorthwhile();
  // Counted after KeepIfWorthwhile, which judges the finished runs only.
  ++runs_;
  if (!kept_ || wasQuick) return false;
  // If runs tested about 10 records each, a search among the kept ones may cost up to 56.
  const size_t most = kCostOfSearch + kCostOfFetch * recordsPerRun_;
  mayRepeat_ = needed_ && needed_->SkipsRepeats;
  const bool isStarted = StartInKept(most, needed_.has_value(), order_.Wanted == 1);
  if (isStarted && testedInKept <= static_cast<int64_t>(most)) {
    // A useful run starts the count again, so only 256 poor ones in a row drop the copy.
    searchesInVain_ = 0;
  } else if (++searchesInVain_ == kMostInVain) {
    kept_.reset();
    // No amount of work reaches this, so the records aren't kept a second time.
    nextReview_ = INT64_MAX;
    return false;
  }
  return isStarted;
}

// Whether the reader can't tell records apart that have the same key in the index in use.
bool TKRVAOTable::AreEqualKeysAlike() const {
  const auto isOfKey = [this](const TKRVFieldLink& field) {
    return !IsBaseStringType(field.Column.Type) &&
           std::ranges::any_of(order_.Keys, [&](const TSortColumn& key) {
             return key.fieldNo == field.Column.FieldNo;
           });
  };
  return std::ranges::all_of(Fields, [&](const TKRVFieldLink& field) {
    return !isNeeded_[field.Column.FieldNo] || isOfKey(field);
  });
}

bool TKRVAOTable::MakeRow() {
  const bool isMade = isInKept_ ? MakeKeptRow() : (row_[0] = reader_.Next()) != nullptr;
  // The tests of the last search count too, even if it found no row.
  CountWork(0);
  return isMade;
}

}  // namespace krv
