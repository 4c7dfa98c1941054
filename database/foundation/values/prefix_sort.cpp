/*
 * Turns record fields into 64-bit numbers whose unsigned order agrees with that of the values, so
 * that a sort can compare these first. Equal prefixes settle the order only for types with
 * IsWholePrefix. For text, GetNextPrefix gives the place from which GetFieldPrefix makes the next
 * one. Prefixes of different types can't be compared with each other.
 */
#include "prefix_sort.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <string_view>

#include "amount.h"
#include "collation.h"
#include "text_search.h"

namespace krv {

namespace {

template <class T>
T Load(const std::byte* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

constexpr uint64_t kTop = uint64_t{1} << 63;

// Maps numbers to prefixes below kTop; 64-bit numbers lose their lowest bit.
uint64_t OrderOfSmall(int64_t value) { return static_cast<uint64_t>(value + (int64_t{1} << 62)); }
// Flipping the sign bit puts negative numbers below the others. The shift keeps the result under
// kTop, but gives 6 and 7 the same prefix.
uint64_t OrderOfLarge(int64_t value) { return (static_cast<uint64_t>(value) ^ kTop) >> 1; }
uint64_t OrderOfFraction(double value) {
  if (std::isnan(value)) return kTop - 1;
  if (value == 0) value = 0;  // of either sign
  const auto bits = std::bit_cast<uint64_t>(value);
  // Negative numbers get all bits inverted, since their bits grow with the distance from zero, and
  // -2.0 must come before -1.0.
  return (bits & kTop ? ~bits : bits | kTop) >> 1;
}

bool IsNarrowText(BaseType type) { return type == BaseType::Char || type == BaseType::String; }

uint64_t OrderOf(BaseType type, const std::byte* field) {
  switch (type) {
    case BaseType::ShortInt:
      return OrderOfSmall(Load<int8_t>(field));
    case BaseType::SmallInt:
      return OrderOfSmall(Load<int16_t>(field));
    case BaseType::Integer:
    case BaseType::Date:
    case BaseType::Time:
      return OrderOfSmall(Load<int32_t>(field));
    case BaseType::LargeInt:
      return OrderOfLarge(Load<int64_t>(field));
    case BaseType::Byte:
      return Load<uint8_t>(field);
    case BaseType::Word:
      return Load<uint16_t>(field);
    case BaseType::Cardinal:
      return Load<uint32_t>(field);
    case BaseType::Single:
      return OrderOfFraction(Load<float>(field));
    case BaseType::Float:
      return OrderOfFraction(Load<double>(field));
    case BaseType::Currency:
      return OrderOfFraction(LoadAmount(field));
    case BaseType::DateTime:
      return OrderOfLarge(int64_t{Load<int32_t>(field)} << 32 | Load<uint32_t>(field + 4));
    default:
      return 0;
  }
}

}  // namespace

uint64_t GetFieldPrefix(BaseType type, const std::byte* field, size_t size, size_t from) {
  if (IsBaseWideStringType(type))
    return GetWideTextPrefix(field, GetWideTextSize(field, size), from);
  if (!IsNarrowText(type)) return OrderOf(type, field);
  const auto* const text = reinterpret_cast<const char*>(field);
  const std::string_view whole(text, strnlen(text, size));
  // A text that ends before `from` counts as empty here; substr would throw for a place behind its
  // end.
  return GetTextPrefix(whole.substr(std::min(from, whole.size())));
}

size_t GetNextPrefix(BaseType type, size_t size, size_t from) {
  const bool isWide = IsBaseWideStringType(type);
  const size_t next = from + (isWide ? kWideTextPrefixLetters : kTextPrefixLetters);
  // 0 means that there is no further prefix. `from` counts characters but `size` bytes, of which a
  // wide character takes two.
  return (isWide || IsNarrowText(type)) && next < (isWide ? size / 2 : size) ? next : 0;
}

// LARGEINT and DATETIME are missing here because their prefixes lack the lowest bit.
bool IsWholePrefix(BaseType type) {
  switch (type) {
    case BaseType::ShortInt:
    case BaseType::SmallInt:
    case BaseType::Integer:
    case BaseType::Date:
    case BaseType::Time:
    case BaseType::Byte:
    case BaseType::Word:
    case BaseType::Cardinal:
      return true;
    default:
      return false;
  }
}

}  // namespace krv
