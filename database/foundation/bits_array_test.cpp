/*
 * Checks the sparse bit set against a plain vector that receives the same random writes and size
 * changes. CheckAgainst visits each bit in ascending order and compares reading, searching in both
 * directions and the conversion between bit number and ordinal. It runs after the writes and again
 * after each change of size. Separate tests cover refused numbers, bits that lie far apart, and
 * the helpers for packed bits.
 */
#include "bits_array.h"

#include <gtest/gtest.h>

#include <random>

#include "expect_error.h"

namespace krv {
namespace {

// Against a plain array of truths.
void CheckAgainst(const std::vector<bool>& wanted, const TKRVBitsArray& bits) {
  ASSERT_EQ(bits.BitCount(), static_cast<int64_t>(wanted.size()));
  int64_t set = 0;
  // The last set bit below n, empty until there is one. Searching backward from n must give it,
  // and searching forward from it must give n.
  std::optional<int64_t> before;
  for (int64_t n = 0; n < bits.BitCount(); ++n) {
    ASSERT_EQ(bits.GetBit(n), wanted[static_cast<size_t>(n)]) << n;
    ASSERT_EQ(bits.FindSetBit(false, n), before) << n;
    if (bits.GetBit(n)) {
      ASSERT_EQ(bits.GetNthSetBitNo(set++), n);
      ASSERT_EQ(bits.FindSetBit(true, before), n);
      before = n;
    }
    ASSERT_EQ(bits.GetSetBitOrdinal(n), set - 1) << n;
  }
  ASSERT_EQ(bits.SetBitCount(), set);
  EXPECT_EQ(bits.FindSetBit(false), before);
}

TEST(BitsArray, CountsAndFindsSetBits) {
  std::mt19937 random(5);
  for (const double density : {0.0005, 0.3, 0.99}) {
    std::bernoulli_distribution isSet(density);
    std::vector<bool> wanted(10000);
    TKRVBitsArray bits;
    bits.SetSize(10000);
    for (int i = 0; i < 20000; ++i) {
      const auto n = static_cast<size_t>(random() % wanted.size());
      wanted[n] = isSet(random);
      bits.SetBit(static_cast<int64_t>(n), wanted[n]);
    }
    CheckAgainst(wanted, bits);
    // 9000 cuts inside the third chunk, 8192 exactly at a chunk's start, and 4000 inside the first
    // chunk.
    for (size_t size : {9000u, 8192u, 4000u}) {
      wanted.resize(size);
      bits.SetSize(static_cast<int64_t>(size));
      CheckAgainst(wanted, bits);
    }
    // Growing from 4000 again must show unset bits, not those that were dropped before.
    wanted.resize(5000);
    bits.SetSize(5000);
    CheckAgainst(wanted, bits);
  }
}

TEST(BitsArray, RefusesNumbersOutside) {
  TKRVBitsArray bits;
  EXPECT_EQ(bits.FindSetBit(true), std::nullopt);
  bits.SetSize(5);
  bits.SetBit(4, true);
  EXPECT_KRV_ERROR(bits.GetNthSetBitNo(1), 10428, "Invalid bit no = 1, number of bits = 1");
  EXPECT_KRV_ERROR(bits.GetBit(-1), 10394, "Invalid bit no = -1");
  EXPECT_KRV_ERROR(bits.SetBit(5, true), 10395, "Invalid bit no = 5, number of bits = 5");
}

TEST(BitsArray, TakesNumbersFarApart) {
  TKRVBitsArray bits;
  bits.SetSize(int64_t{1} << 60);
  const int64_t numbers[] = {3, int64_t{1} << 40, (int64_t{1} << 60) - 1};
  for (int64_t n : numbers) bits.SetBit(n, true);
  EXPECT_EQ(bits.FindSetBit(true, 3), numbers[1]);
  EXPECT_EQ(bits.FindSetBit(false), numbers[2]);
  // The bit asked for is unset and shares its chunk with the last set bit, so only the two lower
  // ones count.
  EXPECT_EQ(bits.GetSetBitOrdinal(numbers[2] - 1), 1);
}

TEST(BitsArray, ReadsPackedBits) {
  std::byte buffer[2] = {};
  SetBitValue(true, 9, buffer);
  // Bit 9 is bit 1 of byte 1, which has the value 2.
  EXPECT_EQ(buffer[1], std::byte{2});
  EXPECT_TRUE(IsBitSet(9, buffer));
  SetBitValue(false, 9, buffer);
  EXPECT_FALSE(IsBitSet(9, buffer));
}

}  // namespace
}  // namespace krv
