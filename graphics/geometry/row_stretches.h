// Shapes that lead down once and up once, as triangles, turned boxes and circles do. They cover one stretch
// of columns in each row, between the two sides:
//
//         ##
//        /##\         Each side is kept as the places where it enters and leaves the rows that it
//       /####\        crosses. Where lines end within a row, they may reach further: that is kept, too.
//       \###/
//        \#/
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "path.h"
#include "path_shape.h"
#include "rect.h"

namespace olm {

class RowStretches {
 public:
  // Finds the lines of a path in squares. `area`: the rows and columns that can be seen, its upper left corner
  // that of a pixel. False for shapes that must be scanned the long way.
  bool Find(std::span<const FixedPathPoint> points, const PathTurns& turns, const Rect16& clip,
            const Rect32& area, int squaresPerPixel);

  // Arrays with a number for each row of the area, up to the end of its last band. Places are relative to the area's
  // left side.
  struct Side {
    Fixed *entry, *exit;  // known in the rows that are crossed
  };
  struct Rows {
    std::array<Side, 2> sides;  // the lines that lead down, and those that lead up
    Fixed *least, *most;        // reach of lines that end in the row, else INT_MAX and INT_MIN
    int first, end;             // the rows that are crossed
  };
  const Rows& Get() const { return rows_; }

 private:
  Vector<Fixed> room_;
  Rows rows_{};
};

}  // namespace olm
