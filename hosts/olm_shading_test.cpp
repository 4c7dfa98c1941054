// Shadings, painted through the procs.

#include <cmath>
#include <optional>
#include <random>
#include <set>

#include "test_graphics_manager.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Bytes = std::vector<uint8_t>;
using Floats = std::vector<float>;

// The side of the usual page in pixels. Many expected numbers below are worked out for 120.
constexpr int kSide = 120;
constexpr int kPaper = 243;  // unlike the ends of ramps

// Paints a shading on a small page in memory and reads the bytes back. SetUp makes the colour
// spaces, a black to white ramp and a gray page; a test builds a paint with Axial, Radial or Mesh,
// hands it to Paint and then looks at the page through At, Row or Pixels. UsePage replaces both
// page and port, so whatever was set on the earlier port, such as overprint or a matrix, has to be
// set again.
class Shadings : public GraphicsManager {
 protected:
  void SetUp() override {
    Start();
    gray = NewSpace(OLMFamilyGray);
    rgb = NewSpace(OLMFamilyRGB);
    // This function returns its input, so a shading from 0 to 1 has the level 255 * t: a fifth of
    // the way along is 51.
    blackToWhite = NewFunctionList({NewBlend({0}, {1})});
    UsePage(gray, 8);
  }

  // The bits are those of a whole pixel: 8 for gray, 24 for RGB, 32 for CMYK or for RGB with a
  // spare byte. The bounds needn't begin at 0.
  void UsePage(ZEVContainer* space, int32_t bits, const OLMIntRect& bounds = {0, 0, kSide, kSide}) {
    page = Keep(OLMNewImageInterface.NewAlloc(space, &bounds, bits, 0, 0, nullptr, nullptr, nullptr,
                                              nullptr));
    port = NewPort(page);
  }
  // Fills a page with `paper`, and then paints all over it.
  void Paint(ZEVContainer* paint, int paper = kPaper) {
    // The page is cleared each time, so nothing of an earlier shading can pass for a part of this
    // one. A pixel that still has the paper's level was left alone.
    OLMImageInterface.InitBuffer(page, paper);
    OLMPortInterface.SetColorServer(port, Keep(paint), nullptr, 0);
    EXPECT_FALSE(OLMPortInterface.FillClip(port));
  }
  // The numbers count bytes and not pixels: on a page of 24 bits, pixel 20 has the bytes 60, 61
  // and 62.
  std::vector<int> Row(int y, std::initializer_list<int> bytes) {
    std::vector<int> row;
    for (const int x : bytes) row.push_back(At(page, x, y));
    return row;
  }
  // Returns a copy, which stays as it is when the page is painted again or replaced. Tests rely on
  // that to compare two pictures.
  Bytes Pixels() {
    const auto* first = static_cast<const uint8_t*>(OLMImageInterface.PeekBaseAddr(page));
    return {first, first + OLMImageInterface.GetBufferSize(page)};
  }

  // The axis is given as x0, y0, x1, y1, then the function's input at both ends, then whether to
  // extend before and after. The final 1 asks for anti-aliasing, which TellTheirParameters reads
  // back.
  ZEVContainer* Axial(const AxialShadingCoords& axis, ZEVContainer* functions = nullptr,
                      ZEVContainer* space = nullptr, const float* background = nullptr) {
    return OLMNewPaintInterface.NewAxialShadingServer(space ? space : gray, &axis,
                                                      functions ? functions : blackToWhite, nullptr,
                                                      background, nullptr, 1);
  }
  // The order is x0, y0, r0, x1, y1, r1, then the function's input at both circles and the two
  // extensions.
  ZEVContainer* Radial(const RadialShadingCoords& circles) {
    return OLMNewPaintInterface.NewRadialShadingServer(gray, &circles, blackToWhite, nullptr,
                                                       nullptr, nullptr, 0);
  }
  // For free-form triangles a corner is a flag, x, y and its colour. A patch is a flag, twelve
  // points and four colours, 29 floats. With functions, the one number per corner is their input
  // instead of a gray level. The 77 is a mark that TellTheirParameters looks for.
  ZEVContainer* Mesh(int32_t type, const Floats& data, ZEVContainer* functions = nullptr,
                     const float* background = nullptr) {
    return OLMNewPaintInterface.NewMeshShadingServer(
        gray, type, Keep(OLMNewDataSourceInterface.NewFloatArrayMeshDataSource(NewBuffer(data))),
        nullptr, functions, background, nullptr, 0, 77);
  }
  // Joins functions of one input end to end. There is one bound fewer than there are pieces: {0.3,
  // 0.45} gives three pieces, from 0 to 0.3, to 0.45 and to 1.
  ZEVContainer* Stitch(std::initializer_list<ZEVContainer*> pieces, const Floats& bounds) {
    const OLMStitchFunctionParams params = {NewFunctionList(pieces), bounds.data(), nullptr};
    return NewFunctionList(
        {OLMNewFunctionInterface.NewStitchFunction(1, nullptr, 1, nullptr, &params)});
  }

  // The port draws on the page and the helpers read that same page, so the two have to be changed
  // together.
  ZEVContainer *gray, *rgb, *blackToWhite, *page, *port;
};

// A patch with straight sides over the square from (10, 10) to (100, 100).
Floats Square(const Floats& colors) {
  // The flag 0 starts a new patch. The points run from (10, 10) to (10, 100), (100, 100), (100,
  // 10) and back, with two control points at the thirds of each side.
  Floats data = {0,   10,  10,  10, 40,  10, 70,  10, 100, 40, 100, 70, 100,
                 100, 100, 100, 70, 100, 40, 100, 10, 70,  10, 40,  10};
  // The first four colours belong to the corners in the order of the points. As the numbers are
  // simply appended, a caller can also put inner points before the colours or a whole second patch
  // after them.
  data.insert(data.end(), colors.begin(), colors.end());
  return data;
}

TEST_F(Shadings, AxialExtendsAsAsked) {
  // A level of 51, as is the pixel at a fifth of the axis.
  const float background = 0.2f;
  const struct {
    int before, after;
    const float* background;
    int left, right;
  } cases[] = {{0, 0, nullptr, kPaper, kPaper},
               {1, 0, nullptr, 0, kPaper},
               {0, 1, nullptr, kPaper, 255},
               {1, 1, nullptr, 0, 255},
               {0, 1, &background, 51, 255}};
  for (const auto& c : cases) {
    // The five samples lie just before the start, at the start, a fifth along, at the end and just
    // beyond it. For the axis from 10 to 110, pixel 30 gives 255 * 20 / 100 = 51.
    const std::vector<int> expected = {c.left, 0, 51, 255, c.right};
    Paint(Axial({10, 0, 110, 0, 0, 1, c.before, c.after}, nullptr, nullptr, c.background));
    EXPECT_EQ(Row(77, {9, 10, 30, 110, 111}), expected);
    // The same axis downwards. The samples come from different columns, since the colour may
    // depend on the row alone.
    Paint(Axial({0, 10, 0, 110, 0, 1, c.before, c.after}, nullptr, nullptr, c.background));
    EXPECT_THAT(expected, ElementsAre(At(page, 0, 9), At(page, 5, 10), At(page, 119, 30),
                                      At(page, 7, 110), At(page, 7, 111)));
    // A slanted axis: on row 5 the parameter is ((x - 10) * 50 + 5 * 50) / 5000 = (x - 5) / 100,
    // so it is 0 at x = 5, 0.2 at 25 and 1 at 105.
    Paint(Axial({10, 0, 60, 50, 0, 1, c.before, c.after}, nullptr, nullptr, c.background));
    EXPECT_EQ(Row(5, {4, 5, 25, 105, 106}), expected);
  }
  Paint(Axial({5, 5, 5, 5, 0, 1, 0, 1}));  // of no length
  EXPECT_EQ(At(page, 0, 0), 255);
}

TEST_F(Shadings, RampsFollowEveryKindOfFunction) {
  const float range[] = {0, 1};
  const uint32_t size = 3;
  const OLMSampledFunctionParams linear = {1, nullptr, nullptr, &size};
  // Duplicates the input and multiplies it by itself, so 0.5 gives 0.25.
  const OLMCalculatorItem items[] = {{OLMItemOperator, {OLMOpDup}}, {OLMItemOperator, {OLMOpMul}}};
  const OLMCalculatorBlock square = {2, items};
  // One list for each kind: an exponent, a table of samples, a calculator program, and pieces that
  // meet at equal values but change their slope at 0.3 and 0.45.
  ZEVContainer* const lists[] = {
      NewFunctionList({NewBlend({1}, {0.2f}, 2.5f)}),
      NewFunctionList({OLMNewFunctionInterface.NewSampledFunction(
          1, nullptr, 1, range, &linear,
          OLMNewDataSourceInterface.NewSampleFunctionDataSource(NewBuffer(Bytes{0, 200, 100}),
                                                                8))}),
      NewFunctionList({OLMNewFunctionInterface.NewPCFunction(1, nullptr, 1, range, &square)}),
      Stitch({NewBlend({0}, {0.5f}), NewBlend({0.5f}, {0.4f}), NewBlend({0.4f}, {1})},
             {0.3f, 0.45f}),
  };
  // The shading may use a part of the domain, which may start and end in any piece.
  for (const auto& [t0, t1] : {std::pair{0.0f, 1.0f}, {0.35f, 0.8f}, {0.1f, 0.4f}}) {
    for (ZEVContainer* list : lists) {
      Paint(Axial({0, 0, 100, 0, t0, t1, 0, 0}, list));
      for (int x = 0; x <= 100; ++x) {
        // The input at this pixel. For the part from 0.35 to 0.8, pixel 50 has 0.575.
        const float t = t0 + (t1 - t0) * static_cast<float>(x) / 100;
        float exact;
        // The expected level comes from the function itself, so this compares the painted ramp
        // with direct evaluation and holds for each kind alike.
        OLMFunctionInterface.ApplyFunction(OLMFunctionListInterface.GetNthFunction(list, 0), &t,
                                           &exact);
        ASSERT_NEAR(At(page, x, 0), 255 * exact, 3) << t0 << ' ' << x;
      }
    }
  }
}

TEST_F(Shadings, ThousandsOfPiecesStayInPlace) {
  // Piece i climbs from i / count to (i + 1) / count, so together they return their input. A piece
  // that is lost or shifted bends the straight ramp.
  for (const float count : {2500.0f, 3000.0f, 9000.0f}) {
    ZEVContainer* pieces = NewFunctionList({});
    Floats bounds;
    for (float i = 0; i < count; ++i) {
      OLMFunctionListInterface.AddFunction(pieces, NewBlend({i / count}, {(i + 1) / count}));
      // This adds a bound at 1 after the last piece too, one more than the inner bounds.
      bounds.push_back((i + 1) / count);
    }
    const OLMStitchFunctionParams params = {pieces, bounds.data(), nullptr};
    Paint(Axial({0, 0, 100, 0, 0, 1, 0, 0},
                NewFunctionList(
                    {OLMNewFunctionInterface.NewStitchFunction(1, nullptr, 1, nullptr, &params)})));
    for (int x = 0; x <= 100; ++x) ASSERT_NEAR(At(page, x, 0), 2.55 * x, 3) << count << ' ' << x;
  }
}

// Each output has a function of its own, and so has each piece.
TEST_F(Shadings, StripesStayInPlace) {
  // Makes a function of equally wide steps that alternate between 0 and 1, beginning with 0.
  const auto stripes = [&](int count) {
    ZEVContainer* pieces = NewFunctionList({});
    Floats bounds;
    for (int i = 0; i < count; ++i) {
      const auto level = static_cast<float>(i % 2);
      OLMFunctionListInterface.AddFunction(pieces, NewBlend({level}, {level}));
      bounds.push_back(static_cast<float>(i + 1) / static_cast<float>(count));
    }
    const OLMStitchFunctionParams params = {pieces, bounds.data(), nullptr};
    return Keep(OLMNewFunctionInterface.NewStitchFunction(1, nullptr, 1, nullptr, &params));
  };
  constexpr int kWidth = 3000;
  for (const int count : {40, 200, 300}) {
    const float half = 0.5f;
    // Two functions of half as many stripes, side by side, must look like the flat one. This needs
    // an even number of stripes in each half, as with 20, 100 and 150; otherwise two equal stripes
    // would meet in the middle.
    const OLMStitchFunctionParams nested = {
        NewFunctionList({stripes(count / 2), stripes(count / 2)}), &half, nullptr};
    for (ZEVContainer* function : {stripes(count), Keep(OLMNewFunctionInterface.NewStitchFunction(
                                                       1, nullptr, 1, nullptr, &nested))}) {
      UsePage(rgb, 24, {0, 0, kWidth, 1});
      // Red stays at 1 and blue at 0, and only green has the stripes. Treating the three outputs
      // as one function would lose them.
      Paint(Axial({0, 0, kWidth, 0, 0, 1, 0, 0},
                  NewFunctionList({NewBlend({1}, {1}), function, NewBlend({0}, {0})}), rgb));
      // The page width divides evenly: stripes are 75, 15 or 10 pixels wide.
      const int width = kWidth / count;
      for (int x = 0; x < kWidth; ++x)
        if (x % width > 0 && x % width < width - 1) {
          ASSERT_EQ(At(page, 3 * x + 1, 0), x / width % 2 * 255) << count << ' ' << x;
        }
    }
  }
}

// This holds for long ramps too, where many pixels share an entry.
TEST_F(Shadings, LongShadingsEndWhereTheySay) {
  UsePage(gray, 8, {0, 0, 3500, 2});
  // Both directions and both kinds. The axial ones slant a little, which moves the far end by less
  // than a pixel on row 0: it lies at about 3400.3 for the first.
  for (ZEVContainer* paint :
       {Axial({100, 0, 3400, 30, 0, 1, 0, 0}), Axial({3400, 0, 100, 30, 0, 1, 0, 0}),
        Radial({0, 0, 100, 0, 0, 3400, 0, 1, 0, 0}), Radial({0, 0, 3400, 0, 0, 100, 0, 1, 0, 0})}) {
    Paint(paint);
    EXPECT_THAT(Row(0, {97, 3402}), ElementsAre(kPaper, kPaper));
    for (const int x : {101, 3399}) EXPECT_NE(At(page, x, 0), kPaper) << x;
  }
  // Seen from a start so far away, the whole page lies at the very end of the axis. All its pixels
  // up to 1700 round to white, yet the shading must still stop there.
  Paint(Axial({-3e9f, 0, 1700, 0, 0, 1, 0, 0}));
  EXPECT_THAT(Row(0, {0, 1699, 1701}), ElementsAre(255, 255, kPaper));
}

TEST_F(Shadings, PiecesWithoutWidthColorTheExtension) {
  // The bounds 0 and 1 leave no width to the first and third piece. Before the start shows what
  // the first begins with, 0.2 or 51; past the end shows what the third ends with, 0.4 or 102;
  // between them the middle piece is black.
  Paint(Axial({10, 0, 110, 0, 0, 1, 1, 1},
              Stitch({NewBlend({0.2f}, {0}), NewBlend({0}, {0}), NewBlend({0}, {0.4f})}, {0, 1})));
  EXPECT_THAT(Row(0, {0, 11, 109, 119}), ElementsAre(51, 0, 0, 102));
}

// This includes functions that are steep at the end.
TEST_F(Shadings, TheColorOfTheVeryEndFillsAllBeyondIt) {
  // The widths shrink until the last piece has none, far below what a table of colours with even
  // steps could show.
  for (const float width : {0.3f, 0.004f, 0.0006f, 0.0002f, 1e-6f, 0.0f}) {
    for (ZEVContainer* functions :
         {Stitch({NewBlend({0}, {0.1f}), NewBlend({0.1f}, {0.8f})}, {1 - width}),
          Stitch({NewBlend({0}, {0.1f}), NewBlend({0.1f}, {0.1f}), NewBlend({0.1f}, {0.8f})},
                 {1 - 2 * width, 1 - width}),
          NewFunctionList({NewBlend({0}, {0.8f}, 20)})}) {
      // Pixel 100 lies beyond the end at 60, so it must have the function's value at exactly 1,
      // which is 0.8 or 204, and not that of a point shortly before it.
      Paint(Axial({10, 0, 60, 0, 0, 1, 1, 1}, functions));
      EXPECT_THAT(At(page, 100, 0), testing::AllOf(testing::Ge(203), testing::Le(204))) << width;
      // The same demand on a mesh: with the input 1 in all four corners, the whole patch has the
      // end colour.
      Paint(Mesh(OLMMeshCoonsPatches, Square({1, 1, 1, 1}), functions));
      for (int x = 11; x < 100; ++x) ASSERT_NEAR(At(page, x, 50), 203, 2) << width;
    }
  }
}

TEST_F(Shadings, ConvertToTheDeviceAndMixByTheirAlpha) {
  UsePage(rgb, 24);
  const AxialShadingCoords axis = {0, 0, 100, 0, 0, 1, 0, 0};
  const float yellow[] = {0, 0, 1, 0};
  ZEVContainer* none = NewBlend({0}, {0});
  // Cyan fades out from left to right and the other inks stay empty. Pixel 0 is therefore cyan,
  // and pixel 110, past the axis, shows the yellow background as 255, 255, 0.
  Paint(Axial(axis, NewFunctionList({NewBlend({1}, {0}), none, none, none}),
              NewSpace(OLMFamilyCMYK), yellow));
  EXPECT_THAT(Row(0, {0, 1, 2, 330, 331, 332}), ElementsAre(0, 255, 255, 255, 255, 0));

  ZEVContainer* grayAlpha = Keep(OLMNewColorSpaceInterface.NewBaseColorSpace(OLMFamilyGray, 1, 0));
  // The first component is the alpha and the second the gray. Black with an alpha of 0.2 at pixel
  // 20 leaves 204 of the white paper, and at pixel 100 it covers it fully.
  Paint(Axial(axis, NewFunctionList({NewBlend({0, 0}, {1, 0})}), grayAlpha), 255);
  EXPECT_THAT(Row(0, {0, 60, 62, 300}), ElementsAre(255, 204, 204, 0));

  Paint(Axial(axis, NewFunctionList({NewBlend({0, 0, 0}, {100, 0, 0})}), NewSpace(OLMFamilyLab)));
  EXPECT_LT(At(page, 0, 0), 5);
  // Byte 150 is pixel 50, where the lightness is 50 of 100. That is about 119 in RGB and not 127,
  // so lightness was converted and not just scaled.
  EXPECT_NEAR(At(page, 150, 0), 119, 10);
}

TEST_F(Shadings, LeaveTheSpareByteOfAPixelAlone) {
  UsePage(rgb, 32);
  ZEVContainer* colors = NewFunctionList({NewBlend({1, 0, 0}, {0, 0, 1})});
  // The axis runs along the rows, down the columns and at a slant, as each may be painted in its
  // own way.
  for (const auto& [x1, y1] : {std::pair{kSide, 0}, {0, kSide}, {kSide, kSide / 2}}) {
    Paint(Axial({0, 0, float(x1), float(y1), 0, 1, 1, 1}, colors, rgb), 0x5A);
    const Bytes pixels = Pixels();
    for (size_t i = 0; i < pixels.size(); i += 4) {
      // The spare byte comes first in a pixel and keeps what the page was filled with. Red falls
      // as fast as blue rises, so their sum stays at 255 up to rounding.
      ASSERT_EQ(pixels[i], 0x5A) << x1 << ' ' << y1 << ' ' << i;
      ASSERT_NEAR(pixels[i + 1] + pixels[i + 3], 255, 1) << x1 << ' ' << y1 << ' ' << i;
    }
  }
}

TEST_F(Shadings, OverprintLeavesOtherInks) {
  ZEVContainer* cmyk = NewSpace(OLMFamilyCMYK);
  UsePage(cmyk, 32);
  OLMPortInterface.SetOverPrint(port, 1);
  // The space stands for the second ink alone. At pixel 20 that byte becomes 51, while the other
  // three keep the 9 of the paper.
  Paint(Axial({0, 0, 100, 0, 0, 1, 0, 0}, nullptr,
              Keep(OLMNewColorSpaceInterface.NewSeparation3ColorSpace(cmyk, 1, 0))),
        9);
  EXPECT_THAT(Row(0, {80, 81, 82, 83}), ElementsAre(9, 51, 9, 9));

  // The mode that leaves what gets no ink is for pages with inks: elsewhere white covers too.
  ZEVContainer* leaving = Keep(OLMNewColorSpaceInterface.NewBaseColorSpace(OLMFamilyCMYK, 0, 1));
  ZEVContainer* magenta = NewFunctionList({NewBlend({0, 1, 0, 0}, {0, 1, 0, 0})});
  for (const auto& [space, expected] :
       {std::pair{cmyk, Bytes{9, 255, 9, 9}}, {rgb, {255, 0, 255}}}) {
    UsePage(space, 8 * int(expected.size()));
    // UsePage has made another port, so overprint has to be turned on again.
    OLMPortInterface.SetOverPrint(port, 1);
    // Both ends are extended, so the first pixel belongs to the shading. On the CMYK page the
    // three inks at 0 leave the 9 alone; on the RGB page magenta replaces all three bytes.
    Paint(Axial({0, 0, 100, 0, 0, 1, 1, 1}, magenta, leaving), 9);
    const Bytes pixels = Pixels();
    EXPECT_EQ(Bytes(pixels.begin(), pixels.begin() + std::ssize(expected)), expected);
  }
}

// A gradient in a turned and stretched object fills it however far somebody zooms in or out.
TEST_F(Shadings, FillTheirObjectAtEveryScale) {
  for (const float scale : {1e-6f, 1.0f, 500.0f, 1e5f, 1e9f}) {
    UsePage(gray, 8);
    OLMImageInterface.InitBuffer(page, kPaper);
    OLMPortInterface.Translate(port, kSide / 2, kSide / 2);
    OLMPortInterface.Rotate(port, 42);
    OLMPortInterface.Scale(port, scale, scale / 6);
    // In units of the scaled port this is the width of the page, so the axis reaches past the page
    // on both sides at any scale.
    const float side = kSide / scale;
    EXPECT_FALSE(OLMPortInterface.ShadingFill(
        port,
        Keep(Axial({-side, 0, side, 0, 0, 1, 1, 1}, NewFunctionList({NewBlend({0}, {0.5f})})))));
    // The ramp ends at 0.5, about level 128, and can't produce the paper's 243. A pixel with that
    // level was therefore missed.
    EXPECT_EQ(std::ranges::count(Pixels(), kPaper), 0) << scale;
  }
}

// Maps have such coordinates, in metres or millimetres, turned or not.
TEST_F(Shadings, ShadingFillPaintsAllOfAShadingHoweverFarAway) {
  for (const float angle : {0.0f, 25.0f}) {
    for (const auto& [origin, scale] :
         {std::pair{0.0f, 1.0f}, {5e6f, 1.0f}, {4e7f, 0.01f}, {1e10f, 1e-7f}, {0.0f, 1e-9f}}) {
      // Moves the origin to the corner of the page after scaling. With an origin of 4e7 and a
      // scale of 0.01 the offset is -4e5, and large numbers have to cancel.
      const OLMMatrix toPage = {scale, 0, 0, scale, -origin * scale, -origin * scale};
      // On an unturned page these are x = 32 and x = 96: a band 64 pixels wide, wherever the
      // origin lies.
      const float start = origin + 32 / scale, end = origin + 96 / scale;
      Bytes pages[2];
      // The first picture comes from ShadingFill, which has to find out for itself what the
      // shading covers. The second fills the clip with the same shading as a colour.
      for (const bool isFill : {false, true}) {
        UsePage(gray, 8);
        OLMImageInterface.InitBuffer(page, kPaper);
        OLMPortInterface.Rotate(port, angle);
        OLMPortInterface.Concat(port, &toPage);
        ZEVContainer* paint = Keep(Axial({start, origin, end, origin, 0, 1, 0, 0}));
        OLMPortInterface.SetColorServer(port, paint, nullptr, 0);
        EXPECT_FALSE(isFill ? OLMPortInterface.FillClip(port)
                            : OLMPortInterface.ShadingFill(port, paint));
        pages[isFill] = Pixels();
      }
      // The ramp also passes through the paper's level, so some painted pixels aren't counted. A
      // full band has 64 * 120 = 7680 pixels, which leaves room for that above 5000.
      const auto painted = std::ranges::count_if(pages[1], [](int v) { return v != kPaper; });
      EXPECT_GT(painted, 5000);
      // The column on the far side is only touched.
      EXPECT_NEAR(std::ranges::count_if(pages[0], [](int v) { return v != kPaper; }), painted,
                  2 * kSide)
          << angle << ' ' << scale;
    }
  }
}

TEST_F(Shadings, FollowTheirMatrixAndBoundingBox) {
  const AxialShadingCoords axis = {0, 0, 1, 0, 0, 1, 1, 1};
  // Maps the unit square to a diamond with the corners (60, 10), (100, 50), (60, 90) and (20, 50).
  // The bounding box is that square, so it turns with the shading and also cuts off both
  // extensions.
  const OLMMatrix diamond = {40, 40, -40, 40, 60, 10};
  const OLMRect bbox = {0, 0, 1, 1};
  ZEVContainer* paint = OLMNewPaintInterface.NewAxialShadingServer(gray, &axis, blackToWhite,
                                                                   &diamond, nullptr, &bbox, 0);
  Paint(paint);
  // On row 30 the diamond goes from 40 to 80. Pixel 56 comes from x = 0.2 and y = 0.3, and the
  // axis follows x, hence 51.
  EXPECT_THAT(Row(30, {37, 56, 83}), ElementsAre(kPaper, 51, kPaper));
  const Bytes filled = Pixels();
  OLMImageInterface.InitBuffer(page, kPaper);
  // ShadingFill must obey the matrix and the box just as filling with the colour does.
  EXPECT_FALSE(OLMPortInterface.ShadingFill(port, paint));
  EXPECT_EQ(Pixels(), filled);
}

TEST_F(Shadings, ServeAsColorAndSoftMaskAtOnce) {
  // One object is in use twice during the same fill, so neither use may disturb the state of the
  // other.
  ZEVContainer* paint = Keep(Radial({60, 60, 20, 60, 60, 59, 0, 1, 0, 0}));
  OLMPortInterface.SetAlphaServer(port, paint, nullptr, 0);
  Paint(paint, 0);
  // The centre lies in the hole of the inner circle and gets nothing. Pixel 99 is about halfway
  // between the circles: roughly half gray through half alpha over black, near a quarter of 255.
  EXPECT_THAT(Row(60, {60, 99}), ElementsAre(0, 64));
}

TEST_F(Shadings, Radial) {
  Paint(Radial({60, 60, 0, 60, 60, 50, 0, 1, 0, 0}));
  // The radius grows from 0 to 50, so pixels 50 and 70, both 10 away from the centre, have 51.
  EXPECT_THAT(Row(60, {9, 10, 50, 60, 70, 111}), ElementsAre(kPaper, 255, 51, 0, 51, kPaper));

  // One circle inside the other: a hole, unless it is extended.
  Paint(Radial({50, 60, 10, 60, 60, 50, 0, 1, 0, 0}));
  // At x = 34 the circle passes where 16 + 10s = 10 + 40s, so s = 0.2. At x = 70 it is 20 - 10s =
  // 10 + 40s, which gives the same. Pixel 50 lies inside the smaller circle.
  EXPECT_THAT(Row(60, {9, 34, 50, 70, 111}), ElementsAre(kPaper, 51, kPaper, 51, kPaper));
  Paint(Radial({50, 60, 10, 60, 60, 50, 0, 1, 1, 1}));
  EXPECT_THAT(Row(60, {9, 34, 50, 70, 111}), ElementsAre(255, 51, 0, 51, 255));

  // Apart: a cone, in which the later circle wins.
  Paint(Radial({20, 60, 10, 80, 60, 20, 0, 1, 0, 0}));
  // At x = 80 two circles pass: s = 1.4 is beyond the end and doesn't count, so 60 - 60s = 10 +
  // 10s gives s = 5/7 and 182.
  EXPECT_THAT(Row(60, {9, 20, 80, 101}), ElementsAre(kPaper, 51, 182, kPaper));
  // Halfway the cone has a radius of 15, and this point is 20 away from its axis.
  EXPECT_EQ(At(page, 50, 40), kPaper);
}

// This holds with and without extension. A background is painted as beside any other shading.
TEST_F(Shadings, TwoEqualCirclesPaintNothing) {
  for (const float radius : {0.0f, 20.0f}) {
    for (const int32_t extend : {0, 1}) {
      Paint(Radial({60, 60, radius, 60, 60, radius, 0, 1, extend, extend}));
      for (int i = 0; i < 120 * 120; ++i) ASSERT_EQ(At(page, i % 120, i / 120), kPaper) << radius;
    }
  }
}

// The published formula: the largest s whose circle passes through the point, if the shading goes
// that far and the radius isn't negative. Nothing outside.
std::optional<double> RadialAt(const RadialShadingCoords& c, double x, double y) {
  const double dx = c.x1 - c.x0, dy = c.y1 - c.y0, dr = c.r1 - c.r0;
  const double px = x - c.x0, py = y - c.y0;
  // The distance from the point to the centre at s must equal the radius at s. Squared and sorted
  // by powers, that is a * s * s - 2 * b * s + constant = 0.
  const double a = dx * dx + dy * dy - dr * dr, b = px * dx + py * dy + c.r0 * dr;
  // Where no circle passes through the point, the root is not a number. The comparisons below then
  // fail for both solutions and the answer is empty.
  const double constant = px * px + py * py - c.r0 * c.r0, root = std::sqrt(b * b - a * constant);
  // If a is 0 the equation is linear and has this one solution. That is so when the distance of
  // the centres equals the difference of the radii.
  std::vector<double> roots = {constant / (2 * b)};
  if (a != 0) roots = {(b + root) / a, (b - root) / a};
  // Dividing by a negative a turns the two solutions around, so they must be sorted to try the
  // larger one first.
  std::ranges::sort(roots, std::greater());
  for (const double s : roots)
    if (c.r0 + s * dr >= 0 && (s >= 0 || c.extendBefore) && (s <= 1 || c.extendAfter))
      return std::clamp(s, 0.0, 1.0);
  return {};
}

TEST_F(Shadings, RadialFollowsItsFormula) {
  constexpr int kGray = 119;
  Paint(Radial({36, 60, 24, 48, 60, 36, 0, 1, 1, 1}), kGray);  // touching from inside
  // Both circles touch the line x = 12, so pixel 6 lies outside even with extension. To the right
  // the edge of circle s is at 60 + 24s, which makes pixel 78 lie at 0.75, or 191.
  EXPECT_THAT(Row(60, {6, 36, 60, 78, 84, 115}), ElementsAre(kGray, 0, 0, 191, 255, 255));

  // The fixed seed gives the same circles in each run, so the numbers in a message can be found
  // again.
  std::mt19937 random(3);
  const auto below = [&](int end) { return static_cast<float>(random() % end); };
  for (int round = 0; round < 400; ++round) {
    // The circles lie apart, cross, lie one in the other, or are points. Every second pair touches
    // from inside: the distance of the circles is the difference of their radii.
    RadialShadingCoords c = {20 + below(80), 20 + below(80), below(30), 20 + below(80),
                             20 + below(80), below(60),      0,         1,
                             round & 1,      round >> 1 & 1};
    if (round & 4) {
      const float step = below(8), isSlanted = below(2);
      // The step goes along (3, 4) or (5, 0), both of length 5, and the radius grows by 5 per
      // step. A step of 2 moves the centre by (6, 8), a distance of 10, and adds 10 to the radius,
      // exactly in floats.
      c.x1 = c.x0 + step * (isSlanted ? 3 : 5);
      c.y1 = c.y0 + step * (isSlanted ? 4 : 0);
      c.r1 = c.r0 + step * 5;
      if (round & 8) std::swap(c.x0, c.x1), std::swap(c.y0, c.y1), std::swap(c.r0, c.r1);
    }
    // With a shared centre the radii may be equal as well. Then a and b are both 0 and RadialAt
    // would divide by 0.
    if (c.x0 == c.x1 && c.y0 == c.y1) continue;
    Paint(Radial(c), kGray);
    for (int y = 0; y < kSide; y += 3) {
      for (int x = 0; x < kSide; ++x) {
        // Boundaries may lie a bit aside.
        const auto value = [&](double offset) {
          const std::optional<double> s = RadialAt(c, x + offset, y + offset / 2);
          // Nothing there is -100, far enough from the levels that a step over the edge always
          // counts as a large change.
          return s ? 254 * *s : -100;
        };
        const double exact = value(0);
        // Leaves out points where a tenth of a pixel changes the result by more than 5: edges of
        // the shading, jumps between its two solutions and very steep places.
        if (std::abs(value(0.1) - exact) > 5 || std::abs(value(-0.1) - exact) > 5) continue;
        ASSERT_NEAR(At(page, x, y), exact < 0 ? kGray : exact, 4)
            << x << ' ' << y << ": " << c.x0 << ' ' << c.y0 << ' ' << c.r0 << ", " << c.x1 << ' '
            << c.y1 << ' ' << c.r1 << ' ' << c.extendBefore << c.extendAfter;
      }
    }
  }
}

// The circles share the tangent x = -12, which lies on a column of pixels however it is rounded.
TEST_F(Shadings, PixelsOnATangentOfTheCirclesAreInside) {
  const RadialShadingCoords circles = {11, 17.875f, 23, 25, 7, 37, 0, 1, 0, 1};
  // The tangent moves to -0.75 * -12 + 42 = 51 on the page and the shading lies to its left. Pixel
  // 51 is thus the last one inside and 52 is outside.
  const OLMMatrix matrix = {-0.75f, 0, 0, 1.375f, 42, 27};
  Paint(OLMNewPaintInterface.NewRadialShadingServer(gray, &circles, blackToWhite, &matrix, nullptr,
                                                    nullptr, 0));
  for (int y = 38; y < 50; ++y) EXPECT_NE(At(page, 51, y), kPaper) << y;
  EXPECT_EQ(At(page, 52, 40), kPaper);
}

TEST_F(Shadings, RadialLooksTheSameInSmallUnits) {
  // A power of two, so that dividing the lengths and multiplying by the matrix lose no bits.
  constexpr float kUnit = 4096;
  const OLMMatrix enlarge = {kUnit, 0, 0, kUnit, 0, 0};
  for (RadialShadingCoords c : {RadialShadingCoords{50, 60, 10, 60, 60, 30, 0, 1, 1, 1},
                                {20, 60, 0, 50, 70, 20, 0, 1, 0, 0}}) {
    Paint(Radial(c));
    const Bytes expected = Pixels();
    for (float* length : {&c.x0, &c.y0, &c.r0, &c.x1, &c.y1, &c.r1}) *length /= kUnit;
    Paint(OLMNewPaintInterface.NewRadialShadingServer(gray, &c, blackToWhite, &enlarge, nullptr,
                                                      nullptr, 0));
    // The pictures must be equal byte for byte, which rules out fixed tolerances on lengths or
    // areas inside the shading.
    EXPECT_TRUE(Pixels() == expected);
  }
}

TEST_F(Shadings, InksWithPlatesLeaveALabPageNeutral) {
  UsePage(NewSpace(OLMFamilyLab), 24);
  const float black = 0, tint = 0.2f;
  ZEVContainer* all =
      Keep(OLMNewColorSpaceInterface.NewSeparationColorSpace("All", gray, &black, 1, 0, 0));
  // Gives this ink a plate of its own on a page that has no inks.
  OLMPortInterface.DefineSpotColorPlate(port, all);
  Paint(Axial({50, 0, 60, 0, 0, 1, 0, 0}, NewFunctionList({NewBlend({tint}, {tint})}), all, &tint));
  // Pixel 55, in the middle of the axis. A tint of 0.2 leaves a lightness of 0.8, which is 204,
  // and 128 is neutral for the other two components.
  EXPECT_THAT(Row(0, {165, 166, 167}), ElementsAre(204, 128, 128));
  EXPECT_THAT(Row(0, {0, 1, 2}), ElementsAre(204, 128, 128)) << "the background";
}

// Adds gradients made of colour stops to the fixture. NewPaint turns a list of stops into a paint;
// kind 0 runs along a line and 1 outwards from a point. Of the extend values used here, 0 paints
// nothing past the ends, 3 goes on with the end colours, 4 repeats and 5 reflects.
class Gradients : public Shadings {
 protected:
  // The midpoint tells where, between this stop and the next, both colours are mixed equally. The
  // colour has as many components as its own space needs, since the stops of a gradient may have
  // different spaces.
  struct Stop {
    float position, midpoint;
    ZEVContainer* space;
    Floats color;
  };
  // Makes a gradient that begins at x = 10 and is 50 pixels long.
  ZEVContainer* NewPaint(int32_t kind, int32_t extend, const std::vector<Stop>& stops,
                         float angle = 0, float focalDistance = 0, int32_t transfer = 0) {
    OLMGradient* gradient =
        OLMUtilsInterface.OLMGradientNew(kind, static_cast<int32_t>(stops.size()), extend);
    int32_t index = 0;
    for (const Stop& stop : stops)
      OLMUtilsInterface.OLMGradientSetColorStop(gradient, index++, stop.position, stop.midpoint,
                                                stop.space, stop.color.data());
    ZEVContainer* paint = OLMNewPaintInterface.NewGradientServer(
        gradient, nullptr, 10, 60, 50, angle, focalDistance, 0, 0, transfer);
    // The paint holds on to the gradient itself, so it can still be painted and asked for its
    // gradient after this.
    OLMUtilsInterface.OLMGradientRelease(gradient);
    // This is null if the stops are refused, as StopsAndMidpoints expects for a single stop and
    // for stops in falling order.
    return paint;
  }
  std::vector<Stop> BlackToWhite(float midpoint = 0.5f) {
    return {{0, midpoint, gray, {0}}, {1, 0.5f, gray, {1}}};
  }
  // Allows each level to be off by 2, and demands as many values as expected.
  static auto Near(const std::vector<double>& row) {
    return testing::Pointwise(testing::DoubleNear(2), row);
  }
};

TEST_F(Gradients, StopsAndMidpoints) {
  for (const float midpoint : {0.2f, 0.5f, 0.8f}) {
    Paint(NewPaint(0, 3, BlackToWhite(midpoint)));
    // The middle gray moves with the midpoint: for 0.2 it is at pixel 10 + 50 * 0.2 = 20.
    EXPECT_NEAR(At(page, 10 + static_cast<int>(std::lround(50 * midpoint)), 0), 127, 2) << midpoint;
  }
  // Short of both ends, and in different spaces.
  Paint(NewPaint(0, 0, {{0.2f, 0.5f, rgb, {1, 0, 0}}, {0.8f, 0.5f, gray, {0.7f}}}));
  // Red is 0.3 in gray, about 77, and 0.7 is 178. The stops lie at pixels 20 and 50, and between
  // the ends of the gradient and the stops their colours simply continue. Pixels 9 and 61 are past
  // the ends.
  EXPECT_THAT(Row(0, {9, 10, 20, 35, 50, 60, 61}), Near({kPaper, 77, 77, 127, 178, 178, kPaper}));

  const uint8_t colors[] = {9, 9, 9, 77, 77, 77, 178, 178, 178};
  ZEVContainer* palette =
      Keep(OLMNewColorSpaceInterface.NewIndexedColorSpace(rgb, colors, 3, 3, 0));
  Paint(NewPaint(0, 0, {{0.2f, 0.5f, palette, {1}}, {0.8f, 0.5f, palette, {2}}}));
  // The colours behind the indexes are mixed, not the indexes: halfway between the entries 77 and
  // 178 is 127, which no entry has.
  EXPECT_THAT(Row(0, {10, 20, 35, 50}), Near({77, 77, 127, 178}));

  EXPECT_FALSE(NewPaint(0, 0, {{0, 0.5f, gray, {0}}}));
  EXPECT_FALSE(NewPaint(0, 0, {{0.6f, 0.5f, gray, {0}}, {0.4f, 0.5f, gray, {1}}}));
}

TEST_F(Gradients, RepeatAndReflect) {
  for (const int32_t kind : {0, 1}) {
    Paint(NewPaint(kind, 4, BlackToWhite()));
    // Pixel 70 is 60 from the start, 1.2 lengths, and begins again at 0.2, or 51. Pixel 100 is at
    // 1.8, which gives 0.8, or 204.
    EXPECT_THAT(Row(60, {20, 70, 100}), Near({51, 51, 204}));
    Paint(NewPaint(kind, 5, BlackToWhite()));
    // Every second length runs backwards: 1.2 becomes 0.8 and 1.8 becomes 0.2. Pixel 0, before the
    // start, mirrors to 0.2 as well.
    EXPECT_THAT(Row(60, {0, 20, 70, 100}), Near({51, 51, 204, 51}));
  }
}

// A gradient that begins again, or changes its colour at once, on a line through corners of pixels; and
// stripes of a function.
TEST_F(Gradients, ColorsThatMeetBetweenPixelsAreTheSameAnywhereOnAPage) {
  const std::vector<Stop> stops = {
      {0, 0.5f, gray, {0}}, {0.4f, 0.5f, gray, {0}}, {0.4f, 0.5f, gray, {1}}, {1, 0.5f, gray, {1}}};
  std::vector<ZEVContainer*> paints;
  for (const int32_t extend : {3, 4})
    for (float angle = 0; angle < 360; angle += 45)
      for (const int32_t kind : {0, 1})
        paints.push_back(Keep(NewPaint(kind, extend, stops, angle, 0.5f)));

  // Drops the second input and rounds the first down to quarters: 0.6 becomes 2.4, then 2, then
  // 0.5. That makes four stripes.
  const OLMCalculatorItem items[] = {{OLMItemOperator, {OLMOpPop}}, {OLMItemReal, {.real = 4}},
                                     {OLMItemOperator, {OLMOpMul}}, {OLMItemOperator, {OLMOpFloor}},
                                     {OLMItemReal, {.real = 4}},    {OLMItemOperator, {OLMOpDiv}}};
  const OLMCalculatorBlock program = {std::size(items), items};
  const float range[] = {0, 1};
  ZEVContainer* stripes =
      NewFunctionList({OLMNewFunctionInterface.NewPCFunction(2, nullptr, 1, range, &program)});
  // A quarter of each side is a whole number of pixels, so the stripes meet exactly between
  // pixels, where the smallest rounding error would decide.
  for (const float side : {20.0f, 28.0f, 60.0f, 100.0f}) {
    OLMMatrix matrix = {side, 0, 0, side, 3, 0};
    const FunctionShadingDomain domain = {&matrix, 0, 1, 0, 1};
    paints.push_back(Keep(OLMNewPaintInterface.NewFunctionShadingServer(
        gray, &domain, stripes, nullptr, nullptr, nullptr, 0)));
  }

  for (size_t i = 0; i < paints.size(); ++i) {
    Bytes pages[2];
    for (const int place : {0, 1}) {
      // The second page lies far off in both directions, and the port is moved by as much, so both
      // pictures show the same part of the paint.
      const int x = 700 * place, y = -90 * place;
      UsePage(gray, 8, {x, y, x + kSide, y + kSide});
      OLMPortInterface.Translate(port, static_cast<float>(x), static_cast<float>(y));
      Paint(paints[i]);
      pages[place] = Pixels();
    }
    // Compared without tolerance: a single pixel that falls on the other side of an edge fails.
    EXPECT_TRUE(pages[0] == pages[1]) << i;
  }
}

TEST_F(Gradients, StripesAreAsWideAsTheySayOnTurnedAndMirroredPages) {
  constexpr int kStripes = 5, kStart = 10, kWidth = 10;
  std::vector<Stop> stops;
  // Two stops of the same colour enclose each stripe, so the colour is constant within it and
  // jumps where two stops share a position.
  for (int i = 0; i < kStripes; ++i)
    for (const int end : {i, i + 1})
      stops.push_back(
          {static_cast<float>(end) / kStripes, 0.5f, gray, {static_cast<float>(i % 2)}});
  for (const float scale : {1.0f, 2.0f, 7.0f, -1.0f, -2.0f, -7.0f}) {
    // A negative scale mirrors the gradient off the page, and starting from the far edge brings it
    // back.
    const float start = scale < 0 ? kSide : 0;
    for (const bool isDown : {false, true}) {
      // The second matrix swaps the axes, so that the gradient runs down the page.
      const OLMMatrix across = {scale, 0, 0, 1, start, 0}, down = {0, scale, 1, 0, 0, start};
      UsePage(gray, 8);
      OLMPortInterface.Concat(port, isDown ? &down : &across);
      Paint(NewPaint(0, 3, stops));
      for (int i = 0; i < kSide; ++i) {
        // Takes the centre of the pixel back to the gradient's own units. With a scale of -2,
        // pixel 19 gives (19.5 - 120) / -2 = 50.25, which is in stripe 4 and black.
        const float place = (static_cast<float>(i) + 0.5f - start) / scale;
        // Places before the start or past the end take the outer stripes, as the extension does.
        const int stripe = std::clamp(static_cast<int>(place - kStart) / kWidth, 0, kStripes - 1);
        ASSERT_EQ(isDown ? At(page, 0, i) : At(page, i, 0), stripe % 2 * 255) << scale << ' ' << i;
      }
    }
  }
}

TEST_F(Gradients, OuterStopsWithoutWidthShowOnlyBeyondTheEnds) {
  const std::vector<Stop> stops = {
      {0, 0.5f, gray, {1}}, {0, 0.5f, gray, {0}}, {1, 0.5f, gray, {0}}, {1, 0.5f, gray, {0.8f}}};
  for (const int32_t kind : {0, 1}) {
    for (const int32_t extend : {4, 5}) {
      Paint(NewPaint(kind, extend, stops));
      // A repeated or reflected gradient has nothing beyond its ends, so the white and the 0.8
      // stop never show, not even as a thin line where it begins again.
      for (int x = 0; x < kSide; ++x) ASSERT_EQ(At(page, x, 60), 0) << kind << extend << ' ' << x;
    }
    Paint(NewPaint(kind, 3, stops));
    // Past the end at 60 the last stop shows, 0.8 or 204, while pixel 59 is still black.
    EXPECT_THAT(Row(60, {12, 59, 61, 119}), ElementsAre(0, 0, 204, 204));
  }
}

TEST_F(Gradients, AngleFocusAndLinearLight) {
  ZEVContainer* upwards = NewPaint(0, 3, BlackToWhite(), 90);
  Paint(upwards);
  // The gradient starts at y = 60 and runs up the page, so row 50 is a fifth along. The column
  // doesn't matter.
  EXPECT_NEAR(At(page, 77, 50), 51, 2);
  OLMGradient* gradient = nullptr;
  float length = 0, angle = 0;
  OLMPaintInterface.GetAxialParameters(upwards, &gradient, nullptr, nullptr, nullptr, &length,
                                       &angle, nullptr);
  EXPECT_TRUE(gradient && length == 50 && angle == 90);

  Paint(NewPaint(1, 3, BlackToWhite(), 0, 0.5f));
  // The focus is half a radius to the right of the centre, at x = 35, and is black. From there the
  // circle's edge is 25 away on the right and 75 on the left, so pixels 40 and 20 are both a fifth
  // along.
  EXPECT_THAT(Row(60, {20, 35, 40, 60}), Near({51, 0, 51, 254}));

  OLMPortInterface.SetBlendingGamma(port, 2);
  Paint(NewPaint(0, 3, BlackToWhite(), 0, 0, 1));
  // Mixed in light with a gamma of 2, the middle of black and white is the square root of 0.5,
  // about 0.707, or 180 instead of 127.
  EXPECT_NEAR(At(page, 35, 0), 180, 2);
}

TEST_F(Gradients, PaintsStayAsTheyWereMade) {
  OLMGradient* gradient = OLMUtilsInterface.OLMGradientNew(0, 2, 3);
  const Floats red = {1, 0, 0}, white = {1};
  OLMUtilsInterface.OLMGradientSetColorStop(gradient, 0, 0, 0.5f, rgb, red.data());
  OLMUtilsInterface.OLMGradientSetColorStop(gradient, 1, 1, 0.5f, gray, white.data());
  ZEVContainer* paint =
      Keep(OLMNewPaintInterface.NewGradientServer(gradient, nullptr, 10, 60, 50, 0, 0, 0, 0, 0));
  // Asks the paint which gradient it has now.
  const auto given = [&] {
    OLMGradient* answer = nullptr;
    OLMPaintInterface.GetAxialParameters(paint, &answer, nullptr, nullptr, nullptr, nullptr,
                                         nullptr, nullptr);
    return answer;
  };
  EXPECT_EQ(given(), gradient);
  // Changes the gradient after the paint was made from it. The paint must keep the red.
  OLMUtilsInterface.OLMGradientSetColorStop(gradient, 0, 0, 0.5f, gray, white.data());
  Paint(paint);
  // Pixel 5 is before the start and shows the first stop, where red is 77 in gray and the new
  // white would be 255.
  EXPECT_EQ(At(page, 5, 5), 77);
  // The paint and the changed gradient have parted, so its answer is another object than before.
  EXPECT_NE(given(), gradient);
  OLMUtilsInterface.OLMGradientRelease(gradient);
}

// Black and dark gray have 52 levels between them.
TEST_F(Gradients, DarkColorsHaveAllTheirLevelsInLinearLight) {
  for (ZEVContainer* space : {gray, NewSpace(OLMFamilyCMYK)}) {
    const bool isInk = space != gray;
    UsePage(space, isInk ? 32 : 8, {0, 0, 600, 1});
    OLMPortInterface.SetBlendingGamma(port, 2.2f);
    const Floats black = {0, 0, 0, 1}, dark = {0, 0, 0, 0.8f};
    std::vector<Stop> stops = {{0, 0.5f, gray, {0}}, {1, 0.5f, gray, {0.2f}}};
    if (isInk) stops = {{0, 0.5f, space, black}, {1, 0.5f, space, dark}};
    // Stretches the gradient to 500 pixels, from 100 to 600, so there are many more pixels than
    // levels.
    const OLMMatrix wide = {10, 0, 0, 1, 0, 0};
    OLMPortInterface.Concat(port, &wide);
    Paint(NewPaint(0, 3, stops, 0, 0, 1));
    std::set<int> levels;
    for (int x = 100; x < 600; ++x) levels.insert(At(page, isInk ? 4 * x + 3 : x, 0));
    // With a gamma of 2.2 the level 0.2 is about 0.029 in light. A table with 256 even steps of
    // light would have only about eight for this ramp.
    EXPECT_GE(levels.size(), 45u) << isInk;
  }
}

TEST_F(Shadings, FunctionsOfTwoInputs) {
  const float range[] = {0, 1};
  const uint32_t size[] = {2, 2};
  const OLMSampledFunctionParams linear = {1, nullptr, nullptr, size},
                                 cubic = {3, nullptr, nullptr, size};
  ZEVContainer* samples = Keep(
      OLMNewDataSourceInterface.NewSampleFunctionDataSource(NewBuffer(Bytes{0, 0, 0, 255}), 8));
  const OLMCalculatorItem multiply = {OLMItemOperator, {OLMOpMul}};
  const OLMCalculatorBlock product = {1, &multiply};
  UsePage(rgb, 24);
  // One function for each component, of three kinds. The four samples are 0 except where both
  // inputs are 1, so red is x * y by linear interpolation, green by cubic, and blue by
  // calculation.
  ZEVContainer* functions = NewFunctionList(
      {OLMNewFunctionInterface.NewSampledFunction(2, nullptr, 1, range, &linear, samples),
       OLMNewFunctionInterface.NewSampledFunction(2, nullptr, 1, range, &cubic, samples),
       OLMNewFunctionInterface.NewPCFunction(2, nullptr, 1, range, &product)});
  OLMMatrix matrix = {64, 0, 0, 64, 10, 0};
  FunctionShadingDomain domain = {&matrix, 0, 1, 0, 1};
  // Takes the domain by reference, so that the change below reaches the next call.
  const auto newShading = [&](ZEVContainer* space) {
    return OLMNewPaintInterface.NewFunctionShadingServer(space, &domain, functions, nullptr,
                                                         nullptr, nullptr, 0);
  };
  Paint(newShading(rgb), 7);
  // Pixel 42 on row 32 is the middle of the domain, 0.5 * 0.5 = 0.25 or 64. Pixels 9 and 75 lie
  // outside the 64 pixels from 10 on and keep the 7.
  EXPECT_THAT(Row(32, {27, 30, 126, 128, 225}), ElementsAre(7, 0, 64, 64, 7));
  EXPECT_NEAR(At(page, 127, 32), 64, 3);
  EXPECT_EQ(At(page, 126, 65), 7);

  // Three functions don't fit a space of one component, so no paint is made.
  EXPECT_FALSE(newShading(gray));
  domain.y1 = 2;
  // The domain now asks for y up to 2, while the functions are defined up to 1. That is refused
  // too.
  EXPECT_FALSE(newShading(rgb));
}

// A pixel has the colour that the function gives for its point, with any ranges and domains.
TEST_F(Shadings, FunctionsOfTwoInputsHaveTheirOwnValues) {
  std::mt19937 random(5);
  // Steps of a sixteenth of the interval, with both ends possible.
  const auto between = [&](float least, float most) {
    return least + (most - least) * static_cast<float>(random() % 17) / 16;
  };
  const OLMCalculatorItem items[] = {{OLMItemOperator, {OLMOpPop}}};
  const OLMCalculatorBlock pop = {1, items};
  const uint32_t size[] = {3, 2};
  const OLMSampledFunctionParams linear = {1, nullptr, nullptr, size};
  ZEVContainer* samples = Keep(OLMNewDataSourceInterface.NewSampleFunctionDataSource(
      NewBuffer(Bytes{0, 90, 200, 255, 30, 100}), 8));
  for (int round = 0; round < 60; ++round) {
    const float x0 = between(-2, 1), y0 = between(-2, 1);
    // Each domain is at least 0.25 wide, so the matrix below never divides by 0.
    const float x1 = x0 + between(0.25f, 3), y1 = y0 + between(0.25f, 3);
    // The range may lie partly or wholly outside 0 to 1, which is why the expected value is
    // clamped before it is compared with a level.
    const float least = between(-2, 0.5f), range[] = {least, least + between(0.25f, 3)};
    const float box[] = {x0, x1, y0, y1};
    ZEVContainer* function = Keep(
        round & 1 ? OLMNewFunctionInterface.NewPCFunction(2, box, 1, range, &pop)
                  : OLMNewFunctionInterface.NewSampledFunction(2, box, 1, range, &linear, samples));
    // Spreads the domain over 100 by 100 pixels, whatever its size: x0 goes to 0 and x1 to 100.
    OLMMatrix matrix = {100 / (x1 - x0),      0, 0, 100 / (y1 - y0), -x0 * 100 / (x1 - x0),
                        -y0 * 100 / (y1 - y0)};
    const FunctionShadingDomain domain = {&matrix, x0, x1, y0, y1};
    Paint(OLMNewPaintInterface.NewFunctionShadingServer(gray, &domain, NewFunctionList({function}),
                                                        nullptr, nullptr, nullptr, 0));
    for (int y = 1; y < 100; y += 7) {
      for (int x = 1; x < 100; ++x) {
        const float in[] = {x0 + (x1 - x0) * static_cast<float>(x) / 100,
                            y0 + (y1 - y0) * static_cast<float>(y) / 100};
        float value = 0;
        OLMFunctionInterface.ApplyFunction(function, in, &value);
        ASSERT_NEAR(At(page, x, y), 255 * std::clamp(value, 0.0f, 1.0f), 1.01)
            << "round " << round << " at " << x << ' ' << y;
      }
    }
  }
}

// One of the two circles lies so far away that floats can't place it.
TEST_F(Shadings, CirclesFarAwayLeaveTheNearOneItsShape) {
  for (const RadialShadingCoords& circles :
       {RadialShadingCoords{-3e9f, 60, 20, 60, 60, 20, 0, 1, 1, 1},
        RadialShadingCoords{60, 60, 20, -3e9f, 60, 20, 0, 1, 1, 1}}) {
    Paint(Radial(circles));
    // Equal radii make a band from y = 40 to 80. The rows just inside and outside both edges must
    // be right although the far centre leaves few digits for them.
    for (const int y : {0, 39, 41, 60, 79, 81, 119})
      EXPECT_EQ(At(page, 30, y) != kPaper, std::abs(y - 60) < 20) << circles.x0 << ' ' << y;
  }
}

// The rows of the triangle end where its near corners demand, though the far corner has lost all
// precision.
TEST_F(Shadings, ATriangleThatReachesFarAwayStaysWithinItsEdges) {
  Paint(Mesh(OLMMeshFreeForm, {0, 25, 51, 1, 0, 1e30f, 49, 0, 0, 0.5f, 44, 0.5f}));
  // The left edge runs from (0.5, 44) to (25, 51) and crosses row 50 between x = 21.5 and 25.
  // Pixel 10 is outside, pixel 24 is touched, and towards the far corner the row goes on.
  EXPECT_EQ(At(page, 10, 50), kPaper);
  EXPECT_NE(At(page, 24, 50), kPaper);
  EXPECT_NE(At(page, 100, 50), kPaper);
}

TEST_F(Shadings, TrianglesJoinAndOverlapInOrder) {
  // A square that is brighter to the right, and a gray triangle over it.
  Paint(Mesh(OLMMeshFreeForm,
             {0,   10,   10, 0, 0, 110,    10, 0.8f, 0, 10,     110, 0, 1,  110,
              110, 0.8f, 0,  0, 0, 0.999f, 0,  30,   0, 0.999f, 0,   0, 30, 0.999f}));
  // The gray triangle comes last and covers the corner of the square: 0.999 is 255.
  EXPECT_THAT(Row(12, {12, 115}), ElementsAre(255, kPaper));
  // Below the gray triangle. The fourth corner has flag 1 and reuses two earlier ones, and the
  // seam between both halves must not show in the ramp of 204 levels over 100 pixels.
  for (int y = 31; y < 110; ++y)
    for (int x = 10; x < 110; ++x) ASSERT_NEAR(At(page, x, y), 2.04 * (x - 10), 3) << x << ' ' << y;
}

// Pixels have the colours at their centres, and the outermost those in the middle of what is covered of them.
TEST_F(Shadings, TrianglesAreSampledWithinEachPixel) {
  Paint(Mesh(OLMMeshFreeForm, {0, 10.6f, 10, 0, 0, 13.6f, 10, 1, 0, 10.6f, 9000, 0}));
  // Pixel 10 is covered from 10.6 to 11, whose middle 10.8 gives 0.2 / 3, or 17. Pixel 11 takes
  // its centre 11.5, which is 0.3, or 77.
  EXPECT_THAT(Row(12, {9, 10, 11, 12, 13, 14}), ElementsAre(kPaper, 17, 77, 162, 229, kPaper));
  Paint(Mesh(OLMMeshFreeForm, {0, -500, 10, 0, 0, 600, 10, 0, 0, 70, 40, 1}));
  // Here the colour depends on the row alone. It rises by 1 over 30 rows, 8.5 levels each,
  // measured at the centres of the rows.
  for (int y = 10; y < 40; ++y)
    for (int x = 60; x < 70; ++x) ASSERT_NEAR(At(page, x, y), 8.5 * (y - 9.5), 1) << x << ' ' << y;
}

// All pixels that hold a corner are painted, and no pixel is darker or brighter than the corners.
TEST_F(Shadings, SmallTrianglesHaveAllTheirPixelsAndNoOtherColors) {
  std::mt19937 random(5);
  const auto share = [&] { return static_cast<float>(random() % 1000) / 999; };
  for (int i = 0; i < 2000; ++i) {
    Floats data;
    for (int corner = 0; corner < 3; ++corner)
      data.insert(data.end(), {0, 50 + 9 * share(), 50 + 3 * share(), 0.2f + 0.6f * share()});
    // The y of the three corners are at 2, 6 and 10.
    if (std::set{std::floor(data[2]), std::floor(data[6]), std::floor(data[10])}.size() == 1)
      continue;  // within one row
    Paint(Mesh(OLMMeshFreeForm, data));
    // The levels lie between 0.2 and 0.8, at most 204, so no painted pixel can be taken for paper.
    // The list makes minmax return values and not references to temporaries.
    const auto [least, most] = std::minmax({data[3], data[7], data[11]});
    for (size_t corner = 0; corner < 12; corner += 4)
      ASSERT_NE(At(page, static_cast<int>(data[corner + 1]), static_cast<int>(data[corner + 2])),
                kPaper)
          << i;
    for (const uint8_t value : Pixels())
      if (value != kPaper) {
        // Rounding may go either way, but not past the next whole level.
        ASSERT_GE(value, std::floor(255 * least)) << i;
        ASSERT_LE(value, std::ceil(255 * most)) << i;
      }
  }
}

// A pixel's colour doesn't depend on where a clip lets its row begin, not even by rounding: a blend mode may
// make much of one level.
TEST_F(Shadings, MeshesAreEqualInClippedHalves) {
  UsePage(rgb, 24);
  std::mt19937 random(11);
  const auto share = [&] { return static_cast<float>(random() % 1000) / 999; };
  for (int i = 0; i < 100; ++i) {
    Floats data;
    for (int corner = 0; corner < 3; ++corner) {
      // Coordinates go from -40 to 160, so many triangles are cut by the edges of the page.
      data.insert(data.end(), {0, share() * 200 - 40, share() * 200 - 40});
      for (int c = 0; c < 3; ++c) data.push_back(share());
    }
    ZEVContainer* mesh = Keep(OLMNewPaintInterface.NewMeshShadingServer(
        rgb, OLMMeshFreeForm,
        Keep(OLMNewDataSourceInterface.NewFloatArrayMeshDataSource(NewBuffer(data))), nullptr,
        nullptr, nullptr, nullptr, 0, 0));
    Bytes pictures[2];
    for (const bool isCut : {false, true}) {
      OLMImageInterface.InitBuffer(page, kPaper);
      for (const float left : {0.0f, 50.0f}) {
        // Saving and restoring takes the first clip away again. Without it the second half would
        // be clipped to nothing.
        OLMPortInterface.GSave(port);
        // When cut, the two passes paint 0 to 50 and 50 to 120. Otherwise both paint the whole
        // page, and as the mesh is opaque the second changes nothing.
        OLMPortInterface.Rect(port, isCut ? left : 0, 0, isCut && left == 0 ? 50 : kSide, kSide);
        OLMPortInterface.Clip(port);
        OLMPortInterface.NewPath(port);
        OLMPortInterface.SetColorServer(port, mesh, nullptr, 0);
        EXPECT_FALSE(OLMPortInterface.FillClip(port));
        OLMPortInterface.GRestore(port);
      }
      pictures[isCut] = Pixels();
    }
    ASSERT_EQ(pictures[0], pictures[1]) << i;
  }
}

TEST_F(Shadings, PackedLatticeWithAFunction) {
  // Coordinates of 8 bits, and 4 bits for a parameter from 10 to 20, then padding.
  const Bytes data = {10,  10, 0x00, 110, 10,  0xF0, 10,  60,  0x00,
                      110, 60, 0xF0, 10,  110, 0xF0, 110, 110, 0xF0};
  // The function is -1 + 0.1 * t, so it takes the parameters 10 to 20 to 0 to 1. Four bits of 0
  // decode to 10, and 15 decodes to 20.
  const float decode[] = {0, 255, 0, 255, 10, 20}, c0 = -1, c1 = -0.9f;
  const OLMInterpFunctionParams params = {&c0, &c1, 1};
  ZEVContainer* functions = NewFunctionList(
      {OLMNewFunctionInterface.NewInterpFunction(1, decode + 4, 1, nullptr, &params)});
  // The same bytes from memory and from a stream must give the same mesh.
  for (ZEVContainer* source : {OLMNewDataSourceInterface.NewBitArrayMeshDataSource(
                                   NewBuffer(data), 8, decode, 4, decode + 4, 1, 0),
                               OLMNewDataSourceInterface.NewStreamMeshDataSource(
                                   NewStream(data), 8, decode, 4, decode + 4, 1, 0)}) {
    Paint(OLMNewPaintInterface.NewLatticeShadingServer(gray, source, 2, nullptr, functions, nullptr,
                                                       nullptr, 0, 0));
    EXPECT_THAT(Row(30, {9, 10, 111}), ElementsAre(kPaper, 1, kPaper));
    EXPECT_NEAR(At(page, 60, 30), 127, 3);
    // The last row of the lattice is white on both sides. Along the left edge the level therefore
    // climbs from 0 at y = 60 to 1 at 110 and is half at 85.
    EXPECT_NEAR(At(page, 10, 85), 127, 6);
  }
}

TEST_F(Shadings, ADisplayListKeepsAMeshThatCameInAStream) {
  Floats data;  // longer than the chunks in which streams are read; the last triangle shows
  for (int i = 0; i <= 200; ++i) {
    // All triangles cover the same place with rising levels. The last has 200 / 500 = 0.4, or 102,
    // which shows only if the whole stream was read.
    const float level = static_cast<float>(i) / 500;
    data.insert(data.end(), {0, 0, 0, level, 0, 30, 0, level, 0, 0, 30, level});
  }
  ZEVSharedBuff* buffer = NewBuffer(data);
  ZEVContainer *stream = nullptr, *records = nullptr;
  ASSERT_FALSE(streams.NewPositionableBufferStream(&stream, buffer));
  ASSERT_FALSE(streams.NewPositionableMemoryStream(&records));
  ZEVContainer* mesh = Keep(OLMNewPaintInterface.NewMeshShadingServer(
      gray, OLMMeshFreeForm,
      Keep(OLMNewDataSourceInterface.NewFloatStreamMeshDataSource(Keep(stream))), nullptr, nullptr,
      nullptr, nullptr, 0, 0));
  ZEVContainer* list = Keep(OLMDisplayListPortInterface.NewPort(Keep(records), true, false));
  EXPECT_FALSE(OLMPortInterface.ShadingFill(list, mesh));
  // Wipes the source after recording. A list that read it again while playing would paint black.
  std::fill_n(static_cast<float*>(buffers.GetBuffer(buffer)), data.size(), 0.0f);

  OLMImageInterface.InitBuffer(page, kPaper);
  OLMDisplayListPortInterface.PlayDisplayList(list, port, nullptr);
  EXPECT_THAT(Row(5, {5, 40}), ElementsAre(102, kPaper));
}

TEST_F(Shadings, StitchedFunctionsAreEqualPieceByPiece) {
  // Makes new objects with each call, so equality has to come from comparing the pieces and the
  // bounds.
  const auto stitched = [&](float middle, float bound) {
    const OLMStitchFunctionParams params = {
        NewFunctionList({NewBlend({0}, {0.5f}), NewBlend({middle}, {1})}), &bound, nullptr};
    return Keep(OLMNewFunctionInterface.NewStitchFunction(1, nullptr, 1, nullptr, &params));
  };
  ZEVContainer* function = stitched(0.5f, 0.3f);
  EXPECT_TRUE(OLMFunctionInterface.FunctionEqual(function, stitched(0.5f, 0.3f)));
  EXPECT_FALSE(OLMFunctionInterface.FunctionEqual(function, stitched(0.6f, 0.3f)));
  EXPECT_FALSE(OLMFunctionInterface.FunctionEqual(function, stitched(0.5f, 0.4f)));
}

TEST_F(Shadings, Patches) {
  Paint(Mesh(OLMMeshCoonsPatches, Square({0, 0, 0.8f, 0})));
  // One bright corner of 0.8 at (100, 100) and three black ones: the level is 204 * u * v, where u
  // and v run from 0 to 1 over the 90 pixels.
  for (int y = 10; y < 100; ++y)
    for (int x = 10; x < 100; ++x)
      ASSERT_NEAR(At(page, x, y), 204.0 * (x - 10) * (y - 10) / 8100, 6) << x << ' ' << y;
  const Bytes coons = Pixels();
  // The four points before the colours are the inner ones of a tensor patch. They stand at the
  // thirds of the square, where a Coons patch with these sides has them implicitly, so the
  // pictures must be equal.
  Paint(OLMNewPaintInterface.NewMeshShadingFloatServer(
      gray, OLMMeshTensorPatches,
      NewBuffer(Square({40, 40, 40, 70, 70, 70, 70, 40, 0, 0, 0.8f, 0})), nullptr, nullptr, nullptr,
      nullptr, 0));
  EXPECT_EQ(Pixels(), coons);

  // A second patch on the right side, whose far side bulges: no gaps anywhere.
  const float background = 0.9f;
  // The second patch has flag 2 and takes its first side from the right side of the first, so it
  // gives eight points and two colours.
  Paint(Mesh(OLMMeshCoonsPatches, Square({0,  0,   0,  0,   2,   102, 10,  104, 10,  105, 10, 120,
                                          40, 120, 70, 105, 100, 104, 100, 102, 100, 0,   0}),
             nullptr, &background));
  for (int y = 10; y < 100; ++y)
    for (int x = 10; x < 105; ++x) ASSERT_EQ(At(page, x, y), 0) << x << ' ' << y;
  // The bulging side is a curve from x = 105 with control points at 120, which reaches 0.25 * 105
  // + 0.75 * 120 = 116.25 in the middle. Pixel 115 is inside and 118 shows the background.
  EXPECT_THAT(Row(55, {5, 115, 118}), ElementsAre(230, 0, 230));
}

// However small the patch, its middle is the mean of its corners.
TEST_F(Shadings, PatchesMixAllTheirCorners) {
  for (const float size : {6, 9, 11, 13, 30, 90}) {
    Floats data = Square({1, 0, 1, 0});
    // Shrinks the points towards (10, 10). The flag at 0 and the colours from 25 on stay.
    for (size_t i = 1; i < 25; ++i) data[i] = 10 + (data[i] - 10) * size / 90;
    Paint(Mesh(OLMMeshCoonsPatches, data));
    const int middle = 10 + static_cast<int>(size) / 2;
    // Opposite corners are equal, so cutting a small patch into two triangles would make its
    // middle black or white. The tolerance shrinks with the size, from 83 for 6 pixels to about 5
    // for 90.
    EXPECT_NEAR(At(page, middle, middle), 127, 500 / size) << size;
    for (int x = 15; x < 95 && size == 90; ++x)
      for (int y = 15; y < 95; ++y) {
        const double u = (x - 10) / 90.0, v = (y - 10) / 90.0;
        // Both white corners contribute their share, which makes a saddle.
        ASSERT_NEAR(At(page, x, y), 255 * (u * v + (1 - u) * (1 - v)), 5) << x << ' ' << y;
      }
  }
}

// The function is defined far beyond what the mesh has of it.
TEST_F(Shadings, AMeshHasAllColorsBetweenItsValues) {
  const float domain[] = {0, 10000}, range[] = {0, 1};
  // Divides by 100, so the inputs from 0 to 100 already give the full ramp and the range cuts off
  // the rest.
  const OLMCalculatorItem items[] = {{OLMItemInteger, {.integer = 100}},
                                     {OLMItemOperator, {OLMOpDiv}}};
  const OLMCalculatorBlock percent = {2, items};
  ZEVContainer* functions =
      NewFunctionList({OLMNewFunctionInterface.NewPCFunction(1, domain, 1, range, &percent)});
  Paint(Mesh(OLMMeshFreeForm, {0, 0, 0, 0, 0, 110, 0, 100, 0, 0, 110, 0}, functions));
  // A table of 256 even steps over the whole domain would have only about three entries for this
  // mesh.
  for (int x = 0; x < 100; ++x) ASSERT_NEAR(At(page, x, 1), 255 * x / 110, 4) << x;
}

TEST_F(Shadings, DamagedMeshesEndInAnError) {
  Floats cut = Square({0, 0, 0}), orphan = Square({0, 0, 0, 0}), unknown = orphan;
  // Flag 1 continues a patch, but there is none before it.
  orphan[0] = 1;
  unknown[0] = 4;
  // In order: a triangle with two corners, a first corner that continues nothing, a flag 3 after a
  // whole triangle, a coordinate that isn't a number, a patch that lacks a colour, and the two
  // patches with altered flags.
  const std::pair<int32_t, Floats> cases[] = {
      {OLMMeshFreeForm, {0, 1, 1, 0, 0, 5, 5, 0}},
      {OLMMeshFreeForm, {1, 1, 1, 0}},
      {OLMMeshFreeForm, {0, 1, 1, 0, 0, 5, 5, 0, 0, 1, 5, 0, 3, 2, 2, 0}},
      {OLMMeshFreeForm, {0, NAN, 1, 0, 0, 5, 5, 0, 0, 1, 5, 0}},
      {OLMMeshCoonsPatches, cut},
      {OLMMeshCoonsPatches, orphan},
      {OLMMeshCoonsPatches, unknown},
  };
  const float black = 0;
  for (const auto& [type, data] : cases) {
    // A background must not hide the error by filling the area before the mesh is read.
    for (const float* background : {static_cast<const float*>(nullptr), &black}) {
      ZEVContainer* other = NewPort(page);
      OLMPortInterface.SetColorServer(other, Keep(Mesh(type, data, nullptr, background)), nullptr,
                                      0);
      // The second fill must report the error again and not paint from what the first left behind.
      for (int fill = 0; fill < 2; ++fill) {
        ZEVError* error = OLMPortInterface.FillClip(other);
        EXPECT_TRUE(error);
        // The caller owns each error and gives it back.
        errors.Release(error);
      }
    }
  }
}

// Fills here and there show the same as one of the whole page.
TEST_F(Shadings, SmallFillsOfALargeMeshAreParts) {
  std::mt19937 random(7);
  const auto place = [&] { return static_cast<float>(random() % (16 * kSide)) / 16; };
  for (const int32_t type : {OLMMeshFreeForm, OLMMeshCoonsPatches}) {
    Floats data;
    for (int i = 0; i < (type == OLMMeshFreeForm ? 90000 : 9000); ++i) {
      const float x = place(), y = place(), gray = place() / kSide;
      if (type == OLMMeshFreeForm) {
        data.insert(data.end(), {0, x, y, gray, 0, x + 2, y, 0.5f, 0, x, y + 3, 0.9f});
        continue;
      }
      Floats patch = Square({gray, 0.2f, 0.5f, 0.9f});
      for (size_t c = 1; c < 25; c += 2) {
        // Makes the patch 3 pixels wide and 4.5 high, placed at x and y.
        patch[c] = x + patch[c] / 30;
        patch[c + 1] = y + patch[c + 1] / 20;
      }
      data.insert(data.end(), patch.begin(), patch.end());
    }
    ZEVContainer* paint = Keep(Mesh(type, data));
    Paint(paint);
    const Bytes whole = Pixels();
    OLMImageInterface.InitBuffer(page, kPaper);
    // A new port on the same page, with the same paint object that painted the whole.
    port = NewPort(page);
    OLMPortInterface.SetColorServer(port, paint, nullptr, 0);
    for (int i = 0; i < 576; ++i) {  // of 5 x 5 pixels, in no order
      // 103 and 576 have no common factor, so each of the 24 * 24 tiles comes up once. The second
      // is tile 103, in column 7 and row 4.
      const auto tile = static_cast<float>(i * 103 % 576);
      const float x = std::fmod(tile, 24.0f) * 5, y = std::floor(tile / 24) * 5;
      OLMPortInterface.Rect(port, x, y, x + 5, y + 5);
      EXPECT_FALSE(OLMPortInterface.Fill(port));
    }
    EXPECT_TRUE(Pixels() == whole) << type;
  }
}

// Subdividing them over their whole area would never end.
TEST_F(Shadings, HugePatchesAreSubdividedOnlyNearThePage) {
  std::mt19937 random(2);
  std::uniform_real_distribution<float> far(-1e10f, 1e10f);
  for (int round = 0; round < 40; ++round) {
    // Starts with zeros, which makes the flag 0 and the colours black. Just the 24 coordinates are
    // replaced.
    Floats data(29);
    std::generate_n(data.begin() + 1, 24, [&] { return far(random); });
    // There is no expectation about pixels: the fill must end, and without an error.
    Paint(Mesh(OLMMeshCoonsPatches, data));
  }
}

TEST_F(Shadings, WildNumbersDoNoHarm) {
  std::mt19937 random(1);
  const auto wild = [&] {
    // Covers nothing at all, tiny values, the size of the page, and values so large that sums and
    // products overflow. 100 is there twice to have more of the coordinates near the page.
    const float scales[] = {0, 1e-30f, 1, 100, 100, 1e4f, 1e10f, 3e38f};
    return std::uniform_real_distribution<float>(-1, 1)(random) * scales[random() % 8];
  };
  for (int round = 0; round < 20; ++round) {
    // The second flag is 0 or 2; a number other than 0 stands for yes.
    Paint(Axial({wild(), wild(), wild(), wild(), 0, 1, round & 1, round & 2}));
    Paint(Radial({wild(), wild(), wild(), wild(), wild(), wild(), 0, 1, round & 1, round & 2}));
    ZEVContainer* functions = round & 1 ? blackToWhite : nullptr;
    Floats data(12);
    std::ranges::generate(data, wild);
    // Wild flags would be refused, so they are set back to start new triangles.
    data[0] = data[4] = data[8] = 0;
    Paint(Mesh(OLMMeshFreeForm, data, functions));
    data.resize(29);
    std::generate(data.begin() + 1, data.end(), wild);
    Paint(Mesh(OLMMeshCoonsPatches, data, functions));
  }
}

TEST_F(Shadings, TellTheirParameters) {
  const float background = 0.5f;
  ZEVContainer* axial = Keep(Axial({1, 2, 3, 2, 0, 1, 5, 0}, nullptr, nullptr, &background));
  ZEVContainer *space = nullptr, *functions = nullptr;
  AxialShadingCoords axis{};
  const float* given = nullptr;
  int32_t antiAlias = 0;
  // Passes null for the answers it doesn't want.
  const auto ask = [&] {
    OLMPaintInterface.GetAxialShadingParameters(axial, &space, &axis, &functions, nullptr, &given,
                                                nullptr, &antiAlias);
  };
  ask();
  // The 5 given as extendBefore comes back as 1.
  EXPECT_EQ(std::tuple(space, functions, axis.x1, axis.extendBefore, *given, antiAlias),
            std::tuple(gray, blackToWhite, 3, 1, 0.5f, 1));
  Paint(axial);
  ask();
  // Painting with the shading has turned its anti-aliasing off, and the same question now gives 0.
  EXPECT_EQ(antiAlias, 0);

  // Shadings without an end are cut to this rectangle.
  const OLMRect all = {-1000, -1000, 1000, 1000};
  const auto boxOf = [&](ZEVContainer* paint) {
    OLMRect box;
    OLMPaintInterface.GetBoundingBox(Keep(paint), &all, &box);
    return Floats{box.x0, box.y0, box.x1, box.y1};
  };
  // The axis goes left from 9 to 3 and is extended before its start, so it covers everything from
  // 3 to the right and has no limit in y.
  EXPECT_THAT(boxOf(Axial({9, 2, 3, 2, 0, 1, 1, 0})), ElementsAre(3, -1000, 1000, 1000));
  // Extending before the start adds only smaller circles here, so the box is that of the larger
  // one: 2 - 5 = -3 to 2 + 5 = 7.
  EXPECT_THAT(boxOf(Radial({0, 0, 1, 2, 0, 5, 0, 1, 1, 0})), ElementsAre(-3, -5, 7, 5));
  ZEVContainer* mesh = Mesh(OLMMeshCoonsPatches, Square({0, 0, 0, 0}));
  EXPECT_THAT(boxOf(mesh), ElementsAre(10, 10, 100, 100));

  int32_t type = 0, word = 0;
  OLMPaintInterface.GetTriangleShadingParameters(mesh, nullptr, &type, nullptr, nullptr, &functions,
                                                 nullptr, nullptr, nullptr, &word);
  EXPECT_EQ(std::tuple(type, word), std::tuple(OLMMeshCoonsPatches, 77));
  // The mesh was made without functions and answers with an empty list, which replaces the one
  // that the axial shading gave.
  EXPECT_EQ(OLMFunctionListInterface.GetNumFunctions(functions), 0u);
  // A type that doesn't exist gives null and, as the next line shows, no report.
  EXPECT_FALSE(Mesh(5, {}));
  EXPECT_THAT(reports, IsEmpty());

  // Asking an axial shading for radial parameters clears the space and leaves a report.
  OLMPaintInterface.GetRadialShadingParameters(axial, &space, nullptr, nullptr, nullptr, nullptr,
                                               nullptr, nullptr);
  EXPECT_FALSE(space || reports.empty());
}

}  // namespace
