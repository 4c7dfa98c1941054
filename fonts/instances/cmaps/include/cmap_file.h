// Reads PostScript CMap resources. No PostScript is executed. Entries that the reader can't use are
// skipped; it fails only for a file that isn't a CMap.
#pragma once

#include <optional>
#include <string_view>

#include "byte_view.h"
#include "engine_memory.h"
#include "long_codes.h"
#include "range_tree.h"

namespace kerjet {

// The texts point into the file; those that the file lacks are empty.
struct CMapHeader {
  std::string_view name;
  std::string_view registry;
  std::string_view ordering;
  std::string_view useCMap;
};

// Reads up to the first block of ranges. Nothing unless "begincmap" and a name come before it.
std::optional<CMapHeader> ReadCMapHeader(platform::ByteView file);

struct CMapTrees : Allocated {
  RangeTree codeSpace;  // its two-byte ranges
  RangeTree oneByteMap;
  RangeTree twoByteMap;
  RangeTree oneByteNotdef{RangeTree::Numbering::OneValuePerRange};
  RangeTree twoByteNotdef{RangeTree::Numbering::OneValuePerRange};
  LongCodes longCodes;
  bool vertical = false;
};

// Adds the file's ranges, each with the "usefont" number in force, to `trees`. False when the file
// holds neither a CMap nor a rearranged font, or ends before "endcmap" or "endrearrangedfont".
bool LoadCMapFile(platform::ByteView file, CMapTrees& trees);

}  // namespace kerjet
