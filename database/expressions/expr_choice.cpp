// Dates, CAST, CASE and ROWNUM.

#include <algorithm>

#include "expr_values.h"
#include "krv_exception.h"

namespace krv {

namespace {

constexpr size_t kDefaultLength = 4096;

// The longest text that a value of that type converts to.
size_t GetTextLength(AdvancedType type, size_t size) {
  using enum AdvancedType;
  if (IsAdvancedStringOrBytesType(type) && type != Guid) return size;
  switch (type) {
    case Byte:
    case AutoIncByte:
      return 3;
    case ShortInt:
    case AutoIncShortInt:
      return 4;
    case Word:
    case AutoIncWord:
    case Logical:
      return 5;
    case SmallInt:
    case AutoIncSmallInt:
      return 6;
    case Cardinal:
    case AutoIncCardinal:
      return 10;
    case Integer:
    case AutoInc:
    case AutoIncInteger:
      return 11;
    case LargeInt:
    case AutoIncLargeInt:
      return 20;
    case Currency:
      return 21;
    case Single:
    case Float:
    case Extended:
    case Date:
    case Time:
    case DateTime:
    case TimeStamp:
      return 26;
    case Guid:
      return 38;
    case Memo:
    case FormattedMemo:
    case WideMemo:
      return kDefaultLength;
    case Blob:
    case Graphic:
      return size;
    default:
      throw EKRVException::CreateFmt(30466, "Unsupported data type '%s'",
                                     AdvancedTypeToSQLName(type));
  }
}

}  // namespace

void CastTo(AdvancedType type, TKRVExprNode::Ptr& node) {
  if (node->Operator == TKRVExprOperator::Cast || node->GetDataType() == type) return;
  node = std::make_unique<TKRVExprNodeCast>(type, std::move(node), nullptr);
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
      const TKRVVariant& text = Children[0]->GetValue();
      if (text.IsNull()) break;
      const TDateTime moment = formatter_.TextToDateTime(text.GetAsString());
      const TKRVTimeStamp stamp = DateTimeToTimeStamp(moment);
      if (stamp.Time == 0) {
        value_.Put(BaseType::Date, stamp.Date);
      } else if (stamp.Date == DateTimeToDate(0)) {
        value_.Put(BaseType::Time, stamp.Time);
      } else {
        value_.Put(BaseType::DateTime, stamp);
      }
      break;
    }
    case TKRVExprOperator::ToString: {
      value_.Clear(BaseType::String);
      const TKRVVariant& moment = Children[0]->GetValue();
      if (!moment.IsNull()) {
        value_.SetAsString(formatter_.DateTimeToText(moment.GetAsDateTime()));
      }
      break;
    }
    default:
      throw EKRVException::CreateFmt(30130, "Unknown operator: '%s'", OperatorToString(Operator));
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
      return AdvancedType::String;
  }
}

size_t TKRVExprNodeDateFunction::GetDataSize() {
  return Operator == TKRVExprOperator::ToString ? formatter_.MaxTextLength() : 0;
}

const TKRVVariant& TKRVExprNodeCast::GetValue() {
  value_ = Children[0]->GetValue();
  value_.ConvertToType(AdvancedTypeToBaseType(type_));
  if (!IsAdvancedStringType(type_) || value_.IsNull()) return value_;
  const size_t maxLength =
      Children.size() > 1 ? std::max(Children[1]->GetValue().GetAsInteger(), 0) : kDefaultLength;
  if (static_cast<size_t>(value_.GetStringLength()) > maxLength) {
    if (value_.IsWideString()) {
      value_.SetAsWideString(value_.GetAsWideString().substr(0, maxLength));
    } else {
      value_.SetAsString(value_.GetAsString().substr(0, maxLength));
    }
  }
  return value_;
}

size_t TKRVExprNodeCast::GetDataSize() {
  if (Children.size() > 1) return std::max(Children[1]->GetValue().GetAsInteger(), 0);
  if (!IsAdvancedStringType(type_)) return 0;
  return GetTextLength(Children[0]->GetDataType(), Children[0]->GetDataSize());
}

const TKRVVariant& TKRVExprNodeCase::GetValue() {
  const size_t end = EndOfWhens();
  const TKRVVariant* input = isSearched_ ? nullptr : &Children[0]->GetValue();
  for (size_t i = FirstWhen(); i < end; i += 2) {
    // Here a null equals a null.
    const bool matches = input ? input->Compare(Children[i]->GetValue(), true) == 0
                               : Children[i]->GetTruth() == TTruth::True;
    if (!matches) continue;
    const TKRVVariant& result = Children[i + 1]->GetValue();
    if (!result.IsNull() || !hasElse_) return result;
    break;
  }
  return hasElse_ ? Children.back()->GetValue() : null_;
}

void TKRVExprNodeCase::ForEachResult(const std::function<void(Ptr&)>& visit) {
  for (size_t i = FirstWhen() + 1; i < EndOfWhens(); i += 2) visit(Children[i]);
  if (hasElse_) visit(Children.back());
}

AdvancedType TKRVExprNodeCase::GetDataType() const {
  AdvancedType type = Children[FirstWhen() + 1]->GetDataType();
  for (size_t i = FirstWhen() + 3; i < EndOfWhens(); i += 2) {
    type = GetCommonAdvancedDataType(type, Children[i]->GetDataType());
  }
  return hasElse_ ? GetCommonAdvancedDataType(type, Children.back()->GetDataType()) : type;
}

size_t TKRVExprNodeCase::GetDataSize() {
  const AdvancedType type = GetDataType();
  size_t size = 0;
  ForEachResult([&](Ptr& result) {
    CastTo(type, result);
    size = std::max(size, result->GetDataSize());
  });
  return size;
}

const TKRVVariant& TKRVExprNodeRowNumber::GetValue() {
  value_.Put(BaseType::Integer, ++count_);
  return value_;
}

}  // namespace krv
