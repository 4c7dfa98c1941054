// From here on code is compiled for processors with AVX2, up to end_instruction_set.h. Whatever
// other files use too must be included before: the linker keeps one copy of an inline function, and
// takes it from anywhere.
#include <immintrin.h>

#ifdef __clang__
#pragma clang attribute push(__attribute__((target("avx2"))), apply_to = function)
#else
#pragma GCC target("avx2")
#endif
