// The glyph descriptions of a TrueType font: its 'glyf' table, indexed by 'loca'.
#pragma once

#include <cstdint>
#include <span>

#include "bit_set.h"
#include "byte_view.h"
#include "metric_tables.h"
#include "sfnt.h"

namespace kerjet {

class GlyphTable {
 public:
  // Throws DownloadError: BadTable without 'head' or 'glyf', ReadFailed when 'loca' is too short.
  // Only the last entry of 'loca' may be missing.
  explicit GlyphTable(const Sfnt& font);

  const HeadTable& Head() const { return head_; }
  bool HasLongOffsets() const { return longOffsets_; }
  uint32_t Count() const { return static_cast<uint32_t>(offsets_.size() - 1); }
  size_t Size() const { return glyf_.Size(); }
  uint32_t Offset(uint32_t glyph) const { return offsets_[glyph]; }
  // Empty also for damaged data, which would make printers abort the page.
  platform::ByteView Data(uint32_t glyph) const;

  // The glyphs that aren't in `known` yet, out of glyph 0, the glyphs `ids` and all their
  // components. They are added to `known`. Ids that the font lacks are ignored. Throws DamagedData.
  Vector<uint32_t> NewGlyphs(std::span<const uint32_t> ids, BitSet& known) const;

 private:
  HeadTable head_;
  bool longOffsets_;
  platform::ByteView glyf_;
  Vector<uint32_t> offsets_;
  Vector<uint32_t> ends_;
};

}  // namespace kerjet
