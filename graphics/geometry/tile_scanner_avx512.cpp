// The tile scanner for processors with AVX-512: a tile has 32 rows, two vectors.

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <utility>

#include "tile_scanner.h"

// clang-format off: in this order
#include "begin_avx512.h"
#include "stretch_loops.h"
#include "tile_loops.h"
// clang-format on

namespace olm {
namespace {

struct Avx512 {
  using Vector = int32_t __attribute__((vector_size(64)));
  using Rows = TileRows<Vector, 32>;

  static Vector Above(Vector n) {
    return Vector(_mm512_sllv_epi32(_mm512_set1_epi32(-1), __m512i(n)));
  }
  static bool IsZero(Vector v) { return _mm512_test_epi32_mask(__m512i(v), __m512i(v)) == 0; }
  static int Least(const Rows& rows) {
    return _mm512_reduce_min_epi32(
        __m512i(rows.Joined([](Vector a, Vector b) { return a < b ? a : b; })));
  }
  static int Most(const Rows& rows) {
    return _mm512_reduce_max_epi32(
        __m512i(rows.Joined([](Vector a, Vector b) { return a < b ? b : a; })));
  }
  static Vector Weigh(Vector bits) {
    const __m512i table =
        _mm512_broadcast_i32x4(_mm_load_si128(reinterpret_cast<const __m128i*>(kCoverageOfBits)));
    return Vector(_mm512_shuffle_epi8(table, __m512i(bits)));
  }
  static void PutSums(const Rows& even, const Rows& odd, uint8_t* to, size_t rowBytes) {
    const auto store = [&](__m128i row) {
      _mm_storel_epi64(reinterpret_cast<__m128i*>(to), row);
      to += rowBytes;
    };
    for (int i = 0; i < Rows::kParts; ++i) {
      // First both kinds side by side: two words of each remain.
      const auto a = __m512i(even.part[i]), b = __m512i(odd.part[i]);
      const __m512i pairs =
          _mm512_adds_epu8(_mm512_unpacklo_epi32(a, b), _mm512_unpackhi_epi32(a, b));
      const __m512i sums = _mm512_adds_epu8(pairs, _mm512_shuffle_epi32(pairs, _MM_PERM_BADC));
      const __m512i pixels = _mm512_unpacklo_epi8(sums, _mm512_shuffle_epi32(sums, _MM_PERM_DDBB));
      store(_mm512_castsi512_si128(pixels));
      store(_mm512_extracti32x4_epi32(pixels, 1));
      store(_mm512_extracti32x4_epi32(pixels, 2));
      store(_mm512_extracti32x4_epi32(pixels, 3));
    }
  }
};

}  // namespace

void ScanTilesAvx512(const TileScan& scan, int planes) { TileScanner<Avx512>::Scan(scan, planes); }
void ScanStretchesAvx512(const StretchScan& scan) { StretchScanner<Avx512>::Scan(scan); }

}  // namespace olm

#include "end_instruction_set.h"
