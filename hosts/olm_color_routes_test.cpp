// A colour is the same on the page whichever way it is painted, on every kind of page.

#include "test_canvas.h"

namespace {

// Paints a colour by different routes and compares the pixels with those of a plain fill or with a
// number worked out beforehand. New() builds an empty page of a given kind and points port at it;
// the helpers draw on port, and Pixels() reads the result back from pages. A route looks up port
// when it runs, not when it is made, so the same route works after each New(). Colours are kept as
// numbers up to 255, which Units() turns into what the library's paints take.
class ColorRoutes : public Canvas {
 protected:
  static constexpr int kSide = 16;
  // Odd numbers, so that a screen shows which starts from the wrong origin.
  static constexpr OLMIntRect kBounds = {-3, 1, kSide - 3, kSide + 1};
  // kBounds once more as floats, for paths, groups and masks. The two have to agree, or a fill no
  // longer covers exactly the page.
  static constexpr OLMRect kWhole = {-3, 1, kSide - 3, kSide + 1};

  struct Color {
    int32_t family;
    // These are also the values of 8-bit pixels, so the image route writes them as bytes
    // unchanged, while constant paints and shadings go through Units().
    std::vector<float> values;  // in 255ths
  };
  struct Page {
    const char* name;
    int32_t family;
    // Bits of a whole pixel, or of a single ink where the page is in plates.
    int bits;
    uint32_t encoding;
    bool inPlates;  // an image for each ink
  };
  struct Way {
    const char* name;
    std::function<void()> paint;
  };

  // Tests pick pages by position: 0 is gray, 1 RGB, 2 CMYK and 4 Lab. A new kind therefore belongs
  // at the end.
  static constexpr Page kPages[] = {
      {"gray", OLMFamilyGray, 8, 0, false},
      {"RGB", OLMFamilyRGB, 24, 0, false},
      {"CMYK", OLMFamilyCMYK, 32, 0, false},
      {"plates", OLMFamilyCMYK, 8, 0, true},
      {"Lab", OLMFamilyLab, 24, 0, false},
      {"1 bit", OLMFamilyGray, 1, 0, false},
      {"2 bits", OLMFamilyGray, 2, 0, false},
      {"4 bits", OLMFamilyGray, 4, 0, false},
      {"5-5-5", OLMFamilyRGB, 16, 0, false},
      {"5-6-5", OLMFamilyRGB, 16, OLMEncoding565 | OLMEncodingReversed, false},
  };

  // Makes one image, or four in plates, one for each ink of CMYK, and a single port that paints on
  // all of them.
  void New(const Page& kind) {
    ZEVContainer *space = Space(kind.family), *images = nullptr;
    pages.clear();
    for (uint32_t ink = 0; ink < (kind.inPlates ? 4 : 1); ++ink) {
      page = Keep(OLMNewImageInterface.NewAlloc(
          kind.inPlates ? Keep(OLMNewColorSpaceInterface.NewSeparation3ColorSpace(space, ink, 0))
                        : space,
          &kBounds, kind.bits, 0, kind.encoding, nullptr, nullptr, nullptr, nullptr));
      // CMYK counts ink, so 0 is a blank page there; for gray and RGB 255 is white.
      OLMImageInterface.InitBuffer(page, kind.family == OLMFamilyCMYK ? 0 : 255);
      pages.push_back(page);
      // The list can only be made with a first image, so plate 0 starts it and the other plates
      // are added.
      if (images)
        OLMImageListInterface.AddImage(images, page);
      else
        images = Keep(OLMNewImageListInterface.NewImageList(page));
    }
    ZEVError* error = nullptr;
    port = Keep(OLMNewRasterPortInterface.NewCompositePort(images, &error));
    // Matches neither zero nor the page's corner at (-3, 1), so a route that forgets the origin
    // shows in the screens.
    OLMRasterPortInterface.SetHalftoneOrigin(port, 1, 2);
    draw.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  }
  // RowOf() reads page, so page moves from plate to plate and is left at the last one. In plates
  // the values come ink by ink; in a single CMYK image the four inks of a pixel stand together.
  Row Pixels() {
    Row pixels;
    for (ZEVContainer* each : pages) {
      page = each;
      for (int y = 0; y < kSide; ++y) {
        const Row row = RowOf(y);
        pixels.insert(pixels.end(), row.begin(), row.end());
      }
    }
    return pixels;
  }

  // Lab has its own ranges: {128, 200, 90} becomes a lightness of 128 / 2.55 = 50.2 and the axes
  // 72 and -38. In the other families 128 becomes 0.502.
  static std::vector<float> Units(const Color& color) {
    const std::vector<float>& v = color.values;
    if (color.family == OLMFamilyLab) return {v[0] / 2.55f, v[1] - 128, v[2] - 128};
    std::vector<float> units;
    for (const float value : v) units.push_back(value / 255);
    return units;
  }
  void SetPaint(ZEVContainer* paint) { draw.SetColorServer(port, paint, nullptr, 0); }
  void Fill(ZEVContainer* on) {
    draw.Rect(on, kWhole.x0, kWhole.y0, kWhole.x1, kWhole.y1);
    Succeeds(draw.Fill(on));
  }
  // The vector from Units() lives only until the end of this statement, so the paint has to take
  // the values during the call.
  ZEVContainer* Constant(const Color& color) {
    return OLMNewPaintInterface.NewConstantServer(Space(color.family), Units(color).data());
  }
  // The transfer function is set inside the list, ahead of the fill, so it travels with the
  // recording. With null the list sets none of its own.
  ZEVContainer* Recorded(const Color& color, ZEVContainer* transfer = nullptr) {
    ZEVContainer* stream = nullptr;
    streams.NewPositionableMemoryStream(&stream);
    ZEVContainer* list = Keep(OLMDisplayListPortInterface.NewPort(stream, false, false));
    if (transfer) draw.SetTransfer(list, transfer, transfer, transfer, transfer);
    draw.SetColorServer(list, Constant(color), nullptr, 0);
    Fill(list);
    return list;
  }
  // paint draws on the same port between start and end, so groups nest when paint calls this
  // again.
  void InGroup(bool isolated, const std::function<void()>& paint, ZEVContainer* space = nullptr) {
    Succeeds(draw.StartTransparencyGroup(port, &kWhole, space, isolated, 0));
    paint();
    Succeeds(draw.EndTransparencyGroup(port));
  }

  std::vector<ZEVContainer*> pages;

  // The lambdas copy color, fill and image, because fill and image are local and the routes run
  // after the return. A plain fill isn't among the routes: it is what they are compared with.
  std::vector<Way> WaysFor(const Color& color) {
    const auto fill = [=, this] {
      SetPaint(Constant(color));
      Fill(port);
    };
    const auto image = [=, this] {
      Bytes pixels;
      for (int i = 0; i < kSide * kSide; ++i)
        pixels.insert(pixels.end(), color.values.begin(), color.values.end());
      // One pixel to a unit, moved to the corner (-3, 1), so the 16 by 16 pixels of the image meet
      // those of the page.
      const OLMMatrix place = {1, 0, 0, 1, kWhole.x0, kWhole.y0};
      Succeeds(draw.Image(port,
                          NewImage(Space(color.family), kSide, kSide, pixels,
                                   {.bits = 8 * static_cast<int>(color.values.size())}),
                          &place, 0));
    };
    std::vector<Way> ways = {
        {"stroke",
         [=, this] {
           SetPaint(Constant(color));
           // With a width of 32 along y = 9 the stroke reaches from -7 to 25, beyond the page's 1
           // to 17, and its ends lie 9 outside the sides.
           draw.SetLineWidth(port, 2 * kSide);
           draw.MoveTo(port, kWhole.x0 - 9, kWhole.y0 + 8);
           draw.LineTo(port, kWhole.x1 + 9, kWhole.y0 + 8);
           Succeeds(draw.Stroke(port));
         }},
        {"image", image},
        {"axial shading",
         [=, this] {
           // Both ends of the blend have the same colour, so the position along the axis mustn't
           // show.
           const AxialShadingCoords axis = {0, 0, 9, 5, 0, 1, 1, 1};
           SetPaint(OLMNewPaintInterface.NewAxialShadingServer(
               Space(color.family), &axis, NewFunctionList({NewBlend(Units(color), Units(color))}),
               nullptr, nullptr, nullptr, 0));
           Fill(port);
         }},
        {"pattern",
         [=, this] {
           // The step equals the size of the cell, so cells join without a gap or an overlap.
           const OLMPoint steps = {kSide, kSide};
           SetPaint(OLMNewPaintInterface.NewPatternServer(Recorded(color), nullptr, &kWhole, &steps,
                                                          nullptr, nullptr, 0, 0));
           Fill(port);
         }},
        {"display list",
         [=, this] {
           OLMDisplayListPortInterface.PlayDisplayList(Recorded(color), port, nullptr);
         }},
        {"soft mask",
         [=, this] {
           // A mask that is white throughout lets everything pass, so the fill must look as if
           // there were none.
           const float white = 1;
           draw.SetAlphaServer(port,
                               OLMNewPaintInterface.NewConstantServer(Space(OLMFamilyGray), &white),
                               nullptr, 0);
           fill();
         }},
        {"group", [=, this] { InGroup(false, fill); }},
        {"isolated group", [=, this] { InGroup(true, fill); }},
        {"image in groups", [=, this] { InGroup(true, [&] { InGroup(false, image); }); }},
    };
    if (color.family != OLMFamilyCMYK) {  // RGB doesn't keep CMYK colours
      ways.push_back({"group in RGB", [=, this] { InGroup(true, fill, Space(OLMFamilyRGB)); }});
      ways.push_back({"image in groups in RGB", [=, this] {
                        InGroup(
                            true, [&] { InGroup(false, image); }, Space(OLMFamilyRGB));
                      }});
    }
    return ways;
  }
};

TEST_F(ColorRoutes, AllEndInTheSamePixels) {
  const Color colors[] = {{OLMFamilyGray, {128}},
                          {OLMFamilyGray, {30}},
                          {OLMFamilyRGB, {200, 100, 31}},
                          {OLMFamilyRGB, {90, 90, 90}},
                          {OLMFamilyCMYK, {0, 217, 0, 128}},
                          {OLMFamilyCMYK, {153, 153, 153, 0}},
                          {OLMFamilyCMYK, {153, 153, 153, 40}},
                          {OLMFamilyLab, {128, 200, 90}}};
  // Squares its input: 128 is 0.502, which becomes 0.252, or 64.
  ZEVContainer* square = NewBlend({0}, {1}, 2);
  for (const Page& kind : kPages) {
    for (const Color& color : colors) {
      for (ZEVContainer* transfer : {static_cast<ZEVContainer*>(nullptr), square}) {
        if (transfer && kind.family == OLMFamilyLab) continue;  // leads to colours that RGB lacks
        // A new page for each picture, so that transfer functions, masks and paint of one route
        // don't reach the next.
        const auto painted = [&](const std::function<void()>& paint) {
          New(kind);
          if (transfer) draw.SetTransfer(port, transfer, transfer, transfer, transfer);
          paint();
          return Pixels();
        };
        const Row filled = painted([&] {
          SetPaint(Constant(color));
          Fill(port);
        });
        for (const Way& way : WaysFor(color)) {
          const Row pixels = painted(way.paint);
          // On pages with whole bytes for each ink, each value may be off by 2: 130 passes for
          // 128, 131 doesn't. On the others a single value may be off by any amount, but at most
          // 256 / 16 = 16 values may differ.
          int differing = 0, most = 0;
          for (size_t i = 0; i < pixels.size(); ++i) {
            differing += pixels[i] != filled[i];
            most = std::max(most, std::abs(pixels[i] - filled[i]));
          }
          // Rows of bytes may round otherwise than single colours; a screen shows that here and there.
          EXPECT_TRUE(kind.bits % 8 == 0 && kind.bits != 16 ? most <= 2
                                                            : differing <= kSide * kSide / 16)
              << kind.name << ", " << color.family << ' ' << testing::PrintToString(color.values)
              << ", " << way.name << (transfer ? ", transfer" : "") << ": " << pixels[0] << ' '
              << pixels[1] << ' ' << pixels.back() << " not " << filled[0] << ' ' << filled[1]
              << ' ' << filled.back() << ", " << differing << " differ by up to " << most;
        }
      }
    }
  }
}

// The mask is made of the drawing's alpha, as olm.h describes, or of its luminosity, also with
// transfer functions.
TEST_F(ColorRoutes, HalfAMaskIsHalfAnAlphaOnEveryPage) {
  // opaque gives 1 whatever goes in, so a mask drawn through it depends on alpha alone.
  ZEVContainer *opaque = NewBlend({1}, {1}), *square = NewBlend({0}, {1}, 2);
  const float black = 0;
  // Each mask comes to one half. The first turns gray 0.3 into 1, and at alpha 0.5 over black that
  // leaves 0.5. The second is gray 0.5 as it stands. The third is 0.7071 squared, again 0.5.
  const struct {
    const char* name;
    ZEVContainer* transfer;
    float gray, alpha;
  } masks[] = {{"alpha", opaque, 0.3f, 0.5f},
               {"luminosity", nullptr, 0.5f, 1},
               {"luminosity, transfer", square, 0.7071f, 1}};
  for (const Page& kind : kPages) {
    if (kind.bits < 8 || kind.bits == 16) continue;  // their screens have other seams
    const auto painted = [&](const std::function<void()>& setAlpha) {
      New(kind);
      setAlpha();
      SetPaint(Constant({OLMFamilyRGB, {200, 100, 31}}));
      Fill(port);
      return Pixels();
    };
    // The reference has no mask at all, just a constant alpha of one half.
    const Row expected = painted([&] { draw.SetAlpha(port, 0.5f, 0); });
    for (const auto& mask : masks) {
      const Row pixels = painted([&] {
        ZEVContainer* stream = nullptr;
        streams.NewPositionableMemoryStream(&stream);
        ZEVContainer* group = Keep(OLMDisplayListPortInterface.NewPort(stream, false, false));
        // Set on the group's list and not on port, so the functions shape the mask and leave the
        // page's own colours alone.
        draw.SetTransfer(group, mask.transfer, mask.transfer, mask.transfer, mask.transfer);
        draw.SetAlpha(group, mask.alpha, 0);
        draw.SetColorServer(
            group, OLMNewPaintInterface.NewConstantServer(Space(OLMFamilyGray), &mask.gray),
            nullptr, 0);
        Fill(group);
        draw.SetAlphaServer(port,
                            OLMNewPaintInterface.NewSoftMaskServer(
                                group, nullptr, &kWhole, 0, Space(OLMFamilyGray), &black, nullptr),
                            nullptr, 0);
      });
      EXPECT_THAT(pixels,
                  testing::Pointwise(testing::Truly([](const auto& pair) {
                                       return std::abs(std::get<0>(pair) - std::get<1>(pair)) <= 2;
                                     }),
                                     expected))
          << kind.name << ", " << mask.name;
    }
  }
}

// The transfer functions that a pattern cell sets replace those outside.
TEST_F(ColorRoutes, WhatIsPaintedGoesThroughOneTransferFunction) {
  ZEVContainer *square = NewBlend({0}, {1}, 2), *same = NewBlend({0}, {1});
  const OLMPoint steps = {kSide, kSide};
  // Squaring takes 128 to 64. With square on both sides the result must still be 64; applied twice
  // it would be 16. In the last case the cell's function, which changes nothing, displaces the
  // outer one, and 128 stays.
  const struct {
    ZEVContainer *outside, *inCell;
    int gray;
  } cases[] = {
      {square, nullptr, 64}, {nullptr, square, 64}, {square, square, 64}, {square, same, 128}};
  for (const auto& c : cases) {
    ZEVContainer* paint = Keep(
        OLMNewPaintInterface.NewPatternServer(Recorded({OLMFamilyGray, {128}}, c.inCell), nullptr,
                                              &kWhole, &steps, nullptr, nullptr, 0, 0));
    New(kPages[0]);
    if (c.outside) draw.SetTransfer(port, c.outside, nullptr, nullptr, nullptr);
    SetPaint(paint);
    Fill(port);
    EXPECT_THAT(Pixels(), testing::Each(c.gray));
    // Same port and same paint, but now without the outer function. In the first case the result
    // must go from 64 to 128.
    if (c.outside) draw.SetTransfer(port, nullptr, nullptr, nullptr, nullptr);
    Fill(port);  // the cell isn't kept for other functions
    // Only the cell's own function counts now, so just the cells with square stay at 64.
    EXPECT_THAT(Pixels(), testing::Each(c.inCell == square ? 64 : 128));
  }
}

// Gray has no hue or saturation that the page could take.
TEST_F(ColorRoutes, GrayKeepsItsLightnessUnderHues) {
  // The page has gray 51 and gets 204 on top. Hue, saturation and colour modes keep the lightness
  // below, so 51 stays; only the luminosity mode takes the lightness of the new paint, 204.
  for (const int32_t mode : {OLMBlendHue, OLMBlendSaturation, OLMBlendColor, OLMBlendLuminosity}) {
    New(kPages[0]);
    SetPaint(Constant({OLMFamilyGray, {51}}));
    Fill(port);
    // Set after the first fill, which has to reach the page unblended.
    draw.SetBlendingMode(port, mode);
    SetPaint(Constant({OLMFamilyGray, {204}}));
    Fill(port);
    EXPECT_EQ(Pixels()[0], mode == OLMBlendLuminosity ? 204 : 51) << mode;
  }
}

TEST_F(ColorRoutes, LabBlendsAsItLooks) {
  const Color below = {OLMFamilyRGB, {200, 120, 60}}, above = {OLMFamilyRGB, {90, 160, 220}};
  ZEVContainer *rgb = Space(OLMFamilyRGB), *lab = Space(OLMFamilyLab);
  // Runs through the modes by number, from 0 up to luminosity, which must therefore stay the last.
  for (int32_t mode = 0; mode <= OLMBlendLuminosity; ++mode) {
    std::vector<float> colors[2];
    for (const bool isLab : {false, true}) {
      // Positions 4 and 1 in kPages are Lab and RGB.
      New(kPages[isLab ? 4 : 1]);
      SetPaint(Constant(below));
      Fill(port);
      draw.SetBlendingMode(port, mode);
      SetPaint(Constant(above));
      Fill(port);
      const Row pixels = Pixels();
      // The pixel is read back as a colour of the page's own family, so that Units() undoes the
      // Lab offsets before the conversion.
      const Color color = {isLab ? OLMFamilyLab : OLMFamilyRGB,
                           {float(pixels[0]), float(pixels[1]), float(pixels[2])}};
      colors[isLab].resize(3);
      // The RGB result goes through the same call, from RGB to RGB, so both colours are compared
      // as RGB.
      OLMColorSpaceInterface.ConvertOneColor(isLab ? lab : rgb, rgb, Units(color).data(),
                                             colors[isLab].data());
    }
    // 0.03 is a little under 8 of 255, which leaves room for the rounding of Lab bytes.
    EXPECT_THAT(colors[1], testing::Pointwise(testing::FloatNear(0.03f), colors[0])) << mode;
  }
}

// Ink takes light away: half a black is as dark on every page, whatever the mode.
TEST_F(ColorRoutes, BlendingGammaMixesLight) {
  for (const int32_t mode : {OLMBlendNormal, OLMBlendMultiply, OLMBlendDarken})
    for (const bool inGroup : {false, true}) {
      int blacks[2];
      for (const bool isInk : {false, true}) {
        New(kPages[isInk ? 2 : 0]);
        draw.SetBlendingGamma(port, 2.2f);
        // With a group the mode applies only inside it, where paint sets it. Outside it is normal,
        // or the finished group would be blended with the mode once more.
        draw.SetBlendingMode(port, inGroup ? OLMBlendNormal : mode);
        const auto paint = [&] {
          draw.SetBlendingMode(port, mode);
          draw.SetAlpha(port, 0.5f, 0);
          SetPaint(Constant({OLMFamilyGray, {0}}));
          Fill(port);
        };
        inGroup ? InGroup(false, paint) : paint();
        const Row pixels = Pixels();
        // Darkness on both pages: the fourth value of a CMYK pixel is its black ink, while on gray
        // it is what is missing from 255.
        blacks[isInk] = isInk ? pixels[3] : 255 - pixels[0];
      }
      // Half the light at a gamma of 2.2 is 0.5 to the power 1 / 2.2 = 0.73, or 186 of 255, which
      // leaves a darkness of 255 - 186 = 69.
      EXPECT_NEAR(blacks[0], 69, 2) << mode << inGroup;
      EXPECT_NEAR(blacks[1], blacks[0], 1) << mode << inGroup;
    }
}

TEST_F(ColorRoutes, TransparentPaintsCanDoWithoutTheBlendingGamma) {
  for (const bool inGroup : {false, true}) {
    New(kPages[0]);
    draw.PortOptions(port, OLMOptionsAdd, OLMOptionNoGammaForTransparency);
    // The gamma is still set, so only the option can keep it from taking effect.
    draw.SetBlendingGamma(port, 2.2f);
    const auto paint = [&] {
      draw.SetAlpha(port, 0.5f, 0);
      SetPaint(Constant({OLMFamilyGray, {0}}));
      Fill(port);
    };
    inGroup ? InGroup(false, paint) : paint();
    // Black at one half over white is a plain average, 127 or 128; with the gamma it would be 186.
    EXPECT_NEAR(Pixels()[0], 127, 1) << inGroup;
  }
}

TEST_F(ColorRoutes, APaletteOfGraysShowsHowDarkAColorIs) {
  Bytes grays;
  // Sixteen entries of three equal bytes, from 0 in steps of 17 up to 15 * 17 = 255.
  for (int i = 0; i < 16; ++i) grays.insert(grays.end(), 3, static_cast<uint8_t>(17 * i));
  ZEVContainer* palette = Keep(
      OLMNewColorSpaceInterface.NewIndexedColorSpace(Space(OLMFamilyRGB), grays.data(), 16, 3, 0));
  const Color kColors[] = {{OLMFamilyRGB, {255, 0, 255}},
                           {OLMFamilyRGB, {0, 255, 255}},
                           {OLMFamilyRGB, {255, 255, 0}},
                           {OLMFamilyRGB, {255, 0, 0}}};
  for (const Color& color : kColors) {
    page = NewImage(Space(OLMFamilyGray), kSide, kSide, Bytes(kSide * kSide, 255));
    port = NewPort(page);
    SetPaint(Constant(color));
    // These pages come from NewImage() and start at (0, 0), so Fill(), which covers kWhole,
    // wouldn't fit them.
    draw.Rect(port, 0, 0, kSide, kSide);
    Succeeds(draw.Fill(port));
    // The page is one even gray, so a single pixel is enough as the reference.
    const int gray = RowOf(0)[0];

    // Two pixels share a byte, hence half as many bytes. 255 is the index 15 twice, which is
    // white.
    page = NewImage(palette, kSide, kSide, Bytes(kSide * kSide / 2, 255), {.bits = 4});
    port = NewPort(page);
    SetPaint(Constant(color));
    draw.Rect(port, 0, 0, kSide, kSide);
    Succeeds(draw.Fill(port));
    int sum = 0;
    // Each byte holds two indices: 90 is 5 * 16 + 10, so it adds 17 * (5 + 10) = 255 to the sum.
    for (int y = 0; y < kSide; ++y)
      for (const int two : RowOf(y)) sum += 17 * (two / 16 + two % 16);
    // Single pixels may be lighter or darker than the colour, so the mean of all 256 is compared.
    // The tolerance of 12 is less than one step of the palette.
    EXPECT_NEAR(sum / (kSide * kSide), gray, 12) << color.values[0];
  }
}

}  // namespace
