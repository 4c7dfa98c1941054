// Images on a raster port. Most images are in the device's colours, and painted without masks, blend modes or the like:
// their pixels are transferred straight to the device. All others need a paint and a graphics state, which for a small
// image would take more time than the transfer.

#include <cmath>
#include <optional>

#include "clip.h"
#include "image_outline.h"
#include "image_paint_server.h"
#include "pixel_transfer.h"
#include "raster_pipeline.h"
#include "raster_port.h"
#include "row_compositor.h"

namespace olm {
namespace {

struct Move {
  int x, y;
};

// The offset of a matrix that only moves, by whole pixels.
std::optional<Move> FindMove(const FloatMatrix& m) {
  const auto isWhole = [](float value) {
    return std::abs(value) <= 16383 && value == std::floor(value);
  };
  if (m.a != 1 || m.b != 0 || m.c != 0 || m.d != 1 || !isWhole(m.tx) || !isWhole(m.ty)) return {};
  return Move{static_cast<int>(m.tx), static_cast<int>(m.ty)};
}

// The pixels of a rectangle that stays upright on the device, if it covers them wholly.
bool FindUprightPixels(const RectF& rect, const FloatMatrix& matrix, const DevicePath& path,
                       bool antiAlias, Rect16& pixels) {
  const FloatMatrix& toDevice = path.Matrix().Get();
  if (matrix.b != 0 || matrix.c != 0 || toDevice.b != 0 || toDevice.c != 0) return false;
  return FindWholePixels(path.ToDevice(matrix.TransformPoint({rect.left, rect.top})),
                         path.ToDevice(matrix.TransformPoint({rect.right, rect.bottom})), antiAlias,
                         pixels);
}

}  // namespace

void RasterPort::Image(Ref<ImageObj> image, const FloatMatrix& matrix, uint32_t flags) {
  GiveBackRoom();
  const bool isMask = flags & (OLMImageStencil | OLMImageMask);
  if (!isMask && (image->IsVirtual() ? PaintVirtualImage(image, matrix, flags)
                                     : PaintDirect(*image, matrix, flags)))
    return;
  BasePort::Image(std::move(image), matrix, flags);
}

// The device, if it can take the image's pixels as they are. Null when colours, masks, blend modes
// or other settings would change them.
RasDev* RasterPort::FindPlainDevice(const ImageObj& image) {
  const RasterGState& state = State();
  if (!state.IsPlain() || state.transfer || deviceDCProc_) return nullptr;
  RasDev* device = NthDevice(0, groupDepth_);
  if (!device || device->IsOfDesktop() || NthDevice(1, groupDepth_)) return nullptr;
  const ColorSpace& space = *image.GetColorSpace();
  const bool isPlain =
      (image.Pixels() || image.IsVirtual()) && !image.IsEPS() && !image.GetChromaKey() &&
      image.Decode().empty() && image.Matte().empty() && space.GetFamily() <= ColorFamily::Lab &&
      space.SameColors(*device->Image()->GetColorSpace()) && !device->SharesMemoryWith(image);
  return isPlain ? device : nullptr;
}

// Finds the part of an area that the clip lets through, which may be empty. False when it is no
// rectangle.
bool RasterPort::FindClipRect(const Rect16& area, Rect16& visible) {
  visible = area;
  ClipPart* clip = FindClip(visible);
  if (!clip || clip->GetRun().IsRect()) return true;
  IntersectRect(area, DeviceReach(), visible);
  RunRowIndex* index = clip->Paint().Server()->GetRunIndex();
  return index && index->Covers(visible);
}

// False, and nothing painted, when the image needs a paint.
bool RasterPort::PaintDirect(const ImageObj& image, const FloatMatrix& matrix, uint32_t flags) {
  RasDev* device = FindPlainDevice(image);
  if (!device) return false;
  const RasterGState& state = State();
  const FloatMatrix m = FloatMatrix::Concat(matrix, GetMatrix());
  const std::optional<Move> move = FindMove(m);
  const RectF bounds = RectCast<float>(image.Bounds());
  const Rect16 reach = ToRect16(RoundOutward(
      move ? RectF{bounds.left + m.tx, bounds.top + m.ty, bounds.right + m.tx, bounds.bottom + m.ty}
           : m.TransformRectBounds(bounds)));
  Rect16 visible;  // what ends on the boundary of two pixels may touch the next
  if (!FindClipRect(ToRect16({reach.left - 1, reach.top - 1, reach.right + 1, reach.bottom + 1}),
                    visible))
    return false;
  const Run clip = RectRun(visible);
  const PixelRows& to = device->Pipeline().Rows();
  const uint8_t alpha = UnitToByte(state.alpha);
  const bool isOpaque = alpha == 255 && !image.GetColorSpace()->HasAlpha();
  const bool mixesPlainly = !device->Group().knockout && !device->HasBackdropAlpha() &&
                            (isOpaque || !linearization.IsValid());
  if (move) {
    const PixelRows from = image.Rows();
    Rect16 part;
    if (!IntersectRect(MovedRect(from.bounds, move->x, move->y), clip.bounds, part)) return true;
    device->MakeReady(part);
    if (isOpaque &&
        TransferImage(to, from, MovedRect(part, -move->x, -move->y), part.left, part.top))
      return true;
    if (mixesPlainly && !(GetPortOptions() & OLMOptionInterpolateImages))
      return TransferPixels(to, from, clip, to.bounds, move->x, move->y, alpha,
                            !device->Group().isolated);
  }
  return mixesPlainly && RowCompositor::Knows(to.format) &&
         PaintInOutline(image, matrix, m, flags, alpha, *device, visible);
}

// `toDevice`: the matrix, then the port's.
bool RasterPort::PaintInOutline(const ImageObj& image, const FloatMatrix& matrix,
                                const FloatMatrix& toDevice, uint32_t flags, uint8_t alpha,
                                RasDev& device, const Rect16& visible) {
  RasterGState& state = State();
  const uint32_t options = GetPortOptions();
  const RectF bounds = RectCast<float>(image.Bounds());
  Rect16 band;
  if (!IntersectRect(visible, device.Bounds(), band)) return true;
  const auto targetOf = [&](const Run& run) -> DirectTarget {
    device.MakeReady(band);
    return {device.Pipeline().Rows(), band, run, alpha, !device.Group().isolated, nullptr};
  };
  const auto paint = [&](const Run& run) {
    return !IntersectRect(run.bounds, band, band) ||
           PaintImageDirect(image, toDevice, flags, options, targetOf(run));
  };

  if (PaintsByCentres(flags, options)) {
    const Rect16 reach = ToRect16(RoundOutward(toDevice.TransformRectBounds(bounds)));
    return !IntersectRect(band, kPageRange, band) || paint(RectRun(reach));
  }
  const bool antiAlias = options & OLMOptionAntiAliasPaths;
  if (Rect16 pixels; FindUprightPixels(bounds, matrix, state.Path(), antiAlias, pixels))
    return paint(RectRun(pixels));
  DevicePath path(state.Path(), DevicePath::Share::Buffer);
  path.NewPath();
  AddOutline(bounds, matrix, path);
  if (antiAlias) {
    if (linearization.IsValid()) return false;  // soft edges are mixed
    return !IntersectRect(band, path.Reach(), band) ||
           PaintImageInPath(image, toDevice, flags, options, targetOf(RectRun(band)), path,
                            scratch_);
  }
  RunBuffer run;
  run.SetFromPath(path, FillRule::NonZero, band, scratch_, false);
  return run.get()->kind == RunKind::Spans && paint(*run.get());
}

}  // namespace olm
