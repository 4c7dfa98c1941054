// The loops of ColumnPicker for processors with AVX-512.

#include <algorithm>
#include <cstring>

#include "column_picker.h"

// clang-format off: in this order
#include "begin_avx512.h"
#include "column_loops.h"
// clang-format on

namespace olm {
namespace {

struct Avx512 {
  static constexpr int kPixels = 16;
  using Words = uint32_t __attribute__((vector_size(64)));

  using Part = __mmask64;
  static Part First(int bytes) { return bytes == 64 ? ~Part{0} : (Part{1} << bytes) - 1; }
  static Words Load(const uint8_t* from, Part part) {
    return Words(_mm512_maskz_loadu_epi8(part, from));
  }
  static Words Permute(Words a, Words places) {
    return Words(_mm512_permutexvar_epi32(__m512i(places), __m512i(a)));
  }
  static Words Permute(Words a, Words b, Words places) {
    return Words(_mm512_permutex2var_epi32(__m512i(a), __m512i(places), __m512i(b)));
  }
};

}  // namespace

void ReadColumnsAvx512(const ColumnPicks& picks, std::span<const int32_t> rows, uint8_t* to,
                       size_t rowBytes) {
  if (picks.pixelBytes == 3)
    ReadColumnsOf<Avx512, 3>(picks, rows, to, rowBytes);
  else
    ReadColumnsOf<Avx512, 4>(picks, rows, to, rowBytes);
}

}  // namespace olm

#include "end_instruction_set.h"
