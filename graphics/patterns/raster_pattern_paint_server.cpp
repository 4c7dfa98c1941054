#include "raster_pattern_paint_server.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "cell_edges.h"
#include "color_converter.h"
#include "color_mgr.h"
#include "constant_paint_server.h"
#include "content_digest.h"
#include "tile_layers.h"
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
  constexpr double kSmallArea = 8192, kMostExcess = 0x40000, kMostRatio = 4;
  if (!Contains(RectCast<int32_t>(kPageRange), cell)) return false;
  const double area = AreaOf(cell), wanted = AreaOf(band);
  return area < kSmallArea || area * kCacheBytesPerPixel <= static_cast<double>(cacheLimit) ||
         (area - wanted <= kMostExcess && area <= kMostRatio * wanted);
}

// Patterns in the cells of patterns start on quarters of a pixel. Each cell may show the next from
// another part of a pixel on: exactly placed, the cells to draw would double with each level.
float RoundNestedOffset(float offset) { return std::floor(4 * offset + 0.5f) / 4; }

// Rounds a matrix, so that equal ones are found in the cache. Hosts that paint each object under a
// matrix of its own set a mask with the inverse, and the product of the two differs in its last
// bits each time. `shown` moves by less than a 32nd of a pixel: the farther it lies from the
// origin, the fewer bits can be dropped.
FloatMatrix WithoutRoundingErrors(const FloatMatrix& matrix, const RectF& shown) {
  constexpr double kSteps = 64;  // of a pixel
  constexpr double kLastBits = 0x1p-17, kFloatBits = 0x1p-24;
  const double farthest = std::max({std::abs(shown.left), std::abs(shown.right),
                                    std::abs(shown.top), std::abs(shown.bottom), 1.0f});
  int exponent;
  std::frexp(
      std::max({std::abs(matrix.a), std::abs(matrix.b), std::abs(matrix.c), std::abs(matrix.d)}),
      &exponent);
  const double unit = std::clamp(std::exp2(std::floor(-std::log2(kSteps * farthest))),
                                 std::ldexp(kFloatBits, exponent), std::ldexp(kLastBits, exponent));
  const auto rounded = [](float value, double step) {
    return static_cast<float>(std::round(value / step) * step);
  };
  return {rounded(matrix.a, unit), rounded(matrix.b, unit),        rounded(matrix.c, unit),
          rounded(matrix.d, unit), rounded(matrix.tx, 1 / kSteps), rounded(matrix.ty, 1 / kSteps)};
}

// Reduces the offset to its fraction, and returns the whole pixels.
int TakeWholePixels(float& offset) {
  constexpr float kFarthest = 0x3000;
  if (!(std::abs(offset) <= kFarthest)) return 0;
  const float whole = std::floor(offset);
  offset -= whole;
  return static_cast<int>(whole);
}

// Drawing calls without a result leave their errors in the port.
void ThrowErrorOf(const BasePort& port) {
  if (port.GetZEVError().Error()) throw port.GetZEVError();
}

// The luminosity of pixels of alpha and gray.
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
  // The cell is drawn with the port's transfer functions, unless it sets its own. So the painter
  // must not apply them again.
  const BaseGState* outer = context.target && !asAlpha ? context.target->GetGState() : nullptr;
  transfer_ = outer ? outer->transfer : nullptr;
  if (transfer_) std::ranges::fill(context.transfer, nullptr);
  FloatMatrix matrix = FloatMatrix::Concat(paintMatrix, current);
  if (context.fillCache) {
    matrix.tx = RoundNestedOffset(matrix.tx);
    matrix.ty = RoundNestedOffset(matrix.ty);
  }
  if (!pattern_.HasSteps())
    matrix =
        WithoutRoundingErrors(matrix, pattern_.Matrix().TransformRectBounds(pattern_.CellBounds()));
  if (pattern_.HasSteps()) return PrepareTiling(matrix, device, context);

  const FloatMatrix toDevice = FloatMatrix::Concat(pattern_.Matrix(), matrix);
  // Outside a single cell, a colour paints nothing, and a mask has the value of its backdrop.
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

std::shared_ptr<DrawnCell> RasterPatternPaintServer::Draw(const Rect16& bounds,
                                                          const PaintContext& context,
                                                          bool keepsShape, const DrawProc& draw) {
  const ImageLayout layout{.bounds = RectCast<int32_t>(bounds),
                           .bitsPerPixel = 8 * (space_->NumComponents() + keepsShape)};
  const auto image = New<ImageObj>(space_, layout);
  image->InitBuffer(0);

  // The gray of a mask is a page of its own: nothing that is drawn there has to do with inks.
  const Ref<RasDev> parent(asAlpha_ ? nullptr : context.device);
  auto port =
      New<RasterPort>(New<RasDev>(parent, image, GroupFlags{.keepsShape = keepsShape}), nullptr);
  if (auto* outer = dynamic_cast<RasterPort*>(context.target)) port->DrawCellFor(*outer);
  port->GetGState()->SetTransfer(transfer_);
  port->PortOptions(OLMOptionsSet, context.options);
  if (!asAlpha_ && context.target) {
    port->DefineSpotColorPlatesFrom(*context.target);
    if (const Ref<ColorSpace>& process = context.target->GetProcessColorSpace())
      port->SetProcessColorSpace(process);
  }
  if (const Ref<PaintServer>& color = pattern_.GetTiling().initialColor)
    port->SetColorServer(color, {}, !context.deviceSpace->HasAlpha());
  draw(*port);
  ThrowErrorOf(*port);
  return std::allocate_shared<DrawnCell>(Allocator<DrawnCell>(), image, keepsShape);
}

std::shared_ptr<DrawnCell> RasterPatternPaintServer::DrawArea(const FloatMatrix& matrix,
                                                              const Rect16& area,
                                                              const PaintContext& context,
                                                              bool keepsShape, bool isRepeated) {
  Vector<CellEdges> edges;
  if (pattern_.HasSteps() && context.options & OLMOptionAntiAliasPaths) {
    const TileGrid grid = pattern_.GridUnder(matrix);
    if (!grid.IsUpright()) return DrawInLayers(grid, area, context, keepsShape, isRepeated);
    if (grid.HasGaps())
      edges.emplace_back(PixelTiles(grid, pattern_.CellBounds(), pattern_.GetTiling().steps),
                         pattern_.CellBounds(), RectCast<int32_t>(area));
  }
  return DrawAndCut(area, edges, context, keepsShape, [&](RasterPort& port) {
    // Without a clip, all of a large cell's outline would be scanned for each small fill.
    const Run visible = RectRun(area);
    port.RunClip(&visible);
    pattern_.DrawCells(matrix, port, area, true);
  });
}

std::shared_ptr<DrawnCell> RasterPatternPaintServer::DrawAndCut(const Rect16& bounds,
                                                                std::span<const CellEdges> edges,
                                                                const PaintContext& context,
                                                                bool keepsShape,
                                                                const DrawProc& draw) {
  const auto drawn = Draw(bounds, context, keepsShape, draw);
  if (std::ranges::none_of(edges,
                           [&](const CellEdges& part) { return part.ShowIn(drawn->pixels); }))
    return drawn;
  // Only its shape tells how much of a translucent pixel is covered. Keeping shapes takes several
  // times as long, so only the soft pixels are drawn again with them.
  auto shapes = drawn;
  if (!keepsShape && pattern_.UsesTransparency()) {
    RunRef soft = NewEmptyRun();
    for (const CellEdges& part : edges) soft = RunUnion(*soft, part.SoftPixels());
    shapes = Draw(bounds, context, true, [&](RasterPort& port) {
      port.RunClip(soft.get());
      draw(port);
    });
  }
  for (const CellEdges& part : edges) part.Cut(drawn->pixels, shapes->pixels);
  return drawn;
}

namespace {

void RemoveShape(PixelRows& pixels) {
  const PixelRows from = pixels;
  const int bytes = from.format.bitsPerPixel / 8 - 1;
  const int width = from.bounds.right - from.bounds.left;
  pixels.format.hasShape = false;
  pixels.format.bitsPerPixel = static_cast<uint16_t>(8 * bytes);
  pixels.rowBytes = static_cast<size_t>(width * bytes);
  for (int y = from.bounds.top; y < from.bounds.bottom; ++y) {
    const uint8_t* pixel = from.Row(y);
    uint8_t* to = pixels.Row(y);
    for (int x = 0; x < width; ++x, ++pixel)
      for (int i = 0; i < bytes; ++i) *to++ = *++pixel;
  }
}

}  // namespace

// Without the shapes, the edge of a tile couldn't be told from a translucent colour.
std::shared_ptr<DrawnCell> RasterPatternPaintServer::DrawInLayers(const TileGrid& grid,
                                                                  const Rect16& area,
                                                                  const PaintContext& context,
                                                                  bool keepsShape,
                                                                  bool isRepeated) {
  const bool usesShape = keepsShape || pattern_.UsesTransparency();
  const auto result = Draw(area, context, usesShape, [](RasterPort&) {});
  constexpr uint32_t kAntiAlias = OLMOptionAntiAliasPaths | OLMOptionAntiAliasText;
  const auto drawCell = [&](const FloatMatrix& toDevice, const Rect16& part, uint32_t options) {
    return Draw(part, context, usesShape, [&](RasterPort& port) {
      port.PortOptions(OLMOptionsSet, options);
      pattern_.DrawTile(toDevice, RectRun(part), port);
    });
  };
  Vector<std::shared_ptr<DrawnCell>> drawnEdges;
  TileEdges edges(grid, pattern_.CellBounds(),
                  [&](const FloatMatrix& toSamples, const Rect16& part) {
                    drawnEdges.push_back(drawCell(toSamples, part, context.options & ~kAntiAlias));
                    return drawnEdges.back()->pixels;
                  });
  TileLayers layers(result->pixels, grid, isRepeated, edges);
  const auto reachOf = [&](double i, double j) {
    constexpr int kBeside = 2;  // pixels around the cell
    const auto [left, top, right, bottom] =
        ToRect16(RoundOutward(grid.MatrixOf(i, j).TransformRectBounds(pattern_.CellBounds())));
    return ToRect16({left - kBeside, top - kBeside, right + kBeside, bottom + kBeside});
  };
  // In pixels. Up to this size, one drawing serves for all tiles of a repeated step. All others are
  // drawn one by one, as far as each shows.
  constexpr double kLargestLayer = 0x100000;
  const Rect16 first = reachOf(0, 0);
  if (isRepeated && Contains(kPageRange, first) && AreaOf(first) <= kLargestLayer) {
    const auto layer = drawCell(grid.ToDevice(), first, context.options);
    pattern_.ForTiles(grid, area, [&](double i, double j) {
      layers.Add({i, j}, layer->pixels, {0, 0});
    });
  } else {
    pattern_.ForTiles(grid, area, [&](double i, double j) {
      if (Rect16 bounds; IntersectRect(reachOf(i, j), area, bounds))
        layers.Add({i, j}, drawCell(grid.MatrixOf(i, j), bounds, context.options)->pixels, {i, j});
    });
  }
  layers.Finish();
  if (usesShape && !keepsShape) RemoveShape(result->pixels);
  return result;
}

std::shared_ptr<const DrawnCell> RasterPatternPaintServer::FindOrDraw(
    const FloatMatrix& toCell, const PaintContext& context, bool keepsShape,
    const std::function<std::shared_ptr<DrawnCell>()>& draw) {
  PatternCache* cache = CacheFor(context, context.patternCache);
  if (cache)
    if (auto kept = cache->Find(KeyOf(toCell, false, keepsShape, context))) return kept;
  const std::shared_ptr<DrawnCell> cell = draw();
  cell->Examine();
  if (cache) cache->Add(KeyOf(toCell, false, keepsShape, context), cell);
  return cell;
}

// ---- Tiles ----

void RasterPatternPaintServer::PrepareTiling(const FloatMatrix& matrix, Rect16& device,
                                             const PaintContext& context) {
  constexpr double kFarthest = 0x1p29;
  const TileGrid grid = pattern_.GridUnder(matrix);
  const TileGrid::Vector2 corner = grid.Corner();
  if (grid.StepArea() == 0 || !(std::abs(corner.x) < kFarthest && std::abs(corner.y) < kFarthest)) {
    device = {};
    return;
  }
  // The first step is drawn at the origin, wherever it lies.
  const int dx = FloorToInt(corner.x), dy = FloorToInt(corner.y);
  FloatMatrix near = matrix;
  near.tx = static_cast<float>(double{near.tx} - dx);
  near.ty = static_cast<float>(double{near.ty} - dy);
  const TileGrid nearGrid = pattern_.GridUnder(near);
  const StepMap map(nearGrid, dx, dy);

  std::optional<PixelTiles> onPixels;
  Rect32 cell = RectCast<int32_t>(map.Bounds());
  if (UsesPixelTiles(grid, context.options)) {
    onPixels.emplace(grid, pattern_.CellBounds(), pattern_.GetTiling().steps);
    cell = {0, 0, onPixels->Columns().SizeOfBoth(), onPixels->Rows().SizeOfBoth()};
  }
  ExamineContent(context, AreaOf(cell));
  const size_t cacheLimit = content_ && context.patternCache ? context.patternCache->Limit() : 0;
  if (cell.IsEmpty() || !IsWorthTiling(cell, device, cacheLimit))
    PrepareDirect(matrix, device, context.device->Bounds(), context);
  else if (onPixels)
    PreparePixelTiles(*onPixels, grid, device, context);
  else
    PrepareTiles(near, map, device, context);
}

void RasterPatternPaintServer::PrepareTiles(FloatMatrix matrix, const StepMap& map,
                                            const Rect16& band, const PaintContext& context) {
  const auto [asideX, asideY] = map.Aside();
  matrix.tx = static_cast<float>(matrix.tx + asideX);
  matrix.ty = static_cast<float>(matrix.ty + asideY);
  const TileGrid grid = pattern_.GridUnder(matrix);
  const bool keepsShape = !asAlpha_ && context.device->Group().keepsShape;
  auto drawn = FindOrDraw(grid.ToDevice(), context, keepsShape, [&] {
    return DrawArea(matrix, map.Bounds(), context, keepsShape, true);
  });
  if (grid.IsUpright())
    tiler_.emplace(std::move(drawn), map.Columns(band.left, band.right),
                   map.Rows(band.top, band.bottom), band);
  else
    tiler_.emplace(std::move(drawn), map, band);
  layout_ = PixelLayout::Of(tiler_->Format());
}

namespace {

// Grows the wanted area within `reach` to about so many pixels, if it has fewer.
Rect16 GrownArea(const Rect16& wanted, double pixels, const Rect16& reach) {
  if (!Contains(reach, wanted)) return wanted;
  if (2 * pixels >= AreaOf(reach)) return reach;
  const int side = static_cast<int>(std::sqrt(pixels));
  const auto grow = [&](int16_t& start, int16_t& end, int first, int last) {
    const int size = std::min(std::max(side, end - start), last - first);
    const int from = std::clamp((start + end - size) / 2, first, last - size);
    start = static_cast<int16_t>(std::min<int>(start, from));
    end = static_cast<int16_t>(std::max<int>(end, from + size));
  };
  Rect16 area = wanted;
  grow(area.left, area.right, reach.left, reach.right);
  grow(area.top, area.bottom, reach.top, reach.bottom);
  return area;
}

}  // namespace

void RasterPatternPaintServer::PrepareDirect(FloatMatrix matrix, Rect16 area, Rect16 reach,
                                             const PaintContext& context) {
  int dx = 0, dy = 0;
  if (context.fillCache) {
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
    // Fills outside the cached area are drawn by themselves at first. Once they have cost as much
    // as the cached area, a larger one is drawn and cached. This bounds both their number and the
    // time spent on pixels that no fill asks for.
    bool isKept = cache;
    if (drawn) {
      drawn->costBeside += AreaOf(area) + PlayingCost();
      isKept = drawn->costBeside >= drawn->cost;
      const auto pixelBytes = static_cast<size_t>(space_->NumComponents() + keepsShape);
      const Rect16 grown = GrownArea(area, drawn->cost + drawn->costBeside, reach);
      if (isKept &&
          AreaOf(grown) * static_cast<double>(pixelBytes) <= static_cast<double>(cache->Limit()))
        area = grown;
    }
    const auto made = DrawArea(matrix, area, context, keepsShape, false);
    if (asAlpha_) TakeMaskValues(made->pixels);
    made->cost = AreaOf(area) + PlayingCost();
    drawn = made;
    if (isKept) cache->Add(KeyOf(matrix, true, keepsShape, context), drawn);
  }
  image_ = drawn->image;
  raster_ = drawn->pixels;
  raster_.bounds = MovedRect(raster_.bounds, dx, dy);
  layout_ = PixelLayout::Of(raster_.format);
}

// How many pixels can be drawn in the time that it takes to play the cell outside the clip.
double RasterPatternPaintServer::PlayingCost() const {
  constexpr double kOfAnyCell = 1000, kPerRecordedByte = 0.7;
  const DispListPort* cell = pattern_.GetCell().get();
  return kOfAnyCell + kPerRecordedByte * (cell ? static_cast<double>(cell->RecordedBytes()) : 0);
}

// Computes the digest for the cache. Within the fill of an outer pattern nothing can change, so it
// leaves out the content.
void RasterPatternPaintServer::ExamineContent(const PaintContext& context, double pixels) {
  constexpr double kBytesReadPerPixel = 24, kMostBytes = 0x10000000;
  content_.reset();
  if (!pattern_.GetCell()) return;  // artwork of an EPS client is drawn anew each time
  ContentDigest digest(
      static_cast<size_t>(std::min(kBytesReadPerPixel * (pixels + PlayingCost()), kMostBytes)));
  if (!context.fillCache) pattern_.AddContent(digest);
  // Data from a client's callbacks count as unchanged while the paint stays set.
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
  return {.port = context.fillCache ? nullptr : context.target,
          .pattern = pattern_.Serial(),
          .content = *content_,
          .toCell = toCell,
          .deviceSpace = deviceSpace_,
          .processSpace = context.target->GetProcessColorSpace(),
          .transfer = transfer_,
          .plates = context.target->SpotColors().size(),
          .options = context.options,
          .colorMgrRevision = ColorRevision(),
          .isArea = isArea,
          .keepsShape = keepsShape,
          .asAlpha = asAlpha_};
}

// Tiles on whole pixels have up to two widths and two heights. All sizes are drawn into one raster:
// the smaller ones left and on top.
void RasterPatternPaintServer::PreparePixelTiles(const PixelTiles& tiles, const TileGrid& grid,
                                                 const Rect16& band, const PaintContext& context) {
  const bool keepsShape = !asAlpha_ && context.device->Group().keepsShape;
  const bool isKept = CacheFor(context, context.patternCache);
  // The smaller and the larger size, or 0. A drawing that isn't cached needs only those that the
  // fill shows.
  using Sizes = std::array<int, 2>;
  const auto sizesOf = [&](const PixelTiles::Axis& axis, int from, int to) {
    Sizes shown{};
    if (!isKept)
      axis.ForEachIn(from, to,
                     [&](int start, int end) { shown[end - start > axis.least] = end - start; });
    return shown != Sizes{} ? shown : Sizes{axis.least, axis.hasTwoSizes ? axis.least + 1 : 0};
  };
  const Sizes widths = sizesOf(tiles.Columns(), band.left, band.right);
  const Sizes heights = sizesOf(tiles.Rows(), band.top, band.bottom);
  const auto piecesOf = [](const PixelTiles::Axis& axis, const Sizes& sizes, int from, int to) {
    Vector<Tiler::Piece> pieces;
    axis.ForEachIn(from, to, [&](int start, int end) {
      pieces.push_back({start, end, end - start > axis.least ? sizes[0] : 0});
    });
    return pieces;
  };
  // The key has no offset, since the pixels don't depend on where the tiles lie.
  FloatMatrix key = grid.ToDevice();
  key.tx = key.ty = 0;
  const Rect32 bounds{0, 0, widths[0] + widths[1], heights[0] + heights[1]};
  const auto drawAll = [&] {
    struct Part {
      Rect32 area;
      PixelTiles tiles;
    };
    Vector<Part> parts;
    Vector<CellEdges> edges;
    for (const bool isLow : {false, true})
      for (const bool isWide : {false, true}) {
        const Rect32 area{isWide ? widths[0] : 0, isLow ? heights[0] : 0,
                          isWide ? bounds.right : widths[0], isLow ? bounds.bottom : heights[0]};
        if (area.IsEmpty()) continue;
        const RectF& cell = pattern_.CellBounds();
        const FloatPoint steps = pattern_.GetTiling().steps;
        parts.push_back(
            {area, PixelTiles(TileGrid(tiles.MatrixOf(area), cell, steps), cell, steps)});
        if (grid.HasGaps()) edges.emplace_back(parts.back().tiles, cell, area);
      }
    return DrawAndCut(ToRect16(bounds), edges, context, keepsShape, [&](RasterPort& port) {
      for (const Part& part : parts) {
        const SavedState saved(port);
        port.RunClip(NewRectRun(ToRect16(part.area)).get());
        pattern_.DrawPixelTiles(part.tiles, port, part.area, true);
      }
    });
  };
  auto drawn = FindOrDraw(key, context, keepsShape, drawAll);
  tiler_.emplace(std::move(drawn), piecesOf(tiles.Columns(), widths, band.left, band.right),
                 piecesOf(tiles.Rows(), heights, band.top, band.bottom), band);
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

// Turns a raster's pixels into a byte each, in place.
void RasterPatternPaintServer::TakeMaskValues(PixelRows& raster) const {
  constexpr int kStretch = 1024;
  uint8_t values[kStretch];
  const int width = raster.bounds.right - raster.bounds.left;
  for (int y = raster.bounds.top; y < raster.bounds.bottom; ++y) {
    uint8_t* row = raster.Row(y);
    for (int x = 0; x < width; x += kStretch) {
      const int count = std::min(width - x, kStretch);
      InWideVectors<LuminosityOver>(backdrop_, row + 2 * x, values, count);
      ApplyTransfer({values, static_cast<size_t>(count)});
      std::memcpy(row + x, values, static_cast<size_t>(count));
    }
  }
  raster.format = {};
}

bool RasterPatternPaintServer::PaintMaskDirect(const DirectTarget& target) {
  return !tiler_ && target.run.IsRect() && Contains(raster_.bounds, target.band) &&
         PaintThroughMask(target, raster_, 0, 0);
}

void RasterPatternPaintServer::PaintRow(const RowRequest& request, RowResult& result) {
  if (asAlpha_ && !tiler_) return PaintMaskRow(request, result);
  result.SetPixels(tiler_
                       ? tiler_->Row(request.x, request.y, request.width, request.color)
                       : raster_.Row(request.y) + (request.x - raster_.bounds.left) * layout_.bytes,
                   layout_);
  if (!asAlpha_) return;
  const uint8_t* pixels = result.pixels;
  if (layout_.shape >= 0) {
    for (int i = 0; i < request.width; ++i)
      std::memmove(request.color + 2 * i, pixels + 3 * i + 1, 2);
    pixels = request.color;
  }
  InWideVectors<LuminosityOver>(backdrop_, pixels, request.mask, request.width);
  ApplyTransfer({request.mask, static_cast<size_t>(request.width)});
  result = RowResult(request);
  result.color = request.mask;
}

// Outside the raster, the mask's value is that of its backdrop.
void RasterPatternPaintServer::PaintMaskRow(const RowRequest& request, RowResult& result) const {
  const Rect16& drawn = raster_.bounds;
  const int first = std::max<int>(request.x, drawn.left);
  const int end = std::min<int>(request.x + request.width, drawn.right);
  const int count = request.y >= drawn.top && request.y < drawn.bottom ? end - first : 0;
  if (count == request.width) {
    result.color = raster_.Row(request.y) + (first - drawn.left);
    return;
  }
  uint8_t backdrop = backdrop_;
  ApplyTransfer({&backdrop, 1});
  std::memset(request.mask, backdrop, static_cast<size_t>(request.width));
  if (count > 0)
    std::memcpy(request.mask + (first - request.x), raster_.Row(request.y) + (first - drawn.left),
                static_cast<size_t>(count));
  result.color = request.mask;
}

void RasterPatternPaintServer::ApplyTransfer(std::span<uint8_t> values) const {
  if (const std::span<const uint8_t> table = pattern_.TransferTable(); !table.empty())
    for (uint8_t& value : values) value = table[value];
}

}  // namespace olm
