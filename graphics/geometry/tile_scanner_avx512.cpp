// The tile scanner for processors with AVX-512: a tile is one vector. Whatever other files use too
// must be included before the instruction set is switched on.

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <utility>

#include "tile_scanner.h"

#ifdef __clang__
#pragma clang attribute push(__attribute__((target("avx512f,avx512bw,avx512dq,avx512vl"))), \
                             apply_to = function)
#else
// The compiler's own header leaves vectors undefined on purpose, and the compiler warns of it.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#pragma GCC target("avx512f,avx512bw,avx512dq,avx512vl")
#endif
#include "tile_loops.h"

namespace olm {
namespace {

struct Avx512 {
  using Vector = int32_t __attribute__((vector_size(64)));

  static Vector Above(Vector n) {
    return Vector(_mm512_sllv_epi32(_mm512_set1_epi32(-1), __m512i(n)));
  }
  static bool IsZero(Vector v) { return _mm512_test_epi32_mask(__m512i(v), __m512i(v)) == 0; }
  static __m128i Sum(const TileRows<Vector>& rows) {
    const auto whole = __m512i(rows.part[0]);
    const __m256i half =
        _mm256_adds_epu8(_mm512_castsi512_si256(whole), _mm512_extracti64x4_epi64(whole, 1));
    return _mm_adds_epu8(_mm256_castsi256_si128(half), _mm256_extracti128_si256(half, 1));
  }
};

}  // namespace

void ScanTilesAvx512(const TileScan& scan, int planes) { TileScanner<Avx512>::Scan(scan, planes); }

}  // namespace olm

#ifdef __clang__
#pragma clang attribute pop
#endif
