/*
 * Checks DevicePath through its public calls: what it stores, what its readers return, and how it
 * shares a buffer with saved copies. Most tests build a path, then compare the points as floats or
 * as fixed numbers with values worked out by hand. The later ones check whole families of
 * coordinates against a rule of rounding instead.
 */
#include "path.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>
#include <string>

#include "olm_errors.h"

namespace olm {

// GoogleTest finds this by the namespace of PathPoint, so it must stay outside the unnamed one.
// The letters are indexed by the value of the code and must keep its order.
void PrintTo(const PathPoint& p, std::ostream* out) {
  *out << "mlcxbi"[static_cast<int>(p.code)] << ' ' << p.x << ',' << p.y;
}

namespace {

using testing::ElementsAre;
using enum PathCode;

// Collects what IteratePoints hands out, which may differ from the stored points.
struct Points : OLMFloatPathPointStream {
  explicit Points(const DevicePath& path) { path.IteratePoints(*this); }
  void PutPoint(const PathPoint& point) override { points.push_back(point); }
  std::vector<PathPoint> points;
};

TEST(DevicePath, LeavesOutWhatChangesNothing) {
  DevicePath path{TransformMatrix()};
  // Neither call has a current point to start from.
  EXPECT_THROW(path.LineTo(1, 1), OLMInternalException);
  EXPECT_THROW(path.RMoveTo(1, 1), OLMInternalException);
  path.MoveTo(1, 1);
  path.MoveTo(2, 2);
  EXPECT_THAT(path.Points(), ElementsAre(PathPoint{2, 2, Move}));
  // The first line to the same place is kept, as it makes a dot; the second adds nothing and is
  // dropped.
  path.LineTo(2, 2);  // a dot
  path.LineTo(2, 2);
  path.LineTo(5, 2);
  path.CurveTo({5.25f, 2}, {8, 2.75f}, {8, 3});  // as good as a line
  path.MoveTo(9, 9);
  EXPECT_THAT(path.Points(), ElementsAre(PathPoint{2, 2, Move}, PathPoint{2, 2, Line},
                                         PathPoint{5, 2, Line}, PathPoint{8, 3, Line},
                                         PathPoint{2, 2, ImplicitClose}, PathPoint{9, 9, Move}));
}

// The matrix doubles all coordinates, so 5 is stored as 10. The line after ClosePath starts at the
// closed subpath's first point, and the visitor is given a move there.
TEST(DevicePath, ReadingChangesNothing) {
  DevicePath path(TransformMatrix({2, 0, 0, 2, 0, 0}));
  path.MoveTo(0, 0);
  path.LineTo(5, 0);
  path.ClosePath();
  path.LineTo(0, 5);
  EXPECT_THAT(
      Points(path).points,
      ElementsAre(PathPoint{0, 0, Move}, PathPoint{10, 0, Line}, PathPoint{0, 0, Close},
                  PathPoint{0, 0, Move}, PathPoint{0, 10, Line}, PathPoint{0, 0, ImplicitClose}));
  RectF bounds;
  EXPECT_TRUE(path.GetBounds(bounds));
  EXPECT_EQ(bounds, (RectF{0, 0, 10, 10}));
  EXPECT_EQ(path.GetFixedPoints().size(), 5u);
  FloatPoint last;
  EXPECT_TRUE(path.GetLastPoint(last));
  // The visitor was given a closing point at 0,0, yet the last point is still the end of the line:
  // reading has not added to the path.
  EXPECT_EQ(last, (FloatPoint{0, 10}));
  path.RMoveTo(1, 1);
  EXPECT_TRUE(path.GetLastPoint(last));
  // The step goes through the matrix as well: 0 + 2 and 10 + 2.
  EXPECT_EQ(last, (FloatPoint{2, 12}));
}

// Fills and strokes take NaN for a coordinate far on the left or above, so the bounds must reach there.
TEST(DevicePath, BoundsHoldWhatIsNotANumber) {
  constexpr float kLowest = std::numeric_limits<float>::lowest();
  for (const bool isFirst : {true, false}) {
    for (const bool isCurve : {true, false}) {
      DevicePath path{TransformMatrix()};
      path.MoveTo(5, isFirst ? NAN : 6);
      // Comparisons with NaN are false, so a plain minimum keeps or loses it depending on the
      // order of its operands. It is therefore tried both as the first point and as a later one.
      const FloatPoint second{9, isFirst ? 6 : NAN};
      if (isCurve)
        path.CurveTo(second, {8, 7}, {7, 8});
      else
        path.LineTo(second.x, second.y), path.LineTo(7, 8);
      RectF bounds;
      EXPECT_TRUE(path.GetBounds(bounds));
      // The right side 9 comes from the second point, which for the curve is a control point:
      // those count in the bounds as well.
      EXPECT_EQ(bounds, (RectF{5, kLowest, 9, 8})) << isFirst << isCurve;
    }
  }
}

TEST(DevicePath, SavedPathsGoOnFromTheirParents) {
  DevicePath path{TransformMatrix()};
  path.MoveTo(0, 0);
  path.LineTo(5, 0);
  path.MoveTo(7, 7);
  // A copy, since the comparison at the end needs the points as they were before the children
  // wrote theirs.
  const std::vector before(path.Points().begin(), path.Points().end());
  {
    DevicePath saved(path, DevicePath::Share::Buffer);
    saved.MoveTo(8, 8);  // must not replace the parent's move
    saved.LineTo(9, 9);
    EXPECT_EQ(saved.Points().size(), before.size() + 2);
    // Empties only the child, whose next move then starts a path of its own with one point.
    saved.NewPath();
    EXPECT_TRUE(saved.IsEmpty());
    saved.MoveTo(1, 1);
    EXPECT_EQ(saved.Points().size(), 1u);

    DevicePath own(path, DevicePath::Share::Nothing);
    own.NewPath();
  }
  EXPECT_THAT(path.Points(), testing::ElementsAreArray(before));
}

// The first matrix is all zero but for its offset, which must survive. The second has the
// determinant 2 * 1 - 1 * 2 = 0, and a slightly smaller first number makes it differ from 0. The
// third has 3 * 1 - 1 * 2 = 1 and stays as it is.
TEST(DevicePath, KeepsItsMatrixInvertible) {
  for (const auto& [from, to] :
       {std::pair<FloatMatrix, FloatMatrix>{{0, 0, 0, 0, 5, 5}, {0.001f, 0, 0, 0.001f, 5, 5}},
        {{2, 1, 2, 1, 0, 0}, {2 * 0.9999f, 1, 2, 1, 0, 0}},
        {{3, 1, 2, 1, 0, 0}, {3, 1, 2, 1, 0, 0}}}) {
    DevicePath path{TransformMatrix()};
    path.SetMatrix(from);
    EXPECT_EQ(path.Matrix().Get(), to);
  }
}

// A path that leaves the range of devices goes on along its border.
TEST(DevicePath, IsHeldWithinTheRangeOfDevices) {
  const auto fixed = [](std::initializer_list<FloatPoint> points) {
    DevicePath path{TransformMatrix()};
    path.MoveTo(points.begin()->x, points.begin()->y);
    for (const FloatPoint& p : std::span(points.begin(), points.size()).subspan(1))
      path.LineTo(p.x, p.y);
    std::string text;
    for (const FixedPathPoint& p : path.GetFixedPoints())
      if (p.y == 0 || p.y % (1024 * kFixedOne) != 0)  // else it lies on the way
        text += "mlcxbi"[static_cast<int>(p.code)] + std::to_string(p.x / 65536) + ',' +
                std::to_string(p.y / 65536) + ' ';
    return text;
  };
  EXPECT_EQ(fixed({{0, 0}, {20000, 0}}), "m0,0 l16383,0 i0,0 ");
  // The line would reach column 16383 only at row 23617, below the border. So it runs down the
  // right side to the corner and then left to 10000, and the closing line takes the same way back.
  EXPECT_EQ(fixed({{30000, 10000}, {10000, 30000}}),
            "m16383,10000 i16383,16383 i10000,16383 i16383,16383 i16383,10000 ");
  EXPECT_EQ(fixed({{0, 0}, {32766, 32766}, {0, 1e30f}}), "m0,0 l16383,16383 i0,16383 i0,0 ");

  DevicePath path{TransformMatrix()};
  path.MoveTo(0, 0);
  path.CurveTo({0, 1e9f}, {1e9f, 1e9f}, {1e9f, 0});
  for (const FixedPathPoint& p : path.GetFixedPoints()) {
    EXPECT_LE(std::abs(p.x), kDevFixedMax);
    EXPECT_LE(std::abs(p.y), kDevFixedMax);
  }
}

// A matrix of floats leads a little beside the border of two pixels, where a shape would touch one more.
TEST(DevicePath, EndsOnTheBordersOfPixelsUnderAnyResolution) {
  // Twelve units are a sixth of an inch, which is 25, 50, 100 or 200 pixels here. All coordinates
  // below are multiples of 12, so each point belongs exactly on a border, though the scale itself
  // is often not exact in a float.
  for (const float dpi : {150.0f, 300.0f, 600.0f, 1200.0f}) {
    const float scale = dpi / 72;
    for (const FloatMatrix& matrix : {FloatMatrix{scale, 0, 0, scale, 0, 0},
                                      {scale, 0, 0, -scale, 0, 792 * scale},
                                      {0, scale, -scale, 0, 612 * scale, 0}}) {
      DevicePath path{TransformMatrix(matrix)};
      path.MoveTo(0, 0);
      for (float x = 0; x < 600; x += 12) {
        path.LineTo(x, x + 12);
        path.RMoveTo(12, -12);
        path.CurveTo({x + 36, x}, {x, x + 48}, {x, x});
      }
      for (const PathPoint& point : path.Points()) {
        ASSERT_EQ(point.x, std::round(point.x)) << dpi;
        ASSERT_EQ(point.y, std::round(point.y)) << dpi;
      }
    }
  }
}

// Points that a caller's arithmetic has led a little beside a border are moved onto it, too: a shape covers the same
// pixels wherever its page lies.
TEST(DevicePath, EndsOnTheSameBordersWithAndWithoutAMatrix) {
  // Lies 1/2048 of a pixel beside a quarter, to which it must be moved. The distance 0 makes the
  // matrix an identity.
  constexpr float kBeside = 17.25f + 1.0f / 2048;
  for (const float distance : {0.0f, 100.0f}) {
    DevicePath path{TransformMatrix(FloatMatrix{1, 0, 0, 1, distance, 0})};
    path.MoveTo(kBeside, kBeside);
    path.LineTo(kBeside, 40);
    path.RMoveTo(1, kBeside - 40);
    path.CurveTo({kBeside, 70}, {90, kBeside}, {kBeside, kBeside});
    for (const PathPoint& point : path.Points()) {
      EXPECT_EQ(point.x * 4, std::round(point.x * 4)) << distance;
      EXPECT_EQ(point.y * 4, std::round(point.y * 4)) << distance;
    }
  }
}

// Nothing moves into the next pixel, wherever it lies in the path.
TEST(DevicePath, QuarterPixelsAreRoundedDown) {
  std::mt19937 random(1);
  DevicePath path{TransformMatrix()};
  for (int i = 0; i < 2000; ++i) {
    const auto coordinate = [&] {
      // Magnitudes run from almost 2000 down to tiny fractions, on both sides of 0, where rounding
      // down and cutting off differ.
      return std::ldexp(static_cast<float>(static_cast<int>(random() % 4000000) - 2000000),
                        -static_cast<int>(random() % 40) - 10);
    };
    path.AddPoint(coordinate(), coordinate(), i ? PathCode::Line : PathCode::Move);
  }
  const auto quarters = path.GetSupersampledPoints(kWholeRange);
  ASSERT_TRUE(quarters);
  // Fixed numbers count quarter pixels here, in steps of 1/4096 pixel or 64 units. With offset 0,
  // 0.3 gives floor(1228.8) * 64 = 78592. The sum is formed in double, as a float would lose the
  // low bits of small coordinates.
  const auto expected = [](float x, int offset) {
    return static_cast<Fixed>(std::floor((static_cast<double>(x) + offset) * 4096)) *
           (4 * kFixedOne / 4096);
  };
  for (size_t i = 0; i < path.Points().size(); ++i) {
    // Compares with the stored point, so whatever AddPoint does to a coordinate is already
    // included. The indexes match only if each point yields exactly one.
    const PathPoint& point = path.Points()[i];
    ASSERT_EQ(quarters->points[i].x, expected(point.x, quarters->offsetX)) << point.x;
    ASSERT_EQ(quarters->points[i].y, expected(point.y, quarters->offsetY)) << point.y;
  }
}

}  // namespace
}  // namespace olm
