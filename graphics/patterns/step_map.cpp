/*
 * Works out which pixels of the one drawn step each stretch of the device's columns or rows shows,
 * and what area and small shift that step is drawn with. An Axis reduces an upright grid to one
 * dimension and lets each step begin with its narrow gap or overlap. Pieces walks the axis in
 * device pixels; Columns and Rows then count its results from the edges of Bounds.
 */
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
  // The test is negated so that NaN, too, gives the empty area.
  if (!(left > -kMostSize && right < kMostSize && top > -kMostSize && bottom < kMostSize))
    return {};
  return ToRect16({static_cast<int>(left), static_cast<int>(top), static_cast<int>(right),
                   static_cast<int>(bottom)});
}

// ---- Upright grids ----

StepMap::Axis::Axis(double corner, double step, double cellSteps)
    : origin(corner + std::min(step, 0.0)), step(std::abs(step)) {
  const TileGrid::NarrowPart part = TileGrid::NarrowPartOf(cellSteps, this->step);
  if (part.steps == 0) {
    // A centre on the border of two steps, or rounded to just before it, thus counts to the later
    // one.
    origin -= TileGrid::kTieBreak;
    return;
  }
  const double width = part.steps * this->step;
  // A step ends with its gap, and begins with its overlap, unless it leads back.
  const bool leadsBack = step < 0;
  // With a step of 10 and a cell of 0.96 steps, the gap of 0.4 ends the step, so the origin moves
  // back by 0.4 to begin with it.
  if (part.isGap != leadsBack) origin -= width;
  origin += TileGrid::kTieBreak;
  narrow = width - 2 * TileGrid::kTieBreak;
}

StepMap::Axis StepMap::ColumnAxis() const {
  const auto& [across, down] = grid_.CellSteps();
  return Axis(grid_.Corner().x, grid_.Across().x + grid_.Down().x,  // one of them is 0
              grid_.IsTurnedByQuarter() ? down : across);
}
StepMap::Axis StepMap::RowAxis() const {
  const auto& [across, down] = grid_.CellSteps();
  return Axis(grid_.Corner().y, grid_.Across().y + grid_.Down().y,
              grid_.IsTurnedByQuarter() ? across : down);
}

int StepMap::Axis::PixelAt(double way) const {
  // Centres lie at x + 0.5: a border at 3.2 gives pixel 3, one at 3.6 gives pixel 4.
  return static_cast<int>(std::clamp(std::ceil(origin + way - 0.5), -0x1p29, 0x1p29));
}

// The offset that moves the middle of the narrow part to the centre of a pixel.
double StepMap::Axis::Aside() const {
  // A middle at -0.2 moves by -0.3, to the centre of pixel -1.
  const double middle = origin + narrow / 2;
  return narrow > 0 ? std::floor(middle) + 0.5 - middle : 0;
}

TileGrid::Vector2 StepMap::Aside() const {
  if (!grid_.IsUpright()) return {0, 0};
  return {ColumnAxis().Aside(), RowAxis().Aside()};
}

Vector<StepMap::Piece> StepMap::Axis::Pieces(int moved, int first, int end) const {
  Vector<Piece> pieces;
  // Starts a step early, so that rounding can't leave `first` uncovered. Pieces may still reach
  // beyond `first` and `end`.
  double i = std::floor((first - moved - origin) / step) - 1;
  if (!(std::abs(i) < TileGrid::kFarthest)) return pieces;  // there is no telling steps apart
  const auto add = [&](int from, int to, int shown) {
    if (from < to && moved + to > first) pieces.push_back({moved + from, moved + to, shown});
  };
  Axis drawn = *this;
  drawn.origin += Aside();
  const int drawnRest = drawn.PixelAt(narrow), drawnEnd = drawn.PixelAt(step);
  for (int start = PixelAt(i * step); moved + start < end; ++i) {
    const int rest = PixelAt(i * step + narrow), next = PixelAt((i + 1) * step);
    if (narrow == 0) {
      add(start, next, start - Rounded(i * step));
    } else {
      // The rest begins and ends as it was drawn: in its middle may be a pixel more or less.
      const int middle = (rest + next) / 2;
      // Being narrower than a pixel, this part holds one centre at most; if none, start equals
      // rest and nothing is added.
      add(start, rest, drawnRest - 1);
      add(rest, middle, drawnRest);
      // Counted back from the end: if 10 pixels were drawn from 1 on and 9 are needed, the halves
      // show 1 to 4 and 6 to 10.
      add(middle, next, drawnEnd - (next - middle));
    }
    start = next;
  }
  return pieces;
}

Vector<StepMap::Piece> StepMap::Columns(int first, int end) const {
  Vector<Piece> pieces = ColumnAxis().Pieces(dx_, first, end);
  for (Piece& piece : pieces) piece.from -= Bounds().left;
  return pieces;
}

Vector<StepMap::Piece> StepMap::Rows(int first, int end) const {
  Vector<Piece> pieces = RowAxis().Pieces(dy_, first, end);
  for (Piece& piece : pieces) piece.from -= Bounds().top;
  return pieces;
}

}  // namespace olm
