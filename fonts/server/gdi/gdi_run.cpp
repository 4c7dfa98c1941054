// Collect turns the run into characters with places and scales, or refuses it. Draw passes the
// characters to the system: in one call with their distances, if they lie on one line along an
// axis; otherwise one by one.

#include "gdi_run.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <optional>

#include "blank_glyphs.h"
#include "code_pages.h"
#include "gdi_codes.h"
#include "win_font_cache.h"

namespace kerjet {
namespace {

constexpr SurfaceColor kBlack = 0, kWhite = 0xFFFFFF;
constexpr int32_t kQuarterTurn = 900, kHalfTurn = 1800, kFullTurn = 3600;  // tenths of a degree

struct Placement {
  int64_t x, y;  // 16.16, on the device
  Fixed scale;   // that a faux font gives the glyph
};

// Kept from run to run, so that drawing allocates nothing.
struct RunBuffers {
  Vector<uint16_t> characters;
  Vector<Placement> placements;
  Vector<int32_t> advances;
};
constinit EngineLocal<RunBuffers> runBuffers;

bool HasUnequalScales(const FixedMatrix& m) { return std::abs(int64_t{m.a} - m.d) > 1; }

bool SuitsMatrix(const KJFontDict& font, const FixedMatrix& m) {
  const bool isSkewed = std::abs(int64_t{m.b} + m.c) > 1;
  const bool isMirrored = (m.d < 0 && m.a > 0) || (m.a < 0 && m.d > 0);
  if (isSkewed || isMirrored) return false;
  return !HasUnequalScales(m) || ((m.b == 0 || m.c == 0) && font.script == KJScriptRoman &&
                                  font.technology() == Technology::TrueType);
}

bool SuitsSymbolFont(const KJFontDict& font, const FixedMatrix& m) {
  if (font.technology() == Technology::CID) return !IsCJKScript(font.script);
  return font.technology() != Technology::Type1 || (m.b == 0 && m.c == 0 && m.d >= 0);
}

bool SuitsDevice(const KJFontDict& font, SurfaceContext* context, SurfaceColor color) {
  SurfaceInfo info;
  if (!SurfaceGetInfo(context, &info)) return false;
  return font.technology() != Technology::Type1 || info.depth != 1 || color == kBlack ||
         color == kWhite;
}

int32_t RoundToPixel(int64_t value) { return SaturateFixed((value + kFixedOne / 2) >> 16); }

// Nothing when the matrix makes the glyphs vanish, or the system lacks the face.
std::optional<KJLogFont> LogFontForMatrix(KJLogFont font, const FixedMatrix& m) {
  const double size = std::hypot(FixedToDouble(m.b), FixedToDouble(m.d));
  font.height = -int32_t(std::lround(size));
  font.width = font.escapement = font.orientation = 0;
  if (font.height == 0) return std::nullopt;

  if (HasUnequalScales(m)) {
    SurfaceTextMetrics metrics;
    if (!SurfaceGetTextMetrics(winFontCache->GetFont(font).get(), &metrics)) return std::nullopt;
    font.width = RoundToPixel(
        FloatToFixed(metrics.averageWidth * std::abs(FixedToDouble(m.a) / FixedToDouble(m.d))));
    if (font.width == 0) return std::nullopt;
  }

  // On the device y points down, so a positive b turns the text clockwise.
  const double clockwise = std::asin(FixedToDouble(m.b) / size) * kHalfTurn / std::numbers::pi;
  const auto angle = int32_t(std::lround(clockwise));
  font.escapement = font.orientation = -(m.a < 0 ? kHalfTurn - angle : angle);
  return font;
}

class GDIRun {
 public:
  GDIRun(const RunGeometry& geometry, const KJLogFont& face, SurfaceContext* context,
         SurfaceColor color)
      : geometry_(geometry), face_(face), context_(context), color_(color) {}

  // False when a glyph has no character, lies too far out, or is distorted by a faux font.
  bool Collect(GDICodes& codes) {
    buffers_.characters.clear();
    buffers_.placements.clear();
    FauxHandler* faux = geometry_.Font().GetFauxHandler<FauxHandler>();
    for (size_t i = 0; i < geometry_.Glyphs().size(); ++i) {
      if (IsBlank(geometry_.Glyphs()[i])) continue;
      const uint32_t glyph = geometry_.Glyphs()[i].glyph;
      const auto scale = faux ? PlainScale(*faux, glyph) : kFixedOne;
      const auto character = codes.GlyphToGDICode(faux ? faux->FauxGlyphMap(glyph) : glyph);
      const auto [x, y] = geometry_.PlaceOf(i);
      if (!scale || !character || !(std::abs(x) <= INT32_MAX && std::abs(y) <= INT32_MAX)) {
        return false;
      }
      buffers_.characters.push_back(*character);
      buffers_.placements.push_back({int64_t(x * kFixedOne), int64_t(y * kFixedOne), *scale});
    }
    return true;
  }

  bool Draw() {
    if (buffers_.characters.empty()) return true;
    const std::optional<KJLogFont> logFont = LogFontForMatrix(face_, geometry_.Combined());
    const GDIFont font = logFont ? winFontCache->GetFont(*logFont) : nullptr;
    if (!font || !IsTheRunsFont(*font)) return false;
    if (!FindAdvances(logFont->escapement)) return DrawGlyphByGlyph();
    return DrawCharacters(*font, 0, buffers_.characters.size(), buffers_.advances.data());
  }

 private:
  // Nothing unless the handler only scales the glyph, and equally both ways.
  static std::optional<Fixed> PlainScale(FauxHandler& faux, uint32_t glyph) {
    const auto change = faux.FauxGlyphTransform(glyph, nullptr);
    if (!change || change->offset != FixedPoint{}) return std::nullopt;
    const auto [a, b, c, d] = change->matrix;
    return a > 0 && a == d && b == 0 && c == 0 ? std::optional(a) : std::nullopt;
  }

  // Several installed faces may answer to one logical font, a condensed and a normal one for
  // instance. The length of the file tells whether the system chose another than the run's. It must
  // also know every character: the engine finds some by glyph names alone.
  bool IsTheRunsFont(SurfaceFont& font) const {
    const FontRecord& record = geometry_.Font().fontRecord;
    if (record.technology == Technology::System) return true;
    const auto isKnown = [&](uint16_t character) {
      SurfaceCharWidths widths;
      return SurfaceGetCharWidths(&font, character, &widths) && !widths.isMissing;
    };
    return SurfaceGetFontData(&font, 0, nullptr, 0) == record.fileLength &&
           std::ranges::all_of(buffers_.characters, isKnown);
  }

  // The distances in whole pixels, rounded so that the errors don't add up. False unless all glyphs
  // have their own size and follow each other along the escapement, which must be that of an axis.
  bool FindAdvances(int32_t escapement) {
    constexpr SurfacePoint kDirections[] = {{1, 0}, {0, -1}, {-1, 0}, {0, 1}};
    if (escapement % kQuarterTurn != 0) return false;
    const SurfacePoint ahead = kDirections[(escapement + kFullTurn) % kFullTurn / kQuarterTurn];
    const Vector<Placement>& places = buffers_.placements;
    buffers_.advances.assign(places.size(), 0);
    int64_t carry = 0;
    for (size_t i = 0; i < places.size(); ++i) {
      if (places[i].scale != kFixedOne) return false;
      if (i + 1 == places.size()) break;
      const int64_t dx = places[i + 1].x - places[i].x, dy = places[i + 1].y - places[i].y;
      const int64_t along = dx * ahead.x + dy * ahead.y, aside = dx * ahead.y - dy * ahead.x;
      if (along < 0 || aside != 0) return false;
      buffers_.advances[i] = RoundToPixel(along + carry);
      carry += along - int64_t{buffers_.advances[i]} * kFixedOne;
    }
    return true;
  }

  // All fonts are tried first, so that a failure leaves no half of the run behind.
  bool DrawGlyphByGlyph() const {
    return ForEachGlyph([](SurfaceFont&, size_t) { return true; }) &&
           ForEachGlyph([&](SurfaceFont& font, size_t i) { return DrawCharacters(font, i, 1); });
  }

  template <typename Visit>
  bool ForEachGlyph(Visit visit) const {
    GDIFont font;
    for (size_t i = 0; i < buffers_.placements.size(); ++i) {
      const Fixed scale = buffers_.placements[i].scale;
      if (i == 0 || scale != buffers_.placements[i - 1].scale) {
        const auto logFont = LogFontForMatrix(
            face_, ConcatFixedMatrix2x2(geometry_.Combined(), {scale, 0, 0, scale}));
        font = logFont ? winFontCache->GetFont(*logFont) : nullptr;
      }
      if (!font || !visit(*font, i)) return false;
    }
    return true;
  }

  bool DrawCharacters(SurfaceFont& font, size_t first, size_t count,
                      const int32_t* advances = nullptr) const {
    const Placement& start = buffers_.placements[first];
    return SurfaceDrawText(context_, &font, {RoundToPixel(start.x), RoundToPixel(start.y)},
                           &buffers_.characters[first], count, advances, color_);
  }

  const RunGeometry& geometry_;
  const KJLogFont face_;
  SurfaceContext* const context_;
  const SurfaceColor color_;
  RunBuffers& buffers_ = *runBuffers;
};

}  // namespace

bool DrawRunWithGDI(const OLMTextRun& run, const DoubleMatrix& device, DoublePoint origin,
                    SurfaceContext* context, SurfaceColor color) {
  if (run.flags & (OLMRunVertical | OLMRunVerticalShift)) return false;
  if (!device.WithoutTranslation().FitsFixed()) return false;
  RunGeometry geometry(run, device);
  KJFontDict& font = geometry.Font();
  const std::optional<KJLogFont> face = LogFontOf(font);
  if (!face || font.axisCount != 0 || font.Has(kFontSyntheticBold) || geometry.Glyphs().empty() ||
      !SuitsMatrix(font, geometry.Combined()) || !SuitsDevice(font, context, color)) {
    return false;
  }
  const Ref<GDICodes> codes = GDICodes::Of(font);
  if (codes->IsSymbolic() && !SuitsSymbolFont(font, geometry.Combined())) return false;

  geometry.Place(origin);
  GDIRun text(geometry, *face, context, color);
  return text.Collect(*codes) && text.Draw();
}

}  // namespace kerjet
