/*
 * Parses a condition, binds it to rows, evaluates it and takes it apart. root_ owns the tree of
 * nodes and is null when there is no condition. Bind, or BindToScan for a scan with its own record
 * pointer, comes before evaluation, and StartRun sets row counters back before a new run. The
 * methods that combine or split conditions move nodes between expressions and work on the operands
 * of one AND at the root, so AndWith keeps that AND flat; DeriveConditions copies instead.
 */
#include "expression.h"

#include <algorithm>

#include "code_page.h"
#include "expr_conditions.h"
#include "expr_subquery.h"
#include "expression_parser.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

namespace {

using Ptr = TKRVExprNode::Ptr;

std::span<Ptr> ListOperandsOfAnd(Ptr& condition) {
  if (condition && condition->Operator == TKRVExprOperator::And) return condition->Children;
  // The span of one refers to the caller's pointer, so resetting an element takes the condition
  // out of the tree.
  return {&condition, 1};
}

// Takes away operands that were moved elsewhere. Null when none is left.
void DropEmptyOperands(Ptr& condition) {
  if (!condition || condition->Operator != TKRVExprOperator::And) return;
  std::erase(condition->Children, nullptr);
  if (condition->Children.empty()) condition.reset();
  if (condition && condition->Children.size() == 1) {
    Ptr only = std::move(condition->Children[0]);
    condition = std::move(only);
  }
}

bool AreSameColumn(TKRVExprNode& a, TKRVExprNode& b) {
  // Names are compared as written, so t.x and a bare x differ even if both mean one column.
  const TKRVExprNodeField *const x = a.AsField(), *const y = b.AsField();
  return x && y && EqualIgnoringCase(x->TableName, y->TableName) &&
         EqualIgnoringCase(x->FieldName, y->FieldName);
}

// Whether both compare the same two columns.
bool AreSameEquality(const Ptr& a, const Ptr& b) {
  constexpr auto kEqual = TKRVExprOperator::Equal;
  if (!a || !b || a->Operator != kEqual || b->Operator != kEqual) return false;
  const auto compares = [&](size_t first) {
    return AreSameColumn(*a->Children[0], *b->Children[first]) &&
           AreSameColumn(*a->Children[1], *b->Children[1 - first]);
  };
  // The sides may be swapped: a.x = b.y is the same as b.y = a.x.
  return compares(0) || compares(1);
}

// Null when the condition says nothing about the part of the rows that `isOwn` stands for.
Ptr Derive(TKRVExprNode& condition, const std::function<bool(TKRVExprNode&)>& isOwn) {
  if (isOwn(condition)) return condition.Copy();
  const bool isOr = condition.Operator == TKRVExprOperator::Or;
  if (!isOr && condition.Operator != TKRVExprOperator::And) return nullptr;
  auto derived = std::make_unique<TKRVExprNodeBoolean>(condition.Operator);
  // An AND may lose operands, as the rest still holds wherever the whole does, but an OR needs
  // something from each branch. For the rows of a, (a.x = 1 AND b.y = 2) OR a.x = 3 yields a.x = 1
  // OR a.x = 3, while a.x = 1 OR b.y = 2 yields null.
  for (const Ptr& operand : condition.Children) {
    Ptr own = Derive(*operand, isOwn);
    if (own)
      derived->Children.push_back(std::move(own));
    else if (isOr)
      return nullptr;
  }
  if (derived->Children.empty()) return nullptr;
  return derived;
}

}  // namespace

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
    // NextCommand may have moved on to a second command, whose first token belongs in the message.
    lexer.GetCurrentToken(rest);
    throw EKRVException::CreateFmt(
        errors::CommandEndExpected,
        "End of SQL command expected, but '%s' found at line %d, column %d", rest.Text,
        rest.LineNum, rest.ColumnNum);
  }
  // A data set tests records in any order and repeatedly, so a filter can't number them.
  filter.ForEachNode([](TKRVExprNode& node) {
    if (node.Operator == TKRVExprOperator::RowNumber)
      throw EKRVException(errors::FilterWithSubquery, "A filter cannot use ROWNUM");
    return true;
  });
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
  // Kept so that StartRun needn't walk the tree when no node counts rows.
  countsRows_ = CountsRows();
}

void TKRVExpression::StartRun() {
  if (!countsRows_) return;
  ForEachNode([](TKRVExprNode& node) {
    node.StartRun();
    return true;
  });
}

void TKRVExpression::BindToScan(std::unique_ptr<TKRVScanRows> rows, const TKRVScope& outer) {
  rows_ = std::move(rows);
  // The scan's own rows come first and so have depth 0; a visible name found in both binds to
  // them, not to an outer row source.
  TKRVScope scope{rows_.get()};
  scope.insert(scope.end(), outer.begin(), outer.end());
  Bind(scope);
}

// Stores only the pointer, so the record has to stay in place while the expression is evaluated.
// BindToScan must have set rows_ before.
void TKRVExpression::AssignRecordBuffer(const std::byte* record) { rows_->Record = record; }

bool TKRVExpression::IsTrue() {
  if (!root_) throw EKRVException(errors::ExpressionIsNull, "Value is Null");
  // Unknown counts as not true, so a comparison with null gives false here.
  return root_->GetTruth() == TTruth::True;
}

bool TKRVExpression::HasSubqueryIn(const TKRVExprNode& node) {
  return node.IsSubquery() || std::ranges::any_of(node.Children, [](const auto& child) {
           return HasSubqueryIn(*child);
         });
}

bool TKRVExpression::IsRepeatable(const TKRVExprNode& node) {
  return node.IsRepeatable() &&
         std::ranges::all_of(node.Children, [](const auto& child) { return IsRepeatable(*child); });
}

bool TKRVExpression::CountsRows() const { return root_ && CountsRowsIn(*root_); }

bool TKRVExpression::CountsRowsIn(const TKRVExprNode& node) {
  return node.CountsRows() ||
         std::ranges::any_of(node.Children, [](const auto& child) { return CountsRowsIn(*child); });
}

bool TKRVExpression::MayFailIn(TKRVExprNode& node) {
  if (dynamic_cast<const TKRVExprNodeUnlessItFails*>(&node)) return false;
  return (node.MayFail() && !node.IsFixed()) ||
         std::ranges::any_of(node.Children, [](const auto& child) { return MayFailIn(*child); });
}

std::vector<TKRVColumn> TKRVExpression::ListOwnColumns(TKRVExprNode& node) {
  std::vector<TKRVColumn> columns;
  const auto list = [&](TKRVExprNode& part, auto&& self) -> void {
    if (const TKRVExprNodeField* const field = part.AsField()) {
      // A column is listed once for each use, so a > 1 AND a < 5 lists it twice.
      if (!field->IsFixed()) columns.push_back(*field->GetColumn());
    } else if (part.IsSubquery()) {
      const auto read = static_cast<const TKRVExprNodeSubquery&>(part).GetOwnColumns();
      columns.insert(columns.end(), read.begin(), read.end());
    }
    for (const auto& child : part.Children) self(*child, self);
  };
  list(node, list);
  return columns;
}

std::vector<TKRVExprNode*> TKRVExpression::GetConditions() const {
  std::vector<TKRVExprNode*> conditions;
  ForEachNode([&](TKRVExprNode& node) {
    const bool isAnd = node.Operator == TKRVExprOperator::And;
    if (!isAnd) conditions.push_back(&node);
    // Going down only through ANDs, a AND (b OR c) gives a and the whole OR. The tree still owns
    // the nodes.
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
  // Operands that were taken have left null pointers, which must not stay in the tree, as walks
  // dereference each child.
  std::erase(root_->Children, nullptr);
  if (root_->Children.empty()) root_.reset();
  return taken;
}

TKRVExpression TKRVExpression::DeriveConditions(
    const std::function<bool(TKRVExprNode&)>& isOwn) const {
  TKRVExpression derived;
  for (TKRVExprNode* condition : GetConditions()) {
    const bool mayFail = MayFailIn(*condition);
    // A condition that can't fail and isn't an OR gives no derived one. The originals stay in
    // place; the derived conditions only add to them.
    if (!mayFail && condition->Operator != TKRVExprOperator::Or) continue;
    Ptr own = Derive(*condition, isOwn);
    // A subquery may fail, too.
    if (own && (mayFail || HasSubqueryIn(*own)))
      own = std::make_unique<TKRVExprNodeUnlessItFails>(std::move(own));
    derived.AndWith(TKRVExpression(std::move(own)));
  }
  return derived;
}

void TKRVExpression::TakeEqualitiesOutOfBranches() {
  if (!root_) return;
  TKRVExpression taken;
  // (a.x = b.y AND p) OR (a.x = b.y AND q) turns into (p OR q) AND a.x = b.y.
  for (Ptr& condition : ListOperandsOfAnd(root_)) {
    if (condition->Operator != TKRVExprOperator::Or) continue;
    const std::span<Ptr> branches = condition->Children;
    // An equality common to the branches must be in the first, so only its operands are tried.
    for (Ptr& equality : ListOperandsOfAnd(branches[0])) {
      std::vector<Ptr*> others;
      for (Ptr& branch : branches.subspan(1)) {
        const std::span<Ptr> operands = ListOperandsOfAnd(branch);
        const auto same = std::ranges::find_if(
            operands, [&](const Ptr& operand) { return AreSameEquality(operand, equality); });
        if (same != operands.end()) others.push_back(&*same);
      }
      // Each other branch adds at most one match: with 3 branches, 2 matches are needed.
      if (others.size() + 1 < branches.size()) continue;
      // The pointers are only emptied here; removing them would shift the operands that the spans
      // refer to.
      for (Ptr* other : others) other->reset();
      taken.AndWith(TKRVExpression(std::move(equality)));
    }
    std::ranges::for_each(branches, DropEmptyOperands);
    // A branch that had no other conditions is true wherever the equalities are, and so is the
    // whole OR.
    if (!std::ranges::all_of(branches, [](const Ptr& branch) { return branch != nullptr; }))
      condition.reset();
  }
  // Comes after the loop because both calls may change the operands it runs over. If the root
  // itself was an OR that was dropped, AndWith makes the equalities the new root.
  DropEmptyOperands(root_);
  AndWith(std::move(taken));
}

void TKRVExpression::ForEachNode(const std::function<bool(TKRVExprNode&)>& visit) const {
  const auto walk = [&](TKRVExprNode& node, auto&& self) -> void {
    // False skips the children of this node only; its siblings are still visited.
    if (!visit(node)) return;
    for (const auto& child : node.Children) self(*child, self);
  };
  if (root_) walk(*root_, walk);
}

}  // namespace krv
