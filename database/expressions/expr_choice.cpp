// Dates, CAST, CASE and ROWNUM.

#include <algorithm>

#include "compared_operands.h"
#include "expr_values.h"
#include "field_definitions.h"
#include "integer_field.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

namespace {

bool IsNullConstant(const TKRVExprNode& node) {
  const auto* constant = dynamic_cast<const TKRVExprNodeConst*>(&node);
  return constant && constant->Value.IsNull();
}

}  // namespace

void CastTo(AdvancedType type, TKRVExprNode::Ptr& node) {
  if (node->GetDataType() == type) return;
  const BaseType base = AdvancedTypeToBaseType(type);
  TKRVExprNodeConst* const constant = node->AsConst();
  if (constant && constant->Value.IsNumeric() && IsBaseNumericType(base))
    return constant->Value.ConvertToType(base, TPurpose::Mixture);
  node = std::make_unique<TKRVExprNodeCast>(type, std::move(node), nullptr, TPurpose::Mixture);
}

const TKRVVariant& TKRVExprNodeDateFunction::GetValue() {
  switch (Operator) {
    case TKRVExprOperator::Now:
      value_.Put(BaseType::DateTime, CurrentTimeStamp());
      break;
    case TKRVExprOperator::CurrentDate:
      value_.Put(BaseType::Date, CurrentTimeStamp().Date);
      break;
    case TKRVExprOperator::CurrentTime:
      value_.Put(BaseType::Time, CurrentTimeStamp().Time);
      break;
    case TKRVExprOperator::ToDate: {
      value_.Clear(BaseType::DateTime);
      TKRVVariant room;
      const TKRVVariant& text = AsText(Children[0]->GetValue(), room);
      if (text.IsNull()) break;
      const TKRVTimeStamp moment = formatter_.TextToMoment(text.GetAsString());
      const AdvancedType type = formatter_.ResultType();
      if (type == AdvancedType::Date) {
        value_.Put(BaseType::Date, moment.Date);
      } else if (type == AdvancedType::Time) {
        value_.Put(BaseType::Time, moment.Time);
      } else {
        value_.Put(BaseType::DateTime, moment);
      }
      break;
    }
    case TKRVExprOperator::ToString: {
      value_.Clear(AdvancedTypeToBaseType(formatter_.TextType()));
      TKRVVariant moment = Children[0]->GetValue();
      if (moment.IsNull()) break;
      // A number is the difference of two times or moments: format it as a time.
      if (moment.IsNumeric() && formatter_.ResultType() == AdvancedType::Time)
        moment.ConvertToType(BaseType::Time);
      value_.SetAsString(formatter_.DateTimeToText(moment.GetAsDateTime()));
      break;
    }
    default:
      throw EKRVException::CreateFmt(errors::ChoiceOperatorUnknown, "Unknown operator: '%s'",
                                     OperatorToString(Operator));
  }
  return value_;
}

AdvancedType TKRVExprNodeDateFunction::GetDataType() const {
  switch (Operator) {
    case TKRVExprOperator::Now:
      return AdvancedType::DateTime;
    case TKRVExprOperator::CurrentDate:
      return AdvancedType::Date;
    case TKRVExprOperator::CurrentTime:
      return AdvancedType::Time;
    case TKRVExprOperator::ToDate:
      return formatter_.ResultType();
    default:
      return formatter_.TextType();
  }
}

size_t TKRVExprNodeDateFunction::GetDataSize() {
  return Operator == TKRVExprOperator::ToString ? formatter_.MaxTextLength() : 0;
}

const TKRVVariant& TKRVExprNodeCast::GetValue() {
  value_ = Children[0]->GetValue();
  // A memo takes the bytes of a BLOB as they are.
  const bool keepsBytes = value_.IsBlob() && IsAdvancedBlobType(type_);
  if (HoldsBytes(value_.DataType()) && !keepsBytes) value_.ReadAsText();
  value_.ConvertToType(AdvancedTypeToBaseType(type_), purpose_);
  if (!IsAdvancedStringType(type_) || value_.IsNull()) return value_;
  const size_t maxLength =
      Children.size() > 1 ? static_cast<size_t>(GetCount(Children[1]->GetValue())) : kLongestCast;
  if (static_cast<size_t>(value_.GetStringLength()) > maxLength) {
    if (value_.IsWideString()) {
      value_.SetAsWideString(value_.GetAsWideString().substr(0, maxLength));
    } else {
      value_.SetAsNarrowText(value_.GetAsNarrowText().substr(0, maxLength));
    }
  }
  return value_;
}

size_t TKRVExprNodeCast::GetDataSize() {
  if (!IsAdvancedStringType(type_)) return 0;
  if (Children.size() > 1) {
    if (const auto length = GetConstantLength(*Children[1])) {
      if (*length <= static_cast<size_t>(kMaxFieldLength)) return *length;
      throw EKRVException::CreateFmt(errors::FieldLengthInvalid,
                                     "Invalid length of a CAST to text: %d", *length);
    }
  }
  return GetTextLength({&Children[0], 1});
}

// A text that is made a number is one: CAST is how to say that it is meant.
TValueFacts TKRVExprNodeCast::GetFacts() const {
  TValueFacts facts = Children[0]->GetFacts();
  facts.IsJoinedByPlus = false;
  return facts;
}

void TKRVExprNodeCase::Bind(const TKRVScope& scope) {
  TKRVExprNode::Bind(scope);
  // Whole numbers among fractions are fractions, too, and divide as such.
  if (const BaseType type = TypeOf(*this); IsBaseNumericType(type) && !IsIntegerType(type)) {
    ForEachResult([&](size_t child) {
      if (IsIntegerType(TypeOf(*Children[child])))
        CastTo(BaseTypeToAdvancedType(type), Children[child]);
    });
  }
  if (isSearched_) return;
  std::vector<Ptr*> compared = {&Children[0]};
  for (size_t i = FirstWhen(); i < EndOfWhens(); i += 2) compared.push_back(&Children[i]);
  MatchOperands(compared);
}

const TKRVVariant& TKRVExprNodeCase::GetValue() {
  const size_t end = EndOfWhens();
  const TKRVVariant* input = isSearched_ ? nullptr : &Children[0]->GetValue();
  for (size_t i = FirstWhen(); i < end; i += 2) {
    // In a simple CASE, a null equals a null.
    const bool matches = input ? input->CompareInAnyCase(Children[i]->GetValue()) == 0
                               : Children[i]->GetTruth() == TTruth::True;
    if (matches) return Children[i + 1]->GetValue();
  }
  return hasElse_ ? Children.back()->GetValue() : null_;
}

void TKRVExprNodeCase::ForEachResult(const std::function<void(size_t)>& visit) const {
  for (size_t i = FirstWhen() + 1; i < EndOfWhens(); i += 2) visit(i);
  if (hasElse_) visit(Children.size() - 1);
}

// A NULL fits into every type.
AdvancedType TKRVExprNodeCase::GetDataType() const {
  std::optional<AdvancedType> type;
  ForEachResult([&](size_t child) {
    if (IsNullConstant(*Children[child])) return;
    const AdvancedType other = Children[child]->GetDataType();
    type = type && *type != other ? GetHoldingDataType(*type, other) : other;
    if (type == AdvancedType::None)
      throw EKRVException(errors::ExpressionTypeUnknown, "Cannot determine expression type");
  });
  return type.value_or(AdvancedType::Integer);
}

TValueFacts TKRVExprNodeCase::GetFacts() const {
  TValueFacts facts;
  ForEachResult([&](size_t child) { facts.Add(Children[child]->GetFacts()); });
  facts.IsJoinedByPlus = false;  // digits are meant, as when it fills up a month for y + '0' + m
  return facts;
}

size_t TKRVExprNodeCase::GetDataSize() {
  const AdvancedType type = GetDataType();
  size_t size = 0;
  ForEachResult([&](size_t child) {
    CastTo(type, Children[child]);
    size = std::max(size, Children[child]->GetDataSize());
  });
  return size;
}

const TKRVVariant& TKRVExprNodeRowNumber::GetValue() {
  value_.Put(BaseType::Integer, ++count_);
  return value_;
}

}  // namespace krv
