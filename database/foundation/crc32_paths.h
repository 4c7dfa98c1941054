// The table and carry-less-multiplication implementations of CRC32, declared separately for their
// tests.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace krv {

uint32_t Crc32ByTables(uint32_t crc, std::span<const std::byte> bytes);

// Only where the processor multiplies without carries ("pclmul").
uint32_t Crc32ByMultiplication(uint32_t crc, std::span<const std::byte> bytes);

// Only where the processor does two carry-less multiplications at once ("vpclmulqdq" and "avx2").
uint32_t Crc32ByWideMultiplication(uint32_t crc, std::span<const std::byte> bytes);

}  // namespace krv
