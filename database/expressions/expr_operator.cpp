#include "expr_operator.h"

#include <array>

namespace krv {

std::string_view OperatorToString(TKRVExprOperator op) {
  static constexpr auto kTexts = [] {
    std::array<std::string_view, 256> texts;
    texts.fill("unknown");
    const auto set = [&](TKRVExprOperator code, std::string_view text) {
      texts[static_cast<size_t>(code)] = text;
    };
    using enum TKRVExprOperator;
    set(Equal, "=");
    set(NotEqual, "<>");
    set(Greater, ">");
    set(Less, "<");
    set(GreaterOrEqual, ">=");
    set(LessOrEqual, "<=");
    set(Not, "NOT");
    set(And, "AND");
    set(Or, "OR");
    set(Like, "LIKE");
    set(NotLike, "NOT LIKE");
    set(IsNull, "IS NULL");
    set(IsNotNull, "IS NOT NULL");
    set(Sum, "+");
    set(Negate, "-");
    set(Multiply, "*");
    set(Divide, "/");
    set(Concatenate, "||");
    set(Upper, "UPPER");
    set(Lower, "LOWER");
    set(Trim, "TRIM");
    set(LTrim, "LTRIM");
    set(RTrim, "RTRIM");
    set(SumOf, "SUM");
    set(Average, "AVG");
    set(Minimum, "MIN");
    set(Maximum, "MAX");
    set(Count, "COUNT");
    set(CountAll, "COUNT(*)");
    return texts;
  }();
  for (const TKRVMathFunction& function : kMathFunctions)
    if (function.Operator == op) return KeywordText(function.Word);
  return kTexts[static_cast<size_t>(op)];
}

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
    default:
      return TKRVKeyRelation::Any;
  }
}

}  // namespace krv
