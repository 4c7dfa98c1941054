// Vertical writing with CID-keyed Type 42 fonts: half-width characters lie on their side, so a CMap
// takes them from a rotated copy of the CIDFont.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "output_channel.h"
#include "sfnt.h"

namespace kerjet {

// The most CIDs that a CIDMap string holds. The glyphs from this one on lie in a second CIDFont.
inline constexpr uint32_t kCIDsPerFont = 0x7F00;

// The glyphs of the half-width characters, ascending and distinct.
Vector<uint32_t> CollectCIDs(const Sfnt& font);

// Writes the CMap for a composite font whose descendants are the CIDFont and its rotated copy, then
// the same for the second CIDFont.
void WriteVerticalCMap(OutputChannel& channel, std::span<const uint32_t> halfWidthGlyphs,
                       std::string_view baseName, std::string_view name, uint32_t glyphCount);

// `cidFont` is PostScript for the name of the CIDFont that holds the glyph.
void WriteType42Metrics2(OutputChannel& channel, const Sfnt& font, uint32_t glyph,
                         std::string_view cidFont);

}  // namespace kerjet
