#include "expr_aggregate.h"

#include <cmath>
#include <cstring>

#include "amount.h"
#include "expr_conditions.h"
#include "expr_values.h"
#include "function_table.h"
#include "integer_field.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

namespace {

// Makes the node compute in double precision with its SINGLE columns. Comparisons keep these as they
// are: as a double, 5.1 would no longer equal other SINGLEs of 5.1.
void WidenSingles(TKRVExprNode& node) {
  if (node.Operator == TKRVExprOperator::Cast || dynamic_cast<TKRVExprNodeCondition*>(&node))
    return;
  const bool computes = dynamic_cast<TKRVExprNodeArithmetic*>(&node);
  for (TKRVExprNode::Ptr& child : node.Children) {
    const TKRVExprNodeField* const field = child->AsField();
    if (computes && field && field->GetDataType() == AdvancedType::Single)
      CastTo(AdvancedType::Float, child);
    else
      WidenSingles(*child);
  }
}

}  // namespace

// A sum of squares needs more digits than a SINGLE has.
void TKRVExprNodeAggregated::BindArgument(const TKRVScope& rows) {
  TKRVExprNode::Bind(rows);
  const bool isTotal = Operator == TKRVExprOperator::SumOf || Operator == TKRVExprOperator::Average;
  if (isTotal) WidenSingles(*Children[0]);
}

void TKRVExprNodeAggregated::MakeRoom(size_t group) {
  if (group < counts_.size()) return;
  counts_.resize(group + 1);
  const bool isCount =
      Operator == TKRVExprOperator::Count || Operator == TKRVExprOperator::CountAll;
  if (!isCount) totals_.resize(group + 1);
}

// The column's type decides the kind of key, as an expression may give whole numbers and fractions,
// or narrow and wide text, by turns.
bool TKRVExprNodeAggregated::IsNew(size_t group, const TKRVVariant& value) {
  if (keyKind_ == TKeyKind::None)
    keyKind_ = GetKeyKind(AdvancedTypeToBaseType(Children[0]->GetDataType()));
  const std::span<const std::byte> key = valueKey_.Make(value, keyKind_);
  key_.resize(sizeof group);
  std::memcpy(key_.data(), &group, sizeof group);
  key_.insert(key_.end(), key.begin(), key.end());
  return seen_.Insert(key_).isNew;
}

// Neumaier's compensated summation: a sum is the same in whatever order a plan reads the rows.
void TKRVExprNodeAggregated::TTotal::AddFraction(double number) {
  const double before = value.IsNull() ? 0 : value.GetAsDouble(), sum = before + number;
  if (std::isfinite(sum)) {
    const bool isSmaller = std::abs(number) <= std::abs(before);
    cutOff += isSmaller ? (before - sum) + number : (number - sum) + before;
  }
  value.Put(BaseType::Float, sum);
}

// A sum of amounts is an amount, too.
TKRVVariant TKRVExprNodeAggregated::TTotal::GetSum() const {
  TKRVVariant result = value;
  if (!value.IsNull() && value.DataType() == BaseType::Float) {
    const double sum = value.As<double>() + cutOff;
    result.Put(hasMoney ? BaseType::Currency : BaseType::Float,
               hasAmounts ? ToShortDecimal(sum, GetAmountError(size)) : sum);
  }
  result.MarkAmount(hasAmounts);
  return result;
}

// Whole numbers add up in 64 bits and SINGLE in double precision, so that a long column doesn't
// run over or lose its small values.
void TKRVExprNodeAggregated::AddNumber(TTotal& total, const TKRVVariant& value) const {
  if (!value.IsNumeric()) {
    const int code =
        Operator == TKRVExprOperator::SumOf ? errors::SumNotNumeric : errors::AverageNotNumeric;
    const std::string_view name = OperatorToString(Operator);
    throw EKRVException::CreateFmt(code,
                                   "Not numeric argument in numeric operator '%s'. Write "
                                   "%s(CAST(a AS FLOAT)), which counts a TIME in milliseconds",
                                   name, name);
  }
  total.hasAmounts |= value.IsAmount();
  TKRVVariant& sum = total.value;
  const BaseType type = value.DataType();
  // An expression may give whole numbers and fractions by turns.
  if (IsIntegerType(type) && (sum.IsNull() || sum.DataType() == BaseType::LargeInt)) {
    int64_t whole = sum.IsNull() ? 0 : sum.As<int64_t>();
    if (!__builtin_add_overflow(whole, LoadInteger(type, value.Data().data()), &whole)) {
      sum.Put(BaseType::LargeInt, whole);
    } else if (Operator == TKRVExprOperator::Average) {
      sum.Put(BaseType::Float, sum.GetAsDouble() + value.GetAsDouble());
    } else {
      throw EKRVException::CreateFmt(errors::AggregateOutOfRange,
                                     "Result of function '%s' is out of range",
                                     OperatorToString(Operator));
    }
  } else if (type == BaseType::Extended || sum.DataType() == BaseType::Extended) {
    sum.Add(value);
  } else {
    const bool isDouble = type == BaseType::Float || type == BaseType::Currency;
    const double number = isDouble                   ? value.As<double>()
                          : type == BaseType::Single ? WidenDecimal(value.As<float>())
                                                     : value.GetAsDouble();
    total.size += std::abs(number);
    total.hasMoney |= type == BaseType::Currency;
    total.AddFraction(number);
  }
}

void TKRVExprNodeAggregated::Accumulate(size_t group) {
  using enum TKRVExprOperator;
  MakeRoom(group);
  if (Operator == CountAll) {
    ++counts_[group];
    return;
  }
  if (Operator == Count && !distinct_) {
    counts_[group] += !Children[0]->IsNull();
    return;
  }
  const TKRVVariant& value = Children[0]->GetValue();
  if (value.IsNull() || (distinct_ && !IsNew(group, value))) return;
  ++counts_[group];
  switch (Operator) {
    case SumOf:
    case Average:
      AddNumber(totals_[group], value);
      break;
    case Count:
      break;
    case Minimum:
    case Maximum: {
      TKRVVariant& extreme = totals_[group].value;
      const int order = extreme.IsNull() ? 0 : value.Compare(extreme, true);
      if (extreme.IsNull() || (Operator == Minimum ? order < 0 : order > 0)) extreme = value;
      break;
    }
    default:
      throw EKRVException::CreateFmt(errors::AggregateOperatorUnknown, "Unknown operator: '%s'",
                                     OperatorToString(Operator));
  }
}

void TKRVExprNodeAggregated::AddRows(int64_t count) {
  MakeRoom(0);
  counts_[0] += count;
}

void TKRVExprNodeAggregated::SelectGroup(size_t group) {
  MakeRoom(group);  // a group without rows has a value, too
  selected_ = group;
}

const TKRVVariant& TKRVExprNodeAggregated::GetValue() {
  if (selected_ >= counts_.size()) {
    throw EKRVException::CreateFmt(errors::AggregateMisplaced, "Function '%s' cannot be used here",
                                   OperatorToString(Operator));
  }
  switch (Operator) {
    case TKRVExprOperator::Count:
    case TKRVExprOperator::CountAll:
      value_.Put(BaseType::LargeInt, counts_[selected_]);
      return value_;
    case TKRVExprOperator::Average:
      value_ = totals_[selected_].GetSum();
      value_.ConvertToType(BaseType::Float);
      value_.Divide(TKRVVariant(static_cast<double>(counts_[selected_])));
      return value_;
    case TKRVExprOperator::SumOf:
      return value_ = totals_[selected_].GetSum();
    default:
      return totals_[selected_].value;
  }
}

AdvancedType TKRVExprNodeAggregated::GetDataType() const {
  if (Operator == TKRVExprOperator::CountAll) return AdvancedType::LargeInt;
  return GetResultType(*FindFunction(Operator), Children[0]->GetDataType());
}

TValueFacts TKRVExprNodeAggregated::GetFacts() const {
  const bool isCount =
      Operator == TKRVExprOperator::Count || Operator == TKRVExprOperator::CountAll;
  return isCount ? TValueFacts{} : Children[0]->GetFacts();
}

size_t TKRVExprNodeAggregated::GetDataSize() {
  const bool isExtreme =
      Operator == TKRVExprOperator::Minimum || Operator == TKRVExprOperator::Maximum;
  return isExtreme ? Children[0]->GetDataSize() : 0;
}

}  // namespace krv
