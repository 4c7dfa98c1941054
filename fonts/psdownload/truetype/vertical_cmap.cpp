/*
 * Finds the glyphs of half-width characters through the font's 'cmap', and writes the PostScript
 * that sets them sideways in vertical text. CollectCIDs yields the list that WriteVerticalCMap
 * splits at kCIDsPerFont, since glyphs from there on belong to another pair of descendant fonts.
 * WriteType42Metrics2 splits the glyph numbers at the same place, so the CIDs in the metrics agree
 * with those in the CMap.
 */
#include "vertical_cmap.h"

#include <algorithm>

#include "cmap_subtable.h"
#include "metric_tables.h"

namespace kerjet {
namespace {

// The CMap operators take at most 100 ranges between begincidrange and endcidrange, so 250 ranges
// are written as 100, 100 and 50.
constexpr size_t kRangesPerGroup = 100;

struct CodeRange {
  uint32_t first, last;
};

struct HalfWidthRange {
  CodeRange unicode;
  uint32_t firstByteCode;
};
constexpr HalfWidthRange kHalfWidthRanges[] = {
    {{0x20, 0x7E}, 0x20}, {{0xFF60, 0xFF9F}, 0x20}, {{0xFFA0, 0xFFDF}, 0xA0}};

constexpr int kMacintosh = 1, kWindows = 3;
constexpr int kRoman = 0;
enum WindowsEncoding { kUnicode = 1, kShiftJIS, kPRC, kBig5, kWansung, kJohab };
// In order of preference. CollectCIDs uses the first one that can be copied and looks no further,
// even if it yields no glyphs.
constexpr CmapIds kPreferredSubtables[] = {
    {kWindows, kUnicode, CmapIds::kAny},  {kMacintosh, kRoman, CmapIds::kAny},
    {kWindows, kShiftJIS, CmapIds::kAny}, {kWindows, kPRC, CmapIds::kAny},
    {kWindows, kBig5, CmapIds::kAny},     {kWindows, kWansung, CmapIds::kAny},
    {kWindows, kJohab, CmapIds::kAny}};

// Maps the codes to the CIDs of the descendant `font`, whose CID 0 is the glyph `firstGlyph`.
void WriteRanges(OutputChannel& channel, std::span<const CodeRange> ranges, int font,
                 uint32_t firstGlyph) {
  if (!ranges.empty()) ChannelFormatLine(channel, "%d usefont", font);
  while (!ranges.empty()) {
    const size_t count = std::min(ranges.size(), kRangesPerGroup);
    ChannelFormatLine(channel, "%d begincidrange", count);
    for (const CodeRange& range : ranges.first(count)) {
      ChannelWriteHex4(channel, static_cast<uint16_t>(range.first));
      ChannelWriteHex4(channel, static_cast<uint16_t>(range.last));
      // Codes are glyph numbers, but CIDs count from the start of their font: with `firstGlyph`
      // 0x7F00, code 0x7F10 becomes CID 16.
      ChannelFormatLine(channel, "%d", range.first - firstGlyph);
    }
    ChannelWriteLine(channel, "endcidrange");
    ranges = ranges.subspan(count);
  }
}

}  // namespace

Vector<uint32_t> CollectCIDs(const Sfnt& font) {
  Vector<uint32_t> glyphs;
  for (CmapIds ids : kPreferredSubtables) {
    const auto subtable = CopyCmapSubtable(font.Table("cmap"_tag), ids);
    if (!subtable) continue;
    const bool isUnicode = ids.platform == kWindows && ids.encoding == kUnicode;
    for (const auto& [unicode, firstByteCode] : kHalfWidthRanges) {
      for (uint32_t code = unicode.first; code <= unicode.last; ++code) {
        // Only the Windows Unicode subtable is asked for the Unicode value; for the others the
        // position in the range is added to `firstByteCode`.
        const uint32_t glyph = subtable->GlyphOf(
            static_cast<uint16_t>(isUnicode ? code : code - unicode.first + firstByteCode));
        if (glyph != 0 && glyph < SfntGlyphCount(font)) glyphs.push_back(glyph);
      }
    }
    break;
  }
  // std::unique drops only neighbours, so the sort has to come first. Characters may share a
  // glyph.
  std::ranges::sort(glyphs);
  glyphs.erase(std::unique(glyphs.begin(), glyphs.end()), glyphs.end());
  return glyphs;
}

void WriteVerticalCMap(OutputChannel& channel, std::span<const uint32_t> halfWidthGlyphs,
                       std::string_view baseName, std::string_view name, uint32_t glyphCount) {
  ChannelFormatLine(channel,
                    "/CIDInit /ProcSet findresource begin 12 dict begin begincmap /%s usecmap",
                    baseName);
  ChannelWriteLine(channel, "/CIDSystemInfo [ 3 dict dup begin /Registry (Quennel) def");
  ChannelWriteLine(channel, " /Ordering (WideIdentity) def /Supplement 0 def end ");
  // The array needs one entry for each descendant font: two, or four once there is a second
  // CIDFont with its rotated copy.
  ChannelWriteLine(channel, glyphCount <= kCIDsPerFont ? " dup] def" : "dup dup dup] def");
  ChannelFormatLine(channel, " /CMapName %s def /CMapVersion 1 def /CMapType 1 def /WMode 1 def",
                    PSName(name));

  Vector<CodeRange> low, second, high;
  for (uint32_t glyph : halfWidthGlyphs)
    (glyph < kCIDsPerFont ? low : high).push_back({glyph, glyph});
  // Within a range only the last byte of the code may vary. As 0x7F00 is a multiple of 256, each
  // step covers exactly one high byte; the last range may run past `glyphCount`.
  for (uint32_t code = kCIDsPerFont; code < glyphCount; code += 256)
    second.push_back({code, code + 255});
  // The matrix turns the glyphs of font 1 a quarter clockwise, and below those of font 3.
  ChannelWriteLine(channel, "1 beginusematrix [0 -1 1 0 0 0] endusematrix");
  if (!high.empty()) ChannelWriteLine(channel, "3 beginusematrix [0 -1 1 0 0 0] endusematrix");
  WriteRanges(channel, low, 1, 0);
  WriteRanges(channel, second, 2, kCIDsPerFont);
  // These codes also lie in the ranges of `second`, so their mapping to font 3 follows that to
  // font 2.
  WriteRanges(channel, high, 3, kCIDsPerFont);
  ChannelWriteLine(channel, "endcmap CMapName currentdict /CMap defineresource pop end end");
}

void WriteType42Metrics2(OutputChannel& channel, const Sfnt& font, uint32_t glyph,
                         std::string_view cidFont) {
  const std::optional<HeadTable> head = HeadTable::Read(font);
  const int em = head ? head->unitsPerEm : 1;
  const AdvanceTable vertical(font.Table("vhea"_tag), font.Table("vmtx"_tag));
  const int advance = vertical.Empty() ? em : vertical.Advance(glyph);
  ChannelFormatLine(
      channel, "%ld [0 %s 0.15 %s] %s T0AddT42Mtx2",
      glyph < kCIDsPerFont ? glyph : glyph - kCIDsPerFont,
      advance == em ? "-1" : FormatText("%ld %ld div", advance, -em),
      vertical.Empty() ? "0.85" : FormatText("%ld %ld div", vertical.Bearing(glyph), em), cidFont);
}

}  // namespace kerjet
