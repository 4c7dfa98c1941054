#include "paint_server.h"

#include "content_digest.h"
#include "raster_paint.h"

namespace olm {

RectF PaintServer::GetBoundingBox(const RectF& rect) const {
  RectF common;
  IntersectRect(rect, bounds_, common);
  return common;
}

RectF PaintServer::GetReach(const RectF& rect) const {
  if (!IsShading()) return GetBoundingBox(rect);
  // Sides as far away as those of a shading that says nothing about them are none, under any matrix.
  const RectF& least = kEverywhere;
  const RectF bounds{bounds_.left > least.left ? bounds_.left : kUnbounded.left,
                     bounds_.top > least.top ? bounds_.top : kUnbounded.top,
                     bounds_.right < least.right ? bounds_.right : kUnbounded.right,
                     bounds_.bottom < least.bottom ? bounds_.bottom : kUnbounded.bottom};
  if (bounds == kUnbounded) return rect;
  RectF common;
  IntersectRect(matrix_.TransformRectBounds(bounds), rect, common);
  return common;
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
