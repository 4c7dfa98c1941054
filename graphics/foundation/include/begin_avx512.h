// From here on code is compiled for processors with AVX-512, up to end_instruction_set.h. Include
// all shared headers before this one: the linker keeps a single copy of an inline function, and an
// AVX-512 copy would crash older processors.
#include <immintrin.h>

#ifdef __clang__
#pragma clang attribute push(__attribute__((target("avx512f,avx512bw,avx512dq,avx512vl"))), \
                             apply_to = function)
#else
// The compiler's own header leaves vectors undefined on purpose, and the compiler warns of it.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#pragma GCC target("avx512f,avx512bw,avx512dq,avx512vl")
#endif
