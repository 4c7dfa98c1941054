// The edges of a path, row by row: the first half of scan conversion.
//
// An edge is a part of the path that goes only down or only up. For each row that it passes it
// keeps the smallest and the largest x that it reaches there:
//
//        start ____                 edge 0 goes down, its rows lie one after the other
//             /    \                edge 1 goes up, its rows lie in the order of the path too,
//            / 1   0\               so that its top row comes last
//           /________\              the horizontal line belongs to the last row of edge 0
//
// Neighbours of one edge share the row in which they meet, and so do the first and the last edge of
// a subpath when they are one edge in truth.
#pragma once

#include <bit>
#include <span>

#include "path.h"
#include "run.h"

namespace olm {

// What an edge reaches in one row: x from `min` on, and what is left of `end` in whole pixels. The
// two pixels are the same for a vertical line between them.
struct RowExtent {
  Fixed min, end;

  int Start() const { return min >> 16; }
  int End() const { return end >> 16; }
};

struct ScanEdge {
  size_t extent;    // of the top row
  int top, bottom;  // the first and the last row
  int step;         // to the extent of the next row; also which way the edge turns: 1 down, -1 up
  // The last row is only touched, by an end on its upper boundary. The edge that goes on from there
  // says the same.
  bool touchesLast;
};

// An edge that reaches the present row, with its extent there.
struct ActiveEdge {
  const RowExtent* extent;
  int step;
  int bottom;
  bool touchesLast;
};

// Built as one word, to avoid a store-forwarding stall when it is read.
inline RunSpan MakeSpan(int start, int end) {
  return std::bit_cast<RunSpan>((static_cast<uint32_t>(start) & 0xFFFF) | static_cast<uint32_t>(end)
                                                                              << 16);
}

class ScanEdges {
 public:
  // Extents are read and written in groups, which may reach so far beyond those of an edge.
  static constexpr size_t kSpareExtents = 16;

  // Takes apart a path. Rows outside the clip are left out, all columns are kept. Outlines aren't
  // closed.
  void Build(std::span<const FixedPathPoint> points, const Rect16& clip, bool outline,
             int rowsPerPixel);

  std::span<const ScanEdge> Edges() const { return edges_; }
  const RowExtent* Extents() const { return extents_.data(); }

 private:
  void StartSubpath(FixedPoint start);
  void EndSubpath();
  void JoinPair();
  void LineTo(FixedPoint to);
  void CurveTo(const FixedPathPoint (&points)[3]);
  void WithinRow(FixedPoint from, FixedPoint to);
  void AcrossRows(FixedPoint from, FixedPoint to);
  bool IsOnBoundary(Fixed y) const;
  RowExtent* AddExtents(size_t count);

  Vector<ScanEdge> edges_;
  Vector<RowExtent> extents_;  // those in use come first
  size_t extentCount_ = 0;
  Rect16 clip_;
  bool outline_ = false;
  double linesPerBend_ = 0;  // squared
  // The first subpath has two edges, one of which it began in the middle.
  bool isPairInThree_ = false;

  // The present subpath.
  FixedPoint start_, last_;
  size_t firstEdge_ = 0, firstExtent_ = 0;
  bool open_ = false;     // the last extent is that of the row in which `last_` lies
  bool touches_ = false;  // that extent only lies on the upper boundary of the row
};

}  // namespace olm
