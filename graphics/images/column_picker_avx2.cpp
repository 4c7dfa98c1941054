// The loops of ColumnPicker for processors with AVX2.

#include <algorithm>
#include <cstring>

#include "column_picker.h"

// clang-format off: in this order
#include "begin_avx2.h"
#include "column_loops.h"
// clang-format on

namespace olm {
namespace {

struct Avx2 {
  static constexpr int kPixels = 8;
  using Words = uint32_t __attribute__((vector_size(32)));

  // ColumnPicker leaves images whose rows are shorter than a vector to its own loop.
  struct Part {};
  static Part First(int) { return {}; }
  static Words Load(const uint8_t* from, Part) {
    return Words(_mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(from)));
  }
  static Words Permute(Words a, Words places) {
    return Words(_mm256_permutevar8x32_epi32(__m256i(a), __m256i(places)));
  }
  static Words Permute(Words a, Words b, Words places) {
    return (places & kPixels) != 0 ? Permute(b, places) : Permute(a, places);
  }
};

}  // namespace

void ReadColumnsAvx2(const ColumnPicks& picks, std::span<const int32_t> rows, uint8_t* to,
                     size_t rowBytes) {
  if (picks.pixelBytes == 3)
    ReadColumnsOf<Avx2, 3>(picks, rows, to, rowBytes);
  else
    ReadColumnsOf<Avx2, 4>(picks, rows, to, rowBytes);
}

}  // namespace olm

#include "end_instruction_set.h"
