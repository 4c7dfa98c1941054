#include "projection_operator.h"

#include <algorithm>

namespace krv {

void DescribeOutput(TKRVOutputColumn& column) {
  if (column.Expression.IsEmpty()) {
    column.Type = column.Source.Column.Declared;
    column.Length = column.Source.Column.Length;
  } else {
    TKRVExprNode& root = *column.Expression.Root();
    column.Type = root.GetDataType();
    column.Length = root.GetDataSize();
  }
  // A result column is never an autoincrement column.
  if (IsAdvancedAutoincType(column.Type)) {
    column.Type = BaseTypeToAdvancedType(AdvancedTypeToBaseType(column.Type));
  }
  if (IsAdvancedStringOrBytesType(column.Type)) column.Length = std::max<size_t>(column.Length, 1);
}

TKRVAOTableExpr::TKRVAOTableExpr(Ptr input, std::vector<TKRVOutputColumn> columns,
                                 std::unique_ptr<TKRVRowSource> names)
    : input_(std::move(input)), names_(std::move(names)), columns_(std::move(columns)) {
  SetRecords({0});
  for (const TKRVOutputColumn& column : columns_) {
    column.Source.Column.MarkNeeded();
    Fields.push_back(column.Source);
    Fields.back().FieldName = column.Name;
    layout_.AddColumn(column.Type, column.Length);
  }
  layout_.Finish(&row_[0], this);
  for (size_t i = 0; i < Fields.size(); ++i) Fields[i].Column = layout_.Column(i);
  recordSizes_[0] = layout_.RecordSize();
  record_.resize(layout_.RecordSize());
}

bool TKRVAOTableExpr::TBoth::FindColumn(std::string_view table, std::string_view name,
                                        bool byHiddenName, TKRVColumn& column) {
  return own.input_->FindColumn(table, name, byHiddenName, column) ||
         own.FindColumn(table, name, byHiddenName, column);
}

void TKRVAOTableExpr::Bind(const TKRVScope& outer) {
  input_->Bind(outer);
  TKRVScope scope = input_->ScopeWith(outer);
  if (names_) scope[0] = names_.get();
  for (TKRVOutputColumn& column : columns_) column.Expression.Bind(scope);
  scope[0] = &both_;
  late_.Bind(scope);
  TKRVAO::Bind(outer);
  FindDetails();
}

void TKRVAOTableExpr::FindDetails() {
  plain_.clear();
  details_.clear();
  readsDetails_ = false;
  const bool canPostpone = late_.IsEmpty() && condition_.IsEmpty() && !CountsRows();
  if (canPostpone) input_->PostponeDetails();
  for (size_t i = 0; i < columns_.size(); ++i) {
    const TKRVExpression& expression = columns_[i].Expression;
    const bool reads = expression.IsEmpty() ? input_->IsDetail(columns_[i].Source.Column)
                                            : input_->HasDetailsFor(*expression.Root());
    const bool isDetail = canPostpone && (reads || expression.HasSubquery());
    (isDetail ? details_ : plain_).push_back(i);
    readsDetails_ |= reads && canPostpone;
  }
}

bool TKRVAOTableExpr::IsDetail(const TKRVColumn& column) const {
  return std::ranges::binary_search(details_, column.FieldNo);
}

void TKRVAOTableExpr::MakeDetails() {
  if (readsDetails_) input_->MakeDetails();
  for (const size_t number : details_) MakeColumn(number);
}

void TKRVAOTableExpr::First() {
  layout_.ForgetLargeObjects();
  input_->First();
}

int64_t TKRVAOTableExpr::CountRows() {
  return late_.IsEmpty() && condition_.IsEmpty() ? input_->CountRows() : -1;
}

TRowEstimate TKRVAOTableExpr::Estimate() {
  TRowEstimate estimate = input_->Estimate();
  estimate.IsExact &= !input_->IsFiltered() && late_.IsEmpty() && condition_.IsEmpty();
  return estimate;
}

bool TKRVAOTableExpr::CountsRows() const {
  return late_.CountsRows() || condition_.CountsRows() ||
         std::ranges::any_of(columns_, &TKRVExpression::CountsRows, &TKRVOutputColumn::Expression);
}

TTableColumn TKRVAOTableExpr::FindOrigin(const TKRVColumn& column) {
  const TKRVOutputColumn& output = columns_[column.FieldNo];
  const bool isCopy = output.Expression.IsEmpty() && output.Source.Column.Type == column.Type;
  return isCopy && !CountsRows() ? input_->FindOrigin(output.Source.Column) : TTableColumn();
}

void TKRVAOTableExpr::AllowAnyOrder(bool skipRepeats) {
  if (!CountsRows()) input_->AllowAnyOrder(skipRepeats);
}

size_t TKRVAOTableExpr::TakeOrder(const TColumnOrder& order, int64_t wanted) {
  TColumnOrder ofInput;
  for (const auto& [column, isDescending] : order) {
    const TKRVOutputColumn& output = columns_[column];
    const ptrdiff_t number =
        output.Expression.IsEmpty() ? input_->NumberOf(output.Source.Column) : -1;
    if (number < 0) break;
    ofInput.emplace_back(number, isDescending);
  }
  if (ofInput.empty() != order.empty() || CountsRows()) return 0;
  return input_->TakeOrder(ofInput, wanted);
}

void TKRVAOTableExpr::MakeColumn(size_t number) {
  TKRVOutputColumn& column = columns_[number];
  if (column.Expression.IsEmpty()) {
    layout_.Copy(record_.data(), number, column.Source.Column);
  } else {
    layout_.Put(record_.data(), number, column.Expression.GetValue());
  }
}

bool TKRVAOTableExpr::MakeRow() {
  row_[0] = record_.data();
  while (input_->Next()) {
    for (const size_t number : plain_) MakeColumn(number);
    if (!postponesDetails_) MakeDetails();
    if (late_.IsEmpty() || late_.IsTrue()) return true;
  }
  return false;
}

}  // namespace krv
