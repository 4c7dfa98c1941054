// The sfnt tables that measure a font and its glyphs. Lengths are in font units, y up. A table that
// is absent or too short reads as nothing; none of this throws.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "byte_view.h"
#include "sfnt.h"

namespace kerjet {

struct HeadTable {
  enum MacStyle : uint16_t { kBold = 1, kItalic = 2 };

  int32_t revision;     // 16.16
  uint16_t unitsPerEm;  // never 0
  int16_t xMin, yMin, xMax, yMax;
  uint16_t macStyle;

  static constexpr size_t kSize = 54;

  static std::optional<HeadTable> Read(platform::ByteView table);
  static std::optional<HeadTable> Read(const Sfnt& font) { return Read(font.Table("head"_tag)); }
};

// Distances from the baseline and between lines.
struct LineMetrics {
  int16_t ascender, descender, lineGap;
};

struct Os2Table {
  enum Selection : uint16_t { kItalic = 0x001, kBold = 0x020, kOblique = 0x200 };

  uint16_t weightClass;
  uint16_t widthClass;
  std::array<uint8_t, 10> panose;
  std::string_view vendor;
  uint16_t selection;
  // These are missing from early versions of the table.
  std::optional<LineMetrics> typographic;
  uint32_t codePages = 0;  // the first 32 bits
  int16_t capHeight = 0;

  static std::optional<Os2Table> Read(platform::ByteView table);
  static std::optional<Os2Table> Read(const Sfnt& font) { return Read(font.Table("OS/2"_tag)); }
};

// 0 without a 'maxp' table.
uint16_t SfntGlyphCount(const Sfnt& font);

// Advances and side bearings in one direction: 'hhea' with 'hmtx', or 'vhea' with 'vmtx'.
class AdvanceTable {
 public:
  AdvanceTable() = default;
  AdvanceTable(platform::ByteView header, platform::ByteView metrics);

  bool Empty() const { return longCount_ == 0; }
  // The rest is for tables that aren't empty.
  const LineMetrics& Line() const { return line_; }
  uint16_t Advance(size_t glyph) const;
  int16_t Bearing(size_t glyph) const;  // left or top; 0 past the end of the table
  // True when the glyphs that advance at all don't all advance alike.
  bool IsProportional() const;

 private:
  platform::ByteView metrics_;
  size_t longCount_ = 0;  // of the entries that have an advance of their own
  LineMetrics line_{};
};

// The y of a glyph's vertical origin by a 'VORG' table.
std::optional<int16_t> FindVerticalOrigin(platform::ByteView vorg, uint16_t glyph);

}  // namespace kerjet
