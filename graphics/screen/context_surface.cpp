/*
 * Lends the pixels of an attached context to a painter, in place or through a copy that is written
 * back, and finds the dither brushes for displays of few colours. Attach comes first, as drawing
 * works on the context it stores. Each Open is then paired with a Close, which is when a copy
 * reaches the context. The colours gathered by the constructor decide, through HasFormatOf, which
 * way Open goes. The copy, the clip and the palette to restore are kept as members, so one object
 * serves one fill at a time.
 */
#include "context_surface.h"

#include <algorithm>

#include "display_brushes.h"
#include "screen_palette.h"

namespace olm {

ContextSurface::ContextSurface(const PixelFormat& format, bool isPrinter)
    : format_(format), hasPalette_(format.palette), isPrinter_(isPrinter) {
  format_.palette = nullptr;  // the device's, which may be replaced
  if (hasPalette_) {
    const SurfacePalette& table = DefaultColorTable(format.bitsPerPixel);
    colors_.assign(table.colors, table.colors + table.count);
  } else if (format.bitsPerPixel <= 8) {
    // Without a palette, the pixel values are a ramp of grays. With 4 bits, value 5 is 5 * 255 /
    // 15 = 85, or 170 if the format is inverted. Deeper formats leave colors_ empty.
    const int most = (1 << format.bitsPerPixel) - 1;
    for (int value = 0; value <= most; ++value) {
      const int gray = (format.inverted ? most - value : value) * 255 / most;
      colors_.push_back(MakeColor(gray, gray, gray));
    }
  }
}

// ---- The context ----

void ContextSurface::Attach(SurfaceContext* context) {
  // The context attached before must get its own palette back before context_ is overwritten.
  Detach();
  context_ = context;
  SurfaceInfo info;
  isDisplay_ = SurfaceGetInfo(context, &info) && info.device.technology == SurfaceDisplay;
  if (!isDisplay_ || !hasPalette_) return;
  previousPalette_ = SurfaceSelectPalette(context, &DefaultColorTable(format_.bitsPerPixel));
  SurfaceRealizePalette(context);
}

SurfaceContext* ContextSurface::Detach() noexcept {
  // Assigning an empty vector gives the memory back, which clear() wouldn't do.
  copy_ = Vector<uint8_t>();
  // The exchange makes a second Detach harmless, as the destructor calls it again. The palette has
  // to be restored while context_ is still set.
  if (std::exchange(isDisplay_, false) && hasPalette_)
    SurfaceSelectPalette(context_, previousPalette_);
  return std::exchange(context_, nullptr);
}

Rect16 ContextSurface::Visible() const {
  SurfaceMapping mapping;
  if (!SurfaceMapPixels(context_, &mapping)) return {};
  const SurfaceRect& visible = mapping.visible;
  return ToRect16({visible.left, visible.top, visible.right, visible.bottom});
}

namespace {

RunRef RunOf(std::span<const SurfaceRect> rects) {
  // Halves the list until single rectangles are left, then joins the halves, which keeps the
  // recursion shallow. The list must not be empty, since half of nothing is nothing and the
  // recursion would not end; Clip passes at least two.
  if (rects.size() == 1)
    return NewRectRun(ToRect16({rects[0].left, rects[0].top, rects[0].right, rects[0].bottom}));
  const size_t half = rects.size() / 2;
  return RunUnion(*RunOf(rects.first(half)), *RunOf(rects.subspan(half)));
}

bool AreSame(const SurfaceRect& a, const SurfaceRect& b) {
  return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}

}  // namespace

const IRasterPaint& ContextSurface::Clip() {
  static const IRasterPaint kNone;
  SurfaceMapping mapping;
  if (!SurfaceMapPixels(context_, &mapping) || mapping.clipCount < 2) return kNone;
  Vector<SurfaceRect> rects;
  // The clip's rectangles count from the corner of the mapped pixels; adding the corner puts them
  // in the coordinates that painting uses.
  const auto [x, y] = mapping.corner;
  for (const SurfaceRect& rect : std::span(mapping.clip, mapping.clipCount))
    rects.push_back({rect.left + x, rect.top + y, rect.right + x, rect.bottom + y});
  // The run is rebuilt only when the rectangles differ from the last ones, so repeated fills under
  // one clip cost just this comparison.
  if (!std::ranges::equal(rects, clipRects_, AreSame)) {
    // clip_ was made from the run that clipRun_ holds, so it is emptied before that run is
    // replaced.
    clip_ = {};
    clipRun_ = RunOf(rects);
    clip_ = IRasterPaint::OfRun(*clipRun_);
    clipRects_ = std::move(rects);
  }
  return clip_;
}

std::span<const uint8_t> ContextSurface::Memory() const {
  SurfaceMapping mapping;
  if (!SurfaceMapPixels(context_, &mapping)) return {};
  const SurfacePixels& pixels = mapping.pixels;
  return {pixels.base, static_cast<size_t>(pixels.height) * pixels.rowBytes};
}

// ---- Its pixels ----

bool ContextSurface::HasFormatOf(const SurfacePixels& pixels) const {
  // The context may have more colours than the device, as long as the first ones agree. For
  // formats above 8 bits colors_ is empty, and the depth alone decides.
  return pixels.depth == format_.bitsPerPixel && pixels.palette.count >= std::ssize(colors_) &&
         std::equal(colors_.begin(), colors_.end(), pixels.palette.colors);
}

SurfacePixels ContextSurface::Describe(uint8_t* base, size_t rowBytes, const Rect16& area) const {
  return {base,
          rowBytes,
          area.right - area.left,
          area.bottom - area.top,
          format_.bitsPerPixel,
          {colors_.data(), static_cast<int32_t>(colors_.size())}};
}

PixelRows ContextSurface::Open(const Rect16& area, PageUse use) {
  // Mixing needs the old pixels, which a printer can't give. Replaces and Combines pass, because
  // Close can leave them to the context.
  if (isPrinter_ && use == PageUse::Mixes)
    throw OLMInternalException(
        "what isn't a display can't be read, as anti-aliasing, alpha, masks, blend modes and "
        "groups need");
  isCopyBlank_ = false;
  if (SurfaceMapping mapping; SurfaceMapPixels(context_, &mapping)) {
    // Several of the context's colours may be read back as one index, and painting with that index
    // would then look like no change.
    isCopyBlank_ = use == PageUse::Replaces && hasPalette_ && format_.bitsPerPixel == 8 &&
                   !HasFormatOf(mapping.pixels);
    const auto [x, y] = mapping.corner;
    const Rect32 whole{x, y, x + mapping.pixels.width, y + mapping.pixels.height};
    // In place, the caller gets all mapped pixels, so these must have the same format, hold the
    // whole area and have bounds that fit into 16 bits.
    if (HasFormatOf(mapping.pixels) && Contains(whole, RectCast<int32_t>(area)) &&
        Contains(RectCast<int32_t>(kWholeRange), whole))
      return {format_, ToRect16(whole), mapping.pixels.base, mapping.pixels.rowBytes};
  }

  // The copy begins on the grid of the dither patterns.
  const Rect16 bounds = ToRect16({area.left & ~7, area.top & ~7, area.right, area.bottom});
  // Rows are padded to multiples of 4 bytes: 24 pixels of 1 bit take (24 + 31) / 32 * 4 = 4 bytes,
  // and 5 pixels of 24 bits take 16.
  const size_t rowBytes = (size_t(bounds.right - bounds.left) * format_.bitsPerPixel + 31) / 32 * 4;
  copy_.assign(rowBytes * (bounds.bottom - bounds.top), kUnpainted);
  isCopied_ = true;
  copyRows_ = {format_, bounds, copy_.data(), rowBytes};
  const SurfacePixels pixels = Describe(copy_.data(), rowBytes, bounds);
  // A blank copy stays filled with kUnpainted, by which Close tells the untouched pixels from the
  // painted ones.
  if (!isCopyBlank_) SurfaceReadPixels(context_, {bounds.left, bounds.top}, &pixels);
  return copyRows_;
}

void ContextSurface::Close() noexcept {
  // Nothing is left to do when Open painted in place, or when Close has already run.
  if (!std::exchange(isCopied_, false)) return;
  const SurfacePixels pixels = Describe(copy_.data(), copyRows_.rowBytes, copyRows_.bounds);
  const SurfacePoint at = {copyRows_.bounds.left, copyRows_.bounds.top};
  if (isCopyBlank_)
    SurfaceWritePaintedPixels(context_, at, &pixels, kUnpainted);
  else
    SurfaceWriteBackPixels(context_, at, &pixels);
}

Ref<ImageObj> ContextSurface::ReadBack(const Rect16& area, const ImageObj& model) {
  if (isPrinter_) throw OLMInternalException("what isn't a display can't be read");
  const auto image =
      New<ImageObj>(model.GetColorSpace(), ImageLayout{.bounds = RectCast<int32_t>(area),
                                                       .bitsPerPixel = model.BitsPerPixel(),
                                                       .encoding = model.Encoding(),
                                                       .decode = model.Decode()});
  image->InitBuffer(0);
  // Describe takes depth and colours from the device's format, so the model must have the device's
  // bits per pixel for the rows to fit.
  const SurfacePixels pixels = Describe(image->Rows().base, image->RowBytes(), area);
  if (!SurfaceReadPixels(context_, {area.left, area.top}, &pixels))
    throw OLMInternalException("the pixels of the device context can't be read");
  return readBack_ = image;
}

// ---- Brushes ----

std::optional<Brush> ContextSurface::SolidBrush(const uint8_t* components, int x, int y,
                                                int halftoneX, int halftoneY) const {
  // Only displays of 1 bit or with a palette need a pattern; callers of others paint the colour
  // itself.
  if (!isDisplay_ || (format_.bitsPerPixel > 1 && !hasPalette_)) return std::nullopt;
  const auto brush = [&](const BrushPattern& pattern, const uint8_t* pixels) {
    return Brush([&](int column, int row) {
      // At wraps its arguments with & 7, so differences below zero work too: -3 reads column 5 of
      // the pattern.
      return pixels[pattern.At(x + column - halftoneX, y + row - halftoneY)];
    });
  };
  if (format_.bitsPerPixel == 1) {
    constexpr uint8_t kBlackAndWhite[] = {0, 1};
    return brush(WinSolidColor1(components[0]), kBlackAndWhite);
  }
  const SurfacePalette& palette = DefaultColorTable(format_.bitsPerPixel);
  const SurfaceColor wanted = MakeColor(components[0], components[1], components[2]);
  // A colour that is in the palette needs no dithering, so each pixel of the brush gets its index.
  if (const uint8_t nearest = NearestPaletteIndex(palette, wanted);
      palette.colors[nearest] == wanted)
    return Brush([=](int, int) { return nearest; });
  const Rgb color{components[0], components[1], components[2]};
  const BrushPattern pattern =
      format_.bitsPerPixel == 4 ? WinSolidColor4(color) : WinSolidColor8Palette(color);
  uint8_t pixels[8];
  // A pattern has at most eight colours, so the palette is searched for those and not for each of
  // the 64 cells.
  for (size_t i = 0; i < pattern.colors.size(); ++i)
    pixels[i] = NearestPaletteIndex(palette, pattern.colors[i]);
  return brush(pattern, pixels);
}

}  // namespace olm
