#include "compared_operands.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>
#include <span>

#include "amount.h"
#include "expr_subquery.h"
#include "expr_values.h"
#include "integer_field.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

namespace {

using Ptr = TKRVExprNode::Ptr;

bool IsNumber(const Ptr* operand) { return IsBaseNumericType(TypeOf(**operand)); }

// The number that a text constant is; null for all else.
TKRVVariant ReadNumber(TKRVExprNode& node) {
  const TKRVExprNodeConst* const constant = node.AsConst();
  return constant ? NumberFromText(constant->Value) : TKRVVariant();
}

bool IsText(Ptr* operand) { return !ReadNumber(**operand).IsNull(); }

bool IsList(const TKRVExprNode& node) {
  const auto* const subquery = dynamic_cast<const TKRVExprNodeSubquery*>(&node);
  return subquery && !subquery->IsOneValue();
}

bool IsFraction(const Ptr& operand) {
  return !operand->AsConst() && !IsList(*operand) &&
         !dynamic_cast<const TKRVExprNodeShownNumber*>(operand.get()) && IsNumber(&operand) &&
         !IsIntegerType(TypeOf(*operand));
}

BaseType EndsOfSpan(const TKRVExprNode& node) {
  return IsBaseNumericType(TypeOf(node)) ? node.GetFacts().EndsOfSpan : BaseType::None;
}

// Makes a text constant beside a span a TIME, unless it is a number. A longer span, such as '40:00', would be compared
// letter by letter.
void ReadTime(TKRVExprNode& node, BaseType ends) {
  TKRVExprNodeConst* const constant = node.AsConst();
  if (!constant || !constant->Value.IsString() || constant->Value.IsNull() ||
      !ReadNumber(node).IsNull())
    return;
  const std::string text = constant->Value.GetAsString();
  const auto time = TimeFromText(text);
  if (!time) {
    throw EKRVException::CreateFmt(
        errors::ConversionFailedForValue,
        ends == BaseType::Time
            ? "'%s' is no TIME. Between two TIMEs lie milliseconds: 40 hours are 40 * 3600000"
            : "'%s' is no TIME. Between two moments lie days: 40 hours are 40 / 24.0",
        text);
  }
  constant->Value.Put(BaseType::Time, *time);
}

void TakeAsShown(Ptr& operand) {
  if (IsFraction(operand))
    operand = std::make_unique<TKRVExprNodeShownNumber>(TKRVExprOperator::None, std::move(operand));
}

// Compares what was computed from a span as it is shown: by the traces of ended - began - pause / 1440.0, eight hours
// may be more than eight. Beside MONEY, all are compared as amounts, which have none.
void TakeSpansAsShown(const std::vector<Ptr*>& operands) {
  const auto isComparable = [](Ptr* operand) {
    return IsNumber(operand) && TypeOf(**operand) != BaseType::Currency && !IsList(**operand);
  };
  const auto isFromSpan = [](Ptr* operand) {
    return IsFraction(*operand) && (*operand)->GetFacts().IsFromSpan;
  };
  if (std::ranges::none_of(operands, isFromSpan) || !std::ranges::all_of(operands, isComparable))
    return;
  for (Ptr* const operand : operands) TakeAsShown(*operand);
}

// A text constant that is a number, such as a parameter with what somebody has typed, counts as a number beside a
// number. So it equals all numbers that show the same digits, as a text does.
void CountTextsAsNumbers(const std::vector<Ptr*>& operands) {
  const std::span others = std::span(operands).subspan(1);
  const bool isText = IsText(operands[0]);
  const bool hasNumber = isText ? std::ranges::any_of(others, IsNumber) : IsNumber(operands[0]);
  if (!hasNumber) return;
  // Beside a column of text, a text constant stays what it is.
  const auto fits = [](Ptr* other) { return IsNumber(other) || IsText(other); };
  if (isText ? !std::ranges::all_of(others, fits) : std::ranges::none_of(others, IsText)) return;
  for (Ptr* const operand : operands) {
    TKRVVariant number = ReadNumber(**operand);
    if (!number.IsNull()) (*operand)->AsConst()->Value = std::move(number);
    TakeAsShown(*operand);
  }
}

bool IsTruth(const TKRVExprNode& node) { return TypeOf(node) == BaseType::Logical; }

// Whether the node gives truth values, or is NULL or a text that is one, such as 'no'.
bool FitsAmongTruthValues(TKRVExprNode* node) {
  const TKRVExprNodeConst* const constant = node->AsConst();
  if (!constant) return IsTruth(*node);
  TKRVVariant value = constant->Value;
  value.ReadAsTruth();
  return value.IsNull() || value.DataType() == BaseType::Logical;
}

// Adds the node or, instead of a CASE, all that it may give.
void AddResults(TKRVExprNode& node, std::vector<TKRVExprNode*>& results) {
  auto* const choice = dynamic_cast<TKRVExprNodeCase*>(&node);
  if (!choice) return results.push_back(&node);
  choice->ForEachResult([&](size_t child) { AddResults(*choice->Children[child], results); });
}

// A text constant that is a truth value, such as 'no', counts as one beside a truth value, as where it is stored. Each
// may also come from a CASE.
void CountTextsAsTruth(const std::vector<Ptr*>& operands) {
  std::vector<TKRVExprNode*> results;
  for (const Ptr* const operand : operands) AddResults(**operand, results);
  if (std::ranges::none_of(results, [](auto* result) { return IsTruth(*result); })) return;
  // Beside a column of text, it stays what it is.
  const auto isTruth = [](const Ptr* operand) { return IsTruth(**operand); };
  if (!isTruth(operands[0]) && !std::ranges::all_of(std::span(operands).subspan(1), isTruth) &&
      !std::ranges::all_of(results, FitsAmongTruthValues))
    return;
  for (TKRVExprNode* const result : results)
    if (TKRVExprNodeConst* const constant = result->AsConst()) constant->Value.ReadAsTruth();
}

// Beside what lies between two moments, a number of days as in went - came < '00:05', a TIME and a text that is one
// count as a part of a day.
void MatchTime(const Ptr& span, Ptr& time) {
  const BaseType ends = EndsOfSpan(*span);
  if (ends == BaseType::None || IsList(*time)) return;
  ReadTime(*time, ends);
  if (ends == BaseType::Time || TypeOf(*time) != BaseType::Time) return;
  TKRVVariant day;
  day.SetAsDouble(kMillisecondsPerDay);
  time = std::make_unique<TKRVExprNodeArithmetic>(
      TKRVExprOperator::Divide,
      std::make_unique<TKRVExprNodeCast>(AdvancedType::Float, std::move(time), nullptr),
      std::make_unique<TKRVExprNodeConst>(std::move(day)));
}

}  // namespace

const TKRVVariant& TKRVExprNodeShownNumber::GetValue() {
  const TKRVVariant& value = Children[0]->GetValue();
  if (value.IsNull()) return value;
  if (value.DataType() != BaseType::Extended) {
    const double number = value.GetAsDouble();
    if (std::abs(number) < kEndOfSettled && RoundAmount(number) == number) return value;
    if (value.DataType() == BaseType::Float && std::isfinite(number)) {  // quicker than as a text
      if (number != given_) {
        constexpr int kShownDigits = 15;
        char text[32];
        const char* const end =
            std::to_chars(text, std::end(text), number, std::chars_format::general, kShownDigits)
                .ptr;
        std::from_chars(text, end, shown_);
        given_ = number;
      }
      value_.Put(BaseType::Float, shown_);
      return value_;
    }
  }
  value_ = value;
  value_.ConvertToType(BaseType::String);
  value_.SetDataType(BaseType::Float);
  return value_.IsNull() ? value : value_;  // infinity, or an EXTENDED beyond all doubles
}

void MatchOperands(const std::vector<Ptr*>& operands) {
  const std::span others = std::span(operands).subspan(1);
  for (Ptr* const other : others) MatchTime(*operands[0], *other);
  // The first one stays a time if it is compared with others than spans, too.
  const auto isSameSpan = [&](Ptr* other) {
    return EndsOfSpan(**other) == EndsOfSpan(**others.front());
  };
  if (!others.empty() && std::ranges::all_of(others, isSameSpan))
    MatchTime(*others.front(), *operands[0]);
  CountTextsAsTruth(operands);
  CountTextsAsNumbers(operands);
  TakeSpansAsShown(operands);
}

}  // namespace krv
