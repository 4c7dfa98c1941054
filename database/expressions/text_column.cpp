// Chooses the column type for values joined as text. A column truncates silently, so it is sized
// for the longest text that the values can become; a memo has no limit.

#include <algorithm>

#include "expr_values.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

namespace {

size_t LongestText(TKRVExprNode& node) {
  using enum AdvancedType;
  const AdvancedType type = node.GetDataType();
  switch (type) {
    case Char:
    case String:
    case WideChar:
    case WideString:
    case Bytes:
    case VarBytes:
      return node.GetDataSize();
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
    case Blob:
    case Graphic:
      return kLongestCast;
    case None:
      break;
  }
  throw EKRVException::CreateFmt(errors::TextTypeUnsupported, "Unsupported data type '%s'",
                                 AdvancedTypeToSQLName(type));
}

}  // namespace

AdvancedType GetTextType(std::span<const TKRVExprNode::Ptr> nodes) {
  std::optional<AdvancedType> type;
  for (const TKRVExprNode::Ptr& node : nodes) {
    AdvancedType other = node->GetDataType();
    // Bytes may hold text of any letters.
    if (IsAdvancedBytesType(other)) other = AdvancedType::WideString;
    if (AdvancedTypeToBaseType(other) == BaseType::Blob) other = AdvancedType::WideMemo;
    if (!IsAdvancedStringType(other) && !IsAdvancedBlobType(other)) other = AdvancedType::String;
    type = type ? GetHoldingDataType(*type, other) : other;
    if (type == AdvancedType::None)
      throw EKRVException(errors::ExpressionTypeUnknown, "Cannot determine expression type");
  }
  return *type;
}

size_t GetTextLength(std::span<const TKRVExprNode::Ptr> nodes) {
  size_t length = 0;
  for (const TKRVExprNode::Ptr& node : nodes) length += LongestText(*node);
  return length;
}

void AddTerm(TKRVVariant& value, const TKRVVariant& term) {
  if (!term.IsBlob() && !IsBaseBytesType(term.DataType())) return value.Add(term);
  TKRVVariant text = term;
  text.ReadAsText();
  value.Add(text);
}

int32_t GetCount(const TKRVVariant& value) {
  return static_cast<int32_t>(std::clamp<int64_t>(value.GetAsLargeInt(), 0, INT32_MAX));
}

std::optional<size_t> GetConstantLength(TKRVExprNode& node) {
  if (!node.AsConst()) return {};
  return GetCount(node.GetValue());
}

}  // namespace krv
