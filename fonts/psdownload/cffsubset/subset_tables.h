// The tables of a new CFF font that give each glyph its name, code and font dictionary.
#pragma once

#include <cstdint>
#include <span>

#include "charstring_code.h"

namespace kerjet {

// In the smallest format. `ids` are the glyphs' SIDs or CIDs, that of .notdef first.
Bytes MakeCharset(std::span<const uint16_t> ids);
// `encoding` and `oldSIDs` are in the source's SIDs, `newSIDs` in those of the new font.
Bytes MakeEncoding(std::span<const uint16_t, 256> encoding, std::span<const uint16_t> oldSIDs,
                   std::span<const uint16_t> newSIDs);
Bytes MakeFDSelect(std::span<const uint8_t> dicts);

}  // namespace kerjet
