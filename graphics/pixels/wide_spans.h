// Vectorised fills and blends of long spans of one colour.
#pragma once

#include <cstddef>
#include <cstdint>

namespace olm {

// Bytes that repeat with every pixel of 1, 2, 3 or 4 bytes repeat with this length too.
inline constexpr size_t kPatternBytes = 96;

void MixBytes(uint8_t* to, size_t count, uint8_t color, uint8_t alpha);
void FillPatterns(uint8_t* to, size_t bytes, const uint8_t* pattern);
// Rows of at least 8 words.
void FillWords(uint8_t* to, size_t count, uint32_t word, size_t rows = 1, size_t rowBytes = 0);

}  // namespace olm
