/*
 * Checks how runs intersect, unite and move, and how a RunRowIndex narrows pixels, against runs
 * expanded to one byte per pixel. RandomRuns supplies small runs of every kind from a fixed seed,
 * so a failing round can be repeated. Other tests pin down the form and bounds of single results.
 * Two more measure the heap, to see when an index keeps its rows as bytes and when it does
 * without.
 */
#include <gtest/gtest.h>
#include <malloc.h>

#include <array>
#include <cmath>
#include <cstring>
#include <list>
#include <random>
#include <span>

#include "run_pixels.h"
#include "run_row_index.h"

namespace olm {
namespace {

// Leaves a margin around all random runs, whose columns lie from -10 to 33 and whose rows end at
// 23 at the latest, repeated ones included.
constexpr Rect16 kArea{-12, -12, 36, 36};

class RandomRuns {
 public:
  // The draws happen in a fixed order, so another call of Below() changes every run that follows,
  // and with it the round numbers of failures.
  RunRef Next() {
    const int kind = Below(4);
    const int left = Below(20) - 10, top = Below(20) - 10;
    const int right = left + 1 + Below(24), bottom = top + 1 + Below(10);
    const Rect16 bounds{int16_t(left), int16_t(top), int16_t(right), int16_t(bottom)};
    switch (kind) {
      case 0:
        return NewRectRun(bounds);
      case 1:
        return Spans(bounds);
      case 2:
        return Bitmap(bounds);
      default:
        return Coverage(bounds);
    }
  }

 private:
  int Below(int limit) { return static_cast<int>(random_() % static_cast<unsigned>(limit)); }

  RunRef Spans(const Rect16& bounds) {
    SpanRunBuilder run(bounds.top);
    for (int y = bounds.top; y < bounds.bottom; ++y) {
      std::vector<RunSpan> spans;
      // The next span starts at least one column after the last one ended, so spans in a row never
      // touch. A row stays empty if the first start is already past the right bound.
      for (int x = bounds.left + Below(6); x < bounds.right; x += 1 + Below(5)) {
        const int end = std::min(x + 1 + Below(7), int{bounds.right});
        spans.push_back({int16_t(x), int16_t(end)});
        x = end;
      }
      run.AddRow(spans);
    }
    return run.Finish(bounds.left, bounds.right);
  }

  RunRef Bitmap(const Rect16& bounds) {
    // Rows are padded to 32 bits, so the widths drawn here, up to 24, all take 4 bytes.
    const uint32_t rowBytes = uint32_t(bounds.right - bounds.left + 31) / 32 * 4;
    RunRef run =
        NewRun(RunKind::Bitmap, bounds, 24 + rowBytes * size_t(bounds.bottom - bounds.top));
    // The row size is at byte 20 and the bits begin at 24, the same place where IntersectBitmap
    // writes them. Each bit below is set with a chance of one in four.
    std::memcpy(run->Bytes() + 20, &rowBytes, 4);
    // Also past the right bound, where bits have no meaning.
    for (size_t i = 24; i < run->byteSize; ++i)
      run->Bytes()[i] = std::byte(Below(256) & Below(256));
    return run;
  }

  RunRef Coverage(const Rect16& bounds) {
    CoverageRunBuilder run(bounds.top);
    for (int y = bounds.top; y < bounds.bottom; ++y) {
      std::vector<CoverageEntry> entries;
      for (int x = bounds.left + Below(6); x < bounds.right; x += 1 + Below(5))
        entries.push_back({int16_t(x), uint8_t(Below(256)), uint8_t(Below(2) * 255)});
      // Otherwise the coverage would go on to the right of the last entry.
      if (!entries.empty()) entries.back().after = 0;
      // Rows whose number divides by 3 are added twice, which gives CombineRows repeats to take at
      // once. The run can therefore reach below bounds.bottom.
      run.AddRow(entries, 1 + (y % 3 == 0));
    }
    return run.Finish();
  }

  std::mt19937 random_{11};
};

TEST(CombineRuns, PixelByPixel) {
  RandomRuns runs;
  for (int round = 0; round < 4000; ++round) {
    const RunRef a = runs.Next(), b = runs.Next();
    const RunRef common = RunIntersect(*a, *b), both = RunUnion(*a, *b);
    const std::vector<uint8_t> pa = PixelsOf(*a, kArea), pb = PixelsOf(*b, kArea);
    const std::vector<uint8_t> pc = PixelsOf(*common, kArea), pu = PixelsOf(*both, kArea);
    for (size_t i = 0; i < pa.size(); ++i) {
      const double x = pa[i] / 255.0, y = pb[i] / 255.0;
      // The product may be off by a rounding to the nearest value, the union by one whole level,
      // as its division is only approximate.
      if (std::abs(pc[i] - 255 * x * y) > 0.51 || std::abs(pu[i] - 255 * (x + y - x * y)) > 1.01)
        FAIL() << "round " << round << ": " << x << " and " << y << " give " << int{pc[i]} << ", "
               << int{pu[i]};
    }
    // A union with an empty run is a copy and may remain a bitmap. In any other case RunUnion
    // turns bitmaps into spans first.
    const bool isCopy = a->bounds.IsEmpty() || b->bounds.IsEmpty();
    ASSERT_TRUE(isCopy || both->kind != RunKind::Bitmap);
  }
}

// The bytes that nested clips of 3000 pixels square, whose rows have these entries, take more after some shapes of
// their size under each.
size_t BytesKeptFor(int shapes, std::span<const CoverageEntry> entries, int clips = 1) {
  constexpr int kSide = 3000, kEdge = 20;
  CoverageRunBuilder rows(0);
  for (int y = 0; y < kSide; ++y) rows.AddRow(entries);
  const RunRef clip = rows.Finish();
  // A list leaves its elements in place as it grows, so no index is moved while memory is counted.
  std::list<RunRowIndex> nested;
  std::vector<uint8_t> pixels(8 * (kSide + 64));
  // glibc maps large blocks separately and counts them in hblkhd, so both numbers are needed.
  const auto used = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  // Taken after the clip and the pixels are allocated, so the difference is what the indexes hold.
  const size_t before = used();
  for (int shape = 0; shape < clips * shapes; ++shape) {
    // Every `shapes` rounds a new index begins. 3 shapes and 9 clips make 27 rounds, with new ones
    // at 0, 3, 6 and so on.
    RunRowIndex& index = shape % shapes ? nested.back() : nested.emplace_back(*clip);
    for (int16_t y = 0; y < kSide; y = static_cast<int16_t>(y + 8))
      for (const auto& [left, right] : {std::pair{0, kEdge}, {kEdge, kSide}}) {
        const Rect16 area{static_cast<int16_t>(left), y, static_cast<int16_t>(right),
                          static_cast<int16_t>(y + 8)};
        // The answer doesn't matter here, but the call makes the index store its inner stretches,
        // which then count too.
        index.Covers(area);
        index.Narrow(area, {nullptr, 0}, {pixels.data(), kSide + 64});
      }
  }
  return used() - before;
}

// As many documents have it: clips of the page's size, nested, with a shape in each.
TEST(RunRowIndex, AClipThatFewShapesNeedTakesNoMoreMemory) {
  // Of the two areas only the narrow one costs more to read than to multiply, about 140 bytes per
  // row and shape. Three shapes pay some 420 of the 3000 or so that a row of bytes takes, so no
  // band is made.
  EXPECT_LT(BytesKeptFor(3, std::array<CoverageEntry, 2>{{{0, 100, 255}, {3000, 0, 0}}}), 900'000u);
}

// Such as text or a hatching: reading all edges of a row for each shape would take several times as long.
TEST(RunRowIndex, LargeClipsWithManyEdgesAreSoonKeptAsBytes) {
  if (mallinfo2().uordblks == 0) GTEST_SKIP() << "a sanitizer's allocator doesn't count its blocks";
  std::vector<CoverageEntry> stripes;
  for (int16_t x = 0; x <= 3000; x = static_cast<int16_t>(x + 10))
    stripes.push_back({x, 100, static_cast<uint8_t>(x % 20 || x == 3000 ? 0 : 255)});
  // A row has 301 entries, so reading it costs 128 + 301 * 8 = 2536 bytes for each of the two
  // areas. Less the multiplying, one shape pays about 4700 per row, more than the bytes of the row
  // take.
  EXPECT_GT(BytesKeptFor(3, stripes), 8'000'000u);
  // Nine clips together exceed the 64 MiB that one index may keep, so the limit has to apply to
  // each index by itself.
  EXPECT_GT(BytesKeptFor(3, stripes, 9), 72'000'000u)
      << "each of many clips, such as those of a program's pages";
  for (CoverageEntry& stripe : stripes) stripe.after = 0;
  EXPECT_GT(BytesKeptFor(1, stripes), 8'000'000u) << "lines thinner than a pixel";
}

TEST(RunRowIndex, NarrowsPixelsAsAnIntersectionDoes) {
  constexpr size_t kWidth = kArea.right - kArea.left;
  RandomRuns runs;
  for (int round = 0; round < 4000; ++round) {
    const RunRef clip = runs.Next(), shape = runs.Next();
    if (clip->kind == RunKind::Bitmap) continue;
    RunRowIndex index(*clip);
    const auto narrow = [&](const Rect16& area) {
      constexpr size_t kSlack = 64;
      // Narrow() works in pieces of 32 pixels and may write past the width, so rows stand apart
      // and only the first `width` bytes are compared.
      const size_t width = size_t(area.right - area.left), rowBytes = width + kSlack;
      const size_t height = size_t(area.bottom - area.top);
      const std::vector<uint8_t> pixels = PixelsOf(*shape, area);
      std::vector<uint8_t> from(rowBytes * height), to(rowBytes * height), narrowed;
      for (size_t y = 0; y < height; ++y)
        std::copy_n(&pixels[y * width], width, &from[y * rowBytes]);
      index.Narrow(area, {from.data(), rowBytes}, {to.data(), rowBytes});
      for (size_t y = 0; y < height; ++y)
        narrowed.insert(narrowed.end(), &to[y * rowBytes], &to[y * rowBytes + width]);
      ASSERT_EQ(narrowed, PixelsOf(*RunIntersect(*clip, *shape), area)) << "round " << round;
    };
    // The whole area isn't within the clip, so this goes through the rows of the run and never
    // through bytes.
    narrow(kArea);
    // Within the clip its rows are kept as bytes from the second time on.
    Rect16 within;
    for (int time = 0; time < 3 && IntersectRect(kArea, clip->bounds, within); ++time)
      narrow(within);

    const std::vector<uint8_t> inside = PixelsOf(*clip, kArea);
    for (int x = 0; x < 30; x += 7) {
      // Five rectangles of 3 by 2 pixels, each lower than the last, so Covers() also has to extend
      // the rows it already knows.
      const Rect16 rect{int16_t(x - 10), int16_t(x / 2 - 8), int16_t(x - 7), int16_t(x / 2 - 6)};
      bool isWhole = true;
      for (int y = rect.top; y < rect.bottom; ++y)
        for (int i = rect.left; i < rect.right; ++i)
          isWhole &= inside[size_t(y - kArea.top) * kWidth + size_t(i - kArea.left)] == 255;
      ASSERT_EQ(index.Covers(rect), isWhole) << "round " << round;
    }
  }
}

TEST(CombineRuns, ResultsTakeTheirSimplestForm) {
  const RunRef rect = NewRectRun({0, 0, 10, 10});
  EXPECT_EQ(RunIntersect(*rect, *NewRectRun({10, 0, 20, 10}))->bounds, Rect16{});
  EXPECT_EQ(RunIntersect(*rect, *NewRectRun({5, 5, 20, 20}))->bounds, (Rect16{5, 5, 10, 10}));

  const auto spans = [](std::initializer_list<RunSpan> rows) {
    SpanRunBuilder run(0);
    for (const RunSpan& row : rows) run.AddRow({&row, 1});
    return run.Finish(0, 20);
  };
  const RunRef left = spans({{0, 6}, {0, 7}}), right = spans({{4, 10}, {4, 11}});
  EXPECT_FALSE(RunIntersect(*left, *spans({{2, 5}, {2, 6}}))->IsRect());
  // The third row has no partner in `left`, and the first two give {4, 6} both times, so the
  // bounds shrink to a rectangle of two rows.
  const RunRef narrow = RunIntersect(*left, *spans({{4, 6}, {4, 6}, {1, 2}}));
  EXPECT_TRUE(narrow->IsRect());
  EXPECT_EQ(narrow->bounds, (Rect16{4, 0, 6, 2}));
  // The rows share no column, so the result is empty and has the same left bound as the empty
  // union below.
  EXPECT_EQ(RunIntersect(*left, *spans({{7, 8}, {8, 9}}))->bounds.left, -32767);
  const RunRef copy = RunIntersect(*left, *NewRectRun({-5, -5, 50, 50}));
  EXPECT_EQ(std::memcmp(copy.get(), left.get(), left->byteSize), 0);

  EXPECT_EQ(RunUnion(*rect, *NewRectRun({10, 0, 15, 10}))->bounds, (Rect16{0, 0, 15, 10}));
  EXPECT_TRUE(RunUnion(*rect, *NewRectRun({10, 0, 15, 10}))->IsRect());
  // The bounds hold 15 * 11 = 165 pixels and the rectangles only 155.
  EXPECT_FALSE(RunUnion(*rect, *NewRectRun({10, 0, 15, 11}))->IsRect());
  EXPECT_EQ(RunUnion(*NewEmptyRun(), *NewRectRun({}))->bounds.left, -32767);
  const RunRef merged = RunUnion(*left, *right);
  EXPECT_EQ(SpanRows(*merged, 0).Next().size(), 1u);
}

TEST(TranslateRun, MovesEveryColumn) {
  RandomRuns runs;
  for (int round = 0; round < 200; ++round) {
    const RunRef run = runs.Next();
    const RunRef moved = CopyRun(*run);
    ASSERT_TRUE(RunTranslate(*moved, 100, -50));
    // The second area is kArea moved by the same 100 and -50.
    ASSERT_EQ(PixelsOf(*run, kArea), PixelsOf(*moved, {88, -62, 136, -14}));
  }
  const RunRef rect = NewRectRun({-32760, 0, 0, 5});
  // -32770 doesn't fit in 16 bits. The next call starts from the old bounds and ends exactly at
  // -32768, so a refused move must leave the run as it was.
  EXPECT_FALSE(RunTranslate(*rect, -10, 0));
  EXPECT_TRUE(RunTranslate(*rect, -8, 0));
  EXPECT_EQ(rect->bounds, (Rect16{-32768, 0, -8, 5}));
  const RunRef empty = NewEmptyRun();
  // An empty run accepts the move but keeps its bounds.
  EXPECT_TRUE(RunTranslate(*empty, -30000, 0));
  EXPECT_EQ(empty->bounds.left, -32767);
}

}  // namespace
}  // namespace olm
