/*
 * Turns a path into bands of coverage or rows of spans, trying cheap ways before the general one.
 * ScanConvert finds the bounds in squares and cuts them to the clip; a rectangle then goes
 * straight to the sink. Other filled shapes may be taken by the stretches or the small shape scan,
 * and what is left has its lines built and scanned in tiles. The buffers come from the scratch
 * room and are reused from path to path.
 */
#include "scan_converter.h"

#include <algorithm>
#include <cstring>

#include "path_shape.h"
#include "scan_scratch.h"
#include "small_shape.h"

namespace olm {
namespace {

// Of the squares from start to end: how many lie in a pixel.
int SquaresIn(int pixel, int start, int end, int shift) {
  // With 4 squares to a pixel, pixel 2 has squares 8 to 11; of a range from 9 to 20 it holds 12 -
  // 9 = 3. The pixel must overlap the range, or the result may be negative.
  const int first = pixel << shift, behind = (pixel + 1) << shift;
  return std::min(end, behind) - std::max(start, first);
}

// All rows between the first and the last one are the same.
void PutRectangle(const Rect32& squares, const SquarePath& path, const Rect16& visible,
                  Vector<uint8_t>& bytes, CoverageSink& sink) {
  const int left = squares.left, top = squares.top, right = squares.right, bottom = squares.bottom;
  const int part = (1 << path.shift) - 1;
  Rect16 area;
  if (!IntersectRect({path.PixelX(left), path.PixelY(top), path.PixelX(right + part),
                      path.PixelY(bottom + part)},
                     visible, area))
    return;
  // With whole pixels `part` is 0, so that every rectangle ends here. The coverage below can
  // therefore count on 4 x 4 squares.
  if (((left | top | right | bottom) & part) == 0)
    return sink.PutBand({area, nullptr, 0, !path.isPart});
  const size_t width = static_cast<size_t>(area.right - area.left);
  // The buffer never shrinks here. The slack is for sinks that read in groups, as CoverageRows
  // does with 16 bytes at a time.
  bytes.resize(std::max(bytes.size(), width + CoverageBand::kSlack));
  const auto put = [&](int first, int end) {
    const int16_t from = std::max(path.PixelY(first << path.shift), area.top),
                  to = std::min(path.PixelY(end << path.shift), area.bottom);
    if (from >= to) return;
    const int height = SquaresIn(first, top, bottom, path.shift);
    const auto coverage = [height](int columns) {
      // All 16 squares would give 256, which doesn't fit into a byte; the shift takes off 1 just
      // then. Half of them give 128.
      return static_cast<uint8_t>(16 * height * columns - (height * columns >> 4));
    };
    const auto columnsOf = [&](int x) {
      return SquaresIn(x + path.offsetX, left, right, path.shift);
    };
    std::memset(bytes.data(), coverage(4), width);
    // Only the outermost pixels can be covered in part. Where the clip cut the area they count 4
    // columns like the others, and in an area one pixel wide both lines write the same value.
    bytes[0] = coverage(columnsOf(area.left));
    bytes[width - 1] = coverage(columnsOf(area.right - 1));
    sink.PutBand({{area.left, from, area.right, to}, bytes.data(), 0});
  };
  // From square 6 to 17 the first row is 1 with a height of 2, rows 2 and 3 are full, and row 4
  // has a height of 1.
  const int firstRow = top >> path.shift, lastRow = (bottom - 1) >> path.shift;
  put(firstRow, firstRow + 1);
  if (firstRow == lastRow) return;
  put(firstRow + 1, lastRow);
  put(lastRow, lastRow + 1);
}

}  // namespace

ScannedShape ScanConvert(const SquarePath& path, FillRule rule, ScanScratch& scratch,
                         const ScanRows& rows, CoverageSink& sink, SpanSink* spans) {
  const std::span<const FixedPathPoint> points = SegmentPoints(path.points);
  if (points.empty()) return {};
  const Rect32 fixed = FixedBounds(points);
  const auto end = [](Fixed v) { return (v + 0xFFFF) >> 16; };
  const int left = fixed.left >> 16, top = fixed.top >> 16;
  // A path without width or height still gets one square: from 3.0 to 3.0 the bounds are 3 to 4.
  const Rect32 bounds{left, top, std::max(end(fixed.right), left + 1),
                      std::max(end(fixed.bottom), top + 1)};
  const Rect16& clip = path.clip;
  ScanScratch::Room& room = scratch.Get();
  // Keeps the largest count since the last GiveBack, which judges by it whether the buffers are
  // too large.
  room.points = std::max(room.points, points.size());
  // Lines may also touch the squares right behind the bounds.
  Rect32 area{left, std::max<int>(top, clip.top), (fixed.right >> 16) + 1,
              std::min<int>((fixed.bottom >> 16) + 1, clip.bottom)};
  const int part = (1 << path.shift) - 1;
  Rect16 visible{path.PixelX(clip.left), path.PixelY(clip.top), path.PixelX(clip.right),
                 path.PixelY(clip.bottom)};
  if (area.top >= area.bottom || area.left >= clip.right || area.right <= clip.left)
    return {bounds};
  if (rows.columns == Columns::Clipped) {
    area.left = std::max<int>(area.left, clip.left);
    area.right = std::min<int>(area.right, clip.right);
  } else {
    // The columns follow the path instead of the clip; the rows stay clipped.
    visible.left = path.PixelX(area.left);
    visible.right = path.PixelX(area.right + part);
  }
  if (rule != FillRule::Outline && IsRectangle(points)) {
    // Rows that the clip cuts off don't count: the rest may lie on whole pixels.
    const Rect32 squares{bounds.left, std::max<int>(bounds.top, clip.top), bounds.right,
                         std::min<int>(bounds.bottom, clip.bottom)};
    PutRectangle(squares, path, visible, room.tiles.pixels, sink);
    return {bounds, true};
  }
  // The area must begin with the first square of a pixel, since its corner is also passed on as a
  // pixel: 7 becomes 4, the start of pixel 1.
  area.left &= ~part;
  area.top &= ~part;
  // These two ways hand out coverage in bands of their own choice, so they don't suit spans, a
  // single band or outlines.
  if (path.shift > 0 && !rows.inOneBand && rule != FillRule::Outline) {
    const PathTurns turns = FindTurns(points);
    if (room.stretches.Find(points, turns, clip, area, 1 << path.shift)) {
      ScanStretches({.rows = room.stretches.Get(),
                     .area = area,
                     .sink = sink,
                     .visible = visible,
                     .x = path.PixelX(area.left),
                     .y = path.PixelY(area.top)},
                    room.tiles);
      return {bounds};
    }
    if (ScanSmallShape(path, points, fixed, turns, rule, sink)) return {bounds};
  }
  room.lines.area = area;
  room.lines.Build(points, rule, clip, 1 << path.shift);
  if (room.lines.touchesTop && top < area.top) {
    // Which columns a tip covers depends on the row above it.
    Rect16 taller = clip;
    // Goes up by a whole pixel, which keeps the rows aligned. `visible` still begins at the real
    // clip, so the added rows lie outside it.
    taller.top = static_cast<int16_t>(taller.top - part - 1);
    room.lines.area.top = area.top = taller.top;
    room.lines.Build(points, rule, taller, 1 << path.shift);
  }
  ScanTiles({.lines = room.lines,
             .room = room.tiles,
             .sink = sink,
             .spans = spans,
             .visible = visible,
             .x = path.PixelX(area.left),
             .y = path.PixelY(area.top),
             .rule = rule,
             .inOneBand = rows.inOneBand});
  return {bounds};
}

}  // namespace olm
