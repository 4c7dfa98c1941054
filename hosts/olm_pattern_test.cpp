// Patterns, soft masks and EPS graphics, and paints rendered in bands.

#include <cmath>

#include "test_graphics_manager.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Tests record a cell with NewCell and Fill, wrap it with NewPattern, paint it with Page and read
// the result with Picture or At. Page leaves its port in `port`, where a test can still ask for
// errors or go on painting.
class Patterns : public GraphicsManager {
 protected:
  Patterns() { Start(); }

  // A cell is a port that records into a memory stream. It stays open, so a test can add to it
  // after a pattern has been made from it.
  ZEVContainer* NewCell() {
    ZEVContainer* stream = nullptr;
    streams.NewPositionableMemoryStream(&stream);
    return Keep(OLMDisplayListPortInterface.NewPort(stream, false, false));
  }
  // The colour remains set on the port, so a later Fill without a gray paints with it again.
  void Fill(ZEVContainer* port, float gray, OLMRect rect) {
    p.SetColorServer(port, paints.NewConstantServer(NewSpace(OLMFamilyGray), &gray), nullptr, 0);
    Fill(port, rect);
  }
  // This one paints with whatever the port has at the time: a pattern, a mask's fill or no colour
  // set at all. Errors are dropped here, so tests that care ask GetError.
  void Fill(ZEVContainer* port, OLMRect rect) {
    p.Rect(port, rect.x0, rect.y0, rect.x1, rect.y1);
    errors.Release(p.Fill(port));
  }
  // Zero steps, as in `{}`, give a single tile that isn't repeated.
  ZEVContainer* NewPattern(ZEVContainer* cell, OLMRect bounds, OLMPoint steps,
                           OLMMatrix matrix = {1, 0, 0, 1, 0, 0}, uint32_t flags = 0) {
    return Keep(
        paints.NewPatternServer(cell, &matrix, &bounds, &steps, nullptr, nullptr, 0, flags));
  }
  // Makes a white page and fills it with the paint.
  ZEVContainer* Page(ZEVContainer* paint, int width, int height, uint32_t options = 0) {
    ZEVContainer* page = NewGrayImage(width, height);
    port = NewPort(page);
    p.PortOptions(port, OLMOptionsAdd, options);
    p.SetColorServer(port, paint, nullptr, 0);
    // The fresh port has no clip of its own yet, so filling the clip paints the whole page without
    // a path.
    errors.Release(p.FillClip(port));
    return page;
  }
  // The pixels as text: '#' for black, '.' for white, else the first hexadecimal digit.
  std::string Picture(ZEVContainer* image) {
    const OLMIntRect& bounds = *OLMImageInterface.GetBounds(image);
    std::string picture;
    for (int y = 0; y < bounds.y1; ++y) {
      if (y > 0) picture += '/';
      // Sixteen levels share a character: 0 to 15 give '#', 128 gives '8' and 240 to 255 give '.'.
      // Two pictures can therefore be equal though pixels differ slightly. Counting starts at 0,
      // so the image must begin at the origin.
      for (int x = 0; x < bounds.x1; ++x) picture += "#123456789abcde."[At(image, x, y) / 16];
    }
    return picture;
  }

  _t_OLMPortInterface& p = OLMPortInterface;
  _t_OLMNewPaintInterface& paints = OLMNewPaintInterface;
  ZEVContainer* port = nullptr;  // of the latest page
};

// This holds for steps of either sign, with and without anti-aliasing.
TEST_F(Patterns, LaterTilesCoverEarlierOnes) {
  ZEVContainer* cell = NewCell();
  // Tiles are 3 wide but step by 2. Column 2 of one tile lies under the black column 0 of the
  // next, which must win, so rows read "#8#8#8". In the same way row 2 with its lighter gray lies
  // under the next tile's row 0 and must not show as 'b'.
  Fill(cell, 0, {0, 0, 1, 3});
  Fill(cell, 0.5f, {1, 0, 3, 3});
  Fill(cell, 0.75f, {1, 2, 3, 3});
  for (const uint32_t options : {0u, uint32_t{OLMOptionAntiAliasPaths}}) {
    // Negative steps describe the same grid of tiles, so they must not reverse which tile lies on
    // top.
    for (const float sign : {1.f, -1.f}) {
      const auto picture = [&](const OLMMatrix& matrix) {
        return Picture(
            Page(NewPattern(cell, {0, 0, 3, 3}, {2 * sign, 2 * sign}, matrix), 6, 4, options));
      };
      EXPECT_EQ(picture({1, 0, 0, 1, 0, 0}), "#8#8#8/#8#8#8/#8#8#8/#8#8#8") << options;
      // Mirrored about x = 6, the cell's black column 0 falls on pixel 5, so the rows now end in
      // '#'.
      EXPECT_EQ(picture({-1, 0, 0, 1, 6, 0}), "8#8#8#/8#8#8#/8#8#8#/8#8#8#") << options;
      EXPECT_EQ(picture({1, 0, 0, -1, 0, 4}), "#8#8#8/#8#8#8/#8#8#8/#8#8#8") << options;
    }
  }
}

// A page that is turned by 90 degrees shows the same, turned; and one that is all but upright does, too.
TEST_F(Patterns, TilesOverlapAlikeHoweverTheyAreTurned) {
  constexpr int kSide = 40;
  for (const float alpha : {1.0f, 0.5f}) {
    ZEVContainer* cell = NewCell();
    p.SetAlpha(cell, alpha, 0);
    Fill(cell, 0, {0, 0, 10, 4});
    Fill(cell, 0.6f, {0, 4, 4, 10});
    Fill(cell, 0.3f, {4, 4, 10, 10});
    for (const uint32_t options : {0u, uint32_t{OLMOptionAntiAliasPaths}}) {
      // The cell is 10 by 10 and the steps are 6 and 8, so neighbours overlap by 4 in one
      // direction and by 2 in the other.
      const auto page = [&](const OLMMatrix& matrix) {
        return Page(NewPattern(cell, {0, 0, 10, 10}, {6, 8}, matrix), kSide, kSide, options);
      };
      ZEVContainer* upright = page({1, 0, 0, 1, 0, 0});
      // This matrix takes (x, y) to (40 - y, x), so the pixel in column x and row y moves to
      // column 39 - y and row x, where the comparison below looks for it.
      ZEVContainer* turned = page({0, 1, -1, 0, kSide, 0});
      // Across 40 pixels this slope shifts a point by only 0.004 of a pixel, yet the matrix no
      // longer counts as upright.
      ZEVContainer* slanted = page({1, 0.0001f, -0.0001f, 1, 0, 0});
      // The outermost pixels are left out, because the check below reads the eight neighbours of
      // each pixel.
      for (int y = 1; y < kSide - 1; ++y)
        for (int x = 1; x < kSide - 1; ++x) {
          ASSERT_EQ(At(turned, kSide - 1 - y, x), At(upright, x, y)) << options << x << ' ' << y;
          if (alpha < 1) continue;    // where shapes meet in the cell, both darken a pixel
          int least = 255, most = 0;  // a slanted one touches those beside it
          for (int i = 0; i < 9; ++i) {
            // The index runs over a 3 by 3 block: i % 3 picks the column and i / 3 the row around
            // the pixel.
            const int near = At(upright, x - 1 + i % 3, y - 1 + i / 3);
            least = std::min(least, near);
            most = std::max(most, near);
          }
          ASSERT_GE(At(slanted, x, y), least - 2) << alpha << options << ' ' << x << ' ' << y;
          ASSERT_LE(At(slanted, x, y), most + 2) << alpha << options << ' ' << x << ' ' << y;
        }
    }
  }
}

// Tiles that are twice as wide as their steps overlap: two lie over every point.
TEST_F(Patterns, TranslucentTilesHaveOneToneWhereverTheyOverlap) {
  ZEVContainer* cell = NewCell();
  p.SetAlpha(cell, 0.5f, 0);
  Fill(cell, 0, {0, 0, 20, 10});
  for (const uint32_t options : {0u, uint32_t{OLMOptionAntiAliasPaths}})
    for (const float scale : {0.9f, 1.0f, 9.0f})
      for (const float slope : {0.0f, 0.001f, 0.6f}) {
        ZEVContainer* page =
            Page(NewPattern(cell, {0, 0, 20, 10}, {10, 10},
                            {scale, slope * scale, -slope * scale, scale, 0.3f, 0.6f}),
                 60, 60, options);
        // Two layers of half-transparent black leave a quarter of the white page: 255 * 0.5 * 0.5
        // is about 64. A missed or doubled tile would give about 128 or 32.
        for (int i = 0; i < 60 * 60; ++i)
          ASSERT_NEAR(At(page, i % 60, i / 60), 64, 2)
              << options << scale << ' ' << slope << ' ' << i % 60 << ' ' << i / 60;
      }
}

TEST_F(Patterns, ImagesMeetAtEveryZoomAndAngle) {
  ZEVContainer* image = NewGrayImage(10, 7);
  // Both the image and the expected page are wholly black, so a gap between tiles shows as a pixel
  // above 0, however faint.
  OLMImageInterface.InitBuffer(image, 0);
  ZEVContainer* cell = NewCell();
  errors.Release(p.Image(cell, image, nullptr, 0));
  for (const uint32_t options : {0u, uint32_t{OLMOptionAntiAliasPaths}})
    for (float zoom = 0.5f; zoom < 4; zoom += 0.13f)
      for (const float slope : {0.0f, 0.01f, 0.7f}) {
        ZEVContainer* page = Page(NewPattern(cell, {0, 0, 10, 7}, {10, 7},
                                             {zoom, slope * zoom, -slope * zoom, zoom, 0.3f, 0.6f}),
                                  60, 60, options);
        for (int i = 0; i < 60 * 60; ++i)
          ASSERT_EQ(At(page, i % 60, i / 60), 0) << zoom << ' ' << slope << ' ' << options;
      }
}

// The outermost pixels of the images are black, and have to stay black where slanted tiles meet.
TEST_F(Patterns, TurnedImagesKeepTheirEdges) {
  constexpr int kTile = 10, kSide = 100;
  ZEVContainer* image = NewGrayImage(kTile, kTile);
  Fill(NewPort(image), {0, 0, kTile, kTile});
  // White fills all but the outermost pixel on each side, which leaves a black frame one pixel
  // wide.
  Fill(NewPort(image), 1, {1, 1, kTile - 1, kTile - 1});
  ZEVContainer* cell = NewCell();
  errors.Release(p.Image(cell, image, nullptr, 0));
  for (const float zoom : {1.1f, 1.2f})
    for (float angle = 0.1f; angle < 3; angle += 0.1f) {
      // These are the cosine and sine times the zoom, so the matrix {a, b, -b, a} turns and
      // enlarges the tiles without distorting them.
      const float a = zoom * std::cos(angle), b = zoom * std::sin(angle);
      ZEVContainer* page =
          Page(NewPattern(cell, {0, 0, kTile, kTile}, {kTile, kTile}, {a, b, -b, a, 0, 0}), kSide,
               kSide, OLMOptionAntiAliasPaths);
      int light = 0;
      for (int i = 0; i < kSide * kSide; ++i) {
        const float x = float(i % kSide) + 0.5f, y = float(i / kSide) + 0.5f;
        // The inverse of the matrix takes the pixel's centre back to the cell's x, and the
        // division by kTile turns that into a tile number. Whole numbers are the lines where two
        // tiles meet.
        const float tile = (x * a + y * b) / (zoom * zoom * kTile);
        // The distance to the nearest such line, in pixels of the page: at tile 2.02 and zoom 1.1
        // it is 0.02 * 10 * 1.1 = 0.22, which is near enough to be checked.
        const float pixels =
            std::abs(tile - std::round(tile)) * kTile * zoom;  // from where two meet
        // Frames of two tiles meet here, so black reaches about a pixel to either side and nothing
        // light may appear this close.
        light += pixels < 0.3f && At(page, i % kSide, i / kSide) > 64;
      }
      EXPECT_EQ(light, 0) << zoom << ' ' << angle;
    }
}

// Tiles may be longer than any page, and the page may lie at the end of the device space.
TEST_F(Patterns, TilesAslantAreDrawnWhereTheyShow) {
  // A page of 60 by 60 pixels in the upper right corner, with coordinates up to 16383 in size.
  const OLMIntRect farthest = {16383 - 60, -16383, 16383, -16383 + 60};
  for (const float length : {1000.f, 20000.f}) {
    ZEVContainer* cell = NewCell();
    Fill(cell, 0, {0, 0, length, 20});
    for (const bool isFar : {false, true}) {
      ZEVContainer* page =
          isFar ? Keep(OLMNewImageInterface.NewAlloc(NewSpace(OLMFamilyGray), &farthest, 8, 0, 0,
                                                     nullptr, nullptr, nullptr, nullptr))
                : NewGrayImage(60, 60);
      const int left = isFar ? farthest.x0 : 0, top = isFar ? farthest.y0 : 0;
      OLMImageInterface.InitBuffer(page, 255);
      port = NewPort(page);
      p.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
      // The origin moves to the page's corner, so the pattern and the group lie the same way on
      // the near page and the far one.
      p.Translate(port, float(left), float(top));
      p.SetColorServer(
          port, NewPattern(cell, {0, 0, length, 20}, {1000, 25}, {0.8f, 0.6f, -0.6f, 0.8f, 0, 0}),
          nullptr, 0);
      // The group is far larger than the page, so the tiles have to be limited to what can be seen
      // of it.
      const OLMRect around = {-300, -300, 300, 300};
      p.StartTransparencyGroup(port, &around, nullptr, 1, 0);
      EXPECT_FALSE(p.FillClip(port)) << length << isFar;
      EXPECT_FALSE(p.EndTransparencyGroup(port)) << length << isFar;
      const auto* pixels = static_cast<const uint8_t*>(OLMImageInterface.PeekBaseAddr(page));
      int sum = 0;
      // The pixels are read by their offset from the base address, because the far page doesn't
      // begin at coordinate 0.
      for (int y = 0; y < 60; ++y)
        for (int x = 0; x < 60; ++x) sum += pixels[y * OLMImageInterface.GetByteWidth(page) + x];
      // The black strip takes 20 of the 25 units between rows, so a fifth stays white and the mean
      // is about 51. Tiles of length 20000 overlap along the strip, where opaque black changes
      // nothing.
      EXPECT_NEAR(sum / 3600, 255 / 5, 8) << length << isFar;
    }
  }
}

TEST_F(Patterns, TilesLieWhereStepsAndMatrixPutThem) {
  ZEVContainer* cell = NewCell();
  Fill(cell, 0, {0, 0, 9, 1});  // wider than the cell
  Fill(cell, 0.5f, {0, 1, 1, 2});
  // In the second case 301 and -299 both leave 1 when counted in threes, so the tiles begin at
  // column 1 and row 1. In the third a zero step leaves a single tile at (4, 1). The fifth matrix
  // swaps the axes, so the step of 3 runs down and that of 4 across. The last one is flat and
  // paints nothing.
  const struct {
    OLMPoint steps;
    OLMMatrix matrix;
    const char* picture;
  } kCases[] = {
      {{3, 3}, {1, 0, 0, 1, 0, 0}, "##.##.#/8..8..8/......./##.##.#"},
      {{-3, -3}, {1, 0, 0, 1, 301, -299}, "......./.##.##./.8..8../......."},
      {{3, 0}, {1, 0, 0, 1, 4, 1}, "......./....##./....8../......."},
      {{2.5f, 1}, {1, 0, 0, 1, 0, 0}, "#######/#######/#######/#######"},
      {{3, 4}, {0, 1, 1, 0, 0, 0}, "#8..#8./#...#../......./#8..#8."},
      {{3, 3}, {1, 0, 0, 0, 0, 0}, "......./......./......./......."},
  };
  for (const auto& c : kCases)
    EXPECT_EQ(Picture(Page(NewPattern(cell, {0, 0, 2, 2}, c.steps, c.matrix), 7, 4)), c.picture);
  // Even the flat matrix must pass without a report.
  EXPECT_THAT(reports, IsEmpty());

  const OLMRect bounds = {0, 0, 10, 10};
  const OLMPoint dense = {2, 2};
  // Tiles of 10 by 10 with steps of 2 would lie 25 deep over each point, and no pattern is made
  // from them.
  EXPECT_FALSE(paints.NewPatternServer(cell, nullptr, &bounds, &dense, nullptr, nullptr, 0, 0));
  const OLMRect thin = {0, 0, 1e8f, 1e-30f};
  const OLMPoint far = {273, 3e38f};
  EXPECT_FALSE(paints.NewPatternServer(cell, nullptr, &thin, &far, nullptr, nullptr, 0, 0));
  // This time `port` is that of a page rather than a recorded cell, and there are no steps either.
  EXPECT_FALSE(paints.NewPatternServer(port, nullptr, &bounds, nullptr, nullptr, nullptr, 0, 0));
}

// Without anti-aliasing, a gap or overlap that is narrower than a pixel shows where it covers the
// centre of a pixel.
TEST_F(Patterns, NarrowGapsAndOverlapsHaveTheirTone) {
  constexpr int kSide = 80;
  ZEVContainer* cell = NewCell();
  p.SetAlpha(cell, 0.5f, 0);
  Fill(cell, 0, {0, 0, 10, 8});
  const OLMPoint steps = {11, 7.2f};
  // Counts the tiles over a place along one axis. With size 8 and step 7.2, place 7.5 gives 1 -
  // (-1) = 2, an overlap; with size 10 and step 11, place 10.5 gives 0 - 0 = 0, a gap.
  const auto tiles = [](float place, float size, float step) {
    return std::floor(place / step) - std::floor((place - size) / step);
  };
  for (const OLMMatrix& m :
       {OLMMatrix{0.5f, 0, 0, 0.5f, 3.13f, 9.33f}, OLMMatrix{0.87f, 0, 0, 0.61f, 0.3f, 0.6f},
        OLMMatrix{-0.63f, 0, 0, 0.7f, 40.2f, 7.7f},
        OLMMatrix{0, 0.71f, -0.83f, 0, 33.33f, 2.43f}}) {
    ZEVContainer* page = Page(NewPattern(cell, {0, 0, 10, 8}, steps, m), kSide, kSide);
    int different = 0;
    for (int i = 0; i < kSide * kSide; ++i) {
      // The pixel's centre, taken relative to the matrix's offset. Dividing by the determinant
      // below completes the inverse, which works for the mirrored and the turned matrix as well.
      const float x = float(i % kSide) + 0.5f - m.tx, y = float(i / kSide) + 0.5f - m.ty;
      const float area = m.a * m.d - m.b * m.c;
      const float count = tiles((x * m.d - y * m.c) / area, 10, steps.x) *
                          tiles((y * m.a - x * m.b) / area, 8, steps.y);
      // Each layer halves what is below it, so no tile gives 255, one about 128 and two about 64.
      different += std::abs(At(page, i % kSide, i / kSide) - 255 * std::pow(0.5f, count)) > 2;
    }
    EXPECT_EQ(different, 0) << m.a << ' ' << m.b;
  }
}

// A large fill repeats one drawn cell; for a small one the tiles are drawn in place, unless the
// cell is kept.
TEST_F(Patterns, SmallAndLargeFillsAgree) {
  ZEVContainer* cell = NewCell();
  Fill(cell, 0.25f, {0, 0, 20, 20});
  Fill(cell, 0.75f, {3, 2, 11, 17});
  ZEVContainer* plain = NewCell();
  p.SetAlpha(plain, 0.5f, 0);
  Fill(plain, 0.25f, {0, 0, 20, 20});
  // The first two have gaps of 2 and 1 units, at a scale of 5: one upright, the other turned by a
  // 3-4-5 matrix.
  for (ZEVContainer* pattern :
       {NewPattern(cell, {0, 0, 20, 20}, {22, 21}, {5, 0, 0, 5, 7, 3}),
        NewPattern(cell, {0, 0, 20, 20}, {22, 21}, {4, 3, -3, 4, 0, 0}),
        // Steps half a pixel longer and shorter than the cell.
        NewPattern(plain, {0, 0, 20, 20}, {20.1f, 19.9f}, {5, 0, 0, 5, 7, 3})}) {
    ZEVContainer *whole = Page(pattern, 240, 240), *pieces = NewGrayImage(240, 240);
    // With no bytes for the cache and with a megabyte, so that the same pieces are painted without
    // and with room for a kept cell.
    for (const uint32_t cacheBytes : {0, 1 << 20}) {
      OLMImageInterface.InitBuffer(pieces, 255);
      port = NewPort(pieces);
      OLMRasterPortInterface.SetPatternCache(port, cacheBytes, 0, 1);
      p.SetColorServer(port, pattern, nullptr, 0);
      // The page is painted again as 64 squares of 30 pixels, whose borders don't follow the
      // tiles.
      for (float y = 0; y < 240; y += 30)
        for (float x = 0; x < 240; x += 30) Fill(port, {x, y, x + 30, y + 30});
      // The pictures compare the first hexadecimal digit only, so shades within the same sixteenth
      // count as equal.
      EXPECT_EQ(Picture(pieces), Picture(whole));
    }
  }
}

// This holds for any number of shapes that overlap in the cell.
TEST_F(Patterns, AntiAliasedTilesHaveNoSeams) {
  // The last shape decides the tone where shapes are opaque, but each one beneath it could leave a
  // trace along the seams.
  for (const std::vector<float>& grays : {std::vector{0.f}, {0.f, 1.f}, {1.f, 0.f, 0.6f}})
    for (const float alpha : {1.0f, 0.5f}) {
      ZEVContainer* cell = NewCell();
      p.SetAlpha(cell, alpha, 0);
      float tone = 255;
      for (const float gray : grays) {
        Fill(cell, gray, {0, 0, 10, 10});
        p.NewPath(cell);
        // The expected tone is worked out as each shape is laid over the last. For grays 1, 0 and
        // 0.6 at half alpha it goes 255, 255, 127.5 and then 140.25.
        tone += alpha * (gray * 255 - tone);
      }
      for (const OLMMatrix& matrix :
           {OLMMatrix{1.37f, 0, 0, 0.93f, 0.3f, 0.6f}, OLMMatrix{1.1f, 0.7f, -0.7f, 1.1f, 0, 0},
            OLMMatrix{1.85f, -0.08f, 0.18f, 4.3f, 0.3f, 0.6f},
            OLMMatrix{9, 7, -7, 9, 0, 0}}) {  // large tiles
        ZEVContainer* page = Page(NewPattern(cell, {0, 0, 10, 10}, {10, 10}, matrix), 290, 290,
                                  OLMOptionAntiAliasPaths);
        float worst = 0;
        // The greatest deviation over the whole page counts, because a seam may be a single line
        // of pixels that a mean would hide.
        for (int i = 0; i < 290 * 290; ++i)
          worst = std::max(worst, std::abs(float(At(page, i % 290, i / 290)) - tone));
        EXPECT_LE(worst, 2) << matrix.b << ' ' << grays.size() << ' ' << alpha;
      }
    }
}

// The tip of a second translucent shape touches the edge, where pixels are barely covered.
TEST_F(Patterns, TurnedTilesHaveNoSpecksAtTheirEdges) {
  ZEVContainer* cell = NewCell();
  p.SetAlpha(cell, 0.5f, 0);
  Fill(cell, 0, {0, 0, 10, 10});
  const float white = 1;
  // The second paint is white at the same half alpha, so where the star lies it can only lighten
  // the gray.
  p.SetColorServer(cell, paints.NewConstantServer(NewSpace(OLMFamilyGray), &white), nullptr, 0);
  for (int i = 0; i < 10; ++i) {  // a star
    // Radii of 5 and 2 alternate over ten points. The first, at angle 0, is (5, 0), so that tip
    // just touches the upper edge of the cell.
    const double radius = i % 2 ? 2 : 5, angle = M_PI * i / 5;
    const auto x = static_cast<float>(5 + radius * std::sin(angle)),
               y = static_cast<float>(5 - radius * std::cos(angle));
    i ? p.LineTo(cell, x, y) : p.MoveTo(cell, x, y);
  }
  errors.Release(p.Fill(cell));
  ZEVContainer* page =
      Page(NewPattern(cell, {0, 0, 10, 10}, {10, 10}, {0.8f, 0.6f, -0.6f, 0.8f, 0, 0}), 60, 60,
           OLMOptionAntiAliasPaths);
  int darkest = 255;
  for (int i = 0; i < 60 * 60; ++i) darkest = std::min(darkest, At(page, i % 60, i / 60));
  // One layer of half-transparent black gives about 128 and white adds light, so a darker pixel
  // means that something was painted twice at an edge.
  EXPECT_GE(darkest, 120);
}

// Tiles of 2.6 pixels take 3 pixels in places. The part of a cell that reaches beyond its tile is
// enlarged with it.
TEST_F(Patterns, ABandShowsWhatReachesIntoItFromOtherTiles) {
  ZEVContainer* cell = NewCell();
  p.SetBlendingMode(cell, OLMBlendMultiply);  // so that cells are drawn on the page itself
  // The strip is 12 high while tiles step by 2.6, so a row shows parts of four or five tiles, most
  // of which begin above it.
  Fill(cell, 0.5f, {0, 0, 1, 12});
  ZEVContainer* pattern = NewPattern(cell, {0, 0, 2, 12}, {2, 2.6f});
  const std::string whole = Picture(Page(pattern, 2, 40, OLMOptionAntiAliasPaths));
  for (float y = 0; y < 40; ++y) {
    // A new white page for each row, since multiplying over an earlier band would darken it.
    ZEVContainer* band = NewGrayImage(2, 40);
    port = NewPort(band);
    p.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
    p.SetColorServer(port, pattern, nullptr, 0);
    Fill(port, {0, y, 2, y + 1});
    // A row of the picture is two digits and a slash, so row y begins at character 3 * y.
    EXPECT_EQ(Picture(band).substr(size_t(y) * 3, 2), whole.substr(size_t(y) * 3, 2)) << y;
  }
}

// The second tile begins on row 27, but for a rounding error.
TEST_F(Patterns, ATileLeavesThePixelsOfTheOneBeforeAlone) {
  ZEVContainer* cell = NewCell();
  p.SetBlendingMode(cell, OLMBlendMultiply);  // so that cells are drawn on the page itself
  Fill(cell, 0, {-10, 0, 30, 60});
  // The cell's upper edge lies at 9.625 * 2.75 + 1 = 27.47 on the page, and the tile above ends at
  // about 10.6. Rows 11 to 26 are thus a gap.
  ZEVContainer* pattern =
      NewPattern(cell, {-0.75f, 9.625f, 24.75f, 40}, {24.25f, 36.5f}, {1, 0, 0, 2.75f, 10.625f, 1});
  ZEVContainer* page = Page(pattern, 20, 41, OLMOptionAntiAliasPaths);
  // Column 15 is well inside the tile sideways, so only the row matters. Row 26 must stay pure
  // white and row 27 be fully black, not a half-covered gray.
  EXPECT_EQ(At(page, 15, 26), 255);
  EXPECT_EQ(At(page, 15, 27), 0);
}

// Tiles of 13.7 by 9.3 pixels have four sizes, of which a small fill may show one.
TEST_F(Patterns, SmallFillsShowTheSizesOfTheWholePage) {
  ZEVContainer* cell = NewCell();
  Fill(cell, 0.25f, {0, 0, 10, 10});
  Fill(cell, 0.75f, {3, 2, 6, 8});
  ZEVContainer* pattern =
      NewPattern(cell, {0, 0, 10, 10}, {10, 10}, {1.37f, 0, 0, 0.93f, 0.3f, 0.6f});
  const std::string whole = Picture(Page(pattern, 90, 90, OLMOptionAntiAliasPaths));
  // The pieces must agree with the whole page both when nothing can be kept and when there is
  // ample room.
  for (const uint32_t cacheBytes : {0, 1 << 20}) {
    ZEVContainer* pieces = NewGrayImage(90, 90);
    port = NewPort(pieces);
    p.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
    OLMRasterPortInterface.SetPatternCache(port, cacheBytes, 0, 1);
    p.SetColorServer(port, pattern, nullptr, 0);
    // A piece is 15 by 9 pixels, about the size of a tile, so many of them cut through tiles at
    // varying places.
    for (float y = 0; y < 90; y += 9)
      for (float x = 0; x < 90; x += 15) Fill(port, {x, y, x + 15, y + 9});
    EXPECT_EQ(Picture(pieces), whole);
  }
}

// The edges are a large part of a small cell: they must neither swell nor fade.
TEST_F(Patterns, SmallTilesHaveTheInkOfTheirCell) {
  // The second number is the painted share of the 8 by 8 cell: 32, 18 and 16 of its 64 units give
  // 0.5, 0.28 and 0.25.
  const std::pair<std::vector<OLMRect>, float> kCells[] = {
      {{{0, 0, 8, 4}}, 0.5f},                 // reaches two edges
      {{{0, 0, 3, 3}, {5, 5, 8, 8}}, 0.28f},  // two corners
      {{{2, 2, 6, 6}}, 0.25f},
  };
  for (const auto& [boxes, ink] : kCells)
    for (const float scale : {0.47f, 0.72f, 1.31f})
      for (const float slope : {0.0f, 0.5f}) {
        ZEVContainer* cell = NewCell();
        for (const OLMRect& box : boxes) Fill(cell, 0, box);
        const OLMMatrix matrix = {scale, slope * scale, -slope * scale, scale, 0.3f, 0.6f};
        ZEVContainer* page =
            Page(NewPattern(cell, {0, 0, 8, 8}, {8, 8}, matrix), 100, 100, OLMOptionAntiAliasPaths);
        float painted = 0;
        // A black pixel adds 1 and a gray one its part, so the sum is the painted area in pixels.
        for (int i = 0; i < 100 * 100; ++i)
          painted += 1 - static_cast<float>(At(page, i % 100, i / 100)) / 255;
        EXPECT_NEAR(painted / 10000, ink, 0.08f) << scale << " " << slope;
      }
}

// This includes tiles that are thinner than a pixel.
TEST_F(Patterns, ThinTurnedTilesHaveTheirInk) {
  for (const float height : {0.3f, 0.6f, 1.2f})
    for (const float angle : {0.02f, 0.3f, 0.785f}) {
      ZEVContainer* cell = NewCell();
      Fill(cell, 0, {0, 0, 10, height});
      const float x = std::cos(angle), y = std::sin(angle);
      // Tiles touch along their length, where step and width are both 10, and leave gaps only
      // across it.
      ZEVContainer* page = Page(NewPattern(cell, {0, 0, 10, height}, {10, 5}, {x, y, -y, x, 0, 0}),
                                100, 100, OLMOptionAntiAliasPaths);
      float painted = 0;
      for (int i = 0; i < 100 * 100; ++i)
        painted += 1 - static_cast<float>(At(page, i % 100, i / 100)) / 255;
      // The ink is the height over the step of 5: 0.06 for the thinnest tile, which is 0.3 of a
      // pixel high.
      EXPECT_NEAR(painted / 10000, height / 5, 0.02f) << height << ' ' << angle;
    }
}

// The drawing may end with the cell or reach beyond it, and may be opaque or translucent.
TEST_F(Patterns, SoftGapsHaveTheirTone) {
  // The second box reaches 5 units beyond the cell on each side. That part is cut off by the
  // bounds, so both boxes must give the same tone.
  for (const OLMRect box : {OLMRect{0, 0, 10, 10}, {-5, -5, 15, 15}})
    for (const float alpha : {1.0f, 0.5f})
      for (const OLMPoint gaps : {OLMPoint{1, 0}, {2, 2}, {0, 3}}) {
        ZEVContainer* cell = NewCell();
        p.SetAlpha(cell, alpha, 0);
        Fill(cell, 0, box);
        const OLMPoint steps = {10 + gaps.x, 10 + gaps.y};
        ZEVContainer* page =
            Page(NewPattern(cell, {0, 0, 10, 10}, steps, {0.5f, 0, 0, -0.5f, 0, 0}), 429, 429,
                 OLMOptionAntiAliasPaths);
        double painted = 0;
        for (int i = 0; i < 429 * 429; ++i) painted += 1 - At(page, i % 429, i / 429) / 255.0;
        // The share is the cell's area over that of a step, times alpha. Gaps of 2 and 2 at half
        // alpha give 0.5 * 100 / 144, about 0.347.
        EXPECT_NEAR(painted / (429 * 429), alpha * 100 / (steps.x * steps.y), 0.005)
            << box.x0 << ' ' << alpha << ' ' << gaps.x;
      }
}

// The tiles must show as much ink as the same lines drawn on the page.
TEST_F(Patterns, ThinLinesRunThroughTurnedTiles) {
  // A width of 0 asks for the thinnest line, which doesn't grow or shrink with the matrix.
  const auto drawLine = [&](ZEVContainer* target, float from, float to, float y) {
    p.SetLineWidth(target, 0);
    p.MoveTo(target, from, y);
    p.LineTo(target, to, y);
    errors.Release(p.Stroke(target));
  };
  const auto inkOf = [&](ZEVContainer* page) {
    int ink = 0;
    for (int i = 0; i < 200 * 200; ++i) ink += 255 - At(page, i % 200, i / 200);
    return ink;
  };
  ZEVContainer* cell = NewCell();
  // The line runs a unit past the cell on both sides, so its ends are cut off and the pieces join
  // from tile to tile.
  drawLine(cell, -1, 11, 5);
  for (const float angle : {0.05f, 0.7f}) {
    const float x = std::cos(angle), y = std::sin(angle);
    const OLMMatrix matrix = {x, y, -y, x, 0.3f, 0.6f};
    ZEVContainer *tiles = Page(NewPattern(cell, {0, 0, 10, 10}, {10, 10}, matrix), 200, 200,
                               OLMOptionAntiAliasPaths),
                 *lines = NewGrayImage(200, 200);
    port = NewPort(lines);
    p.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
    p.Concat(port, &matrix);
    // These are the lines that the tiles continue: y = 5 plus multiples of 10, from -295 up. A
    // length of 300 either way spans the page at both angles.
    for (float line = -295; line < 300; line += 10) drawLine(port, -300, 300, line);
    EXPECT_NEAR(inkOf(tiles), inkOf(lines), 0.08 * inkOf(lines)) << angle;
  }
}

// Hatches may have steps that are wider than any page.
TEST_F(Patterns, WideStepsShowAtEveryZoom) {
  ZEVContainer* cell = NewCell();
  // The upper half of the cell is black. At scale 0.26 that is only half a pixel high, and row 0
  // must still be darker than the white page.
  Fill(cell, 0, {0, 0, 32767, 2});
  for (const float scale : {1.0f, 0.7f, 0.4f, 0.3f, 0.26f})
    for (const uint32_t options : {0u, uint32_t{OLMOptionAntiAliasPaths}}) {
      ZEVContainer* page =
          Page(NewPattern(cell, {0, 0, 32767, 4}, {32767, 4}, {scale, 0, 0, scale, 0, 0}), 8, 8,
               options);
      EXPECT_LT(At(page, 4, 0), 255) << scale << ' ' << options;
    }
}

TEST_F(Patterns, UncoloredCellsTakeThePatternsColor) {
  ZEVContainer* cell = NewCell();
  // No colour is recorded with this shape, so the cell leaves it open.
  Fill(cell, {0, 0, 1, 1});
  const OLMRect bounds = {0, 0, 2, 1};
  const OLMPoint steps = {2, 1};
  const float gray = 0.25f;
  // The space and the gray given here colour the shape. 0.25 of 255 is about 64, which shows as
  // '4'.
  ZEVContainer* pattern = Keep(paints.NewPatternServer(cell, nullptr, &bounds, &steps,
                                                       NewSpace(OLMFamilyGray), &gray, 2, 8));
  EXPECT_EQ(Picture(Page(pattern, 4, 1)), "4.4.");

  ZEVContainer *gotCell, *color, *groupSpace;
  int32_t type;
  uint32_t flags;
  // Null is passed for results that aren't wanted. The others must return what the pattern was
  // made with.
  OLMPaintInterface.GetPatternParameters(pattern, &gotCell, nullptr, nullptr, nullptr, &color,
                                         &type, &flags, &groupSpace, nullptr, nullptr);
  EXPECT_TRUE(gotCell == cell && type == 2 && flags == 8 && !groupSpace);
  EXPECT_EQ(*OLMPaintInterface.GetConstantValues(color), gray);
}

// A cell starts with black as its colour, even if its tiles are drawn on the page itself.
TEST_F(Patterns, ACellBeginsInBlack) {
  for (const int32_t mode : {OLMBlendNormal, OLMBlendMultiply}) {
    ZEVContainer* cell = NewCell();
    p.SetBlendingMode(cell, mode);
    // The cell gets no colour at all, and the pattern has none to give, unlike in the test above.
    Fill(cell, {0, 0, 1, 1});
    EXPECT_EQ(Picture(Page(NewPattern(cell, {0, 0, 2, 1}, {2, 1}), 4, 1)), "#.#.");
  }
}

TEST_F(Patterns, KeptCellsFollowWhatChanges) {
  ZEVContainer *cell = NewCell(), *page = NewGrayImage(6, 5), *source = NewGrayImage(1, 1);
  Fill(cell, 0, {0, 0, 1, 1});
  port = NewPort(page);
  p.SetColorServer(port, NewPattern(cell, {0, 0, 3, 1}, {3, 1}), nullptr, 0);
  // Each fill from here paints one row of the page, so the picture at the end shows the pattern
  // after every change.
  Fill(port, {0, 0, 6, 1});
  // The pattern exists already, so this adds to a cell that may have been kept: row 0 reads
  // "#..#.." and row 1 "#8.#8.".
  Fill(cell, 0.5f, {1, 0, 2, 1});
  Fill(port, {0, 1, 6, 2});
  // A cell kept at the old scale no longer fits. Each of its columns now takes two pixels, so row
  // 2 reads "##88..".
  p.Scale(port, 2, 1);
  Fill(port, {0, 2, 3, 3});
  // The white pixel covers the cell's black column, so row 3 reads "..88..".
  EXPECT_FALSE(p.Image(cell, source, nullptr, 0));
  Fill(port, {0, 3, 3, 4});
  // Only the image changes now, not the cell. The list was made to hold images rather than copy
  // them, so row 4 must show the new gray: "4488..".
  OLMImageInterface.InitBuffer(source, 0x40);
  Fill(port, {0, 4, 3, 5});
  EXPECT_EQ(Picture(page), "#..#../#8.#8./##88../..88../4488..");
}

TEST_F(Patterns, CellsAreKeptAcrossStatesWithinTheLimit) {
  ZEVContainer* patterns[2];
  for (int i = 0; i < 2; ++i) {
    ZEVContainer* cell = NewCell();
    Fill(cell, 0.5f * i, {0, 0, 100, 100});
    patterns[i] = NewPattern(cell, {0, 0, 100, 100}, {100, 100});
  }
  ZEVContainer* page = NewGrayImage(100, 100);
  port = NewPort(page);
  const auto allocationsOfBoth = [&] {
    int count = 0;
    // Nothing is refused; the hook merely counts the requests for memory, which tell whether a
    // cell was drawn anew.
    isRefused = [&] { return ++count, false; };
    for (int i = 0; i < 2; ++i) {
      // The paint is set within a saved state and dropped by the restore, so a kept cell has to
      // outlast the state that used it.
      p.GSave(port);
      p.SetColorServer(port, patterns[i], nullptr, 0);
      errors.Release(p.FillClip(port));
      p.GRestore(port);
      EXPECT_EQ(At(page, 50, 50), 128 * i);
    }
    isRefused = nullptr;
    return count;
  };
  // The first round draws both cells and is not counted. The second should find them kept.
  allocationsOfBoth();
  const int whenKept = allocationsOfBoth();
  // A cell of 100 by 100 pixels takes 20000 bytes, so two need 40000. Each now pushes out the
  // other, and both are drawn again every time.
  OLMRasterPortInterface.SetPatternCache(port, 30000, 0, 1);  // for one cell of two bytes a pixel
  EXPECT_GT(allocationsOfBoth(), 2 * whenKept);
}

TEST_F(Patterns, CellsMayEndFartherThanPixelsAreCounted) {
  // The far edge at 4e9 is beyond the largest 32-bit integer, 2147483647, so it can't be turned
  // into a pixel number without being limited first.
  const OLMRect huge = {-1e5f, -1e5f, 4e9f, 4e9f};
  ZEVContainer* cell = NewCell();
  Fill(cell, 0, huge);
  ZEVContainer* pattern =
      NewPattern(cell, huge, {4.1e9f, 4.1e9f}, {0.96f, 0.28f, -0.28f, 0.96f, 0, 0});
  // The matrix turns without scaling, and the page's corner lies deep within the first tile, so
  // the pixel has to be black.
  EXPECT_EQ(At(Page(pattern, 9, 9, OLMOptionAntiAliasPaths), 5, 5), 0);
}

// For example, a viewer has a port for each page.
TEST_F(Patterns, AllPortsTogetherKeepALimitedAmount) {
  constexpr int kSide = 4000;
  ZEVContainer* cell = NewCell();
  Fill(cell, 0, {0, 0, 9, 9});
  // Large blocks are mapped separately by malloc and don't appear in `uordblks`, so both figures
  // are added.
  const auto used = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  const OLMRect bounds = {0, 0, kSide, kSide};
  // Steps of 0 give one tile as large as the page, so the kept cell is as large as it can be.
  ZEVContainer *pattern = NewPattern(cell, bounds, {0, 0}), *page = NewGrayImage(kSide, kSide);
  const size_t before = used();
  for (int i = 0; i < 6; ++i) {
    port = NewPort(page);
    p.SetColorServer(port, pattern, nullptr, 0);
    errors.Release(p.FillClip(port));
    EXPECT_EQ(At(page, 5, 5), 0);
  }
  // At two bytes a pixel a cell takes 32 million bytes. Six of them would be 192 million, so
  // staying below 160 million shows that not all six ports kept theirs.
  EXPECT_LT(used() - before, size_t{5 * 2 * kSide * kSide});
  OLMUtilsInterface.FlushGlobalCaches();
  EXPECT_LT(used() - before, size_t{kSide * kSide});
}

TEST_F(Patterns, ThinSlantedTilesAreDrawnOnlyWhereTheyShow) {
  ZEVContainer* cell = NewCell();
  p.SetBlendingMode(cell, OLMBlendMultiply);  // each tile is drawn by itself
  Fill(cell, 0, {0, 0, 1, 1});
  int allocations = 0;
  // Beyond 100000 requests memory is refused, so drawing far too many tiles ends in an error that
  // the check below finds, instead of taking very long.
  isRefused = [&] { return ++allocations > 100000; };
  // The determinant is 500 * 500.01 - 500 * 500 = 5, so a tile is a sliver of 5 pixels in area
  // whose bounding box is about 1000 by 1000. Judged by their boxes, vast numbers of tiles would
  // seem to touch the page.
  ZEVContainer* page =
      Page(NewPattern(cell, {0, 0, 1, 1}, {1, 1}, {500, 500, 500, 500.01f, 0, 0}), 20, 20);
  isRefused = nullptr;
  EXPECT_FALSE(p.GetError(port));
  EXPECT_EQ(At(page, 9, 9), 0);
}

TEST_F(Patterns, CellsThatBlendMeetThePageAndCannotUnbalanceIt) {
  ZEVContainer* cell = NewCell();
  // This ends a group that was never begun, and the loop after it restores more states than were
  // saved. Played onto the page, neither may undo the page's own.
  p.EndTransparencyGroup(cell);
  for (int i = 0; i < 5; ++i) p.GRestore(cell);
  p.SetBlendingMode(cell, OLMBlendMultiply);
  Fill(cell, 0.5f, {0, 0, 1, 1});
  const OLMRect bounds = {0, 0, 2, 1};
  // The group is left open at the end of the cell, so playing it must not leave the page inside
  // it.
  p.StartTransparencyGroup(cell, &bounds, nullptr, 1, 0);

  ZEVContainer* page = NewGrayImage(6, 1);
  port = NewPort(page);
  Fill(port, 0.5f, {0, 0, 2, 1});
  p.GSave(port);
  p.SetColorServer(port, NewPattern(cell, bounds, {2, 1}), nullptr, 0);
  Fill(port, {0, 0, 4, 1});
  // The page's gray in columns 0 and 1 is multiplied by the cell's in column 0, giving '4'. Column
  // 1 keeps its '8', and column 2 gets the next tile's '8' over white.
  EXPECT_EQ(Picture(page), "488...");
  // One state lies above the first because of the GSave, exactly as before the pattern was
  // painted.
  EXPECT_EQ(OLMRasterPortInterface.CurrentGStateLevel(port), 2);
}

TEST_F(Patterns, EndlessWorkIsRefusedOrBounded) {
  ZEVContainer* cell = NewCell();
  Fill(cell, 0, {0, 0, 1, 1});
  // At 1e-3 a single row of the page would cross 99000 tiles, and at 1e-20 they can't be counted.
  // The tiles have no gaps, so black is still the right answer.
  for (const float scale : {1e-3f, 1e-20f})
    EXPECT_EQ(
        At(Page(NewPattern(cell, {0, 0, 1, 1}, {1, 1}, {scale, 0, 0, scale, 0, 0}), 99, 99), 9, 9),
        0);
  // There is no picture to expect from these matrices; the calls only have to return.
  for (const float odd : {1e30f, INFINITY, NAN, 1.0000001f})
    Page(NewPattern(cell, {0, 0, 1, 1}, {1, 1}, {odd, 1, 1, 1, odd, 0}), 99, 99);

  // Cells that are painted with patterns, deeper than any page has them.
  ZEVContainer* inner = NewPattern(cell, {0, 0, 1, 1}, {1, 1});
  // Each cell is filled with the pattern of the level before, so painting the last one would nest
  // 40 deep and has to end in an error on the port.
  for (int depth = 0; depth < 40; ++depth) {
    ZEVContainer* outer = NewCell();
    p.SetColorServer(outer, inner, nullptr, 0);
    Fill(outer, {0, 0, 1, 1});
    inner = NewPattern(outer, {0, 0, 1, 1}, {1, 1});
  }
  Page(inner, 2, 2);
  EXPECT_TRUE(p.GetError(port));
}

TEST_F(Patterns, SoftMasksAreLuminosityOverTheirBackdrop) {
  ZEVContainer* group = NewCell();
  // Column 1 is white, 2 is dark gray and 3 is half-transparent white. Column 4 is inside the
  // bounds but empty, while 0 and 5 are outside.
  Fill(group, 1, {1, 0, 2, 1});
  Fill(group, 0.25f, {2, 0, 3, 1});
  p.SetAlpha(group, 0.5f, 0);
  Fill(group, 1, {3, 0, 4, 1});
  const OLMRect bounds = {1, 0, 5, 1};
  const float black[] = {0, 0, 0}, green[] = {0, 1, 0};
  const auto mask = [&](const float* backdrop, ZEVContainer* transfer) {
    return Keep(
        paints.NewSoftMaskServer(group, nullptr, &bounds, 0, NewSpace(1), backdrop, transfer));
  };
  // The backdrop also counts outside the bounds: green gives 150 there. The transfer takes v to
  // 0.2 + 0.8 * v, so 0 becomes 51 and a quarter 102. The last two are patterns used as masks; the
  // very last repeats the dark column at every other pixel.
  const std::pair<ZEVContainer*, std::vector<int>> kMasks[] = {
      {mask(black, nullptr), {0, 255, 64, 127, 0, 0}},
      {mask(green, nullptr), {150, 255, 64, 201, 150, 150}},
      {mask(black, NewBlend({0.2f}, {1})), {51, 255, 102, 153, 51, 51}},
      {NewPattern(group, bounds, {}, {1, 0, 0, 1, 0, 0}, 3), {0, 0, 191, 1, 0, 0}},
      {NewPattern(group, {2, 0, 3, 1}, {2, 1}), {64, 0, 64, 0, 64, 0}},
  };
  for (const auto& [paint, expected] : kMasks) {
    ZEVContainer* page = NewGrayImage(6, 1);
    port = NewPort(page);
    p.SetAlphaServer(port, paint, nullptr, 0);
    Fill(port, 0, {0, 0, 6, 1});
    std::vector<int> values;
    // Black is painted on white through the mask, so the loss of light in a pixel is the mask's
    // value.
    for (int x = 0; x < 6; ++x) values.push_back(255 - At(page, x, 0));
    EXPECT_EQ(values, expected);
  }
}

// The image mask is painted directly, and from display lists that copy the image or hold it.
TEST_F(Patterns, AnImageMaskAndTheSoftMaskBothCount) {
  ZEVContainer* image = NewGrayImage(2, 1);
  // The first pixel is black and the second stays white, so the picture tells which of them lets
  // paint through.
  static_cast<uint8_t*>(OLMImageInterface.PeekBaseAddr(image))[0] = 0;
  const float half = 0.5f;
  for (const bool copies : {false, true})
    for (const auto& [flag, picture] : {std::pair(OLMImageStencil, "7."), {OLMImageMask, ".7"}}) {
      ZEVContainer *page = NewGrayImage(2, 1), *played = NewGrayImage(2, 1), *stream = nullptr;
      streams.NewPositionableMemoryStream(&stream);
      ZEVContainer* list = Keep(OLMDisplayListPortInterface.NewPort(stream, copies, false));
      // The same calls go to a page and to a list, so that playing the list must give the same
      // picture.
      for (ZEVContainer* target : {NewPort(page), list}) {
        p.SetAlphaServer(target, paints.NewConstantServer(NewSpace(OLMFamilyGray), &half), nullptr,
                         0);
        EXPECT_FALSE(p.Image(target, image, nullptr, flag));
      }
      OLMDisplayListPortInterface.PlayDisplayList(list, NewPort(played), nullptr);
      EXPECT_EQ(Picture(page), picture);
      EXPECT_EQ(Picture(played), picture);
    }
}

// The client of a virtual image in the mask counts how often that is drawn.
TEST_F(Patterns, ASoftMaskIsDrawnAFewTimesForManyFills) {
  // Static, because the client's procs are plain functions without captures. It is set to 0 on its
  // own line, so that a repeated run starts afresh.
  static int timesDrawn;
  timesDrawn = 0;
  ZEVContainer *group = NewCell(), *page = NewGrayImage(64, 64), *source = NewGrayImage(64, 64);
  const OLMIntRect corner = {0, 0, 1, 1};
  ZEVContainer* client = Keep(OLMNewVirtualImageInterface.NewVirtualImageClient(
      nullptr, [](void*, const OLMIntRect*) -> int32_t { return ++timesDrawn; },
      [](void*, const OLMIntRect*, int32_t) -> ZEVContainer* { return nullptr; }, nullptr,
      nullptr));
  ZEVContainer* counter = Keep(OLMNewVirtualImageInterface.NewVirtualImage(
      client, NewSpace(OLMFamilyGray), &corner, 8, 0, 0, 0, nullptr, nullptr, nullptr, nullptr));
  // Stretches the counter's single pixel over the group, so that drawing any part of the mask
  // meets it.
  const OLMMatrix everywhere = {64, 0, 0, 64, 0, 0};
  EXPECT_FALSE(p.Image(group, source, nullptr, 0));
  EXPECT_FALSE(p.Image(group, counter, &everywhere, 0));
  const OLMRect bounds = {0, 0, 64, 64};
  const float black = 0;
  ZEVContainer* mask = Keep(paints.NewSoftMaskServer(group, nullptr, &bounds, 0,
                                                     NewSpace(OLMFamilyGray), &black, nullptr));
  port = NewPort(page);
  // The mask isn't drawn for a shape that has no pixel in the group or in the clip.
  const OLMRect middle = {20, 20, 40, 40};
  // These bands cover rows 0 to 10 and 50 to 64, and so miss `middle`, which spans rows 20 to 40.
  const auto addBands = [&] {
    p.Rect(port, 0, 0, 64, 10);
    p.Rect(port, 0, 50, 64, 64);
  };
  // First the group is the middle and the shape the bands, then the clip is the bands and the
  // shape the middle. In both cases nothing is left to paint.
  for (const bool isClip : {false, true}) {
    p.GSave(port);
    if (isClip) {
      addBands();
      p.Clip(port);
      p.NewPath(port);
    } else {
      p.StartTransparencyGroup(port, &middle, nullptr, 0, 0);
    }
    p.SetAlphaServer(port, mask, nullptr, 0);
    if (isClip)
      p.Rect(port, 20, 20, 40, 40);
    else
      addBands();
    EXPECT_FALSE(p.Fill(port));
    EXPECT_EQ(timesDrawn, 0);
    if (isClip) {  // nor for a whole group there
      // The other pass opened its group before the fill, so either way exactly one group is open
      // at the call that ends it.
      p.StartTransparencyGroup(port, &middle, nullptr, 0, 0);
      p.Rect(port, 20, 20, 40, 40);
      EXPECT_FALSE(p.Fill(port));
    }
    EXPECT_FALSE(p.EndTransparencyGroup(port));
    EXPECT_EQ(timesDrawn, 0);
    p.GRestore(port);
  }

  p.SetAlphaServer(port, mask, nullptr, 0);
  // Each round makes 256 fills of 4 by 4 pixels, and the mask may be drawn fewer than ten times
  // for the first of them.
  const auto expectAfterFills = [&](int gray) {
    for (float y = 0; y < 64; y += 4)
      for (float x = 0; x < 64; x += 4) Fill(port, {x, y, x + 4, y + 4});
    EXPECT_EQ(At(page, 9, 9), gray);
  };
  expectAfterFills(0);
  EXPECT_LT(timesDrawn, 10);
  // Changes of the mask's image, and further recording into its group, show at once.
  OLMImageInterface.InitBuffer(source, 0);
  // The mask's image is now black, so nothing may be painted and the cleared page has to stay
  // white. A mask kept from before would let black through.
  OLMImageInterface.InitBuffer(page, 255);
  expectAfterFills(255);
  // Recording into the group replaces the black by a middle gray, so half of the black paint gets
  // through and 127 remains.
  Fill(group, 0.5f, {0, 0, 64, 64});
  expectAfterFills(127);
}

// Maps keep coordinates of hundreds of thousands, far from their origin.
TEST_F(Patterns, ASoftMaskLiesWhereItsGroupWouldBePainted) {
  // Near 300000 neighbouring floats are 1/32 apart, so rounding at different stages could move the
  // mask against the shape.
  constexpr float kFar = 300000, kScale = 0.7012345f;
  // The offset brings (kFar, kFar) to the page's origin, so the bounds of 80 units cover the 56
  // pixels.
  const OLMMatrix toPage = {kScale, 0, 0, kScale, -kFar * kScale, -kFar * kScale};
  const OLMRect box = {kFar + 10, kFar + 10, kFar + 40, kFar + 50};
  const OLMRect bounds = {kFar, kFar, kFar + 80, kFar + 80};
  const float black = 0;
  ZEVContainer *group = NewCell(), *direct = NewGrayImage(56, 56), *masked = NewGrayImage(56, 56);
  Fill(group, 1, box);
  port = NewPort(direct);
  p.Concat(port, &toPage);
  Fill(port, 0, box);
  port = NewPort(masked);
  p.Concat(port, &toPage);
  p.SetAlphaServer(port,
                   Keep(paints.NewSoftMaskServer(group, nullptr, &bounds, 0,
                                                 NewSpace(OLMFamilyGray), &black, nullptr)),
                   nullptr, 0);
  Fill(port, 0, bounds);
  // Black through a mask that is white in the box must look like the box painted black directly,
  // along its edges too.
  EXPECT_EQ(Picture(masked), Picture(direct));
}

TEST_F(Patterns, EPSShowsItsPreviewOrElseItsArtwork) {
  static int releases;
  releases = 0;
  const auto& eps = OLMNewEPSImageInterface;
  // The client's data is the table of port procs, which the drawing proc uses to record its
  // artwork: a box from column 1 to 9. It returns 0 unless the fill gave an error.
  ZEVContainer* client = OLMNewEPSClientInterface.NewEPSClient(
      &p, [](void*, ZEVContainer*) { return -7; },
      [](void* procs, ZEVContainer* target) {
        static_cast<_t_OLMPortInterface*>(procs)->Rect(target, 1, 0, 9, 1);
        return int{static_cast<_t_OLMPortInterface*>(procs)->Fill(target) != nullptr};
      },
      [](void*) { ++releases; });
  Keep(client);
  // The answer of the client's own proc has to come back unchanged.
  EXPECT_EQ(OLMEPSClientInterface.PlayEPS(client, nullptr), -7);

  const OLMIntRect bounds = {0, 0, 3, 1};
  const OLMMatrix moved = {1, 0, 0, 1, 1, 0};
  // The bounds cut the artwork to columns 1 and 2, and the matrix moves these one pixel to the
  // right.
  EXPECT_EQ(Picture(Page(Keep(paints.NewEPSServer(client, &bounds, &moved)), 5, 1)), "..##.");
  ZEVContainer* toldClient = nullptr;
  OLMIntRect toldBounds{};
  OLMMatrix own{}, placed{};
  OLMPaintInterface.GetEPSParameters(Keep(paints.NewEPSServer(client, &bounds, &moved)),
                                     &toldClient, nullptr, &toldBounds, &own, &placed);
  EXPECT_EQ(std::tuple(toldClient, toldBounds.x1, own.tx, placed.tx),
            std::tuple(client, 3, 1.0f, 1.0f));

  ZEVContainer* preview = NewGrayImage(3, 1);
  OLMImageInterface.InitBuffer(preview, 0x40);
  // From here the image belongs to the client. Painting it shows the preview, ".444.", whereas the
  // empty image below has none and falls back on the artwork, "..##.".
  eps.MakeEPSImage(preview, client);
  for (const auto& [image, picture] :
       {std::pair(preview, ".444."), {Keep(eps.NewEPSEmptyImage(client, &bounds)), "..##."}}) {
    ZEVContainer* page = NewGrayImage(5, 1);
    EXPECT_FALSE(p.Image(NewPort(page), image, &moved, 0));
    EXPECT_EQ(Picture(page), picture);
    EXPECT_EQ(OLMPaintInterface.GetEPSClient(Keep(paints.NewImageServer(image, nullptr, 0))),
              client);
  }
  EXPECT_FALSE(paints.NewEPSServer(client, nullptr, nullptr));

  ZEVContainer *twoGrays = NewGrayImage(2, 1), *page = NewGrayImage(16, 1);
  *static_cast<uint8_t*>(OLMImageInterface.PeekBaseAddr(twoGrays)) = 0;
  eps.MakeEPSImage(twoGrays, client);
  const OLMMatrix wide = {8, 0, 0, 1, 0, 0};
  // Two pixels are stretched to 16. The centre of pixel 7 lies just left of the middle, so
  // blending gives a middle gray there, where plain enlargement would leave it black.
  EXPECT_FALSE(p.Image(NewPort(page), twoGrays, &wide, OLMImageInterpolate));
  EXPECT_NEAR(At(page, 7, 0), 120, 20);

  while (!held.empty()) containers.Release(held.back()), held.pop_back();
  // Several paints and images referred to the client, yet its release proc may run only once,
  // after the last of them is gone.
  EXPECT_EQ(releases, 1);
}

// Each pattern shows the one below twice. If these were drawn each time, the last pattern would
// take years.
TEST_F(Patterns, PatternsInPatternsTakeTheTimeOfTheirNumber) {
  for (const OLMPoint& steps : {OLMPoint{10, 10}, {0, 0}}) {
    ZEVContainer* cell = NewCell();
    Fill(cell, 0, {0, 0, 5, 5});
    ZEVContainer* pattern = NewPattern(cell, {0, 0, 10, 10}, {10, 10});
    for (int level = 0; level < 26; ++level) {
      cell = NewCell();
      p.SetColorServer(cell, pattern, nullptr, 0);
      // Two halves and then the whole, so the level below is asked for three times and the demand
      // would multiply from level to level.
      Fill(cell, {0, 0, 5, 10}), Fill(cell, {5, 0, 10, 10}), Fill(cell, {0, 0, 10, 10});
      pattern = NewPattern(cell, {0, 0, 10, 10}, steps);
    }
    ZEVContainer* page = Page(pattern, 100, 100);
    int black = 0;
    for (int i = 0; i < 100 * 100; ++i) black += At(page, i % 100, i / 100) == 0;
    // A quarter of each 10 by 10 tile is black. Repeated over the page that makes 2500 pixels;
    // with steps of 0 there is a single tile and thus 25.
    EXPECT_EQ(black, steps.x ? 2500 : 25);
  }
}

// Each pattern shows the one below twice, shifted by different parts of a pixel.
TEST_F(Patterns, ShiftedPatternsInPatternsDoNotMultiply) {
  for (const uint32_t options : {0u, uint32_t{OLMOptionAntiAliasPaths}})
    for (const OLMPoint& steps : {OLMPoint{60, 60}, {0, 0}}) {
      ZEVContainer* cell = NewCell();
      Fill(cell, 0, {0, 0, 60, 60});
      ZEVContainer* pattern = NewPattern(cell, {0, 0, 60, 60}, {60, 60});
      for (int level = 0; level < 28; ++level) {
        cell = NewCell();
        for (const float left : {0.0f, 30.0f}) {
          // The right half is shifted by 30 * 0.37 / (level + 1) pixels: 11.1 at first, then 5.55
          // and so on. As the fractions differ, a cell kept for one place doesn't exactly fit
          // another.
          const OLMMatrix shifted = {1, 0, 0, 1, left * 0.37f / static_cast<float>(level + 1), 0};
          p.SetColorServer(cell, pattern, &shifted, 0);
          Fill(cell, {left, 0, left + 30, 60});
        }
        pattern = NewPattern(cell, {0, 0, 60, 60}, steps);
      }
      EXPECT_LT(At(Page(pattern, 100, 100, options), 45, 45), 255);
      // The nesting is within what is allowed, so it has to be painted rather than refused.
      EXPECT_FALSE(p.GetError(port));
    }
}

// ---- PaintImage ----

struct Bands {
  // The callback writes one entry per band, such as "20+10" for its top and number of rows, then
  // one per outline. "end" is added when the client is released.
  std::vector<std::string> events;
  std::vector<uint8_t> pixels;  // of the latest
  double height = 0;            // of the latest, in user space
  // Both are read by the callback, so a test sets them before Render: the bytes copied per pixel,
  // and the answer, where anything but 0 stops the rendering.
  int pixelBytes = 1, answer = 0;
};

// Render hands `bands` to the callbacks as their client. It clears only the events, so `pixels`
// and `height` keep the values of the last band that arrived.
class BandedPainting : public Patterns {
 protected:
  // By default the area is 30 by 25 units at 72 to the inch, which makes one pixel per unit.
  int Render(ZEVContainer* paint, ZEVContainer* space, uint32_t budget, int32_t mode,
             uint32_t resolution = 72, const OLMRect& area = {10, 20, 40, 45}) {
    bands.events.clear();
    return OLMUtilsInterface.PaintImage(
        paint, space, &area, resolution, budget, mode, &bands, nullptr,
        [](double, double y, double, double height, int32_t columns, int32_t rows,
           const void* pixels, int32_t, const OLMOutline* outline, int32_t, void* client) {
          auto& got = *static_cast<Bands*>(client);
          got.height = height;
          got.events.push_back(std::to_string(int(y)) + "+" + std::to_string(rows));
          for (; outline; outline = outline->next) {
            std::string& text = got.events.emplace_back();
            for (const OLMOutlineVertex* v = outline->first; v; v = v->next)
              text += " " + std::to_string(int(v->x)) + "," + std::to_string(int(v->y));
          }
          const auto* bytes = static_cast<const uint8_t*>(pixels);
          // The pixels are copied, so that tests can look at them after the call has returned.
          // This relies on rows that follow each other without padding.
          got.pixels.assign(bytes, bytes + columns * rows * got.pixelBytes);
          return got.answer;
        },
        [](void* client) { static_cast<Bands*>(client)->events.push_back("end"); });
  }

  Bands bands;
};

TEST_F(BandedPainting, BandsFollowTheBudget) {
  const float gray = 0.5f;
  ZEVContainer* space = NewSpace(OLMFamilyGray);
  ZEVContainer* paint = Keep(paints.NewConstantServer(space, &gray));
  // The budget is spent at two bytes for each of the 30 columns, though the gray result has only
  // one.
  constexpr int kRow = 30 * 2;
  EXPECT_EQ(Render(paint, space, 25 * kRow, 2), 0);
  EXPECT_THAT(bands.events, ElementsAre("20+25", "end"));
  EXPECT_THAT(bands.pixels, testing::Each(128));
  EXPECT_EQ(Render(paint, space, 10 * kRow, 2), 0);
  // Each band begins on the last row of the one before, so 10 rows advance by 9: tops at 20, 29
  // and 38, and the last has the 7 rows up to 45.
  EXPECT_THAT(bands.events, ElementsAre("20+10", "29+10", "38+7", "end"));
  // If no more than a fifth of a row is left, the last band is stretched instead.
  EXPECT_EQ(Render(paint, space, 10 * kRow, 2, 72, {10, 20, 40, 39.125f}), 0);
  EXPECT_THAT(bands.events, ElementsAre("20+10", "29+10", "end"));
  // Two bands reach 39 and the area ends at 39.125. The eighth of a row is added to the second
  // band's height, while its number of rows stays 10.
  EXPECT_EQ(bands.height, 10.125);
  // Here a quarter of a row is left, which is more than a fifth, so a third band follows.
  EXPECT_EQ(Render(paint, space, 10 * kRow, 2, 72, {10, 20, 40, 39.25f}), 0);
  EXPECT_THAT(bands.events, ElementsAre("20+10", "29+10", "38+2", "end"));

  // With room for a single row the overlap would leave no progress. No budget, no resolution or a
  // huge resolution fail as well, before the client hears of anything, even the end.
  for (const auto& [budget, resolution] : {std::pair(kRow, 72), {0, 72}, {9999, 0}, {-1, 99999}}) {
    EXPECT_EQ(Render(paint, space, budget, 2, resolution), 1);
    EXPECT_THAT(bands.events, IsEmpty());
  }
  // The client's refusal stops the work after the first band. The result is 1 rather than the
  // client's 7, and no "end" follows.
  bands.answer = 7;
  EXPECT_EQ(Render(paint, space, 10 * kRow, 2), 1);
  EXPECT_THAT(bands.events, ElementsAre("20+10"));
  EXPECT_EQ(Render(nullptr, space, 10 * kRow, 2), 1);
}

TEST_F(BandedPainting, WhatStaysEmptyIsWhite) {
  ZEVContainer* cell = NewCell();
  Fill(cell, 0.25f, {0, 0, 2, 2});
  // One tile with a mark of 2 by 2 in its corner, so the last pixel of the area is certain to be
  // empty.
  ZEVContainer* paint = NewPattern(cell, {0, 0, 40, 30}, {});
  // White differs by space: full values in gray and RGB, no ink in CMYK, and in Lab full lightness
  // with the two colour axes at their middle.
  const std::pair<int32_t, std::vector<uint8_t>> kWhites[] = {{OLMFamilyGray, {255}},
                                                              {OLMFamilyRGB, {255, 255, 255}},
                                                              {OLMFamilyCMYK, {0, 0, 0, 0}},
                                                              {OLMFamilyLab, {255, 128, 128}}};
  for (const auto& [family, white] : kWhites) {
    bands.pixelBytes = static_cast<int>(white.size());
    EXPECT_EQ(Render(paint, NewSpace(family), 99999, 2, 72, {0, 0, 40, 30}), 0);
    ASSERT_EQ(bands.pixels.size(), 40 * 30 * white.size());
    // Only the bytes of the last pixel are compared, whose number is that of the white's values.
    EXPECT_THAT(std::vector(bands.pixels.end() - std::ssize(white), bands.pixels.end()), white);
  }
}

// Paints are rendered as they lie on a page.
TEST_F(BandedPainting, PaintsKeepTheirMatrix) {
  ZEVContainer* gray = NewSpace(OLMFamilyGray);
  ZEVContainer* image = NewGrayImage(8, 4);
  auto* pixels = static_cast<uint8_t*>(OLMImageInterface.PeekBaseAddr(image));
  // The 32 values from 0 to 217 all differ, so a shifted, mirrored or turned image can't match by
  // chance.
  for (int i = 0; i < 32; ++i) pixels[i] = static_cast<uint8_t>(7 * i);
  ZEVContainer* cell = NewCell();
  Fill(cell, 0.25f, {0, 0, 8, 4}), Fill(cell, 0.75f, {2, 1, 5, 3});
  OLMGradient* gradient = OLMUtilsInterface.OLMGradientNew(OLMGradientLinear, 2, 3);
  // The loop variable serves three times: as the stop's index, its position and its gray. The
  // gradient thus runs from black to white.
  for (const float stop : {0.0f, 1.0f})
    OLMUtilsInterface.OLMGradientSetColorStop(gradient, stop > 0, stop, 0.5f, gray, &stop);
  // A small shift, a larger one, unequal scales and a quarter turn at double size.
  for (const OLMMatrix& matrix : {OLMMatrix{1, 0, 0, 1, 3, 1},
                                  {1, 0, 0, 1, 14, 25},
                                  {2, 0, 0, 3, 16, 26},
                                  {0, 2, -2, 0, 30, 24}}) {
    ZEVContainer* const drawn[] = {
        Keep(paints.NewImageServer(image, &matrix, 0)), NewPattern(cell, {0, 0, 8, 4}, {}, matrix),
        Keep(paints.NewGradientServer(gradient, &matrix, 2, 1, 6, 30, 0, 0, 0, 0))};
    for (ZEVContainer* paint : drawn) {
      const OLMRect area = {0, 0, 60, 50};
      OLMRect box = area;  // a gradient that goes on beyond its ends fills it
      // PaintImage renders only the part that the paint covers, so the expected pixels are cut
      // from the page along the same box.
      if (paint != drawn[2]) OLMPaintInterface.GetBoundingBox(paint, &area, &box);
      ZEVContainer* page = NewGrayImage(60, 50);
      errors.Release(p.ShadingFill(NewPort(page), paint));
      std::vector<uint8_t> expected;
      // Collected row by row like the bands. The budget below is enough for the whole area in one
      // band, so the two lists can be compared directly.
      for (int y = int(box.y0); y < int(box.y1); ++y)
        for (int x = int(box.x0); x < int(box.x1); ++x)
          expected.push_back(static_cast<uint8_t>(At(page, x, y)));
      EXPECT_EQ(Render(paint, gray, 99999, 2, 72, area), 0);
      EXPECT_THAT(bands.pixels, testing::ElementsAreArray(expected));
    }
  }
  // The gradient is a plain pointer that `held` knows nothing of, so it is released by hand once
  // its paints have been used.
  OLMUtilsInterface.OLMGradientRelease(gradient);
}

TEST_F(BandedPainting, OutlinesAndBleedingFollowWhatIsPainted) {
  ZEVContainer* cell = NewCell();  // a frame with a hole, and a dot
  // Four bars leave the middle pixel, from (11, 21) to (12, 22), open.
  Fill(cell, 0, {10, 20, 13, 21}), Fill(cell, 0, {10, 22, 13, 23});
  Fill(cell, 0, {10, 20, 11, 23}), Fill(cell, 0, {12, 20, 13, 23});
  Fill(cell, 0.25f, {18, 20, 19, 21});
  bands.pixelBytes = 2;
  EXPECT_EQ(Render(NewPattern(cell, {0, 0, 99, 99}, {}),
                   Keep(OLMNewColorSpaceInterface.NewBaseColorSpace(OLMFamilyGray, 1, 0)), 9999, 0),
            0);
  // The hole is a separate outline that runs the opposite way round from the frame and the dot,
  // and each outline returns to its first point.
  EXPECT_THAT(bands.events, ElementsAre("20+25", " 11,21 12,21 12,22 11,22 11,21",
                                        " 19,20 18,20 18,21 19,21 19,20",
                                        " 13,20 10,20 10,23 13,23 13,20", "end"));
  std::string alphas, grays;
  for (int x = 0; x < 22; ++x) {
    // A pixel has two bytes, first alpha and then gray. Only the area's top row is read, which
    // begins at x = 10, so the dot at 18 is at place 8.
    alphas += bands.pixels[2 * x] ? '#' : '.';
    grays += "#123456789abcde."[bands.pixels[2 * x + 1] / 16];
  }
  EXPECT_EQ(alphas, "###.....#.............");
  // Colour spreads into transparent pixels. Of the five between frame and dot, two turn black and
  // three take the dot's gray, which also runs ten pixels to its right; beyond that the row is
  // white.
  EXPECT_EQ(grays, "#####44444444444444...");
}

}  // namespace
