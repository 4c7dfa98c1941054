// Along an axis the position on the ramp is linear in the device's coordinates.

#include <cmath>

#include "raster_gradient.h"
#include "wide_vectors.h"

namespace olm {
namespace {

constexpr double kShortestAxis = 0.0001;

OLM_WIDE_VECTORS void Step(double* positions, int count, double first, double step) {
  for (int i = 0; i < count; ++i) positions[i] = first + i * step;
}

class RasterAxialPaintServer : public RasterGradientPaintServer {
 public:
  explicit RasterAxialPaintServer(ShadingAxialPaintServer& paint)
      : RasterGradientPaintServer(paint, paint.Coords().t0, paint.Coords().t1),
        axis_(paint.Coords()) {}

 private:
  void SetUpPainting(const Rect16& area, const FloatMatrix& toDevice) override {
    FloatMatrix m = toDevice;
    m.Invert();
    const double dx = double{axis_.x1} - axis_.x0, dy = double{axis_.y1} - axis_.y0;
    const double squaredLength = dx * dx + dy * dy;
    if (squaredLength < kShortestAxis * kShortestAxis) {
      perColumn_ = perRow_ = 0;
      atOrigin_ = paint_.GetExtendMode() == ExtendMode::None ? -2 : LastIndex() + 2;
    } else {
      const double scale = LastIndex() / squaredLength;
      perColumn_ = (m.a * dx + m.b * dy) * scale;
      perRow_ = (m.c * dx + m.d * dy) * scale;
      atOrigin_ = ((double{m.tx} - axis_.x0) * dx + (double{m.ty} - axis_.y0) * dy) * scale;
    }

    everyRow_.reset();
    if (perRow_ != 0) return;
    const size_t width = static_cast<size_t>(area.right - area.left);
    everyRowBytes_.resize(width * (Pixel().bytes + 1) + RowRequest::kSlack);
    uint8_t* coverage = everyRowBytes_.data();
    ShadedRow row{area.left, area.top, static_cast<int>(width), coverage + width, coverage};
    Compute(row);
    everyRow_ = row;
  }

  bool PaintDirect(const DirectTarget& target) override {
    return everyRow_ && RepeatRow(*everyRow_, target);
  }

  void PaintPixels(ShadedRow& row) override {
    if (everyRow_) {
      const int end = std::min(row.x + row.count, everyRow_->x + everyRow_->count);
      row.x = std::max(row.x, everyRow_->x);
      row.count = std::max(end - row.x, 0);
      if (row.count)
        row.pixels = everyRow_->pixels + static_cast<size_t>(row.x - everyRow_->x) * Pixel().bytes;
    } else if (perColumn_ == 0) {
      const int count = std::exchange(row.count, 1);
      Compute(row);
      row.count *= count;
      Spread(row);
    } else {
      Compute(row);
    }
  }

  void Compute(ShadedRow& row) {
    Step(Positions(row.count).data(), row.count, atOrigin_ + row.y * perRow_ + row.x * perColumn_,
         perColumn_);
    PaintPositions(paint_.GetExtendMode(), false, row);
  }

  const AxialShadingCoords& axis_;
  double atOrigin_ = 0, perColumn_ = 0, perRow_ = 0;
  std::optional<ShadedRow> everyRow_;  // when they are all the same
  Vector<uint8_t> everyRowBytes_;
};

}  // namespace

ShadingAxialPaintServer::ShadingAxialPaintServer(ShadingParameters parameters,
                                                 const AxialShadingCoords& coords,
                                                 Ref<OLMGradient> gradient)
    : GradientPaintServer(PaintKind::AxialShading, ShadingType::Axial, std::move(parameters),
                          std::move(gradient), coords.extendBefore, coords.extendAfter),
      coords_(coords) {
  if (!(coords.t1 >= coords.t0)) throw OLMInternalException();
  coords_.extendBefore = coords.extendBefore != 0;
  coords_.extendAfter = coords.extendAfter != 0;

  // Only an axis along x or along y limits the bounds.
  const auto limit = [&](float start, float end, float& least, float& most) {
    if (!(start <= end ? ReachesBefore() : ReachesAfter())) least = std::min(start, end);
    if (!(start <= end ? ReachesAfter() : ReachesBefore())) most = std::max(start, end);
  };
  RectF extent = kUnbounded;
  if (coords.y0 == coords.y1 && coords.x0 != coords.x1)
    limit(coords.x0, coords.x1, extent.left, extent.right);
  else if (coords.x0 == coords.x1 && coords.y0 != coords.y1)
    limit(coords.y0, coords.y1, extent.top, extent.bottom);
  LimitTo(extent);
}

Ref<PaintServer> ShadingAxialPaintServer::ConvertToColorSpace(const Ref<ColorSpace>& target,
                                                              ConstBlender& blender) {
  std::optional<ShadingParameters> parameters = ConvertedParameters(target, blender);
  return parameters ? New<ShadingAxialPaintServer>(std::move(*parameters), coords_) : nullptr;
}

Ref<RasterPaintServer> ShadingAxialPaintServer::MakeRasterServer() {
  return New<RasterAxialPaintServer>(*this);
}

}  // namespace olm
