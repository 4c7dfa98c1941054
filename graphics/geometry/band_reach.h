// What a shape covers in the rows of a band, also in columns that can't be seen.
//
// A tip is where a shape ends on the boundary of two rows. It covers the lower one unless the upper one
// has all of its columns, and some of these may lie beyond the clip, where there are no tiles.
#pragma once

#include "run_buffer.h"
#include "shape_lines.h"

namespace olm {

class BandReach {
 public:
  static constexpr int kRows = ShapeLines::kBandRows;

  // Where a chain touches each row of the band that it reaches: those from `first` on.
  struct Reach {
    int32_t start[kRows], end[kRows];
    int first, reached, crossed;  // rows up to here are reached, and crossed
    int turn;
  };

  // The tiles have so many columns.
  void Begin(int columns);
  void Add(const Reach& reach) { chains_.push_back(reach); }
  void AddTouch(int row, int start, int end) { touches_.push_back({row, start, end}); }

  // Whether the shape covers all columns of a row from start to end. Those in the tiles are covered.
  bool Covers(int row, int start, int end, FillRule rule);

 private:
  struct Piece {
    int32_t start, end, turn;
  };
  struct Touch {
    int32_t row, start, end;
  };
  struct Row {
    bool isKnown = false;
    Vector<Piece> covered;  // one after the other, with a gap between any two
  };
  void FindCovered(int row, FillRule rule);

  int columns_ = 0;
  Vector<Reach> chains_;
  Vector<Touch> touches_;
  Vector<Piece> pieces_;
  Row rows_[kRows];
};

}  // namespace olm
