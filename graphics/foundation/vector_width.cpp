#include "vector_width.h"

namespace olm {

VectorWidth WidestVectors() {
  __builtin_cpu_init();  // for calls before the constructors of the compiler's library
  if (!__builtin_cpu_supports("avx2")) return VectorWidth::Bits128;
  const bool has512 = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
                      __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl");
  return has512 ? VectorWidth::Bits512 : VectorWidth::Bits256;
}

VectorWidth vectorWidth = WidestVectors();

}  // namespace olm
