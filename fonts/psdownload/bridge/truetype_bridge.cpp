// The bridge for the kinds that are made from a TrueType file's tables, or from the outlines or
// bitmaps that the engine scales.

#include <algorithm>
#include <tuple>
#include <utility>

#include "fdl_support.h"
#include "font_inst.h"
#include "glyph_locations.h"
#include "string_decoder.h"
#include "truetype_record.h"

namespace kerjet {
namespace {

// The lowest and the highest Unicode value that has a glyph; both 0 without any. Special spaces and
// hyphens don't count where they are shown as the usual ones.
std::pair<uint16_t, uint16_t> GetCodeRange(KJFontDict& font) try {
  constexpr uint16_t kLastAscii = 0x7F;
  const Locked decoder = GetStringDecoder(font, GetPredefinedEncoding(KJEncodingUCS2BigEndian));
  const auto glyphOf = [&](uint16_t code) {
    return decoder->Decode(Code::TwoBytes(code).Bytes()).glyph;
  };
  const uint32_t space = glyphOf(' '), hyphen = glyphOf('-');
  std::pair<uint16_t, uint16_t> range;
  for (uint16_t code = 1; code < UINT16_MAX; ++code) {
    const uint32_t glyph = glyphOf(code);
    if (glyph == 0 || (code > kLastAscii && (glyph == space || glyph == hyphen))) continue;
    range = {range.first ? range.first : code, code};
  }
  return range;
} catch (const StatusError&) {
  return {};
} catch (const platform::DamagedData&) {
  return {};
}

class FDLSupportTT final : public FDLSupport, private ScaledGlyphSource {
 public:
  explicit FDLSupportTT(const BridgeRequest& request)
      : FDLSupport(request), font_(request.font, nullptr, nullptr) {
    KJFontDict& font = request.font;
    // A bitmap-only font would print blank pages.
    if (program_ && !program_->HasOutlines()) throw DownloadError(DownloadStatus::NoFont);
    const uint32_t flags = request.options.flags;
    TrueTypeRecord record;
    if (font.technology() == Technology::TrueType) {
      record.file = program_->File();
      record.directoryOffset = font.fontRecord.offset;
    }
    record.glyphCount = GlyphCountOf(font);
    record.source = this;
    record.notdefGlyph = font.GetInt(key::notdefglyphid).value_or(0);
    record.eexec = kind_ == DownloadKind::TrueTypeAsType1 && flags & KJPSOptionEexec;
    record.vertical = flags & KJPSOptionVertical;
    record.dataEexec = request.role.inProcedure;
    if (kind_ == DownloadKind::TrueTypeFile && !program_->Tables().HasTable("OS/2"_tag))
      std::tie(record.firstCode, record.lastCode) = GetCodeRange(font);
    record.outlineless = flags & KJPSOptionNoOutlines;
    if (std::array<Fixed, 4> box; font.GetVal(key::fontbbox, box.data(), sizeof box)) {
      const auto units = [](Fixed ems) {
        return static_cast<int32_t>(
            std::lround(FixedToDouble(ems) * TrueTypeRecord::kOutlineUnits));
      };
      record.fontBBox = {units(box[0]), -units(box[3]), units(box[2]), -units(box[1])};
    }
    CreateDownloadFont(record);
  }

 private:
  // Calls `make` with the font at `units` pixels an em. A damaged glyph stays blank, so that the
  // job goes on without it. False when the font can't be used.
  template <typename Make>
  bool Scale(uint32_t glyph, int32_t units, RasterMode mode, Fixed& advance, Make make) {
    try {
      const FixedMatrix matrix = {IntToFixed(units), 0, 0, IntToFixed(units)};
      const Locked instance = GetFontInst(font_.Font(), &matrix, nullptr, mode);
      try {
        make(*instance);
      } catch (const StatusError&) {
      } catch (const platform::DamagedData&) {
      }
      const GlyphMetrics metrics = MeasureOrNothing([&] { return font_.Metrics(glyph); });
      advance = FixedMulSat(metrics.advance.x, IntToFixed(units));
      return true;
    } catch (const StatusError&) {
      return false;
    }
  }

  bool GetGlyphOutline(uint32_t glyph, GlyphOutline& outline, Fixed& advance) override {
    outline.clear();
    return Scale(glyph, TrueTypeRecord::kOutlineUnits, RasterMode::BiLevel, advance,
                 [&](FontInstanceCache& instance) {
                   instance.GetGlyphOutline(glyph, /*hinted=*/false, /*allowOutlineless=*/true,
                                            outline);
                 });
  }

  bool GetGlyphBitmap(uint32_t glyph, GlyphBitmap& bitmap, Fixed& advance) override {
    bitmap.Clear();
    return Scale(glyph, TrueTypeRecord::kBitmapUnits, RasterMode::BiLevelUnhinted, advance,
                 [&](FontInstanceCache& instance) {
                   const KJGlyphMap* map = instance.MakeGlyphMap(glyph, 0, NibbleOrder::LowFirst);
                   bitmap.Reset(-map->xOffset, -map->yOffset, map->rowBytes * 8, map->rows);
                   std::copy_n(reinterpret_cast<const uint8_t*>(map + 1), bitmap.bits.size(),
                               bitmap.bits.begin());
                 });
  }

  KJFontInst font_;  // tells when the font has been deleted
};

}  // namespace

std::unique_ptr<FDLSupport> NewTrueTypeBridge(const BridgeRequest& request) {
  return std::make_unique<FDLSupportTT>(request);
}

}  // namespace kerjet
