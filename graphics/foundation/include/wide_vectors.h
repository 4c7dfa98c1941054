// InWideVectors<Loop>(arguments...) calls a function whose loops the compiler has made into vector
// code of each width, in the version that `vectorWidth` names. What the loop calls must be inline.
#pragma once

#include "vector_width.h"

// Compilers prefer vectors of 256 bits even for AVX-512, unless told otherwise. Clang takes this
// preference on the command line only.
#ifdef __clang__
#define OLM_PREFER_512_BITS
#else
#define OLM_PREFER_512_BITS ",prefer-vector-width=512"
#endif

namespace olm {

template <auto kLoop, typename = decltype(kLoop)>
struct WideLoop;

// The alignment keeps short loops as fast wherever the linker puts them.
template <auto kLoop, typename Result, typename... Arguments>
struct WideLoop<kLoop, Result (*)(Arguments...)> {
  Result operator()(Arguments... arguments) const {
    switch (vectorWidth) {
      case VectorWidth::Bits512:
        return In512Bits(arguments...);
      case VectorWidth::Bits256:
        return In256Bits(arguments...);
      default:
        return In128Bits(arguments...);
    }
  }

 private:
  [[gnu::noinline, gnu::flatten, gnu::aligned(64)]] static Result In128Bits(
      Arguments... arguments) {
    return kLoop(arguments...);
  }
  [[gnu::noinline, gnu::flatten, gnu::aligned(64), gnu::target("avx2,bmi,bmi2")]] static Result
  In256Bits(Arguments... arguments) {
    return kLoop(arguments...);
  }
  [[gnu::noinline, gnu::flatten, gnu::aligned(64),
    gnu::target("avx512f,avx512bw,avx512dq,avx512vl,bmi,bmi2" OLM_PREFER_512_BITS)]] static Result
  In512Bits(Arguments... arguments) {
    return kLoop(arguments...);
  }
};

template <auto kLoop>
inline constexpr WideLoop<kLoop> InWideVectors;

}  // namespace olm
