// The table has two forms, told apart by the first word:
//
//                      version 0                      version 1
//   header             version (2), count (2)         version (4), count (4)
//   subtable header    version (2), length (2),       length (4), flags (1), format (1),
//                      format (1), flags (1)          tuple (2)
//
// A subtable of format 0 goes on with a count, three search aids, and then for each pair the left
// glyph, the right glyph and the adjustment, 2 bytes each.

#include "kern_table.h"

#include <algorithm>

namespace kerjet {

Vector<KernPair> ReadKernTable(platform::ByteView table) {
  constexpr uint8_t kHorizontal = 0x01, kMinimumOrCrossStream = 0x06;  // flags of version 0
  constexpr uint8_t kVerticalCrossStreamOrVariation = 0xE0;            // of version 1
  constexpr size_t kListHeaderSize = 8, kPairSize = 6;

  Vector<KernPair> pairs;
  if (table.Size() < 8 || table.U16(0) > 1) return pairs;
  const bool wide = table.U16(0) == 1;
  const size_t headerSize = wide ? 8 : 6;
  size_t at = wide ? 8 : 4;
  for (size_t left = wide ? table.U32(4) : table.U16(2);
       left > 0 && table.Has(at, headerSize + kListHeaderSize); --left) {
    const uint8_t format = table.U8(at + (wide ? 5 : 4)), flags = table.U8(at + (wide ? 4 : 5));
    if (format != 0) {
      at += std::max<size_t>(wide ? table.U32(at) : table.U16(at + 2), headerSize);
      continue;
    }
    const bool usable = wide ? !(flags & kVerticalCrossStreamOrVariation)
                             : (flags & (kHorizontal | kMinimumOrCrossStream)) == kHorizontal;
    // The count is used, not the length: 16 bits of length overflow in large subtables.
    size_t count = table.U16(at + headerSize);
    for (at += headerSize + kListHeaderSize; count > 0 && table.Has(at, kPairSize); --count) {
      if (usable) pairs.push_back({table.U16(at), table.U16(at + 2), 1.0f * table.I16(at + 4)});
      at += kPairSize;
    }
  }
  return pairs;
}

}  // namespace kerjet
