#include "triangle_scanner.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

namespace olm {
namespace {

// Values are interpolated four at a time, so their arrays have as many to spare.
constexpr size_t kLanes = sizeof(FourFloats) / sizeof(float);

FourFloats Between(const float* from, const float* to, float along) {
  FourFloats a, b;
  std::memcpy(&a, from, sizeof a);
  std::memcpy(&b, to, sizeof b);
  return a + along * (b - a);
}

}  // namespace

TriangleScanner::TriangleScanner(Mesh mesh, const Rect16& area)
    : mesh_(std::move(mesh)), top_(area.top), spanValues_(2 * (mesh_.values + kLanes)) {
  mesh_.colors.resize(mesh_.colors.size() + kLanes);
  triangles_.reserve(mesh_.triangles.size());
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
  triangle.firstRow = std::max<int>(FloorToInt(std::min({a.y, b.y, c.y})), area.top);
  triangle.lastRow = std::min(FloorToInt(std::max({a.y, b.y, c.y})), area.bottom - 1);
  if (triangle.firstRow > triangle.lastRow) return;
  // A column more on each side, for rounding errors.
  triangle.firstColumn = FloorToInt(std::max(std::min({a.x, b.x, c.x}), -1e6f)) - 1;
  triangle.lastColumn = FloorToInt(std::min(std::max({a.x, b.x, c.x}), 1e6f)) + 1;
  triangle.edges = 0;
  for (size_t i = 0; i < 3; ++i) {
    uint32_t from = corners[i], to = corners[(i + 1) % 3];
    if (points[from].y > points[to].y) std::swap(from, to);
    const double x = points[from].x, endX = points[to].x, top = points[from].y,
                 bottom = points[to].y;
    const int firstRow = FloorToInt(top), lastRow = FloorToInt(bottom);
    if (firstRow == lastRow) continue;
    // From an end that lies farther away there would be no digits left for the other.
    const bool isFar = std::abs(x) > kFar && std::abs(x) > std::abs(endX);
    triangle.edge[triangle.edges++] = {top,
                                       isFar ? endX : x,
                                       isFar ? 1.0 : 0.0,
                                       endX - x,
                                       1 / (bottom - top),
                                       firstRow,
                                       lastRow,
                                       from,
                                       to};
  }
  if (triangle.edges > 0) triangles_.push_back(triangle);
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

bool TriangleScanner::FindSpan(const Triangle& triangle, int x, int y, int count, Span& span) {
  // The outermost points at which edges enter or leave the row.
  struct End {
    double x;
    const Edge* edge = nullptr;
    double along = 0;
  } left{INFINITY}, right{-INFINITY};
  for (const Edge& edge : std::span(triangle.edge, triangle.edges)) {
    if (y < edge.firstRow || y > edge.lastRow) continue;
    double enters = y == edge.firstRow ? 0 : (y - edge.top) * edge.perRow;
    double leaves = y == edge.lastRow ? 1 : (y + 1 - edge.top) * edge.perRow;
    if (edge.width < 0) std::swap(enters, leaves);
    if (const double at = edge.XAt(enters); at < left.x) left = {at, &edge, enters};
    if (const double at = edge.XAt(leaves); at > right.x) right = {at, &edge, leaves};
  }
  const double first = std::floor(left.x) - x, last = std::floor(right.x) - x;
  if (first >= count || last < 0) return false;

  const size_t values = mesh_.values;
  float* start = spanValues_.data();
  float* step = start + values + kLanes;
  span = {static_cast<int>(std::max(first, 0.0)),
          static_cast<int>(std::min<double>(last + 1, count)),
          static_cast<float>(std::max(-first, 0.0)), start, step};
  // The outermost pixels have the values at their centres, or at the ends where those lie outside.
  const auto wayTo = [&, width = right.x - left.x](double pixel) {
    return width > 0 ? std::clamp((pixel + 0.5 + x - left.x) / width, 0.0, 1.0) : 0.5;
  };
  const double firstWay = wayTo(first), lastWay = wayTo(last);
  const auto perPixel =
      static_cast<float>(last > first ? (lastWay - firstWay) / (last - first) : 0);
  const auto toFirst = static_cast<float>(firstWay);
  const float* colors = mesh_.colors.data();
  const float *leftFrom = colors + left.edge->from * values,
              *leftTo = colors + left.edge->to * values;
  const float *rightFrom = colors + right.edge->from * values,
              *rightTo = colors + right.edge->to * values;
  const auto alongLeft = static_cast<float>(left.along),
             alongRight = static_cast<float>(right.along);
  for (size_t c = 0; c < values; c += kLanes) {
    const FourFloats atLeft = Between(leftFrom + c, leftTo + c, alongLeft);
    const FourFloats across = Between(rightFrom + c, rightTo + c, alongRight) - atLeft;
    const FourFloats steps = across * perPixel;
    const FourFloats starts = atLeft + across * toFirst;
    std::memcpy(step + c, &steps, sizeof steps);
    std::memcpy(start + c, &starts, sizeof starts);
  }
  return true;
}

}  // namespace olm
