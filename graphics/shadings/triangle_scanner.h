// Walks a mesh of triangles on the device row by row. A triangle's span in a row is every pixel
// that its edges touch there, so neighbours overlap by a pixel and never leave a gap.
#pragma once

#include "mesh_shading.h"

namespace olm {

using FourFloats = float __attribute__((vector_size(16)));

class TriangleScanner {
 public:
  // Four values of a span's pixels. They change evenly, but not beyond `least` and `most`.
  struct Values {
    FourFloats start, step, least, most;

    FourFloats At(float steps) const {
      FourFloats values = start + steps * step;
      values = values > least ? values : least;
      return values < most ? values : most;
    }
  };
  // Pixels `first` to `end` of a row. The first one lies `steps` from where the values start, which may be before
  // the row: so rounding gives a pixel the same values wherever a row begins.
  struct Span {
    int first, end;
    float steps;
    const Values* values;  // as many as the mesh has, in fours
  };

  // Keeps the triangles that touch the area, and aren't within a single row.
  TriangleScanner(Mesh mesh, const Rect16& area);

  // Calls paint(span) for the triangles of row y in the order of the mesh; the spans count from x
  // and end at `count`. Going down row by row is the fast way.
  template <typename Paint>
  void ForSpans(int x, int y, int count, Paint paint) {
    AdvanceToRow(y);
    for (const uint32_t i : active_) {
      const Triangle& triangle = triangles_[i];
      if (triangle.firstColumn >= x + count || triangle.lastColumn < x) continue;
      Span spans[kMostSpans];
      const int found = FindSpans(triangle, x, y, count, spans);
      for (int j = 0; j < found; ++j) paint(spans[j]);
    }
  }

 private:
  struct Edge {            // small, as all are looked at for each row
    float top, x;          // where it begins, but x of its end if it comes from far away
    uint32_t from, to;     // vertices
    double xAlong;         // 1 if so, or 0
    double width, perRow;  // the second is the part of the edge that lies in a row
    int16_t firstRow, lastRow;
    bool isRight;  // of the triangle

    double XAt(double along) const { return x + (along - xAlong) * width; }
    // The part of the edge from where it enters a row to where it reaches farthest out there.
    double ToFarthest() const { return isRight == (width > 0) ? perRow : 0; }
  };
  struct Triangle {
    int firstRow, lastRow, firstColumn, lastColumn;  // no more than it can touch
    uint32_t edges;
    Edge edge[3];
  };
  struct Limits {  // four values of a triangle's corners
    FourFloats least, most;
  };
  struct EdgePoint {  // how far along an edge, and where that is
    double x;
    const Edge* edge = nullptr;
    double along = 0;
  };

  static constexpr int kMostSpans = 3;

  void AddTriangle(std::array<uint32_t, 3> corners, const Rect16& area);
  size_t FirstFrom(int row) const;  // the place in byFirstRow_
  void AdvanceToRow(int y);
  int FindSpans(const Triangle& triangle, int x, int y, int count, Span (&spans)[kMostSpans]);
  void FindValues(const EdgePoint& from, const EdgePoint& to, double x, double farthestLeft,
                  double farthestRight, const Limits* limits, Values* values) const;

  Mesh mesh_;
  Vector<Triangle> triangles_;
  Vector<Limits> limits_;                    // of each triangle
  Vector<uint32_t> byFirstRow_, rowStarts_;  // the second: where each row begins in the first
  int top_;
  int tallest_ = 0;     // rows from the first to the last of a triangle
  size_t started_ = 0;  // of byFirstRow_
  int row_ = std::numeric_limits<int>::min();
  Vector<uint32_t> active_, merged_;
  size_t fours_;  // of values
  Vector<Values> spanValues_;
};

}  // namespace olm
