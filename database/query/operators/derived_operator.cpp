#include "derived_operator.h"

#include <algorithm>

#include "krv_exception.h"

namespace krv {

namespace {

// An operator's columns, read from the record that is assigned.
class TAssignedRows final : public TKRVScanRows {
 public:
  explicit TAssignedRows(TKRVAO& rows) : rows_(rows) {}

  bool FindColumn(std::string_view table, std::string_view name, bool byHiddenName,
                  TKRVColumn& column) override {
    if (!rows_.FindColumn(table, name, byHiddenName, column)) return false;
    column.Record = &Record;
    return true;
  }
  void ReadLargeObject(const TKRVColumn& column, const std::byte* field,
                       TKRVVariant& value) override {
    rows_.ReadLargeObject(column, field, value);
  }

 private:
  TKRVAO& rows_;
};

}  // namespace

TKRVAODerivedTable::TKRVAODerivedTable(TKRVSQLTables& tables, Ptr input)
    : tables_(tables), input_(std::move(input)) {
  SetRecords(input_->RecordSizes());
  Fields = input_->Fields;
  for (TKRVFieldLink& field : Fields) field.Column.Record = &row_[0];
  makesDetails_ = HasDetails();
}

void TKRVAODerivedTable::Bind(const TKRVScope& outer) {
  kept_.reset();
  TWatchedScope around(outer);
  input_->Bind(around.Scope);
  around_ = std::move(around);
  scanCondition_.Own.BindToScan(std::make_unique<TAssignedRows>(*this), outer);
  willKeep_ = !around_.IsRead() && !tables_.MayChange && !HasOriginsToRestrict();
  SortConditions();
  const bool keepsRows = willKeep_ && !around_.Scope.empty();
  if (keepsRows || !scanCondition_.Own.IsEmpty()) input_->PostponeDetails();
}

void TKRVAODerivedTable::SortConditions() {
  testedBefore_.clear();
  testsDetails_ = false;
  for (TKRVExprNode* condition : scanCondition_.Own.GetConditions()) {
    const bool reads = ReadsDetails(*condition);
    testsDetails_ |= reads;
    if (!reads && !TKRVExpression::HasSubqueryIn(*condition)) testedBefore_.push_back(condition);
  }
  if (scanCondition_.Own.CountsRows()) testedBefore_.clear();
}

// False when the row fails a condition that needs no details.
bool TKRVAODerivedTable::MayPass(const std::byte* record) {
  scanCondition_.AssignRecordBuffer(record);
  try {
    return std::ranges::all_of(testedBefore_, [](TKRVExprNode* condition) {
      return condition->GetTruth() == TTruth::True;
    });
  } catch (const EKRVException&) {
    return true;  // another condition may guard the operand that failed
  }
}

// Whether restrictions on stored tables help. They don't when the enclosing queries look for values
// that the input computes.
bool TKRVAODerivedTable::HasOriginsToRestrict() {
  for (const TEquality& equality : ListEqualities(scanCondition_.Own)) {
    if (equality.Value->GetOuterDepth() == 0) continue;
    const TKRVExprNodeField* const field = equality.Own->AsField();
    if (!field || !FindOriginOf(field->GetColumn()->FieldNo).Table) return false;
  }
  return std::ranges::any_of(Fields, [this](const TKRVFieldLink& field) {
    return FindOriginOf(field.Column.FieldNo).Table != nullptr;
  });
}

void TKRVAODerivedTable::RestrictOrigins() {
  // Without rows, the subqueries that would run now aren't needed.
  if (scanCondition_.Own.HasSubquery() && input_->Estimate().Rows == 0) return;
  std::vector<TKRVFieldComparison> comparisons;
  try {
    scanCondition_.Own.ListComparisons(comparisons);
  } catch (const EKRVException&) {
    // Another condition may exclude the rows for which the operand fails: only the conditions in
    // order can tell.
  }
  std::vector<TTableColumn> origins;
  for (const TKRVFieldComparison& comparison : comparisons) {
    // A NULL may come from an outer join, and not from the table.
    if (comparison.Value->IsNull()) continue;
    origins.clear();
    input_->ListOrigins(input_->Fields[comparison.FieldNo].Column, origins);
    for (const TTableColumn& origin : origins) Restrict(origin, comparison);
  }
}

void TKRVAODerivedTable::Restrict(const TTableColumn& origin,
                                  const TKRVFieldComparison& comparison) {
  constexpr double kShareOfEqual = 0.01, kShareOfRange = 0.5;
  const bool isEqual = comparison.Relation == TKRVKeyRelation::Equal;
  TRestriction& restriction = restrictions_.emplace_back(origin.Table->ScanCondition(),
                                                         isEqual ? kShareOfEqual : kShareOfRange);
  restriction.StartAlternative();
  const TKRVColumn& column = origin.Table->Fields[origin.FieldNo].Column;
  restriction.AddComparison(column, comparison.Relation, *comparison.Value, comparison.IgnoreCase);
  const TKeyKind kind = GetKeyKind(column.Type, comparison.Value->DataType());
  if (!isEqual || kind == TKeyKind::None) return;
  restriction.StartValues(column, comparison.IgnoreCase ? InAnyCase(kind) : kind, 1);
  restriction.AddValue(*comparison.Value);
}

// Begins a run over the kept records. False when the input has to run.
bool TKRVAODerivedTable::StartRunInKept() {
  scanCondition_.Own.StartRun();
  restrictions_.clear();
  if (willKeep_ && !kept_ && ++runs_ > 1) {
    auto kept =
        std::make_unique<TKeptRecords>(*this, scanCondition_, !tables_.Context().DisableTempFiles);
    for (input_->First(); input_->Next();) kept->Add(input_->Row()[0]);
    kept_ = std::move(kept);
    isKeptComplete_ = false;
  }
  if (kept_ && testsDetails_ && !isKeptComplete_) CompleteKept();
  isInKept_ = kept_ && StartInKept();
  if (isInKept_) return true;
  // Kept records must serve all values of the enclosing queries, so their input isn't restricted by
  // the current ones.
  const bool isOneRun = !willKeep_ || around_.Scope.empty();
  if (isOneRun && !scanCondition_.Own.CountsRows()) RestrictOrigins();
  return false;
}

void TKRVAODerivedTable::First() {
  if (!StartRunInKept()) input_->First();
}

size_t TKRVAODerivedTable::StartInOrder() { return StartRunInKept() ? 0 : input_->StartInOrder(); }

// Computes the details of all kept records, since the search reads all columns that the conditions
// read.
void TKRVAODerivedTable::CompleteKept() {
  for (size_t i = 0; i < kept_->Count(); ++i) {
    const std::byte* const record = (*kept_)[i];
    MakeDetailsOf(&record);
  }
  isKeptComplete_ = true;
}

bool TKRVAODerivedTable::MakeRow() {
  if (isInKept_) return MakeKeptRow();
  while (input_->Next()) {
    row_[0] = input_->Row()[0];
    if (testsDetails_) {
      if (!MayPass(row_[0])) continue;
      input_->MakeDetails();
    }
    if (Passes(row_[0])) return true;
  }
  return false;
}

// Asks the restricted input. The restrictions may let other records pass, too: if the row found
// fails the condition, only a run finds the right one. Texts always need a run: the table would
// look for their first spelling among records that the condition excludes.
bool TKRVAODerivedTable::GoToEnd(size_t column, bool highest) {
  const TKRVColumn& field = Fields[column].Column;
  if (scanCondition_.Own.CountsRows() || testsDetails_ || field.IsDetail() ||
      IsBaseStringType(field.Type))
    return false;
  if (kept_) return GoToEndOfKept(column, highest);
  if (willKeep_) return false;
  restrictions_.clear();
  RestrictOrigins();
  if (!input_->GoToEnd(column, highest)) return false;
  row_[0] = input_->Row()[0];
  return !row_[0] || Passes(row_[0]);
}

int64_t TKRVAODerivedTable::CountRows() {
  return scanCondition_.IsEmpty() ? input_->CountRows() : -1;
}

TRowEstimate TKRVAODerivedTable::Estimate() {
  restrictions_.clear();
  TRowEstimate estimate =
      kept_ ? TRowEstimate{kept_->GetRecordsPerKey(), static_cast<double>(kept_->Count())}
            : input_->Estimate();
  estimate.IsExact &= scanCondition_.Own.IsEmpty();
  estimate.Rows *= scanCondition_.GetRestrictedShare();
  return estimate;
}

TTableColumn TKRVAODerivedTable::FindOrigin(const TKRVColumn& column) {
  if (scanCondition_.Own.CountsRows()) return {};
  if (!willKeep_) return FindOriginOf(column.FieldNo);
  // Outside subqueries there are few runs, and restrictions would only cost their making.
  if (around_.Scope.empty()) return {};
  testsDetails_ |= column.IsDetail();
  return {this, column.FieldNo};
}

void TKRVAODerivedTable::AllowAnyOrder(bool skipRepeats) {
  if (!scanCondition_.Own.CountsRows()) input_->AllowAnyOrder(skipRepeats);
}

size_t TKRVAODerivedTable::TakeOrder(const TColumnOrder& order, int64_t wanted) {
  return scanCondition_.Own.CountsRows() ? 0 : input_->TakeOrder(order, wanted);
}

}  // namespace krv
