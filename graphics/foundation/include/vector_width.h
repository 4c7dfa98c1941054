// The one place that chooses between versions of a kernel for narrow and for wide vectors. All
// versions give the same bytes.
#pragma once

#include <cstdint>

namespace olm {

enum class VectorWidth : uint8_t {
  Bits128,  // SSE4, which every processor has that the library runs on
  Bits256,  // AVX2
  Bits512,  // AVX-512 with F, BW, DQ and VL
};

VectorWidth WidestVectors();  // of this processor

// The width that kernels use: at first the widest of the processor. Tests change it to compare the
// versions.
extern VectorWidth vectorWidth;

}  // namespace olm
