// Common functions of the writers of sfnt data. The format of the directory is in tables/sfnt.cpp.
#pragma once

#include <cstdint>
#include <span>

#include "charstring_code.h"

namespace kerjet {

inline constexpr uint32_t kTrueTypeVersion = 0x00010000;

// The size of a directory, which is also the offset of the entry with index `entries`.
constexpr size_t DirectorySize(size_t entries) { return 12 + 16 * entries; }

constexpr size_t PaddedSize(size_t size) { return (size + 3) & ~size_t{3}; }

// The sum of big-endian 32-bit words, the last one filled with zeros.
inline uint32_t TableChecksum(std::span<const uint8_t> table) {
  uint32_t sum = 0;
  for (size_t i = 0; i < table.size(); ++i) sum += uint32_t{table[i]} << (24 - i % 4 * 8);
  return sum;
}

inline void PutDirectoryEntry(Bytes& out, uint32_t tag, std::span<const uint8_t> table,
                              size_t offset) {
  for (size_t field : {size_t{tag}, size_t{TableChecksum(table)}, offset, table.size()})
    PutOffset(out, field, 4);
}

inline void PutPaddedTable(Bytes& out, std::span<const uint8_t> table) {
  PutBytes(out, table);
  out.resize(PaddedSize(out.size()));
}

}  // namespace kerjet
