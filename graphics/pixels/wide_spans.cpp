#include "wide_spans.h"

#include <bit>
#include <cstring>

#include "alpha_tables.h"
#include "wide_vectors.h"

namespace olm {
namespace {

void MixEach(uint8_t* to, size_t count, uint8_t color, uint8_t alpha) {
  for (size_t i = 0; i < count; ++i) to[i] = MixAlpha(color, to[i], alpha);
}

void RepeatPattern(uint8_t* to, size_t bytes, const uint8_t* pattern) {
  for (; bytes >= kPatternBytes; bytes -= kPatternBytes, to += kPatternBytes)
    std::memcpy(to, pattern, kPatternBytes);
  std::memcpy(to, pattern, bytes);
}

// The two ends of a row are stored wherever they lie, and what is between them by aligned vectors,
// which never cross a cache line. Where the row doesn't begin on a multiple of a word, these begin
// in the middle of one.
void RepeatWord(uint8_t* to, size_t count, uint32_t word, size_t rows, size_t rowBytes) {
  using Vector = uint32_t __attribute__((vector_size(32)));
  const Vector words = Vector{} + word;
  for (; rows > 0; --rows, to += rowBytes) {
    uint8_t* end = to + count * 4;
    const int passed = static_cast<int>(-reinterpret_cast<uintptr_t>(to) % sizeof word);
    const Vector aligned = Vector{} + std::rotr(word, 8 * passed);
    std::memcpy(to, &words, sizeof words);
    std::memcpy(end - sizeof words, &words, sizeof words);
    auto* at =
        reinterpret_cast<Vector*>((reinterpret_cast<uintptr_t>(to) + sizeof words) & -sizeof words);
    auto* last = reinterpret_cast<Vector*>(reinterpret_cast<uintptr_t>(end) & -sizeof words);
    for (; last - at >= 4; at += 4) at[0] = at[1] = at[2] = at[3] = aligned;
    for (; at < last; ++at) *at = aligned;
  }
}

}  // namespace

void MixBytes(uint8_t* to, size_t count, uint8_t color, uint8_t alpha) {
  InWideVectors<MixEach>(to, count, color, alpha);
}
void FillPatterns(uint8_t* to, size_t bytes, const uint8_t* pattern) {
  InWideVectors<RepeatPattern>(to, bytes, pattern);
}
void FillWords(uint8_t* to, size_t count, uint32_t word, size_t rows, size_t rowBytes) {
  InWideVectors<RepeatWord>(to, count, word, rows, rowBytes);
}

}  // namespace olm
