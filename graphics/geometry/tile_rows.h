// The rows of a tile side by side in vectors of any width, and how their bits become pixels. Each source file
// that includes it brings an instruction set: a type `Isa` with
//
//     Rows         TileRows of vectors of int32_t, as many as a band of ShapeLines has then
//     Above(n)     for each row the bits from column n on; none where n isn't a column of the tile
//     IsZero
//     Least, Most  of all rows
//     Weigh        looks up each byte, below 16, in kCoverageOfBits
//     PutSums      adds the four words of each 128-bit part of a tile as bytes, up to 255, and writes
//                  them row by row: in turn one of `even` and one of `odd`
#pragma once

#include <smmintrin.h>

#include <utility>

#include "tile_scanner.h"

namespace olm {

// A number for each row of a tile.
template <typename Vector, int kRows>
struct TileRows {
  static constexpr int kCount = kRows;
  static constexpr int kParts = static_cast<int>(kRows * sizeof(int32_t) / sizeof(Vector));
  using Stored [[gnu::may_alias]] = Vector;
  // Numbers of rows that aren't crossed may leave the range.
  using Wrapping [[gnu::vector_size(sizeof(Vector))]] = uint32_t;

  Vector part[kParts];

  // Written out part by part, since compilers keep what loops index in memory.
  template <typename Operation, typename... Rows>
  static TileRows Each(Operation operation, const Rows&... rows) {
    return [&]<size_t... kPart>(std::index_sequence<kPart...>) {
      return TileRows{{Apply<kPart>(operation, rows...)...}};
    }
    (std::make_index_sequence<kParts>());
  }
  template <size_t kPart, typename Operation, typename... Rows>
  static Vector Apply(Operation& operation, const Rows&... rows) {
    return operation(rows.part[kPart]...);
  }
  static TileRows All(int32_t number) {
    return Each([number] { return Vector{} + number; });
  }
  static TileRows Load(const void* from) {
    const auto* at = static_cast<const Stored*>(from);
    return Each([&at] { return Vector(*at++); });
  }
  static TileRows Read(const void* from) {  // from any address, aligned or not
    struct [[gnu::packed, gnu::may_alias]] Anywhere {
      Vector vector;
    };
    const auto* at = static_cast<const Anywhere*>(from);
    return Each([&at] { return (at++)->vector; });
  }
  void Store(void* to) const {
    auto* at = static_cast<Stored*>(to);
    for (const Vector& vector : part) *at++ = vector;
  }

  // Reduces all parts to one, two at a time.
  template <typename Operation>
  Vector Joined(Operation join) const {
    Vector all = part[0];
    for (int i = 1; i < kParts; ++i) all = join(all, part[i]);
    return all;
  }

  friend TileRows operator+(const TileRows& a, const TileRows& b) {
    return Each([](Vector x, Vector y) { return Vector(Wrapping(x) + Wrapping(y)); }, a, b);
  }
  friend TileRows operator-(const TileRows& a, const TileRows& b) {
    return Each([](Vector x, Vector y) { return Vector(Wrapping(x) - Wrapping(y)); }, a, b);
  }
  friend TileRows operator*(const TileRows& a, const TileRows& b) {
    return Each([](Vector x, Vector y) { return Vector(Wrapping(x) * Wrapping(y)); }, a, b);
  }
  friend TileRows operator&(const TileRows& a, const TileRows& b) {
    return Each([](Vector x, Vector y) { return x & y; }, a, b);
  }
  friend TileRows operator|(const TileRows& a, const TileRows& b) {
    return Each([](Vector x, Vector y) { return x | y; }, a, b);
  }
  friend TileRows operator^(const TileRows& a, const TileRows& b) {
    return Each([](Vector x, Vector y) { return x ^ y; }, a, b);
  }
  friend TileRows operator~(const TileRows& a) {
    return Each([](Vector x) { return ~x; }, a);
  }
  friend TileRows operator<(const TileRows& a, const TileRows& b) {
    return Each([](Vector x, Vector y) { return Vector(x < y); }, a, b);
  }
  friend TileRows operator>>(const TileRows& a, int count) {
    return Each([count](Vector x) { return x >> count; }, a);
  }
  friend TileRows Least(const TileRows& a, const TileRows& b) {
    return Each([](Vector x, Vector y) { return x < y ? x : y; }, a, b);
  }
  friend TileRows Most(const TileRows& a, const TileRows& b) {
    return Each([](Vector x, Vector y) { return x < y ? y : x; }, a, b);
  }
  friend TileRows Choose(const TileRows& where, const TileRows& a, const TileRows& b) {
    return Each([](Vector w, Vector x, Vector y) { return w ? x : y; }, where, a, b);
  }
};

// The numbers of a band's rows.
struct alignas(64) RowNumbers {
  int32_t of[ShapeLines::kMostBandRows];
};
inline constexpr RowNumbers kCounting = [] {
  RowNumbers numbers{};
  for (int i = 0; i < ShapeLines::kMostBandRows; ++i) numbers.of[i] = i;
  return numbers;
}();

inline int LeastOf(__m128i v) {
  v = _mm_min_epi32(v, _mm_shuffle_epi32(v, 0x4E));
  return _mm_cvtsi128_si32(_mm_min_epi32(v, _mm_shuffle_epi32(v, 0xB1)));
}
inline int MostOf(__m128i v) {
  v = _mm_max_epi32(v, _mm_shuffle_epi32(v, 0x4E));
  return _mm_cvtsi128_si32(_mm_max_epi32(v, _mm_shuffle_epi32(v, 0xB1)));
}

// The coverage of each four bits: 16 for each quarter of a pixel that they cover in one of its rows.
alignas(16) inline constexpr uint8_t kCoverageOfBits[16] = {0,  16, 16, 32, 16, 32, 32, 48,
                                                            16, 32, 32, 48, 32, 48, 48, 64};

// The coverage of 8 pixels in each row: 16 for each bit, but 255 for all.
template <typename Isa>
void PutPixels(const typename Isa::Rows& bits, uint8_t* to, size_t rowBytes) {
  using Rows = typename Isa::Rows;
  const Rows fourBits = Rows::All(0x0F0F0F0F);
  const auto weigh = [](auto part) { return Isa::Weigh(part); };
  const Rows even = Rows::Each(weigh, bits & fourBits),
             odd = Rows::Each(weigh, (bits >> 4) & fourBits);
  Isa::PutSums(even, odd, to, rowBytes);
}

}  // namespace olm
