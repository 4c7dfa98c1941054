#include "paint_server.h"

#include "raster_paint.h"

namespace olm {

RectF PaintServer::GetBoundingBox(const RectF& rect) const {
  RectF common;
  IntersectRect(rect, bounds_, common);
  return common;
}

RectF PaintServer::GetReach(const RectF& rect) const {
  if (!IsShading()) return GetBoundingBox(rect);
  FloatMatrix toShading = matrix_;
  toShading.Invert();
  return matrix_.TransformRectBounds(GetBoundingBox(toShading.TransformRectBounds(rect)));
}

void PaintServer::DrawCell(BasePort&) { throw OLMInternalException(); }

void PaintServer::DrawCells(const FloatMatrix&, BasePort&, const Rect16&) {
  throw OLMInternalException();
}

Ref<RasterPaintServer> PaintServer::MakeRasterServer() { throw OLMInternalException(); }

}  // namespace olm
