// The kernels of RowCompositor for processors with AVX-512. Whatever other files use too must be
// included before the instruction set is switched on.

#include <immintrin.h>

#include <array>
#include <cstring>

#include "row_compositor.h"

#ifdef __clang__
#pragma clang attribute push(__attribute__((target("avx512f,avx512bw,avx512dq,avx512vl"))), \
                             apply_to = function)
#else
// The compiler's own header leaves vectors undefined on purpose, and the compiler warns of it.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#pragma GCC target("avx512f,avx512bw,avx512dq,avx512vl")
#endif
#include "composite_kernel.h"

namespace olm {
namespace {

struct Avx512 {
  static constexpr int kPixels = 16;
  using Words = uint32_t __attribute__((vector_size(64)));
  using Halves = uint16_t __attribute__((vector_size(64)));

  // Sixteen pixels of n bytes are 4 n words, of which each lane has n.
  template <int kBytes>
  static constexpr __mmask16 kWords = static_cast<__mmask16>((1 << 4 * kBytes) - 1);

  template <int kBytes>
  static Words Load(const uint8_t* from) {
    if constexpr (kBytes == 4) {
      return Words(_mm512_loadu_si512(from));
    } else {
      constexpr int n = kBytes;
      const __m512i places =
          _mm512_setr_epi32(0, 1, 2, 3, n, n + 1, n + 2, n + 3, 2 * n, 2 * n + 1, 2 * n + 2,
                            2 * n + 3, 3 * n, 3 * n + 1, 3 * n + 2, 15);
      return Words(_mm512_permutexvar_epi32(places, _mm512_maskz_loadu_epi32(kWords<n>, from)));
    }
  }
  template <int kBytes>
  static void Store(uint8_t* to, Words pixels) {
    if constexpr (kBytes == 4) {
      _mm512_storeu_si512(to, __m512i(pixels));
    } else {
      static constexpr auto kPlaces = [] {
        std::array<uint32_t, 16> places{};
        for (uint32_t i = 0; i < 4 * kBytes; ++i) places[i] = i / kBytes * 4 + i % kBytes;
        return places;
      }();
      const __m512i packed =
          _mm512_permutexvar_epi32(_mm512_loadu_si512(kPlaces.data()), __m512i(pixels));
      _mm512_mask_storeu_epi32(to, kWords<kBytes>, packed);
    }
  }
  static Words Widen(const uint8_t* bytes) {
    return Words(_mm512_cvtepu8_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i_u*>(bytes))));
  }
  static Words Shuffle(Words bytes, Words places) {
    return Words(_mm512_shuffle_epi8(__m512i(bytes), __m512i(places)));
  }
  static Halves MulHigh(Halves a, Halves b) {
    return Halves(_mm512_mulhi_epu16(__m512i(a), __m512i(b)));
  }
  static bool IsZero(Words a) { return _mm512_test_epi32_mask(__m512i(a), __m512i(a)) == 0; }
  static Words Divide(Words a, Words b) {
    return Words(
        _mm512_cvttps_epi32(_mm512_cvtepi32_ps(__m512i(a)) / _mm512_cvtepi32_ps(__m512i(b))));
  }
};

}  // namespace

CompositeKernel* Avx512CompositeKernel(int fromBytes, int toBytes, MixRule rule) {
  return ChooseKernel<Avx512>(fromBytes, toBytes, rule);
}

}  // namespace olm

#ifdef __clang__
#pragma clang attribute pop
#endif
