// Paints over virtual images, whose pixels come from a client as they are needed. A colour is
// painted tile by tile, unless one tile holds all that shows; a soft mask is put together first.
// What was fetched serves one operation: the state keeps the virtual paint.

#include <algorithm>

#include "image_paint_server.h"
#include "olm.h"
#include "raster_port.h"
#include "virtual_image_iterator.h"

namespace olm {
namespace {

const ImagePaintServer* VirtualPaintOf(const IRasterPaint& paint) {
  if (!paint.Paint() || paint.Paint()->Kind() != PaintKind::Image) return nullptr;
  const auto* server = static_cast<const ImagePaintServer*>(paint.Paint().get());
  return server->Image()->IsVirtual() ? server : nullptr;
}

// The pixels of an image that lie under an area of the device, with the neighbours that smoothing
// reads. Beside an image that is extended they are those of its nearest edge. False when there are
// none.
bool FindNeeded(const ImagePaintServer& paint, const FloatMatrix& toDevice, uint32_t options,
                const Rect16& area, Rect32& needed) {
  const Rect32& bounds = paint.Image()->Bounds();
  FloatMatrix fromDevice = toDevice;
  fromDevice.Invert();
  const bool isScaled = toDevice.a != 1 || toDevice.b != 0 || toDevice.c != 0 || toDevice.d != 1;
  const float margin = isScaled ? 1 : 0;
  const RectF under = fromDevice.TransformRectBounds(RectCast<float>(area));
  Rect32 wanted = RoundOutward(
      {under.left - margin, under.top - margin, under.right + margin, under.bottom + margin});
  if (ExtendsImage(paint.Flags(), options) || paint.Flags() & OLMImageInterpolate) {
    constexpr int kEdge = 2;  // samples: one alone would not be interpolated
    wanted = {
        std::min(wanted.left, bounds.right - kEdge), std::min(wanted.top, bounds.bottom - kEdge),
        std::max(wanted.right, bounds.left + kEdge), std::max(wanted.bottom, bounds.top + kEdge)};
  }
  return IntersectRect(wanted, bounds, needed);
}

IRasterPaint WithPixels(const ImagePaintServer& paint, Ref<ImageObj> pixels) {
  return IRasterPaint(
      Ref<PaintServer>(New<ImagePaintServer>(std::move(pixels), paint.Matrix(), paint.Flags())));
}

}  // namespace

bool RasterPort::TryVirtualImagePaints(PaintState& paint, const Run& run, const Rect16& area) {
  return PaintVirtualImage(paint, run, area) || !FetchVirtualSoftMasks(paint, area);
}

bool RasterPort::FetchVirtualSoftMasks(PaintState& paint, const Rect16& area) {
  for (SoftMask* softMask : {&paint.softMask, &paint.stencil}) {
    const ImagePaintServer* mask = VirtualPaintOf(softMask->paint);
    if (!mask) continue;
    const FloatMatrix matrix = FloatMatrix::Concat(mask->Matrix(), softMask->matrix);
    Rect32 needed;
    if (!FindNeeded(*mask, FloatMatrix::Concat(matrix, GetMatrix()), paint.options, area, needed))
      return false;
    Ref<ImageObj> pixels = ReadVirtualImage(mask->Image(), needed);
    if (!pixels) return false;
    softMask->paint = WithPixels(*mask, std::move(pixels));
  }
  return true;
}

bool RasterPort::PaintVirtualImage(PaintState& paint, const Run& run, const Rect16& area) {
  const ImagePaintServer* color = VirtualPaintOf(paint.color);
  if (!color) return false;
  const FloatMatrix matrix = State().ColorPaintMatrix();
  Rect32 needed;
  if (!FindNeeded(*color, FloatMatrix::Concat(matrix, GetMatrix()), paint.options, area, needed))
    return true;
  VirtualImageIterator tiles(color->Image(), needed);
  Ref<ImageObj> tile = tiles.Next();
  if (!tile) return true;
  if (Contains(tile->Bounds(), needed)) {
    paint.color = WithPixels(*color, std::move(tile));
    return false;
  }

  const SavedState saved(*this);
  RunClip(&run);
  // Anti-aliased edges would show as seams between the tiles.
  const KeptOptions kept(*this);
  if (paint.options & OLMOptionAntiAliasPaths)
    PortOptions(OLMOptionsClear, OLMOptionAntiAliasPaths | OLMOptionExtendImages);

  // In a knockout group, what two tiles have in common is painted once.
  const bool isOpaque = paint.alpha == 1 && !color->HasAlpha() && !paint.HasSoftMask() &&
                        !paint.masks && paint.blendMode == OLMBlendNormal;
  const Ref<ColorSpace>& space = color->GetColorSpace();
  std::optional<GroupGuard> group;
  if (!isOpaque && tiles.MayOverlap() && space->GetFamily() != ColorFamily::DeviceN)
    group.emplace(*this, area, space, kGroupKnockout);

  const bool alphaIsShape = paint.colorAlphaIsShape || color->Flags() & OLMImageAlphaIsShape;
  const uint32_t flags = (color->Flags() & (OLMImageExtend | OLMImageInterpolate)) |
                         (alphaIsShape && !group ? OLMImageAlphaIsShape : 0);
  for (; tile; tile = tiles.Next()) Image(tile, matrix, flags);
  if (group) group->End(alphaIsShape);
  return true;
}

}  // namespace olm
