// The raster server of all meshes. Colours are converted at the vertices and interpolated as the
// bytes of a pixel; a mesh with functions interpolates a position on its ramp instead.

#include <algorithm>
#include <cstring>

#include "patch_subdivider.h"
#include "raster_shading.h"
#include "triangle_scanner.h"

namespace olm {
namespace {

using Span = TriangleScanner::Span;
using FourWords = int32_t __attribute__((vector_size(16)));
using Bytes16 = uint8_t __attribute__((vector_size(16)));

// Truncated, within 0 and `most`.
int32_t Held(float value, float most) {
  return static_cast<int32_t>(value > 0 ? std::min(value, most) : 0);
}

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
  }

  void PlaceOnRamp(const PaintContext& context, ChannelMask& channels) {
    std::span<const float> range = paint_.Source()->ComponentDecode();
    if (range.empty()) range = paint_.Functions().front()->Domain();
    const float t0 = range[0], t1 = range[1];
    // Positions end an entry before the last.
    BuildColorRamp(t0, t1, {.first = 1, .last = 2}, context, channels);
    fullScale_ = static_cast<float>(Ramp().Entries() - 2);
    const float scale = t1 == t0 ? 0 : fullScale_ / (t1 - t0);
    values_ = 1;
    colors_ = paint_.GetMesh().colors;
    for (float& t : colors_) t = (t - t0) * scale;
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
        out[c] *= fullScale_;
      }
    }
  }

  void SetUpPainting(const Rect16& band, const FloatMatrix& toDevice, const FloatMatrix&) override {
    const bool isKnown = scanner_ && toDevice == toDevice_;
    if (isKnown && Contains(area_, band)) return;
    const Rect16 area = isKnown ? GrownArea(area_, band) : band;
    scanner_.reset();
    const Mesh& given = paint_.GetMesh();
    Mesh mesh{values_, given.points, colors_, given.triangles};
    for (FloatPoint& point : mesh.points) point = toDevice.TransformPoint(point);
    const auto width = static_cast<size_t>(area.right - area.left);
    if (hasDepth_) depths_.resize(width);
    if (hasRamp_) indexes_.resize(width);
    scanner_.emplace(hasDepth_ ? SubdividePatches(mesh, fullScale_, area) : std::move(mesh), area);
    area_ = area;
    toDevice_ = toDevice;
  }

  // Calls put(pixel, its number within the span) for the pixels that a span wins.
  template <typename Put>
  void ForPixels(const Span& span, Put put) {
    const int first = span.first, end = span.end;
    float along = 0;
    if (!hasDepth_) {
      for (int i = first; i < end; ++i, ++along) put(i, along);
      return;
    }
    const float start = span.start[values_], step = span.step[values_];
    float* depths = depths_.data();
    for (int i = first; i < end; ++i, ++along) {
      const float depth = start + along * step;
      if (!(depth > depths[i])) continue;
      depths[i] = depth;
      put(i, along);
    }
  }

  void PaintPixels(ShadedRow& row) override {
    if (hasDepth_) std::fill_n(depths_.begin(), row.count, -1.0f);
    if (hasRamp_) return PaintRampRow(row);
    Clear(row);
    scanner_->ForSpans(row.x, row.y, row.count, [&](const Span& span) {
      std::memset(row.coverage + span.first, 255, static_cast<size_t>(span.end - span.first));
      if (values_ == 4)
        PaintWords(span, row.pixels);
      else
        PaintBytes(span, row.pixels);
    });
    if (row.hasHoles) row.hasHoles = std::memchr(row.coverage, 0, static_cast<size_t>(row.count));
  }

  void PaintRampRow(ShadedRow& row) {
    const std::span<int32_t> indexes(indexes_.data(), static_cast<size_t>(row.count));
    std::ranges::fill(indexes, Ramp().Entries());
    const auto last = static_cast<float>(Ramp().Entries() - 1);
    scanner_->ForSpans(row.x, row.y, row.count, [&](const Span& span) {
      ForPixels(span, [=, start = *span.start, step = *span.step](int i, float along) {
        indexes[i] = Held(start + along * step, last);
      });
    });
    PaintFromRamp(indexes, true, row);
  }

  void PaintWords(const Span& span, uint8_t* pixels) {
    FourFloats start, step;
    std::memcpy(&start, span.start, sizeof start);
    std::memcpy(&step, span.step, sizeof step);
    ForPixels(span, [=](int i, float along) {
      FourFloats value = start + along * step;
      value = value > 0 ? value : 0;
      value = value < 255 ? value : 255;
      const auto words = reinterpret_cast<Bytes16>(__builtin_convertvector(value, FourWords));
      const Bytes16 bytes =
          __builtin_shufflevector(words, words, 0, 4, 8, 12, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
      std::memcpy(pixels + 4 * i, &bytes, 4);
    });
  }

  void PaintBytes(const Span& span, uint8_t* pixels) {
    ForPixels(span, [=, values = values_](int i, float along) {
      for (size_t c = 0; c < values; ++c)
        pixels[i * values + c] =
            static_cast<uint8_t>(Held(span.start[c] + along * span.step[c], 255));
    });
  }

  ShadingTrianglePaintServer& paint_;
  const bool hasRamp_, hasDepth_;

  size_t values_ = 0;     // of a vertex, without the depth
  Vector<float> colors_;  // from 0 to fullScale_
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
