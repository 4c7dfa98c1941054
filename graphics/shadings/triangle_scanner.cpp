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

// Devices have no rows beyond these.
int16_t ToRow(int y) { return static_cast<int16_t>(std::clamp(y, INT16_MIN, INT16_MAX)); }

}  // namespace

TriangleScanner::TriangleScanner(Mesh mesh, const Rect16& area)
    : mesh_(std::move(mesh)),
      top_(area.top),
      spanValues_(2 * kMostSpans * (mesh_.values + kLanes)) {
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
    const int firstRow = FloorToInt(top), lastRow = FloorToInt(bottom);
    if (firstRow == lastRow) continue;
    // From an end that lies farther away there would be no digits left for the other.
    const bool isFar = std::abs(x) > kFar && std::abs(x) > std::abs(endX);
    triangle.edge[triangle.edges++] = {top,
                                       isFar ? endX : x,
                                       from,
                                       to,
                                       isFar ? 1.0 : 0.0,
                                       double{endX} - x,
                                       1 / (double{bottom} - top),
                                       ToRow(firstRow),
                                       ToRow(lastRow),
                                       isClockwise != isUpwards};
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

// What a triangle has of a row. Its colours are those on the line through the pixels' centres, and where the
// triangle reaches farther than that line, those along its edges.
int TriangleScanner::FindSpans(const Triangle& triangle, int x, int y, int count,
                               Span (&spans)[kMostSpans]) {
  const double row = y;
  End left{INFINITY, nullptr, 0}, right{-INFINITY, nullptr, 0};  // the outermost
  End start{0, nullptr, 0}, end{0, nullptr, 0};                  // of the line
  for (const Edge& edge : std::span(triangle.edge, triangle.edges)) {
    if (y < edge.firstRow || y > edge.lastRow) continue;
    const double enters = (row - edge.top) * edge.perRow, halfway = enters + edge.perRow / 2,
                 farthest = std::clamp(enters + edge.ToFarthest(), 0.0, 1.0);
    const End outer{edge.XAt(farthest), &edge, farthest}, inner{edge.XAt(halfway), &edge, halfway};
    const bool crosses = (halfway >= 0) & (halfway <= 1);
    if (edge.isRight) {
      right.Become(outer, outer.x > right.x);
      end.Become(inner, crosses);
    } else {
      left.Become(outer, outer.x < left.x);
      start.Become(inner, crosses);
    }
  }
  const double first = std::floor(left.x), last = std::floor(right.x);
  if (first >= x + count || last < x) return 0;
  const bool hasLine = start.edge && end.edge;
  start.Become(left, !hasLine);
  end.Become(right, !hasLine);

  constexpr double kSteep = 0.51;  // an edge of up to 45 degrees reaches half a pixel farther
  const bool startsEarlier = start.x - left.x > kSteep, endsLater = right.x - end.x > kSteep;
  // The outermost pixels have the colour in the middle of their part of the row, others that at their centres.
  const double beyond = end.x - start.x >= 1 ? kSteep : 0;
  const double least = std::max((left.x + std::min(first + 1, right.x)) / 2,
                                startsEarlier ? left.x : start.x - beyond);
  const double most =
      std::min((std::max(last, left.x) + right.x) / 2, endsLater ? right.x : end.x + beyond);
  // The first pixel whose colour isn't one from before a place.
  const auto pixelFrom = [&](double place) {
    return least >= place ? first : most < place ? last + 1 : std::ceil(place - 0.5);
  };
  int found = 0;
  const auto add = [&](const End& from, const End& to, double pixel, double endPixel) {
    if (pixel >= endPixel || pixel >= x + count || endPixel <= x) return;
    Span& span = spans[found];
    span.first = static_cast<int>(std::max(pixel - x, 0.0));
    span.end = static_cast<int>(std::min<double>(endPixel - x, count));
    span.along = static_cast<float>(std::max(x - pixel, 0.0));
    span.least = static_cast<float>(least - pixel - 0.5);
    span.most = static_cast<float>(most - pixel - 0.5);
    span.start = &spanValues_[2 * (mesh_.values + kLanes) * static_cast<size_t>(found++)];
    span.step = span.start + mesh_.values + kLanes;
    FindValues(from, to, pixel + 0.5, span);
  };
  if (!startsEarlier && !endsLater) {
    add(start, end, first, last + 1);
    return found;
  }
  const double startPixel = startsEarlier ? pixelFrom(start.x) : first,
               endPixel = endsLater ? pixelFrom(end.x) : last + 1;
  add(left, start, first, startPixel);
  add(start, end, startPixel, endPixel);
  add(end, right, endPixel, last + 1);
  return found;
}

// Those at x, and how they change from pixel to pixel between two ends.
inline void TriangleScanner::FindValues(const End& from, const End& to, double x,
                                        const Span& span) const {
  constexpr double kNarrowest = 0x1p-10;  // between nearer ends the steps would know no bounds
  const double perPixel = 1 / std::max(to.x - from.x, kNarrowest);
  const auto wayPerPixel = static_cast<float>(perPixel),
             way = static_cast<float>((x - from.x) * perPixel);
  const size_t values = mesh_.values;
  const float* colors = mesh_.colors.data();
  const float *leftFrom = colors + from.edge->from * values,
              *leftTo = colors + from.edge->to * values;
  const float *rightFrom = colors + to.edge->from * values,
              *rightTo = colors + to.edge->to * values;
  const auto alongLeft = static_cast<float>(from.along), alongRight = static_cast<float>(to.along);
  for (size_t c = 0; c < values; c += kLanes) {
    const FourFloats atLeft = Between(leftFrom + c, leftTo + c, alongLeft);
    const FourFloats across = Between(rightFrom + c, rightTo + c, alongRight) - atLeft;
    const FourFloats steps = across * wayPerPixel;
    const FourFloats starts = atLeft + across * way;
    std::memcpy(span.step + c, &steps, sizeof steps);
    std::memcpy(span.start + c, &starts, sizeof starts);
  }
}

}  // namespace olm
