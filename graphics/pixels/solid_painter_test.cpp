/*
 * Paints small canvases through the public calls of SolidPainter and compares bytes. Expected
 * values come either from MixAlpha and MulAlpha, applied pixel by pixel, or from a second way of
 * painting that must agree. Canvas owns the memory behind a PixelRows, and EdgedRun supplies a run
 * with partly covered edges. The formats vary because pixel size, byte order and alpha lead to
 * different loops.
 */
#include "solid_painter.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "alpha_tables.h"
#include "vector_width.h"

namespace olm {
namespace {

using Bytes = std::vector<uint8_t>;

PixelFormat Rgb(int bits, int encoding = 0, bool alpha = false) {
  return {.family = ColorFamily::RGB,
          .components = 3,
          .hasAlpha = alpha,
          .bitsPerPixel = static_cast<uint16_t>(bits),
          .encoding = static_cast<uint16_t>(encoding)};
}

// Pixels with their own storage, packed without padding. The bounds must not be empty, since the
// row size is found by dividing by the height.
struct Canvas : PixelRows {
  Canvas(const PixelFormat& pixelFormat, const Rect16& at, uint8_t value = 0)
      : bytes(static_cast<size_t>(at.right - at.left) * (at.bottom - at.top) *
                  pixelFormat.bitsPerPixel / 8,
              value) {
    format = pixelFormat;
    bounds = at;
    // Points into `bytes`, so a test may change the values later but must not make the vector
    // reallocate.
    base = bytes.data();
    rowBytes = bytes.size() / (at.bottom - at.top);
  }
  Bytes bytes;
};

// Two equal rows: a pixel covered in part, a full stretch, and another pixel in part.
RunRef EdgedRun() {
  // Columns 2 to 9 get the 255 that follows the first entry. The last entry has nothing after it.
  const CoverageEntry row[] = {{1, 128, 255}, {10, 64, 0}};
  CoverageRunBuilder builder(0);
  builder.AddRow(row);
  builder.AddRow(row);
  return builder.Finish();
}

TEST(SolidPainter, CoverageOnEveryPixelSize) {
  const uint8_t color[4] = {200, 100, 50, 25};
  const PixelFormat cmyk{.family = ColorFamily::CMYK, .components = 4, .bitsPerPixel = 32};
  for (const PixelFormat& format : {PixelFormat{}, Rgb(24), Rgb(24, kReversed), Rgb(32), cmyk}) {
    Canvas canvas(format, {0, 0, 12, 2}, 80);
    const SolidPainter painter(format, color);
    // The band ends at column 11, one short of the canvas, so the last column must keep its 80, as
    // must column 0, where the run has no coverage.
    painter.PaintRun(canvas, {0, 0, 11, 2}, *EdgedRun(), 255);
    const PixelLayout layout = PixelLayout::Of(format);
    for (int y = 0; y < 2; ++y) {
      for (int x = 0; x < 12; ++x) {
        const int coverage = x == 1 ? 128 : x == 10 ? 64 : x > 1 && x < 10 ? 255 : 0;
        // Only components are compared, found through the layout, so reversed formats and spare
        // bytes need no cases of their own.
        for (int c = 0; c < format.components; ++c)
          EXPECT_EQ(canvas.Row(y)[x * layout.bytes + layout.component[c]],
                    MixAlpha(color[c], 80, coverage))
              << format.bitsPerPixel << " bits at " << x << ", " << y;
      }
    }
  }
}

// Through an alpha, and through a mask of bytes.
TEST(SolidPainter, GraysOfThreeInksKeepThem) {
  const PixelFormat cmyk{.family = ColorFamily::CMYK, .components = 4, .bitsPerPixel = 32};
  for (const Bytes& color : {Bytes{153, 153, 153, 0}, {204, 204, 204, 204}, {0, 0, 0, 153}}) {
    const SolidPainter painter(cmyk, color.data());
    Canvas byAlpha(cmyk, {0, 0, 70, 1}), byMask(cmyk, {0, 0, 70, 1});
    painter.PaintRun(byAlpha, byAlpha.bounds, *NewRectRun(byAlpha.bounds), 128);
    // The mask is followed by kSlack bytes, as are the rows that PaintBytes prepares.
    const Bytes mask(70 + CoverageBand::kSlack, 128);
    painter.PaintCoverage(byMask.base, mask.data(), 70);
    EXPECT_EQ(byAlpha.bytes, byMask.bytes);
    // 128 / 255 is a little more than half, and the halves are cut off: 153 gives 76.8 when mixed
    // but 76 here. One step of difference is therefore allowed.
    for (size_t i = 0; i < byAlpha.bytes.size(); ++i)
      EXPECT_NEAR(byAlpha.bytes[i], color[i % 4] / 2, 1) << i;
  }
}

TEST(SolidPainter, StaysInTheBand) {
  const uint8_t white[4] = {255, 255, 255, 255};
  Canvas canvas({}, {0, 0, 12, 2});
  const SolidPainter painter({}, white);
  // Takes two columns from the fully covered middle of the run's second row, so the partial edges
  // play no part.
  painter.PaintRun(canvas, {3, 1, 5, 2}, *EdgedRun(), 255);
  // The run starts far outside the canvas, at negative coordinates, and only the band limits it.
  painter.PaintRun(canvas, {8, 1, 9, 2}, *NewRectRun({-100, -100, 100, 100}), 255);
  Bytes expected(24);
  // Rows have 12 bytes: 12 + 3 and 12 + 4 come from the first call, 12 + 8 from the second.
  expected[15] = expected[16] = expected[20] = 255;
  EXPECT_EQ(canvas.bytes, expected);
}

TEST(SolidPainter, BandsOfAnySizeChangeTheirOwnPixels) {
  const uint8_t color[4] = {200, 100, 50, 25};
  const PixelFormat cmyk{.family = ColorFamily::CMYK, .components = 4, .bitsPerPixel = 32};
  std::mt19937 random(4);
  for (int width = 0; width <= static_cast<int>(WidestVectors()); ++width) {
    // Forces each vector width up to the widest one available, so that every variant is compared
    // with the same plain loop. The setting is global and is put back after the loop.
    vectorWidth = static_cast<VectorWidth>(width);
    for (const PixelFormat& format : {PixelFormat{}, Rgb(24), Rgb(32), cmyk}) {
      const PixelLayout layout = PixelLayout::Of(format);
      const SolidPainter painter(format, color);
      for (int round = 0; round < 200; ++round) {
        Canvas canvas(format, {0, 0, 60, 12});
        for (uint8_t& byte : canvas.bytes) byte = static_cast<uint8_t>(random());
        const Bytes before = canvas.bytes;
        // Stretches of nothing, of everything and of any coverage.
        Bytes coverage(12 * 60 + CoverageBand::kSlack);
        for (size_t i = 0; i < coverage.size(); ++i) {
          // Coverage changes its kind every 20 bytes. One block in three is random, and the others
          // are 255 or 0 by turns, which mixes partial, full and empty stretches in one row.
          // Adding the round shifts where the random ones fall.
          const bool isEdge = (i / 20 + static_cast<size_t>(round)) % 3 == 0;
          coverage[i] = static_cast<uint8_t>(isEdge ? random() : i / 20 % 2 ? 255 : 0);
        }
        // Gives start + 1 to start + most, so a band has at least one pixel. The right end is at
        // most 53 of 60 columns, the bottom at most 11 of 12 rows.
        const auto end = [&](unsigned start, unsigned most) {
          return static_cast<int16_t>(start + 1 + random() % most);
        };
        const Rect16 bounds{3, 2, end(3, 50), end(2, 9)};
        const uint8_t alpha = round % 2 ? 255 : 100;
        painter.PaintBand(canvas, {bounds, coverage.data(), 60}, alpha);

        Bytes expected = before;
        for (int y = bounds.top; y < bounds.bottom; ++y) {
          for (int x = bounds.left; x < bounds.right; ++x) {
            // Coverage and alpha are joined and rounded first, and then mixed once. Another order
            // of rounding could differ by one and fail the exact comparison.
            const unsigned k = MulAlpha(coverage[(y - bounds.top) * 60 + x - bounds.left], alpha);
            uint8_t* const pixel = &expected[(y * 60 + x) * layout.bytes];
            // The colour in the byte order of the pixel. A spare byte has a share of 0, so it too
            // is expected to be mixed, towards 0.
            uint8_t share[4] = {};
            for (int c = 0; c < format.components; ++c) share[layout.component[c]] = color[c];
            for (int i = 0; i < layout.bytes; ++i) pixel[i] = MixAlpha(share[i], pixel[i], k);
          }
        }
        ASSERT_EQ(canvas.bytes, expected) << format.bitsPerPixel << " bits, width " << width;
      }
    }
  }
  vectorWidth = WidestVectors();
}

TEST(SolidPainter, PixelsWithAlphaTakeTheColorUndiluted) {
  const uint8_t color[4] = {200, 100, 50, 0};
  const PixelFormat format = Rgb(32, kReversed, true);
  Canvas canvas(format, {0, 0, 12, 2});
  const SolidPainter painter(format, color);
  painter.PaintRun(canvas, canvas.bounds, *EdgedRun(), 255);
  // Pixels 1 and 2, each as blue, green, red and alpha. Column 1 is half covered on an empty
  // canvas, yet holds the full colour; only its alpha says 128.
  EXPECT_EQ(Bytes(canvas.bytes.begin() + 4, canvas.bytes.begin() + 12),
            (Bytes{50, 100, 200, 128, 50, 100, 200, 255}));
  // Again over the half covered pixel, and half transparent over a full one.
  painter.PaintRun(canvas, canvas.bounds, *NewRectRun({1, 0, 3, 1}), 128);
  // Byte 7 is the alpha of pixel 1 and grows to 192. Byte 11, that of pixel 2, was full and stays
  // so.
  EXPECT_EQ(canvas.bytes[7], UnionAlpha(128, 128));
  EXPECT_EQ(canvas.bytes[11], 255);

  // Four of these are mixed at once.
  const PixelFormat gray{.hasAlpha = true, .bitsPerPixel = 16};
  Canvas four(gray, {0, 0, 4, 1});
  // Alpha, then gray, for pixels that are opaque, empty, partly filled and opaque. There are as
  // many values as the canvas holds, so its base stays valid.
  four.bytes = {255, 0, 0, 0, 100, 0, 255, 0};
  SolidPainter(gray, color).PaintRun(four, four.bounds, *NewRectRun({0, 0, 4, 1}), 128);
  // The third pixel has alpha 100 + 78 = 178, hence a weight of 128 * 255 / 178 = 183, and 200 *
  // 183 / 255 rounds to 144.
  EXPECT_EQ(four.bytes, (Bytes{255, 100, 128, 200, 178, 144, 255, 100}));
}

// By an alpha, by coverage, and within a group that lies on the page.
TEST(SolidPainter, ManyLayersGiveTheSameInEveryWay) {
  const uint8_t color[4] = {90, 90, 90}, below[3] = {255, 33, 180};
  constexpr int kWidth = 70, kLayers = 30;
  const Rect16 bounds{0, 0, kWidth, 1};
  const RunRef run = NewRectRun(bounds);
  // None is 0 or 255, so each layer really mixes. Thirty layers let a difference in rounding add
  // up until it shows.
  for (const int alpha : {1, 20, 128, 200, 254}) {
    Canvas byAlpha(Rgb(24), bounds), byCoverage(Rgb(24), bounds),
        inGroup(Rgb(32, 0, true), bounds, 255);
    for (size_t i = 0; i < byAlpha.bytes.size(); ++i) {
      byAlpha.bytes[i] = byCoverage.bytes[i] = below[i % 3];
      // Maps byte i of the pixels of three bytes to those of four, whose first byte is the alpha.
      // That one keeps the 255 of the canvas.
      inGroup.bytes[i / 3 * 4 + 1 + i % 3] = below[i % 3];
    }
    const Bytes coverage(kWidth + CoverageBand::kSlack, static_cast<uint8_t>(alpha));
    for (int layer = 0; layer < kLayers; ++layer) {
      SolidPainter(byAlpha.format, color).PaintRun(byAlpha, bounds, *run, coverage[0]);
      SolidPainter(byCoverage.format, color)
          .PaintBand(byCoverage, {bounds, coverage.data(), kWidth}, 255);
      // The flag says that the group lies on something opaque, so its colours must come out as
      // they do on the page itself.
      SolidPainter(inGroup.format, color, true).PaintRun(inGroup, bounds, *run, coverage[0]);
    }
    EXPECT_EQ(byAlpha.bytes, byCoverage.bytes) << alpha;
    for (size_t i = 0; i < byAlpha.bytes.size(); ++i)
      ASSERT_EQ(byAlpha.bytes[i], inGroup.bytes[i / 3 * 4 + 1 + i % 3]) << alpha << ": " << i;
  }
}

TEST(SolidPainter, InvertingTwiceRestores) {
  const uint8_t color[4] = {1, 2, 3, 4};
  // The last format has an alpha and is inverted by the bits of the colour, the others by all
  // bits. The values 1 to 3 are enough to make a visible change.
  for (const PixelFormat& format : {PixelFormat{}, Rgb(24), Rgb(32), Rgb(32, kReversed, true)}) {
    Canvas canvas(format, {0, 0, 5, 2}, 77);
    const SolidPainter painter(format, color);
    const RunRef run = NewRectRun({1, 0, 4, 2});
    painter.InvertRun(canvas, canvas.bounds, *run);
    EXPECT_NE(canvas.bytes, Canvas(format, {0, 0, 5, 2}, 77).bytes);
    painter.InvertRun(canvas, canvas.bounds, *run);
    EXPECT_EQ(canvas.bytes, Canvas(format, {0, 0, 5, 2}, 77).bytes);
  }
  // Black inverts only the black of CMYK.
  const uint8_t black[4] = {0, 0, 0, 255};
  const PixelFormat cmyk{.family = ColorFamily::CMYK, .components = 4, .bitsPerPixel = 32};
  Canvas canvas(cmyk, {0, 0, 1, 1}, 77);
  SolidPainter(cmyk, black).InvertRun(canvas, canvas.bounds, *NewRectRun({0, 0, 1, 1}));
  // Inks of 0 flip nothing, and the 255 of black turns 77 into 178.
  EXPECT_EQ(canvas.bytes, (Bytes{77, 77, 77, 255 - 77}));
}

// The pixels of a BMP file in memory begin behind 54 bytes.
TEST(SolidPainter, PixelsMayBeginAnywhere) {
  const PixelFormat format{.family = ColorFamily::RGB, .components = 3, .bitsPerPixel = 32};
  const uint8_t color[] = {10, 20, 30};
  const SolidPainter painter(format, color, false);
  constexpr int kWidth = 50, kHeight = 3;
  // The buffer has four bytes to spare, so the pixels can start at each offset from a word
  // boundary.
  for (int start = 0; start < 4; ++start) {
    // From a width of 8 on, PaintRun fills such rectangles with FillWords. Widths up to 49 from
    // column 1 reach the last column, so all kinds of row ends occur.
    for (int width = 8; width < kWidth; ++width) {
      std::vector<uint8_t> bytes(4 * kWidth * kHeight + 4, 77);
      const PixelRows rows{format, {0, 0, kWidth, kHeight}, bytes.data() + start, 4 * kWidth};
      const Rect16 rect{1, 0, static_cast<int16_t>(1 + width), kHeight};
      painter.PaintRun(rows, rect, *NewRectRun(rect), 255);
      for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
          for (int c = 0; c < 3; ++c)
            ASSERT_EQ(rows.Pixel(x, y)[1 + c], x >= rect.left && x < rect.right ? color[c] : 77)
                << start << ' ' << width << ' ' << x;
    }
  }
}

}  // namespace
}  // namespace olm
