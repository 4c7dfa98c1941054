// The tile scanner for every processor: a tile is four vectors.

#include <memory>

#include "tile_loops.h"

namespace olm {
namespace {

struct Sse4 {
  using Vector = int32_t __attribute__((vector_size(16)));

  // Powers of two, by way of the exponent of floating-point numbers.
  static Vector Above(Vector n) {
    const Vector exponent = (n + 127) << 23;
    const __m128i power = _mm_cvttps_epi32(_mm_castsi128_ps(__m128i(exponent)));
    return -Vector(power) & Vector((n & 31) == n);
  }
  static bool IsZero(Vector v) { return _mm_testz_si128(__m128i(v), __m128i(v)); }
  static __m128i Sum(const TileRows<Vector>& rows) {
    const auto add = [](Vector a, Vector b) { return _mm_adds_epu8(__m128i(a), __m128i(b)); };
    return _mm_adds_epu8(add(rows.part[0], rows.part[1]), add(rows.part[2], rows.part[3]));
  }
};

}  // namespace

void ScanTilesSse4(const TileScan& scan, int planes) { TileScanner<Sse4>::Scan(scan, planes); }

}  // namespace olm
