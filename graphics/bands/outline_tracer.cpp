// Crack following: the walk goes from corner to corner with an opaque pixel on its left. Every
// outline passes the right edge of some opaque pixel, upwards, so a search of the rows for such
// edges that were not passed yet finds each outline once.

#include "outline_tracer.h"

namespace olm {
namespace {

enum Mark : uint8_t { kClear, kOpaque, kOpaqueAndPassed };

// Each is a left turn from the one before.
enum Direction { kUp, kLeft, kDown, kRight };
constexpr int kStepX[] = {0, -1, 0, 1}, kStepY[] = {-1, 0, 1, 0};

}  // namespace

const OLMOutline* OutlineTracer::TraceOutlines(const Band& band, double left, double top,
                                               double scale) {
  maskWidth_ = band.width + 2;
  mask_.assign(maskWidth_ * (band.rows + 2), kClear);
  const auto row = [&](int y) { return &mask_[(y + 1) * maskWidth_ + 1]; };
  size_t index = 0;
  for (int y = 0; y < band.rows; ++y)
    for (int x = 0; x < band.width; ++x) row(y)[x] = *band.Pixel(index++) == 255 ? kOpaque : kClear;

  vertices_.clear();
  ends_.clear();
  for (int y = 0; y < band.rows; ++y)
    for (int x = 0; x < band.width; ++x)
      if (row(y)[x] == kOpaque && row(y)[x + 1] == kClear) TraceContour(x + 1, y);

  // The arrays have stopped growing: link them.
  for (OLMOutlineVertex& vertex : vertices_)
    vertex = {left + vertex.x / scale, top + vertex.y / scale, &vertex + 1};
  outlines_.resize(ends_.size());
  for (size_t i = 0; i < ends_.size(); ++i) {
    outlines_[i] = {&vertices_[i ? ends_[i - 1] : 0], i ? &outlines_[i - 1] : nullptr};
    vertices_[ends_[i] - 1].next = nullptr;
  }
  return outlines_.empty() ? nullptr : &outlines_.back();
}

// Traces one outline, from the upper end of an opaque pixel's right edge.
void OutlineTracer::TraceContour(int startX, int startY) {
  // The four pixels around a corner, from the one above and left of it: for each direction the one
  // that lies ahead on the left.
  const ptrdiff_t aheadLeft[] = {0, maskWidth_, maskWidth_ + 1, 1};
  int x = startX, y = startY, direction = kUp;
  const size_t first = vertices_.size();
  vertices_.push_back({double(x), double(y), nullptr});
  do {
    uint8_t* around = &mask_[y * maskWidth_ + x];
    const int before = direction, right = (direction + 3) % 4;
    if (around[aheadLeft[direction]] == kClear)
      direction = (direction + 1) % 4;
    else if (around[aheadLeft[right]] != kClear)
      direction = right;
    const bool hasMoved = vertices_.back().x != x || vertices_.back().y != y;
    if (direction != before && hasMoved) vertices_.push_back({double(x), double(y), nullptr});
    if (direction == kUp) around[aheadLeft[kUp]] = kOpaqueAndPassed;
    x += kStepX[direction];
    y += kStepY[direction];
  } while (x != startX || y != startY || direction != kUp);
  vertices_.push_back(OLMOutlineVertex(vertices_[first]));
  ends_.push_back(vertices_.size());
}

}  // namespace olm
