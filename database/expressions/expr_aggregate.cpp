#include "expr_aggregate.h"

#include "integer_field.h"
#include "krv_exception.h"

namespace krv {

void TKRVExprNodeAggregated::ResetAggregate() {
  count_ = 0;
  sum_.Clear();
  seen_.clear();
}

bool TKRVExprNodeAggregated::IsNew(const TKRVVariant& value) {
  const auto data = value.Data();
  return seen_.emplace(reinterpret_cast<const char*>(data.data()), data.size()).second;
}

// Whole numbers add up in 64 bits and SINGLE in double precision, so that a long column doesn't
// run over or lose its small values.
void TKRVExprNodeAggregated::AddNumber(const TKRVVariant& value) {
  if (!value.IsNumeric()) {
    const int code = Operator == TKRVExprOperator::SumOf ? 30132 : 30133;
    throw EKRVException::CreateFmt(code, "Not numeric argument in numeric operator '%s'",
                                   OperatorToString(Operator));
  }
  ++count_;
  const BaseType type = value.DataType();
  if (IsIntegerType(type)) {
    const int64_t number = LoadInteger(type, value.Data().data());
    int64_t total = sum_.IsNull() ? 0 : sum_.As<int64_t>();
    if (__builtin_add_overflow(total, number, &total)) {
      throw EKRVException::CreateFmt(30600, "Result of function '%s' is out of range",
                                     OperatorToString(Operator));
    }
    sum_.Put(BaseType::LargeInt, total);
  } else if (type == BaseType::Extended) {
    sum_.Add(value);
  } else {
    const double total = sum_.IsNull() ? 0 : sum_.As<double>();
    sum_.Put(BaseType::Float, total + value.GetAsDouble());
  }
}

void TKRVExprNodeAggregated::Accumulate() {
  using enum TKRVExprOperator;
  if (Operator == CountAll) {
    ++count_;
    return;
  }
  const TKRVVariant& value = Children[0]->GetValue();
  if (value.IsNull() || (distinct_ && !IsNew(value))) return;
  switch (Operator) {
    case SumOf:
    case Average:
      AddNumber(value);
      break;
    case Count:
      ++count_;
      break;
    case Minimum:
    case Maximum: {
      const int order = sum_.IsNull() ? 0 : value.Compare(sum_, true);
      if (sum_.IsNull() || (Operator == Minimum ? order < 0 : order > 0)) sum_ = value;
      break;
    }
    default:
      throw EKRVException::CreateFmt(30134, "Unknown operator: '%s'", OperatorToString(Operator));
  }
}

const TKRVVariant& TKRVExprNodeAggregated::GetValue() {
  switch (Operator) {
    case TKRVExprOperator::Count:
    case TKRVExprOperator::CountAll:
      value_.Put(BaseType::Integer, static_cast<int32_t>(count_));
      return value_;
    case TKRVExprOperator::Average:
      if (sum_.IsNull()) {
        value_.Clear(BaseType::Float);
      } else {
        value_.Put(BaseType::Float, sum_.GetAsDouble() / static_cast<double>(count_));
      }
      return value_;
    default:
      return sum_;
  }
}

AdvancedType TKRVExprNodeAggregated::GetDataType() const {
  switch (Operator) {
    case TKRVExprOperator::Average:
      return AdvancedType::Float;
    case TKRVExprOperator::SumOf: {
      const AdvancedType type = Children[0]->GetDataType();
      const bool isFraction = IsBetween(AdvancedType::Single, type, AdvancedType::Extended) ||
                              type == AdvancedType::Currency;
      return isFraction ? type : AdvancedType::LargeInt;
    }
    case TKRVExprOperator::Minimum:
    case TKRVExprOperator::Maximum:
      return Children[0]->GetDataType();
    default:
      return AdvancedType::Integer;
  }
}

size_t TKRVExprNodeAggregated::GetDataSize() {
  const bool isExtreme =
      Operator == TKRVExprOperator::Minimum || Operator == TKRVExprOperator::Maximum;
  return isExtreme ? Children[0]->GetDataSize() : 0;
}

}  // namespace krv
