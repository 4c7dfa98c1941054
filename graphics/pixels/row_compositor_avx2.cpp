// The kernels of RowCompositor for processors with AVX2.

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>

#include "pixel_lane.h"
#include "row_compositor.h"

// clang-format off: in this order
#include "begin_avx2.h"
#include "composite_kernel.h"
// clang-format on

namespace olm {
namespace {

struct Avx2 {
  static constexpr int kPixels = 8;
  using Words = uint32_t __attribute__((vector_size(32)));
  using Halves = uint16_t __attribute__((vector_size(32)));
  using Numbers = int32_t __attribute__((vector_size(32)));
  using Floats = float __attribute__((vector_size(32)));
  using Part = void;

  template <int kBytes>
  static Words Load(const uint8_t* from) {
    if (kBytes == 4) return Words(_mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(from)));
    if (kBytes == 3)
      return Words(_mm256_set_m128i(_mm_srli_si128(LoadLane<4>(from + 8), 4), LoadLane<4>(from)));
    return Words(_mm256_set_m128i(LoadLane<kBytes>(from + 4 * kBytes), LoadLane<kBytes>(from)));
  }
  template <int kBytes>
  static void Store(uint8_t* to, Words pixels) {
    if (kBytes == 4) return _mm256_storeu_si256(reinterpret_cast<__m256i_u*>(to), __m256i(pixels));
    StoreLane<kBytes>(to, _mm256_castsi256_si128(__m256i(pixels)));
    StoreLane<kBytes>(to + 4 * kBytes, _mm256_extracti128_si256(__m256i(pixels), 1));
  }
  static Words Widen(const uint8_t* bytes) {
    return Words(_mm256_cvtepu8_epi32(LoadLane<2>(bytes)));
  }
  static Words Shuffle(Words bytes, Words places) {
    return Words(_mm256_shuffle_epi8(__m256i(bytes), __m256i(places)));
  }
  static Halves MulHigh(Halves a, Halves b) {
    return Halves(_mm256_mulhi_epu16(__m256i(a), __m256i(b)));
  }
  static bool IsZero(Words a) { return _mm256_testz_si256(__m256i(a), __m256i(a)); }
  static Words PairLow(Words a, Words b) {
    return Words(_mm256_unpacklo_epi8(__m256i(a), __m256i(b)));
  }
  static Words PairHigh(Words a, Words b) {
    return Words(_mm256_unpackhi_epi8(__m256i(a), __m256i(b)));
  }
  static Halves AddProducts(Words a, Words b) {
    return Halves(_mm256_maddubs_epi16(__m256i(a), __m256i(b)));
  }
  static Floats MultiplyAdd(Floats a, Floats b, Floats c) { return a * b + c; }
  static Words Pack(Halves a, Halves b) {
    return Words(_mm256_packus_epi16(__m256i(a), __m256i(b)));
  }
};

}  // namespace

CompositeKernel* Avx2CompositeKernel(int fromBytes, int toBytes, MixRule rule) {
  return ChooseKernel<Avx2>(fromBytes, toBytes, rule);
}

}  // namespace olm

#include "end_instruction_set.h"
