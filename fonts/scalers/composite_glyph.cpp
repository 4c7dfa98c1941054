// Counts the parts of each glyph once: its components, and theirs. While a glyph is being counted,
// its entry says "too many", so that a cycle that leads back to it is refused.

#include "composite_glyph.h"

#include <algorithm>
#include <array>
#include <span>

#include "byte_view.h"
#include "engine_memory.h"
#include "glyph_components.h"
#include "scaler_library.h"
#include FT_TRUETYPE_TABLES_H
#include FT_TRUETYPE_TAGS_H

namespace kerjet {
namespace {

using platform::ByteView;

constexpr uint32_t kMostParts = GlyphParts::kMost;
constexpr size_t kLargestComponent = 16;
constexpr size_t kNoData = SIZE_MAX;  // an offset beyond any table

struct OpenGlyph {
  size_t offset;
  Vector<uint16_t> components;
  GlyphParts parts;
};

// Reads a table from `offset` on, up to the size of `room`.
ByteView ReadTable(FT_Face face, FT_ULong table, size_t offset, std::span<FT_Byte> room) {
  FT_ULong size = 0;
  if (FT_Load_Sfnt_Table(face, table, 0, nullptr, &size) || offset >= size) return {};
  size = std::min<FT_ULong>(size - offset, room.size());
  if (FT_Load_Sfnt_Table(face, table, static_cast<FT_Long>(offset), room.data(), &size)) return {};
  return ByteView(room.first(size));
}

// The offset of the glyph's data. An empty glyph has kNoData: in the table, it shares its offset
// with the next glyph.
size_t OffsetOf(FT_Face face, const TT_Header& head, uint32_t glyph) {
  std::array<FT_Byte, 8> room;
  const size_t size = head.Index_To_Loc_Format ? 4 : 2;
  const ByteView entries =
      ReadTable(face, TTAG_loca, size * glyph, std::span(room).first(2 * size));
  const auto entry = [&](size_t at) {
    return size == 4 ? size_t{entries.U32(at)} : 2 * size_t{entries.U16(at)};
  };
  if (!entries.Has(0, size)) return 0;
  const bool isEmpty = entries.Has(size, size) && entry(size) == entry(0);
  return isEmpty ? kNoData : entry(0);
}

// Reads the glyph whose data begins at `offset`, and stops when it has too many components.
OpenGlyph ReadGlyph(FT_Face face, size_t offset) {
  OpenGlyph glyph = {offset, {}, {}};
  std::array<FT_Byte, kGlyphHeaderSize> headerRoom;
  const ByteView header = ReadTable(face, TTAG_glyf, offset, headerRoom);
  if (!header.Has(0, kGlyphHeaderSize) || header.I16(0) >= 0) return glyph;
  std::array<FT_Byte, (kMostParts + 1) * kLargestComponent> room;
  const ByteView list = ReadTable(face, TTAG_glyf, offset + kGlyphHeaderSize, room);
  size_t at = 0;
  for (uint32_t flags = kMoreComponents; flags & kMoreComponents && list.Has(at, 4);
       at += ComponentSize(flags)) {
    flags = list.U16(at);
    glyph.components.push_back(list.U16(at + 2));
    if (flags & kTwoByTwo) {
      const size_t matrix = at + ComponentSize(flags) - 8;  // its second and third number turn
      glyph.parts.areTurned |=
          list.Has(matrix, 8) && (list.U16(matrix + 2) || list.U16(matrix + 4));
    }
    if (glyph.components.size() > kMostParts) break;
  }
  return glyph;
}

}  // namespace

GlyphParts FindParts(FT_Face face, uint32_t glyph, KnownGlyphParts& known) {
  const auto* head = static_cast<const TT_Header*>(FT_Get_Sfnt_Table(face, FT_SFNT_HEAD));
  FT_ULong size = 0;
  if (!head || FT_Load_Sfnt_Table(face, TTAG_glyf, 0, nullptr, &size)) return {};

  Vector<OpenGlyph> open;
  // The parts counted so far. A glyph not met before is put on the stack, and has to be asked for
  // again.
  const auto partsAt = [&](size_t offset) {
    const auto [entry, isNew] = known.try_emplace(offset, GlyphParts{kMostParts + 1});
    if (isNew) open.push_back(ReadGlyph(face, offset));
    return entry->second;
  };
  const size_t root = OffsetOf(face, *head, glyph);
  try {
    partsAt(root);
    while (!open.empty()) {
      const size_t depth = open.size();
      if (open.back().components.empty() || !open.back().parts.AreFew()) {
        GlyphParts& parts = open.back().parts;
        parts.count = std::min(parts.count, kMostParts + 1);
        known[open.back().offset] = parts;
        open.pop_back();
        continue;
      }
      const GlyphParts parts = partsAt(OffsetOf(face, *head, open.back().components.back()));
      if (open.size() != depth) continue;
      open.back().parts.count += 1 + parts.count;
      open.back().parts.areTurned |= parts.areTurned;
      open.back().components.pop_back();
    }
  } catch (...) {
    known.clear();  // some entries weren't complete
    throw;
  }
  return known.at(root);
}

}  // namespace kerjet
