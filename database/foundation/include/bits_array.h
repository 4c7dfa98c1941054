// Sets of record and page numbers, and the null bits of records.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

namespace krv {

// Bit N of a packed buffer: the lowest bit of the first byte is bit 0. A set bit in a record's null
// bitmap marks that field null.
inline bool IsBitSet(size_t n, const std::byte* buffer) {
  return (std::to_integer<unsigned>(buffer[n / 8]) >> (n % 8) & 1) != 0;
}
inline void SetBitValue(bool value, size_t n, std::byte* buffer) {
  const std::byte mask{static_cast<unsigned char>(1u << (n % 8))};
  buffer[n / 8] = value ? buffer[n / 8] | mask : buffer[n / 8] & ~mask;
}

// `BitCount` bits with rank and select. Memory goes only to the neighbourhoods of set bits, so the
// numbers can be large and far apart. A bit number out of range throws EKRVException.
class TKRVBitsArray {
 public:
  int64_t BitCount() const { return bitCount_; }
  int64_t SetBitCount() const { return setCount_; }

  void SetSize(int64_t bitCount);  // new bits are clear

  bool GetBit(int64_t n) const;
  void SetBit(int64_t n, bool value);  // quickest for rising numbers

  int64_t GetNthSetBitNo(int64_t ordinal) const;  // counted from 0
  int64_t GetSetBitOrdinal(int64_t n) const;      // set bits up to and with n, minus one

  // The next set bit before or after `from`, which itself doesn't count; without it from either
  // end.
  std::optional<int64_t> FindSetBit(bool forward, std::optional<int64_t> from = {}) const;

 private:
  static constexpr int64_t kChunkBits = 4096;
  struct Chunk {
    int64_t number;          // of the first bit, divided by kChunkBits
    int64_t count = 0;       // of set bits
    mutable int64_t before;  // set bits in earlier chunks; see CountBefore
    std::array<uint64_t, kChunkBits / 64> words{};
  };

  size_t FindChunk(int64_t number) const;  // the first whose number isn't lower
  std::optional<int64_t> FindSetBitFrom(int64_t first) const;
  int64_t CountBefore(size_t chunk) const;
  void Check(int64_t n, int64_t count, int32_t code) const;

  std::vector<Chunk> chunks_;   // in the order of their numbers
  mutable size_t counted_ = 0;  // of how many of them `before` is right
  int64_t bitCount_ = 0;
  int64_t setCount_ = 0;
};

}  // namespace krv
