/*
 * Gives expression nodes their default behaviour, mostly by asking the children and combining the
 * answers, and reads fields out of records. A field has to be bound first: Bind searches the scope
 * and stores the column, on which GetValue, GetDataType and GetDataSize rely. Copy works from the
 * leaves upward and hands the copied children to CopyWith.
 */
#include "expr_node.h"

#include <algorithm>

#include "bits_array.h"
#include "function_table.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

TTruth TKRVExprNode::GetTruth() {
  const TKRVVariant& value = GetValue();
  return value.IsNull() ? TTruth::Unknown : ToTruth(value.GetAsBoolean());
}

void TKRVExprNode::Bind(const TKRVScope& scope) {
  for (const Ptr& child : Children) child->Bind(scope);
}

size_t TKRVExprNode::GetOuterDepth() const {
  size_t depth = 0;
  for (const Ptr& child : Children) depth = std::max(depth, child->GetOuterDepth());
  return depth;
}

bool TKRVExprNode::IsFixed() const {
  // True for a node without children, so a leaf whose value changes between evaluations has to
  // override this, as the row number does.
  return std::ranges::all_of(Children, [](const Ptr& child) { return child->IsFixed(); });
}

bool TKRVExprNode::MayFail() const {
  using enum TKRVExprOperator;
  switch (Operator) {
    case Divide: {
      // Only a constant divisor can be judged beforehand: the result is false for x / 2, but true
      // for x / 0 and for x / y, as y may turn out to be 0.
      const TKRVExprNodeConst* const divisor = Children[1]->AsConst();
      return !divisor || (divisor->Value.IsNumeric() && !divisor->Value.IsNull() &&
                          divisor->Value.GetAsDouble() == 0);
    }
    case ToDate:
      return true;
    default:
      const TFunction* const function = FindFunction(Operator);
      return function && function->MayFail;
  }
}

TKRVExprNode::Ptr TKRVExprNode::Copy() const {
  std::vector<Ptr> children;
  for (const Ptr& child : Children) {
    Ptr copy = child->Copy();
    // One child that can't be copied makes the whole copy null, so callers have to expect null.
    if (!copy) return nullptr;
    children.push_back(std::move(copy));
  }
  return CopyWith(std::move(children));
}

bool TKRVExprNode::AppliesTo(TKRVRowSource& rows) const {
  return std::ranges::all_of(Children, [&](const Ptr& child) { return child->AppliesTo(rows); });
}

AdvancedType TKRVExprNode::GetDataType() const { return GetChildrenType(); }

AdvancedType TKRVExprNode::GetCommonType(AdvancedType type, AdvancedType other) {
  // A value joined to a memo makes a longer memo.
  const bool hasMemo = IsAdvancedBlobType(type) || IsAdvancedBlobType(other);
  const AdvancedType common =
      hasMemo ? GetHoldingDataType(type, other) : GetCommonAdvancedDataType(type, other);
  if (common == AdvancedType::None)
    throw EKRVException(errors::ExpressionTypeUnknown, "Cannot determine expression type");
  return common;
}

AdvancedType TKRVExprNode::GetChildrenType() const {
  if (Children.empty())
    throw EKRVException(errors::ExpressionTypeUnknown, "Cannot determine expression type");
  AdvancedType type = Children[0]->GetDataType();
  for (size_t i = 1; i < Children.size(); ++i)
    type = GetCommonType(type, Children[i]->GetDataType());
  return type;
}

size_t TKRVExprNode::GetDataSize() { return 0; }

bool TKRVExprNode::IsAggregated() const {
  return std::ranges::any_of(Children, [](const Ptr& child) { return child->IsAggregated(); });
}

size_t TKRVExprNodeConst::GetDataSize() {
  if (IsBaseBytesType(Value.DataType())) return Value.IsNull() ? 0 : Value.Data().size();
  // A negative length would turn into a huge size_t, so it counts as 0.
  return static_cast<size_t>(std::max<int64_t>(Value.GetStringLength(), 0));
}

const std::byte* TKRVExprNodeField::FindField() const {
  if (!column_.Record)
    throw EKRVException(errors::ColumnWithoutRecord, "Dataset and AO not assigned");
  // The column holds the address of the record pointer, so the rows can move to another record
  // without a new Bind. No record and a set bit for the field both read as null.
  const std::byte* const record = *column_.Record;
  return record && !IsBitSet(column_.FieldNo, record) ? record + column_.Offset : nullptr;
}

const TKRVVariant& TKRVExprNodeField::GetValue() {
  if (const std::byte* const field = FindField()) {
    column_.Read(field, value_);
  } else {
    value_.Clear(column_.Type);
  }
  return value_;
}

void TKRVExprNodeField::Bind(const TKRVScope& scope) {
  // Visible names are tried at each depth before hidden names at any depth, so a visible name in
  // an outer row source wins over a hidden one in the nearest.
  for (const bool byHiddenName : {false, true}) {
    for (size_t depth = 0; depth < scope.size(); ++depth) {
      if (scope[depth]->FindColumn(TableName, FieldName, byHiddenName, column_)) {
        column_.MarkNeeded();
        outerDepth_ = depth;
        mayUseHiddenName_ = byHiddenName;
        return;
      }
    }
  }
  throw FieldNotFound(errors::FieldUnknown, FullName());
}

TKRVExprNode::Ptr TKRVExprNodeField::CopyWith(std::vector<Ptr>) const {
  auto copy = std::make_unique<TKRVExprNodeField>(TableName, FieldName);
  // The copy takes over the binding and can be evaluated without a Bind of its own.
  copy->column_ = column_;
  copy->outerDepth_ = outerDepth_;
  copy->mayUseHiddenName_ = mayUseHiddenName_;
  return copy;
}

bool TKRVExprNodeField::AppliesTo(TKRVRowSource& rows) const {
  TKRVColumn column;
  // A field of an outer row source doesn't depend on `rows`. A hidden name counts only if Bind
  // needed one.
  return outerDepth_ > 0 || rows.FindColumn(TableName, FieldName, false, column) ||
         (mayUseHiddenName_ && rows.FindColumn(TableName, FieldName, true, column));
}

AdvancedType TKRVExprNodeField::GetDataType() const {
  if (!column_.Record)
    throw EKRVException(errors::ColumnTypeUndetermined, "Cannot determine expression type");
  return column_.Declared;
}

size_t TKRVExprNodeField::GetDataSize() { return column_.Length; }

BaseType TypeOf(const TKRVExprNode& node) {
  try {
    return AdvancedTypeToBaseType(node.GetDataType());
  } catch (const EKRVException&) {
    return BaseType::None;  // evaluating it tells whether that is an error
  }
}

}  // namespace krv
