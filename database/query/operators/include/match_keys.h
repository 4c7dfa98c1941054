// Hashes and sort positions of values, by which a join finds candidate pairs of rows.
//
// They only narrow the search: unequal values may have the same numbers, so the join's conditions
// are still evaluated on what is found.
#pragma once

#include <bit>
#include <cstdint>

#include "typed_value.h"

namespace krv {

// Values of one kind compare by what they are, whatever their exact types. Text is narrow or wide,
// in a memo or not, and a date may have a time of day.
enum class TValueKind : uint8_t { None, Number, Text, Date, Time };
TValueKind KindOfValues(BaseType type);

// Both take a value that isn't null, and is logical or of a kind other than None.

// Of two values of one kind, the greater one never has the lower position. Not for text.
double GetMatchPosition(const TKRVVariant& value);
// Equal values of one kind have the same hash.
uint64_t GetMatchHash(const TKRVVariant& value);
// The same of a value other than text, by its position.
inline uint64_t HashMatchPosition(double position) {
  constexpr uint64_t kGoldenRatio = 0x9E3779B97F4A7C15;
  const auto bits = std::bit_cast<uint64_t>(position);
  const uint64_t mixed = (bits ^ bits >> 32) * kGoldenRatio;
  return mixed ^ mixed >> 32;
}

// The hash of several values: that of those before, 0 at first, with that of one more.
inline uint64_t CombineMatchHashes(uint64_t before, uint64_t next) {
  constexpr uint64_t kOddFactor = 1'000'003;
  return before * kOddFactor + next;
}

}  // namespace krv
