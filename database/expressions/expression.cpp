#include "expression.h"

#include "expr_conditions.h"
#include "krv_exception.h"

namespace krv {

namespace {

TKRVKeyRelation RelationOf(TKRVExprOperator op) {
  switch (op) {
    case TKRVExprOperator::Equal:
      return TKRVKeyRelation::Equal;
    case TKRVExprOperator::Greater:
      return TKRVKeyRelation::Greater;
    case TKRVExprOperator::Less:
      return TKRVKeyRelation::Less;
    case TKRVExprOperator::GreaterOrEqual:
      return TKRVKeyRelation::GreaterOrEqual;
    case TKRVExprOperator::LessOrEqual:
      return TKRVKeyRelation::LessOrEqual;
    default:
      return TKRVKeyRelation::Any;
  }
}

// Writes a value in the type of the column, so that "column relation key" says the same as with the
// value itself. False when there is no such key.
bool ConvertToKey(const TKRVColumn& column, TKRVKeyRelation relation, TKRVVariant& value) {
  if (value.IsNull()) return false;
  const TKRVVariant given = value;
  value.SetDataType(column.Type);
  if (value.IsNull() || value.Compare(given) != 0) return false;
  const BaseType common = GetCommonBaseDataType(column.Type, given.DataType(), true);
  if (IsBaseStringType(column.Type)) {
    // Of a longer text, the key would hold only the beginning.
    return static_cast<size_t>(value.GetStringLength()) <= column.Length;
  }
  // Numbers compared as text have another order.
  return !IsBaseStringType(common) || relation == TKRVKeyRelation::Equal;
}

}  // namespace

TKRVExpression::TKRVExpression() = default;
TKRVExpression::TKRVExpression(TKRVExprNode::Ptr root) : root_(std::move(root)) {}
TKRVExpression::TKRVExpression(TKRVExpression&&) noexcept = default;
TKRVExpression& TKRVExpression::operator=(TKRVExpression&&) noexcept = default;
TKRVExpression::~TKRVExpression() = default;

TKRVExpression TKRVExpression::ParseFilter(std::string_view text, TComparisonOptions options) {
  TKRVLexer lexer(std::string(text), nullptr);
  if (!lexer.NextCommand()) throw EKRVException(30119, "Blank SQL command");
  TKRVExpression filter(TKRVExpressionParser(lexer, nullptr, options).ParseCondition());
  TToken rest;
  if (lexer.GetCurrentToken(rest) || lexer.NextCommand()) {
    lexer.GetCurrentToken(rest);
    throw EKRVException::CreateFmt(
        20260, "End of SQL command expected, but '%s' found at line %d, column %d", rest.Text,
        rest.LineNum, rest.ColumnNum);
  }
  return filter;
}

void TKRVExpression::Bind(const TKRVScope& scope) {
  if (root_) root_->Bind(scope);
}

void TKRVExpression::BindToScan(std::unique_ptr<TKRVScanRows> rows, const TKRVScope& outer) {
  rows_ = std::move(rows);
  TKRVScope scope{rows_.get()};
  scope.insert(scope.end(), outer.begin(), outer.end());
  Bind(scope);
}

void TKRVExpression::AssignRecordBuffer(const std::byte* record) { rows_->Record = record; }

bool TKRVExpression::IsTrue() {
  if (!root_) throw EKRVException(30110, "Value is Null");
  return root_->GetTruth() == TTruth::True;
}

void TKRVExpression::ListComparisons(std::vector<TKRVFieldComparison>& found) const {
  keys_.clear();
  const auto list = [&](TKRVExprNode& node, auto&& self) -> void {
    if (node.Operator == TKRVExprOperator::And) {
      for (const auto& child : node.Children) self(*child, self);
      return;
    }
    if (node.Operator == TKRVExprOperator::IsNull || node.Operator == TKRVExprOperator::IsNotNull) {
      const TKRVExprNodeField* field = node.Children[0]->AsField();
      if (!field || field->GetOuterDepth()) return;
      const bool isNull = node.Operator == TKRVExprOperator::IsNull;
      found.push_back({field->GetColumn()->FieldNo,
                       isNull ? TKRVKeyRelation::Equal : TKRVKeyRelation::Greater,
                       &keys_.emplace_front(field->GetColumn()->Type), false});
      return;
    }
    const auto* comparison = dynamic_cast<const TKRVExprNodeComparison*>(&node);
    if (!comparison || comparison->Options.PartialCompare) return;
    for (const size_t side : {0, 1}) {
      TKRVExprNode* tested = node.Children[side].get();
      TKRVKeyRelation relation =
          RelationOf(side == 0 ? node.Operator : MirrorComparison(node.Operator));
      bool ignoreCase = comparison->Options.CaseInsensitive;
      // What equals the value in capitals also equals it when case is ignored.
      if (tested->Operator == TKRVExprOperator::Upper ||
          tested->Operator == TKRVExprOperator::Lower) {
        tested = tested->Children[0].get();
        ignoreCase = true;
        if (relation == TKRVKeyRelation::Greater) relation = TKRVKeyRelation::GreaterOrEqual;
        if (relation == TKRVKeyRelation::Less) relation = TKRVKeyRelation::LessOrEqual;
      }
      const TKRVExprNodeField* field = tested->AsField();
      TKRVExprNode& value = *node.Children[1 - side];
      if (!field || field->GetOuterDepth() || !value.IsFixed()) continue;
      if (relation == TKRVKeyRelation::Any) return;
      TKRVVariant key = value.GetValue();
      const TKRVColumn& column = *field->GetColumn();
      if (!ConvertToKey(column, relation, key)) return;
      found.push_back({column.FieldNo, relation, &keys_.emplace_front(std::move(key)), ignoreCase});
      return;
    }
  };
  if (root_) list(*root_, list);
}

bool TKRVExpression::HasSubquery() const {
  bool found = false;
  ForEachNode([&](const TKRVExprNode& node) {
    return !(found |= dynamic_cast<const TKRVExprNodeSubquery*>(&node) != nullptr);
  });
  return found;
}

void TKRVExpression::AndWith(TKRVExpression other) {
  if (!other.root_) return;
  if (!root_) {
    root_ = std::move(other.root_);
    return;
  }
  if (root_->Operator != TKRVExprOperator::And) {
    root_ = std::make_unique<TKRVExprNodeBoolean>(TKRVExprOperator::And, std::move(root_));
  }
  if (other.root_->Operator == TKRVExprOperator::And) {
    for (auto& child : other.root_->Children) root_->Children.push_back(std::move(child));
    other.root_.reset();
  } else {
    root_->Children.push_back(std::move(other.root_));
  }
}

TKRVExpression TKRVExpression::TakeConditions(const std::function<bool(TKRVExprNode&)>& wanted) {
  TKRVExpression taken;
  if (!root_) return taken;
  if (root_->Operator != TKRVExprOperator::And) {
    if (wanted(*root_)) taken.root_ = std::move(root_);
    return taken;
  }
  for (auto& child : root_->Children) {
    if (wanted(*child)) taken.AndWith(TKRVExpression(std::move(child)));
  }
  std::erase(root_->Children, nullptr);
  if (root_->Children.empty()) root_.reset();
  return taken;
}

void TKRVExpression::ForEachNode(const std::function<bool(TKRVExprNode&)>& visit) const {
  const auto walk = [&](TKRVExprNode& node, auto&& self) -> void {
    if (!visit(node)) return;
    for (const auto& child : node.Children) self(*child, self);
  };
  if (root_) walk(*root_, walk);
}

}  // namespace krv
