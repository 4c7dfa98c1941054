// The operators of expression nodes.
#pragma once

#include <cstdint>
#include <string_view>

#include "base_expression.h"
#include "keywords.h"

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
  Sum = 21,  // of all children; a difference adds a negated one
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
};

// The functions of numbers. Those of texts and dates have a syntax of their own.
struct TKRVMathFunction {
  Keyword Word;
  TKRVExprOperator Operator;
};
inline constexpr TKRVMathFunction kMathFunctions[] = {
    {Keyword::Abs, TKRVExprOperator::Abs},     {Keyword::Acos, TKRVExprOperator::Acos},
    {Keyword::Asin, TKRVExprOperator::Asin},   {Keyword::Atan, TKRVExprOperator::Atan},
    {Keyword::Ceil, TKRVExprOperator::Ceil},   {Keyword::Cos, TKRVExprOperator::Cos},
    {Keyword::Exp, TKRVExprOperator::Exp},     {Keyword::Floor, TKRVExprOperator::Floor},
    {Keyword::Log, TKRVExprOperator::Log},     {Keyword::Power, TKRVExprOperator::Power},
    {Keyword::Rand, TKRVExprOperator::Random}, {Keyword::Round, TKRVExprOperator::Round},
    {Keyword::Sign, TKRVExprOperator::Sign},   {Keyword::Sin, TKRVExprOperator::Sin},
    {Keyword::Sqr, TKRVExprOperator::Square},  {Keyword::Sqrt, TKRVExprOperator::SquareRoot}};

// The operator as messages name it; "unknown" for those that no message names.
std::string_view OperatorToString(TKRVExprOperator op);

// The comparison that holds when the operands are exchanged, and the one that holds when this one
// doesn't.
TKRVExprOperator MirrorComparison(TKRVExprOperator op);
TKRVExprOperator NegateComparison(TKRVExprOperator op);

// The relation between keys that a comparison asks for; Any for "<>" and other operators.
TKRVKeyRelation RelationOf(TKRVExprOperator op);

}  // namespace krv
