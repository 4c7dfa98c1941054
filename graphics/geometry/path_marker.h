// Marks what the lines of a path pass through, where that is known line by line. A quarter of a pixel is
// covered when a line passes through it, or when it lies inside. A line along a boundary passes through
// nothing.
//
// ShapeLines covers further quarters, by rules that have to lead to the same pixels here:
//
// 1. Upright lines: where a subpath goes down and up along the same boundary of two columns, the right
//    one is covered in the rows that both lines reach (there: JoinColumns).
// 2. Corners: where a line leads down to a corner of four quarters and the next one up again, the lower
//    right quarter is covered, unless the upper right one is (AddTip). Elsewhere on the boundary of two
//    rows the lines themselves touch the quarter above.
// 3. Flat lines along the boundary of two rows touch nothing. But where the path has come down to one and
//    another follows, they may lead to a tip beyond the lines around them: such a shape is refused.
//
// Corners and tips also arise where a subpath closes, between its last line and its first one.
#pragma once

#include <algorithm>
#include <climits>
#include <utility>

#include "fixed_curve.h"

namespace olm {

// A list of fixed capacity. Shapes that need more entries are refused.
template <typename T>
class Few {
 public:
  Few() {}
  [[nodiscard]] bool Add(const T& item) {
    if (count_ == kMost) return false;
    items_[count_++] = item;
    return true;
  }
  void Clear() { count_ = 0; }
  const T* begin() const { return items_; }
  const T* end() const { return items_ + count_; }

 private:
  static constexpr size_t kMost = 16;

  union {
    T items_[kMost];  // to clear them would take longer than to mark a line
  };
  size_t count_ = 0;
};

// A line that leads from one row to another, in squares from the upper left corner of the marked area.
struct CrossingLine {
  int top, end;             // it crosses the lower boundary of the rows from `top` on, up to `end`
  int reached;              // behind the last row that it passes through: `end` or one more
  Fixed begin, exit, last;  // where it begins, leaves its first row and ends; from the top down
  Fixed slope;
  bool isDown;

  // Where the line crosses the lower boundary of a row, by its slope.
  Fixed ExitOf(int row) const {
    return static_cast<Fixed>(static_cast<uint32_t>(exit) +
                              static_cast<uint32_t>(row - top) * static_cast<uint32_t>(slope));
  }
};

// `Shape` derives from this and keeps the marks:
//
//     bool Cross(const CrossingLine&)           false when the shape must be refused
//     void Touch(int row, Fixed from, Fixed to)
//     void Cover(int row, int column)           one more square, which may lie beyond the bounds
//     bool IsCovered(int row, int column)       when all lines are marked
template <typename Shape>
class PathMarker {
 public:
  // `left`, `top`: the square in which the marked area begins.
  PathMarker(int left, int top) : left_(left), top_(top) {}

  // Mark and AddCorners return false for a shape that must be refused.
  bool Mark(std::span<const FixedPathPoint> points, const Rect16& clip, int squaresPerPixel);
  bool AddCorners();

 protected:
  const int left_, top_;

 private:
  struct Upright {
    Fixed x;
    int top, end;
    bool isDown;
  };

  Shape& Own() { return static_cast<Shape&>(*this); }
  FixedPoint Place(FixedPoint p) const { return {p.x - left_ * kFixedOne, p.y - top_ * kFixedOne}; }
  static constexpr int Floor(Fixed v) { return v >> 16; }
  static constexpr bool IsOnBoundary(Fixed v) { return !(v & 0xFFFF); }

  void StartSubpath(FixedPoint start);
  bool EndSubpath();
  bool LineTo(FixedPoint to, Fixed slope);
  bool CrossRows(FixedPoint from, FixedPoint to, Fixed slope, bool isFirst);
  bool AddUpright(const Upright& line);

  Few<FixedPoint> corners_;  // rule 2: looked at when all lines are marked

  // ---- The present subpath ----
  FixedPoint start_, last_;
  bool isEmpty_;
  int direction_;          // of the last line that crossed a row: 1 down, -1 up, 0 none yet
  bool isFlat_;            // the last line lies along the boundary of two rows
  bool isAtCorner_;        // it led down to a corner of four quarters
  bool beginsFlat_;        // the first line lies along the boundary of two rows
  bool beginsAtCorner_;    // the first line leads up from a corner of four quarters
  Few<Upright> uprights_;  // rule 1: lines along the boundary of two columns
};

template <typename Shape>
bool PathMarker<Shape>::Mark(std::span<const FixedPathPoint> points, const Rect16& clip,
                             int squaresPerPixel) {
  StartSubpath(Place({points[0].x, points[0].y}));
  // The processor divides for the next slope while it marks a line.
  Fixed nextSlope = SlopeTo(points, 1);
  for (size_t i = 1; i < points.size(); ++i) {
    const FixedPoint point = Place({points[i].x, points[i].y});
    const PathCode code = points[i].code;
    const Fixed slope =
        std::exchange(nextSlope, SlopeTo(points, i + (code == PathCode::Curve ? 3 : 1)));
    if (code == PathCode::Curve) {
      if (i + 2 >= points.size()) break;
      bool isMarked = true;
      ForCurveLines(&points[i - 1], CountCurveLines(&points[i - 1], clip, squaresPerPixel),
                    [&](FixedPoint to, Fixed lineSlope) {
                      isMarked = isMarked && LineTo(Place(to), lineSlope);
                    });
      if (!isMarked) return false;
      i += 2;
      continue;
    }
    if (code != PathCode::Move && !LineTo(point, slope)) return false;
    if (code != PathCode::Move && code != PathCode::Close) continue;
    if (!EndSubpath()) return false;
    StartSubpath(point);
  }
  return EndSubpath();
}

template <typename Shape>
void PathMarker<Shape>::StartSubpath(FixedPoint start) {
  start_ = last_ = start;
  isEmpty_ = true;
  direction_ = 0;
  isFlat_ = isAtCorner_ = beginsFlat_ = beginsAtCorner_ = false;
  uprights_.Clear();
}

template <typename Shape>
bool PathMarker<Shape>::EndSubpath() {
  if (last_ != start_ && !LineTo(start_, SlopeOf(last_, start_))) return false;
  if (isEmpty_) return true;
  if (direction_ == 0) return false;  // it lies within a row, and may be a dot
  if (beginsFlat_ && isFlat_ && direction_ > 0) return false;  // rule 3
  return !isAtCorner_ || !beginsAtCorner_ || corners_.Add(start_);
}

template <typename Shape>
bool PathMarker<Shape>::LineTo(FixedPoint to, Fixed slope) {
  const FixedPoint from = last_;
  if (from == to) return !isEmpty_;  // alone it would be a dot
  last_ = to;
  const bool isFirst = std::exchange(isEmpty_, false);
  const int row = Floor(to.y);
  if (Floor(from.y) != row) return CrossRows(from, to, slope, isFirst);

  const bool wasFlat = std::exchange(isFlat_, from.y == to.y && IsOnBoundary(to.y));
  if (!isFlat_) Own().Touch(row, std::min(from.x, to.x), std::max(from.x, to.x));
  beginsFlat_ |= isFirst && isFlat_;
  isAtCorner_ = false;
  if (from.x == to.x && IsOnBoundary(to.x)) return AddUpright({to.x, row, row + 1, from.y < to.y});
  return !wasFlat || !isFlat_ || direction_ < 0;  // rule 3
}

template <typename Shape>
bool PathMarker<Shape>::CrossRows(FixedPoint from, FixedPoint to, Fixed slope, bool isFirst) {
  if (slope == INT_MAX || slope == INT_MIN) return false;  // too flat to tell where it does
  const bool isDown = from.y < to.y;
  const FixedPoint upper = isDown ? from : to, lower = isDown ? to : from;
  const int top = Floor(upper.y), end = Floor(lower.y);
  const bool endsInRow = !IsOnBoundary(lower.y);
  const CrossingLine line{
      .top = top,
      .end = end,
      .reached = end + endsInRow,
      .begin = upper.x,
      .exit = upper.x + DevFixedMul((top + 1) * kFixedOne - upper.y, slope),
      .last = lower.x,
      .slope = slope,
      .isDown = isDown,
  };
  if (!Own().Cross(line)) return false;

  const bool isAtCorner = !endsInRow && IsOnBoundary(lower.x) && line.ExitOf(end - 1) == lower.x;
  if (!isDown && isAtCorner && isAtCorner_ && !corners_.Add(lower)) return false;
  beginsAtCorner_ |= isFirst && !isDown && isAtCorner;
  isAtCorner_ = isDown && isAtCorner;
  direction_ = isDown ? 1 : -1;
  isFlat_ = false;
  return slope != 0 || !IsOnBoundary(upper.x) ||
         AddUpright({upper.x, top, end + endsInRow, isDown});
}

// Rule 1: covers the column behind this line where an earlier one leads the other way.
template <typename Shape>
bool PathMarker<Shape>::AddUpright(const Upright& line) {
  for (const Upright& other : uprights_) {
    if (other.x != line.x || other.isDown == line.isDown) continue;
    for (int row = std::max(line.top, other.top); row < std::min(line.end, other.end); ++row)
      Own().Cover(row, Floor(line.x));
  }
  return uprights_.Add(line);
}

// Rule 2. A quarter covered by one corner doesn't count for another, so all open corners are found
// first.
template <typename Shape>
bool PathMarker<Shape>::AddCorners() {
  Few<FixedPoint> open;
  for (const FixedPoint& corner : corners_)
    if (!Own().IsCovered(Floor(corner.y) - 1, Floor(corner.x)) && !open.Add(corner)) return false;
  for (const FixedPoint& corner : open) Own().Cover(Floor(corner.y), Floor(corner.x));
  return true;
}

}  // namespace olm
