/*
 * Measures and draws single glyphs of a system face for font instances. Both start from
 * GetGDIGlyphMetrics, which finds the glyph's character, sets up the font at the wanted size and
 * computes a pixel box around the origin on the baseline. Render then draws the character into a
 * shared one-bit canvas and copies the rows out. The canvas is overwritten by the next glyph, so
 * nothing may hold on to its pixels.
 */
#include "gdi_face.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "gdi_codes.h"
#include "win_font_cache.h"

namespace kerjet {
namespace {

constexpr SurfaceColor kInk = 0xFFFFFF;  // a set bit, on black

class GlyphBitmapDC {
 public:
  // Makes the bitmap at least that large, and clears its first `rows`.
  void Prepare(int32_t width, int32_t rows) {
    if (width > pixels_.width || rows > pixels_.height) {
      // Neither side ever shrinks: a canvas of 40 by 10 asked for 20 by 30 becomes 40 by 30.
      Replace(std::max(width, pixels_.width), std::max(rows, pixels_.height));
    }
    // Ink of the previous glyph would show through otherwise. Rows below `rows` may stay dirty,
    // since they are not copied.
    std::memset(pixels_.base, 0, pixels_.rowBytes * rows);
  }

  SurfaceContext* Context() const { return context_.get(); }
  const uint8_t* Row(size_t y) const { return pixels_.base + y * pixels_.rowBytes; }

 private:
  void Replace(int32_t width, int32_t rows) {
    // The context keeps its bitmap's pixels alive.
    const std::unique_ptr<SurfaceBitmap, decltype(&SurfaceDeleteBitmap)> bitmap(
        SurfaceNewBitmap(width, rows, 1, nullptr), SurfaceDeleteBitmap);
    SurfaceContext* context = SurfaceNewBitmapContext(bitmap.get(), nullptr);
    // Thrown before any member changes, so the old canvas stays usable.
    if (!context) throw std::bad_alloc();
    context_.reset(context);
    SurfaceGetBitmapPixels(bitmap.get(), &pixels_);
  }

  std::unique_ptr<SurfaceContext, decltype(&SurfaceDeleteContext)> context_{nullptr,
                                                                            SurfaceDeleteContext};
  SurfacePixels pixels_{};
};

constinit EngineLocal<GlyphBitmapDC> glyphBitmapDC;

class GDIFace final : public SystemFace {
 public:
  GDIFace(const KJLogFont& logFont, Ref<GDICodes> codes)
      : logFont_(logFont), codes_(std::move(codes)) {}

  // The size is rounded up to whole pixels.
  GDIFont SetUpGDIFont(Fixed size) const {
    KJLogFont sized = logFont_;
    // The minus applies before the shift, which rounds down: 12.5 becomes -12.5 and then -13.
    sized.height = -size >> 16;
    // A width or angle stored with the face must not distort or turn the glyph, as the box is
    // computed for an upright line.
    sized.width = sized.escapement = sized.orientation = 0;
    return winFontCache->GetFont(sized);
  }

  std::optional<Measures> Measure(uint32_t glyph, Fixed size) override {
    const std::optional<Cell> cell = GetGDIGlyphMetrics(glyph, size);
    if (!cell) return std::nullopt;
    const auto [left, top, right, bottom] = cell->box;
    return Measures{IntToFixed(cell->advance),
                    {IntToFixed(left), IntToFixed(top), IntToFixed(right), IntToFixed(bottom)}};
  }

  bool Render(uint32_t glyph, Fixed size, GlyphBitmap& bitmap) override {
    const std::optional<Cell> cell = GetGDIGlyphMetrics(glyph, size);
    return cell && RenderGlyphWithGDI(*cell, bitmap);
  }

 private:
  // Keeps the font and character that were measured, so that drawing uses exactly the same ones.
  struct Cell {
    GDIFont font;
    uint16_t character;
    int32_t advance;
    SurfaceRect box;  // the line's height by the advance, and the ink that overhangs that
  };

  std::optional<Cell> GetGDIGlyphMetrics(uint32_t glyph, Fixed size) const {
    constexpr uint16_t kNoCharacter = 0xFFFF;  // shows the face's default glyph
    const uint16_t character = codes_->GlyphToGDICode(glyph).value_or(kNoCharacter);
    const GDIFont font = SetUpGDIFont(size);
    SurfacePoint extent;
    SurfaceCharWidths widths;
    SurfaceTextMetrics metrics;
    if (!SurfaceGetTextExtent(font.get(), &character, 1, &extent) ||
        !SurfaceGetCharWidths(font.get(), character, &widths) ||
        !SurfaceGetTextMetrics(font.get(), &metrics)) {
      return std::nullopt;
    }
    // y points down from the baseline, so the top is negative. With ascent 10, ink 12 above and 2
    // below, and a line height of 13, top is -12 and bottom 3. With ink 10 wide starting at -1 and
    // an advance of 8, left is -1 and right 9: a box of 10 by 15.
    const SurfaceRect box = {std::min(widths.before, 0), -std::max(metrics.ascent, widths.above),
                             std::max(widths.before + widths.ink, extent.x),
                             std::max(extent.y - metrics.ascent, widths.below)};
    return Cell{font, character, extent.x, box};
  }

  static bool RenderGlyphWithGDI(const Cell& cell, GlyphBitmap& bitmap) {
    const auto [left, top, right, bottom] = cell.box;
    // An empty box is a success with an empty bitmap, not a failure to draw.
    if (right <= left || bottom <= top) {
      bitmap.Clear();
      return true;
    }
    bitmap.Reset(left, top, right - left, bottom - top);
    GlyphBitmapDC& canvas = *glyphBitmapDC;
    canvas.Prepare(bitmap.width, bitmap.rows);
    // Shifting the origin by (-left, -top) puts the box's corner on the canvas's first pixel. For
    // a box from (-1, -12) the origin lies at (1, 12).
    if (!SurfaceDrawText(canvas.Context(), cell.font.get(), {-left, -top}, &cell.character, 1,
                         nullptr, kInk)) {
      return false;
    }
    // The canvas may be wider than the glyph, so its rows can be further apart and are copied
    // singly. A width of 10 pixels takes 2 bytes.
    for (int32_t y = 0; y < bitmap.rows; ++y) {
      std::memcpy(bitmap.Row(y), canvas.Row(y), (bitmap.width + 7) / 8);
    }
    return true;
  }

  const KJLogFont logFont_;
  const Ref<GDICodes> codes_;
};

}  // namespace

// Answers null when the font has no logical font or the system gives no font for it. The trial at
// size 64 finds that out here, before any glyph is asked for.
Ref<SystemFace> OpenGDIFace(KJFontDict& font) {
  constexpr Fixed kDefaultInstanceSize = IntToFixed(64);
  const std::optional<KJLogFont> logFont = LogFontOf(font);
  if (!logFont) return nullptr;
  Ref<GDIFace> face = MakeRef<GDIFace>(*logFont, GDICodes::Of(font));
  if (!face->SetUpGDIFont(kDefaultInstanceSize)) return nullptr;
  return face;
}

// Even the smallest canvas needs a bitmap and a context, so a lack of memory for them shows at
// once.
void InitGlyphBitmapDC() { glyphBitmapDC->Prepare(1, 1); }

void FreeGlyphBitmapDC() noexcept { glyphBitmapDC.Reset(); }

}  // namespace kerjet
