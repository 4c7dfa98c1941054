// The pixels are copied into plain colours, with a 1-bit mask of the transparent ones beside them.
// Without a clip, the mask first blackens what the colours will then be or-ed onto.

#include "platform_blit.h"

#include <algorithm>

#include "alpha_tables.h"
#include "color_converter.h"
#include "pixel_codec.h"
#include "screen_palette.h"

namespace olm {
namespace {

constexpr SurfaceColor kWhite = MakeColor(255, 255, 255);

void Require(bool condition, const char* reason) {
  if (!condition) throw OLMInternalException(reason);
}

// Puts the context's state back on each way out, so the brush and clip chosen for a blit don't
// outlast it. If saving fails, the constructor throws and nothing is restored.
class SavedContext {
 public:
  explicit SavedContext(SurfaceContext* context) : context_(context) {
    Require(SurfaceSave(context), "the device context isn't valid");
  }
  ~SavedContext() { SurfaceRestore(context_); }

 private:
  SurfaceContext* context_;
};

class FlatImage {
 public:
  FlatImage(const PixelRows& rows, const Ref<ColorSpace>& space, bool inverted);

  void KeepBlackOnly();  // all other pixels, and transparent ones, become white
  bool IsAllTransparent() const { return transparent_ == colors_.size(); }
  bool IsAllCovered() const { return transparent_ == 0; }

  // Both descriptions point into the vectors of this object, so they must not be used after it is
  // gone.
  SurfacePixels Colors() {
    return {
        reinterpret_cast<uint8_t*>(colors_.data()), 4 * size_t(width_), width_, height_, 32, {}};
  }
  // One byte for each pixel, of which only the values 0 and 1 occur, so a table of two colours is
  // enough for 8 bits.
  SurfacePixels Mask() {  // black where there is a colour
    return {mask_.data(), size_t(width_), width_, height_, 8, DefaultColorTable(1)};
  }
  // The pixels with a colour as rectangles, when the image is stretched over `to`.
  Vector<SurfaceRect> RunToRegion(const SurfaceRect& to) const;

 private:
  int width_, height_;
  Vector<SurfaceColor> colors_;  // black where the image is transparent
  Vector<uint8_t> mask_;         // 1 there
  size_t transparent_ = 0;
};

FlatImage::FlatImage(const PixelRows& rows, const Ref<ColorSpace>& space, bool inverted)
    : width_(rows.bounds.right - rows.bounds.left), height_(rows.bounds.bottom - rows.bounds.top) {
  const PixelCodec codec(rows.format, false);
  const bool hasPalette = space->GetFamily() == ColorFamily::Indexed;
  ColorConverter converter(hasPalette ? space->GetBase() : space,
                           ColorSpace::NewBase(ColorFamily::RGB, false), nullptr);
  const int components = rows.format.components;
  // XOR with 255 inverts a sample, 30 to 225, and XOR with 0 keeps it. Only grays are inverted;
  // for colours the flag just changes the paper.
  const uint8_t flip = inverted && rows.format.family == ColorFamily::Gray ? 255 : 0;
  const unsigned paper = inverted ? 0 : 255;
  colors_.resize(size_t(width_) * height_);
  mask_.resize(colors_.size());
  SurfaceColor* color = colors_.data();
  uint8_t* isClear = mask_.data();

  PixelPlanes planes;
  uint8_t samples[PixelPlanes::kWidth * kMaxComponents], converted[PixelPlanes::kWidth * 3];
  for (int y = rows.bounds.top; y < rows.bounds.bottom; ++y) {
    for (int x = 0; x < width_; x += PixelPlanes::kWidth) {
      // The codec reads at most kWidth pixels at once, and the last batch of a row may be shorter.
      const int count = std::min(width_ - x, PixelPlanes::kWidth);
      codec.Read(rows.Row(y), x, count, planes);
      for (int i = 0; i < count; ++i)
        for (int c = 0; c < components; ++c)
          samples[i * components + c] = planes.component[c][i] ^ flip;
      // Samples that are already plain RGB are used directly, which saves a pass over the row.
      const uint8_t* rgb = converter.NeedsConversion() ? converted : samples;
      if (converter.NeedsConversion()) converter.ConvertRow(samples, converted, count, false);
      for (int i = 0; i < count; ++i, rgb += 3) {
        const unsigned alpha = rows.format.hasAlpha ? planes.alpha[i] : 255;
        // Lays the sample over the paper by scaling its distance from it. Over white, 55 with
        // alpha 128 has the distance 200, of which 100 is left, so the result is 155. Over black
        // the XOR does nothing and the sample itself is scaled.
        const auto flat = [&](int c) { return paper ^ MulAlpha(alpha, paper ^ rgb[c]); };
        *color++ = alpha ? MakeColor(flat(0), flat(1), flat(2)) : 0;
        *isClear++ = alpha == 0;
      }
    }
  }
  transparent_ = static_cast<size_t>(std::ranges::count(mask_, 1));
}

void FlatImage::KeepBlackOnly() {
  // Transparent pixels are stored as black too, so the colour alone can't tell them from ink; the
  // mask makes them white.
  for (size_t i = 0; i < colors_.size(); ++i) colors_[i] = colors_[i] || mask_[i] ? kWhite : 0;
}

Vector<SurfaceRect> FlatImage::RunToRegion(const SurfaceRect& to) const {
  // The place of the edge before a source pixel: the stretch samples at centres.
  const auto edge = [](int from, int until, int index, int size) {
    // Half a pixel is taken off and the rest rounded up, so a target pixel belongs to the source
    // pixel under its centre. With 2 pixels stretched over 3, the edge before pixel 1 is (6 + 1) /
    // 4 = 1. The clip must agree with the stretch here, or fringes would show. For a mirrored side
    // the offset runs backwards.
    const int64_t length = std::abs(int64_t{until} - from);
    const int64_t offset = (2 * index * length + size - 1) / (2 * int64_t{size});
    return static_cast<int32_t>(until < from ? from - offset : from + offset);
  };
  Vector<SurfaceRect> region;
  for (int y = 0; y < height_; ++y) {
    const uint8_t *row = &mask_[size_t(y) * width_], *rowEnd = row + width_;
    // The braces matter: minmax of a list returns values, while minmax of two arguments would
    // return references to temporaries that are already gone.
    const auto [top, bottom] =
        std::minmax({edge(to.top, to.bottom, y, height_), edge(to.top, to.bottom, y + 1, height_)});
    // Each run of covered pixels gives one rectangle: a mask row of 1 0 0 1 0 gives columns 1 to 3
    // and 4 to 5, the end excluded. Rows aren't merged.
    for (const uint8_t* start = std::find(row, rowEnd, 0); start != rowEnd;) {
      const uint8_t* end = std::find(start, rowEnd, 1);
      const auto [left, right] = std::minmax({edge(to.left, to.right, int(start - row), width_),
                                              edge(to.left, to.right, int(end - row), width_)});
      region.push_back({left, top, right, bottom});
      start = std::find(end, rowEnd, 0);
    }
  }
  return region;
}

// Opaque blue, green and red, as contexts have them.
bool IsContextFormat(const PixelFormat& format) {
  return format.family == ColorFamily::RGB && !format.palette && !format.hasAlpha &&
         !format.inverted && format.bitsPerPixel >= 24 && format.encoding == kReversed;
}

// The image's bounds on the context. Opposite sides are exchanged where the matrix mirrors.
SurfaceRect Destination(const Rect16& bounds, const FloatMatrix& matrix) {
  // With each term held to 2^24, the sums below can't overflow 32 bits.
  static constexpr int kFarthest = 1 << 24;
  const auto round = [](float value) {
    return std::clamp(RoundToInt(value), -kFarthest, kFarthest);
  };
  const RectF area = matrix.TransformRectBounds(RectCast<float>(bounds));
  SurfaceRect to{round(area.left), round(area.top), 0, 0};
  // The size is rounded by itself, so it doesn't change with the position: from 0.4 to 10.6 is 10
  // wide, where rounding both edges would give 11.
  to.right = to.left + round(area.right - area.left);
  to.bottom = to.top + round(area.bottom - area.top);
  if (matrix.a < 0) std::swap(to.left, to.right);
  if (matrix.d < 0) std::swap(to.top, to.bottom);
  return to;
}

}  // namespace

void BlitToContext(const PixelRows& rows, const Ref<ColorSpace>& space, SurfaceContext* context,
                   const BlitOptions& options) {
  // This comes before anything that can throw or change the context, so each later exit restores
  // it.
  const SavedContext saved(context);
  const SurfaceRect to = Destination(rows.bounds, options.matrix);
  // An image that rounds to no width or height draws nothing, and edge and the stretch needn't
  // deal with it.
  if (to.left == to.right || to.top == to.bottom) return;
  const auto stretch = [&](const SurfacePixels& pixels, int32_t operation, int32_t mode) {
    Require(SurfaceStretchPixels(context, &to, &pixels, operation, mode),
            "the device context takes no pixels");
  };

  // Opaque RGB without a profile needs neither conversion nor a mask, so its rows go out without a
  // copy. The inverting flag makes no difference to such pixels.
  if (IsContextFormat(rows.format) && !space->GetProfile() && !(options.flags & kBlitAsMask)) {
    const SurfacePixels pixels = {rows.base,
                                  rows.rowBytes,
                                  rows.bounds.right - rows.bounds.left,
                                  rows.bounds.bottom - rows.bounds.top,
                                  rows.format.bitsPerPixel,
                                  {}};
    return stretch(pixels, SurfaceCopy, SurfaceColorOnColor);
  }

  FlatImage image(rows, space, options.flags & kBlitInverted);
  if (options.flags & kBlitAsMask) {
    const int bits = rows.format.bitsPerPixel;
    Require(space->GetFamily() == ColorFamily::Gray && (bits == 1 || bits == 8 || bits == 16),
            "a mask has 1, 8 or 16 bits of gray");
    // Only full black lets the brush through; grays, and ink lightened by its alpha, become white.
    image.KeepBlackOnly();
    SurfaceSelectBrush(context, options.brush);
    return stretch(image.Colors(), SurfaceBrushWhereBlack, SurfaceWhiteOnBlack);
  }
  if (image.IsAllTransparent()) return;

  bool isClipped = false;
  if (!image.IsAllCovered() && options.flags & kBlitThroughClip) {
    const Vector<SurfaceRect> region = image.RunToRegion(to);
    const int32_t mode = options.flags & kBlitWithinClip ? SurfaceClipAnd : SurfaceClipCopy;
    // If the clip can't be set, isClipped stays false and the raster operations below do the work
    // instead.
    isClipped = SurfaceSelectClip(context, region.data(), region.size(), mode);
  }
  if (image.IsAllCovered() || isClipped)
    return stretch(image.Colors(), SurfaceCopy, SurfaceColorOnColor);
  // The order matters. The mask is 0 under colours and all ones elsewhere, so AND clears the first
  // and keeps the rest. The colours are 0 where transparent, so OR then adds them to cleared
  // pixels and leaves the others alone.
  stretch(image.Mask(), SurfaceAnd, SurfaceColorOnColor);
  stretch(image.Colors(), SurfacePaint, SurfaceColorOnColor);
}

}  // namespace olm
