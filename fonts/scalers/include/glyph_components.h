// The data of a composite glyph in a TrueType font. After the number of its contours, which is
// negative, and its box, each component has
//
//   size  content
//      2  flags
//      2  glyph index
//    2|4  position
//    0-8  scale or matrix
#pragma once

#include <cstddef>
#include <cstdint>

namespace kerjet {

inline constexpr size_t kGlyphHeaderSize = 10;  // of any glyph

enum ComponentFlag : uint16_t {
  kWordArguments = 0x01,
  kOneScale = 0x08,
  kMoreComponents = 0x20,
  kTwoScales = 0x40,
  kTwoByTwo = 0x80,
};

constexpr size_t ComponentSize(uint32_t flags) {
  const size_t transform = flags & kOneScale    ? 2
                           : flags & kTwoScales ? 4
                           : flags & kTwoByTwo  ? 8
                                                : 0;
  return 4 + (flags & kWordArguments ? 4 : 2) + transform;
}

struct GlyphParts {
  uint32_t count = 0;
  bool areTurned = false;  // some are rotated; FreeType scales them first

  // Whether the count is plausible for an undamaged glyph.
  bool AreFew() const { return count <= kMost; }
  static constexpr uint32_t kMost = 1000;
};

}  // namespace kerjet
