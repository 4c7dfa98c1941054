// From here on code is compiled for processors with AVX2, up to end_instruction_set.h. Include all
// shared headers before this one: the linker keeps a single copy of an inline function, and an AVX2
// copy would crash older processors.
#include <immintrin.h>

#ifdef __clang__
#pragma clang attribute push(__attribute__((target("avx2"))), apply_to = function)
#else
#pragma GCC target("avx2")
#endif
