// The table of functions whose arguments are a plain list between commas. Functions with a syntax
// of their own, such as SUBSTRING(a FROM b), have a rule each in function_parser.cpp.
//
// A new function also needs its word (keywords.h, marked F) and its operator (expr_operator.h), and
// is computed by GetValue of its kind's node: expr_arithmetic.cpp, expr_text.cpp or
// expr_aggregate.cpp.
#pragma once

#include "expr_operator.h"
#include "keywords.h"
#include "native_errors.h"
#include "typed_value.h"

namespace krv {

enum class TFunctionKind : uint8_t { Aggregate, Number, Text };  // where it may stand

// The type of a column for the function's results.
enum class TFunctionResult : uint8_t {
  Text,
  Argument,  // the argument's own
  Computed,  // that of a product with the argument
  Total,     // the argument's own for fractions, but Float for Single; else LargeInt
  Float,
  Integer,
  LargeInt,
};

// The error codes of a call, named after the token that is missing.
struct TFunctionErrors {
  int Opening, Argument, Closing;
  int Comma = 0, Second = 0;  // with two arguments
};

struct TFunction {
  Keyword Word;
  TKRVExprOperator Operator;
  TFunctionKind Kind;
  int Arguments;
  TFunctionResult Result;
  bool MayFail;  // for numbers that tables have, as SQRT does below zero: joins then test it last
  const TFunctionErrors& Errors;
};

inline constexpr TFunctionErrors kAggregateErrors{
    errors::AggregateOpening, errors::AggregateArgument, errors::AggregateClosing};
inline constexpr TFunctionErrors kNumberErrors{
    errors::NumberFunctionOpening, errors::NumberFunctionArgument, errors::NumberFunctionClosing};
inline constexpr TFunctionErrors kPowerErrors{errors::PowerOpening, errors::PowerArgument,
                                              errors::PowerClosing, errors::PowerComma,
                                              errors::PowerExponent};
inline constexpr TFunctionErrors kTextErrors{
    errors::TextFunctionOpening, errors::FunctionTextArgument, errors::TextFunctionClosing};

// clang-format off
inline constexpr TFunction kFunctions[] = {
    {Keyword::Upper, TKRVExprOperator::Upper, TFunctionKind::Text, 1, TFunctionResult::Text, false, kTextErrors},
    {Keyword::Lower, TKRVExprOperator::Lower, TFunctionKind::Text, 1, TFunctionResult::Text, false, kTextErrors},
    {Keyword::Trim, TKRVExprOperator::Trim, TFunctionKind::Text, 1, TFunctionResult::Text, false, kTextErrors},
    {Keyword::LTrim, TKRVExprOperator::LTrim, TFunctionKind::Text, 1, TFunctionResult::Text, false, kTextErrors},
    {Keyword::RTrim, TKRVExprOperator::RTrim, TFunctionKind::Text, 1, TFunctionResult::Text, false, kTextErrors},
    {Keyword::Sum, TKRVExprOperator::SumOf, TFunctionKind::Aggregate, 1, TFunctionResult::Total, false, kAggregateErrors},
    {Keyword::Avg, TKRVExprOperator::Average, TFunctionKind::Aggregate, 1, TFunctionResult::Float, false, kAggregateErrors},
    {Keyword::Min, TKRVExprOperator::Minimum, TFunctionKind::Aggregate, 1, TFunctionResult::Argument, false, kAggregateErrors},
    {Keyword::Max, TKRVExprOperator::Maximum, TFunctionKind::Aggregate, 1, TFunctionResult::Argument, false, kAggregateErrors},
    {Keyword::Count, TKRVExprOperator::Count, TFunctionKind::Aggregate, 1, TFunctionResult::LargeInt, false, kAggregateErrors},
    {Keyword::Abs, TKRVExprOperator::Abs, TFunctionKind::Number, 1, TFunctionResult::Computed, false, kNumberErrors},
    {Keyword::Acos, TKRVExprOperator::Acos, TFunctionKind::Number, 1, TFunctionResult::Float, true, kNumberErrors},
    {Keyword::Asin, TKRVExprOperator::Asin, TFunctionKind::Number, 1, TFunctionResult::Float, true, kNumberErrors},
    {Keyword::Atan, TKRVExprOperator::Atan, TFunctionKind::Number, 1, TFunctionResult::Float, false, kNumberErrors},
    {Keyword::Ceil, TKRVExprOperator::Ceil, TFunctionKind::Number, 1, TFunctionResult::LargeInt, false, kNumberErrors},
    {Keyword::Cos, TKRVExprOperator::Cos, TFunctionKind::Number, 1, TFunctionResult::Float, false, kNumberErrors},
    {Keyword::Exp, TKRVExprOperator::Exp, TFunctionKind::Number, 1, TFunctionResult::Float, false, kNumberErrors},
    {Keyword::Floor, TKRVExprOperator::Floor, TFunctionKind::Number, 1, TFunctionResult::LargeInt, false, kNumberErrors},
    {Keyword::Log, TKRVExprOperator::Log, TFunctionKind::Number, 1, TFunctionResult::Float, true, kNumberErrors},
    {Keyword::Power, TKRVExprOperator::Power, TFunctionKind::Number, 2, TFunctionResult::Float, false, kPowerErrors},
    {Keyword::Rand, TKRVExprOperator::Random, TFunctionKind::Number, 1, TFunctionResult::Integer, false, kNumberErrors},
    {Keyword::Round, TKRVExprOperator::Round, TFunctionKind::Number, 1, TFunctionResult::LargeInt, false, kNumberErrors},
    {Keyword::Sign, TKRVExprOperator::Sign, TFunctionKind::Number, 1, TFunctionResult::Integer, false, kNumberErrors},
    {Keyword::Sin, TKRVExprOperator::Sin, TFunctionKind::Number, 1, TFunctionResult::Float, false, kNumberErrors},
    {Keyword::Sqr, TKRVExprOperator::Square, TFunctionKind::Number, 1, TFunctionResult::Computed, false, kNumberErrors},
    {Keyword::Sqrt, TKRVExprOperator::SquareRoot, TFunctionKind::Number, 1, TFunctionResult::Float, true, kNumberErrors},
};
// clang-format on

AdvancedType GetResultType(const TFunction& function, AdvancedType argument);

// The function that a word names in this place, or that a node computes; null when there is none.
const TFunction* FindFunction(Keyword word, TFunctionKind kind);
const TFunction* FindFunction(TKRVExprOperator op);

}  // namespace krv
