// Pair kerning, as the 'kern' table and the metrics files of Type 1 fonts have it.
#pragma once

#include <cstdint>

#include "byte_view.h"
#include "engine_memory.h"

namespace kerjet {

struct KernPair {
  uint16_t left, right;  // glyph ids
  float adjustment;      // of the distance between them, in font units
};

// The pairs of the horizontal subtables of format 0, as far as the table holds them. A pair may
// occur in several subtables; its adjustments add up.
Vector<KernPair> ReadKernTable(platform::ByteView table);

}  // namespace kerjet
