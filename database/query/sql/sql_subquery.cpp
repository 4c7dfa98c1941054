#include "sql_subquery.h"

#include <algorithm>
#include <array>
#include <utility>

#include "column_values.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "scan_operator.h"
#include "tree_builder.h"

namespace krv {

namespace {

// EXISTS (SELECT * …) needs no column: a constant replaces them.
void DropAllFields(TKRVQueryExpression& query) {
  TKRVSelect* const select = query.Select.get();
  if (!select || !select->SelectList.empty() || select->Distinct || !select->SortSpecs.empty() ||
      !query.SortSpecs.empty()) {
    return;
  }
  TKRVVariant one;
  one.SetAsInteger(1);
  select->SelectList.emplace_back().Expression =
      TKRVExpression(std::make_unique<TKRVExprNodeConst>(std::move(one)));
}

}  // namespace

void TKRVSQLSubquery::Bind(const TKRVScope& scope) {
  TWatchedScope around(scope);
  if (rows_) {
    if (unnested_ && !unnested_->IsNew()) unnested_.reset();  // its plan reads the rows of before
  } else {
    if (!singleField_) DropAllFields(*query_);
    if (singleField_ && query_->Select) query_->Select->IsOperand = true;
    if (!singleField_ || singleRow_)
      unnested_ = TUnnestedSubquery::Make(*query_, tables_, singleRow_);
    rows_ = TKRVTreeBuilder(tables_, around.Scope).Build(*query_);
    if (!singleRow_) rows_->AllowAnyOrder(true);
    if (!singleField_) {  // EXISTS reads one row, and no column
      rows_->TakeOrder({}, 1);
      rows_->PostponeDetails();
    }
    if (singleField_ && rows_->Fields.size() != 1) {
      throw EKRVException::CreateFmt(
          errors::SubqueryColumnCount,
          "Subquery must have only one result field, but subquery's FieldCount=%d",
          rows_->Fields.size());
    }
  }
  rows_->Bind(around.Scope);
  around_ = std::move(around);
  std::vector<TKRVColumn> columns;
  for (const auto& watch : around_.Watches) {
    columns.insert(columns.end(), watch->Columns.begin(), watch->Columns.end());
  }
  if (tables_.MayChange) columns.clear();
  known_.SetColumns(std::move(columns));
  hasRows_.reset();
  hasValue_ = hasValues_ = isUnnested_ = false;
}

size_t TKRVSQLSubquery::GetOuterDepth() const {
  size_t depth = 0;
  for (size_t i = 0; i < around_.Watches.size(); ++i) {
    if (around_.Watches[i]->IsRead()) depth = i;
  }
  return depth;
}

bool TKRVSQLSubquery::IsFixed() const {
  return around_.Watches.empty() || !around_.Watches[0]->IsRead();
}

// A subquery that may fail isn't given to one side of a join: it is tested only for the rows that
// the join leaves.
bool TKRVSQLSubquery::AppliesTo(TKRVRowSource& rows) const {
  if (IsFixed() || &rows == &around_.Watches[0]->Rows) return true;
  return !mayFail_ && std::ranges::all_of(GetOwnNames(), [&](const TKRVColumnName& name) {
    TKRVColumn column;
    return rows.FindColumn(name.Table, name.Name, name.ByHiddenName, column);
  });
}

TKRVExprNode::Ptr TKRVSQLSubquery::CopyWith(std::vector<Ptr>) const {
  if (!rows_ || IsCorrelated()) return nullptr;
  return std::make_unique<TSameSubquery>(const_cast<TKRVSQLSubquery&>(*this));
}

AdvancedType TKRVSQLSubquery::GetDataType() const { return rows_->Fields[0].Column.Declared; }
size_t TKRVSQLSubquery::GetDataSize() { return rows_->Fields[0].Column.Length; }
TValueFacts TKRVSQLSubquery::GetFacts() const { return rows_->Fields[0].Column.GetFacts(); }

void TKRVSQLSubquery::Start() {
  hasRows_.reset();
  hasValue_ = hasValues_ = false;
  rows_->First();
}

const TKRVVariant* TKRVSQLSubquery::FindKnown() {
  if (isUnnested_) return unnested_->FindResult();
  if (const TKRVVariant* const known = known_.Find()) return known;
  isUnnested_ = unnested_ && IsCorrelated() && unnested_->HasResults(around_.Scope);
  return isUnnested_ ? unnested_->FindResult() : nullptr;
}

void TKRVSQLSubquery::AddKnown(const TKRVVariant& result) {
  if (unnested_) unnested_->AddResult(result);
  if (!isUnnested_) known_.Add(result);
}

const TKRVVariant& TKRVSQLSubquery::GetValue() {
  if (hasValue_ && !IsCorrelated()) return value_;
  if (const TKRVVariant* known = FindKnown()) return *known;
  Start();
  if (!rows_->Next()) {
    throw EKRVException(errors::SubqueryWithoutRow,
                        "Subquery must have one row, but it contains 0 rows");
  }
  value_ = CopyColumn(rows_->Fields[0].Column);
  if (singleRow_ && rows_->Next()) {
    throw EKRVException(errors::SubqueryTooManyRows, "Subquery must have only one row");
  }
  hasValue_ = true;
  AddKnown(value_);
  return value_;
}

bool TKRVSQLSubquery::HasRows() {
  if (hasRows_ && !IsCorrelated()) return *hasRows_;
  if (const TKRVVariant* known = FindKnown()) return !known->IsNull();
  Start();
  hasRows_ = rows_->Next();
  TKRVVariant result;  // null: no rows
  if (*hasRows_) result.SetAsBoolean(true);
  AddKnown(result);
  return *hasRows_;
}

void TKRVSQLSubquery::ReadValues() {
  if (hasValues_ && !IsCorrelated()) return;
  Start();
  values_.Start(rows_->Fields[0].Column.Type);
  lowest_ = highest_ = nullptr;
  while (rows_->Next()) values_.Add(CopyColumn(rows_->Fields[0].Column));
  hasValues_ = true;
}

void TKRVSQLSubquery::FindEnds() {
  if (lowest_ || IsBaseBlobType(rows_->Fields[0].Column.Type)) return;
  for (const TKRVVariant& value : values_.Values()) {
    if (!lowest_ || value.Compare(*lowest_) < 0) lowest_ = &value;
    if (!highest_ || value.Compare(*highest_) > 0) highest_ = &value;
  }
}

// Searches an index for the value. For few values that is quicker than reading all rows of a large
// table once. A correlated subquery would have to read them for each row, so it always searches.
std::optional<bool> TKRVSQLSubquery::LookUp(const TKRVVariant& probe) {
  constexpr double kCostOfLookUp = 100;  // in values read
  const bool isCorrelated = IsCorrelated();
  if ((hasValues_ && !isCorrelated) || probe.IsNull() || tables_.MayChange) return {};
  const TKRVColumn& column = rows_->Fields[0].Column;
  const TKeyKind kind = GetKeyKind(column.Type, probe.DataType());
  const TTableColumn origin = rows_->FindOrigin(column);
  if (kind == TKeyKind::None || !origin.Table) return {};
  const bool canCompare =
      TRestriction::CanCompare(column, TKRVKeyRelation::Equal, probe.DataType());
  const bool hasIndex = canCompare && origin.Table->HasIndexLedBy(origin.FieldNo);
  if (!isCorrelated && !hasIndex) return {};
  const double rows = rows_->Estimate().Rows;
  if (!isCorrelated && ++lookUps_ * kCostOfLookUp > rows) return {};
  TRestriction restriction(origin.Table->ScanCondition(), 1 / std::max(rows, 1.0));
  const TKRVColumn& stored = origin.Table->Fields[origin.FieldNo].Column;
  if (canCompare) {
    restriction.StartAlternative();
    restriction.AddComparison(stored, TKRVKeyRelation::Equal, probe, false);
  }
  if (isCorrelated) {
    restriction.StartValues(stored, kind, 1);
    restriction.AddValue(probe);
  }
  for (rows_->First(); rows_->Next();) {
    if (probe.Compare(CopyColumn(rows_->Fields[0].Column)) == 0) return true;
    lookUps_ += 1 / kCostOfLookUp;  // the value is no key of the index, and all rows come
  }
  return false;
}

bool TKRVSQLSubquery::Contains(const TKRVVariant& probe) {
  if (const std::optional<bool> found = LookUp(probe)) return *found;
  ReadValues();
  return values_.Contains(probe);
}

bool TKRVSQLSubquery::Compares(const TKRVVariant& probe, TKRVExprOperator op,
                               TKRVQuantifier quantifier) {
  using enum TKRVExprOperator;
  ReadValues();
  const std::vector<TKRVVariant>& values = values_.Values();
  if (values.empty()) return false;
  const bool isAny = quantifier == TKRVQuantifier::Any;
  if (op == Equal && isAny) return Contains(probe);
  if (op == NotEqual && !isAny) return !Contains(probe);

  const auto holds = [&](const TKRVVariant& value) {
    const int order = probe.Compare(value);
    switch (op) {
      case Equal:
        return order == 0;
      case NotEqual:
        return order != 0;
      case Greater:
        return order > 0;
      case Less:
        return order < 0;
      case GreaterOrEqual:
        return order >= 0;
      default:
        return order <= 0;
    }
  };
  // Values of one kind are ordered as the probe sees them, so comparing it with the lowest and the
  // highest is enough.
  FindEnds();
  const TKeyKind kind = GetKeyKind(values_.Type());
  if (lowest_ && GetKeyKind(probe.DataType(), values_.Type()) == kind && kind != TKeyKind::None) {
    return isAny ? holds(*lowest_) || holds(*highest_) : holds(*lowest_) && holds(*highest_);
  }
  return isAny ? std::ranges::any_of(values, holds) : std::ranges::all_of(values, holds);
}

TKRVExprNodeLastAutoinc::TKRVExprNodeLastAutoinc(TKRVSQLTables& tables, std::string_view table,
                                                 bool inMemory, std::string_view field)
    : TKRVExprNode(TKRVExprOperator::LastAutoinc), tables_(tables), field_(field) {
  table_.TableName = table;
  table_.InMemory = inMemory;
}

size_t TKRVExprNodeLastAutoinc::FindField(TKRVLocalCursor& cursor) const {
  const int field = cursor.TableFieldDefs.IndexOfName(field_);
  if (field < 0) throw FieldNotFound(errors::LastAutoincFieldUnknown, field_);
  return static_cast<size_t>(field);
}

const TKRVVariant& TKRVExprNodeLastAutoinc::GetValue() {
  const auto table = tables_.Open(table_);
  value_.Put(BaseType::LargeInt, table->Cursor.GetLastAutoincValue(FindField(table->Cursor)));
  return value_;
}

AdvancedType TKRVExprNodeLastAutoinc::GetDataType() const {
  const auto table = tables_.Open(table_);
  return table->Cursor.TableFieldDefs[FindField(table->Cursor)].Declared;
}

}  // namespace krv
