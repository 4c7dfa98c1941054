/*
 * Pins CRC32 to fixed checksums and compares its implementations with each other. The reference
 * value comes from feeding Crc32ByTables one byte at a time, which also shows that a checksum can
 * be continued from piece to piece.
 */
#include "crc32.h"

#include <gtest/gtest.h>

#include <string_view>
#include <vector>

#include "crc32_paths.h"

namespace krv {
namespace {

std::span<const std::byte> Bytes(std::string_view text) { return std::as_bytes(std::span(text)); }

TEST(Crc32, GivesTheStoredValues) {
  EXPECT_EQ(CRC32(0, Bytes("abc")), 0xCA6598D0);
  EXPECT_EQ(CRC32(0, Bytes("123456789")), 0x2DFD2D88);
  EXPECT_EQ(CRC32(7, {}), 7u);
}

TEST(Crc32, AllPathsAgreeAtEveryLengthAndInPieces) {
  std::vector<std::byte> bytes(4056 + 300);
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<std::byte>(i * i * 31 >> 4);
  const std::span all(bytes);
  // Takes each length from 0 to 300, then steps of 507 up to 3849, so short inputs and leftover
  // tails are covered without trying every long length.
  for (size_t size = 0; size < bytes.size(); size += size < 300 ? 1 : 507) {
    uint32_t bytewise = 0x12345678;
    for (size_t i = 0; i < size; ++i) bytewise = Crc32ByTables(bytewise, all.subspan(i, 1));
    ASSERT_EQ(Crc32ByTables(0x12345678, all.first(size)), bytewise) << size;
    if (__builtin_cpu_supports("pclmul")) {
      ASSERT_EQ(Crc32ByMultiplication(0x12345678, all.first(size)), bytewise) << size;
    }
    if (__builtin_cpu_supports("vpclmulqdq") && __builtin_cpu_supports("avx2")) {
      ASSERT_EQ(Crc32ByWideMultiplication(0x12345678, all.first(size)), bytewise) << size;
    }
  }
}

}  // namespace
}  // namespace krv
