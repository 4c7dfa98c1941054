// The raster server of all meshes. Colours are converted at the vertices and interpolated as the
// bytes of a pixel; a mesh with functions interpolates a position on its ramp instead. The triangles of
// a patch have its u and v, between whose corners the colours are bilinear.

#include <algorithm>
#include <cstring>

#include "patch_subdivider.h"
#include "raster_shading.h"
#include "triangle_scanner.h"

namespace olm {
namespace {

using Span = TriangleScanner::Span;
using Values = TriangleScanner::Values;
using FourWords = int32_t __attribute__((vector_size(16)));
using Bytes16 = uint8_t __attribute__((vector_size(16)));

// Added to values that are truncated at the end. It is a little more than 0.5, so that values half
// way between two levels, as many means are, get the higher one in spite of rounding errors.
constexpr float kToNearest = 0.501f;

float Held(float value, float most) { return value > 0 ? std::min(value, most) : 0; }

// The area of a mesh to look at when the next fill isn't within the last one's: both together, and
// as much again on the sides where it lies outside. So however many fills go over the page, few of
// them go through the whole mesh.
Rect16 GrownArea(const Rect16& known, const Rect16& next) {
  constexpr int kFarthest = 16383;  // of a device
  const Rect16 both = UnionRect(known, next);
  const int width = both.right - both.left, height = both.bottom - both.top;
  const auto held = [=](int v) {
    return static_cast<int16_t>(std::clamp(v, -kFarthest, kFarthest));
  };
  return {held(next.left < known.left ? both.left - width : both.left),
          held(next.top < known.top ? both.top - height : both.top),
          held(next.right > known.right ? both.right + width : both.right),
          held(next.bottom > known.bottom ? both.bottom + height : both.bottom)};
}

class RasterMeshPaintServer : public RasterShadingPaintServer {
 public:
  explicit RasterMeshPaintServer(ShadingTrianglePaintServer& paint)
      : RasterShadingPaintServer(paint),
        paint_(paint),
        hasRamp_(!paint.Functions().empty()),
        hasDepth_(paint.GetShadingType() >= ShadingType::CoonsPatches) {}

 private:
  void SetUpColors(const PaintContext& context, ChannelMask& channels) override {
    scanner_.reset();
    if (hasRamp_)
      PlaceOnRamp(context, channels);
    else
      ConvertVertexColors(context, channels);
    if (hasDepth_) FindPatchTerms();
  }

  // Replaces the four corner colours of each patch by the coefficients of 1, u, v and u v, from
  // which its colours are computed.
  void FindPatchTerms() {
    for (size_t patch = 0; patch + 4 * values_ <= colors_.size(); patch += 4 * values_)
      for (size_t c = 0; c < values_; ++c) {
        const auto at = [&](size_t corner) -> float& {
          return colors_[patch + corner * values_ + c];
        };
        const float first = at(0), alongU = at(3) - first, alongV = at(1) - first;
        at(3) = first - at(1) + at(2) - at(3);
        at(1) = alongU;
        at(2) = alongV;
      }
    colors_.resize(colors_.size() + sizeof(FourFloats) / sizeof(float));  // to be read in fours
  }

  // The ramp has the colours between the least and the greatest value of the mesh, of which the
  // functions may cover far more.
  void PlaceOnRamp(const PaintContext& context, ChannelMask& channels) {
    std::span<const float> range = paint_.Source()->ComponentDecode();
    if (range.empty()) range = paint_.Functions().front()->Domain();
    RequireDomains(paint_.Functions(), range[0], range[1]);
    values_ = 1;
    colors_ = paint_.GetMesh().colors;
    const auto held = [=](float t) { return std::min(std::max(range[0], t), range[1]); };
    float t0 = range[0], t1 = range[0];
    if (!colors_.empty()) {
      const auto [least, most] = std::ranges::minmax(colors_);
      t0 = held(least);
      t1 = held(most);
    }
    BuildColorRamp(t0, t1, {.first = true, .last = true}, context, channels);
    fullScale_ = static_cast<float>(Ramp().Entries() - 1);
    const float scale = t1 == t0 ? 0 : fullScale_ / (t1 - t0);
    for (float& t : colors_) t = (t - t0) * scale + kToNearest;
  }

  void ConvertVertexColors(const PaintContext& context, ChannelMask& channels) {
    const Mesh& mesh = paint_.GetMesh();
    const ShadingPixel& pixel = Pixel();
    const ColorConverter converter(paint_.GetColorSpace(), GetColorSpace(), context.port,
                                   &channels);
    fullScale_ = 255;
    values_ = pixel.bytes;
    colors_.assign(mesh.colors.size() / mesh.values * values_, 0);
    const float* in = mesh.colors.data();
    for (size_t first = 0; first < colors_.size(); first += values_, in += mesh.values) {
      const std::span<float> out(&colors_[first + pixel.padded], values_ - pixel.padded);
      if (pixel.hasAlpha) out[0] = in[0];
      converter.ConvertOne(in + pixel.hasAlpha, &out[pixel.hasAlpha]);
      for (size_t c = 0; c < out.size(); ++c) {
        if (!pixel.decode.empty())
          out[c] = (out[c] - pixel.decode[2 * c]) * pixel.decode[2 * c + 1];
        out[c] = Held(out[c], 1) * fullScale_ + kToNearest;
      }
    }
  }

  void SetUpPainting(const Rect16& band, const FloatMatrix& toDevice, const FloatMatrix&) override {
    const bool isKnown = scanner_ && toDevice == toDevice_;
    if (isKnown && Contains(area_, band)) return;
    const Rect16 area = isKnown ? GrownArea(area_, band) : band;
    scanner_.reset();
    const Mesh& given = paint_.GetMesh();
    Mesh mesh{values_, given.points, {}, given.triangles};
    for (FloatPoint& point : mesh.points) point = toDevice.TransformPoint(point);
    const auto width = static_cast<size_t>(area.right - area.left);
    if (hasDepth_) depths_.resize(width);
    if (hasRamp_) indexes_.resize(width);
    if (hasDepth_)
      mesh = SubdividePatches(mesh, area);
    else
      mesh.colors = colors_;
    scanner_.emplace(std::move(mesh), area);
    area_ = area;
    toDevice_ = toDevice;
  }

  // Calls put(pixel, its steps from where the values start) for the pixels that a span wins.
  template <typename Put>
  void ForPixels(const Span& span, Put put) {
    const int first = span.first, end = span.end;
    float steps = span.steps;
    if (!hasDepth_) {
      for (int i = first; i < end; ++i, ++steps) put(i, steps);
      return;
    }
    const Values place = *span.values;
    float* depths = depths_.data();
    for (int i = first; i < end; ++i, ++steps) {
      const float depth = place.At(steps)[kPatchDepth];
      if (!(depth > depths[i])) continue;
      depths[i] = depth;
      put(i, steps);
    }
  }

  void PaintPixels(ShadedRow& row) override {
    if (hasDepth_) std::fill_n(depths_.begin(), row.count, -1.0f);
    if (hasRamp_) return PaintRampRow(row);
    Clear(row);
    scanner_->ForSpans(row.x, row.y, row.count, [&](const Span& span) {
      if (values_ == 4)
        PaintWords(span, row);
      else
        PaintBytes(span, row);
    });
    if (row.hasHoles) row.hasHoles = std::memchr(row.coverage, 0, static_cast<size_t>(row.count));
  }

  void PaintRampRow(ShadedRow& row) {
    const std::span<int32_t> indexes(indexes_.data(), static_cast<size_t>(row.count));
    std::ranges::fill(indexes, Ramp().Entries());
    const auto last = static_cast<float>(Ramp().Entries() - 1);
    scanner_->ForSpans(row.x, row.y, row.count, [&](const Span& span) {
      WithColors(span, [&](auto colorAt) {
        ForPixels(span, [=](int i, float steps) {
          indexes[i] = static_cast<int32_t>(Held(colorAt(0, steps), last));
        });
      });
    });
    PaintFromRamp(indexes, true, row);
  }

  // Calls paint(colorAt), where colorAt(c, steps) is value c of a pixel of the span.
  template <typename Paint>
  void WithColors(const Span& span, Paint paint) const {
    if (!hasDepth_)
      return paint([=](size_t c, float steps) { return span.values[c / 4].At(steps)[c % 4]; });
    const float* terms = TermsFor(span);
    paint([=, place = *span.values, values = values_](size_t c, float steps) {
      const FourFloats at = place.At(steps);
      const float u = at[kPatchU], v = at[kPatchV];
      return terms[c] + u * terms[values + c] +
             v * (terms[2 * values + c] + u * terms[3 * values + c]);
    });
  }
  const float* TermsFor(const Span& span) const {
    return &colors_[static_cast<size_t>(span.values->start[kPatchNumber]) * 4 * values_];
  }

  void PaintWords(const Span& span, const ShadedRow& row) {
    uint8_t *pixels = row.pixels, *coverage = row.coverage;
    const auto paint = [&](auto colorAt) {
      ForPixels(span, [=](int i, float steps) {
        const FourFloats value = colorAt(steps);
        const auto words = reinterpret_cast<Bytes16>(__builtin_convertvector(value, FourWords));
        const Bytes16 bytes =
            __builtin_shufflevector(words, words, 0, 4, 8, 12, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
        std::memcpy(pixels + 4 * i, &bytes, 4);
        coverage[i] = 255;
      });
    };
    const Values values = *span.values;
    if (!hasDepth_) return paint([=](float steps) { return values.At(steps); });
    FourFloats terms[4];
    std::memcpy(terms, TermsFor(span), sizeof terms);
    paint([=](float steps) {
      const FourFloats at = values.At(steps);
      const float u = at[kPatchU], v = at[kPatchV];
      return terms[0] + u * terms[1] + v * (terms[2] + u * terms[3]);
    });
  }

  void PaintBytes(const Span& span, const ShadedRow& row) {
    WithColors(span, [&](auto colorAt) {
      ForPixels(span, [=, pixels = row.pixels, coverage = row.coverage, values = values_](
                          int i, float steps) {
        coverage[i] = 255;
        for (size_t c = 0; c < values; ++c)
          pixels[i * values + c] = static_cast<uint8_t>(colorAt(c, steps));
      });
    });
  }

  ShadingTrianglePaintServer& paint_;
  const bool hasRamp_, hasDepth_;

  size_t values_ = 0;     // of a colour
  Vector<float> colors_;  // from 0 to fullScale_; of patches see FindPatchTerms
  float fullScale_ = 0;

  // Kept for further fills with the same matrix within the same area.
  std::optional<TriangleScanner> scanner_;
  Rect16 area_;
  FloatMatrix toDevice_;

  Vector<float> depths_;
  Vector<int32_t> indexes_;
};

}  // namespace

Ref<RasterPaintServer> ShadingTrianglePaintServer::MakeRasterServer() {
  return New<RasterMeshPaintServer>(*this);
}

}  // namespace olm
