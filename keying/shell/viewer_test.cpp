// The viewer in a real window: what the display shows, and what mouse and keys do.

#include <random>
#include <tuple>

#include "test_window.h"

namespace kvx {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using ViewerTest = WindowTest;

// Colours are compared as text, in the "red green blue" form that Shown returns.
constexpr const char* kBacking = "30 60 200";
constexpr const char *kWhite = "255 255 255", *kBlack = "0 0 0";

// Works on bare Viewports without a window. The images cover a fit that is enlarged by a whole
// factor and fits that are reduced by a power of two.
TEST(ViewportTest, FitsAndZoomsInItsSteps) {
  for (const auto& [image, zoom] : {std::pair{Size{720, 486}, 1.0},
                                    {{1920, 1080}, 0.5},
                                    {{1100, 700}, 0.5},
                                    {{370, 200}, 2.0},
                                    {{4096, 2160}, 0.25}}) {
    Viewport view{.image = image, .pan = {}};
    view.Fit(1);
    EXPECT_EQ(view.zoom, zoom) << image.width;
  }
  // The zooms 3 and 7 are no powers of two: halved and cut they become 1 and 3, and 3 lies midway
  // between 2 and 4, where the smaller is taken.
  for (const auto& [before, after] : {std::pair{8.0, 4.0}, {3.0, 1.0}, {1.0, 0.5}, {7.0, 2.0}}) {
    Viewport view{.zoom = before, .pan = {}};
    view.ZoomOut();
    EXPECT_EQ(view.zoom, after) << before;
  }
  Viewport view;
  view.ZoomToRectangle({100, 100}, {300, 200}, 1);
  EXPECT_EQ(view.zoom, 5);
  // The rectangle's middle is 200, 150. Cutting the pan to a multiple of 5 moves the picture by
  // less than one image pixel, enough for the centre to read one lower.
  EXPECT_EQ(view.ImageCenter(), (Point{199, 149}));  // the pan lies on whole pixels
  // Far more steps than the range has, so the last ones show that the limits hold.
  for (int i = 0; i < 40; ++i) view.ZoomIn();
  EXPECT_EQ(view.zoom, Viewport::kMostZoom);
  for (int i = 0; i < 80; ++i) view.ZoomOut();
  EXPECT_EQ(view.subsample, Viewport::kMostSubsample);
}

// Around this place the shot's green is x - 100 and its blue y - 80, so each expected colour tells
// which pixel was shown. At proxy 4, 151, 131 falls into the cell at 148, 128, hence 48 48. The
// first field shows row 130 in place of 131, hence a blue of 50. Flipped, row 131 of 302 shows row
// 170, hence 90, and at proxy 4 row 168, hence 88.
TEST_F(ViewerTest, DisplayControlsChooseThePixels) {
  Open();
  controls.SetDynaProxy(0);
  // The pixel on the display at 151, 131, where the shot has 230 51 51.
  const std::pair<const char*, const char*> cases[] = {
      {"", "230 51 51"},
      {"setProxy 4", "230 48 48"},
      {"setProxy 0", "230 51 51"},
      {"setInterlaced 1", "230 51 50"},
      {"setInterlaced 2", "230 51 51"},
      {"setInvertDisplay 1", "230 51 90"},
      {"setInvertDisplay 1; setProxy 4", "230 48 88"},  // 302 rows are no multiple of 4
      {"setInvertDisplay 1; setProxy 8", "230 44 88"},
      {"setDisplayChannel 0", "230 230 230"},
      {"setDisplayChannel -7", "230 51 51"},
      {"setHideDisplay 1", ""},
      {"setNodeView 1", ""},
      {"setCurrBuff 4000", ""},
      {"setSplit 1; setSplitPercent 2000000000; setCurrBuff2 -3", "230 51 51"},
  };
  // Each case starts from this copy of the controls, since the settings of one would otherwise
  // carry over into the next.
  const std::vector<int32_t> before(block, block + KEL_CONTROLS);
  for (const auto& [script, expected] : cases) {
    std::ranges::copy(before, block);
    Do(std::string(script) + "\nredraw");
    EXPECT_EQ(Shown({151, 131}), expected) << script;
    // One pixel left of the picture nothing may be painted, whatever the controls say.
    EXPECT_EQ(Shown({-1, 131}), "") << script;
  }
}

// The readout shows the pixel under the pointer, however coarse the preview is.
TEST_F(ViewerTest, ThePictureLiesUnderThePointer) {
  OpenKeyed();
  Do("setDynaProxy 0; setSplitPercent 5100");
  // Default seeded, so every run tries the same positions and a failure can be repeated.
  std::mt19937 random;
  // The key z shows the shot at its actual size, t doubles the zoom and w halves it, so the zooms
  // are 1, 2, 4 and 0.5.
  for (const char* keys : {"z", "zt", "ztt", "zw"}) {
    for (const int proxy : {1, 4, 8}) {
      for (const int flip : {0, 1}) {
        for (const int split : {kNoSplit, kVerticalWiper}) {
          const std::string state =
              FormatText("keys %s, proxy %d, flip %d, split %d", keys, proxy, flip, split);
          Do(FormatText("setProxy %d; setInvertDisplay %d; setSplit 0; display 15", proxy, flip));
          Keys(keys);
          controls.SetMouseTool(kPan);
          // Moves the picture left and up by 0 to 89 pixels, so its corner also lands off the grid
          // of the zoom and the proxy.
          Drag({100, 100}, {100 - int(random() % 90), 100 - int(random() % 90)});
          controls.SetMouseTool(kPointer);
          Do(FormatText("setSplit %d; setCurrBuff2 15; redraw", split));
          for (int i = 0; i < 12; ++i) {
            const Point at{int(random() % 400), int(random() % 300)};
            const std::string shown = Shown(at);
            // Nothing is painted here, so there is no colour to compare.
            if (shown.empty()) continue;
            // The pan is added because passive takes positions on the canvas, while Shown counts
            // from the picture's first corner.
            Do(FormatText("passive %d %d 0", pan.x + at.x, pan.y + at.y));
            // The readout pads its numbers to four digits; scan turns "0051" back into 51, to
            // match the text from Shown.
            EXPECT_EQ(Do("lmap item {mcol_r mcol_g mcol_b} "
                         "{scan [.cStatus itemcget $item -text] %d}"),
                      shown)
                << state << " at " << at.x << ", " << at.y;
          }
        }
      }
    }
  }
}

TEST_F(ViewerTest, ShowsDeepPixelsAndHostMattes) {
  Picture<uint16_t> deep(400, 302, 4, KEL_BGRA);
  // The values are in the order of storage, blue first. The display keeps each high byte, so red
  // 0x3003 shows as 48, while the readout gives it in full as 12291.
  deep.Fill({0x1001, 0x2002, 0x3003, 0xFFFF});
  Picture<float> garbage(400, 302, 1);
  garbage.Fill({0.5f});
  images[kForeground] = &deep.image;
  images[kGarbageMatte] = &garbage.image;
  Open();
  EXPECT_EQ(Shown({399, 301}), "48 32 16");
  Mouse("Motion", {7, 9});
  EXPECT_EQ(Do("lmap item {mpos_x mpos_y mcol_r mcol_a} {.cStatus itemcget $item -text}"),
            "0007 0009 12291 65535");
  EXPECT_EQ(Do(".cStatus itemcget cbox -fill"), "#302010");
  Keys("G");
  // The float matte is scaled with rounding: 0.5 * 255 + 0.5 is 128.
  EXPECT_EQ(Shown({399, 301}), "128 128 128");
  // The pictures are locals of this test, so the window is closed while they still exist.
  window.reset();
}

// Follows one backing sample through all that should change with it: the controls, the history,
// the label, the display, the picker and the icon, and then through undo and redo.
TEST_F(ViewerTest, SamplingTheBackingKeysTheShot) {
  OpenKeyed();
  EXPECT_THAT(controls.GetBackingColorRaw(), ElementsAre(30, 60, 200));
  EXPECT_EQ(LastHistoryLine(), " 1 Auto Sample backing color ");
  EXPECT_EQ(Do(".cdisplay itemcget cur_buf_text -text"), "Composite ");
  EXPECT_EQ(Shown({50, 50}), "127 127 127");
  EXPECT_EQ(Do(".cdisplay find withtag snail_trail"), "");
  // Row 8 of the swatch scales the base by a gain, which is 1 at column 128. With the picker's
  // offset of 6 that is x 134, where the sampled colour must appear unchanged.
  EXPECT_EQ(Do(".color_picker_lg get 134 [expr {67 + 8 * 16}]"), kBacking);
  EXPECT_EQ(Do(".icoi get 10 4"), "127 127 127");

  Keys("m");
  EXPECT_EQ(Shown({50, 50}), kBlack);
  EXPECT_EQ(Shown({150, 150}), kWhite);
  // Inverts how mattes are displayed, so the clear backing turns from black to white.
  Keys("I");
  EXPECT_EQ(Shown({50, 50}), kWhite);
  Do("setSplit 1; setCurrBuff2 [getCurrBuff]; redraw");  // the same matte on both sides
  EXPECT_EQ(Shown({50, 50}), kWhite);
  EXPECT_EQ(Shown({350, 50}), kWhite);
  Keys("YIc");

  // Undoing the only step takes the key away, so the backing itself is visible again.
  Do("kvx_undo");
  EXPECT_EQ(Shown({50, 50}), kBacking);
  Do("kvx_redo");
  EXPECT_EQ(Shown({50, 50}), "127 127 127");

  Do("setSolidBGColor 10 200 30; process; kvx_undo; kvx_redo");
  EXPECT_EQ(Shown({50, 50}), "10 200 30") << "what the key is judged over is no step";
}

TEST_F(ViewerTest, EachSamplingToolRecordsItsStepAndShowsItsBuffer) {
  OpenKeyed();
  // Each case has a tool, the place it clicks, the text its history step must contain and the
  // label of the buffer shown afterwards. The point 50, 50 lies on the backing, the others on the
  // subject.
  const std::tuple<Tool, Point, const char*, const char*> cases[] = {
      {kAddClear, {50, 50}, "Add overlay", "Overlay "},
      {kRemoveClear, {150, 150}, "Remove overlay", "Overlay "},
      {kRemoveSpill, {110, 200}, "Remove spill", "Composite "},
      {kSampleOpaque, {110, 200}, "Fill matte", "Composite "},
      {kHoldDetail, {110, 200}, "Restore Detail", "Composite "},
      {kRemoveNoise, {50, 50}, "Remove noise", "Composite "},
      {kRestoreSpill, {110, 200}, "Restore spill", "Composite "},
      {kTintShadow, {50, 50}, "Tint shadow", "Composite "},
  };
  for (const auto& [tool, at, step, label] : cases) {
    Click(tool, at);
    EXPECT_THAT(LastHistoryLine(), HasSubstr(step));
    EXPECT_EQ(Do(".cdisplay itemcget cur_buf_text -text"), label) << step;
  }
  const std::string lines = Do(".list size");
  // A negative x lies left of the picture, so no step may be recorded.
  Click(kRemoveSpill, {-30, 50});
  EXPECT_EQ(Do(".list size"), lines) << "a click beside the picture";

  Keys("s");
  const std::string overlay = Shown({50, 50});
  EXPECT_NE(overlay, kBacking);
  Do("setOverlayAlpha 255; process; redraw");
  EXPECT_EQ(Shown({50, 50}), "179 51 77");

  Keys("h");  // the shadow matte outlasts the composite that is made after it
  EXPECT_EQ(Do(".cdisplay itemcget cur_buf_text -text"), "Shadow Matte ");
  EXPECT_THAT(machine.Read(machine.Folder() / "log"), testing::Not(HasSubstr("display failed")));

  // Position 135, 200 in the colour box is column 128 of row 8, where the gain is 1, so the click
  // picks the pure red that was just drawn.
  Do("draw_picker 1 0 0; setMouseTool 16; mouse 1 1 135 200 1");
  EXPECT_THAT(controls.GetSolidBGColor(), ElementsAre(255, 0, 0));
  EXPECT_EQ(Shown({50, 50}), "255 0 0");
}

TEST_F(ViewerTest, ToolsActOnceTheyCanAndSwitchNoShadowsOn) {
  OpenKeyed();
  // Shadows are switched off beforehand, so the click on the noise tool would betray itself if it
  // turned them on.
  Do("setShadow 0; setScreenCorrect 1; process");
  Click(kRemoveNoise, {50, 50});
  EXPECT_EQ(controls.GetShadow(), 0);

  Do("setScreenCorrect 0; process");
  const std::string lines = Do(".list size");
  Click(kTintShadow, {50, 50});
  EXPECT_EQ(Do(".list size"), lines) << "it needs the screen correction";

  const std::string before = Shown({250, 150});
  // Changes the level without processing, so the difference checked below can only come with the
  // click.
  Do("setLevel 50 50 50");
  Click(kMatchColor, {110, 200});
  EXPECT_NE(Shown({250, 150}), before) << "the first click switches the stage on";
  EXPECT_FALSE(controls.HasColorMatch());
  Click(kMatchColor, {50, 50});
  EXPECT_THAT(Do(".list get 0 end"), HasSubstr("Conform colors"));
}

// While the shot is on display it isn't keyed, and while it plays not even prepared.
TEST_F(ViewerTest, ToolsReadTheFrameOnDisplay) {
  // Static, because changeFrame takes a lambda without captures, which can still reach static
  // locals.
  static Picture<float> first(400, 302, 3), next(400, 302, 3);
  first.Fill({30 / 255.0f, 60 / 255.0f, 200 / 255.0f});
  next.Fill({50 / 255.0f, 75 / 255.0f, 175 / 255.0f});
  images[kForeground] = &first.image;
  hostCallbacks.changeFrame = [](KelImg** images, int offset) {
    images[kForeground] = offset ? &next.image : &first.image;
    return 0;
  };
  controls.SetFrameFinish(5);
  OpenKeyed();
  Do("setDynaProxy 0; setProxy 1");
  // The render that a tool may need handles events, and the next click may come with them.
  const std::string nextClick = FormatText(
      "rename update_progress {}; proc update_progress {label part} {"
      "  if {$label eq {MainMatte}} {mouse 1 0 %d %d 0}}",
      pan.x + 9, pan.y + 9);
  // Collects the clean-up value that the same click yields in three situations: with the composite
  // on display, with the shot on display, and with a second click arriving during the render.
  std::vector<int> cleanUps;
  for (const auto& [view, meanwhile] :
       {std::pair{"c", std::string()}, {"f", ""}, {"f", nextClick}}) {
    // Starts each round from frame 0 and the same clean-up value, so that the results can be
    // compared.
    Do("frameAdvance 0; setCleanUp 100; setCleanup 0; render");
    Keys(view);
    Do("frameAdvance 1; render");
    Do(meanwhile);
    Click(kRemoveNoise, {40, 40});
    cleanUps.push_back(controls.GetCleanUp());
  }
  // Shows that the click had an effect at all; without it, three unchanged values would pass the
  // next check.
  EXPECT_GT(cleanUps[0], 100);
  EXPECT_THAT(cleanUps, testing::Each(cleanUps[0]));

  Keys("f");
  Do("frameAdvance 0; frameAdvance 1");
  Mouse("Motion", {40, 40});
  // The float frame is reported in 16 bits: 50 / 255 of 65535 is 12850. The value belongs to the
  // second frame, as the first has 30 there.
  EXPECT_EQ(Do(".cStatus itemcget mcol_r -text"), "12850");
  Click(kSampleBacking, {40, 40});
  EXPECT_EQ(Do("getBackingColor"), "12850 19275 44975");
}

TEST_F(ViewerTest, SplitsShowTwoBuffers) {
  OpenKeyed();
  // 2500 of 10000 across a width of 400 puts the wiper at column 100, which is the first one on
  // its right side.
  Do("setSplit 1; setSplitPercent 2500; display 0");
  EXPECT_EQ(Shown({99, 10}), kBacking);
  EXPECT_EQ(Shown({100, 10}), "127 127 127");

  // While the wiper is dragged, the strips that it passes are painted.
  Mouse("Motion", {100, 40});
  Mouse("ButtonPress-1", {100, 40});
  Mouse("B1-Motion", {350, 40});
  EXPECT_EQ(Shown({349, 10}), kBacking);
  EXPECT_EQ(Shown({351, 10}), "127 127 127");
  Mouse("B1-Motion", {40, 40});
  EXPECT_EQ(Shown({39, 10}), kBacking);
  EXPECT_EQ(Shown({41, 10}), "127 127 127");
  // This column was left of the wiper a moment ago, so dragging back has to repaint the strip up
  // to it.
  EXPECT_EQ(Shown({349, 10}), "127 127 127");
  Mouse("B1-ButtonRelease-1", {40, 40});
  EXPECT_EQ(controls.GetSplitPercent(), 1002);
  EXPECT_EQ(controls.GetMouseTool(), kPointer);

  // Half of 302 rows is 151, the first row below a horizontal wiper.
  Do("setSplit 2; setSplitPercent 5000; redraw");
  EXPECT_EQ(Shown({10, 150}), "127 127 127");
  EXPECT_EQ(Shown({10, 151}), kBacking);

  // A buffer from the pointer's menu goes to the side that was clicked.
  Click(kPointer, {30, 30});
  Do(".cdisplay delete buf_pop; display 16");
  EXPECT_EQ(controls.GetCurrBuff(), kMainMatte);
  EXPECT_EQ(controls.GetCurrBuff2(), kForeground);

  Keys("2");
  const int half = std::stoi(Do(".cdisplay cget -width")) / 2;
  // Side by side, the picture is centred in half of the canvas, so the corner that the test's
  // positions count from moves.
  pan.x = (half - 400) / 2;
  EXPECT_EQ(Shown({150, 150}), "230 50 70");
  EXPECT_EQ(Shown({half + 150, 150}), kWhite);
  // The pointer is in the right half, yet the readout must name column 150 of the image and take
  // its colour from the matte shown there.
  Mouse("Motion", {half + 150, 150});
  EXPECT_EQ(Do("lmap item {mpos_x mcol_g} {.cStatus itemcget $item -text}"), "0150 0255");
}

// Only the shot is on display when the background colour changes; once the split opens, the other
// buffer must already show the new colour.
TEST_F(ViewerTest, TheOtherHalfOfASplitIsUpToDate) {
  OpenKeyed();
  Keys("f");
  Do("setCurrBuff2 23; setSolidBGColor 1 2 3; process; toggle_split across");
  Keys("z");
  EXPECT_EQ(Shown({50, 50}), "1 2 3");
  EXPECT_EQ(Shown({350, 50}), kBacking);
}

TEST_F(ViewerTest, ZoomAndPanMoveThePictureAndTheProxy) {
  OpenKeyed();
  // Two steps out give a quarter of the size, and the proxy follows to 4.
  Keys("fww");
  EXPECT_EQ(Do(".cStatus itemcget mpct -text"), "25 ");
  EXPECT_EQ(controls.GetProxy(), 4);
  Keys("cz");
  EXPECT_EQ(controls.GetProxy(), 1);
  EXPECT_EQ(Shown({251, 131}), "230 151 51") << "keyed again, for every pixel";

  controls.SetMouseTool(kPan);
  Drag({50, 50}, {80, 40});
  // The drag went 30 right and 10 up, so what was at 251, 131 is now at 281, 121.
  EXPECT_EQ(Shown({281, 121}), "230 151 51");
  Do("key 65361 0");  // left, by a sixth of the shot
  EXPECT_EQ(Shown({215, 121}), "230 151 51");

  Keys("z");
  controls.SetMouseTool(kZoomIn);
  Drag({150, 100}, {350, 200});
  EXPECT_EQ(Do(".cStatus itemcget mpct -text"), "600 ");
  EXPECT_EQ(Shown({200, 151}), "230 149 69") << "the middle, lowered to a whole pixel";
  // Halves the zoom around the pointer, so the pixel that was under it begins at that place and
  // still covers the position one further on, checked below.
  Click(kZoomOut, {200, 151});
  EXPECT_EQ(Do(".cStatus itemcget mpct -text"), "300 ");
  EXPECT_EQ(Shown({201, 152}), "230 149 69");
}

TEST_F(ViewerTest, GuidesAndTheSampleDotCanBeDragged) {
  OpenKeyed();
  controls.SetMouseTool(kPan);
  // Takes the right crop guide from the picture's edge to the middle: 200 of 400 columns are 5000
  // ten-thousandths.
  Drag({400, 60}, {200, 60});
  EXPECT_EQ(controls.GetCropRight(), 200);
  EXPECT_EQ(controls.GetCropRightPer10K(), 5000);
  EXPECT_EQ(controls.GetMouseTool(), kPan);
  EXPECT_EQ(LastHistoryLine(), " 2 moved CropRight to x=200 ");
  // Column 250 now lies beyond the crop, so only the background is left there.
  EXPECT_EQ(Shown({250, 150}), "127 127 127");
  Do("kvx_undo");
  EXPECT_EQ(controls.GetCropRightPer10K(), 10000);
  EXPECT_EQ(Shown({250, 150}), "230 150 70");

  // The dot lies at 20, 20 at first, and dropping it takes a new backing sample from its new
  // place.
  Drag({20, 20}, {110, 90});
  EXPECT_EQ(controls.GetSampleX(), 110);
  EXPECT_THAT(controls.GetBackingColorRaw(), ElementsAre(10, 10, 230));

  // Clicks are for the picture below them.
  Click(kSampleBacking, {112, 90});
  EXPECT_THAT(controls.GetBackingColorRaw(), ElementsAre(10, 12, 230));
  Click(kSampleBacking, {399, 60});
  EXPECT_THAT(controls.GetBackingColorRaw(), ElementsAre(30, 60, 200));
  EXPECT_EQ(controls.GetCropRight(), 400);
}

// Row 100 of 302 is stored as a whole number of ten-thousandths. From 3311 the way back gives
// 99.99, which would end at row 99 if it were merely cut off.
TEST_F(ViewerTest, ACropStaysOnItsPixelWhenTheShotIsLoadedAgain) {
  OpenKeyed();
  Drag({60, 302}, {60, 100});  // 3311.26 ten-thousandths
  window.reset();
  Open();
  EXPECT_EQ(controls.GetCropBottom(), 100);
  // Row 0 is the edge case: a crop of nothing but zero must also come back as it was.
  Drag({60, 100}, {60, 0});
  window.reset();
  Open();
  EXPECT_EQ(controls.GetCropBottom(), 0);
}

// The drag crosses the subject. If its points were kept, they would mix into the next sample,
// which must be the plain backing.
TEST_F(ViewerTest, ADragThatEndsBesideThePictureLeavesNoPoints) {
  Open();
  controls.SetMouseTool(kSampleBacking);
  Mouse("ButtonPress-1", {140, 140});
  Mouse("B1-Motion", {150, 150});
  Mouse("B1-ButtonRelease-1", {-40, 150});
  Click(kSampleBacking, {20, 20});
  EXPECT_THAT(controls.GetBackingColorRaw(), ElementsAre(30, 60, 200));
}

TEST_F(ViewerTest, ADragSamplesItsWholeTrailHoweverFewMovesTheWindowHearsOf) {
  Open();
  // Drags from 150 to 250 along one row and reports a move every `step` pixels, so a step of 100
  // sends just a single move.
  const auto backingAfter = [&](int step) {
    Mouse("Motion", {150, 130});
    controls.SetMouseTool(kSampleBacking);
    Mouse("ButtonPress-1", {150, 130});
    for (int x = 150 + step; x <= 250; x += step) Mouse("B1-Motion", {x, 130});
    Mouse("B1-ButtonRelease-1", {250, 130});
    return controls.GetBackingColorRaw();
  };
  const Triple slow = backingAfter(1);
  // Green is x - 100 along this row, from 50 to 150, so a sample of the whole trail averages 100.
  EXPECT_THAT(slow, testing::Contains(100));
  EXPECT_EQ(backingAfter(20), slow);
  EXPECT_EQ(backingAfter(100), slow);
}

TEST_F(ViewerTest, WhatWasKeyedWhileZoomedInHasNoSeams) {
  // Gives the backing a slow change from row to row, with blue from 150 up to 225, so that it is
  // no longer one flat colour.
  for (int y = 0; y < shot.image.height; ++y)
    for (int x = 0; x < 100; ++x) shot.SetPixel(x, y, {30, 60, uint8_t(150 + y / 4)});
  OpenKeyed();
  Keys("ttt");
  // Processes at eight times the size, with a blur that reaches beyond a pixel's direct
  // neighbours.
  Do("setScreenCorrect 1; setCleanup 1; setCUBlur 9; process");
  const std::string picture = "binary encode base64 [.idisplay data -format ppm]";
  Keys("z");
  const std::string shown = Do(picture);
  Keys("R");
  // Compares inside EXPECT_TRUE, so a failure does not print two whole encoded pictures.
  EXPECT_TRUE(Do(picture) == shown);
}

TEST_F(ViewerTest, TheOutlineFollowsTheMatteAndTheZoom) {
  OpenKeyed();
  Keys("M");
  // The outline takes the place of the picture, so nothing is painted under it.
  EXPECT_EQ(Shown({150, 150}), "");
  EXPECT_EQ(Do("llength [.cdisplay find withtag matte_line]"), "1");
  const auto width = [&] {
    return std::stoi(Do("lassign [.cdisplay bbox matte_line] a b c; expr {$c - $a}"));
  };
  EXPECT_NEAR(width(), 200, 6);
  Keys("t");
  // Doubling the zoom doubles the outline; the tolerance allows for the line's own width.
  EXPECT_NEAR(width(), 400, 8);
  const std::string box = "update; .cdisplay bbox matte_line", before = Do(box);
  Do("setMatteDensity 0; render");
  EXPECT_NE(Do(box), before) << "blue parts of the subject are clear";
  Do("setMatteDensity 100; render");
  EXPECT_EQ(Do(box), before);
  Keys("zM");
  EXPECT_EQ(Do(".cdisplay find withtag matte_line"), "");
  EXPECT_EQ(Shown({250, 150}), "230 150 70");
}

TEST_F(ViewerTest, OutlineAndNodeTreeReplaceEachOther) {
  OpenKeyed();
  const std::string items = Do("llength [.cdisplay find all]");
  // Each sequence opens one view, replaces it by the other and closes that. The item count shows
  // whether anything stays behind on the canvas.
  for (const char* keys : {"MNN", "NMM"}) {
    Keys(keys);
    EXPECT_EQ(Do("llength [.cdisplay find all]"), items) << keys;
    EXPECT_EQ(Shown({250, 150}), "230 150 70") << keys;
  }
}

TEST_F(ViewerTest, NoMarksOfThePictureLieAcrossTheNodeTree) {
  OpenKeyed();
  Do("setSplit 1; setSampleDot 1; display 16");
  // Yields 1 for each mark that is not hidden. They must vanish with the node tree and return
  // after it.
  const std::string marks =
      "update; lmap tag {wiper wipertab sampleDot cur_buf_text_plate comp_buf_text_plate} "
      "{expr {[.cdisplay itemcget $tag -state] ne {hidden}}}";
  EXPECT_EQ(Do(marks), "1 1 1 1 1");
  Keys("N");
  EXPECT_EQ(Do(marks), "0 0 0 0 0");
  EXPECT_EQ(Do(".cdisplay itemcget comp_buf_text -text"), "");
  Keys("N");
  EXPECT_EQ(Do(marks), "1 1 1 1 1");
}

TEST_F(ViewerTest, TheOverlayIsTintedWithoutScreenCorrectionToo) {
  OpenKeyed();
  Do("setScreenCorrect 0; setOverlayRGB 255 0 0; setOverlayAlpha 255; process");
  // The scripts build on one another, as nothing is reset between them. Key 115 is s, for the
  // overlay, and 99 is c, for the composite.
  for (const char* script :
       {"key 115 0", "setOuterShrink 2; process", "setInvertOverlay 1; process",
        "key 99 0; setOuterShrink 1; process; key 115 0"}) {
    Do(script);
    EXPECT_EQ(Shown({20, 20}), "255 0 0") << script;
    EXPECT_NE(Shown({151, 131}), "255 0 0") << script;
  }
}

TEST_F(ViewerTest, ASnapshotOutlastsRenders) {
  OpenKeyed();
  // Both snapshots are taken at half size, where the preview is coarse.
  Keys("wSS");
  EXPECT_EQ(LastHistoryLine(), " 3 Took Snapshot 2 ");
  Do("setSolidBGColor 1 2 3");
  Keys("zRl");
  // The old background remains although the colour has changed and the shot was rendered since.
  // The next pixel is exact, so the snapshot has full resolution.
  EXPECT_EQ(Shown({51, 51}), "127 127 127");
  EXPECT_EQ(Shown({251, 131}), "230 151 51");
}

TEST_F(ViewerTest, AResolutionChosenDuringASnapshotStays) {
  OpenKeyed();
  Do("setDynaProxy 0; setProxy 4; process; after 0 {setProxy 2}");  // the snapshot's render handles it
  Keys("S");
  // Taking the snapshot must not put back the proxy of 4 that was set before it began.
  EXPECT_EQ(controls.GetProxy(), 2);
  Keys("l");
  // At proxy 4 this place would show the pixel at 248, 128, which is 230 148 48.
  EXPECT_EQ(Shown({250, 130}), "230 150 50");
}

TEST_F(ViewerTest, TheCompactWindowFitsThePictureAnew) {
  Open();
  // Switches to the compact window, and the second press restores the former size.
  Keys("F");
  EXPECT_EQ(Do("update; list [winfo width .] [winfo height .] [image height .idisplay]"),
            "1024 768 606");
  Keys("F");
  EXPECT_EQ(Do("update; wm geometry ."), "1280x1024+0+0");
}

}  // namespace
}  // namespace kvx
