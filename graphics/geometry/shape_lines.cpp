#include "shape_lines.h"

#include <algorithm>

#include "fixed_curve.h"

namespace olm {
namespace {

constexpr int kFraction = 0xFFFF;
constexpr int Row(Fixed y) { return y >> 16; }
constexpr int End(Fixed x) { return (x + kFraction) >> 16; }
constexpr bool IsOnBoundary(Fixed v) { return !(v & kFraction); }

}  // namespace

void ShapeLines::Build(std::span<const FixedPathPoint> points, FillRule rule, const Rect16& clip,
                       const Rect32& within, int squaresPerPixel) {
  area = within;
  clip_ = clip;
  outline_ = rule == FillRule::Outline;
  crossings.clear();
  touches.clear();
  columns_.clear();
  turns = 0;
  touchesTop = false;
  bands.assign(static_cast<size_t>((area.bottom - area.top) / kBandRows + 1), Band());
  StartSubpath({points[0].x, points[0].y});
  for (size_t i = 1; i < points.size(); ++i) {
    const FixedPoint point{points[i].x, points[i].y};
    switch (points[i].code) {
      case PathCode::Curve:
        if (i + 2 >= points.size()) {
          i = points.size();
          break;
        }
        CutCurve(last_, {points[i], points[i + 1], points[i + 2]}, clip_, squaresPerPixel,
                 [this](FixedPoint to) { LineTo(to); });
        i += 2;
        break;
      case PathCode::ImplicitClose:
        if (!outline_) {
          LineTo(point);
          break;
        }
        [[fallthrough]];
      case PathCode::Move:
        EndSubpath();
        StartSubpath(point);
        break;
      case PathCode::Close:
        LineTo(point);
        EndSubpath();
        StartSubpath(point);
        break;
      default:
        LineTo(point);
    }
  }
  EndSubpath();
  if (columns_.size() > 1) JoinColumns(rule == FillRule::EvenOdd);
}

void ShapeLines::StartSubpath(FixedPoint start) {
  start_ = last_ = start;
  first_ = {false, start.x, start.x, false};
  bottom_.isOpen = false;
  turn_ = 0;
  isEmpty_ = true;
  crosses_ = false;
  least_ = INT32_MAX;
  most_ = INT32_MIN;
}

void ShapeLines::EndSubpath() {
  if (!outline_ && last_ != start_) LineTo(start_);
  if (isEmpty_ || outline_) return;
  const int row = Row(start_.y);
  if (turn_ == 0 && IsOnBoundary(start_.y)) {  // flat
    first_.isBeside = false;
    AddTip(first_, row);
  } else if (!crosses_ && least_ <= most_ && least_ >> 16 == End(most_)) {
    TouchRow(row, least_, most_ + 1);  // a point covers a column, too
  } else if (bottom_.isOpen && first_.isOpen) {
    bottom_.Extend(first_.least);
    bottom_.Extend(first_.most);
    bottom_.isBeside |= first_.isBeside;
    AddTip(bottom_, row);
  }
}

void ShapeLines::LineTo(FixedPoint to) {
  FixedPoint from = last_, end = to;
  isEmpty_ = false;
  last_ = to;
  if (outline_ && (IsOnBoundary(from.x) || IsOnBoundary(end.x))) {
    // A line along the boundary of two pixels belongs to the right one.
    ++from.x;
    ++end.x;
  }
  const int row = Row(end.y);
  Fixed foot = from.y < end.y ? end.x : from.x;
  if (Row(from.y) != row) {
    crosses_ = true;
    foot = CrossRows(from, end);
  } else if (outline_ || from.y != end.y || !IsOnBoundary(end.y)) {
    least_ = std::min({least_, from.x, end.x});
    most_ = std::max({most_, from.x, end.x});
    TouchRow(row, from.x, end.x);
  }
  if (!outline_) WatchBottom(from, to, foot);
}

// Notices the places where a chain ends on the boundary of two rows.
void ShapeLines::WatchBottom(FixedPoint from, FixedPoint to, Fixed foot) {
  if (from.y == to.y) {
    if (bottom_.isOpen)
      bottom_.Extend(to.x);
    else if (turn_ == 0)
      first_.Extend(to.x);
    return;
  }
  const int turn = from.y < to.y ? 1 : -1;
  turns += turn != turn_;
  if (turn < 0 && IsOnBoundary(from.y)) {
    const bool isBeside = to.x > from.x;
    if (bottom_.isOpen) {
      bottom_.isBeside |= isBeside;
      bottom_.Extend(foot);
      AddTip(bottom_, Row(from.y));
    } else if (turn_ == 0) {
      first_.isOpen = true;
      first_.Extend(foot);
      first_.isBeside = isBeside;
    }
  }
  turn_ = turn;
  bottom_ = {turn > 0 && IsOnBoundary(to.y), to.x, to.x, from.x > to.x};
  bottom_.Extend(foot);
}

// What touches a row from above is mostly covered there.
void ShapeLines::AddTip(const Bottom& bottom, int row) {
  if (bottom.isBeside && bottom.least == bottom.most) return;
  if (row < clip_.top || row >= clip_.bottom) return;
  touchesTop |= row == clip_.top;
  const int start = bottom.least >> 16;
  AddTouch(&Band::tips, row - 1,
           {row, start - area.left, std::max(start + 1, End(bottom.most)) - area.left, kNone});
}

void ShapeLines::TouchRow(int row, Fixed a, Fixed b) {
  if (row < clip_.top || row >= clip_.bottom) return;
  const int start = std::min(a, b) >> 16, end = End(std::max(a, b));
  if (start < end) AddTouch(&Band::touches, row, {row, start - area.left, end - area.left, kNone});
}

void ShapeLines::AddTouch(uint32_t Band::*list, int bandOfRow, const Touch& touch) {
  const int band = std::max(bandOfRow - area.top, 0) / kBandRows;
  uint32_t& first = bands[static_cast<size_t>(band)].*list;
  touches.push_back(touch);
  touches.back().next = std::exchange(first, static_cast<uint32_t>(touches.size() - 1));
}

// Returns where its slope leads it in the end.
Fixed ShapeLines::CrossRows(FixedPoint from, FixedPoint to) {
  const bool down = from.y < to.y;
  const FixedPoint upper = down ? from : to;
  const FixedPoint lower = down ? to : from;
  const int top = std::max<int>(Row(upper.y), clip_.top);
  const int bottom = std::min<int>(Row(lower.y), clip_.bottom - 1);
  if (top > bottom) return lower.x;
  const bool cutAbove = top > Row(upper.y), cutBelow = bottom < Row(lower.y);
  const bool endsInRow = !cutBelow && (outline_ || !IsOnBoundary(lower.y));
  // From row to row x grows by the slope.
  const Fixed slope = DevFixedDiv(lower.x - upper.x, lower.y - upper.y);
  const Fixed begin = cutAbove ? upper.x + DevFixedMul(top * kFixedOne - upper.y, slope) : upper.x;
  const int end = bottom + cutBelow;
  if (top == end) {
    if (endsInRow) TouchRow(top, begin, lower.x);
    return begin;
  }
  const Fixed exit =
      cutAbove ? begin + slope : begin + DevFixedMul((top + 1) * kFixedOne - upper.y, slope);
  const Fixed foot = exit + (end - top - 1) * slope;
  if (endsInRow) TouchRow(bottom, foot, lower.x);
  const int turn = outline_ ? 0 : down ? 1 : -1;
  if (slope == 0 && begin == exit && IsOnBoundary(begin) && turn)
    columns_.push_back({begin, top, end + endsInRow, turn});
  AddCrossing(top, end, begin, exit, slope, turn);
  return foot;
}

void ShapeLines::AddCrossing(int top, int end, Fixed begin, Fixed exit, Fixed slope, int turn) {
  const int skipped = top - area.top, row = skipped % kBandRows, left = area.left * kFixedOne;
  Band& band = bands[static_cast<size_t>(skipped / kBandRows)];
  ++band.count;
  crossings.push_back({row, row + end - top, begin - left, exit - (row + 1) * slope - left, slope,
                       turn,
                       std::exchange(band.crossings, static_cast<uint32_t>(crossings.size()))});
}

// Lines along the boundary of two columns touch neither. Where two of them enclose nothing, the
// column behind them is covered all the same: no shape disappears for want of a width.
void ShapeLines::JoinColumns(bool evenOdd) {
  std::ranges::sort(columns_, {}, [](const Column& c) { return int64_t{c.x} * kFixedOne + c.top; });
  for (size_t i = 0; i + 1 < columns_.size(); ++i) {
    const Column& a = columns_[i];
    for (size_t k = i + 1; k < columns_.size(); ++k) {
      const Column& b = columns_[k];
      if (a.x != b.x || b.top >= a.end) break;
      if (evenOdd || a.turn != b.turn)
        AddCrossing(b.top, std::min(a.end, b.end), a.x, a.x + 1, 0, 0);
    }
  }
}

}  // namespace olm
