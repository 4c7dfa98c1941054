// Scan conversion: which pixels a path covers, or with anti-aliasing which quarters of them.
//
// A square is covered when any part of it lies inside the shape or on one of its lines, so that even
// a line without any width covers the squares that it passes through. Where the shape ends on the
// boundary of two rows, it covers squares of the lower one only if the upper one lacks some there.
#pragma once

#include "coverage_band.h"
#include "run.h"

namespace olm {

// A path in squares.
struct SquarePath {
  explicit SquarePath(const DevicePath::QuarterPixels& path)
      : points(path.points),
        clip(path.clip),
        shift(2),
        offsetX(path.offsetX),
        offsetY(path.offsetY),
        isPart(path.isPart) {}
  SquarePath(std::span<const FixedPathPoint> points, const Rect16& clip)
      : points(points), clip(clip), shift(0), offsetX(0), offsetY(0) {}

  int16_t PixelX(int square) const { return static_cast<int16_t>((square >> shift) - offsetX); }
  int16_t PixelY(int square) const { return static_cast<int16_t>((square >> shift) - offsetY); }

  std::span<const FixedPathPoint> points;
  Rect16 clip;
  int shift;  // a pixel has 1 << shift squares in a row
  int offsetX, offsetY;
  bool isPart = false;  // of a larger path
};

class SpanSink;

// How the rows of a path are handed out.
struct ScanRows {
  Columns columns = Columns::Clipped;
  bool inOneBand = false;  // else parts of a row that lie far apart come in separate bands
};

struct ScannedShape {
  Rect32 bounds;  // of the path, in squares
  bool isRectangle = false;
};

// Hands out what a path covers, from the top down. Where squares are whole pixels, `spans` takes the
// rows, and `sink` only rectangles.
ScannedShape ScanConvert(const SquarePath& path, FillRule rule, ScanScratch& scratch,
                         const ScanRows& rows, CoverageSink& sink, SpanSink* spans = nullptr);

// The run of a path: coverage, or for whole pixels spans.
RunRef ScanConvertToRun(const SquarePath& path, FillRule rule, ScanScratch& scratch,
                        Columns columns);

}  // namespace olm
