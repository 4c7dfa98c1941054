#include "composite_glyph.h"

#include <array>

#include "engine_memory.h"
#include "glyph_components.h"
#include "scaler_library.h"
#include FT_TRUETYPE_TABLES_H
#include FT_TRUETYPE_TAGS_H

namespace kerjet {
namespace {

constexpr size_t kMostParts = 1000;

// A big-endian number, or 0 beyond the table's end.
template <size_t kSize>
uint32_t NumberAt(FT_Face face, FT_ULong table, size_t offset) {
  std::array<FT_Byte, kSize> bytes;
  FT_ULong size = kSize;
  if (FT_Load_Sfnt_Table(face, table, static_cast<FT_Long>(offset), bytes.data(), &size)) return 0;
  uint32_t number = 0;
  for (FT_Byte byte : bytes) number = number << 8 | byte;
  return number;
}

}  // namespace

bool HasFewParts(FT_Face face, uint32_t glyph) {
  const auto* head = static_cast<const TT_Header*>(FT_Get_Sfnt_Table(face, FT_SFNT_HEAD));
  FT_ULong size = 0;
  if (!head || FT_Load_Sfnt_Table(face, TTAG_glyf, 0, nullptr, &size)) return true;
  size_t parts = 0;
  Vector<uint32_t> open;
  for (uint32_t part = glyph;; part = open.back(), open.pop_back()) {
    size_t at = head->Index_To_Loc_Format ? NumberAt<4>(face, TTAG_loca, 4 * size_t{part})
                                          : 2 * NumberAt<2>(face, TTAG_loca, 2 * size_t{part});
    const bool isComposed = NumberAt<2>(face, TTAG_glyf, at) & 0x8000;
    at += kGlyphHeaderSize;
    for (uint32_t flags = kMoreComponents; isComposed && flags & kMoreComponents;
         at += ComponentSize(flags)) {
      if (++parts > kMostParts) return false;
      const uint32_t component = NumberAt<4>(face, TTAG_glyf, at);
      flags = component >> 16;
      open.push_back(component & 0xFFFF);
    }
    if (open.empty()) return true;
  }
}

}  // namespace kerjet
