// The operators of expression nodes.
#pragma once

#include <cstdint>
#include <string_view>

#include "base_expression.h"

namespace krv {

enum class TKRVExprOperator : uint8_t {
  None,
  // comparisons
  Equal,
  NotEqual,
  Greater,
  Less,
  GreaterOrEqual,
  LessOrEqual,
  // conditions
  Not,
  And,
  Or,
  In,
  NotIn,
  Exists,
  Between,
  NotBetween,
  Like,
  NotLike,
  IsNull,
  IsNotNull,
  // arithmetic
  Sum,  // of all children; a difference adds a negated one
  Negate,
  Multiply,
  Divide,
  // text
  Concatenate,
  Upper,
  Lower,
  Trim,
  LTrim,
  RTrim,
  Length,
  Position,
  Substring,
  // aggregates
  SumOf,
  Average,
  Minimum,
  Maximum,
  Count,
  CountAll,
  // dates
  Now,
  CurrentDate,
  CurrentTime,
  ToDate,
  ToString,
  // others
  Cast,
  LastAutoinc,
  MimeToBin,
  RowNumber,
  // mathematics
  Abs,
  Acos,
  Asin,
  Atan,
  Ceil,
  Cos,
  Exp,
  Floor,
  Log,
  Power,
  Random,
  Round,
  Sign,
  Sin,
  Square,
  SquareRoot,
  End  // of the list
};

// The operator as messages name it.
std::string_view OperatorToString(TKRVExprOperator op);

// The comparison that holds when the operands are exchanged, and the one that holds when this one
// doesn't.
TKRVExprOperator MirrorComparison(TKRVExprOperator op);
TKRVExprOperator NegateComparison(TKRVExprOperator op);

// The relation between keys that a comparison asks for; Any for "<>" and other operators.
TKRVKeyRelation RelationOf(TKRVExprOperator op);

}  // namespace krv
