#include <algorithm>
#include <array>
#include <cmath>
#include <random>

#include "expr_values.h"
#include "function_table.h"
#include "integer_field.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "syntax_hints.h"

namespace krv {

namespace {

[[noreturn]] void RaiseOutOfRange(TKRVExprOperator op) {
  throw EKRVException::CreateFmt(errors::ArithmeticOutOfRange,
                                 "Result of function '%s' is out of range", OperatorToString(op));
}

// Where a cosine or sine is 1, rounding may leave a trace more, as for the distance of a place from itself.
double WithoutTraceBeyondOne(double x) {
  constexpr double kTrace = 1e-12;
  return std::abs(x) <= 1 + kTrace ? std::clamp(x, -1.0, 1.0) : x;
}

int32_t DrawRandom(int32_t limit) {
  static thread_local std::mt19937 engine{std::random_device{}()};
  return limit < 1 ? 0 : std::uniform_int_distribution<int32_t>(0, limit - 1)(engine);
}

// Whether an operator rounds to whole numbers. Rounding starts from the decimal digits that are
// shown, not from the exact double.
constexpr auto kAreRounding = [] {
  std::array<bool, static_cast<size_t>(TKRVExprOperator::End)> are{};
  for (const TFunction& function : kFunctions)
    are[static_cast<size_t>(function.Operator)] =
        function.Kind == TFunctionKind::Number && function.Result == TFunctionResult::LargeInt;
  return are;
}();

}  // namespace

void TKRVExprNodeArithmetic::Bind(const TKRVScope& scope) {
  using enum TKRVExprOperator;
  TKRVExprNode::Bind(scope);
  facts_ = FindFacts();
  if ((Operator != Sum && Operator != Multiply && Operator != Divide) || facts_.IsJoinedByPlus)
    return;
  const auto isFromDate = [](const Ptr& term) { return term->GetFacts().IsFromDate; };
  firstFromDate_ =
      static_cast<size_t>(std::ranges::find_if(Children, isFromDate) - Children.begin());
  if (Operator == Sum) RefuseLostHours(Children);
  // Truth values count as 1 and 0, but beside text as "True" and "False".
  for (Ptr& child : Children) {
    Ptr& operand = child->Operator == Negate ? child->Children[0] : child;
    if (TypeOf(*operand) == BaseType::Logical) CastTo(AdvancedType::LargeInt, operand);
  }
}

const TKRVVariant& TKRVExprNodeArithmetic::GetValue() {
  using enum TKRVExprOperator;
  value_ = Children[0]->GetValue();
  bool hasBegun = false;
  // Overtime is a small rest of large numbers: 500 minutes less 480 are 20, without a trace.
  const bool isRest = facts_.IsFromSpan && !facts_.IsAmount;
  switch (Operator) {
    case Sum:
      value_.ReadAsText();
      for (size_t i = 1; i < Children.size(); ++i) {
        // NULL counts as nothing only at the start, and not when a date is missing there: in went - came - pause, the
        // pause alone has no meaning.
        hasBegun |= !value_.IsNull();
        if (value_.IsNull() && (hasBegun || firstFromDate_ < i) && !facts_.IsJoinedByPlus) break;
        const bool isNegated = Children[i]->Operator == Negate;
        const auto* const constant = Children[i]->AsConst();
        const TKRVVariant& term = (isNegated ? Children[i]->Children[0] : Children[i])->GetValue();
        // Subtraction adds the negative number, which would be joined to a text: '9' - 1 would be '9-1'.
        if ((isNegated || (constant && constant->IsTaken)) && value_.IsString() &&
            !value_.IsNull() && term.IsNumeric() && !term.IsNull()) {
          throw EKRVException::CreateFmt(errors::AdditionImpossible,
                                         "Not numeric argument in numeric operator '-'%s",
                                         kTextHint);
        }
        if (isRest) value_.MarkAmount();
        isNegated ? value_.Subtract(term) : AddTerm(value_, term);
      }
      if (isRest) value_.MarkAmount(false);
      break;
    case Negate:
      value_.Negate();
      break;
    case Multiply:
      value_.Multiply(Children[1]->GetValue());
      break;
    case Divide:
      value_.Divide(Children[1]->GetValue());
      break;
    case Square:
      value_.Multiply(TKRVVariant(value_));
      break;
    case Abs:
      if (!value_.IsNull() && value_.GetAsDouble() < 0) value_.Negate();
      break;
    default:
      if (!value_.IsNull()) ComputeFunction();
  }
  return value_;
}

void TKRVExprNodeArithmetic::ComputeFunction() {
  using enum TKRVExprOperator;
  const bool isRounding = kAreRounding[static_cast<size_t>(Operator)];
  if (isRounding && IsIntegerType(value_.DataType())) return;
  if (!value_.IsNumeric()) value_.ConvertToType(BaseType::Float);
  const double x = isRounding ? static_cast<double>(ReadShownNumber(value_)) : value_.GetAsDouble();
  // Infinity and NaN give NULL: an error for one such record would end the query for all.
  const auto putWhole = [this, x](double result) {
    constexpr double kLimit = 9223372036854775808.0;
    if (!std::isfinite(x)) return value_.SetNull();
    if (!(result >= -kLimit && result < kLimit)) RaiseOutOfRange(Operator);
    value_.PutResult(BaseType::LargeInt, static_cast<int64_t>(result));
  };
  const auto putFloat = [this, x](double result, double second = 0) {
    const bool isGiven = std::isfinite(x) && std::isfinite(second);
    if (!std::isfinite(result) && isGiven) RaiseOutOfRange(Operator);
    value_.Put(BaseType::Float, result);
  };
  switch (Operator) {
    case Acos:
      return putFloat(std::acos(WithoutTraceBeyondOne(x)));
    case Asin:
      return putFloat(std::asin(WithoutTraceBeyondOne(x)));
    case Atan:
      return putFloat(std::atan(x));
    case Cos:
      return putFloat(std::cos(x));
    case Exp:
      return putFloat(std::exp(x));
    case Log:
      return putFloat(std::log(x));
    case Sin:
      return putFloat(std::sin(x));
    case SquareRoot:
      return putFloat(std::sqrt(x));
    case Power: {
      const TKRVVariant& exponent = Children[1]->GetValue();
      if (exponent.IsNull()) return value_.SetNull();
      const double y = exponent.GetAsDouble();
      return putFloat(std::pow(x, y), y);
    }
    case Ceil:
      return putWhole(std::ceil(x));
    case Floor:
      return putWhole(std::floor(x));
    case Round:
      return putWhole(std::nearbyint(x));  // ties go to the even neighbour
    case Sign:
      return value_.Put(BaseType::Integer, (x > 0) - (x < 0));
    case Random:
      return value_.Put(BaseType::Integer, DrawRandom(value_.GetAsInteger()));
    default:
      throw EKRVException::CreateFmt(errors::ArithmeticOperatorUnknown, "Unknown operator: '%s'",
                                     OperatorToString(Operator));
  }
}

AdvancedType TKRVExprNodeArithmetic::GetDataType() const {
  using enum TKRVExprOperator;
  switch (Operator) {
    case Sum:
      return GetSumType();
    case Negate:
    case Multiply:
    case Divide:
      return GetComputedDataType(GetChildrenType());
    default:
      return GetResultType(*FindFunction(Operator), Children[0]->GetDataType());
  }
}

AdvancedType TKRVExprNodeArithmetic::GetSumType() const {
  AdvancedType type = Children[0]->GetDataType();
  for (const Ptr& child : std::span(Children).subspan(1)) {
    const bool isTaken = child->Operator == TKRVExprOperator::Negate;
    const AdvancedType other = (isTaken ? child->Children[0] : child)->GetDataType();
    const BaseType base = AdvancedTypeToBaseType(type), otherBase = AdvancedTypeToBaseType(other);
    const BaseType difference = GetDifferenceType(base, otherBase);
    const bool isDifference = isTaken && IsBaseDateTimeType(base) && IsBaseDateTimeType(otherBase);
    type = isDifference && difference != BaseType::None ? BaseTypeToAdvancedType(difference)
                                                        : GetCommonType(type, other);
  }
  return GetComputedDataType(type);
}

TValueFacts TKRVExprNodeArithmetic::FindFacts() const {
  using enum TKRVExprOperator;
  const BaseType type = TypeOf(*this);
  TValueFacts facts = Children[0]->GetFacts();
  BaseType ends = facts.EndsOfSpan;
  for (const Ptr& child : std::span(Children).subspan(1)) facts.Add(child->GetFacts());
  facts.IsJoinedByPlus = Operator == Sum && (IsBaseStringType(type) || IsBaseBlobType(type));
  facts.EndsOfSpan = BaseType::None;
  switch (Operator) {
    case Sum:
      if (const BaseType first = TypeOf(*Children[0]); IsBaseDateTimeType(first)) ends = first;
      if (IsBaseNumericType(type)) facts.EndsOfSpan = ends;
      facts.IsFromSpan |= facts.EndsOfSpan != BaseType::None;
      break;
    case Abs:
    case Negate:
      facts.EndsOfSpan = ends;
      break;
    case Ceil:
    case Divide:
    case Floor:
    case Multiply:
    case Round:
    case Square:
      break;
    default:
      facts.IsAmount = false;  // a root of money is none
  }
  return facts;
}

bool TKRVExprNodeArithmetic::IsFixed() const {
  return Operator != TKRVExprOperator::Random && TKRVExprNode::IsFixed();
}

size_t TKRVExprNodeArithmetic::GetDataSize() {
  // A sum of text columns joins them.
  return IsAdvancedStringType(GetDataType()) ? GetTextLength(Children) : 0;
}

}  // namespace krv
