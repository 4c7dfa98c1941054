// The exported functions for fonts and text.

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

#include "color_rows.h"
#include "objects.h"
#include "surface_font.h"

using namespace surfaces;

namespace {

// Runs the body of an exported function when the font is valid.
template <typename Body>
auto WithFont(SurfaceFont* font, Body body) -> decltype(body()) {
  if (!Handles<SurfaceFont>::IsLive(font)) return decltype(body())();
  return Guarded(body);
}

// Clamps a coordinate: far enough out to be invisible, and near enough for sums not to overflow.
int32_t ToCoordinate(double value) { return int32_t(std::lround(std::clamp(value, -1e9, 1e9))); }

}  // namespace

SurfaceFont* SurfaceNewFont(const SurfaceLogFont* description) {
  if (!description || !description->faceName) return nullptr;
  return Guarded([&] {
    std::shared_ptr<SurfaceFont> font = SurfaceFont::Make(*description);
    return font ? Handles<SurfaceFont>::Add(std::move(font)) : nullptr;
  });
}

void SurfaceDeleteFont(SurfaceFont* font) { Handles<SurfaceFont>::Remove(font); }

int32_t SurfaceGetTextMetrics(SurfaceFont* font, SurfaceTextMetrics* metrics) {
  return WithFont(font, [&] {
    if (!metrics) return 0;
    *metrics = font->metrics;
    return 1;
  });
}

int32_t SurfaceGetTextExtent(SurfaceFont* font, const uint16_t* text, size_t count,
                             SurfacePoint* extent) {
  return WithFont(font, [&] {
    if (!extent || (count > 0 && !text)) return 0;
    double width = 0;
    for (uint16_t character : std::span(text, count)) width += font->GlyphOf(character).advance;
    *extent = {ToCoordinate(width), font->metrics.ascent + font->metrics.descent};
    return 1;
  });
}

int32_t SurfaceGetCharWidths(SurfaceFont* font, uint16_t character, SurfaceCharWidths* widths) {
  return WithFont(font, [&] {
    if (!widths) return 0;
    const FontGlyph& glyph = font->GlyphOf(character);
    const auto [left, top, right, bottom] = glyph.uprightBox;
    *widths = {left, right - left, glyph.advance - right, -top, bottom, glyph.isMissing};
    return 1;
  });
}

int32_t SurfaceDrawText(SurfaceContext* context, SurfaceFont* font, SurfacePoint at,
                        const uint16_t* text, size_t count, const int32_t* advances,
                        SurfaceColor color) {
  if (!Handles<SurfaceFont>::IsLive(font) || (count > 0 && !text)) return 0;
  return WithContext(context, [&] {
    if (!context->device.takesPixels) return 0;
    const SurfacePoint start = context->ToTarget(at);
    ColorRows target(context->Target().pixels);
    const uint32_t value = target.ValueOf(color & kWhite);
    double along = 0;
    for (size_t i = 0; i < count; ++i) {
      const FontGlyph& glyph = font->GlyphOf(text[i]);
      const InkMask& mask = glyph.mask;
      const int32_t originX = ToCoordinate(start.x + along * font->cosine);
      const int32_t originY = ToCoordinate(start.y - along * font->sine);
      const SurfaceRect area = {originX + mask.box.left, originY + mask.box.top,
                                originX + mask.box.right, originY + mask.box.bottom};
      VisitVisibleSpans(*context, area, [&](int y, int left, int right) {
        for (int x = left; x < right; ++x)
          if (mask.ink[mask.IndexOf(x - originX, y - originY)]) target.SetValue(x, y, value);
      });
      along += advances ? advances[i] : glyph.advance;
    }
    return 1;
  });
}

size_t SurfaceGetFontData(SurfaceFont* font, size_t offset, void* buffer, size_t size) {
  return WithFont(font, [&]() -> size_t {
    // FreeType reads a file from memory or, a compressed one for instance, through a procedure.
    const FT_Stream file = font->face->stream;
    if (offset >= file->size) return 0;
    if (!buffer) return file->size - offset;
    size = std::min(size, file->size - offset);
    if (size == 0) return 0;
    if (file->read) return file->read(file, offset, static_cast<unsigned char*>(buffer), size);
    std::memcpy(buffer, file->base + offset, size);
    return size;
  });
}
