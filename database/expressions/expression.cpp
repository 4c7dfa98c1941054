#include "expression.h"

#include <algorithm>

#include "expr_conditions.h"
#include "krv_exception.h"

namespace krv {

TKRVExpression::TKRVExpression() = default;
TKRVExpression::TKRVExpression(TKRVExprNode::Ptr root) : root_(std::move(root)) {}
TKRVExpression::TKRVExpression(TKRVExpression&&) noexcept = default;
TKRVExpression& TKRVExpression::operator=(TKRVExpression&&) noexcept = default;
TKRVExpression::~TKRVExpression() = default;

TKRVExpression TKRVExpression::ParseFilter(std::string_view text, TComparisonOptions options,
                                           TKRVExpressionHost* host) {
  TKRVLexer lexer(std::string(text), nullptr);
  if (!lexer.NextCommand()) throw EKRVException(errors::ExpressionBlank, "Blank SQL command");
  TKRVExpression filter(TKRVExpressionParser(lexer, host, options).ParseCondition());
  TToken rest;
  if (lexer.GetCurrentToken(rest) || lexer.NextCommand()) {
    lexer.GetCurrentToken(rest);
    throw EKRVException::CreateFmt(
        errors::CommandEndExpected,
        "End of SQL command expected, but '%s' found at line %d, column %d", rest.Text,
        rest.LineNum, rest.ColumnNum);
  }
  return filter;
}

TKRVExpression TKRVExpression::CompareFields(std::string_view left, std::string_view right) {
  const auto field = [](std::string_view name) {
    return std::make_unique<TKRVExprNodeField>(std::string_view(), name);
  };
  return TKRVExpression(std::make_unique<TKRVExprNodeComparison>(
      TKRVExprOperator::Equal, field(left), field(right), TComparisonOptions()));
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
  if (!root_) throw EKRVException(errors::ExpressionIsNull, "Value is Null");
  return root_->GetTruth() == TTruth::True;
}

bool TKRVExpression::HasSubquery() const {
  bool found = false;
  ForEachNode([&](const TKRVExprNode& node) { return !(found |= node.IsSubquery()); });
  return found;
}

bool TKRVExpression::CountsRows() const { return root_ && CountsRowsIn(*root_); }

bool TKRVExpression::CountsRowsIn(const TKRVExprNode& node) {
  using enum TKRVExprOperator;
  return node.Operator == RowNumber || node.Operator == Random ||
         std::ranges::any_of(node.Children, [](const auto& child) { return CountsRowsIn(*child); });
}

std::vector<TKRVExprNode*> TKRVExpression::GetConditions() const {
  std::vector<TKRVExprNode*> conditions;
  ForEachNode([&](TKRVExprNode& node) {
    const bool isAnd = node.Operator == TKRVExprOperator::And;
    if (!isAnd) conditions.push_back(&node);
    return isAnd;
  });
  return conditions;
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
