// Four pixels of 1 to 4 bytes at the start of a 128-bit vector. No byte beyond them is touched.
#pragma once

#include <immintrin.h>

#include <cstdint>

namespace olm {

template <int kBytes>
[[gnu::always_inline]] inline __m128i LoadLane(const uint8_t* from) {
  if constexpr (kBytes == 1) return _mm_loadu_si32(from);
  if constexpr (kBytes == 2) return _mm_loadu_si64(from);
  if constexpr (kBytes == 3)
    return _mm_unpacklo_epi64(_mm_loadu_si64(from), _mm_loadu_si32(from + 8));
  return _mm_loadu_si128(reinterpret_cast<const __m128i_u*>(from));
}

template <int kBytes>
[[gnu::always_inline]] inline void StoreLane(uint8_t* to, __m128i lane) {
  if constexpr (kBytes == 1) _mm_storeu_si32(to, lane);
  if constexpr (kBytes == 2 || kBytes == 3) _mm_storeu_si64(to, lane);
  if constexpr (kBytes == 3) _mm_storeu_si32(to + 8, _mm_srli_si128(lane, 8));
  if constexpr (kBytes == 4) _mm_storeu_si128(reinterpret_cast<__m128i_u*>(to), lane);
}

}  // namespace olm
