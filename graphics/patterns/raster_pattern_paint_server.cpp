#include "raster_pattern_paint_server.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "color_converter.h"
#include "color_mgr.h"
#include "content_digest.h"
#include "wide_vectors.h"

namespace olm {
namespace {

uint8_t GrayOf(const PatternPaintServer::Mask& mask) {
  if (!mask.space) return 0;
  float gray = 0;
  ColorConverter(mask.space, ColorSpace::DeviceGray(), nullptr)
      .ConvertOne(mask.backdrop.data() + mask.space->HasAlpha(), &gray);
  return UnitToByte(gray);
}

template <typename T>
double AreaOf(const Rect<T>& rect) {
  return (double(rect.right) - rect.left) * (double(rect.bottom) - rect.top);
}

// Whether drawing one whole cell is cheaper than drawing the tiles over the band. It always is for
// a cell of which the cache holds several: the next fill will find it.
bool IsWorthTiling(const Rect32& cell, const Rect16& band, size_t cacheLimit) {
  constexpr double kCacheBytesPerPixel = 16;  // four cells of four bytes a pixel
  constexpr double kLargestSide = 32766;      // of a device around the origin
  constexpr double kSmallArea = 8192, kMostExcess = 0x40000, kMostRatio = 4;
  if (double(cell.right) - cell.left > kLargestSide ||
      double(cell.bottom) - cell.top > kLargestSide)
    return false;
  const double area = AreaOf(cell), wanted = AreaOf(band);
  return area < kSmallArea || area * kCacheBytesPerPixel <= static_cast<double>(cacheLimit) ||
         (area - wanted <= kMostExcess && area <= kMostRatio * wanted);
}

// Patterns in the cells of patterns start on quarters of a pixel. Each cell may show the next from
// another part of a pixel on: exactly placed, the cells to draw would double with each level.
float RoundNestedOffset(float offset) { return std::floor(4 * offset + 0.5f) / 4; }

// Answers what was taken from the offset.
int TakeWholePixels(float& offset) {
  constexpr float kFarthest = 0x3000;
  if (!(std::abs(offset) <= kFarthest)) return 0;
  const float whole = std::floor(offset);
  offset -= whole;
  return static_cast<int>(whole);
}

// What the cell did wrong in a call without a result has stayed in its port.
void ThrowErrorOf(const BasePort& port) {
  if (port.GetZEVError().Error()) throw port.GetZEVError();
}

// From pixels of alpha and gray.
void LuminosityOver(uint8_t backdrop, const uint8_t* __restrict pixels, uint8_t* __restrict values,
                    int count) {
  for (int i = 0; i < count; ++i) {
    const uint16_t alpha = pixels[2 * i], gray = pixels[2 * i + 1];
    const auto mixed = static_cast<uint16_t>(gray * alpha + backdrop * (255 - alpha));
    values[i] = static_cast<uint8_t>(alpha == 0 ? backdrop : alpha == 255 ? gray : mixed >> 8);
  }
}

}  // namespace

RasterPatternPaintServer::RasterPatternPaintServer(PatternPaintServer& pattern)
    : RasterPaintServer(Ref<PaintServer>(&pattern)),
      pattern_(pattern),
      backdrop_(GrayOf(pattern.GetMask())) {}

const Ref<ColorSpace>& RasterPatternPaintServer::GetColorSpace() const {
  return space_ ? space_ : pattern_.GetColorSpace();
}

// ---- Drawing the raster ----

void RasterPatternPaintServer::Prepare(Rect16& device, const FloatMatrix& paintMatrix,
                                       const FloatMatrix& current, PaintContext& context,
                                       bool asAlpha) {
  context.usesAlpha = context.usesTransparency = true;
  asAlpha_ = asAlpha;
  ChooseColorSpace(context);
  // What the cell draws goes through the functions then, unless it has its own.
  const BaseGState* outer = context.target && !asAlpha ? context.target->GetGState() : nullptr;
  transfer_ = outer ? outer->transfer : nullptr;
  if (transfer_) std::ranges::fill(context.transfer, nullptr);
  const FloatMatrix matrix = FloatMatrix::Concat(paintMatrix, current);
  const FloatMatrix toDevice = FloatMatrix::Concat(pattern_.Matrix(), matrix);

  if (pattern_.HasSteps()) {
    const TileGrid grid(toDevice, pattern_.GetTiling().steps);
    const Rect32 cell = RoundOutward(grid.ToDevice().TransformRectBounds(pattern_.CellBounds()));
    ExamineContent(context, AreaOf(cell));
    if (cell.IsEmpty() || grid.StepArea() == 0)
      device = {};
    else if (IsWorthTiling(cell, device,
                           content_ && context.patternCache ? context.patternCache->Limit() : 0))
      PrepareTiles(grid, cell, device, context);
    else
      PrepareDirect(matrix, device, context.device->Bounds(), context);
    return;
  }

  // Beside a single cell a colour paints nothing, and a mask has its backdrop.
  const Rect32 cell = RoundOutward(toDevice.TransformRectBounds(pattern_.CellBounds()));
  Rect16 area, reach;
  IntersectRect(ToRect16(cell), device, area);
  IntersectRect(ToRect16(cell), context.device->Bounds(), reach);
  if (!asAlpha || cell.IsEmpty()) device = area;
  if (area.IsEmpty()) return;
  ExamineContent(context, AreaOf(area));
  PrepareDirect(matrix, area, reach, context);
}

void RasterPatternPaintServer::ChooseColorSpace(const PaintContext& context) {
  const Ref<ColorSpace>& wanted = asAlpha_ ? ColorSpace::DeviceGray() : context.deviceSpace;
  if (wanted == deviceSpace_) return;
  const bool hasPalette = wanted->GetFamily() == ColorFamily::Indexed;
  space_ = (hasPalette ? wanted->GetBase() : wanted)->WithAlpha(true);
  deviceSpace_ = wanted;
}

Ref<RasterPort> RasterPatternPaintServer::OpenRaster(const Rect16& bounds,
                                                     const PaintContext& context, bool keepsShape) {
  const ImageLayout layout{.bounds = RectCast<int32_t>(bounds),
                           .bitsPerPixel = 8 * (space_->NumComponents() + keepsShape)};
  image_ = New<ImageObj>(space_, layout);
  image_->InitBuffer(0);
  raster_ = image_->Rows();
  raster_.format.hasShape = keepsShape;
  layout_ = PixelLayout::Of(raster_.format);

  auto port = New<RasterPort>(
      New<RasDev>(Ref<RasDev>(context.device), image_, GroupFlags{.keepsShape = keepsShape}),
      nullptr);
  if (auto* outer = dynamic_cast<RasterPort*>(context.target)) port->DrawCellFor(*outer);
  port->GetGState()->transfer = transfer_;
  port->PortOptions(OLMOptionsSet, context.options);
  port->shadingBounds = RectCast<float>(bounds);
  if (!asAlpha_ && context.target) {
    port->DefineSpotColorPlatesFrom(*context.target);
    if (const Ref<ColorSpace>& process = context.target->GetProcessColorSpace())
      port->SetProcessColorSpace(process);
  }
  if (const Ref<PaintServer>& color = pattern_.GetTiling().initialColor)
    port->SetColorServer(color, {}, !context.deviceSpace->HasAlpha());
  return port;
}

namespace {

// An area of `reach` around the one that is wanted, many times as large as what was drawn before:
// so all of the reach is drawn after a few fills, wherever they lie.
Rect16 GrownArea(const Rect16& wanted, const Rect16& drawn, const Rect16& reach) {
  const int margin = 2 * std::max(drawn.right - drawn.left, drawn.bottom - drawn.top);
  const auto bound = [](int value) {
    return static_cast<int16_t>(std::clamp(value, -0x8000, 0x7FFF));
  };
  const Rect16 grown{bound(wanted.left - margin), bound(wanted.top - margin),
                     bound(wanted.right + margin), bound(wanted.bottom + margin)};
  Rect16 area;
  IntersectRect(grown, reach, area);
  return Contains(area, wanted) ? area : wanted;
}

}  // namespace

void RasterPatternPaintServer::PrepareDirect(FloatMatrix matrix, Rect16 area, Rect16 reach,
                                             const PaintContext& context) {
  int dx = 0, dy = 0;
  if (context.fillCache) {
    matrix.tx = RoundNestedOffset(matrix.tx);
    matrix.ty = RoundNestedOffset(matrix.ty);
    dx = TakeWholePixels(matrix.tx);
    dy = TakeWholePixels(matrix.ty);
    area = MovedRect(area, -dx, -dy);
    reach = MovedRect(reach, -dx, -dy);
  }
  const bool keepsShape = !asAlpha_ && context.device->Group().keepsShape;
  PatternCache* cache = CacheFor(context, context.areaCache);
  std::shared_ptr<const DrawnCell> drawn =
      cache ? cache->Find(KeyOf(matrix, true, keepsShape, context)) : nullptr;
  if (!drawn || !Contains(drawn->pixels.bounds, area)) {
    if (drawn) {
      const Rect16 grown = GrownArea(area, drawn->pixels.bounds, reach);
      const auto pixelBytes = static_cast<size_t>(space_->NumComponents() + keepsShape);
      if (AreaOf(grown) * static_cast<double>(pixelBytes) <= static_cast<double>(cache->Limit()))
        area = grown;
    }
    const Ref<RasterPort> port = OpenRaster(area, context, keepsShape);
    // Without a clip, all of a large cell's outline would be scanned for each small fill.
    const Run visible{0, RunKind::Spans, area, Run::kHeaderSize};
    port->RunClip(&visible);
    pattern_.DrawCells(matrix, *port, area);
    ThrowErrorOf(*port);
    drawn = std::allocate_shared<DrawnCell>(Allocator<DrawnCell>(), image_, keepsShape);
    if (cache) cache->Add(KeyOf(matrix, true, keepsShape, context), drawn);
  }
  image_ = drawn->image;
  raster_ = drawn->pixels;
  raster_.bounds = MovedRect(raster_.bounds, dx, dy);
  layout_ = PixelLayout::Of(raster_.format);
}

// One step from the cell's corner, if the cell fills it: only then do tiles meet all around.
std::optional<RectF> RasterPatternPaintServer::StepToRepair(const PaintContext& context) const {
  if (!(context.options & OLMOptionAntiAliasPaths)) return std::nullopt;
  const RectF& cell = pattern_.CellBounds();
  const FloatPoint steps = pattern_.GetTiling().steps;
  const RectF step{steps.x > 0 ? cell.left : cell.right + steps.x,
                   steps.y > 0 ? cell.top : cell.bottom + steps.y,
                   steps.x > 0 ? cell.left + steps.x : cell.right,
                   steps.y > 0 ? cell.top + steps.y : cell.bottom};
  RectF common;
  if (!IntersectRect(step, cell, common) || common != step) return std::nullopt;
  return step;
}

// Within the fill of an outer pattern nothing can change.
void RasterPatternPaintServer::ExamineContent(const PaintContext& context, double pixels) {
  // That many bytes are read in the time that it takes to draw a pixel, or to play a recorded byte.
  constexpr double kPerPixel = 16, kPerRecordedByte = 64, kMostBytes = 0x10000000;
  content_.reset();
  if (!pattern_.GetCell()) return;  // artwork of an EPS client is drawn anew each time
  const auto recorded = static_cast<double>(pattern_.GetCell()->RecordedBytes());
  ContentDigest digest(
      static_cast<size_t>(std::min(kPerPixel * pixels + kPerRecordedByte * recorded, kMostBytes)));
  if (!context.fillCache) pattern_.AddContent(digest);
  // A client is asked once, for as long as the paint stays set.
  if (digest.HasAnswers()) digest.Add(context.paintSetting);
  if (digest.IsWhole()) content_ = digest.Value();
}

PatternCache* RasterPatternPaintServer::CacheFor(const PaintContext& context,
                                                 PatternCache* ofPort) const {
  if (!content_) return nullptr;
  if (context.fillCache) return context.fillCache;
  return ofPort && ofPort->Limit() > 0 ? ofPort : nullptr;
}

PatternCache::Key RasterPatternPaintServer::KeyOf(const FloatMatrix& toCell, bool isArea,
                                                  bool keepsShape,
                                                  const PaintContext& context) const {
  return {.pattern = pattern_.Serial(),
          .content = *content_,
          .toCell = toCell,
          .deviceSpace = deviceSpace_,
          .processSpace = context.target->GetProcessColorSpace(),
          .transfer = transfer_,
          .plates = context.target->SpotColors().size(),
          .options = context.options,
          .colorMgrRevision = GetColorMgr() ? GetColorMgr()->Revision() : 0,
          .isArea = isArea,
          .keepsShape = keepsShape,
          .asAlpha = asAlpha_};
}

void RasterPatternPaintServer::PrepareTiles(const TileGrid& grid, const Rect32& cell,
                                            const Rect16& band, const PaintContext& context) {
  // The cell is drawn around the origin, wherever tile (0, 0) lies.
  const int width = cell.right - cell.left, height = cell.bottom - cell.top;
  const Rect16 bounds{static_cast<int16_t>(-width / 2), static_cast<int16_t>(-height / 2),
                      static_cast<int16_t>(width - width / 2),
                      static_cast<int16_t>(height - height / 2)};
  FloatMatrix toCell = grid.ToDevice();
  toCell.tx = static_cast<float>(double{toCell.tx} - cell.left + bounds.left);
  toCell.ty = static_cast<float>(double{toCell.ty} - cell.top + bounds.top);
  if (context.fillCache) {
    toCell.tx = RoundNestedOffset(toCell.tx);
    toCell.ty = RoundNestedOffset(toCell.ty);
  }

  // Without the shape, the repair could not tell the edge of a tile from a translucent colour.
  const std::optional<RectF> step = StepToRepair(context);
  const bool keepsShape =
      (!asAlpha_ && context.device->Group().keepsShape) || (step && pattern_.UsesTransparency());
  PatternCache* cache = CacheFor(context, context.patternCache);
  std::shared_ptr<const DrawnCell> drawn =
      cache ? cache->Find(KeyOf(toCell, false, keepsShape, context)) : nullptr;
  if (!drawn) {
    const Ref<RasterPort> port = OpenRaster(bounds, context, keepsShape);
    port->SetStrokeAdjust(false);
    pattern_.DrawTile(toCell, *port);
    ThrowErrorOf(*port);
    const auto made =
        std::allocate_shared<DrawnCell>(Allocator<DrawnCell>(), std::move(image_), keepsShape);
    made->Examine();
    if (step && !made->isOpaque && RepairTileEdges(raster_, *step, toCell)) made->Examine();
    drawn = made;
    if (cache) cache->Add(KeyOf(toCell, false, keepsShape, context), drawn);
  }
  tiler_.emplace(std::move(drawn), cell, grid, band);
  layout_ = PixelLayout::Of(tiler_->Format());
}

void RasterPatternPaintServer::Finish() noexcept {
  tiler_.reset();
  image_ = nullptr;
  raster_ = {};
}

// ---- Rows ----

bool RasterPatternPaintServer::PaintDirect(const DirectTarget& target) {
  if (asAlpha_) return PaintMaskDirect(target);
  return tiler_ ? tiler_->PaintDirect(target) : PaintFromPixels(target, raster_, 0, 0);
}

// In strips that stay in the processor's cache.
bool RasterPatternPaintServer::PaintMaskDirect(const DirectTarget& target) {
  constexpr int kStripBytes = 0x4000;
  if (tiler_ || !target.run.IsRect()) return false;
  const int width = target.band.right - target.band.left, height = kStripBytes / width + 1;
  Vector<uint8_t> values(std::min(height, target.band.bottom - target.band.top) * width +
                         RowRequest::kSlack);
  const bool isOneStretch = raster_.bounds == target.band && raster_.rowBytes == 2 * size_t(width);
  DirectTarget strip = target;
  for (int top = target.band.top; top < target.band.bottom; top += height) {
    strip.band.top = static_cast<int16_t>(top);
    strip.band.bottom = static_cast<int16_t>(std::min(top + height, +target.band.bottom));
    const PixelRows mask{{}, strip.band, values.data(), static_cast<size_t>(width)};
    if (isOneStretch) {
      const int count = width * (strip.band.bottom - top);
      InWideVectors<LuminosityOver>(backdrop_, raster_.Row(top), values.data(), count);
      ApplyTransfer({values.data(), static_cast<size_t>(count)});
    } else {
      for (int y = top; y < strip.band.bottom; ++y)
        PaintMaskRow({.x = strip.band.left, .y = y, .width = width, .mask = mask.Row(y)});
    }
    if (!PaintThroughMask(strip, mask, 0, 0)) return false;  // the first, if any
  }
  return true;
}

void RasterPatternPaintServer::PaintRow(const RowRequest& request, RowResult& result) {
  if (asAlpha_) {
    PaintMaskRow(request);
    result.color = request.mask;
    return;
  }
  result.SetPixels(tiler_
                       ? tiler_->Row(request.x, request.y, request.width, request.color)
                       : raster_.Row(request.y) + (request.x - raster_.bounds.left) * layout_.bytes,
                   layout_);
}

void RasterPatternPaintServer::PaintMaskRow(const RowRequest& request) {
  uint8_t* values = request.mask;
  const Rect16& drawn = raster_.bounds;
  if (tiler_) {
    const uint8_t* pixels = tiler_->Row(request.x, request.y, request.width, request.color);
    if (tiler_->Format().hasShape) {
      for (int i = 0; i < request.width; ++i)
        std::memmove(request.color + 2 * i, pixels + 3 * i + 1, 2);
      pixels = request.color;
    }
    InWideVectors<LuminosityOver>(backdrop_, pixels, values, request.width);
  } else {
    const int first = std::max<int>(request.x, drawn.left);
    const int end = std::min<int>(request.x + request.width, drawn.right);
    const int count = request.y >= drawn.top && request.y < drawn.bottom ? end - first : 0;
    if (count < request.width) std::memset(values, backdrop_, request.width);
    if (count > 0)
      InWideVectors<LuminosityOver>(backdrop_, raster_.Row(request.y) + 2 * (first - drawn.left),
                                    values + (first - request.x), count);
  }
  ApplyTransfer({values, static_cast<size_t>(request.width)});
}

void RasterPatternPaintServer::ApplyTransfer(std::span<uint8_t> values) const {
  if (const std::span<const uint8_t> table = pattern_.TransferTable(); !table.empty())
    for (uint8_t& value : values) value = table[value];
}

}  // namespace olm
