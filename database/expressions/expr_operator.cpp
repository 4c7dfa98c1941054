/*
 * Names the operators and translates comparisons into their mirrored, negated or key-search forms.
 * The texts come from two tables, kFunctions and kOthers, and a check at compile time makes sure
 * that each operator has exactly one row in the two together. OperatorToString relies on this when
 * it uses the search result untested.
 */
#include "expr_operator.h"

#include <algorithm>
#include <array>

#include "function_table.h"

namespace krv {

namespace {

// All operators that aren't in kFunctions.
constexpr struct {
  TKRVExprOperator Operator;
  std::string_view Text;
} kOthers[] = {{TKRVExprOperator::None, "unknown"},
               {TKRVExprOperator::Equal, "="},
               {TKRVExprOperator::NotEqual, "<>"},
               {TKRVExprOperator::Greater, ">"},
               {TKRVExprOperator::Less, "<"},
               {TKRVExprOperator::GreaterOrEqual, ">="},
               {TKRVExprOperator::LessOrEqual, "<="},
               {TKRVExprOperator::Not, "NOT"},
               {TKRVExprOperator::And, "AND"},
               {TKRVExprOperator::Or, "OR"},
               {TKRVExprOperator::In, "IN"},
               {TKRVExprOperator::NotIn, "NOT IN"},
               {TKRVExprOperator::Exists, "EXISTS"},
               {TKRVExprOperator::Between, "BETWEEN"},
               {TKRVExprOperator::NotBetween, "NOT BETWEEN"},
               {TKRVExprOperator::Like, "LIKE"},
               {TKRVExprOperator::NotLike, "NOT LIKE"},
               {TKRVExprOperator::IsNull, "IS NULL"},
               {TKRVExprOperator::IsNotNull, "IS NOT NULL"},
               {TKRVExprOperator::Sum, "+"},
               {TKRVExprOperator::Negate, "-"},
               {TKRVExprOperator::Multiply, "*"},
               {TKRVExprOperator::Divide, "/"},
               {TKRVExprOperator::Concatenate, "||"},
               {TKRVExprOperator::Length, "LENGTH"},
               {TKRVExprOperator::Position, "POS"},
               {TKRVExprOperator::Substring, "SUBSTRING"},
               {TKRVExprOperator::CountAll, "COUNT(*)"},
               {TKRVExprOperator::Now, "NOW"},
               {TKRVExprOperator::CurrentDate, "CURRENT_DATE"},
               {TKRVExprOperator::CurrentTime, "CURRENT_TIME"},
               {TKRVExprOperator::ToDate, "TODATE"},
               {TKRVExprOperator::ToString, "TOSTRING"},
               {TKRVExprOperator::Cast, "CAST"},
               {TKRVExprOperator::LastAutoinc, "LASTAUTOINC"},
               {TKRVExprOperator::MimeToBin, "MIMETOBIN"},
               {TKRVExprOperator::RowNumber, "ROWNUM"}};

// How many rows each operator has.
constexpr auto kRows = [] {
  // The operator's value is the index, so the values have to run from 0 to End without a gap. An
  // unused number or an operator without a row would keep the count 0, and one with rows in both
  // tables would get 2; either fails the check below.
  std::array<int, size_t(TKRVExprOperator::End)> rows{};
  for (const auto& other : kOthers) ++rows[size_t(other.Operator)];
  for (const TFunction& function : kFunctions) ++rows[size_t(function.Operator)];
  return rows;
}();
static_assert(std::ranges::count(kRows, 1) == std::ssize(kRows),
              "Each operator has a row in kFunctions (function_table.h) or in kOthers");

}  // namespace

std::string_view OperatorToString(TKRVExprOperator op) {
  if (const TFunction* const function = FindFunction(op)) return KeywordText(function->Word);
  // `op` has to be a real operator: for End the search would return the end of the table, which
  // must not be dereferenced.
  return std::ranges::find(kOthers, op, &std::remove_cvref_t<decltype(kOthers[0])>::Operator)->Text;
}

// For swapping the two sides: 5 < x becomes x > 5. Equality and inequality read the same both
// ways. Operators that aren't comparisons come back unchanged as well, so the result doesn't show
// whether mirroring was possible.
TKRVExprOperator MirrorComparison(TKRVExprOperator op) {
  using enum TKRVExprOperator;
  switch (op) {
    case Greater:
      return Less;
    case Less:
      return Greater;
    case GreaterOrEqual:
      return LessOrEqual;
    case LessOrEqual:
      return GreaterOrEqual;
    default:
      return op;
  }
}

// The opposite takes in the boundary that the comparison leaves out: NOT (x > 5) is x <= 5. IN and
// LIKE come back as they are, not negated, so the caller has to pass one of the six comparisons.
TKRVExprOperator NegateComparison(TKRVExprOperator op) {
  using enum TKRVExprOperator;
  switch (op) {
    case Equal:
      return NotEqual;
    case NotEqual:
      return Equal;
    case Greater:
      return LessOrEqual;
    case LessOrEqual:
      return Greater;
    case Less:
      return GreaterOrEqual;
    case GreaterOrEqual:
      return Less;
    default:
      return op;
  }
}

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
    // <> lands here, too: it leaves keys on both sides of the value, which no single relation
    // describes.
    default:
      return TKRVKeyRelation::Any;
  }
}

}  // namespace krv
