// Pages with few levels: on average they show the colour that was asked for.

#include <numeric>

#include "test_canvas.h"

namespace {

// Each test makes a page with one of the two makers, draws on it through the port and reads levels
// back with Pixel16 or Entry. A maker replaces both page and port, so colours and options have to
// be set after it.
class FewLevels : public Canvas {
 protected:
  static constexpr int kSide = 16;

  // Makes a white page with 5 bits for each component.
  void New16BitPage() {
    page = NewImage(Space(OLMFamilyRGB), kSide, kSide, Bytes(2 * kSide * kSide, 255),
                    {.bits = 16, .encoding = OLMEncodingReversed});
    port = NewPort(page);
  }
  // Makes a page with a palette, of four or eight bits a pixel. Every pixel is entry 0.
  void NewPalettePage(const Bytes& colors, int bits) {
    // A colour is three bytes, so 12 bytes make a palette of 4 entries.
    ZEVContainer* space = Keep(OLMNewColorSpaceInterface.NewIndexedColorSpace(
        Space(OLMFamilyRGB), colors.data(), static_cast<int32_t>(colors.size() / 3), 3, 0));
    page = NewImage(space, kSide, kSide, Bytes(static_cast<size_t>(kSide * kSide * bits / 8)),
                    {.bits = bits});
    port = NewPort(page);
  }
  // The low byte comes first, as the page's reversed encoding has it: the bytes 0x00 0x7C are
  // 0x7C00, full red.
  int Pixel16(int x, int y) { return At(page, 2 * x, y) | At(page, 2 * x + 1, y) << 8; }
  int Entry(int x, int y, int bits) {
    // With four bits the left pixel of a pair is the high half of its byte: x = 4 takes byte 2
    // shifted by 4, x = 5 the same byte unshifted.
    return bits == 8 ? At(page, x, y) : At(page, x / 2, y) >> (x % 2 ? 0 : 4) & 15;
  }
};

// This includes shapes as narrow as a pixel, of which text and thin lines are made.
TEST_F(FewLevels, ColorsOf16BitsAreRightOnAverage) {
  // On a scale of 31 the first two reds are 4.25 and 12.16. A solid fill of the nearest level
  // would miss them by more than the tolerance of 0.13.
  for (const float red : {35 / 255.0f, 100 / 255.0f, 0.9f}) {
    for (const int width : {1, 2, 3, kSide}) {
      New16BitPage();
      SetColor({red, 0, 0});
      // The strips meet without gaps. With a width of 3 the last one starts at 15 and is cut to
      // end at 16.
      for (int x = 0; x < kSide; x += width)
        FillRect(static_cast<float>(x), 0, static_cast<float>(std::min(x + width, kSide)), kSide);
      int sum = 0;
      // The shift leaves red. A pixel that was missed would still be white and count as 63, far
      // above any level of red.
      for (int i = 0; i < kSide * kSide; ++i) sum += Pixel16(i % kSide, i / kSide) >> 10;
      EXPECT_NEAR(sum / double{kSide * kSide}, red * 31, 0.13) << red << ' ' << width;
    }
  }
}

TEST_F(FewLevels, SoftEdgesOfGrayOnWhiteAreEven) {
  for (const float gray : {0.0f, 0.3f}) {
    for (const float left : {0.25f, 0.5f, 0.75f}) {
      New16BitPage();
      draw.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
      SetColor({gray, gray, gray});
      FillRect(left, 0, 8, kSide);
      // Every row must have the same value in column 0, so the partly covered edge may not be
      // dithered.
      for (int y = 1; y < kSide; ++y) EXPECT_EQ(Pixel16(0, y), Pixel16(0, 0)) << left;
      // The edge pixel is covered by 1 - left. With left 0.25 and gray 0.3 that is 31 * (0.25 +
      // 0.225) = 14.7.
      EXPECT_NEAR(Pixel16(0, 0) & 31, 31 * (left + gray * (1 - left)), 1);
    }
  }
}

// Some standard colours, then a cube of six levels: no step of the cube is the gray of 128.
TEST_F(FewLevels, ColorsThatAPaletteHasAreSolid) {
  Bytes colors = {0,   0,   0, 128, 0, 0,   0,   128, 0,   128, 128, 0,   0,  0,
                  128, 128, 0, 128, 0, 128, 128, 128, 128, 128, 192, 192, 192};
  // The cube follows the nine colours above, so entry 30 is i = 21, with the levels 0, 3, 3 and
  // the colour 0, 153, 153.
  for (int i = 0; i < 216; ++i)
    for (const int level : {i / 36, i / 6 % 6, i % 6})
      colors.push_back(static_cast<uint8_t>(51 * level));
  for (const size_t entry : {3u, 7u, 8u, 11u, 30u}) {
    const uint8_t* color = &colors[3 * entry];
    NewPalettePage(colors, 8);
    SetColor({color[0] / 255.0f, color[1] / 255.0f, color[2] / 255.0f});
    FillRect(0, 0, kSide, kSide / 2);
    // The unit square moves down to row 8, just below the fill, so the image covers the single
    // pixel (0, 8).
    const OLMMatrix below = {1, 0, 0, 1, 0, kSide / 2};
    Succeeds(draw.Image(
        port, NewImage(Space(OLMFamilyRGB), 1, 1, {color[0], color[1], color[2]}, {.bits = 24}),
        &below, 0));
    EXPECT_THAT(RowOf(2), testing::Each(entry));
    EXPECT_EQ(Entry(0, kSide / 2, 8), static_cast<int>(entry));
  }
}

// This holds for fills and for images, on average.
TEST_F(FewLevels, PalettesOfGraysShowTheTonesOfAGrayPage) {
  for (const Bytes& color : {Bytes{0, 255, 0}, {255, 255, 0}, {200, 10, 60}, {77, 77, 77}}) {
    NewPage(OLMFamilyGray, kSide, kSide);
    SetColor({color[0] / 255.0f, color[1] / 255.0f, color[2] / 255.0f});
    FillRect(0, 0, kSide, kSide);
    const int tone = At(page, 0, 0);
    for (const auto& [grays, bits] : {std::pair{2, 4}, {2, 8}, {16, 4}, {16, 8}, {256, 8}}) {
      // The step is 255, 17 or 1. Entry 0 is white and the last entry black, as 255 - 15 * 17 = 0.
      const int step = 255 / (grays - 1);
      Bytes palette;
      for (int i = 0; i < grays; ++i)
        palette.insert(palette.end(), 3, static_cast<uint8_t>(255 - i * step));
      NewPalettePage(palette, bits);
      const auto average = [&, bits = bits] {
        int sum = 0;
        for (int i = 0; i < kSide * kSide; ++i) sum += Entry(i % kSide, i / kSide, bits);
        // This undoes the order of the palette: if entry 7 of 16 were everywhere, the tone would
        // be 255 - 17 * 7 = 136.
        return 255 - step * sum / double{kSide * kSide};
      };
      SetColor({color[0] / 255.0f, color[1] / 255.0f, color[2] / 255.0f});
      FillRect(0, 0, kSide, kSide);
      EXPECT_NEAR(average(), tone, 1 + step / 16.0) << grays << ' ' << bits;
      // The image's one pixel is stretched over the page and replaces the fill, so the second
      // average is of the image alone.
      const OLMMatrix matrix = {kSide, 0, 0, kSide, 0, 0};
      Succeeds(
          draw.Image(port, NewImage(Space(OLMFamilyRGB), 1, 1, color, {.bits = 24}), &matrix, 0));
      EXPECT_NEAR(average(), tone, 1 + step / 16.0) << grays << ' ' << bits;
    }
  }
}

// Where the palette has few grays a fill is dithered as an image is.
TEST_F(FewLevels, GraysOfAPaletteAreRightOnAverage) {
  const Bytes blackAndWhite = {0, 0, 0, 255, 255, 255};
  const Bytes withColors = {0, 0, 0, 255, 255, 255, 255, 0, 0, 0, 0, 255};
  const Bytes withGrays = {0, 0, 0, 255, 255, 255, 64, 64, 64, 128, 128, 128, 192, 192, 192};
  for (const Bytes& colors : {blackAndWhite, withColors, withGrays}) {
    for (const float gray : {0.0f, 0.2f, 0.4f, 0.5f, 0.7f, 1.0f}) {
      NewPalettePage(colors, 4);
      SetColor({gray});
      FillRect(0, 0, kSide, kSide);
      double sum = 0;
      // The first component stands for the gray. A red pixel would count as 255 and a blue one as
      // 0.
      for (int i = 0; i < kSide * kSide; ++i)
        sum += colors[static_cast<size_t>(3 * Entry(i % kSide, i / kSide, 4))];
      EXPECT_NEAR(sum / (kSide * kSide), 255 * gray, 12) << colors.size() << ' ' << gray;
    }
  }
  for (const float gray : {0.1f, 0.5f, 0.6f}) {  // the same entries as for an image
    NewPalettePage(withColors, 8);
    SetColor({gray});
    FillRect(0, 0, kSide, kSide);
    // These count how often each of the four entries occurs, whatever its place, so only the
    // proportions are compared.
    std::array<int, 4> filled{}, shown{};
    for (int i = 0; i < kSide * kSide; ++i) ++filled[Entry(i % kSide, i / kSide, 8)];
    ZEVContainer* image = NewImage(Space(OLMFamilyGray), kSide, kSide,
                                   Bytes(kSide * kSide, static_cast<uint8_t>(gray * 255 + 0.5f)));
    Succeeds(draw.Image(port, image, nullptr, 0));
    for (int i = 0; i < kSide * kSide; ++i) ++shown[Entry(i % kSide, i / kSide, 8)];
    EXPECT_EQ(filled, shown) << gray;
  }
}

}  // namespace
