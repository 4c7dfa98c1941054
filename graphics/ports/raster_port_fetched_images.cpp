// Paints over images whose pixels must be fetched before anything is painted.
//
// The pixels of a virtual image come from a client on demand. The visible tiles are put together first, so that no
// borders show between them; for a large image this is done for one part of the device after another. The pixels of an
// image in the page's own memory would change while it is painted, so they are copied. Fetched pixels serve a single
// operation: the state keeps the client's paint.

#include <algorithm>
#include <cmath>

#include "clip.h"
#include "image_outline.h"
#include "image_paint_server.h"
#include "olm.h"
#include "raster_port.h"
#include "virtual_image_iterator.h"

namespace olm {
namespace {

// The pixels of an image that lie under an area of the device, with the neighbours that smoothing
// reads. Beside an image that is extended they are those of its nearest edge. False when there are
// none.
bool FindNeeded(const ImagePaintServer& paint, const FloatMatrix& toDevice, uint32_t options,
                const Rect16& area, Rect32& needed) {
  constexpr int kNeighbours = 2,
                kReducedNeighbours = 4;  // pixels of the image, and of its reduced copy
  const Rect32& bounds = paint.Image()->Bounds();
  FloatMatrix fromDevice = toDevice;
  if (!fromDevice.Invert()) return false;
  const bool isMoved = toDevice.a == 1 && toDevice.b == 0 && toDevice.c == 0 && toDevice.d == 1 &&
                       toDevice.tx == std::floor(toDevice.tx) &&
                       toDevice.ty == std::floor(toDevice.ty) &&
                       !(options & (OLMOptionSmoothImages | OLMOptionInterpolateImages));
  // A pixel of the reduced copy is made of 1 / scale columns or rows of the image. `extent` is how far apart the
  // corners of a device pixel lie in the image.
  const auto marginOf = [&](float scale, float extent) {
    if (isMoved) return 0.0f;
    const bool isReduced = options & OLMOptionSmoothImages && scale < 1;
    return kNeighbours + (isReduced ? kReducedNeighbours * std::max(1 / scale, extent) : 0);
  };
  const RectF pixel = fromDevice.TransformRectBounds({0, 0, 1, 1});
  const float marginX = marginOf(std::hypot(toDevice.a, toDevice.b), pixel.right - pixel.left);
  const float marginY = marginOf(std::hypot(toDevice.c, toDevice.d), pixel.bottom - pixel.top);
  const RectF under = fromDevice.TransformRectBounds(RectCast<float>(area));
  Rect32 wanted = RoundOutward(
      {under.left - marginX, under.top - marginY, under.right + marginX, under.bottom + marginY});
  const bool isExtended = ExtendsImage(paint.Flags(), options);
  if (!isExtended && !IntersectRect(RoundOutward(under), bounds, needed)) return false;
  if (isExtended || paint.Flags() & OLMImageInterpolate || options & OLMOptionSmoothImages) {
    // At least two samples of each edge are needed: one alone would not be interpolated.
    const Rect32 edges = RoundOutward({bounds.right - marginX - 2, bounds.bottom - marginY - 2,
                                       bounds.left + marginX + 2, bounds.top + marginY + 2});
    wanted = {std::min(wanted.left, edges.left), std::min(wanted.top, edges.top),
              std::max(wanted.right, edges.right), std::max(wanted.bottom, edges.bottom)};
  }
  return IntersectRect(wanted, bounds, needed);
}

IRasterPaint WithPixels(const ImagePaintServer& paint, Ref<ImageObj> pixels) {
  return IRasterPaint(
      Ref<PaintServer>(New<ImagePaintServer>(std::move(pixels), paint.Matrix(), paint.Flags())));
}

// The union of rectangles as device pixels. It is built from halves (divide and conquer), so that many rectangles take
// little longer each.
RunRef UniteOnDevice(std::span<const Rect32> rects, const FloatMatrix& toDevice) {
  if (rects.empty()) return NewEmptyRun();
  if (rects.size() == 1) return CopyRun(*RunBuffer(RectCast<float>(rects[0]), toDevice).get());
  const size_t half = rects.size() / 2;
  return RunUnion(*UniteOnDevice(rects.first(half), toDevice),
                  *UniteOnDevice(rects.subspan(half), toDevice));
}

// The part of a shape on the device that shows one of the tiles.
RunRef CutToTiles(const Run& shape, TileCover& tiles, const FloatMatrix& toDevice) {
  return RunIntersect(shape, *UniteOnDevice(tiles.Parts(), toDevice));
}

// The pixels of an image that painters may look at, though not show, when they paint the needed ones: they
// work on whole pixels of the device, and on some beside the area.
Rect32 FindHeld(const ImageObj& image, const Rect32& needed, const FloatMatrix& toDevice) {
  constexpr float kPixelsBeside = 2;
  FloatMatrix fromDevice = toDevice;
  Rect32 held = image.Bounds();
  if (!fromDevice.Invert()) return held;
  const RectF pixel = fromDevice.TransformRectBounds({0, 0, 1, 1});
  const float width = kPixelsBeside * (pixel.right - pixel.left) + 1,
              height = kPixelsBeside * (pixel.bottom - pixel.top) + 1;
  const auto [left, top, right, bottom] = RectCast<float>(needed);
  IntersectRect(RoundOutward({left - width, top - height, right + width, bottom + height}), held,
                held);
  return held;
}

// The memory that a part of an image takes.
double BytesOf(const ImageObj& image, const Rect32& part) {
  return (double(part.bottom) - part.top) * (double(part.right) - part.left) *
         image.BitsPerPixel() / 8;
}

constexpr double kMostBytes = 0x4000000;

}  // namespace

// Whether an image lies in the memory of the port's devices. The devices of outer groups count, too, since the end of a
// group paints on them.
bool RasterPort::IsOnPage(const ImageObj& image) {
  for (int level = 0; level <= groupDepth_; ++level)
    for (int i = 0; const RasDev* device = NthDevice(i, level); ++i)
      if (device->SharesMemoryWith(image)) return true;
  return false;
}

// An image paint whose pixels must be fetched, or null.
const ImagePaintServer* RasterPort::UnfetchedPaint(const IRasterPaint& paint) {
  if (!paint.Paint() || paint.Paint()->Kind() != PaintKind::Image) return nullptr;
  const auto* server = static_cast<const ImagePaintServer*>(paint.Paint().get());
  return server->Image()->IsVirtual() || IsOnPage(*server->Image()) ? server : nullptr;
}

// A composite of images, over copies of those that lie on the page.
IRasterPaint RasterPort::WithoutPage(const IRasterPaint& composite) {
  Vector<Ref<ImageObj>> images;
  bool isOnPage = false;
  for (const Ref<PaintServer>& member : composite.Paint()->Members()) {
    Ref<ImageObj> image = static_cast<const ImagePaintServer&>(*member).Image();
    if (IsOnPage(*image)) {
      image = image->WithCopyOf(image->Bounds());
      isOnPage = true;
    }
    images.push_back(std::move(image));
  }
  return isOnPage ? IRasterPaint(composite.Paint()->WithImages(images)) : composite;
}

// An image with the pixels that lie in `needed`; null when the client of a virtual image has none of them. `tiles` gets
// the client's tiles.
Ref<ImageObj> RasterPort::FetchPixels(const Ref<ImageObj>& image, const Rect32& needed,
                                      const FloatMatrix& toDevice, TileCover* tiles) {
  const Rect32 held = FindHeld(*image, needed, toDevice);
  const Ref<ImageObj> pixels =
      image->IsVirtual() ? ReadVirtualImage(image, needed, held, tiles) : image;
  return pixels && IsOnPage(*pixels) ? pixels->WithCopyOf(held) : pixels;
}

// The pixels of `area` that a rectangle covers.
RunBuffer RasterPort::RunOf(const RectF& rect, const FloatMatrix& matrix, const Rect16& area,
                            bool antiAlias) {
  DevicePath outline(State().Path(), DevicePath::Share::Nothing);
  outline.NewPath();
  AddOutline(rect, matrix, outline);
  RunBuffer run;
  run.SetFromPath(outline, FillRule::NonZero, area, scratch_, antiAlias);
  return run;
}

// Fetches the pixels of a virtual image and paints them straight on the device, like those of any other image. Returns
// false when they are too many, or when the image needs a paint.
bool RasterPort::PaintVirtualImage(const Ref<ImageObj>& image, const FloatMatrix& matrix,
                                   uint32_t flags) {
  if (!FindPlainDevice(*image)) return false;
  const FloatMatrix toDevice = FloatMatrix::Concat(matrix, GetMatrix());
  const RectF reach = toDevice.TransformRectBounds(RectCast<float>(image->Bounds()));
  Rect32 needed;
  TileCover tiles;
  Ref<ImageObj> pixels;
  {
    const RasterDrawScope scope(*this, groupDepth_);
    Rect16 area = kWholeRange;
    ClipPart* clip = FindClip(area);
    if (!clip || !CutToReach(area) || !IntersectRect(ToRect16(RoundOutward(reach)), area, area))
      return true;
    const RunBuffer shape = RunOf(RectCast<float>(image->Bounds()), matrix, area,
                                  GetPortOptions() & OLMOptionAntiAliasPaths);
    if (!IntersectRect(shape.get()->bounds, area, area) || !clip->Shows(*shape.get(), area) ||
        !FindNeeded(*New<ImagePaintServer>(image, matrix, flags), toDevice, GetPortOptions(), area,
                    needed))
      return true;
    if (BytesOf(*image, needed) > kMostBytes) return false;
    pixels = FetchPixels(image, needed, toDevice, &tiles);
  }
  if (!pixels) return true;
  if (tiles.IsWhole()) {
    Image(pixels, matrix, flags);
    return true;
  }
  const SavedState saved(*this);
  RunClip(CutToTiles(RectRun(kWholeRange), tiles, toDevice).get());
  Image(pixels, matrix, flags);
  return true;
}

bool RasterPort::FetchSoftMasks(PaintState& paint, const Rect16& area) {
  for (SoftMask* softMask : {&paint.softMask, &paint.stencil}) {
    const ImagePaintServer* mask = UnfetchedPaint(softMask->paint);
    if (!mask) continue;
    const FloatMatrix matrix = FloatMatrix::Concat(mask->Matrix(), softMask->matrix);
    const FloatMatrix toDevice = FloatMatrix::Concat(matrix, GetMatrix());
    Rect32 needed;
    if (!FindNeeded(*mask, toDevice, paint.options, area, needed)) return false;
    Ref<ImageObj> pixels = FetchPixels(mask->Image(), needed, toDevice);
    if (!pixels) return false;
    softMask->paint = WithPixels(*mask, std::move(pixels));
  }
  return true;
}

// Whether a shape that is painted with an image has a pixel where the image lies, or beside it: even the
// thinnest image may hold a pixel's centre.
bool RasterPort::ShowsPaint(const ImagePaintServer& color, const Run& run, const Rect16& area) {
  const FloatMatrix matrix = State().ColorPaintMatrix();
  FloatMatrix fromDevice = FloatMatrix::Concat(matrix, GetMatrix());
  if (ExtendsImage(color.Flags(), GetPortOptions()) || !fromDevice.Invert()) return true;
  const RectF pixel = fromDevice.TransformRectBounds({0, 0, 1, 1});
  const float width = pixel.right - pixel.left, height = pixel.bottom - pixel.top;
  const auto [left, top, right, bottom] = RectCast<float>(color.Image()->Bounds());
  const RunBuffer around =
      RunOf({left - width, top - height, right + width, bottom + height}, matrix, area, false);
  Rect16 part = area;
  ClipPart* clip = FindClip(part);
  return clip && clip->Shows(*RunIntersect(run, *around.get()), part);
}

void RasterPort::PaintWithImages(PaintState& paint, const Run& run, const Rect16& area) {
  constexpr int kLeastSide = 64;  // of an area that is halved
  RunRef cut;
  const Run* shape = &run;
  if (const ImagePaintServer* color = UnfetchedPaint(paint.color)) {
    const Ref<ImageObj>& image = color->Image();
    const FloatMatrix toDevice = FloatMatrix::Concat(State().ColorPaintMatrix(), GetMatrix());
    Rect32 needed;
    if (!ShowsPaint(*color, run, area) ||
        !FindNeeded(*color, toDevice, paint.options, area, needed))
      return;
    const int width = area.right - area.left, height = area.bottom - area.top;
    if (image->IsVirtual() && BytesOf(*image, needed) > kMostBytes &&
        std::max(width, height) >= 2 * kLeastSide) {
      Rect16 halves[] = {area, area};
      if (width > height)
        halves[0].right = halves[1].left = static_cast<int16_t>(area.left + width / 2);
      else
        halves[0].bottom = halves[1].top = static_cast<int16_t>(area.top + height / 2);
      for (const Rect16& half : halves) {
        PaintState part = paint;
        PaintWithImages(part, *RunIntersect(run, RectRun(half)), half);
      }
      return;
    }
    TileCover tiles;
    Ref<ImageObj> pixels = FetchPixels(image, needed, toDevice, &tiles);
    if (!pixels) return;
    if (image->IsVirtual() && !tiles.IsWhole())
      shape = (cut = CutToTiles(run, tiles, toDevice)).get();
    paint.color = WithPixels(*color, std::move(pixels));
  } else if (paint.color.Paint() && paint.color.Paint()->Kind() == PaintKind::CompositeOfImages) {
    paint.color = WithoutPage(paint.color);
  }
  if (!FetchSoftMasks(paint, area)) return;
  const CursorGuard cursor(*this, groupDepth_, area);
  PaintRun(*shape, area, paint);
}

}  // namespace olm
