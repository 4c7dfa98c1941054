#include "scan_edges.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace olm {
namespace {

constexpr int kFraction = 0xFFFF;
constexpr double kNearness = 16;  // lines stay within this part of a pixel from their curve
constexpr int Row(Fixed y) { return y >> 16; }

// What two parts of an edge reach in one row. What only touches the row from above counts only as
// long as there is nothing else.
RowExtent Meet(const RowExtent& a, bool aTouches, const RowExtent& b, bool bTouches) {
  if (aTouches != bTouches) return aTouches ? b : a;
  return {std::min(a.min, b.min), std::max(a.end, b.end)};
}

RowExtent ExtentBetween(Fixed a, Fixed b) { return {std::min(a, b), std::max(a, b) + kFraction}; }

// What a line reaches in the rows from top to bottom, which may be but a part of it. The extents
// lie in the order of the path.
void FillExtents(FixedPoint upper, FixedPoint lower, int top, int bottom, int step,
                 RowExtent* extents) {
  const bool cutAbove = top > Row(upper.y), cutBelow = bottom < Row(lower.y);
  // From row to row x grows by the slope.
  const Fixed slope = DevFixedDiv(lower.x - upper.x, lower.y - upper.y);
  const Fixed begin = cutAbove ? upper.x + DevFixedMul(top * kFixedOne - upper.y, slope) : upper.x;
  Fixed x;  // where it leaves the row
  if (top == bottom && !cutBelow)
    x = lower.x;
  else if (cutAbove)
    x = begin + slope;
  else
    x = begin + DevFixedMul((top + 1) * kFixedOne - upper.y, slope);

  const int last = bottom - top;
  if (last == 0) {
    extents[0] = ExtentBetween(begin, x);
    return;
  }
  const bool down = step > 0;
  const Fixed lastX = x + (last - 1) * slope;
  if (last > 1) {
    // Four rows at once; what is too much at the end is overwritten. Unsigned, since the steps
    // after the last may leave the range.
    using Four = uint32_t __attribute__((vector_size(16)));
    const uint32_t width = static_cast<uint32_t>(std::abs(slope) + kFraction);
    const uint32_t growth = static_cast<uint32_t>(step * slope);
    const uint32_t first = static_cast<uint32_t>((down ? x : lastX - slope) + std::min(slope, 0));
    Four next = first + Four{0, 1, 2, 3} * growth;
    for (int i = 1; i < last; i += 4, next += 4 * growth) {
      const Four end = next + width;
      const Four rows[] = {__builtin_shufflevector(next, end, 0, 4, 1, 5),
                           __builtin_shufflevector(next, end, 2, 6, 3, 7)};
      std::memcpy(extents + i, rows, sizeof rows);
    }
  }
  extents[down ? 0 : last] = ExtentBetween(begin, x);
  extents[down ? last : 0] = ExtentBetween(lastX, cutBelow ? lastX + slope : lower.x);
}

}  // namespace

void ScanEdges::Build(std::span<const FixedPathPoint> points, const Rect16& clip, bool outline,
                      int rowsPerPixel) {
  edges_.clear();
  extentCount_ = kSpareExtents;
  clip_ = clip;
  outline_ = outline;
  linesPerBend_ = kNearness / rowsPerPixel / 4;
  isPairInThree_ = false;
  StartSubpath({points[0].x, points[0].y});
  for (size_t i = 1; i < points.size(); ++i) {
    const FixedPoint point{points[i].x, points[i].y};
    switch (points[i].code) {
      case PathCode::Curve:
        if (i + 2 >= points.size()) return EndSubpath();
        CurveTo({points[i], points[i + 1], points[i + 2]});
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
  if (isPairInThree_ && edges_.size() == 3) JoinPair();
}

// The upper one of a row. Outlines have nothing inside that could touch it.
bool ScanEdges::IsOnBoundary(Fixed y) const { return !outline_ && !(y & kFraction); }

void ScanEdges::StartSubpath(FixedPoint start) {
  start_ = last_ = start;
  firstEdge_ = edges_.size();
  firstExtent_ = extentCount_;
  open_ = false;
}

void ScanEdges::EndSubpath() {
  if (!outline_ && last_ != start_) LineTo(start_);
  if (extentCount_ == firstExtent_) return;

  if (edges_.size() == firstEdge_) {  // all of it lies in one row
    const int row = Row(start_.y);
    edges_.push_back({firstExtent_, row, row, 1, touches_});
    if (!outline_) edges_.push_back({firstExtent_, row, row, -1, touches_});
    return;
  }
  if (outline_ || !open_) return;

  ScanEdge& first = edges_[firstEdge_];
  ScanEdge& last = edges_.back();
  if (first.step < last.step)  // it began at a lower end
    first.touchesLast = last.touchesLast = first.touchesLast && last.touchesLast;
  if (&first == &last || first.step != last.step) return;
  // It began in the middle of an edge, and the two parts of that meet in one row.
  RowExtent& shared = extents_[firstExtent_];
  shared = Meet(shared, first.step < 0 && first.touchesLast, extents_[extentCount_ - 1], touches_);
  if (first.step > 0) {
    --last.bottom;
    last.touchesLast = false;
  } else {
    ++last.top;
    --last.extent;
    first.touchesLast = false;
  }
  if (last.top > last.bottom) edges_.pop_back();
  isPairInThree_ = firstEdge_ == 0 && edges_.size() == 3;
}

// The first edge goes on where the last one ends, behind which lies the extent that they shared.
void ScanEdges::JoinPair() {
  ScanEdge& first = edges_.front();
  const ScanEdge& last = edges_.back();
  const auto rows = static_cast<size_t>(first.bottom - first.top + 1);
  RowExtent* shared = AddExtents(rows - 1) - 1;
  std::copy_n(&extents_[kSpareExtents], rows, shared);
  if (first.step > 0)
    first = {last.extent, last.top, first.bottom, first.step, first.touchesLast};
  else
    first = {extentCount_ - 1, first.top, last.bottom, first.step, last.touchesLast};
  edges_.pop_back();
}

RowExtent* ScanEdges::AddExtents(size_t count) {
  const size_t first = extentCount_;
  extentCount_ += count;
  if (extentCount_ + kSpareExtents > extents_.size())
    extents_.resize(std::max(extentCount_ + kSpareExtents, 2 * extents_.size()));
  return &extents_[first];
}

void ScanEdges::LineTo(FixedPoint to) {
  FixedPoint from = last_, end = to;
  if (outline_ && (!(from.x & kFraction) || !(end.x & kFraction))) {
    // A line along the boundary of two pixels belongs to the right one.
    ++from.x;
    ++end.x;
  }
  if (Row(from.y) == Row(end.y))
    WithinRow(from, end);
  else
    AcrossRows(from, end);
  last_ = to;
}

void ScanEdges::WithinRow(FixedPoint from, FixedPoint to) {
  const int row = Row(to.y);
  if (row < clip_.top || row >= clip_.bottom) return;
  const RowExtent extent = ExtentBetween(from.x, to.x);
  const bool touches = IsOnBoundary(from.y) && IsOnBoundary(to.y);
  if (!open_) {
    *AddExtents(1) = extent;
    touches_ = touches;
    open_ = true;
    return;
  }
  RowExtent& shared = extents_[extentCount_ - 1];
  shared = Meet(shared, touches_, extent, touches);
  touches_ &= touches;
  if (edges_.size() > firstEdge_ && edges_.back().step > 0) edges_.back().touchesLast = touches_;
}

void ScanEdges::AcrossRows(FixedPoint from, FixedPoint to) {
  const bool down = from.y < to.y;
  const FixedPoint upper = down ? from : to;
  const FixedPoint lower = down ? to : from;
  const int top = std::max<int>(Row(upper.y), clip_.top);
  const int bottom = std::min<int>(Row(lower.y), clip_.bottom - 1);
  if (top > bottom) {
    open_ = false;
    return;
  }
  const int step = down ? 1 : -1;
  const bool isFirst = edges_.size() == firstEdge_;
  const bool goesOn = !isFirst && edges_.back().step == step;
  const bool shares = open_ && (isFirst || goesOn);
  const bool touchesLast = bottom == Row(lower.y) && IsOnBoundary(lower.y);

  const size_t rows = static_cast<size_t>(bottom - top + 1);
  const size_t first = extentCount_ - shares;
  const RowExtent before = shares ? extents_[first] : RowExtent{};
  AddExtents(rows - shares);
  if (!goesOn)
    edges_.push_back({first, top, bottom, step, touchesLast && (down || !open_ || touches_)});
  ScanEdge& edge = edges_.back();
  if (down) {
    edge.bottom = bottom;
    edge.touchesLast = touchesLast;
  } else {
    edge.top = top;
    edge.extent = extentCount_ - 1;
  }

  FillExtents(upper, lower, top, bottom, step, &extents_[first]);
  if (shares) extents_[first] = Meet(before, touches_, extents_[first], !down && touchesLast);
  touches_ = down && touchesLast;
  open_ = down ? bottom == Row(lower.y) : top == Row(upper.y);
}

// Cuts the curve into so many lines that none strays further than 1/16 of a pixel from it:
// a quarter of what anti-aliasing tells apart.
void ScanEdges::CurveTo(const FixedPathPoint (&points)[3]) {
  const FixedPathPoint &p1 = points[0], &p2 = points[1], &p3 = points[2];
  const auto [left, right] = std::minmax({last_.x, p1.x, p2.x, p3.x});
  const auto [top, bottom] = std::minmax({last_.y, p1.y, p2.y, p3.y});
  // Beyond the clip only the height of what returns counts.
  const bool outside = left >> 16 >= clip_.right || (right + kFraction) >> 16 <= clip_.left ||
                       Row(top) >= clip_.bottom || Row(bottom) < clip_.top;
  if (outside) return LineTo({p3.x, p3.y});

  struct Polynomial {
    double a, b, c, d;
    Polynomial(double p0, double c1, double c2, double end)
        : a(end - p0 + 3 * (c1 - c2)), b(3 * (p0 - 2 * c1 + c2)), c(3 * (c1 - p0)), d(p0) {}
    Fixed At(double t) const {
      return static_cast<Fixed>(std::floor(((a * t + b) * t + c) * t + d));
    }
    // How far the curve bends, at most.
    double Bend() const { return std::max(std::abs(b), std::abs(3 * a + b)); }
  };
  const Polynomial x(last_.x, p1.x, p2.x, p3.x), y(last_.y, p1.y, p2.y, p3.y);
  const double bend = std::max(x.Bend(), y.Bend()) / kFixedOne;
  const int count = static_cast<int>(std::sqrt(bend * linesPerBend_)) + 1;
  for (int i = 1; i < count; ++i) {
    const double t = i / static_cast<double>(count);
    LineTo({x.At(t), y.At(t)});
  }
  LineTo({p3.x, p3.y});
}

}  // namespace olm
