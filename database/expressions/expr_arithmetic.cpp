#include <cmath>
#include <limits>
#include <random>

#include "expr_values.h"
#include "krv_exception.h"

namespace krv {

namespace {

[[noreturn]] void RaiseOutOfRange(TKRVExprOperator op) {
  throw EKRVException::CreateFmt(errors::ArithmeticOutOfRange,
                                 "Result of function '%s' is out of range", OperatorToString(op));
}

bool IsInteger(const TKRVVariant& value) {
  return value.DataType() == BaseType::Integer && !value.IsNull();
}

int32_t DrawRandom(int32_t limit) {
  static thread_local std::mt19937 engine{std::random_device{}()};
  return limit < 1 ? 0 : std::uniform_int_distribution<int32_t>(0, limit - 1)(engine);
}

}  // namespace

const TKRVVariant& TKRVExprNodeArithmetic::GetValue() {
  using enum TKRVExprOperator;
  value_ = Children[0]->GetValue();
  switch (Operator) {
    case Sum:
      value_.ReadLargeObjectAsText();
      for (size_t i = 1; i < Children.size(); ++i) {
        const TKRVVariant& term = Children[i]->GetValue();
        if (IsInteger(value_) && IsInteger(term)) {
          value_.Put(BaseType::Integer, value_.As<uint32_t>() + term.As<uint32_t>());  // wraps
        } else {
          AddTerm(value_, term);
        }
      }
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
  const double x = value_.GetAsDouble();
  const auto putInteger = [this](double result) {
    const bool fits = result >= std::numeric_limits<int32_t>::min() &&
                      result <= std::numeric_limits<int32_t>::max();
    if (!fits) RaiseOutOfRange(Operator);
    value_.Put(BaseType::Integer, static_cast<int32_t>(result));
  };
  const auto putFloat = [this](double result) {
    if (!std::isfinite(result)) RaiseOutOfRange(Operator);
    value_.Put(BaseType::Float, result);
  };
  switch (Operator) {
    case Acos:
      return putFloat(std::acos(x));
    case Asin:
      return putFloat(std::asin(x));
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
      return exponent.IsNull() ? value_.SetNull() : putFloat(std::pow(x, exponent.GetAsDouble()));
    }
    case Ceil:
      return putInteger(std::ceil(x));
    case Floor:
      return putInteger(std::floor(x));
    case Round:
      return putInteger(std::nearbyint(x));  // ties go to the even neighbour
    case Sign:
      return putInteger((x > 0) - (x < 0));
    case Random:
      return putInteger(DrawRandom(value_.GetAsInteger()));
    default:
      throw EKRVException::CreateFmt(errors::ArithmeticOperatorUnknown, "Unknown operator: '%s'",
                                     OperatorToString(Operator));
  }
}

AdvancedType TKRVExprNodeArithmetic::GetDataType() const {
  using enum TKRVExprOperator;
  switch (Operator) {
    case Abs:
    case Square:
      return GetComputedDataType(Children[0]->GetDataType());
    case Ceil:
    case Floor:
    case Random:
    case Round:
    case Sign:
      return AdvancedType::Integer;
    case Negate:
      return GetNegatedDataType(GetChildrenType());
    case Sum:
    case Multiply:
    case Divide:
      return GetComputedDataType(GetChildrenType());
    default:
      return AdvancedType::Float;
  }
}

bool TKRVExprNodeArithmetic::IsFixed() const {
  return Operator != TKRVExprOperator::Random && TKRVExprNode::IsFixed();
}

size_t TKRVExprNodeArithmetic::GetDataSize() {
  // A sum of text columns joins them.
  return IsAdvancedStringType(GetDataType()) ? GetTextLength(Children) : 0;
}

}  // namespace krv
