#include "expr_aggregate.h"

#include <cmath>
#include <cstring>

#include "amount.h"
#include "function_table.h"
#include "integer_field.h"
#include "krv_exception.h"

namespace krv {

TKRVExprNodeAggregated::TGroup& TKRVExprNodeAggregated::At(size_t group) {
  if (group >= groups_.size()) groups_.resize(group + 1);
  return groups_[group];
}

// An expression may give whole numbers and fractions, or narrow and wide text, by turns.
bool TKRVExprNodeAggregated::IsNew(size_t group, const TKRVVariant& value) {
  if (keyKind_ == TKeyKind::None)
    keyKind_ = GetKeyKind(AdvancedTypeToBaseType(Children[0]->GetDataType()));
  const std::span<const std::byte> key = valueKey_.Make(value, keyKind_);
  key_.resize(sizeof group);
  std::memcpy(key_.data(), &group, sizeof group);
  key_.insert(key_.end(), key.begin(), key.end());
  return seen_.Insert(key_).isNew;
}

// By Neumaier's method: a sum is the same in whatever order a plan reads the rows.
void TKRVExprNodeAggregated::TGroup::AddFraction(double value) {
  const double before = total.IsNull() ? 0 : total.GetAsDouble(), sum = before + value;
  if (std::isfinite(sum)) {
    const bool isSmaller = std::abs(value) <= std::abs(before);
    cutOff += isSmaller ? (before - sum) + value : (value - sum) + before;
  }
  total.Put(BaseType::Float, sum);
}

// A sum of amounts is one, too.
TKRVVariant TKRVExprNodeAggregated::TGroup::GetSum() const {
  TKRVVariant result = total;
  if (!total.IsNull() && total.DataType() == BaseType::Float) {
    const double sum = total.As<double>() + cutOff;
    result.Put(hasMoney ? BaseType::Currency : BaseType::Float,
               hasAmounts ? ToShortDecimal(sum, GetAmountError(size)) : sum);
  }
  result.MarkAmount(hasAmounts);
  return result;
}

// Whole numbers add up in 64 bits and SINGLE in double precision, so that a long column doesn't
// run over or lose its small values.
void TKRVExprNodeAggregated::AddNumber(TGroup& group, const TKRVVariant& value) const {
  if (!value.IsNumeric()) {
    const int code =
        Operator == TKRVExprOperator::SumOf ? errors::SumNotNumeric : errors::AverageNotNumeric;
    throw EKRVException::CreateFmt(code, "Not numeric argument in numeric operator '%s'",
                                   OperatorToString(Operator));
  }
  ++group.count;
  group.hasAmounts |= value.IsAmount();
  TKRVVariant& total = group.total;
  const BaseType type = value.DataType();
  // An expression may give whole numbers and fractions by turns.
  if (IsIntegerType(type) && (total.IsNull() || total.DataType() == BaseType::LargeInt)) {
    int64_t sum = total.IsNull() ? 0 : total.As<int64_t>();
    if (!__builtin_add_overflow(sum, LoadInteger(type, value.Data().data()), &sum)) {
      total.Put(BaseType::LargeInt, sum);
    } else if (Operator == TKRVExprOperator::Average) {
      total.Put(BaseType::Float, total.GetAsDouble() + value.GetAsDouble());
    } else {
      throw EKRVException::CreateFmt(errors::AggregateOutOfRange,
                                     "Result of function '%s' is out of range",
                                     OperatorToString(Operator));
    }
  } else if (type == BaseType::Extended || total.DataType() == BaseType::Extended) {
    total.Add(value);
  } else {
    const bool isDouble = type == BaseType::Float || type == BaseType::Currency;
    const double number = isDouble                   ? value.As<double>()
                          : type == BaseType::Single ? WidenDecimal(value.As<float>())
                                                     : value.GetAsDouble();
    group.size += std::abs(number);
    group.hasMoney |= type == BaseType::Currency;
    group.AddFraction(number);
  }
}

void TKRVExprNodeAggregated::Accumulate(size_t number) {
  using enum TKRVExprOperator;
  TGroup& group = At(number);
  if (Operator == CountAll) {
    ++group.count;
    return;
  }
  if (Operator == Count && !distinct_) {
    group.count += !Children[0]->IsNull();
    return;
  }
  const TKRVVariant& value = Children[0]->GetValue();
  if (value.IsNull() || (distinct_ && !IsNew(number, value))) return;
  switch (Operator) {
    case SumOf:
    case Average:
      AddNumber(group, value);
      break;
    case Count:
      ++group.count;
      break;
    case Minimum:
    case Maximum: {
      const int order = group.total.IsNull() ? 0 : value.Compare(group.total, true);
      if (group.total.IsNull() || (Operator == Minimum ? order < 0 : order > 0)) {
        group.total = value;
      }
      break;
    }
    default:
      throw EKRVException::CreateFmt(errors::AggregateOperatorUnknown, "Unknown operator: '%s'",
                                     OperatorToString(Operator));
  }
}

void TKRVExprNodeAggregated::AddRows(int64_t count) { At(0).count += count; }

void TKRVExprNodeAggregated::SelectGroup(size_t group) {
  At(group);  // a group without rows has a value, too
  selected_ = group;
}

const TKRVVariant& TKRVExprNodeAggregated::GetValue() {
  if (selected_ >= groups_.size()) {
    throw EKRVException::CreateFmt(errors::AggregateMisplaced, "Function '%s' cannot be used here",
                                   OperatorToString(Operator));
  }
  const TGroup& group = groups_[selected_];
  switch (Operator) {
    case TKRVExprOperator::Count:
    case TKRVExprOperator::CountAll:
      value_.Put(BaseType::LargeInt, group.count);
      return value_;
    case TKRVExprOperator::Average:
      value_ = group.GetSum();
      value_.ConvertToType(BaseType::Float);
      value_.Divide(TKRVVariant(static_cast<double>(group.count)));
      return value_;
    case TKRVExprOperator::SumOf:
      return value_ = group.GetSum();
    default:
      return group.total;
  }
}

AdvancedType TKRVExprNodeAggregated::GetDataType() const {
  if (Operator == TKRVExprOperator::CountAll) return AdvancedType::LargeInt;
  return GetResultType(*FindFunction(Operator), Children[0]->GetDataType());
}

size_t TKRVExprNodeAggregated::GetDataSize() {
  const bool isExtreme =
      Operator == TKRVExprOperator::Minimum || Operator == TKRVExprOperator::Maximum;
  return isExtreme ? Children[0]->GetDataSize() : 0;
}

}  // namespace krv
