// OLM_WIDE_VECTORS before a function compiles it twice; the loader picks the widest version that
// the processor can run. The alignment keeps short loops as fast wherever the linker puts them.
#pragma once

#if defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define OLM_WIDE_VECTORS [[gnu::target_clones("default", "arch=x86-64-v3"), gnu::aligned(64)]]
#else
#define OLM_WIDE_VECTORS
#endif
