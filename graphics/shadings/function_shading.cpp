// The functions write their rows in the shading's own colour space; the painter converts them.

#include "function_shading.h"

#include <algorithm>
#include <utility>

#include "raster_shading.h"

namespace olm {
namespace {

// Evaluates the functions for each pixel instead of using a ramp. SetUpPainting derives the matrix
// from the device to the domain and the range of pixel corners to paint; PaintPixels relies on
// both, so it has to come later.
class RasterFunctionPaintServer : public RasterShadingPaintServer {
 public:
  explicit RasterFunctionPaintServer(ShadingFunctionPaintServer& paint)
      : RasterShadingPaintServer(paint), paint_(paint) {}

 private:
  Ref<ColorSpace> ChooseOutputSpace(const PaintContext&, bool) const override {
    return paint_.GetColorSpace();
  }
  void SetUpColors(const PaintContext&, ChannelMask&) override {}
  void SetUpPainting(const Rect16&, const FloatMatrix& toDevice, const FloatMatrix&) override {
    toDomain_ = FloatMatrix::Concat(paint_.DomainMatrix(), toDevice);
    // Invert turns the matrix around in place. If that fails there is no way back to the domain,
    // and PaintPixels stops before it uses the matrix.
    isFlat_ = !toDomain_.Invert();
    // A pixel has the colour of its corner, and is painted if the domain reaches into it.
    constexpr float kSliver = 0x1p-5f;  // of a pixel, that may be a rounding error
    // How far a pixel extends from its corner along one coordinate of the domain, down and up:
    // steps of 0.1 per column and -0.05 per row give -0.05 and 0.1.
    const auto pixel = [](float perColumn, float perRow) {
      return std::pair(std::min(perColumn, 0.0f) + std::min(perRow, 0.0f),
                       std::max(perColumn, 0.0f) + std::max(perRow, 0.0f));
    };
    const auto [left, right] = pixel(toDomain_.a, toDomain_.c);
    const auto [top, bottom] = pixel(toDomain_.b, toDomain_.d);
    const float x = kSliver * (right - left), y = kSliver * (bottom - top);
    const RectF& domain = paint_.Domain();
    // The domain is widened by the pixel's extent on the opposite side, less the sliver. For a
    // domain from 0 to 1 and pixels from 0 to 0.1, corners from -0.096875 to 0.996875 count as
    // inside.
    reach_ = {domain.left - right + x, domain.top - bottom + y, domain.right - left - x,
              domain.bottom - top - y};
  }

  void PaintPixels(ShadedRow& row) override {
    // Pixels that the domain doesn't reach keep this cleared state.
    Clear(row);
    if (isFlat_) return;
    // The domain is convex, so a row crosses it once.
    FunctionRow points(row.x + kInsideX, row.y + kInsideY, toDomain_);
    const auto isInside = [&, &domain = reach_](int pixel) {
      const FloatPoint p = points.At(pixel);
      return p.x >= domain.left && p.x <= domain.right && p.y >= domain.top && p.y <= domain.bottom;
    };
    // Searching from both ends is enough, as there are no gaps between them. If no pixel is
    // inside, first and end both become row.count and the run is empty.
    int first = 0, end = row.count;
    while (first < end && !isInside(first)) ++first;
    while (first < end && !isInside(end - 1)) --end;

    // The run starts at pixel first, so the points must too. This has to follow the search, which
    // counts from the start of the row.
    points.Skip(first);
    const FunctionRun run = Pixel().RunAt(row.pixels, row.count).Part(first, end - first);
    ForEachFunction(paint_.Functions(), run,
                    [&](const Function& function, const FunctionRun& part) {
                      function.EvaluateRow(part, points);
                    });
    // Without holes the row keeps its full width, cleared parts included. Otherwise it shrinks to
    // the evaluated pixels: x 10 with first 2 and end 5 becomes x 12 and 3 pixels.
    if (!row.hasHoles) return;
    row = {row.x + first, row.y, end - first,
           row.pixels + static_cast<size_t>(first) * Pixel().bytes, nullptr};
  }

  // Not owned: the paint has to outlive this server.
  ShadingFunctionPaintServer& paint_;
  FloatMatrix toDomain_;
  RectF reach_{};        // the corners of the pixels that are painted
  bool isFlat_ = false;  // the domain has no area on the device
};

}  // namespace

ShadingFunctionPaintServer::ShadingFunctionPaintServer(ShadingParameters parameters,
                                                       const RectF& domain,
                                                       const FloatMatrix& domainMatrix)
    : ShadingPaintServer(PaintKind::FunctionShading, ShadingType::Function, std::move(parameters)),
      domain_(domain),
      domainMatrix_(domainMatrix) {
  if (!(domain.left <= domain.right && domain.top <= domain.bottom))
    throw OLMInternalException("the domain of a function shading is inside out");
  // Comes before RequireOutputsFor, which would report an empty list with the other exception.
  if (Functions().empty()) throw OLMBadParamException("a function shading needs functions");
  RequireOutputsFor(*GetColorSpace(), Functions());
  for (const Ref<Function>& function : Functions()) {
    // Holds the least and the greatest value of each input in turn. DimIn is tested first, since
    // the entries 2 and 3 need a second input.
    const std::span<const float> own = function->Domain();
    if (function->DimIn() != 2 || own[0] > domain.left || own[1] < domain.right ||
        own[2] > domain.top || own[3] < domain.bottom)
      throw OLMInternalException(
          "a function shading needs functions of two inputs that are defined in all of its domain");
  }
  // The matrix may rotate the domain, so these are the bounds around it and can be larger than
  // what is painted.
  LimitTo(domainMatrix.TransformRectBounds(domain));
}

Ref<RasterPaintServer> ShadingFunctionPaintServer::MakeRasterServer() {
  return New<RasterFunctionPaintServer>(*this);
}

}  // namespace olm
