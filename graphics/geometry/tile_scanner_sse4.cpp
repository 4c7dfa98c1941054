// The tile scanner for every processor: a tile has 16 rows, four vectors.

#include <memory>

#include "stretch_loops.h"
#include "tile_loops.h"

namespace olm {
namespace {

struct Sse4 {
  using Vector = int32_t __attribute__((vector_size(16)));
  using Rows = TileRows<Vector, 16>;

  // Computes powers of two through the exponent of floating-point numbers.
  static Vector Above(Vector n) {
    const Vector exponent = (n + 127) << 23;
    const __m128i power = _mm_cvttps_epi32(_mm_castsi128_ps(__m128i(exponent)));
    return Vector(_mm_sub_epi32(_mm_setzero_si128(), power)) & Vector((n & 31) == n);
  }
  static bool IsZero(Vector v) { return _mm_testz_si128(__m128i(v), __m128i(v)); }
  static int Least(const Rows& rows) {
    return LeastOf(__m128i(rows.Joined([](Vector a, Vector b) { return a < b ? a : b; })));
  }
  static int Most(const Rows& rows) {
    return MostOf(__m128i(rows.Joined([](Vector a, Vector b) { return a < b ? b : a; })));
  }
  static Vector Weigh(Vector bits) {
    const __m128i table = _mm_load_si128(reinterpret_cast<const __m128i*>(kCoverageOfBits));
    return Vector(_mm_shuffle_epi8(table, __m128i(bits)));
  }
  static void PutSums(const Rows& even, const Rows& odd, uint8_t* to, size_t rowBytes) {
    for (int i = 0; i < Rows::kParts; ++i, to += rowBytes) {
      const auto a = __m128i(even.part[i]), b = __m128i(odd.part[i]);
      const __m128i pairs = _mm_adds_epu8(_mm_unpacklo_epi32(a, b), _mm_unpackhi_epi32(a, b));
      const __m128i sums = _mm_adds_epu8(pairs, _mm_shuffle_epi32(pairs, 0x4E));
      _mm_storel_epi64(reinterpret_cast<__m128i*>(to),
                       _mm_unpacklo_epi8(sums, _mm_shuffle_epi32(sums, 0xF5)));
    }
  }
};

}  // namespace

void ScanTilesSse4(const TileScan& scan, int planes) { TileScanner<Sse4>::Scan(scan, planes); }
void ScanStretchesSse4(const StretchScan& scan) { StretchScanner<Sse4>::Scan(scan); }

}  // namespace olm
