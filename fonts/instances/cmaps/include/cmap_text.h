// Writes range trees as the blocks of a PostScript CMap resource. The caller frames the resource
// and sends the text to its stream.
#pragma once

#include <cstddef>

#include "engine_memory.h"
#include "range_tree.h"

namespace kerjet {

// Appends "begincodespacerange" blocks. The tree holds the two-byte code space; every lead byte
// that it doesn't use is a one-byte code.
void WriteCodespace(const RangeTree& tree, String& text);

// Appends "begincidrange", "beginbfrange" and "beginbfchar" blocks, and "usefont" where the font
// number changes. The tree's codes have `codeLength` bytes.
void WriteRanges(const RangeTree& tree, size_t codeLength, String& text);

}  // namespace kerjet
