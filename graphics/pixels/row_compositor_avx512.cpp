// The kernels of RowCompositor for processors with AVX-512.

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>

#include "pixel_lane.h"
#include "row_compositor.h"

// clang-format off: in this order
#include "begin_avx512.h"
#include "composite_kernel.h"
// clang-format on

namespace olm {
namespace {

struct Avx512 {
  static constexpr int kPixels = 16;
  using Words = uint32_t __attribute__((vector_size(64)));
  using Halves = uint16_t __attribute__((vector_size(64)));
  using Numbers = int32_t __attribute__((vector_size(64)));
  using Floats = float __attribute__((vector_size(64)));

  struct Part {
    explicit Part(int count) : count(count) {}
    __mmask64 Bytes(int ofPixel) const { return ~uint64_t{0} >> (64 - count * ofPixel); }
    int count;
  };

  static __m256i LoadTwoLanes(const uint8_t* from) {
    return _mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(from));
  }
  // Sixteen pixels of n bytes are 4 n words, of which each lane has n.
  template <int kBytes>
  static Words Load(const uint8_t* from) {
    __m512i packed;
    if constexpr (kBytes == 1) packed = _mm512_castsi128_si512(LoadLane<4>(from));
    if constexpr (kBytes == 2 || kBytes == 3) packed = _mm512_castsi256_si512(LoadTwoLanes(from));
    if constexpr (kBytes == 3) packed = _mm512_inserti32x4(packed, LoadLane<4>(from + 32), 2);
    if constexpr (kBytes == 4) packed = _mm512_loadu_si512(from);
    return ToLanes<kBytes>(packed);
  }
  template <int kBytes>
  static Words Load(const uint8_t* from, Part part) {
    return ToLanes<kBytes>(_mm512_maskz_loadu_epi8(part.Bytes(kBytes), from));
  }
  template <int n>
  static Words ToLanes(__m512i packed) {
    if constexpr (n == 4) return Words(packed);
    const __m512i places = _mm512_setr_epi32(0, 1, 2, 3, n, n + 1, n + 2, n + 3, 2 * n, 2 * n + 1,
                                             2 * n + 2, 2 * n + 3, 3 * n, 3 * n + 1, 3 * n + 2, 15);
    return Words(_mm512_permutexvar_epi32(places, packed));
  }
  // Doesn't store by a mask: reading the next vector would then wait for bytes that the mask leaves
  // out.
  template <int kBytes>
  static void Store(uint8_t* to, Words pixels) {
    const __m512i packed = FromLanes<kBytes>(pixels);
    if constexpr (kBytes == 1) StoreLane<4>(to, _mm512_castsi512_si128(packed));
    if constexpr (kBytes == 2 || kBytes == 3)
      _mm256_storeu_si256(reinterpret_cast<__m256i_u*>(to), _mm512_castsi512_si256(packed));
    if constexpr (kBytes == 3) StoreLane<4>(to + 32, _mm512_extracti32x4_epi32(packed, 2));
    if constexpr (kBytes == 4) _mm512_storeu_si512(to, packed);
  }
  template <int kBytes>
  static void Store(uint8_t* to, Words pixels, Part part) {
    _mm512_mask_storeu_epi8(to, part.Bytes(kBytes), FromLanes<kBytes>(pixels));
  }
  template <int kBytes>
  static __m512i FromLanes(Words pixels) {
    if constexpr (kBytes == 4) return __m512i(pixels);
    static constexpr auto kPlaces = [] {
      std::array<uint32_t, 16> places{};
      for (uint32_t i = 0; i < 4 * kBytes; ++i) places[i] = i / kBytes * 4 + i % kBytes;
      return places;
    }();
    return _mm512_permutexvar_epi32(_mm512_loadu_si512(kPlaces.data()), __m512i(pixels));
  }
  static Words Widen(const uint8_t* bytes) {
    return Words(_mm512_cvtepu8_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i_u*>(bytes))));
  }
  static Words Widen(const uint8_t* bytes, Part part) {
    const auto pixels = static_cast<__mmask16>(part.Bytes(1));
    return Words(_mm512_cvtepu8_epi32(_mm_maskz_loadu_epi8(pixels, bytes)));
  }
  static Words Shuffle(Words bytes, Words places) {
    return Words(_mm512_shuffle_epi8(__m512i(bytes), __m512i(places)));
  }
  static Halves MulHigh(Halves a, Halves b) {
    return Halves(_mm512_mulhi_epu16(__m512i(a), __m512i(b)));
  }
  static bool IsZero(Words a) { return _mm512_test_epi32_mask(__m512i(a), __m512i(a)) == 0; }
  static Words PairLow(Words a, Words b) {
    return Words(_mm512_unpacklo_epi8(__m512i(a), __m512i(b)));
  }
  static Words PairHigh(Words a, Words b) {
    return Words(_mm512_unpackhi_epi8(__m512i(a), __m512i(b)));
  }
  static Halves AddProducts(Words a, Words b) {
    return Halves(_mm512_maddubs_epi16(__m512i(a), __m512i(b)));
  }
  static Floats MultiplyAdd(Floats a, Floats b, Floats c) {
    return Floats(_mm512_fmadd_ps(__m512(a), __m512(b), __m512(c)));
  }
  static Words Pack(Halves a, Halves b) {
    return Words(_mm512_packus_epi16(__m512i(a), __m512i(b)));
  }
};

}  // namespace

CompositeKernel* Avx512CompositeKernel(int fromBytes, int toBytes, MixRule rule) {
  return ChooseKernel<Avx512>(fromBytes, toBytes, rule);
}

}  // namespace olm

#include "end_instruction_set.h"
