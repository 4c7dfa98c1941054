// The 'post' table: what a PostScript printer wants to know of a TrueType font.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "byte_view.h"
#include "engine_memory.h"

namespace kerjet {

struct PostHeader {
  int32_t italicAngle;  // degrees, 16.16
  int16_t underlinePosition;
  int16_t underlineThickness;

  static std::optional<PostHeader> Read(platform::ByteView table);
};

// The names by glyph index, pointing into the table or to constants; an empty one where the table
// lacks it. No names at all unless the table is of version 1, 2 or 2.5 and holds its indices.
Vector<std::string_view> ReadPostGlyphNames(platform::ByteView table);

}  // namespace kerjet
