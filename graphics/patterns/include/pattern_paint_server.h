// Paints made of drawing: a cell that is repeated at fixed steps or stands alone, a soft mask from
// the luminosity of a group, and the artwork of an EPS graphic.
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "display_list_port.h"
#include "eps_client.h"
#include "paint_server.h"
#include "run.h"

namespace olm {

class PixelTiles;
class RasterPort;
class TileGrid;

class PatternPaintServer : public PaintServer {
 public:
  struct Tiling {
    FloatPoint steps;               // if either is 0, there is only one cell
    Ref<PaintServer> initialColor;  // of an uncoloured pattern
    int32_t type = 0;               // the client's own
  };
  struct Mask {
    Ref<ColorSpace> space;
    std::array<float, 4> backdrop = {};  // the colour where the group draws nothing
    Ref<Function> transfer;              // from luminosity to the mask's value; may be null
  };

  // OLMInternalException for empty bounds, and when more than 20 tiles would begin in a cell.
  PatternPaintServer(Ref<DispListPort> cell, const FloatMatrix& matrix, const RectF& cellBounds,
                     uint32_t flags, Tiling tiling);
  // OLMBadParamException for a space of more than four components, and for a transfer function with
  // other than one input.
  PatternPaintServer(Ref<DispListPort> group, const FloatMatrix& matrix, const RectF& bounds,
                     uint32_t flags, Mask mask);
  PatternPaintServer(Ref<EPSClient> client, const Rect32& bounds, const FloatMatrix& matrix);

  const Ref<DispListPort>& GetCell() const { return cell_; }  // null for EPS
  uint64_t Serial() const { return serial_; }                 // no two patterns have the same
  const RectF& CellBounds() const { return cellBounds_; }
  bool HasSteps() const { return tiling_.steps.x != 0; }
  const Tiling& GetTiling() const { return tiling_; }
  const Mask& GetMask() const { return mask_; }  // empty unless the pattern is a soft mask
  std::span<const uint8_t> TransferTable() const { return transferTable_; }  // 256 bytes, or none

  bool HasAlpha() const override {
    return !cell_ || cell_->Uses().alpha ||
           (tiling_.initialColor && tiling_.initialColor->HasAlpha());
  }
  bool UsesTransparency() const override {
    return !cell_ || cell_->Uses().transparency ||
           (tiling_.initialColor && tiling_.initialColor->UsesTransparency());
  }
  bool HasIntermediateValues() const override { return !cell_ || cell_->Uses().intermediateValues; }
  bool UsesNonNormalBlend() const override { return !cell_ || cell_->Uses().nonNormalBlend; }
  bool UsesOverPrint() const override { return !cell_ || cell_->Uses().overprint; }
  bool Equal(const PaintServer& other) const override { return this == &other; }

  void AddContent(ContentDigest& digest) const override;
  void DrawCell(BasePort& port) override;
  void DrawCells(const FloatMatrix& matrix, BasePort& port, const Rect16& area) override {
    DrawCells(matrix, port, area, false);
  }
  // `areCut`: tiles on whole pixels are drawn for CellEdges to cut.
  void DrawCells(const FloatMatrix& matrix, BasePort& port, const Rect16& area, bool areCut);
  // The grid of the pattern's tiles, under a matrix like that of DrawCells.
  TileGrid GridUnder(const FloatMatrix& matrix) const;
  // Calls draw(i, j) for each tile that touches the area, in order. OLMInternalException for too many.
  void ForTiles(const TileGrid& grid, const Rect16& area,
                const std::function<void(double, double)>& draw) const;
  // Draws the tiles of a grid on whole pixels.
  void DrawPixelTiles(const PixelTiles& tiles, RasterPort& port, const Rect32& area, bool areCut);
  // Draws one cell, clipped to its bounds, or to a run. The port's state stays as it is.
  void DrawTile(const FloatMatrix& toDevice, RasterPort& port) {
    DrawTile(toDevice, toDevice, cellBounds_, port);
  }
  void DrawTile(const FloatMatrix& toDevice, const Run& clip, RasterPort& port);

  Ref<RasterPaintServer> MakeRasterServer() override;

 private:
  PatternPaintServer(const FloatMatrix& matrix, const RectF& cellBounds, uint32_t flags);
  static double CountIn(const TileGrid& grid, const Rect16& area);
  void PlayCell(BasePort& port);
  // Draws one cell, clipped to a rectangle under a matrix of its own.
  void DrawTile(const FloatMatrix& toDevice, const FloatMatrix& clipToDevice, const RectF& clip,
                RasterPort& port);

  uint64_t serial_;
  RectF cellBounds_;
  Ref<DispListPort> cell_;
  Ref<EPSClient> epsClient_;
  Tiling tiling_;
  Mask mask_;
  Vector<uint8_t> transferTable_;
};

}  // namespace olm
