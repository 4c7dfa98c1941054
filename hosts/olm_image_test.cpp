// Images and virtual images, painted through the procs.

#include <array>
#include <cmath>
#include <limits>
#include <random>

#include "test_canvas.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

// Paints small images through the draw procs onto a page in memory and compares the bytes that
// arrive with numbers worked out by hand, with a formula or with a second way of drawing the same
// picture. A test builds an image, makes a page, sets the port's options and then either draws the
// image directly or makes it a paint that fills shapes. The options belong to the port, so they
// are set after the page is made and before anything is drawn. The tests of virtual images add a
// client that computes its pixels on request and records the areas it is asked for.
class Images : public Canvas {
 protected:
  void Paint(ZEVContainer* image, const OLMMatrix& matrix = {1, 0, 0, 1, 0, 0},
             uint32_t flags = 0) {
    Succeeds(draw.Image(port, image, &matrix, flags));
  }
  // The height follows from the number of bytes, with each row rounded up to whole bytes: 4 pixels
  // of 1 bit take (4 + 7) / 8 = 1 byte, so a single byte makes one row. Bytes short of a full row
  // are dropped by the division.
  ZEVContainer* Gray(int width, const Bytes& pixels, const Storage& how = {}) {
    const int height = static_cast<int>(pixels.size()) / ((width * how.bits + 7) / 8);
    return NewImage(Space(OLMFamilyGray), width, height, pixels, how);
  }
  // Each palette entry takes three bytes, so nine bytes make the entries 0 to 2.
  ZEVContainer* Indexed(const Bytes& colors) {
    return Keep(OLMNewColorSpaceInterface.NewIndexedColorSpace(
        Space(OLMFamilyRGB), colors.data(), static_cast<int32_t>(colors.size() / 3), 3, 0));
  }
  // Adds to the options that are already set and clears none of them.
  void SetOptions(uint32_t options) { draw.PortOptions(port, OLMOptionsAdd, options); }
};

TEST_F(Images, EveryLayoutIsRead) {
  constexpr uint32_t kReversed = OLMEncodingReversed, kLast = OLMEncodingAlphaLast;
  const struct {
    int32_t family;
    bool alpha;
    // In order: bits per pixel, encoding, decode ranges, the lowest and highest keyed-out samples,
    // and the matte. A decode of {0.2, 2.2} takes the sample 10 to 0.2 + 2 * 10 / 255 = 0.278,
    // painted as 71, while 200 passes 1 and is held at 255.
    Storage how;
    Bytes stored;  // two pixels
    // Alpha has been applied here: the gray 200 with an alpha of 51 / 255 leaves 200 * 0.2 = 40 on
    // zeros. A pixel that is keyed out shows as zeros too.
    Row painted;   // on a page of zeros
  } kCases[] = {
      {OLMFamilyGray, false, {1}, {0x40}, {0, 255}},
      {OLMFamilyGray, false, {2}, {0x90}, {170, 85}},
      {OLMFamilyGray, false, {4}, {0xA3}, {170, 51}},
      {OLMFamilyGray, false, {8, 0, {1, 0}}, {10, 20}, {245, 235}},
      {OLMFamilyGray, false, {8, 0, {0.2f, 2.2f}}, {10, 200}, {71, 255}},
      {OLMFamilyGray, true, {16}, {255, 9, 51, 200}, {9, 40}},
      {OLMFamilyGray, true, {16, kLast}, {9, 255, 200, 51}, {9, 40}},
      {OLMFamilyRGB, false, {3}, {0b10101100}, {255, 0, 255, 0, 255, 255}},
      {OLMFamilyRGB, false, {6}, {0b00011011, 0b01100000}, {0, 85, 170, 255, 85, 170}},
      {OLMFamilyRGB, false, {12}, {0x12, 0x34, 0x56}, {17, 34, 51, 68, 85, 102}},
      {OLMFamilyRGB, false, {12, kReversed}, {0x32, 0x16, 0x54}, {17, 34, 51, 68, 85, 102}},
      {OLMFamilyRGB, false, {16}, {0x7C, 0x00, 0x02, 0x1F}, {255, 0, 0, 0, 132, 255}},
      {OLMFamilyRGB,
       false,
       {16, kReversed | OLMEncoding565},
       {0x00, 0xF8, 0x1F, 0x04},
       {255, 0, 0, 0, 130, 255}},
      {OLMFamilyRGB, false, {24, kReversed}, {1, 2, 3, 4, 5, 6}, {3, 2, 1, 6, 5, 4}},
      {OLMFamilyRGB, false, {32}, {9, 1, 2, 3, 9, 4, 5, 6}, {1, 2, 3, 4, 5, 6}},
      {OLMFamilyRGB, false, {32, kLast | kReversed}, {9, 3, 2, 1, 9, 6, 5, 4}, {1, 2, 3, 4, 5, 6}},
      {OLMFamilyRGB,
       true,
       {32, kReversed},
       {3, 2, 1, 255, 50, 100, 200, 51},
       {1, 2, 3, 40, 20, 10}},
      // Premultiplied with a matte of black, white and black.
      {OLMFamilyRGB,
       true,
       {32, kLast, {}, {}, {}, {0, 0, 1, 0}},
       {1, 2, 3, 255, 40, 224, 10, 51},
       {1, 2, 3, 40, 20, 10}},
      {OLMFamilyRGB,
       false,
       {12, 0, {}, {1, 0, 0}, {1, 2, 15}},
       {0x12, 0x31, 0x36},
       {0, 0, 0, 17, 51, 102}},
      {OLMFamilyCMYK, false, {4}, {0x96}, {255, 0, 0, 255, 0, 255, 255, 0}},
      {OLMFamilyCMYK, false, {32, kReversed}, {4, 3, 2, 1, 8, 7, 6, 5}, {1, 2, 3, 4, 5, 6, 7, 8}},
      {OLMFamilyCMYK,
       true,
       {40, kLast},
       {1, 2, 3, 4, 255, 5, 10, 15, 20, 51},
       {1, 2, 3, 4, 1, 2, 3, 4}},
  };
  // The image is painted at its own size, enlarged, turned on its side, and the last two with
  // interpolation.
  const struct {
    // The third and fifth matrices send the image's x axis down the page, so the two samples lie
    // one above the other, three rows each.
    OLMMatrix matrix;
    uint32_t flags;
    int width, height;
  } kPlaces[] = {{{1, 0, 0, 1, 0, 0}, 0, 2, 1},
                 {{3, 0, 0, 1, 0, 0}, 0, 6, 1},
                 {{0, 3, 1, 0, 0, 0}, 0, 1, 6},
                 {{3, 0, 0, 1, 0, 0}, OLMImageInterpolate, 6, 1},
                 {{0, 3, 1, 0, 0, 0}, OLMImageInterpolate, 1, 6}};
  for (const auto& test : kCases) {
    for (const auto& place : kPlaces) {
      NewPage(test.family, place.width, place.height, 0);
      Paint(NewImage(Space(test.family, test.alpha), 2, 1, test.stored, test.how), place.matrix,
            place.flags);
      // The painted row holds two pixels, so half of it is the size of one pixel in any colour
      // space.
      const auto bytes = std::ssize(test.painted) / 2;
      const Row first = RowOf(0), last = RowOf(place.height - 1);
      // Takes the first pixel of the first row and the last pixel of the last row, which works for
      // lying and standing places alike. Those ends keep the pure sample even under interpolation,
      // since their centres lie outside the span between the two sample centres.
      Row ends(first.begin(), first.begin() + bytes);
      ends.insert(ends.end(), last.end() - bytes, last.end());
      EXPECT_EQ(ends, test.painted) << "case " << &test - kCases << ", " << &place - kPlaces;
    }
  }
}

TEST_F(Images, PalettesTakeTheKeyTheDecodeAndTheDevicesColors) {
  ZEVContainer* space = Indexed({255, 0, 0, 0, 255, 0, 10, 10, 10});
  NewPage(OLMFamilyRGB, 4, 1, 7);
  // The bits are the indices 0, 1, 2 and 3. Index 1 is keyed out and leaves the page's 7, and 3 is
  // held at the last entry, so 10 shows twice.
  Paint(NewImage(space, 4, 1, {0b00011011}, {2, 0, {}, {1}, {1}}));  // 3 lies beyond the palette
  EXPECT_THAT(RowOf(0), ElementsAre(255, 0, 0, 7, 7, 7, 10, 10, 10, 10, 10, 10));

  NewPage(OLMFamilyCMYK, 2, 1, 7);
  // The key is compared with the stored bit, before the decode turns it round. The first bit, 0,
  // decodes to entry 1, which is green and becomes cyan plus yellow; the second, 1, is keyed out
  // although it would decode to entry 0.
  Paint(NewImage(space, 2, 1, {0x40}, {1, 0, {1, 0}, {1}, {1}}));
  EXPECT_THAT(RowOf(0), ElementsAre(255, 0, 255, 0, 7, 7, 7, 7));
}

TEST_F(Images, APaintTellsItsParameters) {
  ZEVContainer *image = Gray(1, {0}), *told = nullptr;
  OLMMatrix matrix = {2, 0, 0, 3, 4, 5};
  ZEVContainer* paint =
      Keep(OLMNewPaintInterface.NewImageServer(image, &matrix, OLMImageStencil | OLMImageExtend));
  uint32_t flags = 0;
  // Cleared so that the 5 checked below can only come from the paint's own copy of the matrix.
  matrix = {};
  OLMPaintInterface.GetImageParameters(paint, &told, &matrix, &flags);
  EXPECT_EQ(told, image);
  EXPECT_EQ(matrix.ty, 5);
  // The stencil flag isn't kept by the paint; only the extension comes back.
  EXPECT_EQ(flags, OLMImageExtend);
}

TEST_F(Images, LayoutsThatCannotBeReadAreErrors) {
  NewPage(OLMFamilyRGB, 1, 1);
  // Five bytes for a pixel of RGB with alpha are one more than its four components fill at 8 bits
  // each.
  ZEVContainer* withShape = NewImage(Space(OLMFamilyRGB, true), 1, 1, Bytes(5), {40});
  EXPECT_NE(Failure(draw.Image(port, withShape, nullptr, 0)), "");
  // The failed draw must leave no graphics state pushed behind it.
  EXPECT_EQ(OLMRasterPortInterface.CurrentGStateLevel(port), 1);
}

// The centre of pixel x is x + 0.5, and a sample owns its left edge but not its right. Moved by
// 1.5, the image starts exactly at the centre of pixel 1, which is painted; moved by 1.6, it
// misses that centre and starts at pixel 2. At a scale of 1.5 the centre 4.5 falls on 4.5 / 1.5 =
// 3, just past the last sample, so the page shows. Interpolated at a scale of 2, pixel 1 lies a
// quarter of the way from 10 to 20 and 12.5 is painted as 13.
TEST_F(Images, PixelsShowTheSampleUnderTheirCentre) {
  ZEVContainer* image = Gray(3, {10, 20, 30});
  const struct {
    OLMMatrix matrix;
    uint32_t flags;
    Row painted;
  } kCases[] = {
      {{1, 0, 0, 1, 1.5f, 0}, 0, {255, 10, 20, 30, 255, 255}},
      {{1, 0, 0, 1, 1.6f, 0}, 0, {255, 255, 10, 20, 30, 255}},
      {{1, 0, 0, 1, 1.6f, 0}, OLMImageExtend, {10, 10, 10, 20, 30, 30}},
      {{1.5f, 0, 0, 1, 0, 0}, 0, {10, 20, 20, 30, 255, 255}},
      {{-2, 0, 0, -1, 6, 1}, 0, {30, 30, 20, 20, 10, 10}},
      {{0.5f, 0, 0, 1, 0.1f, 0}, 0, {10, 30, 255, 255, 255, 255}},
      {{2, 0, 0, 1, 0, 0}, OLMImageInterpolate, {10, 13, 18, 23, 28, 30}},
  };
  for (const auto& test : kCases) {
    NewPage(OLMFamilyGray, 6, 1);
    draw.SetColorServer(port, OLMNewPaintInterface.NewImageServer(image, &test.matrix, test.flags),
                        nullptr, 0);
    FillRect(0, 0, 6, 1);
    EXPECT_EQ(RowOf(0), test.painted) << &test - kCases;
  }
}

// Compares with the formula in floating point, for matrices of every kind.
TEST_F(Images, InterpolationIsBilinear) {
  // The fixed seed gives the same samples in every run, so a failure can be repeated.
  std::mt19937 random(3);
  Bytes samples(8 * 8);
  for (uint8_t& sample : samples) sample = static_cast<uint8_t>(random());
  ZEVContainer* image = Gray(8, samples);
  // The first matrix enlarges, the second mirrors both axes, and the third slants, so that both
  // coordinates of a sample change along a row.
  for (const OLMMatrix m :
       {OLMMatrix{3.3f, 0, 0, 2.1f, 1, 2}, {-40, 0, 0, -2, 300, 20}, {35, 2, -1.5f, 2, 9, -3}}) {
    NewPage(OLMFamilyGray, 300, 20);
    draw.SetColorServer(
        port, OLMNewPaintInterface.NewImageServer(image, &m, OLMImageInterpolate | OLMImageExtend),
        nullptr, 0);
    FillRect(0, 0, 300, 20);
    // Needed to invert the matrix, which leads from the image to the page, while the loop goes
    // from page pixels back to samples.
    const double determinant = m.a * m.d - m.b * m.c;
    for (int y = 0; y < 20; ++y) {
      for (int x = 0; x < 300; ++x) {
        const double dx = x + 0.5 - m.tx, dy = y + 0.5 - m.ty;
        // Subtracting 0.5 measures from the centre of the first sample instead of its edge. The
        // clamp repeats the edge colours, as the extended paint does, and stays just below 7 so
        // that the neighbours at + 1 and + 8 are still within the 8 by 8 samples.
        const double u = std::clamp((dx * m.d - dy * m.c) / determinant - 0.5, 0.0, 6.99999);
        const double v = std::clamp((dy * m.a - dx * m.b) / determinant - 0.5, 0.0, 6.99999);
        const uint8_t* at = &samples[static_cast<int>(v) * 8 + static_cast<int>(u)];
        const double across = u - std::floor(u);
        const double expected = std::lerp(std::lerp(at[0], at[1], across),
                                          std::lerp(at[8], at[9], across), v - std::floor(v));
        // Leaves room for rounding to a whole gray, at most 0.5, and a little for the paint's own
        // arithmetic.
        ASSERT_NEAR(At(page, x, y), expected, 0.8) << m.a << " at " << x << ", " << y;
      }
    }
  }
}

TEST_F(Images, SmoothingMixesOnePixelAtEachBorderOfEnlargedSamples) {
  NewPage(OLMFamilyGray, 8, 1);
  SetOptions(OLMOptionSmoothImages);
  // The border between the samples lies at 0.5 + 4 = 4.5, the middle of pixel 4, which therefore
  // gets half of each: 100. Pixel 0 isn't mixed with the page, although the image begins in its
  // middle.
  Paint(Gray(2, {0, 200}), {4, 0, 0, 1, 0.5f, 0});
  EXPECT_THAT(RowOf(0), ElementsAre(0, 0, 0, 0, 100, 200, 200, 200));
}

// The first sample is keyed out.
TEST_F(Images, EnlargedSamplesAreNotMixedWhereAColorIsKeyedOut) {
  // The unary plus turns the enumerators into integers, so that the list has a single element
  // type.
  for (const uint32_t options : {0, +OLMOptionAntiAliasPaths, +OLMOptionSmoothImages})
    for (const bool isIndexed : {false, true}) {
      NewPage(OLMFamilyRGB, 8, 1);
      SetOptions(options);
      // Interpolation is asked for and must still give a sharp border, whether the key is a
      // palette index or a colour.
      Paint(isIndexed
                ? NewImage(Indexed({255, 255, 255, 0, 0, 0}), 2, 1, {0, 1}, {8, 0, {}, {0}, {0}})
                : NewImage(Space(OLMFamilyRGB), 2, 1, {255, 255, 255, 0, 0, 0},
                           {24, 0, {}, {255, 255, 255}, {255, 255, 255}}),
            {4, 0, 0, 1, 0, 0}, OLMImageInterpolate);
      // The keyed half shows the white page and the other half is black; any mixing at the border
      // would give a value between 255 and 0.
      for (int x = 0; x < 8; ++x)
        EXPECT_EQ(RowOf(0)[3 * x], x < 4 ? 255 : 0) << options << ' ' << x;
    }
}

// The image serves as a colour or as a soft mask, at several zooms.
TEST_F(Images, SmoothingPaintsNothingBesideTheImage) {
  // The zooms 1.04 and 1.06 put the right edge at 30.4 and 30.6, on either side of the centre of
  // pixel 30.
  for (const float zoom : {0.5f, 1.0f, 1.04f, 1.06f, 3.0f})
    for (const bool isMask : {false, true}) {
      NewPage(OLMFamilyGray, 60, 1);
      SetOptions(OLMOptionSmoothImages);
      const OLMMatrix matrix = {zoom, 0, 0, 1, 20, 0};
      // As a colour the samples are black; as a mask they are 255, which lets the port's colour
      // through completely. Both ways must give the same black bar.
      ZEVContainer* paint = Keep(
          OLMNewPaintInterface.NewImageServer(Gray(10, Bytes(10, isMask ? 255 : 0)), &matrix, 0));
      if (isMask)
        draw.SetAlphaServer(port, paint, nullptr, 0);
      else
        draw.SetColorServer(port, paint, nullptr, 0);
      FillRect(0, 0, 60, 1);
      // Edge pixels are painted wholly or not at all: 10.4 rounds to 10 and leaves pixel 30 alone,
      // 10.6 rounds to 11 and fills it.
      const int end = 20 + static_cast<int>(std::lround(10 * zoom));
      for (int x = 0; x < 60; ++x)
        ASSERT_EQ(At(page, x, 0), x >= 20 && x < end ? 0 : 255) << zoom << isMask << ' ' << x;
    }
}

TEST_F(Images, AnExtendedImageReachesEverywhere) {
  // Lies within the image's 100 rows but reaches far past its 10 columns, so only the horizontal
  // extent depends on the flag.
  const OLMRect far = {-1000, 50, 1000, 60};
  for (const uint32_t flags : {0u, uint32_t{OLMImageExtend}}) {
    OLMRect reached = {};
    // The null matrix leaves the image at its own size: its 10 columns reach from 0 to 10.
    OLMPaintInterface.GetBoundingBox(
        Keep(OLMNewPaintInterface.NewImageServer(Gray(10, Bytes(1000)), nullptr, flags)), &far,
        &reached);
    EXPECT_EQ(reached.x0, flags ? -1000 : 0);
    EXPECT_EQ(reached.x1, flags ? 1000 : 10);
  }
}

// A scanned form has a line at its right border.
TEST_F(Images, ReducedBitsKeepTheLastColumn) {
  // The last row byte is full for 16 and 200 pixels but holds only two pixels for 202, so whole
  // and partly filled bytes are both tried.
  for (const int width : {16, 200, 202}) {
    Bytes row(static_cast<size_t>((width + 7) / 8), 255);
    // Clears the bit of the last pixel, counted from the high end. For a width of 202 that is
    // pixel 201: byte 25, mask 0x80 >> 1 = 0x40.
    row[static_cast<size_t>((width - 1) / 8)] &= static_cast<uint8_t>(~(0x80 >> (width - 1) % 8));
    NewPage(OLMFamilyGray, width / 2, 1);
    SetOptions(OLMOptionSmoothImages);
    Paint(Gray(width, row, {1}), {0.5f, 0, 0, 1, 0, 0});
    // The last page pixel covers one white and one black sample, about 127 on average; the limit
    // only demands that the line stays clearly visible. Its left neighbour must remain pure white.
    EXPECT_LE(At(page, width / 2 - 1, 0), 170) << width;
    EXPECT_EQ(At(page, width / 2 - 2, 0), 255) << width;
  }
}

TEST_F(Images, SmoothingTakesTheMeanOfReducedSamples) {
  NewPage(OLMFamilyGray, 3, 1);
  SetOptions(OLMOptionSmoothImages);
  // Each page pixel covers two by two samples: (0 + 10 + 20 + 33) / 4 = 15.75 arrives as 15, and
  // (100 + 200 + 100 + 200) / 4 as 150.
  Paint(Gray(4, {0, 10, 100, 200, 20, 33, 100, 200}), {0.5f, 0, 0, 0.5f, 1, 0});
  EXPECT_THAT(RowOf(0), ElementsAre(255, 15, 150));
  // The decode makes 0 bits white. The first box holds one black and three white samples, 765 / 4
  // = 191, the second four black ones, the third four white ones.
  Paint(Gray(8, {0b10110000, 0b00110000}, {1, 0, {1, 0}}), {0.5f, 0, 0, 0.5f, 0, 0});
  EXPECT_THAT(RowOf(0), ElementsAre(191, 0, 255));

  // The last box of 298 gets no sample of 299 by the step alone.
  for (const int bits : {1, 8}) {
    // On a page of zeros a box that got no sample, or too few, would show as darker than 255.
    NewPage(OLMFamilyGray, 298, 30, 0);
    SetOptions(OLMOptionSmoothImages);
    Paint(Gray(299, Bytes(static_cast<size_t>((299 * bits + 7) / 8 * 31), 255), {bits}),
          {298.001f / 299, 0, 0, 30.001f / 31, 0, 0});
    EXPECT_THAT(RowOf(29), Each(255)) << bits;
  }
}

// Screenshots and drawings of large pixels, placed as on paper.
TEST_F(Images, EnlargedPixelArtIsReducedToItsPixels) {
  constexpr int kSide = 50;
  for (const int bits : {1, 8}) {
    for (int zoom = 2; zoom <= 7; ++zoom) {
      // A pattern without regular stripes, so that a sample taken from a neighbouring block shows
      // as a wrong colour.
      const auto colorAt = [](int x, int y) { return (x * x + 3 * y) % 5 < 2 ? 255 : 0; };
      const int width = kSide * zoom;
      const auto rowBytes = static_cast<size_t>((width * bits + 7) / 8);
      Bytes samples(rowBytes * static_cast<size_t>(width));
      for (int y = 0; y < width; ++y) {
        for (int x = 0; x < width; ++x) {
          // The bits start at zero, so only white samples are written. Division by the zoom gives
          // each block of zoom by zoom samples one colour.
          if (!colorAt(x / zoom, y / zoom)) continue;
          uint8_t& byte =
              samples[static_cast<size_t>(y) * rowBytes + static_cast<size_t>(x * bits / 8)];
          byte |= bits == 8 ? 255 : 0x80 >> x % 8;
        }
      }
      // The gray 100 is neither of the picture's two colours, so an unpainted pixel fails as well.
      NewPage(OLMFamilyGray, kSide, kSide, 100);
      SetOptions(OLMOptionSmoothImages);
      constexpr float kDotsPerPoint = 203 / 72.0f;
      draw.Scale(port, kDotsPerPoint, kDotsPerPoint);
      // Together with the port's scale this reduces the image to 50 pixels, by 1 / zoom. The
      // product is only near that in floating point, so the block borders don't fall exactly on
      // pixel borders.
      const float scale = kSide / kDotsPerPoint / static_cast<float>(width);
      Paint(Gray(width, samples, {bits}), {scale, 0, 0, scale, 0, 0});
      // Smoothing is on, and yet each pixel must have exactly its block's colour, with nothing
      // mixed in from the next one.
      for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x)
          ASSERT_EQ(At(page, x, y), colorAt(x, y)) << bits << ' ' << zoom << ' ' << x << ',' << y;
    }
  }
}

// The scale of a turned image comes out as a little more or less than 1.
TEST_F(Images, TurnedImagesAreInterpolatedWhateverTheRounding) {
  // The upper 20 rows are black and the lower 20 white. Turned by 0.05 radians, the border sinks
  // by about one row in 20 columns, so row 20 crosses it slowly.
  Bytes horizon(40 * 40, 255);
  std::fill(horizon.begin(), horizon.begin() + 40 * 20, 0);
  ZEVContainer* image = Gray(40, horizon);
  std::array<Row, 2> rows;
  // One scale falls just below 1 and the other just above, where reducing and enlarging part ways;
  // both must give the same row.
  for (const float scale : {0.9999998f, 1.0000002f}) {
    NewPage(OLMFamilyGray, 40, 40);
    SetOptions(OLMOptionSmoothImages | OLMOptionInterpolateImages);
    const float c = std::cos(0.05f) * scale, s = std::sin(0.05f) * scale;
    Paint(image, {c, s, -s, c, 0, 0});
    rows[scale > 1] = RowOf(20);
  }
  EXPECT_EQ(rows[0], rows[1]);
  // Many grays between black and white show that the border was interpolated; picking the nearest
  // sample would give none.
  EXPECT_GT(std::ranges::count_if(rows[0], [](int gray) { return gray > 10 && gray < 245; }), 5);
}

// Transparent pixels of another colour amid opaque ones of the page's: whatever is mixed, the page must
// stay as it is.
TEST_F(Images, TransparentPixelsTintNothing) {
  constexpr uint32_t kReversed = OLMEncodingReversed, kLast = OLMEncodingAlphaLast;
  const struct {
    const char* name;
    int32_t family;
    Storage how;
    // In the layout that how describes. With the decode {1, 0, 0, 1} an alpha of 0 means opaque,
    // so the solid pixel there begins with 0.
    Bytes solid, clear;  // a pixel each
    // Left empty except in the palette case, whose pixels are indices: entry 0 is clear and entry
    // 1 has the page's colour.
    Bytes palette = {};  // with alpha
    // A keyed image gets a space without alpha; its clear colour lies within the key range.
    bool isKeyed = false;
  } kCases[] = {
      {"gray", OLMFamilyGray, {16}, {255, 90}, {0, 255}},
      {"gray, alpha last", OLMFamilyGray, {16, kLast}, {90, 255}, {255, 0}},
      {"gray, inverted alpha", OLMFamilyGray, {16, 0, {1, 0, 0, 1}}, {0, 90}, {255, 255}},
      {"RGB", OLMFamilyRGB, {32}, {255, 90, 200, 10}, {0, 0, 0, 255}},
      {"RGB, reversed", OLMFamilyRGB, {32, kReversed}, {10, 200, 90, 255}, {255, 0, 0, 0}},
      {"CMYK", OLMFamilyCMYK, {40}, {255, 90, 200, 10, 7}, {0, 0, 0, 255, 255}},
      {"premultiplied",
       OLMFamilyRGB,
       {32, 0, {}, {}, {}, {0, 0, 0, 0}},
       {255, 90, 200, 10},
       {0, 0, 0, 0}},
      {"palette", OLMFamilyRGB, {8}, {1}, {0}, {0, 0, 0, 255, 255, 90, 200, 10}},
      {"keyed gray", OLMFamilyGray, {8, 0, {}, {250}, {255}}, {90}, {255}, {}, true},
      {"keyed RGB",
       OLMFamilyRGB,
       {24, 0, {}, {250, 0, 250}, {255, 5, 255}},
       {90, 200, 10},
       {255, 0, 255},
       {},
       true},
      {"keyed RGB with a spare byte",
       OLMFamilyRGB,
       {32, kLast, {}, {250, 0, 250}, {255, 5, 255}},
       {90, 200, 10, 33},
       {255, 0, 255, 77},
       {},
       true},
      {"keyed CMYK",
       OLMFamilyCMYK,
       {32, 0, {}, {0, 250, 0, 0}, {0, 255, 0, 0}},
       {90, 200, 10, 7},
       {0, 255, 0, 0},
       {},
       true},
  };
  // Two places reduce, one enlarges, one reduces across but enlarges down, and the last enlarges
  // and slants, so that the different ways of mixing all meet clear pixels.
  const OLMMatrix kPlaces[] = {{0.5f, 0, 0, 0.5f, 0, 0},
                               {0.3f, 0.1f, -0.1f, 0.37f, 4, 0},
                               {2.7f, 0, 0, 3.1f, 0, 0},
                               {0.4f, 0, 0, 1.7f, 0, 0},
                               {1.9f, 0.7f, -0.8f, 2, 9, 0}};
  for (const auto& test : kCases) {
    constexpr int kSide = 24;
    std::mt19937 random(7);
    Bytes pixels;
    for (int i = 0; i < kSide * kSide; ++i)
      std::ranges::copy(random() % 2 ? test.solid : test.clear, std::back_inserter(pixels));
    ZEVContainer* space = Space(test.family, !test.isKeyed);
    if (!test.palette.empty())
      space =
          Keep(OLMNewColorSpaceInterface.NewIndexedColorSpace(space, test.palette.data(), 2, 4, 0));
    ZEVContainer* image = NewImage(space, kSide, kSide, pixels, test.how);
    // The page gets the colour of the solid pixels, which makes both the painted and the skipped
    // parts invisible as long as clear pixels add no colour.
    const std::vector<float> color =
        test.family == OLMFamilyGray ? std::vector{90 / 255.0f}
        : test.family == OLMFamilyRGB
            ? std::vector{90 / 255.0f, 200 / 255.0f, 10 / 255.0f}
            : std::vector{90 / 255.0f, 200 / 255.0f, 10 / 255.0f, 7 / 255.0f};
    const double tolerance =
        test.how.matte.empty() ? 1 : 2;  // few levels are left of a thin colour
    for (const OLMMatrix& place : kPlaces) {
      for (const uint32_t options : {+OLMOptionSmoothImages, +OLMOptionInterpolateImages,
                                     OLMOptionSmoothImages | OLMOptionAntiAliasPaths}) {
        NewPage(test.family, 40, 40);
        SetColor(color);
        FillRect(0, 0, 40, 40);
        // The fill covers the whole page, so one row stands for all of them.
        const Row before = RowOf(17);
        SetOptions(options);
        Paint(image, place, OLMImageInterpolate);
        for (int y = 0; y < 40; ++y)
          ASSERT_THAT(RowOf(y), testing::Pointwise(testing::DoubleNear(tolerance), before))
              << test.name << ", scaled by " << place.a << ", " << place.d << ", options "
              << options << ", row " << y;
      }
    }
  }
}

// The same picture with an alpha, and with a colour that is keyed out; and one that is opaque, with an
// alpha and without.
TEST_F(Images, KeyedAndOpaqueImagesAreSmoothedLikeThoseWithAlpha) {
  constexpr int kSide = 40;
  std::mt19937 random(8);
  Bytes keyed, withAlpha, opaque, opaqueWithAlpha;
  for (int i = 0; i < kSide * kSide; ++i) {
    // The last component is 9, so no random colour can equal the key {0, 0, 255} and vanish by
    // chance.
    const Bytes color = {static_cast<uint8_t>(random()), static_cast<uint8_t>(random()), 9};
    const bool isClear = random() % 3 == 0;
    std::ranges::copy(isClear ? Bytes{0, 0, 255} : color, std::back_inserter(keyed));
    // A clear pixel keeps its random colour after the alpha of 0, while the keyed picture stores
    // blue there. Equal results show that neither colour gets through.
    withAlpha.push_back(isClear ? 0 : 255);
    std::ranges::copy(color, std::back_inserter(withAlpha));
    std::ranges::copy(color, std::back_inserter(opaque));
    opaqueWithAlpha.push_back(255);
    std::ranges::copy(color, std::back_inserter(opaqueWithAlpha));
  }
  uint32_t options = OLMOptionSmoothImages;
  // Reads the options by reference at each call, so the loops below can change them between
  // drawings.
  const auto drawn = [&](bool hasAlpha, const Bytes& pixels, const Storage& how, float scale) {
    NewPage(OLMFamilyRGB, 60, 60, 60);
    SetOptions(options);
    Paint(NewImage(Space(OLMFamilyRGB, hasAlpha), kSide, kSide, pixels, how),
          {scale, 0.1f, 0, scale, 1, 0}, OLMImageInterpolate);
    Row all;
    for (int y = 0; y < 60; ++y) std::ranges::copy(RowOf(y), std::back_inserter(all));
    return all;
  };
  for (const uint32_t edges : {0, +OLMOptionAntiAliasPaths}) {
    // The value of the last round, with antialiased paths, stays in force for the drawings after
    // this loop.
    options = OLMOptionSmoothImages | edges;
    for (const float scale : {0.2f, 0.46f, 0.7f})
      EXPECT_EQ(drawn(false, keyed, {24, 0, {}, {0, 0, 255}, {0, 0, 255}}, scale),
                drawn(true, withAlpha, {32}, scale));
  }
  for (const float scale : {0.2f, 0.46f, 1.5f})
    EXPECT_EQ(drawn(false, opaque, {24}, scale), drawn(true, opaqueWithAlpha, {32}, scale));

  // Clear pixels at the right edge change only what lies beside them.
  constexpr float kScale = 1.5f;
  // Of the 36 columns that stay opaque, the last may mix with the clear ones. The 35 before it
  // span 35 * 1.5 = 52.5 page pixels, so 52 must not change. The image also starts one pixel
  // further right, which leaves some margin.
  constexpr int kClear = 4, kSame = static_cast<int>((kSide - kClear - 1) * kScale);
  const Row whole = drawn(true, opaqueWithAlpha, {32}, kScale);
  // The alpha is the first of a pixel's four bytes.
  for (int i = 0; i < kSide * kSide; ++i)
    if (i % kSide >= kSide - kClear) opaqueWithAlpha[4 * i] = 0;
  const Row cut = drawn(true, opaqueWithAlpha, {32}, kScale);
  EXPECT_NE(cut, whole);
  // A row takes 60 * 3 = 180 bytes, of which the first 3 * 52 = 156 are compared.
  for (size_t row = 0; row < whole.size(); row += whole.size() / 60)
    EXPECT_TRUE(std::equal(&whole[row], &whole[row + 3 * kSame], &cut[row])) << row;
}

TEST_F(Images, APartOfAReducedImageIsThatPartOfTheWhole) {
  std::mt19937 random(4);
  Bytes samples(90 * 90 * 3);
  for (uint8_t& sample : samples) sample = static_cast<uint8_t>(random());
  ZEVContainer* image = NewImage(Space(OLMFamilyRGB), 90, 90, samples, {24});
  const auto drawn = [&](float step) {
    NewPage(OLMFamilyRGB, 36, 20);
    SetOptions(OLMOptionSmoothImages);
    const OLMMatrix matrix = {0.31f, 0.05f, -0.07f, 0.23f, 5, -2};
    draw.SetColorServer(port, OLMNewPaintInterface.NewImageServer(image, &matrix, 0), nullptr, 0);
    // Twelve strips of 3 pixels or a single fill of 36: the samples that a pixel averages must
    // depend on its place in the image, not on where the fill begins.
    for (float x = 0; x < 36; x += step) FillRect(x, 0, x + step, 20);
    return RowOf(11);
  };
  EXPECT_EQ(drawn(3), drawn(36));
}

// A rectangular clip lets images go straight to the page.
TEST_F(Images, ASlantedImageLooksTheSameUnderAnyClip) {
  const auto drawn = [&](bool hasHole) {
    NewPage(OLMFamilyGray, 12, 14);
    SetOptions(OLMOptionAntiAliasPaths | OLMOptionSmoothImages);
    draw.Rect(port, 0, 0, 12, 14);
    // Under the even-odd rule this second rectangle cuts a hole, so the clip is no longer a
    // rectangle. The hole lies in column 0 and the image starts at column 2, so the picture itself
    // can't change.
    if (hasHole) draw.Rect(port, 0, 12, 1, 13);
    draw.EOClip(port);
    Paint(Gray(8, Bytes(64, 0)), {1, 0.25f, 0, 1, 2, 1});  // a corner ends where column 10 begins
    Row pixels;
    for (int y = 0; y < 14; ++y) std::ranges::copy(RowOf(y), std::back_inserter(pixels));
    return pixels;
  };
  EXPECT_EQ(drawn(false), drawn(true));
}

TEST_F(Images, MasksPaintTheColorOfThePort) {
  NewPage(OLMFamilyGray, 4, 3);
  ZEVContainer* bits = Gray(4, {0b01100000}, {1});
  // A stencil paints where the samples are 0, a mask where they are 1: the bits 0110 give "#..#"
  // and ".##.".
  Paint(bits, {1, 0, 0, 1, 0, 0}, OLMImageStencil);
  Paint(bits, {1, 0, 0, 1, 0, 1}, OLMImageMask);
  // Grays work as coverage: the black of the port at 55 / 255 leaves 200 of the white page.
  Paint(Gray(4, {0, 55, 200, 255}), {1, 0, 0, 1, 0, 2}, OLMImageMask);
  EXPECT_EQ(Picture(0), "#..#");
  EXPECT_EQ(Picture(1), ".##.");
  EXPECT_THAT(RowOf(2), ElementsAre(255, 200, 55, 0));

  OLMRasterPortInterface.SetXORMode(port, 1);
  // In XOR mode a nonzero mask sample inverts the page completely, so 200 becomes 55 even where
  // the mask is only 55. Painting a second time brings the first picture back.
  for (const Row& row : {Row{255, 55, 200, 255}, Row{255, 200, 55, 0}}) {
    Paint(Gray(4, {0, 55, 200, 255}), {1, 0, 0, 1, 0, 2}, OLMImageMask);
    EXPECT_EQ(RowOf(2), row);
  }
}

TEST_F(Images, LongRowsOfBitsFromAnyColumnOn) {
  NewPage(OLMFamilyGray, 22, 1);
  // The page shows the bits 5 to 26, so it begins in the middle of the first byte and ends in the
  // middle of the last.
  Paint(Gray(32, {0xFA, 0x1D, 0x83, 0x40}, {1}), {1, 0, 0, 1, -5, 0}, OLMImageMask);
  EXPECT_EQ(Picture(0), ".#....###.##.....##.#.");
}

TEST_F(Images, ASeparationOverprints) {
  // The tint goes to component 1, the second of the four.
  ZEVContainer* magenta =
      Keep(OLMNewColorSpaceInterface.NewSeparation3ColorSpace(Space(OLMFamilyCMYK), 1, 0));
  for (const int overprint : {0, 1}) {
    NewPage(OLMFamilyCMYK, 1, 1, 50);
    draw.SetOverPrint(port, overprint);
    Paint(NewImage(magenta, 1, 1, {200}));
    // Without overprinting the separation clears the other three components; with it they keep the
    // page's 50.
    const int others = overprint ? 50 : 0;
    EXPECT_THAT(RowOf(0), ElementsAre(others, 200, others, others));
  }
}

// The sanitizers watch for reads outside the samples.
TEST_F(Images, NoMatrixLeadsOutsideTheSamples) {
  constexpr float kValues[] = {0,
                               1,
                               -1,
                               0.3f,
                               7,
                               1e-30f,
                               1e30f,
                               -3e9f,
                               40000,
                               std::numeric_limits<float>::infinity(),
                               std::numeric_limits<float>::quiet_NaN()};
  ZEVContainer* images[] = {Gray(9, Bytes(2 * 5, 0x55), {1}),
                            NewImage(Space(OLMFamilyRGB), 3, 2, Bytes(18, 9), {24})};
  NewPage(OLMFamilyRGB, 20, 4);
  std::mt19937 random(5);
  const auto any = [&] {
    // Half of the draws come from the five tame values at the front. With extreme values alone
    // hardly any matrix would lead to samples at all.
    return kValues[random() % 2 ? random() % 5 : random() % std::size(kValues)];
  };
  for (int round = 0; round < 4000; ++round) {
    const OLMMatrix matrix = {any(), any(), any(), any(), any(), any()};
    // Replaces the options instead of adding to them, since one port serves all rounds and options
    // must also go off again.
    draw.PortOptions(port, OLMOptionsSet,
                     random() & (OLMOptionSmoothImages | OLMOptionInterpolateImages));
    draw.SetColorServer(
        port, OLMNewPaintInterface.NewImageServer(images[round % 2], &matrix, random() & 6),
        nullptr, 0);
    // The outcome isn't checked, as a matrix without a usable inverse may be refused or paint
    // nothing.
    FillRect(0, 0, 20, 4);
  }
}

// 100 pixels, each 1e8 wide: the page lies within the 51st.
TEST_F(Images, EdgesMayLieFarBeyondAnyPage) {
  Bytes grays;
  for (uint8_t i = 0; i < 100; ++i) grays.push_back(i);
  // The page's x = 0 falls on 50.5 in the image, the middle of sample 50, whose edges lie 5e7
  // pixels away on both sides.
  const OLMMatrix wide = {1e8f, 0, 0, 100, -50.5e8f, 0};
  for (const uint32_t options : {0, +OLMOptionAntiAliasPaths}) {
    NewPage(OLMFamilyGray, 4, 1);
    draw.PortOptions(port, OLMOptionsAdd, options);
    Succeeds(draw.Image(port, NewImage(Space(OLMFamilyGray), 100, 1, grays), &wide, 0));
    EXPECT_THAT(RowOf(0), testing::Each(50)) << options;
  }
}

// The strips are drawn as docs/hosts.md recommends.
TEST_F(Images, ExtendedStripsMeetAndTheThinnestShows) {
  for (const float turn : {0.0f, 30.0f}) {
    NewPage(OLMFamilyGray, 60, 60);
    SetOptions(OLMOptionExtendImages);
    draw.Translate(port, 30.3f, 30.6f);
    draw.Rotate(port, turn);
    // Fourteen strips of 2.7 reach from -18.9 to 18.9 around the origin. The square checked below
    // lies within 18 of it, so it is covered at either angle, and a gap between strips would show
    // as white.
    for (int strip = -7; strip < 7; ++strip)
      Paint(Gray(4, {0, 0, 0, 0}), {10, 0, 0, 2.7f, -20, 2.7f * static_cast<float>(strip)});
    for (int y = 18; y < 42; ++y)
      for (int x = 18; x < 42; ++x) ASSERT_EQ(At(page, x, y), 0) << x << ", " << y;
    // Unturned, the strip lies between 54.8 and 54.9 and holds no pixel centre, yet pixel row 54
    // must show it.
    Paint(Gray(4, {0, 0, 0, 0}), {10, 0, 0, 0.1f, -20, 24.2f});
    EXPECT_EQ(At(page, turn == 0 ? 30 : 18, turn == 0 ? 54 : 51), 0);
  }
}

// ---- Virtual images ----

// A client whose gray at (x, y) is x + y. It notes what it is asked.
class VirtualImages : public Images {
 protected:
  using Area = std::array<int, 4>;
  // The procs get only the pointer given at creation, which is the fixture itself, so the fixture
  // must outlive the client.
  static VirtualImages& Of(void* data) { return *static_cast<VirtualImages*>(data); }
  static void Dispose(void*) { ++disposed; }

  // Resets the count of disposals, which is shared by the whole class. The procs are lambdas
  // without captures, as they have to become plain function pointers.
  ZEVContainer* NewClient() {
    disposed = 0;
    return OLMNewVirtualImageInterface.NewVirtualImageClient(
        this, [](void* data, const OLMIntRect*) { return ++Of(data).open; },
        [](void* data, const OLMIntRect* area, int32_t exact) {
          return Of(data).GetTile({area->x0, area->y0, area->x1, area->y1}, exact);
        },
        [](void* data) { --Of(data).open; }, Dispose);
  }
  // With a side of 0 the client is asked for just the area that shows, not for tiles of a fixed
  // grid.
  ZEVContainer* NewVirtual(int tileSide) {
    const OLMIntRect bounds = {0, 0, 100, 100};
    return OLMNewVirtualImageInterface.NewVirtualImage(NewClient(), Space(OLMFamilyGray), &bounds,
                                                       8, tileSide, tileSide, 0, nullptr, nullptr,
                                                       nullptr, nullptr);
  }
  ZEVContainer* GetTile(Area area, bool exact) {
    // Tiles may be asked for only between begin and end, and these pairs must not nest.
    EXPECT_EQ(open, 1);
    asked.push_back(area);
    // An inexact request may be answered with another area. The request was counted just above, so
    // the first one takes chosen[0], and once the list runs out its last entry is repeated.
    if (!exact && !chosen.empty()) area = chosen[std::min(asked.size(), chosen.size()) - 1];
    Bytes pixels;
    // With missing rows the buffer ends early while the bounds still promise the full height.
    for (int y = area[1]; y < area[3] - missingRows; ++y)
      for (int x = area[0]; x < area[2]; ++x) pixels.push_back(static_cast<uint8_t>(x + y));
    const OLMIntRect bounds = {area[0], area[1], area[2], area[3]};
    return OLMNewVirtualImageInterface.NewVirtualImageTile(
        NewBuffer(pixels), &bounds, static_cast<uint32_t>(area[2] - area[0]));
  }

  // Collects the requests of all clients of a test; nothing but the test itself clears it.
  std::vector<Area> asked, chosen;
  int open = 0, missingRows = 0;
  static inline int disposed;
};

TEST_F(VirtualImages, ComeTileByTileWithoutSeams) {
  NewPage(OLMFamilyGray, 100, 100, 0);
  SetOptions(OLMOptionAntiAliasPaths);
  Paint(NewVirtual(64));
  // The sides of 100 divide into 64 and the remaining 36, and the tiles come row by row.
  EXPECT_THAT(asked, ElementsAre(Area{0, 0, 64, 64}, Area{64, 0, 100, 64}, Area{0, 64, 64, 100},
                                 Area{64, 64, 100, 100}));
  // Along this diagonal x + y is 99 throughout, across tile borders too, so a seam or a shifted
  // tile shows up.
  for (int i = 0; i < 100; ++i) ASSERT_EQ(At(page, i, 99 - i), 99);
  EXPECT_EQ(open, 0);
  // Nothing holds on to the image after the draw, so the client has been let go by now, exactly
  // once.
  EXPECT_EQ(disposed, 1);
}

TEST_F(VirtualImages, OnlyWhatShowsIsAskedForAndEachFillAsksAgain) {
  NewPage(OLMFamilyGray, 100, 100, 0);
  const OLMMatrix matrix = {1, 0, 0, 1, 10, 0};
  draw.SetColorServer(port, OLMNewPaintInterface.NewImageServer(NewVirtual(0), &matrix, 0), nullptr,
                      0);
  FillRect(20, 5, 30, 6);
  FillRect(70, 80, 71, 81);
  // Lies wholly to the left of the image, which starts at x = 10, so it causes no request.
  FillRect(0, 0, 10, 10);
  // The requests are in image coordinates: the fill from 20 to 30 asks for 10 to 20.
  EXPECT_THAT(asked, ElementsAre(Area{10, 5, 20, 6}, Area{60, 80, 61, 81}));
  EXPECT_EQ(At(page, 20, 5), 15);
  EXPECT_EQ(At(page, 70, 80), 140);
}

TEST_F(VirtualImages, TilesThatOverlapArePaintedOnce) {
  NewPage(OLMFamilyGray, 100, 100, 0);
  // Rows 40 to 59 come twice and rows 90 to 99 never.
  chosen = {{0, 0, 100, 60}, {0, 40, 100, 90}};  // then the last again and again
  draw.SetAlpha(port, 0.5f, 0);
  Paint(NewVirtual(0));
  EXPECT_EQ(At(page, 70, 30), 50);
  // The gray 100 at half alpha over 0 gives 50. Row 50 lies in both tiles, and painting it twice
  // would give 75.
  EXPECT_EQ(At(page, 50, 50), 50);
  EXPECT_EQ(At(page, 5, 95), 0);
}

TEST_F(VirtualImages, ServeAsMasks) {
  NewPage(OLMFamilyGray, 100, 100);
  Paint(NewVirtual(30), {1, 0, 0, 1, 0, 0}, OLMImageStencil);
  EXPECT_EQ(At(page, 0, 0), 0);
  // The sample 95 + 61 = 156 holds back the port's black to that degree, which leaves 156 of the
  // white page.
  EXPECT_EQ(At(page, 95, 61), 156);
}

TEST_F(VirtualImages, ATileWithTooFewPixelsIsAnError) {
  NewPage(OLMFamilyGray, 100, 100);
  missingRows = 1;
  EXPECT_NE(Failure(draw.Image(port, NewVirtual(64), nullptr, 0)), "");
  // The end proc must be called even when a tile is refused.
  EXPECT_EQ(open, 0);
}

// An image that is recorded is asked for all of its tiles, also of those that will never show.
TEST_F(VirtualImages, ARecordedTileWithTooFewPixelsIsAnErrorWhereItShows) {
  NewPage(OLMFamilyGray, 100, 100);
  missingRows = 1;
  // At 200 the image lies beside the page, at 0 upon it.
  for (const float x : {200.0f, 0.0f}) {
    ZEVContainer* stream = nullptr;
    streams.NewPositionableMemoryStream(&stream);
    ZEVContainer* list = Keep(OLMDisplayListPortInterface.NewPort(stream, true, false));
    const OLMMatrix matrix = {1, 0, 0, 1, x, 0};
    // Recording accepts the short tile; the error may come only when the list is played.
    EXPECT_EQ(Failure(draw.Image(list, NewVirtual(64), &matrix, 0)), "");
    OLMDisplayListPortInterface.PlayDisplayList(list, port, nullptr);
    EXPECT_EQ(Failure(draw.GetZEVError(port)) == "", x == 200);
  }
}

// The bounding box of a slanted image reaches further than the image.
TEST_F(VirtualImages, WhatASlantedImageDoesNotShowIsNotAskedFor) {
  NewPage(OLMFamilyGray, 100, 100);
  // The left border runs along x + y = 190 on the page, so the corner at (100, 100) just shows
  // some of the image.
  Paint(NewVirtual(64), {1, 1, -1, 1, 130, 60});
  EXPECT_FALSE(asked.empty());
  asked.clear();
  // Now the border is x + y = 210, past the corner's 200. The box around the image still begins at
  // (50, 60), inside the page, so a test of the box alone would ask in vain.
  Paint(NewVirtual(64), {1, 1, -1, 1, 150, 60});
  EXPECT_THAT(asked, IsEmpty());
  // Drawn as an image, an extended one is asked for no more than a plain one; as the colour of a
  // fill, in the next test, it is.
  Paint(NewVirtual(64), {1, 1, -1, 1, 150, 60}, OLMImageExtend);
  EXPECT_THAT(asked, IsEmpty());
}

// The client isn't asked when only the box around two shapes meets the paint.
TEST_F(VirtualImages, APaintIsAskedForOnlyWhereAShapeMeetsIt) {
  NewPage(OLMFamilyGray, 100, 100);
  // Places the image between 60 and 85 on both axes.
  const OLMMatrix matrix = {0.25f, 0, 0, 0.25f, 60, 60};
  for (const uint32_t flags : {0, +OLMImageExtend}) {
    draw.SetColorServer(port, OLMNewPaintInterface.NewImageServer(NewVirtual(64), &matrix, flags),
                        nullptr, 0);
    // The two squares touch only at the centre. Their common box is the whole page and includes
    // the image, which lies in a quarter that neither covers.
    draw.Rect(port, 0, 50, 50, 100);
    draw.Rect(port, 50, 0, 100, 50);
    Succeeds(draw.Fill(port));
    // The extended paint reaches the squares, so this time the client is asked for its edge
    // pixels.
    EXPECT_EQ(asked.empty(), flags == 0);
  }
  // The extended round has left its requests in the list.
  asked.clear();
  draw.SetColorServer(port, OLMNewPaintInterface.NewImageServer(NewVirtual(64), &matrix, 0),
                      nullptr, 0);
  FillRect(75, 75, 100, 100);
  EXPECT_FALSE(asked.empty());
}

TEST_F(VirtualImages, AnybodyCanDriveAClient) {
  ZEVContainer* image = Keep(NewVirtual(0));
  EXPECT_TRUE(OLMImageInterface.IsVirtual(image));
  EXPECT_FALSE(OLMImageInterface.PeekBaseAddr(image));
  ZEVContainer* client = OLMImageInterface.GetVirtualImage(image);
  const _t_OLMVirtualImageInterface& procs = OLMVirtualImageInterface;
  EXPECT_EQ(procs.GetClient(client, Dispose), this);
  // The dispose proc serves as proof of kind: the client's data is handed out only to a caller who
  // names the same proc.
  EXPECT_EQ(procs.GetClient(client, nullptr), nullptr);

  const OLMIntRect area = {1, 2, 4, 3};
  // The 1 is what the client's own begin proc returned, its count of open sessions.
  EXPECT_EQ(procs.Begin(client, &area), 1);
  ZEVContainer* tile = Keep(procs.GetTile(client, &area, 1));
  procs.End(client);
  EXPECT_EQ(procs.GetBounds(tile)->x1, 4);
  EXPECT_EQ(procs.GetByteWidth(tile), 3u);
  // The tile holds the very buffer that the client made, not a copy.
  EXPECT_EQ(procs.GetBuffer(tile), heldBuffers.back());
}

}  // namespace
