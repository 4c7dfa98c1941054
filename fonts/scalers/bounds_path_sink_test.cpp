/*
 * Checks the bounds of curves and lines against values worked out by hand.
 */
#include "bounds_path_sink.h"

#include <gtest/gtest.h>

namespace kerjet {
namespace {

TEST(BoundsPathSink, CurvesCountByTheirExtremes) {
  BoundsPathSink sink;
  sink.MoveTo({0, 0});
  // At t = 0.5 the curve peaks at 3/8 * 100 + 3/8 * 100 = 75, below its control points.
  sink.CurveTo({0, 100}, {100, 100}, {100, 0});
  EXPECT_DOUBLE_EQ(sink.Exact().yMax, 75);

  sink.Begin();
  sink.MoveTo({10, 0});
  sink.CurveTo({20, 90}, {30, -90}, {40, 0});
  EXPECT_NEAR(sink.Exact().yMax, 25.98, 0.01);
  EXPECT_NEAR(sink.Exact().yMin, -25.98, 0.01);
  EXPECT_EQ(sink.Exact().xMin, 10);
}

TEST(BoundsPathSink, ResultsAreTransformedAndRoundedOutward) {
  BoundsPathSink sink({0.5, 0, 0, -1, 0.25, 0});
  sink.SetWidth(999);
  sink.MoveTo({20, 20.5});
  sink.LineTo({60, 5});
  const BoundsPathSink::Result result = sink.Finish();
  // x runs from 10.25 to 30.25 and y from -20.5 to -5; the width 499.5 rounds to 500.
  EXPECT_EQ(std::tie(result.xMin, result.yMin, result.xMax, result.yMax, result.width),
            std::tuple(10, -21, 31, -5, 500));
}

}  // namespace
}  // namespace kerjet
