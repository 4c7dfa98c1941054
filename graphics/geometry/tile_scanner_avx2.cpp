// The tile scanner for processors with AVX2: a tile is two vectors. Whatever other files use too
// must be included before the instruction set is switched on.

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <utility>

#include "tile_scanner.h"

#ifdef __clang__
#pragma clang attribute push(__attribute__((target("avx2"))), apply_to = function)
#else
#pragma GCC target("avx2")
#endif
#include "tile_loops.h"

namespace olm {
namespace {

struct Avx2 {
  using Vector = int32_t __attribute__((vector_size(32)));

  static Vector Above(Vector n) {
    return Vector(_mm256_sllv_epi32(_mm256_set1_epi32(-1), __m256i(n)));
  }
  static bool IsZero(Vector v) { return _mm256_testz_si256(__m256i(v), __m256i(v)); }
  static __m128i Sum(const TileRows<Vector>& rows) {
    const __m256i half = _mm256_adds_epu8(__m256i(rows.part[0]), __m256i(rows.part[1]));
    return _mm_adds_epu8(_mm256_castsi256_si128(half), _mm256_extracti128_si256(half, 1));
  }
};

}  // namespace

void ScanTilesAvx2(const TileScan& scan, int planes) { TileScanner<Avx2>::Scan(scan, planes); }

}  // namespace olm

#ifdef __clang__
#pragma clang attribute pop
#endif
