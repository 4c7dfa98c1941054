#include "shape_lines.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "fixed_curve.h"
#include "vector_width.h"

namespace olm {
namespace {

constexpr int kFraction = 0xFFFF;
constexpr int Row(Fixed y) { return y >> 16; }
constexpr bool IsOnBoundary(Fixed v) { return !(v & kFraction); }
// Whether a slope is one of the two at which SlopeOf saturates.
constexpr bool IsSaturated(Fixed slope) { return slope == INT_MAX || slope == INT_MIN; }

using Four = uint32_t __attribute__((vector_size(16), aligned(4)));

// Writes so many places, each a slope further than the one before, and up to 3 more behind them.
void PutForward(Fixed* to, int count, Fixed first, Fixed slope) {
  const auto step = static_cast<uint32_t>(slope);
  Four next = static_cast<uint32_t>(first) + Four{0, 1, 2, 3} * step;
  for (int i = 0; i < count; i += 4, next += 4 * step) std::memcpy(to + i, &next, sizeof next);
}
// The same from the last one on, and up to 3 more before them.
void PutBackward(Fixed* last, int count, Fixed value, Fixed slope) {
  const auto step = static_cast<uint32_t>(slope);
  Four next = static_cast<uint32_t>(value) - Four{3, 2, 1, 0} * step;
  for (int i = 0; i < count; i += 4, next -= 4 * step)
    std::memcpy(last - i - 3, &next, sizeof next);
}

}  // namespace

// ---- The path ----

void ShapeLines::Build(std::span<const FixedPathPoint> points, FillRule rule, const Rect16& clip,
                       int squaresPerPixel) {
  firstRow_ = clip.top - area.top;
  endRow_ = clip.bottom - area.top;
  outline_ = rule == FillRule::Outline;
  down_ = up_ = kSpare;
  direction_ = 0;
  turns = 0;
  touchesTop = false;
  bandRows = vectorWidth == VectorWidth::Bits128 ? kMostBandRows / 2 : kMostBandRows;
  bandBits_ = std::countr_zero(static_cast<unsigned>(bandRows));
  bands = static_cast<size_t>(BandOf(area.bottom - area.top) + 1);
  chains.Begin(bands);
  touches.Begin(bands);
  tips.Begin(bands);
  const auto place = [this](FixedPoint p) {
    return FixedPoint{p.x - area.left * kFixedOne, p.y - area.top * kFixedOne};
  };
  // Counting the lines of a curve has a long latency. All curves are counted first, so that the
  // processor can overlap the computations.
  curves_.clear();
  for (size_t i = 1; i + 2 < points.size(); ++i) {
    if (points[i].code != PathCode::Curve) continue;
    curves_.push_back(CountCurveLines(&points[i - 1], clip, squaresPerPixel));
    i += 2;
  }
  const int* lines = curves_.data();
  StartSubpath(place({points[0].x, points[0].y}));
  for (size_t i = 1; i < points.size(); ++i) {
    const FixedPoint point = place({points[i].x, points[i].y});
    switch (points[i].code) {
      case PathCode::Curve:
        if (i + 2 >= points.size()) {
          i = points.size();
          break;
        }
        ForCurveLines(&points[i - 1], *lines++,
                      [&](FixedPoint to, Fixed slope) { LineTo(place(to), slope, kLongInCurve); });
        i += 2;
        break;
      case PathCode::ImplicitClose:
        if (!outline_) {
          LineTo(point, SlopeOf(last_, point));
          break;
        }
        [[fallthrough]];
      case PathCode::Move:
        EndSubpath();
        StartSubpath(point);
        break;
      case PathCode::Close:
        LineTo(point, SlopeOf(last_, point));
        EndSubpath();
        StartSubpath(point);
        break;
      default:
        LineTo(point, SlopeOf(last_, point));
    }
  }
  EndSubpath();
  chains.Sort([this](const Chain& chain) { return BandOf(chain.top); });
  touches.Sort([this](const Touch& touch) { return BandOf(touch.row); });
  tips.Sort([this](const Touch& tip) { return BandOfTip(tip); });
}

void ShapeLines::StartSubpath(FixedPoint start) {
  // Copied field by field: the processor would stall if it read both fields at once right after
  // they were written one by one.
  start_.x = last_.x = start.x;
  start_.y = last_.y = start.y;
  reach_ = {};
  first_ = {.reach = {start.x, start.x}};
  columns_.clear();
  bottom_.isOpen = false;
  turn_ = 0;
  isEmpty_ = true;
}

void ShapeLines::EndSubpath() {
  if (!outline_ && last_ != start_) LineTo(start_, SlopeOf(last_, start_));
  if (isEmpty_) return;
  const int row = Row(last_.y);
  if (turn_ == 0 && !IsOnBoundary(last_.y) && reach_.least >> 16 == End(reach_.most))
    ++reach_.most;  // a point covers a column
  LeaveRow(row);
  EndChain();
  if (outline_) return;
  if (columns_.size() > 1) JoinColumns();
  if (turn_ == 0 && IsOnBoundary(start_.y)) {  // flat
    first_.isBeside = false;
    AddTip(first_, row);
  } else if (bottom_.isOpen && first_.isOpen) {
    bottom_.reach.Add(first_.reach);
    bottom_.feet.Add(first_.feet);
    bottom_.isBeside |= first_.isBeside;
    AddTip(bottom_, row);
  }
}

void ShapeLines::LineTo(FixedPoint to, Fixed slope, int longFrom) {
  FixedPoint from = last_;
  isEmpty_ = false;
  last_ = to;
  if (GoesOn(from, to, slope, longFrom)) return;
  if (IsSaturated(slope) && Row(from.y) != Row(to.y)) [[unlikely]]
    return StepTo(from, to);
  if (outline_ && (IsOnBoundary(from.x) || IsOnBoundary(to.x))) {
    // A line along the boundary of two pixels belongs to the right one.
    ++from.x;
    ++to.x;
    // An almost upright one is kept as upright at its upper end, which may have come to the boundary.
    Fixed& upper = from.y < to.y ? from.x : to.x;
    if (slope == 0 && IsOnBoundary(upper)) ++upper;
  }
  const int rows = std::abs(Row(to.y) - Row(from.y));
  Fixed foot = from.y < to.y ? to.x : from.x;
  if (rows == 0) {
    if (outline_ || from.y != to.y || !IsOnBoundary(to.y)) {
      reach_.Add(from.x);
      reach_.Add(to.x);
      const int row = Row(to.y);
      const bool isUpright = from.x == to.x && from.y != to.y && IsOnBoundary(to.x);
      if (isUpright && !outline_ && row >= firstRow_ && row < endRow_)
        columns_.push_back({to.x, row, row + 1, from.y < to.y ? 1 : -1});
    } else if (reach_.least <= reach_.most) {
      // A line along the boundary of two rows touches neither, also between pieces that lie below.
      LeaveRow(Row(to.y));
      EndChain();
    }
  } else {
    foot = CrossRows(from, to, slope, rows >= longFrom);
  }
  if (!outline_) WatchBottom(from, to, foot);
}

// A line too flat for its slope to tell where it changes the row: a step there passes the same
// squares.
[[gnu::noinline]] void ShapeLines::StepTo(FixedPoint from, FixedPoint to) {
  const Fixed boundary = std::max(Row(from.y), Row(to.y)) * kFixedOne;
  const auto x =
      static_cast<Fixed>(from.x + int64_t{to.x - from.x} * (boundary - from.y) / (to.y - from.y));
  last_ = from;
  LineTo({x, from.y}, 0);
  LineTo({x, to.y}, 0);
  LineTo(to, 0);
}

// ---- Chains ----

// The fast path: most lines lead from within one row to within another, and continue the present chain. Adds such a
// line to the chain; returns false for all others.
inline bool ShapeLines::GoesOn(FixedPoint from, FixedPoint to, Fixed slope, int longFrom) {
  const int row = Row(from.y), endRow = Row(to.y), rows = (endRow - row) * direction_;
  if (rows <= 0 || rows >= longFrom || endRow < firstRow_ || endRow >= endRow_ || slope == 0 ||
      IsSaturated(slope) || outline_ || IsOnBoundary(from.y) || IsOnBoundary(to.y))
    return false;
  Reserve(static_cast<size_t>(rows));
  if (direction_ > 0) {
    const Fixed exit = from.x + DevFixedMul((row + 1) * kFixedOne - from.y, slope);
    const Fixed foot = exit + (rows - 1) * slope;
    Fixed* next = places_.data() + down_;
    if (!Leans(next[-1], exit, slope)) return false;
    LeaveRow(row, next[-1], exit);
    PutForward(next, rows, exit, slope);
    down_ += static_cast<size_t>(rows);
    end_ = endRow;
    reach_ = {std::min(foot, to.x), std::max(foot, to.x)};
  } else {
    const Fixed exit = to.x + DevFixedMul((endRow + 1) * kFixedOne - to.y, slope);
    const Fixed foot = exit + (rows - 1) * slope;
    Fixed* first = places_.data() + places_.size() - up_;
    if (!Leans(foot, first[1], slope)) return false;
    LeaveRow(row, foot, first[1]);
    PutBackward(first, rows, foot, slope);
    first[-rows] = to.x;
    up_ += static_cast<size_t>(rows);
    top_ = endRow;
    reach_ = {to.x, to.x};
  }
  lean_ = slope;
  bottom_.isOpen = false;
  return true;
}

// Adds a line that crosses rows. Returns where its slope leads it on the last boundary that it
// crosses.
Fixed ShapeLines::CrossRows(FixedPoint from, FixedPoint to, Fixed slope, bool isLong) {
  const bool isDown = from.y < to.y;
  const FixedPoint upper = isDown ? from : to, lower = isDown ? to : from;
  const int top = std::max(Row(upper.y), firstRow_), bottom = std::min(Row(lower.y), endRow_ - 1);
  if (top > bottom) {
    EndChain();
    reach_ = {};
    return lower.x;
  }
  const bool isCutAbove = top > Row(upper.y), isCutBelow = bottom < Row(lower.y);
  const bool endsInRow = !isCutBelow && (outline_ || !IsOnBoundary(lower.y));
  // Places are computed from the uncut line: they are the same wherever the clip cuts it.
  const int firstRow = Row(upper.y);
  const Fixed firstExit = upper.x + DevFixedMul((firstRow + 1) * kFixedOne - upper.y, slope);
  const Fixed begin =
      isCutAbove ? static_cast<Fixed>(firstExit + int64_t{slope} * (top - firstRow - 1)) : upper.x;
  if (isDown ? isCutAbove : isCutBelow) reach_ = {};      // it was outside
  const int end = bottom + isCutBelow, rows = end - top;  // those that it crosses
  if (slope == 0 && IsOnBoundary(begin) && !outline_)
    columns_.push_back({begin, top, end + endsInRow, isDown ? 1 : -1});
  if (rows == 0) {  // the clip has only its last one
    if (isDown) reach_ = {};
    if (endsInRow) {
      reach_.Add(begin);
      reach_.Add(lower.x);
    }
    if (!isDown) {
      TouchRow(top, reach_);
      reach_ = {};
    }
    EndChain();
    return begin;
  }
  const Fixed exit = isCutAbove ? begin + slope : firstExit;
  const Fixed foot = exit + (rows - 1) * slope;

  if (isLong) {
    LeaveRow(Row(from.y));
    EndChain();
    Chain& line = AddChain(top, end, isDown ? 1 : -1);
    line.isLine = true;
    line.reached = end + endsInRow;
    line.begin = begin;
    line.exit = exit;
    line.slope = slope;
    line.last = lower.x;
    return foot;
  }

  Reserve(static_cast<size_t>(rows) + 1);
  if (isDown) {
    if (direction_ <= 0 || !Leans(places_[down_ - 1], exit, slope)) {
      StartChain(1, top);
      places_[down_++] = begin;
    }
    if (slope != 0) lean_ = slope;
    Fixed* next = places_.data() + down_;
    LeaveRow(top, next[-1], exit);
    PutForward(next, rows, exit, slope);
    down_ += static_cast<size_t>(rows);
    end_ = end;
    reach_ = {};
    if (endsInRow) {
      reach_.Add(foot);
      reach_.Add(lower.x);
    } else {
      EndChain();
    }
    return foot;
  }

  Fixed* const behind = places_.data() + places_.size();
  const Fixed* const first = behind - up_;
  if (endsInRow && direction_ < 0 && Leans(foot, first[1], slope)) {
    LeaveRow(bottom, foot, first[1]);
  } else {
    if (endsInRow) {
      reach_.Add(foot);
      reach_.Add(lower.x);
    }
    if (!isCutBelow) TouchRow(bottom, reach_);
    StartChain(-1, end);
    ++up_;
  }
  if (slope != 0) lean_ = slope;
  PutBackward(behind - up_, rows, foot, slope);
  up_ += static_cast<size_t>(rows);
  behind[-static_cast<ptrdiff_t>(up_)] = begin;
  top_ = top;
  reach_ = {};
  if (isCutAbove || (!outline_ && IsOnBoundary(upper.y)))
    EndChain();
  else
    reach_.Add(upper.x);
  return foot;
}

void ShapeLines::Grow(size_t needed) {
  const size_t before = places_.size();
  places_.resize(2 * needed);
  if (before > 0)
    std::copy_backward(places_.begin() + static_cast<ptrdiff_t>(before - up_),
                       places_.begin() + static_cast<ptrdiff_t>(before), places_.end());
}

void ShapeLines::StartChain(int direction, int row) {
  EndChain();
  direction_ = direction;
  lean_ = 0;
  top_ = end_ = row;
  place_ = static_cast<ptrdiff_t>(down_);
}

void ShapeLines::EndChain() {
  if (direction_ == 0) return;
  AddChain(top_, end_, direction_).place = direction_ > 0 ? place_ : -static_cast<ptrdiff_t>(up_);
  direction_ = 0;
}

// The record is filled in place: the processor would stall if it copied fields that were just
// written.
ShapeLines::Chain& ShapeLines::AddChain(int top, int end, int turn) {
  Chain& chain = chains.Add(BandOf(top));
  chain.top = top;
  chain.end = chain.reached = end;
  chain.turn = outline_ ? 0 : turn;
  return chain;
}

// Lines along the boundary of two columns touch neither. Where two of a subpath enclose nothing, the
// column behind them is covered all the same: no shape disappears for want of a width. Edges that
// several shapes have in common are no such shape.
void ShapeLines::JoinColumns() {
  std::ranges::sort(columns_, {}, [](const Column& c) { return int64_t{c.x} * kFixedOne + c.top; });
  // Along the present boundary: the lowest ends so far of the lines that go down and of those that
  // go up, and the end of the rows that are joined already.
  int downEnd = 0, upEnd = 0, joined = 0;
  const Column* last = nullptr;
  for (const Column& column : columns_) {
    if (last && last->x != column.x) downEnd = upEnd = joined = 0;
    last = &column;
    const int opposite = column.turn > 0 ? upEnd : downEnd;
    const int top = std::max(column.top, joined), end = std::min(column.end, opposite);
    int& own = column.turn > 0 ? downEnd : upEnd;
    own = std::max(own, column.end);
    if (top >= end) continue;
    Chain& line = AddChain(top, end, 0);
    line.isLine = true;
    line.begin = line.exit = line.last = column.x + 1;  // within the column
    joined = end;
  }
}

// ---- Rows ----

void ShapeLines::TouchRow(int row, const Reach& reach) {
  if (row < firstRow_ || row >= endRow_) return;
  const int start = reach.least >> 16, end = End(reach.most);
  if (start >= end) return;
  Touch& touch = touches.Add(BandOf(row));
  touch.row = row;
  touch.start = start;
  touch.end = end;
}

// Marks what a chain has reached in the row where it ends, and what follows there.
void ShapeLines::LeaveRow(int row) {
  if (reach_.least > reach_.most) return;
  if (direction_ < 0) {
    const Fixed* first = places_.data() + places_.size() - up_;
    LeaveRow(row, first[0], first[1]);
  } else {
    TouchRow(row, reach_);
  }
  reach_ = {};
}

// Notices the places where a chain ends on the boundary of two rows.
void ShapeLines::WatchBottom(FixedPoint from, FixedPoint to, Fixed foot) {
  if (from.y == to.y) {
    if (bottom_.isOpen)
      bottom_.reach.Add(to.x);
    else if (turn_ == 0)
      first_.reach.Add(to.x);
    return;
  }
  const int turn = from.y < to.y ? 1 : -1;
  turns += turn != turn_;
  if (turn < 0 && IsOnBoundary(from.y)) {
    const bool isBeside = to.x > from.x;
    if (bottom_.isOpen) {
      bottom_.isBeside |= isBeside;
      bottom_.reach.Add(foot);
      bottom_.feet.Add(from.x);
      bottom_.feet.Add(foot);
      AddTip(bottom_, Row(from.y));
    } else if (turn_ == 0) {
      first_.isOpen = true;
      first_.reach.Add(foot);
      first_.feet = {std::min(from.x, foot), std::max(from.x, foot)};
      first_.isBeside = isBeside;
    }
  }
  turn_ = turn;
  bottom_.isOpen = turn > 0 && IsOnBoundary(to.y);
  if (bottom_.isOpen) {
    bottom_.reach = bottom_.feet = {std::min(to.x, foot), std::max(to.x, foot)};
    bottom_.isBeside = from.x > to.x;
  }
}

// Adds the tips of a lower end, which cover only columns that aren't covered in the row above. Columns between the two
// lines that lead to the end and away from it are left out: where these aren't covered above, another shape has cut
// them out, and the row below stays white, too.
void ShapeLines::AddTip(const Bottom& bottom, int row) {
  const Reach &reach = bottom.reach, &feet = bottom.feet;
  if (bottom.isBeside && reach.least == reach.most) return;
  const int start = reach.least >> 16, end = std::max(start + 1, End(reach.most));
  if (feet.least >= feet.most) return AddTip({row, start, end});
  AddTip({row, start, feet.least >> 16});
  AddTip({row, End(feet.most), end});
}

void ShapeLines::AddTip(const Touch& tip) {
  if (tip.start >= tip.end || tip.row < firstRow_ || tip.row >= endRow_) return;
  if (tip.start >= area.right - area.left || tip.end <= 0) return;
  touchesTop |= tip.row == firstRow_;
  tips.Add(BandOfTip(tip)) = tip;
}

}  // namespace olm
