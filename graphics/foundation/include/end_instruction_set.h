// Ends what begin_avx2.h or begin_avx512.h began. GCC does so at the end of the file.
#ifdef __clang__
#pragma clang attribute pop
#endif
