/*
 * Orders values, both as the raw bytes of fields and as variants, and gives equal fractions equal
 * bytes. GetFieldComparator picks one function for a base type, which can then run over fields of
 * that type without looking at the type again. TKRVVariant::Compare takes pairs of one kind
 * directly; most others are converted to their common type and compared again in it.
 * CompareInAnyCase builds on Compare and gives unequal wide texts a second test. Types without an
 * order and pairs without a common type throw instead of counting as different.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <string>
#include <string_view>
#include <type_traits>

#include "amount.h"
#include "collation.h"
#include "field_order.h"
#include "native_errors.h"
#include "typed_value.h"
#include "value_conversion.h"

namespace krv {

namespace {

// The numbers are copied out, since a field may start at an address to which T isn't aligned. The
// size goes unused but belongs to the signature that the comparators share.
template <class T>
int CompareNumbers(const std::byte* left, const std::byte* right, size_t) {
  T a, b;
  std::memcpy(&a, left, sizeof a);
  std::memcpy(&b, right, sizeof b);
  return OrderNumbers(a, b);
}

int CompareAmounts(const std::byte* left, const std::byte* right, size_t) {
  return OrderNumbers(LoadAmount(left), LoadAmount(right));
}

int CompareExtended(const std::byte* left, const std::byte* right, size_t) {
  return OrderNumbers(LoadExtended(left), LoadExtended(right));
}

int CompareTruths(const std::byte* left, const std::byte* right, size_t) {
  constexpr std::byte kZero{0};
  // Either byte can make a value true, so 1 and 0xFFFF are equal. False comes before true.
  const bool a = left[0] != kZero || left[1] != kZero;
  const bool b = right[0] != kZero || right[1] != kZero;
  return a - b;
}

template <bool kIgnoreCase>
int CompareNarrow(const std::byte* left, const std::byte* right, size_t size) {
  return CompareText({reinterpret_cast<const char*>(left), size},
                     {reinterpret_cast<const char*>(right), size}, kIgnoreCase);
}

template <bool kIgnoreCase>
int CompareWide(const std::byte* left, const std::byte* right, size_t size) {
  return CompareWideText(left, size, right, size, kIgnoreCase);
}

template <bool kIgnoreCase>
int CompareWideByNumbers(const std::byte* left, const std::byte* right, size_t size) {
  return CompareWideTextByNumbers(left, right, size, kIgnoreCase);
}

// Takes the whole field with any zeros at its end, whereas CompareAsBytes leaves the padding out.
int CompareBytes(const std::byte* left, const std::byte* right, size_t size) {
  return std::memcmp(left, right, size);
}

EKRVException NoOrder(BaseType type) {
  return EKRVException::CreateFmt(errors::TypeWithoutOrder, "Unknown DataType: '%s'",
                                  BaseTypeToSQLName(type));
}

// Two values of bytes are compared as they are, but without the zeros that pad a field of fixed
// length. Beside text, bytes are compared as the text that they hold.
int CompareAsBytes(const TKRVVariant& left, const TKRVVariant& right) {
  const BaseType type = left.DataType(), other = right.DataType();
  const bool areBytes = HoldsBytes(type) && HoldsBytes(other);
  const bool isFilledUp = IsBaseBytesType(type) || IsBaseBytesType(other);
  // Room for text that ReadUtf8 may have to build. It must last until both views have been
  // compared.
  std::string rooms[2];
  const auto bytesOf = [=](const TKRVVariant& value, std::string& room) {
    if (!areBytes) return ReadUtf8(value, room);
    const auto data = value.Data();
    const std::string_view bytes(reinterpret_cast<const char*>(data.data()), data.size());
    // With nothing but zeros, find_last_not_of returns npos, and npos + 1 is 0, which gives an
    // empty view. The bytes 41 00 00 thus equal a single 41.
    return isFilledUp ? bytes.substr(0, bytes.find_last_not_of('\0') + 1) : bytes;
  };
  return bytesOf(left, rooms[0]).compare(bytesOf(right, rooms[1]));
}

// Two texts, both narrow or both wide, of which the shorter may be the beginning of the longer.
int CompareTexts(const TKRVVariant& left, const TKRVVariant& right, bool ignoreCase, bool partial) {
  if (left.HasWideText()) {
    auto a = left.WideText(), b = right.WideText();
    // The order matters: b is cut to the length that a has just been given. An empty text counts
    // as the beginning of any other and equals it here.
    if (partial) a = a.first(std::min(a.size(), b.size())), b = b.first(a.size());
    return CompareWideText(a.data(), a.size(), b.data(), b.size(), ignoreCase);
  }
  const std::string_view a = left.Text(), b = right.Text();
  const size_t most = partial ? std::min(a.size(), b.size()) : std::string_view::npos;
  return CompareText(a.substr(0, most), b.substr(0, most), ignoreCase);
}

template <class T>
void UnifyNumber(std::byte* field) {
  T number;
  std::memcpy(&number, field, sizeof number);
  // True for negative zero as well, which so gets the bytes of zero. NaNs have many bit patterns
  // and are brought to a single one below.
  if (number == 0) number = 0;
  if (std::isnan(number)) number = std::numeric_limits<T>::quiet_NaN();
  std::memcpy(field, &number, sizeof number);
}

}  // namespace

void UnifyFraction(BaseType type, std::byte* field) {
  switch (type) {
    case BaseType::Single:
      return UnifyNumber<float>(field);
    case BaseType::Float:
      return UnifyNumber<double>(field);
    case BaseType::Currency: {
      const double amount = LoadAmount(field);
      // Written back as LoadAmount reads it, so that fields which CompareAmounts finds equal have
      // equal bytes, too.
      std::memcpy(field, &amount, sizeof amount);
      return UnifyNumber<double>(field);
    }
    case BaseType::Extended: {
      constexpr size_t kExtendedSize = 10;
      const long double number = LoadExtended(field);
      if (number != 0 && !std::isnan(number)) return;
      const long double unified = number == 0 ? 0 : std::numeric_limits<long double>::quiet_NaN();
      // The field has only ten bytes. A long double can take more room in memory, and copying all
      // of it would write past the end.
      std::memcpy(field, &unified, kExtendedSize);
      return;
    }
    default:
      return;
  }
}

FieldComparator GetFieldComparator(BaseType type, bool ignoreCase) {
  switch (type) {
    case BaseType::Char:
    case BaseType::String:
      return ignoreCase ? CompareNarrow<true> : CompareNarrow<false>;
    case BaseType::WideChar:
    case BaseType::WideString:
      return ignoreCase ? CompareWide<true> : CompareWide<false>;
    case BaseType::ShortInt:
      return CompareNumbers<int8_t>;
    case BaseType::SmallInt:
      return CompareNumbers<int16_t>;
    case BaseType::Integer:
    case BaseType::Date:
    case BaseType::Time:
      return CompareNumbers<int32_t>;
    case BaseType::LargeInt:
      return CompareNumbers<int64_t>;
    case BaseType::Byte:
      return CompareNumbers<uint8_t>;
    case BaseType::Word:
      return CompareNumbers<uint16_t>;
    case BaseType::Cardinal:
      return CompareNumbers<uint32_t>;
    case BaseType::Single:
      return CompareNumbers<float>;
    case BaseType::Float:
      return CompareNumbers<double>;
    case BaseType::Currency:
      return CompareAmounts;
    case BaseType::Extended:
      return CompareExtended;
    case BaseType::DateTime:
      return CompareNumbers<TKRVTimeStamp>;
    case BaseType::Logical:
      return CompareTruths;
    case BaseType::Bytes:
    case BaseType::VarBytes:
      return CompareBytes;
    // Listed without a default, so that a compiler can warn when a new type is missing from the
    // switch.
    case BaseType::None:
    case BaseType::Blob:
    case BaseType::Memo:
    case BaseType::WideMemo:
      break;
  }
  throw NoOrder(type);
}

FieldComparator GetOlderTextComparator(bool ignoreCase) {
  return ignoreCase ? CompareWideByNumbers<true> : CompareWideByNumbers<false>;
}

int TKRVVariant::Compare(const TKRVVariant& other, bool ignoreCase, bool partial) const {
  // Null comes before all other values, and two nulls are equal. With a null on the left alone,
  // this is 0 - 1 = -1.
  if (null_ || other.null_) return other.null_ - null_;

  const auto isWhole = [](BaseType type) {
    return IsBetween(BaseType::ShortInt, type, BaseType::Cardinal);
  };
  // Whole types of different sizes meet as 64-bit integers, which hold the full range of Cardinal
  // as well as negative numbers.
  if (isWhole(type_) && isWhole(other.type_))
    return OrderNumbers(ReadInteger(*this), ReadInteger(other));

  if ((HasNarrowText() && other.HasNarrowText()) || (HasWideText() && other.HasWideText()))
    return CompareTexts(*this, other, ignoreCase, partial);
  if (type_ == other.type_) {
    // Has to come before the field comparator, which throws for a Blob and would count the padding
    // of Bytes.
    if (HoldsBytes(type_)) return CompareAsBytes(*this, other);
    return GetFieldComparator(type_, ignoreCase)(Bytes(), other.Bytes(), size_);
  }

  const BaseType common = GetCommonBaseDataType(type_, other.type_, true);
  if (common == BaseType::None) {
    throw EKRVException::CreateFmt(errors::TypesNotComparable,
                                   "Cannot compare Incompatible DataTypes: '%s' and '%s'",
                                   BaseTypeToSQLName(type_), BaseTypeToSQLName(other.type_));
  }
  if (common == BaseType::Blob) return CompareAsBytes(*this, other);
  if (common == BaseType::Currency) return OrderNumbers(ReadAmount(*this), ReadAmount(other));
  // Both sides have the same type after the conversion, so the inner call ends in one of the
  // branches above and doesn't convert again.
  return ConvertValue(*this, common, TPurpose::Operand)
      .Compare(ConvertValue(other, common, TPurpose::Operand), ignoreCase, partial);
}

int TKRVVariant::CompareInAnyCase(const TKRVVariant& other, bool partial) const {
  const int order = Compare(other, true, partial);
  const auto isWide = [](const TKRVVariant& value) {
    return value.IsWideString() || value.DataType() == BaseType::WideMemo;
  };
  // Only an unequal pair with wide text on at least one side goes on to the second test, which can
  // turn the order into 0 but not reverse it.
  if (order == 0 || null_ || other.null_ || !(isWide(*this) || isWide(other))) return order;
  if (!IsWideString() || !other.IsWideString()) {
    if (!IsBaseStringType(GetCommonBaseDataType(type_, other.type_, true))) return order;
    // With both sides wide, the inner call skips this branch and reaches the test of the bytes
    // below.
    return ConvertValue(*this, BaseType::WideString)
        .CompareInAnyCase(ConvertValue(other, BaseType::WideString), partial);
  }
  auto a = Data(), b = other.Data();
  // Data counts the two bytes of the closing zero, which must go before beginnings are compared.
  // For "ab" with 6 bytes and "abcd" with 10, 6 - 2 leaves 4 bytes of each.
  if (partial) a = a.first(std::min(a.size(), b.size()) - 2), b = b.first(a.size());
  return IsSameInAnyCase(a.data(), a.size(), b.data(), b.size()) ? 0 : order;
}

}  // namespace krv
