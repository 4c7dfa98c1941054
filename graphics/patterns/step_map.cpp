#include "step_map.h"

namespace olm {

Rect16 StepMap::Bounds() const {
  constexpr double kMargin = 2, kMostSize = 16000;
  const TileGrid::Vector2 corner = grid_.Corner(), across = grid_.Across(), down = grid_.Down();
  const auto reach = [](double start, double one, double other) {
    return std::pair(std::floor(start + std::min(one, 0.0) + std::min(other, 0.0)) - kMargin,
                     std::ceil(start + std::max(one, 0.0) + std::max(other, 0.0)) + kMargin);
  };
  const auto [left, right] = reach(corner.x, across.x, down.x);
  const auto [top, bottom] = reach(corner.y, across.y, down.y);
  if (!(left > -kMostSize && right < kMostSize && top > -kMostSize && bottom < kMostSize))
    return {};
  return ToRect16({static_cast<int>(left), static_cast<int>(top), static_cast<int>(right),
                   static_cast<int>(bottom)});
}

// A pixel belongs to the last step that begins before its centre, or on it.
Vector<StepMap::Piece> StepMap::PiecesOf(double origin, double step, int moved, int first,
                                         int end) {
  Vector<Piece> pieces;
  const auto startOf = [&](double i) {
    return moved + static_cast<int>(std::clamp(
                       std::ceil(origin + i * step - 0.5 - TileGrid::kTieBreak), -0x1p29, 0x1p29));
  };
  double i = std::floor((first - moved - origin) / step) - 1;
  if (!(std::abs(i) < TileGrid::kFarthest)) return pieces;  // there is no telling steps apart
  for (int start = startOf(i); start < end;) {
    const int next = startOf(i + 1);
    if (start < next && next > first)
      pieces.push_back({start, next, start - moved - Rounded(i * step)});
    start = next;
    ++i;
  }
  return pieces;
}

Vector<StepMap::Piece> StepMap::Columns(int first, int end) const {
  const double step = grid_.Across().x + grid_.Down().x;  // one of them is 0
  Vector<Piece> pieces =
      PiecesOf(grid_.Corner().x + std::min(step, 0.0), std::abs(step), dx_, first, end);
  for (Piece& piece : pieces) piece.from -= Bounds().left;
  return pieces;
}

Vector<StepMap::Piece> StepMap::Rows(int first, int end) const {
  const double step = grid_.Across().y + grid_.Down().y;
  Vector<Piece> pieces =
      PiecesOf(grid_.Corner().y + std::min(step, 0.0), std::abs(step), dy_, first, end);
  for (Piece& piece : pieces) piece.from -= Bounds().top;
  return pieces;
}

}  // namespace olm
