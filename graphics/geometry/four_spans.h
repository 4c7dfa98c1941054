// Anti-aliasing: where the sides of spans lie, supersampled 4 by 4, for four spans at once.
#pragma once

#include <smmintrin.h>

#include <cstdint>

namespace olm {

// The spans of four rows of pixels, or four spans of one row. Each has a start and an end for every
// quarter row: those of span i are in lanes 2i and 2i + 1, so that whatever is asked of the two
// sides of a span is answered for all four at once.
using Lanes = int16_t __attribute__((vector_size(16), aligned(4)));
// The same for sums that may wrap around: lanes of rows that don't count hold any number.
using WrappingLanes = uint16_t __attribute__((vector_size(16), aligned(4)));
inline constexpr Lanes kEnds = {0, -1, 0, -1, 0, -1, 0, -1};

inline Lanes Min(Lanes a, Lanes b) { return Lanes(_mm_min_epi16(__m128i(a), __m128i(b))); }
inline Lanes Max(Lanes a, Lanes b) { return Lanes(_mm_max_epi16(__m128i(a), __m128i(b))); }

struct FourSpans {
  Lanes quarters[4];
  Lanes first, last;  // columns that the side passes through; a span has none behind its last
  // Samples to the right of the side: in its first column, and in all that it passes through. The
  // latter may wrap around, their difference in the last column doesn't.
  Lanes inFirst, inAll;
  // Of sides in one or two columns the coverage there, or there and behind, the second in the upper
  // byte.
  Lanes coverage;
  // In the lane of the start: whether both sides are of that kind and don't share a column.
  Lanes areNarrow;

  FourSpans(Lanes a, Lanes b, Lanes c, Lanes d) : quarters{a, b, c, d} {
    const Lanes furthest = Max(Max(a, b), Max(c, d));
    last = Lanes(WrappingLanes(furthest) + WrappingLanes(kEnds)) >> 2;
    first = Min(Min(Min(a, b), Min(c, d)) >> 2, last);
    const WrappingLanes right = 4 * WrappingLanes(first) + 4;
    const auto inside = [right](Lanes side) {
      return WrappingLanes(Max(Lanes(right - WrappingLanes(side)), Lanes{}));
    };
    const WrappingLanes some = inside(a) + inside(b) + inside(c) + inside(d);
    const WrappingLanes all = 16 * (WrappingLanes(last) + 1) - WrappingLanes(a) - WrappingLanes(b) -
                              WrappingLanes(c) - WrappingLanes(d);
    inFirst = Lanes(some);
    inAll = Lanes(all);

    const auto coverageOf = [](WrappingLanes samples) {
      constexpr WrappingLanes kOfEnds = WrappingLanes(kEnds);
      const WrappingLanes part = (samples ^ kOfEnds) - kOfEnds + (kOfEnds & 16);  // ends: the rest
      return 16 * part - (part >> 4);
    };
    const WrappingLanes isOne = WrappingLanes(first == last);
    coverage = Lanes(coverageOf(some) | coverageOf((isOne & 16) | (~isOne & (all - some))) << 8);
    const __m128i isNarrow = __m128i(WrappingLanes(last) - WrappingLanes(first) < 2);
    const __m128i areApart = __m128i(last < Lanes(_mm_srli_epi32(__m128i(first), 16)));
    areNarrow =
        Lanes(_mm_and_si128(_mm_and_si128(isNarrow, _mm_srli_epi32(isNarrow, 16)), areApart));
  }
};

}  // namespace olm
