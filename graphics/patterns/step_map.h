// One step of a pattern is drawn, with all tiles that reach into it, and repeated over the device.
// Each pixel of the device belongs to the step that its centre lies in. Steps are moved by whole
// pixels, so that all look alike. This rounding may show pixels from just outside the drawn step,
// so these are drawn, too.
//
// A gap or an overlap between upright tiles may be narrower than a pixel. Only pixels whose centre
// lies in it show it, as if each tile were drawn, which keeps the pattern's tone.
#pragma once

#include "olm_memory.h"
#include "tile_grid.h"

namespace olm {

class StepMap {
 public:
  // `grid` has its first step near the origin. Pixel (x, y) of the device is (x - dx, y - dy)
  // there.
  StepMap(const TileGrid& grid, int dx, int dy)
      : grid_(grid),
        dx_(dx),
        dy_(dy),
        perPixel_(grid.PerColumn()),
        pixels_{1 / std::abs(perPixel_.across), 1 / std::abs(perPixel_.down)} {}

  // How far the drawn step is to be moved, by less than a pixel, so that it shows a narrow gap or overlap.
  TileGrid::Vector2 Aside() const;
  // The area to draw. Empty if it is larger than a device.
  Rect16 Bounds() const;

  // For upright grids: a stretch of the device's columns, or rows, shows those from `from` on,
  // counted from the first of the bounds.
  struct Piece {
    int start, end, from;
  };
  Vector<Piece> Columns(int first, int end) const;
  Vector<Piece> Rows(int first, int end) const;

  // For any grid: calls visit(i, length, column, row) for the stretches of a row of the device from
  // (x, y) on. Each begins with its pixel i, which shows the one at (column, row).
  template <typename Visit>
  void ForRow(int x, int y, int count, Visit visit) const {
    const TileGrid::Place start = grid_.PlaceOf(x - dx_ + 0.5, y - dy_ + 0.5);
    for (int i = 0; i < count;) {
      const double placeAcross = start.across + i * perPixel_.across,
                   placeDown = start.down + i * perPixel_.down;
      const double across = std::floor(placeAcross), down = std::floor(placeDown);
      const double left =
          std::min(PixelsLeft(placeAcross - across, perPixel_.across, pixels_.across),
                   PixelsLeft(placeDown - down, perPixel_.down, pixels_.down));
      const int length = left < count - i ? std::max(static_cast<int>(left), 1) : count - i;
      const auto [offsetX, offsetY] = grid_.OffsetOf(across, down);
      visit(i, length, x - dx_ + i - Rounded(offsetX), y - dy_ - Rounded(offsetY));
      i += length;
    }
  }

 private:
  static int Rounded(double offset) {
    return static_cast<int>(std::clamp(std::floor(offset + 0.5), -0x1p29, 0x1p29));
  }
  // The number of pixels until the next step, from a fraction of this one on. `pixels`: of a whole
  // step.
  static double PixelsLeft(double fraction, double perPixel, double pixels) {
    return perPixel < 0 ? std::floor(fraction * pixels) + 1 : std::ceil((1 - fraction) * pixels);
  }

  // The columns of an upright grid, or its rows.
  struct Axis {
    double origin, step;  // where the first step begins on the device, and its length
    double narrow = 0;    // the width of a gap or an overlap that it begins with, if that is narrow

    Axis(double corner, double step, double cellSteps);
    int PixelAt(double way) const;  // the first with its centre behind this way from the origin
    double Aside() const;
    Vector<Piece> Pieces(int moved, int first, int end) const;
  };
  Axis ColumnAxis() const;
  Axis RowAxis() const;

  TileGrid grid_;
  int dx_, dy_;
  TileGrid::Place perPixel_, pixels_;  // along a row: steps for a pixel, and pixels for a step
};

}  // namespace olm
