// The tile scanner for processors with AVX2: a tile has 32 rows, four vectors.

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <utility>

#include "tile_scanner.h"

// clang-format off: in this order
#include "begin_avx2.h"
#include "stretch_loops.h"
#include "tile_loops.h"
// clang-format on

namespace olm {
namespace {

struct Avx2 {
  using Vector = int32_t __attribute__((vector_size(32)));
  using Rows = TileRows<Vector, 32>;

  static Vector Above(Vector n) {
    return Vector(_mm256_sllv_epi32(_mm256_set1_epi32(-1), __m256i(n)));
  }
  static bool IsZero(Vector v) { return _mm256_testz_si256(__m256i(v), __m256i(v)); }
  static int Least(const Rows& rows) {
    const auto least = __m256i(rows.Joined([](Vector a, Vector b) { return a < b ? a : b; }));
    return LeastOf(
        _mm_min_epi32(_mm256_castsi256_si128(least), _mm256_extracti128_si256(least, 1)));
  }
  static int Most(const Rows& rows) {
    const auto most = __m256i(rows.Joined([](Vector a, Vector b) { return a < b ? b : a; }));
    return MostOf(_mm_max_epi32(_mm256_castsi256_si128(most), _mm256_extracti128_si256(most, 1)));
  }
  static Vector Weigh(Vector bits) {
    const __m256i table = _mm256_broadcastsi128_si256(
        _mm_load_si128(reinterpret_cast<const __m128i*>(kCoverageOfBits)));
    return Vector(_mm256_shuffle_epi8(table, __m256i(bits)));
  }
  static void PutSums(const Rows& even, const Rows& odd, uint8_t* to, size_t rowBytes) {
    for (int i = 0; i < Rows::kParts; ++i) {
      const auto a = __m256i(even.part[i]), b = __m256i(odd.part[i]);
      const __m256i pairs =
          _mm256_adds_epu8(_mm256_unpacklo_epi32(a, b), _mm256_unpackhi_epi32(a, b));
      const __m256i sums = _mm256_adds_epu8(pairs, _mm256_shuffle_epi32(pairs, 0x4E));
      const __m256i pixels = _mm256_unpacklo_epi8(sums, _mm256_shuffle_epi32(sums, 0xF5));
      for (const __m128i row :
           {_mm256_castsi256_si128(pixels), _mm256_extracti128_si256(pixels, 1)}) {
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to), row);
        to += rowBytes;
      }
    }
  }
};

}  // namespace

void ScanTilesAvx2(const TileScan& scan, int planes) { TileScanner<Avx2>::Scan(scan, planes); }
void ScanStretchesAvx2(const StretchScan& scan) { StretchScanner<Avx2>::Scan(scan); }

}  // namespace olm

#include "end_instruction_set.h"
