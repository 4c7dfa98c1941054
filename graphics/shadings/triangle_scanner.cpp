#include "triangle_scanner.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

namespace olm {
namespace {

// Values are interpolated four at a time, so their arrays have as many to spare.
constexpr size_t kLanes = sizeof(FourFloats) / sizeof(float);

FourFloats Four(const float* values) {
  FourFloats four;
  std::memcpy(&four, values, sizeof four);
  return four;
}
FourFloats Least(FourFloats a, FourFloats b) { return a < b ? a : b; }
FourFloats Most(FourFloats a, FourFloats b) { return a > b ? a : b; }

// Devices have no rows beyond these.
int16_t ToRow(int y) { return static_cast<int16_t>(std::clamp(y, INT16_MIN, INT16_MAX)); }

}  // namespace

TriangleScanner::TriangleScanner(Mesh mesh, const Rect16& area)
    : mesh_(std::move(mesh)),
      top_(area.top),
      fours_((mesh_.values + kLanes - 1) / kLanes),
      spanValues_(kMostSpans * fours_) {
  mesh_.colors.resize(mesh_.colors.size() + kLanes);
  triangles_.reserve(mesh_.triangles.size());
  limits_.reserve(mesh_.triangles.size() * fours_);
  for (const std::array<uint32_t, 3>& corners : mesh_.triangles) AddTriangle(corners, area);

  // A counting sort, which keeps the order of the mesh within a row.
  rowStarts_.resize(static_cast<size_t>(area.bottom - area.top) + 1);
  for (const Triangle& triangle : triangles_) {
    ++rowStarts_[triangle.firstRow - top_ + 1];
    tallest_ = std::max(tallest_, triangle.lastRow - triangle.firstRow);
  }
  std::partial_sum(rowStarts_.begin(), rowStarts_.end(), rowStarts_.begin());
  Vector<uint32_t> places = rowStarts_;
  byFirstRow_.resize(triangles_.size());
  for (uint32_t i = 0; i < triangles_.size(); ++i)
    byFirstRow_[places[triangles_[i].firstRow - area.top]++] = i;
}

void TriangleScanner::AddTriangle(std::array<uint32_t, 3> corners, const Rect16& area) {
  constexpr double kFar = 0x1p24;  // from the page
  const Vector<FloatPoint>& points = mesh_.points;
  const FloatPoint a = points[corners[0]], b = points[corners[1]], c = points[corners[2]];
  if (!std::isfinite(a.x + a.y + b.x + b.y + c.x + c.y)) return;
  if (std::max({a.x, b.x, c.x}) < area.left || std::min({a.x, b.x, c.x}) >= area.right) return;

  Triangle triangle;
  const int highest = FloorToInt(std::min({a.y, b.y, c.y})),
            lowest = FloorToInt(std::max({a.y, b.y, c.y}));
  triangle.firstRow = std::max<int>(highest, area.top);
  triangle.lastRow = std::min(lowest, area.bottom - 1);
  if (triangle.firstRow > triangle.lastRow || highest == lowest) return;
  // A column more on each side, for rounding errors.
  triangle.firstColumn = FloorToInt(std::max(std::min({a.x, b.x, c.x}), -1e6f)) - 1;
  triangle.lastColumn = FloorToInt(std::min(std::max({a.x, b.x, c.x}), 1e6f)) + 1;
  // Clockwise, edges that go down are the right ones.
  const bool isClockwise =
      (double{b.x} - a.x) * (double{c.y} - a.y) > (double{c.x} - a.x) * (double{b.y} - a.y);
  triangle.edges = 0;
  for (size_t i = 0; i < 3; ++i) {
    uint32_t from = corners[i], to = corners[(i + 1) % 3];
    const bool isUpwards = points[from].y > points[to].y;
    if (isUpwards) std::swap(from, to);
    const float x = points[from].x, endX = points[to].x, top = points[from].y,
                bottom = points[to].y;
    if (top == bottom) continue;  // its ends are those of the others
    // Relative to a very distant end, x would have no precision left at the other.
    const bool isFar = std::abs(x) > kFar && std::abs(x) > std::abs(endX);
    triangle.edge[triangle.edges++] = {top,
                                       isFar ? endX : x,
                                       from,
                                       to,
                                       isFar ? 1.0 : 0.0,
                                       double{endX} - x,
                                       1 / (double{bottom} - top),
                                       ToRow(FloorToInt(top)),
                                       ToRow(FloorToInt(bottom)),
                                       isClockwise != isUpwards};
  }
  triangles_.push_back(triangle);
  for (size_t i = 0; i < mesh_.values; i += kLanes) {
    const auto at = [&](size_t corner) {
      return Four(&mesh_.colors[corners[corner] * mesh_.values + i]);
    };
    limits_.push_back({Least(Least(at(0), at(1)), at(2)), Most(Most(at(0), at(1)), at(2))});
  }
}

size_t TriangleScanner::FirstFrom(int row) const {
  const int last = static_cast<int>(rowStarts_.size()) - 1;
  return rowStarts_[std::clamp(row - top_, 0, last)];
}

void TriangleScanner::AdvanceToRow(int y) {
  if (y < std::exchange(row_, y)) {
    active_.clear();
    started_ = 0;
  }
  std::erase_if(active_, [&](uint32_t i) { return triangles_[i].lastRow < y; });
  const size_t before = active_.size(), end = FirstFrom(y + 1);
  for (size_t at = std::max(started_, FirstFrom(y - tallest_)); at < end; ++at)
    if (triangles_[byFirstRow_[at]].lastRow >= y) active_.push_back(byFirstRow_[at]);
  started_ = std::max(started_, end);
  if (active_.size() == before) return;
  const auto middle = active_.begin() + static_cast<ptrdiff_t>(before);
  if (!std::is_sorted(middle, active_.end())) std::sort(middle, active_.end());  // of several rows
  merged_.resize(active_.size());
  std::merge(active_.begin(), middle, middle, active_.end(), merged_.begin());
  active_.swap(merged_);
}

// The colours of a row are those on its middle line, where the pixels have their centres. Where an edge reaches
// farther than the triangle's part of that line, the pixels have the colours along the edge.
int TriangleScanner::FindSpans(const Triangle& triangle, int x, int y, int count,
                               Span (&spans)[kMostSpans]) {
  EdgePoint left{INFINITY}, right{-INFINITY};  // the outermost of the row
  EdgePoint lineStart{0}, lineEnd{0};          // of the middle line, if the triangle reaches it
  for (const Edge& edge : std::span(triangle.edge, triangle.edges)) {
    if (y < edge.firstRow || y > edge.lastRow) continue;
    const double enters = (y - double{edge.top}) * edge.perRow, halfway = enters + edge.perRow / 2,
                 farthest = std::clamp(enters + edge.ToFarthest(), 0.0, 1.0),
                 farthestX = edge.XAt(farthest);
    const bool crossesLine = halfway >= 0 && halfway <= 1;
    if (edge.isRight) {
      if (farthestX > right.x) right = {farthestX, &edge, farthest};
      if (crossesLine) lineEnd = {edge.XAt(halfway), &edge, halfway};
    } else {
      if (farthestX < left.x) left = {farthestX, &edge, farthest};
      if (crossesLine) lineStart = {edge.XAt(halfway), &edge, halfway};
    }
  }
  const double first = std::floor(left.x), end = std::floor(right.x) + 1;
  if (first >= x + count || end <= x) return 0;

  // The middles of the parts that the triangle has of the outermost pixels.
  const double farthestLeft = (left.x + std::min(first + 1, right.x)) / 2,
               farthestRight = (std::max(end - 1, left.x) + right.x) / 2;
  const Limits* limits = &limits_[static_cast<size_t>(&triangle - triangles_.data()) * fours_];
  int found = 0;
  const auto add = [&](double firstPixel, double endPixel, const EdgePoint& from,
                       const EdgePoint& to) {
    if (firstPixel >= std::min<double>(endPixel, x + count) || endPixel <= x) return;
    Values* values = &spanValues_[static_cast<size_t>(found) * fours_];
    FindValues(from, to, firstPixel + 0.5, farthestLeft, farthestRight, limits, values);
    spans[found++] = {static_cast<int>(std::max(firstPixel - x, 0.0)),
                      static_cast<int>(std::min<double>(endPixel - x, count)),
                      static_cast<float>(std::max(x - firstPixel, 0.0)), values};
  };
  if (!lineStart.edge || !lineEnd.edge) {
    add(first, end, left, right);
    return found;
  }
  // The pixels whose centres lie on the line. A single one beside them isn't worth a span: the line leads on to it.
  double firstOnLine = std::ceil(lineStart.x - 0.5), endOnLine = std::ceil(lineEnd.x - 0.5);
  if (firstOnLine <= first + 1) firstOnLine = first;
  if (endOnLine >= end - 1) endOnLine = end;
  add(first, firstOnLine, left, lineStart);
  add(firstOnLine, endOnLine, lineStart, lineEnd);
  add(endOnLine, end, lineEnd, right);
  return found;
}

// Finds the values on the line through two points; the first is for a pixel whose centre is at x.
// The line is extended as far as the triangle reaches in the row, but not to values beyond those of
// its corners.
inline void TriangleScanner::FindValues(const EdgePoint& from, const EdgePoint& to, double x,
                                        double farthestLeft, double farthestRight,
                                        const Limits* limits, Values* values) const {
  const double middle = (from.x + to.x) / 2;
  const auto toFirst = static_cast<float>(x - middle),
             toLeft = static_cast<float>(farthestLeft - middle),
             toRight = static_cast<float>(farthestRight - middle);
  // Within less than a pixel, colours change no more than they do over the whole line.
  const auto wayPerPixel = static_cast<float>(1 / std::max(to.x - from.x, 1.0));
  const auto alongFrom = static_cast<float>(from.along), alongTo = static_cast<float>(to.along);
  const float* colors = mesh_.colors.data();
  const auto at = [&](uint32_t vertex) { return Four(colors + vertex * mesh_.values); };
  for (size_t i = 0; i < fours_; ++i, colors += kLanes) {
    const FourFloats fromStart = at(from.edge->from), toStart = at(to.edge->from),
                     start = fromStart + alongFrom * (at(from.edge->to) - fromStart),
                     end = toStart + alongTo * (at(to.edge->to) - toStart),
                     halfway = (start + end) / 2, step = (end - start) * wayPerPixel,
                     atLeft = halfway + toLeft * step, atRight = halfway + toRight * step;
    values[i] = {halfway + toFirst * step, step, Most(Least(atLeft, atRight), limits[i].least),
                 Least(Most(atLeft, atRight), limits[i].most)};
  }
}

}  // namespace olm
