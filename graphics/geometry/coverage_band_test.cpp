#include "coverage_band.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>

#include "run_pixels.h"
#include "vector_width.h"

namespace olm {
namespace {

constexpr Rect16 kArea{-5, -5, 75, 75};
constexpr int kWidth = 80;

// Puts the bands together to a picture of the area.
class Picture : public CoverageSink {
 public:
  void PutBand(const CoverageBand& band) override {
    const Rect16& b = band.bounds;
    ASSERT_FALSE(b.IsEmpty());
    ASSERT_TRUE(Contains(clip, b));
    EXPECT_TRUE(b.top >= top_ || isInParts);
    top_ = b.top;
    for (int y = b.top; y < b.bottom; ++y) {
      for (int x = b.left; x < b.right; ++x) {
        pixels[size_t((y - kArea.top) * kWidth + x - kArea.left)] =
            band.bytes ? band.bytes[size_t(y - b.top) * band.rowBytes + size_t(x - b.left)] : 255;
      }
    }
    isRect = band.isRectangle;
  }

  Rect16 clip;
  std::vector<uint8_t> pixels = std::vector<uint8_t>(kWidth * kWidth);
  bool isRect = false;
  bool isInParts = false;  // of a large path, one after the other

 private:
  int top_ = -32768;
};

// Small shapes are scanned by ScanSmallShape, except for runs.
TEST(CoverageBands, AreTheRunsPixels) {
  std::mt19937 random(3);
  ScanScratch scratch;
  for (int i = 0; i < 6000; ++i) {
    // Corners on quarters, halves or whole pixels, so that edges meet and rectangles occur.
    const float step = std::array{0.25f, 0.5f, 1.0f, 0.01f}[random() % 4];
    const float size = random() % 2 ? 70 : 8;
    // With few places lines coincide, return and meet in corners.
    const unsigned places = random() % 2 ? 1000 : 5;
    const auto coordinate = [&] {
      return std::floor(float(random() % places) * size / float(places) / step) * step;
    };
    // In an order that no compiler chooses, so that all builds try the same shapes.
    const auto corner = [&] {
      const float x = coordinate(), y = coordinate();
      return FloatPoint{x, y};
    };
    DevicePath path{TransformMatrix()};
    const bool isBox = random() % 4 == 0;
    if (isBox) {
      const float left = coordinate(), top = coordinate(), right = coordinate(),
                  bottom = coordinate();
      path.MoveTo(left, top);
      path.LineTo(right, top);
      path.LineTo(right, bottom);
      path.LineTo(left, bottom);
    } else {
      const size_t corners = 2 + random() % (random() % 4 ? 4 : 40);
      const FloatPoint start = corner();
      path.MoveTo(start.x, start.y);
      for (size_t k = 1; k < corners; ++k) {
        const auto kind = random() % 8;
        const FloatPoint to = corner();
        if (kind == 0) {
          path.MoveTo(to.x, to.y);
        } else if (kind == 1) {
          path.ClosePath();
        } else if (kind == 2) {
          const FloatPoint control1 = corner(), control2 = corner();
          path.CurveTo(control1, control2, to);
        } else {
          path.LineTo(to.x, to.y);
        }
      }
    }
    const FillRule rule = random() % 2 ? FillRule::NonZero : FillRule::EvenOdd;
    Picture picture;
    const auto bound = [&](int from) { return int16_t(from + int(random() % 40)); };
    picture.clip = random() % 2 ? kArea : Rect16{bound(-5), bound(-5), bound(35), bound(35)};

    const bool isScanned = ScanCoverage(path, rule, picture.clip, scratch, picture);
    RunBuffer run;
    run.SetFromPath(path, rule, picture.clip, scratch, true);
    const RunRef visible = RunIntersect(*run.get(), *NewRectRun(picture.clip));
    if (!isScanned) {
      EXPECT_TRUE(visible->IsEmpty()) << i;
      continue;
    }
    ASSERT_EQ(picture.pixels, PixelsOf(*visible, kArea)) << i;
    // Other shapes may happen to cover whole pixels: the run finds that out, the scan needn't.
    const bool isRect = run.get()->IsRect() && !visible->IsEmpty();
    ASSERT_TRUE(picture.isRect == isRect || (isRect && !isBox)) << i;
  }
}

// Round shapes are scanned by RowStretches, wherever on their sides they begin.
TEST(CoverageBands, OfRoundShapesAreTheRunsPixelsInAllVectors) {
  std::mt19937 random(13);
  const auto below = [&](size_t n) { return static_cast<size_t>(random() % n); };
  ScanScratch scratch;
  for (int i = 0; i < 3000; ++i) {
    const auto width = static_cast<VectorWidth>(i % 3);
    if (width > WidestVectors()) continue;
    vectorWidth = width;
    const float step = std::array{0.25f, 1.0f, 0.01f}[below(3)];
    const size_t corners = 3 + below(40), start = below(corners);
    const double across = 1 + static_cast<double>(below(40)),
                 down = 1 + static_cast<double>(below(40));
    DevicePath path{TransformMatrix()};
    for (size_t k = 0; k < corners; ++k) {
      const double angle = 6.2832 * static_cast<double>((i % 2 ? k : corners - k) + start) /
                           static_cast<double>(corners);
      const auto place = [step](double x) {
        return std::round(static_cast<float>(x) / step) * step;
      };
      const float x = place(35 + across * std::cos(angle)), y = place(35 + down * std::sin(angle));
      k == 0 ? path.MoveTo(x, y) : path.LineTo(x, y);
    }
    Picture picture;
    picture.clip = kArea;
    if (below(2))
      picture.clip = {int16_t(below(35)), int16_t(below(35)), int16_t(36 + below(39)),
                      int16_t(36 + below(39))};
    ASSERT_TRUE(ScanCoverage(path, FillRule::NonZero, picture.clip, scratch, picture));
    RunBuffer run;
    run.SetFromPath(path, FillRule::NonZero, kArea, scratch, true);
    ASSERT_EQ(picture.pixels, PixelsOf(*RunIntersect(*run.get(), *NewRectRun(picture.clip)), kArea))
        << i;
  }
  vectorWidth = WidestVectors();
}

// Lines along the boundary of two rows cover nothing, but may count for what lies around them.
TEST(CoverageBands, OfSmallShapesWithFlatLinesAreTheRunsPixels) {
  using Corners = std::vector<FloatPoint>;         // in quarter pixels
  const Corners triangle{{0, 0}, {4, 8}, {8, 1}};  // beside them, so that none is a rectangle
  const Corners shapes[] = {{{24, 29}, {24, 28}, {26, 28}, {26, 28.5f}, {26, 28}, {20, 28}},
                            {{29, 24.5f}, {29, 25.5f}, {29, 25}, {28, 25}, {29, 26}},
                            {{34, 25}, {34, 25.5f}},
                            {{34, 25}, {36, 25}}};
  ScanScratch scratch;
  for (const Corners& shape : shapes) {
    DevicePath path{TransformMatrix()};
    for (const Corners& corners : {triangle, shape}) {
      path.MoveTo(corners[0].x / 4, corners[0].y / 4);
      for (size_t i = 1; i < corners.size(); ++i) path.LineTo(corners[i].x / 4, corners[i].y / 4);
    }
    Picture picture;
    picture.clip = kArea;
    ASSERT_TRUE(ScanCoverage(path, FillRule::EvenOdd, kArea, scratch, picture));
    RunBuffer run;
    run.SetFromPath(path, FillRule::EvenOdd, kArea, scratch, true);
    EXPECT_EQ(picture.pixels, PixelsOf(*run.get(), kArea)) << &shape - shapes;
  }
}

// Boxes on whole pixels aren't scanned, unless one of them differs.
TEST(CoverageBands, OfManyBoxesAreTheRunsPixels) {
  std::mt19937 random(9);
  const auto below = [&](int n) { return static_cast<int>(random() % unsigned(n)); };
  ScanScratch scratch;
  for (int i = 0; i < 1000; ++i) {
    const bool areAlike = below(4) > 0;
    DevicePath path{TransformMatrix()};
    for (int k = 2 + below(12); k > 0; --k) {
      const int left = below(60) - 20, right = left + 1 + below(k % 2 ? 10 : 100);
      const auto top = static_cast<float>(below(80) - 10);
      const float bottom = top + static_cast<float>(1 + below(20)) + (areAlike ? 0 : 0.25f);
      const bool isTurned = !areAlike && below(2);
      const auto from = static_cast<float>(isTurned ? right : left),
                 to = static_cast<float>(isTurned ? left : right);
      path.MoveTo(from, top);
      path.LineTo(to, top);
      path.LineTo(to, bottom);
      path.LineTo(from, bottom);
      path.ClosePath();
    }
    const FillRule rule = below(4) ? FillRule::NonZero : FillRule::EvenOdd;
    Picture picture;
    picture.clip = below(2) ? kArea : Rect16{10, 5, 60, 50};
    ScanCoverage(path, rule, picture.clip, scratch, picture);
    RunBuffer run;
    run.SetFromPath(path, rule, picture.clip, scratch, true);
    ASSERT_EQ(picture.pixels, PixelsOf(*RunIntersect(*run.get(), *NewRectRun(picture.clip)), kArea))
        << i;
  }
}

// A clip only cuts: what it shows is the same as without it.
TEST(CoverageBands, AreTheSameUnderAnyClip) {
  std::mt19937 random(5);
  const auto below = [&](int n) { return static_cast<int>(random() % unsigned(n)); };
  ScanScratch scratch;
  for (int i = 0; i < 1000; ++i) {
    // Most of a tall path lies above the clip. Larger ones are drawn in parts, which meet in the clip.
    const float size = std::array{200.0f, 8000.0f, 30000.0f, 1e7f}[size_t(i % 4)];
    const auto coordinate = [&] {
      return static_cast<float>(below(100000)) * size / 100000 - size * 0.8f + 100;
    };
    DevicePath path{TransformMatrix()};
    path.MoveTo(coordinate(), coordinate());
    for (int k = 2 + below(6); k > 0; --k) {
      if (below(2))
        path.LineTo(coordinate(), coordinate());
      else
        path.CurveTo({coordinate(), coordinate()}, {coordinate(), coordinate()},
                     {coordinate(), coordinate()});
    }
    Picture whole, part;
    whole.isInParts = part.isInParts = true;
    whole.clip = kArea;
    const int left = below(40), top = below(40);
    part.clip = {int16_t(left), int16_t(top), int16_t(left + 1 + below(30)),
                 int16_t(top + 1 + below(30))};
    ScanCoverage(path, FillRule::NonZero, whole.clip, scratch, whole);
    ScanCoverage(path, FillRule::NonZero, part.clip, scratch, part);
    for (int y = part.clip.top; y < part.clip.bottom; ++y) {
      for (int x = part.clip.left; x < part.clip.right; ++x) {
        const size_t at = size_t((y - kArea.top) * kWidth + x - kArea.left);
        ASSERT_EQ(part.pixels[at], whole.pixels[at]) << i << " at " << x << ',' << y;
      }
    }
  }
}

// Paints without an end are filled as boxes whose corners lie as far away as numbers go.
TEST(CoverageBands, ABoxIsThereHoweverLargeItIs) {
  ScanScratch scratch;
  for (const float size : {1e2f, 1e4f, 1e6f, 1e9f, 1e12f, 1e20f, 1e37f}) {
    for (const float flatness : {1.0f, 0.5f}) {
      DevicePath path{TransformMatrix({0.7f, 0.6f, -0.6f * flatness, 0.7f * flatness, 30, 40})};
      path.MoveTo(0, 0);
      path.LineTo(size, 0);
      path.LineTo(size, size);
      path.LineTo(0, size);
      path.ClosePath();
      // One of its corners lies in the middle of the picture.
      for (const bool antiAlias : {true, false}) {
        RunBuffer run;
        run.SetFromPath(path, FillRule::NonZero, kArea, scratch, antiAlias, Columns::Clipped);
        const std::vector<uint8_t> pixels = PixelsOf(*run.get(), kArea);
        for (int y = kArea.top; y < kArea.bottom; ++y) {
          for (int x = kArea.left; x < kArea.right; ++x) {
            const double along = (x - 30) * 0.7 + (y - 40) * 0.6,
                         across = (y - 40) * 0.7 - (x - 30) * 0.6;
            if (std::abs(along) < 3 || std::abs(across) < 3) continue;
            ASSERT_EQ(pixels[size_t((y - kArea.top) * kWidth + x - kArea.left)],
                      along > 0 && across > 0 ? 255 : 0)
                << size << " at " << x << ',' << y;
          }
        }
      }
    }
  }
}

// Runs that are painted hold only the clip's columns. What is the same in many columns or rows is
// found once.
TEST(CoverageBands, ARunOfTheClipIsTheSameThere) {
  std::mt19937 random(7);
  ScanScratch scratch;
  for (int i = 0; i < 400; ++i) {
    const auto coordinate = [&](int size) {
      return static_cast<float>(static_cast<int>(random() % unsigned(8 * size)) - 2 * size) / 4;
    };
    const bool hasBoxes = i % 3 == 0;
    DevicePath path{TransformMatrix()};
    for (int k = 0; k < 3; ++k) {
      const FloatPoint a{coordinate(1000), coordinate(200)}, b{coordinate(1000), coordinate(200)};
      path.MoveTo(a.x, a.y);
      path.LineTo(b.x, hasBoxes ? a.y : coordinate(200));
      path.LineTo(b.x, b.y);
      path.LineTo(hasBoxes ? a.x : coordinate(1000), b.y);
    }
    const auto rule = i % 2 ? FillRule::EvenOdd : FillRule::NonZero;
    const Rect16 clip{int16_t(100 + random() % 100), int16_t(random() % 100),
                      int16_t(300 + random() % 500), int16_t(120 + random() % 100)};
    for (const bool antiAlias : {false, true}) {
      RunBuffer whole, part;
      whole.SetFromPath(path, rule, kWholeRange, scratch, antiAlias);
      part.SetFromPath(path, rule, clip, scratch, antiAlias, Columns::Clipped);
      ASSERT_TRUE(part.get()->bounds.IsEmpty() || Contains(clip, part.get()->bounds)) << i;
      ASSERT_EQ(PixelsOf(*part.get(), clip), PixelsOf(*whole.get(), clip)) << i;
    }
  }
}

TEST(CoverageBands, ReachTheLastColumns) {
  constexpr Rect16 kClip{32700, 0, 32767, 8};
  DevicePath path{TransformMatrix()};
  path.MoveTo(32705, 0);
  path.LineTo(32765, 0);
  path.LineTo(32765, 8);
  ScanScratch scratch;
  RunBuffer run;
  run.SetFromPath(path, FillRule::NonZero, kClip, scratch, true);
  EXPECT_EQ(PixelsOf(*run.get(), {32764, 1, 32765, 7}), std::vector<uint8_t>(6, 255));
}

// A sink that gives up leaves nothing behind for the next shape.
TEST(CoverageBands, AFailureSpoilsNoOtherShape) {
  class FullSink : public CoverageSink {
    void PutBand(const CoverageBand&) override { throw std::bad_alloc(); }
  };
  // Its parts lie so far apart that they are handed out one by one.
  DevicePath shape{TransformMatrix()};
  for (const float x : {1.0f, 60.0f}) {
    shape.MoveTo(x, 1);
    shape.LineTo(x + 5, 3.5f);
    shape.LineTo(x + 2.5f, 40);
  }
  ScanScratch scratch, fresh;
  FullSink full;
  EXPECT_THROW(ScanCoverage(shape, FillRule::EvenOdd, kArea, scratch, full), std::bad_alloc);
  Picture picture, expected;
  picture.clip = expected.clip = kArea;
  ScanCoverage(shape, FillRule::EvenOdd, kArea, scratch, picture);
  ScanCoverage(shape, FillRule::EvenOdd, kArea, fresh, expected);
  EXPECT_EQ(picture.pixels, expected.pixels);
}

// Whether a tip covers the row that it touches depends on columns beyond the clip.
TEST(CoverageBands, ATipThatLeavesTheClipCountsAsInTheWholeShape) {
  constexpr Rect16 kClip{14, 2, 44, 52};
  DevicePath path{TransformMatrix()};
  path.MoveTo(36, 24);
  path.LineTo(52, 18);
  path.LineTo(36, 48);
  path.LineTo(64, 9);
  path.LineTo(52, 24);
  ScanScratch scratch;
  Picture picture;
  picture.clip = kClip;
  ASSERT_TRUE(ScanCoverage(path, FillRule::EvenOdd, kClip, scratch, picture));
  RunBuffer run;
  run.SetFromPath(path, FillRule::EvenOdd, kArea, scratch, true);
  EXPECT_EQ(picture.pixels, PixelsOf(*RunIntersect(*run.get(), *NewRectRun(kClip)), kArea));
}

// Two lines along the boundary of two columns, one of which begins above the clip.
TEST(CoverageBands, LinesAlongColumnsCountWhereverTheClipBegins) {
  constexpr Rect16 kClip{5, 9, 8, 21};
  DevicePath path{TransformMatrix()};
  path.MoveTo(6, 9.5f);
  path.LineTo(6, 10);
  path.LineTo(5.5f, 8.75f);
  path.LineTo(6, 8.75f);
  path.MoveTo(9.75f, 9.5f);
  path.LineTo(5.5f, 13.75f);
  path.LineTo(5.5f, 5);
  path.MoveTo(11.75f, 9.5f);
  path.LineTo(0.25f, 13.25f);
  path.LineTo(0.25f, 5.5f);
  ScanScratch scratch;
  RunBuffer whole, part;
  whole.SetFromPath(path, FillRule::EvenOdd, kArea, scratch, false);
  part.SetFromPath(path, FillRule::EvenOdd, kClip, scratch, false);
  EXPECT_EQ(PixelsOf(*part.get(), kClip), PixelsOf(*whole.get(), kClip));
}

}  // namespace
}  // namespace olm
