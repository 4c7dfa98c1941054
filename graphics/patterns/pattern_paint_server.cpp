/*
 * Draws pattern cells, soft mask groups and EPS artwork into ports. The constructors check the
 * geometry and fix the bounds; DrawCells then draws a single cell, tiles on whole pixels, or tiles
 * at their exact places. These ways all end in a DrawTile, which sets up clip and matrix and plays
 * the cell. Counts of tiles are checked before drawing starts, and a guard shared by all patterns
 * limits nested work.
 */
#include "pattern_paint_server.h"

#include <cmath>

#include "cell_edges.h"
#include "content_digest.h"
#include "olm.h"
#include "raster_pattern_paint_server.h"
#include "tile_grid.h"

namespace olm {
namespace {

constexpr double kMostOriginsInCell = 20;
constexpr double kMostDrawnTiles = 1 << 20;

// Raised before it is used, so serials start at 1.
constinit uint64_t patternsMade = 0;

// Scope guard for drawing the cells of a pattern, which may be painted with further patterns. It
// limits the depth and the total work of all patterns within an outermost one. Patterns that blend
// or overprint can't be cached, since the page below them differs each time: a few nested levels
// would draw for hours. And a client's artwork may create new artwork without end.
class NestedCells {
 public:
  NestedCells(double tiles, const Rect16& area) {
    constexpr int kMostNested = 32;
    constexpr double kPixelsPerTile = 4096;  // that are filled in the time which a tile takes
    constexpr double kMostPixels = 0x1p34;   // about a minute
    // The work of the outermost pattern isn't counted, only what is drawn within it. A nested
    // drawing of 100 tiles on 1000 by 1000 pixels adds 409,600 + 1,000,000; about 12,000 of these
    // reach the limit.
    if (depth_ == 0) pixels_ = 0;
    if (depth_ > 0)
      pixels_ +=
          tiles * kPixelsPerTile + double(area.right - area.left) * double(area.bottom - area.top);
    // Thrown before depth_ is raised: the destructor doesn't run for an object whose constructor
    // throws, so the depth stays balanced.
    if (depth_ == kMostNested || pixels_ > kMostPixels)
      throw OLMInternalException("patterns within patterns are too deep, or draw too many pixels");
    ++depth_;
  }
  NestedCells(const NestedCells&) = delete;
  ~NestedCells() { --depth_; }

 private:
  static inline int depth_ = 0;
  static inline double pixels_ = 0;  // below the outermost
};

}  // namespace

PatternPaintServer::PatternPaintServer(const FloatMatrix& matrix, const RectF& cellBounds,
                                       uint32_t flags)
    : PaintServer(PaintKind::Pattern, ColorSpace::DeviceGray(), matrix, flags),
      serial_(++patternsMade),
      cellBounds_(cellBounds) {
  // Holds for a single cell, a mask and EPS artwork. The constructor for tilings replaces it when
  // there are steps.
  bounds_ = matrix.TransformRectBounds(cellBounds);
}

PatternPaintServer::PatternPaintServer(Ref<DispListPort> cell, const FloatMatrix& matrix,
                                       const RectF& cellBounds, uint32_t flags, Tiling tiling)
    : PatternPaintServer(matrix, cellBounds, flags) {
  if (cellBounds.IsEmpty())
    throw OLMInternalException("the cell of a pattern or soft mask has empty bounds");
  cell_ = std::move(cell);
  tiling_ = std::move(tiling);
  answeredBounds_ = kEverywhere;
  if (tiling_.steps.x == 0 || tiling_.steps.y == 0) {
    // Both are cleared even if only one was 0, because HasSteps looks at x alone.
    tiling_.steps = {};
    return;
  }
  // Computed in doubles: as floats, the smallest quotients would be 0.
  const double width = double{cellBounds.right} - cellBounds.left,
               height = double{cellBounds.bottom} - cellBounds.top;
  // A cell of 100 by 50 with steps of 30 and 20 gives 4 across and 3 down, so 12 tiles, which is
  // allowed. Steps may be negative, hence the absolute values.
  const double across = std::ceil(width / std::abs(tiling_.steps.x)),
               down = std::ceil(height / std::abs(tiling_.steps.y));
  // Written as a negation so that NaN, for which each comparison is false, is refused too.
  if (!(across * down <= kMostOriginsInCell))
    throw OLMInternalException("the steps of a pattern are too small for its cell");
  bounds_ = kUnbounded;
}

PatternPaintServer::PatternPaintServer(Ref<DispListPort> group, const FloatMatrix& matrix,
                                       const RectF& bounds, uint32_t flags, Mask mask)
    : PatternPaintServer(matrix, bounds, flags) {
  cell_ = std::move(group);
  mask_ = std::move(mask);
  if (mask_.space->NumComponents() > std::ssize(mask_.backdrop))
    throw OLMBadParamException("a soft mask's space has more than four components");
  // Without a function the table stays empty, which tells users of the mask that there is nothing
  // to look up.
  if (!mask_.transfer) return;
  if (mask_.transfer->DimIn() != 1)
    throw OLMBadParamException("a soft mask's transfer function must have one input");
  // Has room for all outputs of the function, though only the first goes into the table. Entry 51,
  // for example, holds the function's value at 51 / 255 = 0.2.
  Vector<float> outputs(static_cast<size_t>(mask_.transfer->DimOut()));
  for (int i = 0; i < 256; ++i) {
    const float input = static_cast<float>(i) * (1.0f / 255);
    mask_.transfer->Evaluate(&input, outputs.data());
    transferTable_.push_back(UnitToByte(outputs[0]));
  }
}

PatternPaintServer::PatternPaintServer(Ref<EPSClient> client, const Rect32& bounds,
                                       const FloatMatrix& matrix)
    : PatternPaintServer(matrix, RectCast<float>(bounds), 0) {
  // cell_ stays null, which is how the other methods recognize artwork. What it will draw isn't
  // known beforehand, so the queries for alpha, blending and the like answer true.
  epsClient_ = std::move(client);
}

void PatternPaintServer::AddContent(ContentDigest& digest) const {
  if (cell_)
    cell_->AddContent(digest);
  else
    digest.AddArtwork();
}

void PatternPaintServer::DrawCell(BasePort& port) {
  if (tiling_.initialColor) port.SetColorServer(tiling_.initialColor, {}, false);
  PlayCell(port);
}

void PatternPaintServer::PlayCell(BasePort& port) {
  const OpenedToClient opened(port);
  if (cell_)
    cell_->Play(PortClient(port.GetContainer()), nullptr);
  else
    epsClient_->PlayArtwork(port.GetContainer());
}

void PatternPaintServer::DrawTile(const FloatMatrix& toDevice, const FloatMatrix& clipToDevice,
                                  const RectF& clip, RasterPort& port) {
  const SealedState sealed(port);
  // The clip has its own matrix because it may already be in device coordinates while the cell is
  // not. It has to be applied before the cell's matrix is set.
  port.SetMatrix(clipToDevice);
  port.NewPath();
  port.Rect(clip.left, clip.top, clip.right, clip.bottom);
  port.Clip();
  // The clip's rectangle must not become part of the first path that the cell builds.
  port.NewPath();
  port.SetMatrix(toDevice);
  PlayCell(port);
}

void PatternPaintServer::DrawTile(const FloatMatrix& toDevice, const Run& clip, RasterPort& port) {
  const SealedState sealed(port);
  port.RunClip(&clip);
  port.NewPath();
  port.SetMatrix(toDevice);
  PlayCell(port);
}

void PatternPaintServer::DrawPixelTiles(const PixelTiles& tiles, RasterPort& port,
                                        const Rect32& area, bool areCut) {
  const PixelTiles::Axis &columns = tiles.Columns(), &rows = tiles.Rows();
  const auto forRows = [&](const auto& draw) {
    // The overhangs are added crosswise, after at the start and before at the end: a tile above
    // the area can have a cell that hangs down into it.
    rows.ForEachAsDrawn(area.top - rows.after, area.bottom + rows.before, draw);
  };
  const auto forColumns = [&](const auto& draw) {
    columns.ForEachAsDrawn(area.left - columns.after, area.right + columns.before, draw);
  };
  const auto draw = [&](int left, int right, int top, int bottom) {
    const Rect32 pixels{left, top, right, bottom};
    const RectF cell = tiles.CellOn(pixels, cellBounds_);
    // The empty matrix leaves the clip as it is, since CellOn has already placed the cell on the
    // device's pixels.
    DrawTile(tiles.MatrixOf(pixels), {}, areCut ? CellEdges::Uncut(cell, pixels) : cell, port);
  };
  // Where cells overlap, the later one covers the earlier, so the nesting of the loops decides
  // what is seen. Under a quarter turn it is swapped to keep the pattern's own order.
  if (tiles.AreTurnedByQuarter())  // the rows of the pattern are columns here
    forColumns([&](int left, int right) {
      forRows([&](int top, int bottom) { draw(left, right, top, bottom); });
    });
  else
    forRows([&](int top, int bottom) {
      forColumns([&](int left, int right) { draw(left, right, top, bottom); });
    });
}

TileGrid PatternPaintServer::GridUnder(const FloatMatrix& matrix) const {
  return TileGrid(FloatMatrix::Concat(Matrix(), matrix), cellBounds_, tiling_.steps);
}

double PatternPaintServer::CountIn(const TileGrid& grid, const Rect16& area) {
  const double tiles = grid.CountIn(area);
  if (tiles > kMostDrawnTiles)
    throw OLMInternalException("too many tiles of a pattern are to be drawn");
  return tiles;
}

void PatternPaintServer::ForTiles(const TileGrid& grid, const Rect16& area,
                                  const std::function<void(double, double)>& draw) const {
  // Counting comes first, so too many tiles throw before the depth changes. The guard has to live
  // until the last tile is drawn.
  const NestedCells nested(CountIn(grid, area), area);
  grid.ForEachIn(area, draw);
}

void PatternPaintServer::DrawCells(const FloatMatrix& matrix, BasePort& target, const Rect16& area,
                                   bool areCut) {
  auto* port = dynamic_cast<RasterPort*>(&target);
  if (!port) throw OLMInternalException();
  // Set once for all tiles: DrawTile leaves the port's state as it was, so each cell starts with
  // this colour and not with one left by the cell before.
  port->SetColorServer(tiling_.initialColor ? tiling_.initialColor : GetDefaultColorServer(), {},
                       false);
  if (!HasSteps()) {
    // A single cell needs the guard as well, since its drawing may be painted with further
    // patterns.
    const NestedCells nested(1, area);
    const FloatMatrix toDevice = FloatMatrix::Concat(Matrix(), matrix);
    return DrawTile(toDevice, *port);
  }

  const TileGrid grid = GridUnder(matrix);
  if (UsesPixelTiles(grid, port->GetPortOptions())) {
    const NestedCells nested(CountIn(grid, area), area);
    return DrawPixelTiles(PixelTiles(grid, cellBounds_, tiling_.steps), *port,
                          RectCast<int32_t>(area), areCut);
  }
  const bool antiAlias = port->GetPortOptions() & OLMOptionAntiAliasPaths;
  ForTiles(grid, area, [&](double i, double j) {
    const FloatMatrix tile = grid.MatrixOf(i, j);
    if (antiAlias)
      DrawTile(tile, *port);
    else
      DrawTile(tile, *grid.PixelsOf(i, j, area), *port);
  });
}

Ref<RasterPaintServer> PatternPaintServer::MakeRasterServer() {
  return New<RasterPatternPaintServer>(*this);
}

}  // namespace olm
