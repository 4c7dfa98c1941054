// The checksum of pages, BLOB blocks and the password check.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace krv {

// Continues the checksum `crc` over `bytes`; start with 0. The polynomial is that of the usual
// CRC-32, but without the inversions at both ends, so the values differ from those of other
// programs.
uint32_t CRC32(uint32_t crc, std::span<const std::byte> bytes);

}  // namespace krv
