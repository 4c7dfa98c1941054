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
  // Results don't count for themselves.
  if (IsAdvancedAutoincType(column.Type)) {
    column.Type = BaseTypeToAdvancedType(AdvancedTypeToBaseType(column.Type));
  }
  if (IsAdvancedStringOrBytesType(column.Type)) column.Length = std::max<size_t>(column.Length, 1);
}

TKRVAOTableExpr::TKRVAOTableExpr(Ptr input, std::vector<TKRVOutputColumn> columns)
    : input_(std::move(input)), columns_(std::move(columns)) {
  SetRecords({0});
  for (const TKRVOutputColumn& column : columns_) {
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
  for (TKRVOutputColumn& column : columns_) column.Expression.Bind(scope);
  scope[0] = &both_;
  late_.Bind(scope);
  TKRVAO::Bind(outer);
}

void TKRVAOTableExpr::First() {
  layout_.ForgetLargeObjects();
  input_->First();
}

int64_t TKRVAOTableExpr::CountRows() {
  return late_.IsEmpty() && condition_.IsEmpty() ? input_->CountRows() : -1;
}

bool TKRVAOTableExpr::TakeOrder(const std::vector<std::pair<size_t, bool>>& columns) {
  std::vector<std::pair<size_t, bool>> ofInput;
  for (const auto& [column, isDescending] : columns) {
    const TKRVOutputColumn& output = columns_[column];
    const ptrdiff_t number =
        output.Expression.IsEmpty() ? input_->NumberOf(output.Source.Column) : -1;
    if (number < 0) return false;
    ofInput.emplace_back(number, isDescending);
  }
  return input_->TakeOrder(ofInput);
}

bool TKRVAOTableExpr::MakeRow() {
  row_[0] = record_.data();
  while (input_->Next()) {
    for (size_t i = 0; i < columns_.size(); ++i) {
      TKRVOutputColumn& column = columns_[i];
      if (column.Expression.IsEmpty()) {
        layout_.Copy(record_.data(), i, column.Source.Column);
      } else {
        layout_.Put(record_.data(), i, column.Expression.GetValue());
      }
    }
    if (late_.IsEmpty() || late_.IsTrue()) return true;
  }
  return false;
}

}  // namespace krv
