// The outline of a path as straight lines, sorted into bands of rows: what the tile scanner reads.
//
// Rows and columns are quarters of pixels. A line is kept as what it crosses and what it touches:
//
//      \        the row in which it begins: crossed, from `begin` to `exit`
//       \       rows that it passes: crossed, each `slope` further than the one above
//        \      the row in which it ends: only touched
//
// So a chain of lines that goes down crosses the lower boundary of each row once, wherever its
// corners lie, and the crossings to the left of a place tell whether it lies inside.
#pragma once

#include <cstdint>
#include <span>

#include "path.h"
#include "run_buffer.h"

namespace olm {

class ShapeLines {
 public:
  static constexpr int kBandRows = 16;
  static constexpr uint32_t kNone = UINT32_MAX;  // the end of a list

  struct Crossing {
    int32_t first, end;  // rows of the band; those below follow in the next ones
    Fixed begin;         // x where the first row is entered, from the left end of the area
    Fixed entry, slope;  // where the band's row 0 would be entered, and from row to row
    int32_t turn;        // 1 down, -1 up; 0 covers what it passes, but encloses nothing
    uint32_t next;       // in the list of a band
  };
  struct Touch {
    int32_t row, start, end;  // columns from the left end of the area
    uint32_t next;
  };
  // Lists of what begins in the band.
  struct Band {
    uint32_t crossings = kNone, touches = kNone;
    int count = 0;  // of the crossings
    // What touches a row from above, which counts where the row above has nothing.
    uint32_t tips = kNone;
  };

  // Takes apart a path. Rows outside the clip are left out; `area` holds what is left.
  void Build(std::span<const FixedPathPoint> points, FillRule rule, const Rect16& clip,
             const Rect32& area, int squaresPerPixel);

  void AddTouch(uint32_t Band::*list, int bandOfRow, const Touch& touch);

  Rect32 area;  // its rows begin with those of a pixel
  Vector<Crossing> crossings;
  Vector<Touch> touches;
  Vector<Band> bands;
  int turns;        // at most so many lines cross a row
  bool touchesTop;  // a tip lies in the first row of the clip

 private:
  void StartSubpath(FixedPoint start);
  void EndSubpath();
  void LineTo(FixedPoint to);
  void TouchRow(int row, Fixed a, Fixed b);
  Fixed CrossRows(FixedPoint from, FixedPoint to);
  void WatchBottom(FixedPoint from, FixedPoint to, Fixed foot);
  void AddCrossing(int top, int end, Fixed begin, Fixed exit, Fixed slope, int turn);
  void JoinColumns(bool evenOdd);

  // The lowest end of a chain that lies on a boundary of rows, with what runs along it.
  struct Bottom {
    bool isOpen;
    Fixed least, most;
    bool isBeside;  // a line comes from the right, and so covers the column behind the boundary

    void Extend(Fixed x) { least = std::min(least, x), most = std::max(most, x); }
  };
  void AddTip(const Bottom& bottom, int row);

  Rect16 clip_;
  bool outline_;
  // The present subpath.
  FixedPoint start_, last_;
  Bottom bottom_, first_;  // where it is now, and where it began
  int turn_;               // of the last line that isn't flat; 0: none yet
  bool isEmpty_, crosses_;
  Fixed least_, most_;  // while it stays in one row

  // Crossings along the boundary of two columns.
  struct Column {
    Fixed x;
    int top, end, turn;
  };
  Vector<Column> columns_;
};

}  // namespace olm
