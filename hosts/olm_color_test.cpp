// Colour management with the engine of hosts/color_engine and real ICC profiles, and without one.

#include <ctime>
#include <fstream>
#include <random>
#include <span>

#include "color_engine.h"
#include "test_graphics_manager.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;
using testing::IsEmpty;
using testing::Pointwise;
using Bytes = std::vector<uint8_t>;
using Floats = std::vector<float>;

// Reads the file byte for byte. A missing file is recorded as a test failure but doesn't stop the
// test, so the caller then goes on with an empty vector.
Bytes ProfileFile(const std::string& name) {
  std::ifstream file("/usr/share/color/icc/" + name, std::ios::binary);
  EXPECT_TRUE(file) << "the package icc-profiles-free is missing";
  return {std::istreambuf_iterator<char>(file), {}};
}

// The primaries of sRGB, in linear light.
constexpr OLMCalRGB kLinearRGB = {
    {0.9505f, 1, 1.089f},
    {},
    {0.4124f, 0.2126f, 0.0193f, 0.3576f, 0.7152f, 0.1192f, 0.1805f, 0.0722f, 0.9505f},
    {1, 1, 1}};
// It has the same white as kLinearRGB and is linear too, so converting between the two tests the
// weighting of the components and not a change of white or of curve.
constexpr OLMCalGray kLinearGray = {{0.9505f, 1, 1.089f}, {}, 1};

// A press whose inks, one over the other, pass the product of what each passes.
OLMCalCMYK Press() {
  // A row holds what one full ink lets through of the three components of the white. The row
  // number is the ink's bit in kCombinations.
  constexpr float kInks[4][3] = {
      {0.17f, 0.24f, 0.62f}, {0.36f, 0.19f, 0.2f}, {0.78f, 0.83f, 0.09f}, {0.03f, 0.03f, 0.03f}};
  // Each number is a set of inks, with bit 0 for the first row of kInks. The sets come in order of
  // size: the bare paper, the single inks, the pairs, the threes and last the four together.
  constexpr int kCombinations[] = {0, 1, 2, 4, 8, 3, 5, 9, 6, 10, 12, 7, 11, 13, 14, 15};
  OLMCalCMYK cal = {{0.9642f, 1, 0.8249f}, {}, {}, {}, 2};
  // Sixteen combinations have three components each: i / 3 picks the combination and i % 3 the
  // component. For example, i = 15 is component 0 of combination 5, whose value 3 stands for inks
  // 0 and 1, so it becomes 0.9642 * 0.17 * 0.36, or about 0.059.
  for (int i = 0; i < 48; ++i) {
    cal.inks[i] = cal.white[i % 3];
    for (int ink = 0; ink < 4; ++ink)
      if (kCombinations[i / 3] >> ink & 1) cal.inks[i] *= kInks[ink][i % 3];
  }
  return cal;
}

class Colors : public GraphicsManager {
 protected:
  ZEVContainer* SpaceOf(ZEVContainer* profile) {
    return Keep(OLMNewColorSpaceInterface.NewCalColorSpace(profile, 0, 0));
  }
  // An empty result means that the conversion was refused, and tests look for just that. The
  // length otherwise comes from the target space, while `color` has to hold at least as many
  // numbers as the source space has components.
  Floats Convert(ZEVContainer* from, ZEVContainer* to, const Floats& color) {
    Floats out(static_cast<size_t>(OLMColorSpaceInterface.NumComponents(to)));
    if (!OLMColorSpaceInterface.ConvertOneColor(from, to, color.data(), out.data())) out.clear();
    return out;
  }
  // Pointwise compares the lengths too, so the empty result of a failed conversion never matches a
  // colour. The default error suits components from 0 to 1; tests on bytes or Lab values pass a
  // larger one.
  static auto Near(const Floats& color, float error = 0.01f) {
    return Pointwise(FloatNear(error), color);
  }

  // One row of pixels.
  ZEVContainer* NewRow(ZEVContainer* space, const Bytes& samples) {
    // The samples are one byte per component, so their number should be a multiple of the
    // components. Six samples in an RGB space make a row two pixels wide at 24 bits per pixel.
    const int32_t components = OLMColorSpaceInterface.NumComponents(space);
    const OLMIntRect bounds = {0, 0, static_cast<int32_t>(samples.size()) / components, 1};
    return Keep(OLMNewImageInterface.NewImage(space, &bounds, 8 * components, NewBuffer(samples),
                                              static_cast<uint32_t>(samples.size()), 0, nullptr,
                                              nullptr, nullptr, nullptr));
  }
  // The list needs at least one image, because the first serves to create it. That alone doesn't
  // put the image into the list, so the loop adds the first one again with the others. The result
  // is null if the images can't be combined.
  ZEVContainer* NewComposite(std::initializer_list<ZEVContainer*> images) {
    ZEVContainer* list = Keep(OLMNewImageListInterface.NewImageList(*images.begin()));
    for (ZEVContainer* image : images) OLMImageListInterface.AddImage(list, image);
    return OLMNewPaintInterface.NewCompositeServer(list, nullptr);
  }
  // The first `bytes` bytes of a row that the paint fills.
  Floats Painted(ZEVContainer* paint, ZEVContainer* space, size_t bytes, uint32_t options = 0) {
    // The row starts out filled with 7, so pixels that the paint doesn't reach can be told from
    // those it does.
    ZEVContainer* image = NewRow(space, Bytes(bytes, 7));
    ZEVContainer* port = NewPort(image);
    OLMPortInterface.PortOptions(port, OLMOptionsAdd, options);
    OLMPortInterface.SetColorServer(port, Keep(paint), nullptr, 0);
    EXPECT_FALSE(OLMPortInterface.FillClip(port));
    const auto* first = static_cast<const uint8_t*>(OLMImageInterface.PeekBaseAddr(image));
    // The bytes are returned as floats from 0 to 255, not scaled to 1, so that the same matchers
    // work for them as for converted colours.
    return {first, first + bytes};
  }
};

class WithoutEngine : public Colors {
  // Start runs here with no colour engine registered before it, which is the whole difference from
  // WithEngine.
  void SetUp() override { Start(); }
};

TEST_F(WithoutEngine, CalibratedSpacesUseTheFormulas) {
  ZEVContainer* profile = Keep(OLMNewColorProfileInterface.NewRGBProfile(&kLinearRGB));
  EXPECT_EQ(static_cast<const OLMCalRGB*>(OLMColorProfileInterface.GetCalData(profile))->matrix[8],
            0.9505f);
  EXPECT_FALSE(OLMColorProfileInterface.GetICCProfile(profile));
  // The second space comes from a profile of its own, so equality has to rest on the calibration
  // data and not on the identity of the objects.
  EXPECT_TRUE(OLMColorSpaceInterface.ColorSpaceEqual(
      SpaceOf(profile), SpaceOf(OLMNewColorProfileInterface.NewRGBProfile(&kLinearRGB))));
  // Red counts for 0.3 here, a fixed weight, and not for the 0.2126 that the matrix gives it. The
  // tolerance of 0.01 keeps the two apart.
  EXPECT_THAT(Convert(SpaceOf(profile),
                      SpaceOf(OLMNewColorProfileInterface.NewGrayProfile(&kLinearGray)), {1, 0, 0}),
              Near({0.3f}));
  EXPECT_EQ(OLMUtilsInterface.GetXFormCacheSizeMax(), 0u);
  // This has to come before the two refused calls below, which are expected to leave reports
  // behind.
  EXPECT_THAT(reports, IsEmpty());

  EXPECT_FALSE(OLMUtilsInterface.SetUncalProfile(OLMFamilyRGB, profile));
  EXPECT_FALSE(
      OLMNewColorProfileInterface.NewICCProfileFromData(0, NewStream(ProfileFile("sRGB.icc"))));
  EXPECT_FALSE(reports.empty());
}

TEST_F(WithoutEngine, SeparationsInAnyOrderMakeAPicture) {
  ZEVContainer* cmyk = NewSpace(OLMFamilyCMYK);
  const auto plate = [&](uint32_t ink, const Bytes& tints) {
    return NewRow(OLMNewColorSpaceInterface.NewSeparation3ColorSpace(cmyk, ink, 0), tints);
  };
  // The plates are listed with ink 3 first, yet the page must receive them in the order of its
  // components, so the first pixel is 1, 2, 3, 4. Twelve bytes are three CMYK pixels and the
  // plates are two wide, which leaves the third pixel at 7.
  ZEVContainer* paint =
      NewComposite({plate(3, {4, 40}), plate(0, {1, 10}), plate(1, {2, 20}), plate(2, {3, 30})});
  EXPECT_THAT(Painted(paint, cmyk, 12), ElementsAre(1, 2, 3, 4, 10, 20, 30, 40, 7, 7, 7, 7));
  EXPECT_EQ(OLMPaintInterface.GetType(paint), OLMPaintCompositeOfImages);
  EXPECT_EQ(OLMPaintInterface.NumCompositePaintServers(paint), 4u);
  EXPECT_EQ(OLMPaintInterface.GetType(OLMPaintInterface.GetPaintServerFromComposite(paint, 3)),
            OLMPaintImage);
  EXPECT_FALSE(OLMPaintInterface.GetPaintServerFromComposite(paint, 4));
  // A composite of a single image comes back as an ordinary image paint.
  EXPECT_EQ(OLMPaintInterface.GetType(Keep(NewComposite({plate(0, {1})}))), OLMPaintImage);
  EXPECT_THAT(reports, IsEmpty());
  // Four plates are not enough if they aren't four different inks: ink 0 is here twice and ink 3
  // is absent.
  EXPECT_FALSE(NewComposite({plate(0, {1}), plate(0, {1}), plate(1, {1}), plate(2, {1})}));

  const OLMIntRect bounds = {0, 0, 1, 1};
  ZEVContainer* client = Keep(OLMNewVirtualImageInterface.NewVirtualImageClient(
      nullptr, nullptr, nullptr, nullptr, nullptr));
  // This image has the space of the black plate, so together with the three others the set of inks
  // is complete. The refusal below is therefore due to the kind of image.
  ZEVContainer* tiled = Keep(OLMNewVirtualImageInterface.NewVirtualImage(
      client, OLMNewColorSpaceInterface.NewSeparation3ColorSpace(cmyk, 3, 0), &bounds, 8, 0, 0, 0,
      nullptr, nullptr, nullptr, nullptr));
  EXPECT_FALSE(NewComposite({tiled, plate(0, {1}), plate(1, {1}), plate(2, {1})}));
}

// A plate may be smaller than the others, and lie elsewhere.
TEST_F(WithoutEngine, WhereAPlateHasNothingThereIsNoInk) {
  ZEVContainer* cmyk = NewSpace(OLMFamilyCMYK);
  const auto plate = [&](uint32_t ink, int32_t from, const Bytes& tints) {
    const OLMIntRect bounds = {from, 0, from + static_cast<int32_t>(tints.size()), 1};
    return Keep(OLMNewImageInterface.NewImage(
        OLMNewColorSpaceInterface.NewSeparation3ColorSpace(cmyk, ink, 0), &bounds, 8,
        NewBuffer(tints), static_cast<uint32_t>(tints.size()), 0, nullptr, nullptr, nullptr,
        nullptr));
  };
  // At x = 0 only ink 0 has a sample, at x = 1 all four have one, and at x = 2 only the second
  // sample of ink 1 is left. The gaps come out as 0, not as the 7 of the page, while the fourth
  // pixel, outside every plate, keeps its 7. Anti-aliasing must not change that.
  for (const uint32_t options : {0u, uint32_t{OLMOptionAntiAliasPaths}})
    EXPECT_THAT(Painted(NewComposite({plate(3, 1, {9}), plate(0, 0, {1, 2}), plate(1, 1, {3, 4}),
                                      plate(2, 1, {5})}),
                        cmyk, 16, options),
                ElementsAre(1, 0, 0, 0, 2, 3, 5, 9, 0, 4, 0, 0, 7, 7, 7, 7));
}

// The two inks share the name \"Sea\" but have alternates in different families. The tints must
// pass from one to the other unchanged, which shows that the name decides and the alternates take
// no part.
TEST_F(WithoutEngine, AnInkStaysWhatItIsWhateverItsAlternate) {
  const float cyan[] = {1, 0, 0, 0}, blue[] = {0, 0, 1};
  const auto ink = [&](int32_t family, const float* color) {
    return Keep(
        OLMNewColorSpaceInterface.NewSeparationColorSpace("Sea", NewSpace(family), color, 1, 0, 0));
  };
  ZEVContainer *one = ink(OLMFamilyCMYK, cyan), *other = ink(OLMFamilyRGB, blue);
  const uint8_t tints[] = {0, 100, 255};
  uint8_t converted[3] = {};
  EXPECT_TRUE(OLMColorSpaceInterface.ConvertColors(one, other, 3, tints, 8, converted, 8));
  EXPECT_THAT(converted, ElementsAre(0, 100, 255));
  EXPECT_THAT(Convert(one, other, {0.3f}), Near({0.3f}));
}

// A tint function may return values outside 0 to 1.
TEST_F(WithoutEngine, AFillHasTheColorOfAnImage) {
  // The blend is linear, so the tint of 0.8 used below asks for 1.6 of the first ink, more than
  // there can be, and for 0.4 of the last. The fill and the image must deal with the excess in the
  // same way.
  ZEVContainer* ink = Keep(OLMNewColorSpaceInterface.NewSeparation2ColorSpace(
      "Sea", NewSpace(OLMFamilyCMYK), NewBlend({0, 0, 0, 0}, {2, 0, 0, 0.5f}), 1, 0, 0));
  ZEVContainer* rgb = NewSpace(OLMFamilyRGB);
  // This is the tint that the byte 204 stands for in the image, so both paints start from the same
  // 0.8.
  const float tint = 204 / 255.0f;
  EXPECT_EQ(Painted(OLMNewPaintInterface.NewConstantServer(ink, &tint), rgb, 3),
            Painted(OLMNewPaintInterface.NewImageServer(NewRow(ink, {204}), nullptr, 0), rgb, 3));

  // The fill and the image both take the alpha of the palette's entry.
  const uint8_t entry[] = {51, 0};
  ZEVContainer* palette = Keep(OLMNewColorSpaceInterface.NewIndexedColorSpace(
      Keep(OLMNewColorSpaceInterface.NewBaseColorSpace(OLMFamilyGray, 1, 0)), entry, 1, 2, 0));
  const float first = 0;
  ZEVContainer* gray = NewSpace(OLMFamilyGray);
  const Floats filled = Painted(OLMNewPaintInterface.NewConstantServer(palette, &first), gray, 1);
  EXPECT_THAT(filled, ElementsAre(6));
  EXPECT_EQ(Painted(OLMNewPaintInterface.NewImageServer(NewRow(palette, {0}), nullptr, 0), gray, 1),
            filled);
}

TEST_F(WithoutEngine, SnapshotsKeepTheImagesOfAComposite) {
  ZEVContainer* cmyk = NewSpace(OLMFamilyCMYK);
  std::vector<ZEVContainer*> plates;
  for (uint32_t ink = 0; ink < 4; ++ink)
    plates.push_back(NewRow(OLMNewColorSpaceInterface.NewSeparation3ColorSpace(cmyk, ink, 0),
                            {static_cast<uint8_t>(10 * ink + 1)}));
  ZEVContainer *paint = Keep(NewComposite({plates[0], plates[1], plates[2], plates[3]})),
               *stream = nullptr, *page = NewRow(cmyk, Bytes(4, 7));
  EXPECT_FALSE(streams.NewPositionableMemoryStream(&stream));
  ZEVContainer* list = Keep(OLMDisplayListPortInterface.NewPort(Keep(stream), 1, 0));
  OLMPortInterface.SetColorServer(list, paint, nullptr, 0);
  EXPECT_FALSE(OLMPortInterface.FillClip(list));
  // The plates are overwritten after the fill was recorded and before it is played. If the list
  // only pointed to the images, the page would show 99 instead of 1, 11, 21 and 31.
  for (ZEVContainer* plate : plates) OLMImageInterface.InitBuffer(plate, 99);
  OLMDisplayListPortInterface.PlayDisplayList(list, NewPort(page), nullptr);
  for (int ink = 0; ink < 4; ++ink) EXPECT_EQ(At(page, ink, 0), 10 * ink + 1);
}

// The same bytes in another order are other colours.
TEST_F(WithoutEngine, PalettesAreEqualInTheirOrderToo) {
  const uint8_t colors[] = {1, 2, 3, 4, 5, 6};
  const auto palette = [&](uint32_t encoding) {
    return Keep(OLMNewColorSpaceInterface.NewIndexedColorSpace(NewSpace(OLMFamilyRGB), colors, 2, 3,
                                                               encoding));
  };
  // Each call makes a new space, so this compares contents and not pointers.
  EXPECT_TRUE(OLMColorSpaceInterface.ColorSpaceEqual(palette(0), palette(0)));
  EXPECT_FALSE(OLMColorSpaceInterface.ColorSpaceEqual(palette(0), palette(OLMEncodingReversed)));
}

// For example, a viewer does this when it scrolls.
TEST_F(WithoutEngine, ASeparatedPageIsDrawnOnItself) {
  constexpr OLMIntRect kBounds = {0, 0, 1, 4};
  // The page serves as source and target at once, moved down by one row. Copying from the top
  // downwards would read rows that were just overwritten and give 10 four times; the right result
  // is 10, 10, 20, 30, where the top row keeps its value.
  constexpr OLMMatrix kDown = {1, 0, 0, 1, 0, 1};
  ZEVContainer *cmyk = NewSpace(OLMFamilyCMYK), *plates[4], *list = nullptr;
  for (uint32_t ink = 0; ink < 4; ++ink) {
    ZEVContainer* space = Keep(OLMNewColorSpaceInterface.NewSeparation3ColorSpace(cmyk, ink, 0));
    // A row takes one byte, so the four rows lie next to each other in memory. The check at the
    // end reads them as one span of four.
    plates[ink] =
        Keep(OLMNewImageInterface.NewImage(space, &kBounds, 8, NewBuffer(Bytes{10, 20, 30, 40}), 1,
                                           0, nullptr, nullptr, nullptr, nullptr));
    if (!list) list = Keep(OLMNewImageListInterface.NewImageList(plates[ink]));
    OLMImageListInterface.AddImage(list, plates[ink]);
  }
  ZEVError* error = nullptr;
  ZEVContainer* port = Keep(OLMNewRasterPortInterface.NewCompositePort(list, &error));
  EXPECT_FALSE(OLMPortInterface.ShadingFill(
      port, Keep(OLMNewPaintInterface.NewCompositeServer(list, &kDown))));
  for (ZEVContainer* plate : plates) {
    const auto* tints = static_cast<const uint8_t*>(OLMImageInterface.PeekBaseAddr(plate));
    EXPECT_THAT(std::span(tints, 4), ElementsAre(10, 10, 20, 30));
  }
}

class WithEngine : public Colors {
 protected:
  void SetUp() override {
    // The engine has to be registered before Start, and the profiles can be loaded only after it.
    // A failed ASSERT in SetUp also keeps the body of the test from running.
    ASSERT_TRUE(RegisterColorEngine(find));
    ASSERT_TRUE(FetchTEQInterface2(find, &engine));
    Start();
    screenProfile = Load("sRGB.icc");
    screen = SpaceOf(screenProfile);
    linear = SpaceOf(OLMNewColorProfileInterface.NewRGBProfile(&kLinearRGB));
  }

  ZEVContainer* Load(const std::string& name) {
    return Keep(OLMNewColorProfileInterface.NewICCProfileFromData(TEQRelative,
                                                                  NewStream(ProfileFile(name))));
  }
  // Each call makes a separate profile from the same numbers. Tests use this to see whether equal
  // profiles are recognised as such.
  ZEVContainer* NewPressProfile() {
    const OLMCalCMYK cal = Press();
    return Keep(OLMNewColorProfileInterface.NewCMYKProfile(&cal));
  }
  ZEVContainer* SpaceProfile(ZEVContainer* space) {
    return OLMColorSpaceInterface.GetProfile(space);
  }
  // The engine's handle, without a reference of its own: `profile` keeps it.
  TEQProfile* EngineProfile(ZEVContainer* profile) {
    TEQProfile* handle = OLMColorProfileInterface.GetICCProfile(profile);
    engine.UnReferenceProfile(handle);
    return handle;
  }
  // `color` is the look of the full tint in the screen's RGB, so it needs three components.
  // Lighter tints run linearly from white to it: 0.6 of {1, 1, 0} leaves 0.4 of the blue.
  ZEVContainer* NewSpot(const char* name, const Floats& color) {
    return Keep(
        OLMNewColorSpaceInterface.NewSeparationColorSpace(name, screen, color.data(), 1, 0, 0));
  }

  _t_TEQInterface2 engine;
  ZEVContainer *screenProfile, *screen, *linear;
};

TEST_F(WithEngine, ConvertsBetweenProfiles) {
  const OLMCalLab lab = {{0.9642f, 1, 0.8249f}, {}, {-128, 127, -128, 127}};
  EXPECT_THAT(Convert(screen, SpaceOf(OLMNewColorProfileInterface.NewLabProfile(&lab)), {1, 0, 0}),
              Near({54.3f, 80.8f, 69.9f}, 1));
  EXPECT_THAT(Convert(SpaceOf(Load("LCMSLABI.ICM")), screen, {50, 0, 0}),
              Near({0.467f, 0.467f, 0.467f}));
  // The sRGB curve lifts a linear 0.2 to 1.055 * 0.2^(1 / 2.4) - 0.055, about 0.485, or 124 as a
  // byte. Many tests below tell by the pair 51 and 124 whether a colour was converted.
  EXPECT_THAT(Convert(linear, screen, {0.2f, 0.2f, 1}), Near({0.485f, 0.485f, 1}));
  // With the engine, green counts by its measured luminance, about 0.717.
  EXPECT_THAT(
      Convert(screen, SpaceOf(OLMNewColorProfileInterface.NewGrayProfile(&kLinearGray)), {0, 1, 0}),
      Near({0.717f}));

  // The pixels are 32 bits wide with an unused byte in front. The 9 in it must not reach the
  // output, which gets a 0 there in place of its initial 7.
  const uint8_t in[] = {9, 51, 51, 51, 9, 255, 0, 0};
  Bytes out(8, 7);
  EXPECT_TRUE(OLMColorSpaceInterface.ConvertColors(linear, screen, 2, in, 32, out.data(), 32));
  EXPECT_THAT(Floats(out.begin(), out.end()), Near({0, 124, 124, 124, 0, 255, 0, 0}, 3));

  // A port can ask to keep the numbers within a family.
  const Floats gray = {0.2f, 0.2f, 0.2f};
  ZEVContainer* paint = OLMNewPaintInterface.NewConstantServer(linear, gray.data());
  EXPECT_THAT(Painted(paint, screen, 3), Each(FloatNear(124, 1)));
  // Both spaces are RGB, so with this option the 0.2 reaches the page as 0.2 * 255 = 51 and isn't
  // converted to 124.
  EXPECT_THAT(Painted(paint, screen, 3, 0x100), Each(51));
  EXPECT_THAT(reports, IsEmpty());
}

// Finding the inks of a press is slow, and a document may name the press with each colour.
TEST_F(WithEngine, APressIsLookedIntoOnce) {
  // std::clock counts processor time, so waiting for other processes doesn't count. The limit
  // allows one millisecond for each profile on average.
  const std::clock_t start = std::clock();
  for (int i = 0; i < 2000; ++i) NewPressProfile();
  EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);
  // The paper's entry stays, and each combination of inks gets the colour of the paper. On this
  // press cyan is invisible and must convert to white.
  OLMCalCMYK pale = Press();
  for (int i = 3; i < 48; ++i) pale.inks[i] = pale.white[i % 3];
  const Floats cyan = {1, 0, 0, 0};
  // The two presses take turns so that what was remembered of one can't be handed out for the
  // other. The second round meets both when they are already known.
  for (int round = 0; round < 2; ++round) {
    EXPECT_LT(Convert(SpaceOf(NewPressProfile()), screen, cyan)[0], 0.5f);
    EXPECT_THAT(Convert(SpaceOf(OLMNewColorProfileInterface.NewCMYKProfile(&pale)), screen, cyan),
                Near({1, 1, 1}));
  }
}

TEST_F(WithEngine, APortsNewProfileHoldsAlsoForTheColorAlreadySet) {
  const OLMIntRect bounds = {0, 0, 1, 1};
  ZEVContainer* page = Keep(
      OLMNewImageInterface.NewAlloc(linear, &bounds, 24, 0, 0, nullptr, nullptr, nullptr, nullptr));
  ZEVContainer *port = NewPort(page), *other = NewPort(page);
  const Floats gray = {0.2f, 0.2f, 0.2f};
  ZEVContainer* paint = Keep(OLMNewPaintInterface.NewConstantServer(linear, gray.data()));
  const auto fill = [&](ZEVContainer* painted) {
    OLMImageInterface.InitBuffer(page, 0);
    EXPECT_FALSE(OLMPortInterface.FillClip(painted));
    return At(page, 0, 0);
  };
  // Both ports fill once before the profile changes, so any converted colour they hold is out of
  // date afterwards. The checks below don't set the colour again, and still expect 124 from both.
  for (ZEVContainer* painted : {port, other}) {
    OLMPortInterface.SetColorServer(painted, paint, nullptr, 0);
    EXPECT_EQ(fill(painted), 51);
  }
  EXPECT_TRUE(OLMRasterPortInterface.SetDstProfile(port, screenProfile, 0));
  EXPECT_NEAR(fill(port), 124, 1);
  EXPECT_NEAR(fill(other), 124, 1) << "on the same image";
  // The page has RGB pixels, so a profile for four inks can't describe it.
  EXPECT_FALSE(OLMRasterPortInterface.SetDstProfile(port, NewPressProfile(), 0));
}

// The profile comes with a new colour space, and the old one's table is gone.
TEST_F(WithEngine, APageKeepsItsPaletteForAllPortsUnderNewProfiles) {
  Bytes table(16 * 3);
  // Three equal bytes per entry give sixteen grays in steps of 17, from 0 to 15 * 17 = 255.
  for (size_t i = 0; i < table.size(); ++i) table[i] = static_cast<uint8_t>(i / 3 * 17);
  ZEVContainer* grays = Keep(OLMNewColorSpaceInterface.NewIndexedColorSpace(
      NewSpace(OLMFamilyRGB), table.data(), 16, 3, 0));
  const OLMIntRect bounds = {0, 0, 2, 1};
  ZEVContainer* page = Keep(
      OLMNewImageInterface.NewAlloc(grays, &bounds, 4, 0, 0, nullptr, nullptr, nullptr, nullptr));
  ZEVContainer *port = NewPort(page), *other = NewPort(page);
  EXPECT_TRUE(OLMRasterPortInterface.SetDstProfile(port, screenProfile, 0));
  EXPECT_TRUE(OLMRasterPortInterface.SetDstProfile(other, screenProfile, 0));
  for (int i = 0; i < 16; ++i) {
    const float level = static_cast<float>(i) / 15, gray[] = {level, level, level};
    ZEVContainer* paint = Keep(OLMNewPaintInterface.NewConstantServer(screen, gray));
    const auto fillOverWhite = [&](ZEVContainer* painted) {
      // A pixel has four bits, so the one byte read back holds both pixels. Filling it with 255
      // sets both to index 15, which is white.
      OLMImageInterface.InitBuffer(page, 255);
      OLMPortInterface.SetColorServer(painted, paint, nullptr, 0);
      OLMPortInterface.SetAlpha(painted, 0.6f, 0);
      EXPECT_FALSE(OLMPortInterface.FillClip(painted));
      return At(page, 0, 0);
    };
    // No fixed result is expected, just the same one from both ports. For instance, black at 0.6
    // over white mixes to about 102, for which entry 6 is the match, and neither port may look for
    // it in a table that has been replaced.
    EXPECT_EQ(fillOverWhite(port), fillOverWhite(other)) << i;
  }
}

TEST_F(WithEngine, APressPrintsWhatItIsAsked) {
  ZEVContainer* press = SpaceOf(NewPressProfile());
  EXPECT_THAT(Convert(press, screen, {0, 0, 0, 0}), Near({1, 1, 1}));
  const Floats yellow = Convert(press, screen, {0, 0, 1, 0});
  EXPECT_TRUE(yellow[0] > 0.9f && yellow[1] > 0.8f && yellow[2] < 0.3f);
  // Colours go to the press and back. The wider error leaves room for the inexact way from three
  // components to four inks.
  for (const Floats& color : {Floats{0.7f, 0.5f, 0.4f}, Floats{0.3f, 0.3f, 0.3f}, Floats{1, 1, 1}})
    EXPECT_THAT(Convert(press, screen, Convert(screen, press, color)), Near(color, 0.04f));

  const Floats dark = Convert(screen, press, {0.2f, 0.2f, 0.2f});
  EXPECT_GT(dark[3], 0.3f);
  ZEVContainer* blackPlate = Keep(OLMNewColorSpaceInterface.NewSeparation3ColorSpace(press, 3, 0));
  // A single plate must get exactly the amount of black that the full separation gives, so that
  // plates made one by one fit together.
  EXPECT_THAT(Convert(screen, blackPlate, {0.2f, 0.2f, 0.2f}), ElementsAre(dark[3]));
}

TEST_F(WithEngine, StandInProfilesFollowThePolicy) {
  ZEVContainer* plain = NewSpace(OLMFamilyRGB);
  const auto converted = [&](ZEVContainer* from, ZEVContainer* to) {
    return Convert(from, to, {0.2f, 0.2f, 0.2f})[0];
  };
  EXPECT_FLOAT_EQ(converted(linear, plain), 0.2f);
  EXPECT_TRUE(OLMUtilsInterface.SetUncalProfile(OLMFamilyRGB, screenProfile));
  const struct {
    int32_t policy;
    float toPlain, toScreen;
  } cases[] = {{OLMUncalForSpacesWithout, 0.485f, 0.485f},
               {OLMUncalUnlessBothHave, 0.2f, 0.485f},
               {OLMUncalAlways, 0.2f, 0.2f}};
  for (const auto& c : cases) {
    OLMUtilsInterface.SetUncalProfilePolicy(c.policy);
    EXPECT_NEAR(converted(linear, plain), c.toPlain, 0.01f) << c.policy;
    EXPECT_NEAR(converted(linear, screen), c.toScreen, 0.01f) << c.policy;
  }
  // The call returns the policy that was in force, here the one from the last round of the loop.
  EXPECT_EQ(OLMUtilsInterface.SetUncalProfilePolicy(0), OLMUncalAlways);
  // An RGB profile can't stand in for CMYK.
  EXPECT_FALSE(OLMUtilsInterface.SetUncalProfile(OLMFamilyCMYK, screenProfile));
}

// Paints of every kind follow the change, whether the paint is set again afterwards or not.
TEST_F(WithEngine, ANewStandInProfileHoldsForPaintsThatAreSet) {
  ZEVContainer* plain = NewSpace(OLMFamilyRGB);
  const float gray[] = {0.2f, 0.2f, 0.2f};
  // The axis runs far past the pixel on both sides, and the function returns the same gray at both
  // ends, so this shading paints one colour like the other paints.
  const AxialShadingCoords axis = {-9, 0, 9, 0, 0, 1, 1, 1};
  ZEVContainer* flat = NewFunctionList({NewBlend({0.2f, 0.2f, 0.2f}, {0.2f, 0.2f, 0.2f})});
  ZEVContainer* ink = NewSpot("Lemon", {1, 1, 0});
  for (ZEVContainer* paint :
       {OLMNewPaintInterface.NewConstantServer(plain, gray),
        OLMNewPaintInterface.NewAxialShadingServer(plain, &axis, flat, nullptr, nullptr, nullptr,
                                                   0),
        OLMNewPaintInterface.NewImageServer(NewRow(plain, {51, 51, 51}), nullptr, 0)}) {
    Keep(paint);
    ZEVContainer* page = NewRow(screen, {7, 7, 7});
    ZEVContainer* port = NewPort(page);
    OLMPortInterface.SetColorServer(port, paint, nullptr, 0);
    for (const bool setsAgain : {false, true}) {
      const auto painted = [&] {
        if (setsAgain) OLMPortInterface.SetColorServer(port, paint, nullptr, 0);
        EXPECT_FALSE(OLMPortInterface.FillClip(port));
        return At(page, 0, 0);
      };
      EXPECT_EQ(painted(), 51);
      OLMUtilsInterface.SetUncalProfile(OLMFamilyRGB, SpaceProfile(linear));
      EXPECT_NEAR(painted(), 124, 1);
      OLMUtilsInterface.SetUncalProfilePolicy(OLMUncalAlways);
      EXPECT_EQ(painted(), 51);
      OLMUtilsInterface.SetUncalProfilePolicy(OLMUncalForSpacesWithout);
      EXPECT_NEAR(painted(), 124, 1);
      OLMUtilsInterface.SetUncalProfile(OLMFamilyRGB, nullptr);
    }
  }

  // The profile of a composite's inks is made of those of its spaces.
  OLMUtilsInterface.SetUncalProfile(OLMFamilyRGB, screenProfile);
  ZEVContainer* composite = Keep(NewComposite({NewRow(plain, {51, 51, 51}), NewRow(ink, {0})}));
  EXPECT_NEAR(Painted(composite, screen, 3)[0], 51, 1);
  OLMUtilsInterface.SetUncalProfile(OLMFamilyRGB, SpaceProfile(linear));
  EXPECT_NEAR(Painted(composite, screen, 3)[0], 124, 1);
  EXPECT_NEAR(Painted(NewComposite({NewRow(plain, {51, 51, 51}), NewRow(ink, {0})}), screen, 3)[0],
              124, 1);
}

TEST_F(WithEngine, PureBlackStaysOneInkBetweenCopiesOfAProfile) {
  // Every call loads the file anew, so source and target are never the same object. Conversion
  // through measured colours would usually turn pure black into a mix of four inks; the exact
  // match demands that equal profiles are recognised.
  const auto copy = [&] { return SpaceOf(Load("ghostscript/default_cmyk.icc")); };
  EXPECT_THAT(Convert(copy(), copy(), {0, 0, 0, 1}), ElementsAre(0, 0, 0, 1));
  EXPECT_THAT(Convert(SpaceOf(NewPressProfile()), SpaceOf(NewPressProfile()), {0, 0, 0, 1}),
              ElementsAre(0, 0, 0, 1));
}

TEST_F(WithEngine, BlackIsAsDarkBesideASpotPlate) {
  TEQProfile* press = EngineProfile(Load("ghostscript/default_cmyk.icc"));
  ZEVContainer* cmyk =
      SpaceOf(OLMNewColorProfileInterface.NewICCProfileBPC(TEQRelative, press, nullptr, 1));
  const Floats alone = Convert(cmyk, screen, {0, 0, 0, 1});
  const Bytes black = {0, 0, 0, 255};
  // The spot plate has a tint of 0 and so adds nothing. Black from the composite has to be as dark
  // as the same black converted directly, which is compared after scaling to bytes.
  const Floats beside = Painted(
      NewComposite({NewRow(cmyk, black), NewRow(NewSpot("Lemon", {1, 1, 0}), {0})}), screen, 3);
  for (size_t c = 0; c < 3; ++c) EXPECT_NEAR(beside[c], 255 * alone[c], 1);
}

TEST_F(WithEngine, KeepsTheLatestTransforms) {
  // The cache holds three transforms by default: the fourth new one takes the place of an older
  // one, and the count stays at 3.
  for (const uint32_t expected : {1, 2, 3, 3}) {
    Bytes bytes = ProfileFile("sRGB.icc");
    // One changed header byte makes a different profile in each round without touching its
    // colours. Adding the used count matters in the last round: the digits are 1, 3, 5 and 6,
    // whereas `expected` alone would repeat 3.
    bytes[4] = static_cast<uint8_t>('0' + expected + OLMUtilsInterface.GetXFormCacheSizeUsed());
    ZEVContainer* other =
        SpaceOf(OLMNewColorProfileInterface.NewICCProfileFromData(TEQRelative, NewStream(bytes)));
    // The second conversion must find the transform of the first and not add another.
    for (int again = 0; again < 2; ++again) Convert(linear, other, {0, 0, 0});
    EXPECT_EQ(OLMUtilsInterface.GetXFormCacheSizeUsed(), expected);
  }
  OLMUtilsInterface.SetXFormCacheSizeMax(5);
  EXPECT_EQ(OLMUtilsInterface.GetXFormCacheSizeUsed(), 3u);
  // A limit of 0 empties the cache and keeps it empty, but conversions still work.
  OLMUtilsInterface.SetXFormCacheSizeMax(0);
  EXPECT_THAT(Convert(linear, screen, {1, 1, 1}), Near({1, 1, 1}));
  EXPECT_EQ(OLMUtilsInterface.GetXFormCacheSizeUsed(), 0u);
}

TEST_F(WithEngine, ProfilesOfTransformsAndForProofs) {
  TEQProfile* device = EngineProfile(screenProfile);
  // The two transforms differ in the fourth argument: 0 leads from the device to XYZ and 1 back.
  // The test holds a reference to each and releases both at its end.
  TEQTransform* toXYZ =
      OLMColorProfileInterface.ConsTEQXYZProfile(screenProfile, device, nullptr, 0, TEQRelative);
  TEQTransform* fromXYZ =
      OLMColorProfileInterface.ConsTEQXYZProfile(screenProfile, device, nullptr, 1, TEQRelative);
  ZEVContainer* made = Keep(OLMNewColorProfileInterface.NewProfileFromTEQTrans(
      TEQRelative, toXYZ, fromXYZ, nullptr, nullptr));
  // The profile made of the two transforms has to behave like the sRGB profile they came from, so
  // 0.485 becomes the linear 0.2 again.
  EXPECT_THAT(Convert(SpaceOf(made), linear, {0.485f, 0, 1}), Near({0.2f, 0, 1}));
  EXPECT_EQ(OLMColorProfileInterface.GetTEQTrans(made, nullptr, TEQRelative), fromXYZ);
  OLMColorProfileInterface.SetTEQTrans(made, nullptr, 7, fromXYZ);  // counts as perceptual
  EXPECT_THAT(Convert(linear, SpaceOf(made), {0.2f, 0, 1}), Near({0.485f, 0, 1}, 0.03f));

  // A gray device, shown on the screen.
  ZEVContainer* proof = SpaceOf(OLMNewColorProfileInterface.NewICCProfile(
      TEQRelative, EngineProfile(Load("Gray-CIE_L.icc")), device));
  // Green first becomes a gray of the same lightness and is then expressed for the screen, hence
  // three equal components.
  EXPECT_THAT(Convert(screen, proof, {0, 1, 0}), Near({0.863f, 0.863f, 0.863f}));
  EXPECT_THAT(reports, IsEmpty());
  // A proofing profile serves as a target only; as a source it gives no conversion.
  EXPECT_THAT(Convert(proof, linear, {0, 1, 0}), IsEmpty());
  EXPECT_FALSE(
      OLMNewColorProfileInterface.NewProfileFromTEQTrans(0, nullptr, toXYZ, nullptr, nullptr));
  EXPECT_FALSE(OLMColorProfileInterface.GetTEQTrans(made, nullptr, TEQAbsolute));
  engine.UnReferenceTransform(toXYZ);
  engine.UnReferenceTransform(fromXYZ);
}

TEST_F(WithEngine, ProfilesHandOutTheirData) {
  uint32_t size = 0;
  auto* data =
      static_cast<uint8_t*>(OLMColorProfileInterface.GetICCProfileData(screenProfile, &size));
  EXPECT_EQ(Bytes(data, data + size), ProfileFile("sRGB.icc"));
  // The data is a block that the caller owns and has to free, and so is the range below.
  memory.Free(data);
  EXPECT_FALSE(OLMColorProfileInterface.GetTEQRange(screenProfile));
  // The range holds a lowest and a highest value for each of the three Lab components. For the RGB
  // profile above there is none, and the result is null.
  float* range = OLMColorProfileInterface.GetTEQRange(Load("LCMSLABI.ICM"));
  EXPECT_THAT(Floats(range, range + 6), ElementsAre(0, 100, -128, 127, -128, 127));
  memory.Free(range);
  EXPECT_EQ(engine.PurgeCaches(), 1);
}

TEST_F(WithEngine, DamagedProfilesEndInAnError) {
  const Bytes whole = ProfileFile("sRGB.icc");
  const auto load = [&](const Bytes& bytes) {
    return OLMNewColorProfileInterface.NewICCProfileFromData(0, NewStream(bytes));
  };
  // An ICC profile begins with its own length in four bytes, the highest first. The cases are data
  // too short for that field, a length shorter than the field, one that covers nothing else, one
  // of about four gigabytes, and a real profile that lacks its last byte.
  for (const Bytes& bytes : {Bytes{0, 0}, Bytes{0, 0, 0, 3}, Bytes{0, 0, 0, 4},
                             Bytes{255, 255, 255, 255, 1}, Bytes(whole.begin(), whole.end() - 1)})
    EXPECT_FALSE(load(bytes));

  std::mt19937 random(1);
  int refused = 0;
  for (int round = 0; round < 40; ++round) {
    Bytes bytes = whole;
    // The fixed seed makes the damage the same in every run. It hits bytes 4 to 403, so the length
    // stays right and the profile gets past that first check.
    for (int i = 0; i < 8; ++i) bytes[4 + random() % 400] = static_cast<uint8_t>(random());
    ZEVContainer* profile = load(bytes);
    // Damage to the header may change the number of components, so four numbers are passed instead
    // of three. A profile that fails to load and one that fails to convert both count as refused.
    refused += !profile || Convert(SpaceOf(profile), screen, {0.5f, 0.5f, 0.5f, 0.5f}).empty();
  }
  EXPECT_GT(refused, 0);
}

TEST_F(WithEngine, SpotImagesMixWithTheProcessImage) {
  ZEVContainer* yellow = NewSpot("Lemon", {1, 1, 0});
  // The full tint takes away half of the red and nothing else.
  ZEVContainer* halfRed = Keep(OLMNewColorSpaceInterface.NewSeparation2ColorSpace(
      "Sea", screen, NewBlend({1, 1, 1}, {0.5f, 1, 1}), 1, 0, 0));
  const auto composite = [&] {
    return Keep(NewComposite({NewRow(yellow, {0, 255}), NewRow(screen, {10, 20, 30, 200, 100, 200}),
                              NewRow(halfRed, {0, 255})}));
  };
  ZEVContainer* paint = composite();
  ZEVContainer* inks = OLMPaintInterface.GetColorSpace(paint);
  // The components of the process image come first wherever it stands in the list, so the two spot
  // inks are numbers 3 and 4.
  EXPECT_STREQ(OLMColorSpaceInterface.GetDeviceNColorant(inks, 0), "Red");
  EXPECT_STREQ(OLMColorSpaceInterface.GetDeviceNColorant(inks, 4), "Sea");
  EXPECT_TRUE(OLMColorProfileInterface.IsOPP(OLMColorSpaceInterface.GetProfile(inks)));
  // Spots multiply what lies under them. In the second pixel \"Sea\" halves the red of 200 to 100
  // and \"Lemon\" takes the blue from 200 to 0; the first pixel has no spot ink and stays as it
  // is.
  EXPECT_THAT(Painted(paint, screen, 6), Near({10, 20, 30, 100, 100, 0}, 1));
  // The process components are light, so three ones are white, while a one for a spot is full ink.
  // Together with full \"Lemon\" this is yellow.
  EXPECT_THAT(Convert(inks, SpaceOf(Load("LCMSLABI.ICM")), {1, 1, 1, 1, 0}),
              Near({97.6f, -15.8f, 93.4f}, 2));

  // Composites of the same spaces share one space for their inks until the caches are flushed.
  EXPECT_EQ(OLMPaintInterface.GetColorSpace(composite()), inks);
  OLMUtilsInterface.FlushGlobalCaches();
  EXPECT_NE(OLMPaintInterface.GetColorSpace(composite()), inks);
  EXPECT_THAT(reports, IsEmpty());
  // Only one process space can underlie the spots, and here there are two.
  EXPECT_FALSE(
      NewComposite({NewRow(screen, {0, 0, 0}), NewRow(linear, {0, 0, 0}), NewRow(yellow, {0})}));
}

TEST_F(WithEngine, SpotImagesNeedNoProfileOfThePage) {
  ZEVContainer* yellow = NewSpot("Lemon", {1, 1, 0});
  const auto paint = [&](ZEVContainer* process) {
    return NewComposite({NewRow(yellow, {0, 255}), NewRow(process, {10, 20, 30, 200, 100, 200})});
  };
  EXPECT_THAT(Painted(paint(screen), NewSpace(OLMFamilyRGB), 6),
              Near({10, 20, 30, 200, 100, 0}, 1));
  // Without a profile the gray is 0.3 R + 0.59 G + 0.11 B: 3 + 11.8 + 3.3 is about 18, and 60 + 59
  // + 0 is 119, since the spot has removed the blue.
  EXPECT_THAT(Painted(paint(screen), NewSpace(OLMFamilyGray), 2), Near({18, 119}, 2));
  EXPECT_THAT(reports, IsEmpty());

  // The same spaces may be meant for another rendering intent.
  const auto intentOf = [&](int32_t intent) {
    ZEVContainer* profile = Keep(
        OLMNewColorProfileInterface.NewICCProfile(intent, EngineProfile(screenProfile), nullptr));
    return OLMColorProfileInterface.GetIntent(OLMColorSpaceInterface.GetProfile(
        OLMPaintInterface.GetColorSpace(Keep(paint(SpaceOf(profile))))));
  };
  // The second call differs from the first just in the intent, so a space remembered for the first
  // must not answer it.
  EXPECT_EQ(intentOf(TEQSaturation), TEQSaturation);
  EXPECT_EQ(intentOf(TEQPerceptual), TEQPerceptual);
}

TEST_F(WithEngine, GraysOfLabHaveNoTint) {
  ZEVContainer* lab = SpaceOf(Load("LCMSLABI.ICM"));
  Bytes grays;
  // In 8-bit Lab the byte 128 stands for 0 on both colour axes, so these are the neutral colours
  // from black to white.
  for (int i = 0; i < 256; ++i) grays.insert(grays.end(), {uint8_t(i), 128, 128});
  Bytes colors(grays.size());
  EXPECT_TRUE(
      OLMColorSpaceInterface.ConvertColors(lab, screen, 256, grays.data(), 24, colors.data(), 24));
  for (size_t i = 0; i < colors.size(); i += 3) {
    EXPECT_NEAR(colors[i], colors[i + 1], 1) << i / 3;
    EXPECT_NEAR(colors[i], colors[i + 2], 1) << i / 3;
  }
  EXPECT_THAT(std::span(colors).last(3), Each(255));
}

TEST_F(WithEngine, ConvertedGradientsKeepTheirTintsOrTheirRepetition) {
  // Half a tint takes a quarter of the blue away.
  ZEVContainer* ink = Keep(OLMNewColorSpaceInterface.NewSeparation2ColorSpace(
      "Lemon", screen, NewBlend({1, 1, 1}, {1, 1, 0}, 2), 1, 0, 0));
  ZEVContainer* plates = OLMPaintInterface.GetColorSpace(
      Keep(NewComposite({NewRow(screen, {0, 0, 0}), NewRow(ink, {0})})));
  const auto blueAt = [&](float place, int32_t extend) {
    OLMGradient* gradient = OLMUtilsInterface.OLMGradientNew(0, 2, extend);
    // The loop variable serves as the position of the stop and as its tint, and stop > 0 turns it
    // into the index 0 or 1.
    for (const float stop : {0.0f, 1.0f})
      OLMUtilsInterface.OLMGradientSetColorStop(gradient, stop > 0, stop, 0.5f, ink, &stop);
    // The gradient starts `place` to the left of the pixel and is one unit long, so the pixel
    // shows the gradient at `place`.
    ZEVContainer* paint = Keep(
        OLMNewPaintInterface.NewGradientServer(gradient, nullptr, -place, 0, 1, 0, 0, 0, 0, 0));
    OLMUtilsInterface.OLMGradientRelease(gradient);
    return Painted(OLMPaintInterface.ConvertCompositeToProcess(paint, screen, plates, 0), screen,
                   3)[2];
  };
  // At half the tint the blue is 255 * (1 - 0.5^2), about 191. Converting the two end colours
  // alone and mixing them evenly would give 128.
  EXPECT_NEAR(blueAt(0.5f, OLMGradientExtendBoth), 191, 2);
  // Repeated, 1.01 is 0.01 again and almost white. If the repetition were lost, the pixel would
  // show the full tint, with no blue.
  EXPECT_NEAR(blueAt(1.01f, OLMGradientRepeat), 255, 4);
}

TEST_F(WithEngine, PaintsInOneInkBecomeProcessPaints) {
  ZEVContainer* ink = NewSpot("Lemon", {1, 1, 0});
  ZEVContainer* plates = OLMPaintInterface.GetColorSpace(
      Keep(NewComposite({NewRow(screen, {0, 0, 0}), NewRow(ink, {0})})));
  // All the paints below are built to show this tint at the first pixel: the byte 153 is 0.6 *
  // 255, and the axis from -3 to 2 is at 3 / 5 there. The circles grow to a radius of 500 around a
  // centre 300 away, again 0.6.
  const float tint = 0.6f;
  const uint8_t palette[] = {0, 153};
  const AxialShadingCoords axis = {-3, 0, 2, 0, 0, 1, 0, 0};
  const RadialShadingCoords circles = {-300, 0, 0, -300, 0, 500, 0, 1, 0, 0};
  OLMGradient* gradient = OLMUtilsInterface.OLMGradientNew(0, 2, 0);
  for (const float stop : {0.0f, 1.0f})
    OLMUtilsInterface.OLMGradientSetColorStop(gradient, stop > 0, stop, 0.5f, ink, &stop);
  // The patch is a flag of 0, then twelve points around a square of side 3, then the tints of its
  // four corners, which are equal.
  const Floats patch = {0, 0, 0, 0, 1, 0, 2, 0, 3, 1, 3,    2,    3,    3,   3,
                        3, 2, 3, 1, 3, 0, 2, 0, 1, 0, tint, tint, tint, tint};
  for (ZEVContainer* paint : {
           OLMNewPaintInterface.NewConstantServer(ink, &tint),
           OLMNewPaintInterface.NewImageServer(NewRow(ink, {153}), nullptr, 0),
           OLMNewPaintInterface.NewImageServer(
               NewRow(OLMNewColorSpaceInterface.NewIndexedColorSpace(ink, palette, 2, 1, 0), {1}),
               nullptr, 0),
           OLMNewPaintInterface.NewAxialShadingServer(
               ink, &axis, NewFunctionList({NewBlend({0}, {1})}), nullptr, nullptr, nullptr, 0),
           OLMNewPaintInterface.NewRadialShadingServer(
               ink, &circles, NewFunctionList({NewBlend({0}, {1})}), nullptr, nullptr, nullptr, 0),
           OLMNewPaintInterface.NewGradientServer(gradient, nullptr, -3, 0, 5, 0, 0, 0, 0, 0),
           OLMNewPaintInterface.NewMeshShadingFloatServer(
               ink, OLMMeshCoonsPatches, NewBuffer(patch), nullptr, nullptr, nullptr, nullptr, 0),
       }) {
    SCOPED_TRACE(OLMPaintInterface.GetType(Keep(paint)));
    ZEVContainer* converted =
        Keep(OLMPaintInterface.ConvertCompositeToProcess(paint, screen, plates, 0));
    // Conversion keeps the kind of paint and changes its space. The tint of 0.6 leaves 0.4 of the
    // blue, or 102.
    EXPECT_EQ(OLMPaintInterface.GetType(converted), OLMPaintInterface.GetType(paint));
    EXPECT_EQ(OLMPaintInterface.GetColorSpace(converted), screen);
    EXPECT_THAT(Painted(converted, screen, 3), Near({255, 255, 102}, 2));
    // With no space of plates given, the paint itself comes back.
    EXPECT_EQ(OLMPaintInterface.ConvertCompositeToProcess(paint, screen, nullptr, 0), paint);
  }
  OLMUtilsInterface.OLMGradientRelease(gradient);

  ZEVContainer* foreign =
      OLMNewPaintInterface.NewConstantServer(NewSpot("Other", {0, 0, 0}), &tint);
  // An ink that isn't among the plates can't be expressed in them, so this paint comes back as it
  // was.
  EXPECT_EQ(OLMPaintInterface.ConvertCompositeToProcess(foreign, screen, plates, 0), foreign);
  // \"All\" means every plate. Each process component falls to 0.4, or 102, and the 0.6 of
  // \"Lemon\" cuts the blue once more to 0.4 of that, about 41.
  ZEVContainer* all = OLMNewPaintInterface.NewConstantServer(NewSpot("All", {0, 0, 0}), &tint);
  EXPECT_THAT(
      Painted(OLMPaintInterface.ConvertCompositeToProcess(all, screen, plates, 0), screen, 3),
      Near({102, 102, 41}, 1));
  EXPECT_THAT(reports, IsEmpty());
}

}  // namespace
