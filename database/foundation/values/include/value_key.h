// Values as keys of hash tables, for joins, IN, EXISTS, DISTINCT and groups.
//
// The kind of a key says as what two types are compared: a number beside a text as text, a text
// beside a date as a date. Two values are equal exactly when their keys of that kind are.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "typed_value.h"

namespace krv {

enum class TKeyKind : uint8_t {
  None,     // the types can't be compared
  Number,   // of any type, also beside days and truth values
  Amount,   // a FLOAT or EXTENDED beside MONEY
  Text,     // narrow or wide, in a memo or not
  AnyCase,  // text as CompareInAnyCase has it
  Date,
  Time,
  Moment,  // a date with its time
  Truth,
  Bytes,
  FilledBytes,  // zeros at their end don't count
  Utf8          // text beside bytes, which count as the text that they hold
};

TKeyKind GetKeyKind(BaseType type, BaseType other);
inline TKeyKind GetKeyKind(BaseType type) { return GetKeyKind(type, type); }
inline TKeyKind InAnyCase(TKeyKind kind) {
  return kind == TKeyKind::Text ? TKeyKind::AnyCase : kind;
}

// The functions below take values that aren't null. They throw as TKRVVariant::Compare does when a
// value can't become one of that kind, such as a text that is no date.

class TValueKey {
 public:
  // The key is valid until the next call, or until the value changes.
  std::span<const std::byte> Make(const TKRVVariant& value, TKeyKind kind);

 private:
  std::span<const std::byte> MakeText(const TKRVVariant& value);
  std::span<const std::byte> MakeInAnyCase(const TKRVVariant& value);

  std::array<std::byte, 16> number_;
  std::string text_;
};

uint64_t GetKeyHash(const TKRVVariant& value, TKeyKind kind);
uint64_t GetNumberHash(int64_t number);  // of a key of the kind Number

// The hash of several values: combines the hash of those before, 0 at first, with that of the next.
inline uint64_t CombineKeyHashes(uint64_t before, uint64_t next) {
  constexpr uint64_t kOddFactor = 1'000'003;
  return before * kOddFactor + next;
}

// Numbers, dates, times and moments have positions: of two values, the greater one never has the
// lower position.
constexpr bool HasPositions(TKeyKind kind) {
  return IsBetween(TKeyKind::Number, kind, TKeyKind::Amount) ||
         IsBetween(TKeyKind::Date, kind, TKeyKind::Moment);
}
double GetKeyPosition(const TKRVVariant& value, TKeyKind kind);

}  // namespace krv
