#include "tile_layers.h"

#include <algorithm>
#include <cmath>

namespace olm {
namespace {

// A pixel in parts of 1.
struct Layered {
  double shape, alpha;

  // Both start as the same byte where there is only one.
  static Layered At(const uint8_t* pixel, bool hasShape) {
    return {pixel[0] / 255.0, pixel[hasShape] / 255.0};
  }
};

uint8_t ToByte(double value) {
  return static_cast<uint8_t>(std::clamp(value * 255 + 0.5, 0.0, 255.0));
}

}  // namespace

// How much of a pixel lies in the tile's cell. The shares of tiles that meet add up to 1.
double TileLayers::ShareOf(double i, double j, int x, int y) const {
  constexpr int kSamples = 8;  // each way
  const TileGrid::Place perColumn = grid_.PerColumn(), perRow = grid_.PerRow(),
                        size = grid_.CellSteps(), centre = grid_.PlaceOf(x + 0.5, y + 0.5);
  const double across = centre.across - i, down = centre.down - j,
               reachAcross = (std::abs(perColumn.across) + std::abs(perRow.across)) / 2,
               reachDown = (std::abs(perColumn.down) + std::abs(perRow.down)) / 2;
  if (across <= -reachAcross || across >= size.across + reachAcross || down <= -reachDown ||
      down >= size.down + reachDown)
    return 0;
  if (across >= reachAcross && across <= size.across - reachAcross && down >= reachDown &&
      down <= size.down - reachDown)
    return 1;
  int inside = 0;
  for (int sample = 0; sample < kSamples * kSamples; ++sample) {
    const double dx = (sample % kSamples + 0.5) / kSamples - 0.5,
                 dy = (sample / kSamples + 0.5) / kSamples - 0.5;
    // From the device's origin on, so that neighbours round alike.
    const double u = centre.across + dx * perColumn.across + dy * perRow.across,
                 v = centre.down + dx * perColumn.down + dy * perRow.down;
    inside += u >= i && u < i + size.across && v >= j && v < j + size.down;
  }
  return inside / double(kSamples * kSamples);
}

void TileLayers::Add(double i, double j, const PixelRows& layer, const PixelRows& filled) const {
  constexpr uint8_t kWellCovered = 64;
  const bool hasShape = layer.format.hasShape;
  const int bytes = layer.format.bitsPerPixel / 8, firstColor = 1 + hasShape;
  const auto at = [&](const PixelRows& rows, int x, int y) {
    return rows.Row(y) + (x - rows.bounds.left) * bytes;
  };
  Rect16 area;
  if (!IntersectRect(layer.bounds, result_.bounds, area)) return;
  for (int y = area.top; y < area.bottom; ++y)
    for (int x = area.left; x < area.right; ++x) {
      const double share = ShareOf(i, j, x, y);
      if (share == 0) continue;
      int column = x, row = y;
      // A pixel that the cell barely covers has too few levels to tell its colour: it has that of the one
      // beside it which the cell covers best.
      if (*at(filled, x, y) < kWellCovered)
        for (int k = 0; k < 9; ++k) {
          const int nearX = std::clamp(x - 1 + k % 3, +layer.bounds.left, layer.bounds.right - 1),
                    nearY = std::clamp(y - 1 + k / 3, +layer.bounds.top, layer.bounds.bottom - 1);
          if (*at(filled, nearX, nearY) > *at(filled, column, row)) column = nearX, row = nearY;
        }
      const uint8_t *from = at(layer, column, row), full = *at(filled, column, row);
      if (*from == 0) continue;
      const Layered drawn = Layered::At(from, hasShape);
      const double shape = share * std::min(full ? *from / double(full) : 1.0, 1.0),
                   opacity = std::min(drawn.alpha / drawn.shape, 1.0), alpha = shape * opacity;

      uint8_t* to = at(result_, x, y);
      const Layered below = Layered::At(to, hasShape);
      const double shared = std::max(below.shape + shape - 1, 0.0);
      const double hidden = below.shape > 0 ? shared * opacity * below.alpha / below.shape : 0;
      const double left = below.alpha - hidden, total = left + alpha;
      if (total > 0)
        for (int c = firstColor; c < bytes; ++c)
          to[c] = static_cast<uint8_t>((to[c] * left + from[c] * alpha) / total + 0.5);
      to[0] = ToByte(std::min(below.shape + shape, 1.0));
      to[hasShape] = ToByte(total);
    }
}

}  // namespace olm
