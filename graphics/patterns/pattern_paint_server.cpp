#include "pattern_paint_server.h"

#include <cmath>

#include "raster_pattern_paint_server.h"
#include "tile_grid.h"

namespace olm {
namespace {

constexpr RectF kTiledBounds{-4e6f, -4e6f, 4e6f, 4e6f};
constexpr double kMostOriginsInCell = 20;
constexpr double kMostDrawnTiles = 1 << 20;

constinit uint64_t patternsMade = 0;

}  // namespace

PatternPaintServer::PatternPaintServer(const FloatMatrix& matrix, const RectF& cellBounds,
                                       uint32_t flags)
    : PaintServer(PaintKind::Pattern, ColorSpace::DeviceGray(), matrix, flags),
      serial_(++patternsMade),
      cellBounds_(cellBounds) {
  bounds_ = matrix.TransformRectBounds(cellBounds);
}

PatternPaintServer::PatternPaintServer(Ref<DispListPort> cell, const FloatMatrix& matrix,
                                       const RectF& cellBounds, uint32_t flags, Tiling tiling)
    : PatternPaintServer(matrix, cellBounds, flags) {
  if (cellBounds.IsEmpty()) throw OLMInternalException();
  cell_ = std::move(cell);
  tiling_ = std::move(tiling);
  if (tiling_.steps.x == 0 || tiling_.steps.y == 0) {
    tiling_.steps = {};
    bounds_ = PaintServer::GetBoundingBox(kTiledBounds);
    return;
  }
  const double across = std::ceil((cellBounds.right - cellBounds.left) / std::abs(tiling_.steps.x));
  const double down = std::ceil((cellBounds.bottom - cellBounds.top) / std::abs(tiling_.steps.y));
  if (!(across * down <= kMostOriginsInCell)) throw OLMInternalException();
  bounds_ = kTiledBounds;
}

PatternPaintServer::PatternPaintServer(Ref<DispListPort> group, const FloatMatrix& matrix,
                                       const RectF& bounds, uint32_t flags, Mask mask)
    : PatternPaintServer(matrix, bounds, flags) {
  cell_ = std::move(group);
  mask_ = std::move(mask);
  if (mask_.space->NumComponents() > std::ssize(mask_.backdrop)) throw OLMBadParamException();
  if (!mask_.transfer) return;
  if (mask_.transfer->DimIn() != 1) throw OLMBadParamException();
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
  epsClient_ = std::move(client);
}

void PatternPaintServer::DrawCell(BasePort& port) {
  const OpenedToClient opened(port);
  if (cell_)
    cell_->Play(PortClient(port.GetContainer()), nullptr);
  else
    epsClient_->PlayArtwork(port.GetContainer());
}

void PatternPaintServer::DrawTile(const FloatMatrix& toDevice, GStatePort& port) {
  const SealedState sealed(port);
  port.SetMatrix(toDevice);
  port.NewPath();
  port.Rect(cellBounds_.left, cellBounds_.top, cellBounds_.right, cellBounds_.bottom);
  port.Clip();
  port.NewPath();
  DrawCell(port);
}

void PatternPaintServer::DrawCells(const FloatMatrix& matrix, BasePort& target,
                                   const Rect16& area) {
  auto* port = dynamic_cast<GStatePort*>(&target);
  if (!port) throw OLMInternalException();
  if (tiling_.initialColor) port->SetColorServer(tiling_.initialColor, {}, false);
  const FloatMatrix toDevice = FloatMatrix::Concat(Matrix(), matrix);
  if (!HasSteps()) return DrawTile(toDevice, *port);

  const TileGrid grid(toDevice, tiling_.steps);
  const RectF cell = grid.ToDevice().TransformRectBounds(cellBounds_);
  const TileGrid::Area offsets{double(area.left) - cell.right, double(area.top) - cell.bottom,
                               double(area.right) - cell.left, double(area.bottom) - cell.top};
  if (grid.CountIn(offsets) > kMostDrawnTiles) throw OLMInternalException();
  const TileGrid::Culler culler(grid, cellBounds_, area);
  grid.ForEachIn(offsets, [&](double dx, double dy) {
    if (culler.Misses(dx, dy)) return;
    FloatMatrix tile = grid.ToDevice();
    tile.tx = static_cast<float>(tile.tx + dx);
    tile.ty = static_cast<float>(tile.ty + dy);
    DrawTile(tile, *port);
  });
}

Ref<RasterPaintServer> PatternPaintServer::MakeRasterServer() {
  return New<RasterPatternPaintServer>(*this);
}

}  // namespace olm
