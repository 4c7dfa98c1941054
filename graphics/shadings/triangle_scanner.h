// Walks a mesh of triangles on the device row by row. A triangle's span in a row is every pixel
// that its edges touch there, so neighbours overlap by a pixel and never leave a gap.
#pragma once

#include "mesh_shading.h"

namespace olm {

using FourFloats = float __attribute__((vector_size(16)));

class TriangleScanner {
 public:
  // Pixels `first` to `end` of a row. The values of the first one are `start`, and `step` is added
  // for each further one.
  struct Span {
    int first, end;
    const float *start, *step;
  };

  // Keeps the triangles that touch the area, and aren't within a single row.
  TriangleScanner(Mesh mesh, const Rect16& area);

  // Calls paint(span) for the triangles of row y in the order of the mesh; the spans count from x
  // and end at `count`. Going down the rows is the fast way.
  template <typename Paint>
  void ForSpans(int x, int y, int count, Paint paint) {
    AdvanceToRow(y);
    Span span;
    for (const uint32_t triangle : active_)
      if (FindSpan(triangles_[triangle], x, y, count, span)) paint(span);
  }

 private:
  struct Edge {
    double x, top;         // of its upper end
    double width, perRow;  // the second is the part of the edge that lies in a row
    int firstRow, lastRow;
    uint32_t from, to;  // vertices
  };
  struct Triangle {
    int firstRow, lastRow;
    uint32_t edges;
    Edge edge[3];
  };

  void AddTriangle(std::array<uint32_t, 3> corners, const Rect16& area);
  void AdvanceToRow(int y);
  bool FindSpan(const Triangle& triangle, int x, int y, int count, Span& span);

  Mesh mesh_;
  Vector<Triangle> triangles_;
  Vector<uint32_t> byFirstRow_;
  size_t started_ = 0;  // of those
  int row_ = std::numeric_limits<int>::min();
  Vector<uint32_t> active_, merged_;
  Vector<float> spanValues_;
};

}  // namespace olm
