/*
 * Supplies what paints have in common: the part of a rectangle that a paint can affect, and
 * fallbacks for operations that only some kinds support. Apart from AddContent, the fallbacks
 * throw, so a kind of paint for which they can be called has to override them.
 */
#include "paint_server.h"

#include <algorithm>
#include <cmath>

#include "content_digest.h"
#include "raster_paint.h"

namespace olm {

RectF PaintServer::GetBoundingBox(const RectF& rect) const {
  RectF common;
  if (IntersectRect(rect, bounds_, common)) IntersectRect(common, answeredBounds_, common);
  return common;
}

RectF PaintServer::GetReach(const RectF& rect) const {
  if (bounds_ == kUnbounded || bounds_ == kEndless) return rect;
  RectF common{};
  // The bounds of a shading lie in its own space, before the matrix; those of other paints are
  // compared with the rectangle directly.
  if (!IsShading()) {
    IntersectRect(rect, bounds_, common);
    return common;
  }
  // Clip first: no float can represent where the matrix leads the corners of endless sides.
  const std::optional<RectF> around = BoundsBefore(matrix_, rect);
  if (around && IntersectRect(bounds_, *around, common))
    IntersectRect(matrix_.TransformRectBounds(common), rect, common);
  return common;
}

std::optional<RectF> BoundsBefore(FloatMatrix matrix, const RectF& rect) {
  constexpr float kRounding = 0x1p-20f;
  if (!matrix.Invert()) return std::nullopt;
  const RectF before = matrix.TransformRectBounds(rect);
  // The rounding error of floats grows with their size, and so does the margin: with coordinates
  // up to 1024 it is 1024 / 2^20, about 0.001. Without it, the clip could lose a sliver at the
  // edge.
  const float margin = kRounding * std::max({std::abs(before.left), std::abs(before.top),
                                             std::abs(before.right), std::abs(before.bottom)});
  return RectF{before.left - margin, before.top - margin, before.right + margin,
               before.bottom + margin};
}

Ref<PaintServer> PaintServer::WithImages(std::span<const Ref<ImageObj>>) const {
  throw OLMInternalException();
}

void PaintServer::DrawCell(BasePort&) { throw OLMInternalException(); }

void PaintServer::DrawCells(const FloatMatrix&, BasePort&, const Rect16&) {
  throw OLMInternalException();
}

void PaintServer::AddContent(ContentDigest& digest) const {
  switch (kind_) {
    case PaintKind::Constant:
    case PaintKind::FunctionShading:
    case PaintKind::AxialShading:
    case PaintKind::RadialShading:
      return;
    default:
      digest.AddAnswers();
  }
}

Ref<RasterPaintServer> PaintServer::MakeRasterServer() {
  throw OLMInternalException("this paint can't be painted with");
}

}  // namespace olm
