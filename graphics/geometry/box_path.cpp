#include "box_path.h"

#include <algorithm>

#include "path_shape.h"

namespace olm {
namespace {

// The subpath at the start of the points: all up to the next move, or more than a box has.
std::span<const PathPoint> FirstSubpath(std::span<const PathPoint> points) {
  constexpr size_t kTooMany = 7;
  const size_t most = std::min(points.size(), kTooMany);
  size_t count = 1;
  while (count < most && points[count].code != PathCode::Move) ++count;
  return points.first(count);
}

bool TurnsRight(std::span<const PathPoint> box) {
  const PathPoint &a = box[0], &b = box[1], &c = box[2];
  return (b.x - a.x) * (c.y - b.y) > (b.y - a.y) * (c.x - b.x);
}

// Collects the boxes that lie in the clip. False when the path isn't made of whole-pixel boxes
// alone, or when some turn the other way than others and may cut holes into them.
bool FindBoxes(const DevicePath& path, const Rect16& clip, Vector<Rect16>& boxes) {
  std::span<const PathPoint> points = path.Points();
  const bool turnsRight = TurnsRight(points);
  while (!points.empty()) {
    const std::span<const PathPoint> subpath = FirstSubpath(points);
    points = points.subspan(subpath.size());
    if (subpath.size() == 1) continue;  // a move to nowhere
    Rect16 box;
    if (!IsWholeRectangle(subpath, path.Origin(), box) || TurnsRight(subpath) != turnsRight)
      return false;
    if (IntersectRect(box, clip, box)) boxes.push_back(box);
  }
  return true;
}

// Whether `before` hides `box` from the present row on, given that `box` begins no farther left.
bool Hides(const Rect16& before, const Rect16& box) {
  return before.right >= box.right && before.bottom >= box.bottom;
}

// Rows in which the same columns are covered.
struct Rows {
  int16_t top = 0, bottom = 0;
  Vector<RunSpan> spans;

  void Put(CoverageSink& sink) const {
    for (const RunSpan& span : spans)
      sink.PutBand({{span.start, top, span.end, bottom}, nullptr, 0});
  }
};

}  // namespace

bool PutBoxes(const DevicePath& path, FillRule rule, const Rect16& clip, CoverageSink& sink) {
  if (rule != FillRule::NonZero || path.Points().size() < 8) return false;
  Vector<Rect16> boxes;
  if (!FindBoxes(path, clip, boxes)) return false;
  std::ranges::sort(boxes, {}, [](const Rect16& box) { return box.top * 0x10000 + box.left; });

  Vector<Rect16> open, merged;  // the boxes in the present row, from left to right
  Rows rows, next;
  for (auto box = boxes.begin(); box != boxes.end() || !open.empty();) {
    next.top = open.empty() ? box->top : rows.bottom;
    const auto first = box;
    while (box != boxes.end() && box->top == next.top) ++box;
    if (box != first) {
      merged.resize(open.size() + static_cast<size_t>(box - first));
      std::ranges::merge(open, std::span(first, box), merged.begin(), {}, &Rect16::left,
                         &Rect16::left);
      open.swap(merged);
    }
    next.bottom = box != boxes.end() ? box->top : clip.bottom;
    next.spans.clear();
    size_t count = 0;
    for (const Rect16& one : open) {
      if (count > 0 && Hides(open[count - 1], one)) continue;
      open[count++] = one;
      next.bottom = std::min(next.bottom, one.bottom);
      if (next.spans.empty() || next.spans.back().end < one.left)
        next.spans.push_back({one.left, one.right});
      else
        next.spans.back().end = std::max(next.spans.back().end, one.right);
    }
    open.resize(count);
    std::erase_if(open, [&](const Rect16& one) { return one.bottom == next.bottom; });
    if (next.top == rows.bottom && next.spans == rows.spans) {
      rows.bottom = next.bottom;
    } else {
      rows.Put(sink);
      std::swap(rows, next);
    }
  }
  rows.Put(sink);
  return true;
}

}  // namespace olm
