/*
 * Tests the window's operations on small pictures, with recorders in place of the editing window
 * and of the host that runs settings files. A fixture loads a frame with backing on the left and
 * subject on the right; tests then call operations directly or click with mouse tools, and compare
 * controls, rendered pixels and recorded scripts. Rounds of keying, clicking and rendering check
 * that each tool has the effect it is meant to have. Others walk through the history, where a
 * checkpoint has to end each step, or repeat the work with 16-bit pixels.
 */
#include "window_operations.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <functional>
#include <random>

namespace kvx {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Stands for the editing window: writes down what it is told.
struct Recorder : ScriptHost {
  // The empty result has code 0, which LoadSettings takes for success. `commands` runs with each
  // script, so a file that is evaluated twice acts twice.
  Result Evaluate(const std::string& script) override {
    scripts.push_back(script);
    if (commands) commands();
    return {};
  }
  std::vector<std::string> scripts;
  std::function<void()> commands;  // what the scripts do
};

// A window with factory settings and no image.
struct OpenWindow {
  // The table works on the block it is given, so the reset fills the member `block`. That one must
  // therefore be declared before `controls`, and both before the renderer that uses them.
  static ControlTable FactorySettings(int32_t* block) {
    ControlTable controls(block);
    controls.ResetAll();
    return controls;
  }
  ControlBlock block;
  ControlTable controls = FactorySettings(block);
  ImageSlotArray images{};
  // Separate recorders, so that commands of settings files aren't mixed up with what the window is
  // told.
  Recorder window, settings;
  kvxRenderer renderer{controls, images, &window};
  WindowOperations operations{renderer, settings};
};

class WindowOperationsTest : public testing::Test, protected OpenWindow {
 protected:
  static constexpr int kWidth = 64, kHeight = 32;

  WindowOperationsTest() {
    // Backing on the left, subject on the right.
    for (int i = 0; i < kWidth * kHeight; ++i) {
      pixels[i] = i % kWidth < kWidth / 2 ? Pixel{30, 200, 40} : Pixel{200, 150, 100};
    }
    renderer.LoadInput(&foreground, KEL_FOREGROUND);
    // Forgets what loading the picture has sent, so that tests can compare the whole list with
    // their own commands.
    window.scripts.clear();
  }

  using Pixel = std::array<uint8_t, 3>;
  // `foreground` points to these pixels. Tests repaint them in place and then have to mark the
  // buffers stale, either by sampling the backing or with InvalidateAll.
  Pixel pixels[kWidth * kHeight];
  KelImg foreground = MakeKelImg(pixels, KEL_8_BIT, kWidth, kHeight, 3, 0, KEL_RGBA);
};

TEST_F(WindowOperationsTest, TheBackingDecidesWhichChannelKeys) {
  // The last three have no key colour: one dark and one light grey, and a yellow whose two highest
  // channels are equal. `stored` has the channel that keys in last place.
  const struct {
    Triple color;
    int index, mono;
    Triple stored;
  } cases[] = {
      {{30, 40, 200}, 0, 0, {30, 40, 200}},     {{30, 200, 40}, 1, 0, {30, 40, 200}},
      {{200, 30, 40}, 2, 0, {40, 30, 200}},     {{120, 122, 118}, 0, 3, {120, 122, 118}},
      {{230, 232, 228}, 0, 5, {230, 232, 228}}, {{200, 200, 50}, 0, 4, {200, 200, 50}},
  };
  for (const auto& [color, index, mono, stored] : cases) {
    // A backing without a key colour leaves the index alone, so it must not carry over from the
    // case before.
    controls.SetColorIndex(0);
    operations.setBackingColor(color[0], color[1], color[2]);
    EXPECT_EQ(controls.GetColorIndex(), index);
    EXPECT_EQ(controls.GetMono(), mono);
    EXPECT_THAT(controls.GetBackingColor(), testing::ElementsAreArray(stored));
  }
}

TEST_F(WindowOperationsTest, AGreyBackingLeavesSpillSuppressionAsTheUserHasSetIt) {
  for (const int wanted : {1, 0}) {
    controls.SetFlare(wanted);
    // One whole step, as the window makes it: record, close the step, render.
    const auto sample = [&](int r, int g, int b) {
      operations.setBackingColor(r, g, b);
      renderer.RecordChanges();
      renderer.GetHistory().Checkpoint();
      renderer.process();
    };
    sample(120, 120, 120);
    // A grey backing switches suppression off in effect, but the user's choice must survive it and
    // return with the green one, also by way of Undo and Redo.
    EXPECT_FALSE(controls.SuppressesSpill());
    sample(30, 200, 40);
    EXPECT_EQ(controls.SuppressesSpill(), wanted);
    operations.Undo();
    EXPECT_FALSE(controls.SuppressesSpill());
    operations.Redo();
    EXPECT_EQ(controls.SuppressesSpill(), wanted);
  }
}

TEST_F(WindowOperationsTest, TheSlidersFollowTheBackingThroughTheHistory) {
  const auto sample = [&](int r, int g, int b) {
    operations.setBackingColor(r, g, b);
    renderer.RecordChanges();
    renderer.GetHistory().Checkpoint();
    renderer.process();
  };
  sample(30, 200, 40);
  sample(120, 120, 120);
  // A panel for backings without colour is open while Undo returns to the green one, so the
  // matching panel has to replace it. Redo checks the opposite direction with the screen panel.
  controls.SetSliderBank(kMonoMatteBank);
  window.scripts.clear();
  operations.Undo();
  renderer.process();
  EXPECT_THAT(window.scripts, Contains("flip_down_mmc"));
  controls.SetSliderBank(kScreenBank);
  operations.Redo();
  renderer.process();
  EXPECT_THAT(window.scripts, Contains("flip_down_romo"));
}

TEST_F(WindowOperationsTest, ClickingTheBackingSetsTheKeyUp) {
  controls.SetMouseTool(1);
  operations.samplesToIntelligence(operations.TakeSamplePoints());
  EXPECT_THAT(window.scripts, testing::IsEmpty()) << "nothing was clicked";

  // Lands on (0, 31) after clamping. With (10, 1), the mean place is x = 10 / 2 = 5 and y = 32 / 2
  // = 16. Both points lie on the backing, so its colour is exact.
  operations.AddSamplePoint(-5, 10000);
  operations.AddSamplePoint(10, 1);
  operations.samplesToIntelligence(operations.TakeSamplePoints());
  EXPECT_THAT(controls.GetBackingColor(), ElementsAre(30, 40, 200));
  EXPECT_EQ(controls.GetSampleX(), 5);
  EXPECT_EQ(controls.GetSampleY(), 16);
  EXPECT_EQ(controls.GetMouseTool(), 0);
  EXPECT_EQ(controls.GetGate2(), 50) << "factory setting for green";
  EXPECT_THAT(
      window.scripts,
      testing::IsSupersetOf({"set cindex green\n", "sync_auto_BackingColor\t30 40 200",
                             "flip_down_mmc", "appendHistory 176 Auto Sample backing color"}));
}

TEST_F(WindowOperationsTest, ColoursArePickedFromOtherImages) {
  const uint8_t picked[3] = {200, 180, 160};
  const KelImg image = MakeKelImg(const_cast<uint8_t*>(picked), KEL_8_BIT, 1, 1, 3, 0, KEL_RGBA);
  // The point lies far outside the picked image of one pixel, and reading has to be limited to
  // that pixel.
  const auto pick = [&](int tool) {
    controls.SetMouseTool(tool);
    operations.AddSamplePoint(20, 20);
    operations.samplesToIntelligence(operations.TakeSamplePoints(), &image);
  };
  pick(16);
  EXPECT_THAT(controls.GetSolidBGColor(), ElementsAre(200, 180, 160));
  pick(2);
  EXPECT_THAT(controls.GetBGSample(), ElementsAre(200, 180, 160));
  // A picked colour counts as background, so the sample of the subject stays unset.
  EXPECT_THAT(controls.GetFGSample(), ElementsAre(-1, -1, -1));
  EXPECT_THAT(window.scripts, Not(Contains(HasSubstr("appendHistory"))));

  // The spill of a picked colour, wherever in the frame the point lies.
  operations.setBackingColor(30, 200, 40);
  const uint8_t murky[3] = {110, 150, 90};
  const KelImg spill = MakeKelImg(const_cast<uint8_t*>(murky), KEL_8_BIT, 1, 1, 3, 0, KEL_RGBA);
  std::vector<std::array<int32_t, 3>> found;
  // One point on the backing, one on the subject. Both must lead to the same controls, since a
  // picked colour is taken for opaque whatever the matte has there.
  for (const int x : {2, kWidth - 2}) {
    operations.ResetFlare();
    controls.SetMouseTool(kRemoveSpill);
    operations.AddSamplePoint(x, 2);
    operations.samplesToIntelligence(operations.TakeSamplePoints(), &spill);
    found.push_back({controls.GetGate1(), controls.GetGate2(), controls.GetGrayBalance()});
  }
  EXPECT_EQ(found[0], found[1]);
  EXPECT_NE(found[0], (std::array<int32_t, 3>{50, 50, 0}));

  // The tool is refused, and its point must not wait for the next attempt.
  pick(11);
  EXPECT_THAT(controls.GetShadowTint(), ElementsAre(0, 0, 0)) << "no screen correction";
  controls.SetScreenCorrect(1);
  pick(11);
  const auto [r, g, b] = controls.GetShadowTint();
  EXPECT_GT(r, b);
  // Half of 255, the limit down to which TintShadow darkens.
  EXPECT_LE(r + g + b, 127);
}

// Whole rounds: the picture is keyed, a pixel that came out wrong is clicked, and comes out right.
class MouseToolTest : public WindowOperationsTest {
 protected:
  // The middle of the picture becomes one colour, and everything is keyed against the backing.
  void Key(const Pixel& middle) {
    // Columns 16 to 31 get the colour, and columns 0 to 15 stay backing for the click at column 0.
    // That click also makes all buffers stale, so the new pixels are seen.
    for (int i = 0; i < kWidth * kHeight; ++i) {
      if (i % kWidth >= kWidth / 4 && i % kWidth < kWidth / 2) pixels[i] = middle;
    }
    Click(1, 0);
    controls.SetCurrBuff(kComposite);
    renderer.process();
  }

  // Renders after the tool, so that the next click or check finds buffers of the present controls.
  void Click(int tool, int x) {
    controls.SetMouseTool(tool);
    operations.AddSamplePoint(x, kHeight / 2);
    operations.samplesToIntelligence(operations.TakeSamplePoints());
    controls.SetCurrBuff(kComposite);
    renderer.process();
  }

  // How opaque the middle is, 0 to 255.
  double Opacity() const {
    return ReadComponent(*renderer.GetFullImage(renderer.MatteBufferIndex()), kMiddle, kHeight / 2,
                         0);
  }

  // Column 24, in the midst of the columns that Key paints.
  static constexpr int kMiddle = kWidth * 3 / 8;
};

TEST_F(MouseToolTest, SampledColoursBecomeOpaque) {
  Key({60, 120, 70});
  // Makes sure that there is something left for the tool to do.
  ASSERT_LT(Opacity(), 230);
  Click(5, kMiddle);
  EXPECT_GT(Opacity(), 250);
}

TEST_F(MouseToolTest, ReducedPicturesAreSampledWhereTheyWereComputed) {
  controls.SetProxy(4);
  Key({60, 120, 70});
  // Pixels between the computed ones are left from earlier renders.
  const KelImg& matte = *renderer.GetFullImage(kMainMatte);
  // Makes all columns opaque that aren't a multiple of 4. The click at column 25 must read column
  // 24: taken literally, it would find an opaque pixel and change nothing.
  for (int i = 0; i < kWidth * kHeight; ++i) {
    if (i % kWidth % 4) static_cast<uint8_t*>(matte.data)[i] = 255;
  }
  Click(5, kMiddle + 1);
  EXPECT_GT(Opacity(), 250);
}

TEST_F(MouseToolTest, SampledNoiseBecomesClear) {
  Key({40, 180, 50});
  // The key alone must leave some of the noise, or the click would prove nothing.
  ASSERT_GT(Opacity(), 10);
  Click(8, kMiddle);
  EXPECT_LT(Opacity(), 2);
}

TEST_F(MouseToolTest, AStrokeAlongNoiseMayGrazeTheSubject) {
  // Columns 16 to 28 are noise and 29 onwards subject, so the middle column 24 stays noise.
  constexpr int kNoise = kWidth / 4, kSubject = kWidth / 2 - 3;  // from there on
  const struct {
    Pixel backing, subject;  // which lets a little of the background through
  } shots[] = {{{30, 200, 40}, {115, 130, 100}}, {{30, 30, 30}, {240, 238, 235}}};
  for (const auto& [backing, subject] : shots) {
    for (int i = 0; i < kWidth * kHeight; ++i) pixels[i] = backing;
    const Pixel noise{uint8_t(backing[0] + 10), uint8_t(backing[1] - 20), uint8_t(backing[2] + 10)};
    // Starts from defaults for each stroke, checks that the noise has gone, and returns the
    // opacity of a subject pixel away from the stroke.
    const auto opacityAfterStroke = [&](int first, int last) {
      operations.ResetDefaults();
      Key(noise);
      for (int i = 0; i < kWidth * kHeight; ++i)
        if (i % kWidth >= kSubject) pixels[i] = subject;
      // The subject was painted after Key, so the rendered buffers don't know it yet.
      renderer.InvalidateAll();
      controls.SetMouseTool(kRemoveNoise);
      for (int x = first; x <= last; ++x) operations.AddSamplePoint(x, kHeight / 2);
      operations.samplesToIntelligence(operations.TakeSamplePoints());
      controls.SetCurrBuff(kComposite);
      renderer.process();
      EXPECT_LT(Opacity(), 2) << "of the noise";
      return ReadComponent(*renderer.GetFullImage(renderer.MatteBufferIndex()), kWidth - 2, 2, 0);
    };
    const double opacity = opacityAfterStroke(kNoise, kSubject - 1);
    EXPECT_GT(opacity, 100);
    // 16 points with 3 on the subject: still a stroke along haze, so the grazed ones are skipped
    // and the result is the same as without them.
    EXPECT_EQ(opacityAfterStroke(kNoise, kSubject + 2), opacity);
    // 21 of these 22 points are on the subject. That is no haze any more, and the subject is
    // fitted and fades.
    EXPECT_LT(opacityAfterStroke(kSubject - 1, kSubject + 20), opacity) << "is meant";
  }
}

TEST_F(MouseToolTest, NoiseOfTheClassicMatteGoesClickByClick) {
  Key({40, 180, 50});
  controls.SetAlgorithm(kClassicAlgorithm);
  renderer.process();
  // The second patch is more opaque than the first.
  for (int i = 0; i < kWidth * kHeight; ++i)
    if (i % kWidth == kMiddle) pixels[i] = {60, 150, 70};
  renderer.InvalidateAll();
  renderer.process();
  ASSERT_GT(Opacity(), 60);
  // Clicks the weaker patch first, which must leave the stronger column 24 visible. The second
  // click, on that column, then clears it, although the clean-up is already on by that time.
  Click(8, kMiddle + 2);
  ASSERT_GT(Opacity(), 10);
  Click(8, kMiddle);
  EXPECT_LT(Opacity(), 3);
}

TEST_F(MouseToolTest, WhatTheCleanupHasRemovedComesBack) {
  for (const int algorithm : {kMainAlgorithm, kClassicAlgorithm}) {
    // Each algorithm starts without clean-up, so `veil` is the opacity that the click has to bring
    // back.
    operations.ResetCleanup();
    controls.SetCleanup(0);
    controls.SetAlgorithm(algorithm);
    Key({80, 165, 70});
    const double veil = Opacity();
    ASSERT_GT(veil, 80);
    controls.SetCleanup(1);
    // Strong enough in both algorithms to take the veil away entirely.
    controls.SetCleanUp(300);
    controls.SetClassicCleanUp(300);
    renderer.process();
    ASSERT_EQ(Opacity(), 0);
    window.scripts.clear();
    Click(kHoldDetail, kMiddle);
    EXPECT_NEAR(Opacity(), veil, 3) << algorithm;
    // The rendering without clean-up that serves the tool must not reach the display; the one
    // redraw is that at the end of Click.
    EXPECT_EQ(std::ranges::count(window.scripts, "redraw"), 1) << "shown without the clean-up";
    EXPECT_TRUE(controls.GetCleanup());
  }
}

TEST_F(MouseToolTest, OneStrokeOverAGreyBackingLeavesTheSubject) {
  for (const int grey : {0, 120, 250}) {
    // Six levels from the backing, upwards for 0 and 120, and downwards for 250, as 256 doesn't
    // fit in 8 bits.
    const uint8_t back = static_cast<uint8_t>(grey),
                  near = static_cast<uint8_t>(grey == 250 ? 244 : grey + 6);
    for (int i = 0; i < kWidth * kHeight; ++i)
      pixels[i] = i % kWidth < kWidth / 2 ? Pixel{back, back, back} : Pixel{200, 150, 100};
    Key({near, near, near});
    Click(3, kMiddle);
    const Region region(*renderer.GetFullImage(kClearRegion));
    // A single added point must take in the near grey without reaching the subject, though no
    // point was given for what to keep out.
    EXPECT_TRUE(region.Test(region.Row(kHeight / 2), kMiddle)) << grey;
    EXPECT_FALSE(region.Test(region.Row(kHeight / 2), kWidth - 8)) << grey;
  }
}

TEST_F(MouseToolTest, AStrokeAlongDetailHoldsNoShadow) {
  controls.SetScreenCorrect(1);
  Key({110, 170, 80});
  const auto stroke = [&](int first, int last) {
    controls.SetMouseTool(kHoldDetail);
    for (int x = first; x <= last; ++x) operations.AddSamplePoint(x, kHeight / 2);
    operations.samplesToIntelligence(operations.TakeSamplePoints());
  };
  // Columns 8 to 31: 8 points on clear backing and 16 on the detail, so the stroke counts as
  // detail. The second stroke stays on the backing and asks for shadow.
  stroke(kWidth / 8, kWidth / 2 - 1);
  EXPECT_FALSE(controls.GetCleanup()) << "which could only take detail away";
  EXPECT_FALSE(controls.GetShadow());
  stroke(0, 8);
  EXPECT_TRUE(controls.GetShadow());
}

TEST_F(MouseToolTest, SampledPointsGrowAndShrinkTheClearRegion) {
  const auto isClear = [&](int x) {
    const Region region(*renderer.GetFullImage(kClearRegion));
    return region.Test(region.Row(kHeight / 2), x);
  };
  Key({45, 185, 60});
  controls.SetScreenCorrect(1);
  renderer.process();
  ASSERT_FALSE(isClear(kMiddle));
  Click(3, kMiddle);
  EXPECT_TRUE(isClear(kMiddle));
  EXPECT_EQ(controls.GetRotoYesPoints(), 1);

  // The subject is outside the region already, but the point is kept, as until now there are only
  // points of the other kind.
  Click(4, kWidth - 5);
  EXPECT_EQ(controls.GetRotoNoPoints(), 1);
  // Now there are points of both kinds and the region treats this one right, so it adds nothing.
  Click(4, kWidth - 6);
  EXPECT_EQ(controls.GetRotoNoPoints(), 1) << "is outside already";
  EXPECT_FALSE(isClear(kWidth - 5));
}

TEST_F(MouseToolTest, LongDragsLeaveNoMorePointsThanAreQuicklyCompared) {
  Key({45, 185, 60});
  controls.SetMouseTool(kAddClear);
  // 20480 points make a step of 41, which leaves 500. No point is skipped beforehand, because
  // there are none of the other kind yet.
  for (int i = 0; i < 10 * kWidth * kHeight; ++i)
    operations.AddSamplePoint(i % kMiddle, i / kMiddle % kHeight);
  operations.samplesToIntelligence(operations.TakeSamplePoints());
  EXPECT_GT(controls.GetRotoYesPoints(), 250);
  EXPECT_LE(controls.GetRotoYesPoints(), 500);
}

TEST_F(MouseToolTest, SampledSpillIsRemoved) {
  Key({120, 160, 110});
  const auto green = [&] {
    return ReadComponent(*renderer.GetFullImage(renderer.ForegroundBufferIndex()), kMiddle,
                         kHeight / 2, 1);
  };
  const double before = green();
  Click(10, kMiddle);
  EXPECT_LT(green(), before);
}

TEST_F(MouseToolTest, SampledSpillLeavesSkinItsColour) {
  Key({215, 160, 130});
  // Repeated clicks on skin must not drive the gates up without end.
  for (int i = 0; i < 10; ++i) Click(10, kMiddle);
  EXPECT_LE(controls.GetGate1(), 100);
  EXPECT_LE(controls.GetGate2(), 100);
  // Above the limit that the fit keeps to, so it can come from the user alone; the fit must not
  // lower it.
  controls.SetGate2(150);
  Click(10, kMiddle);
  EXPECT_EQ(controls.GetGate2(), 150) << "set by hand";
}

TEST_F(MouseToolTest, SpillComesAndGoesWithEveryClick) {
  // Blond and yellow.
  for (const Pixel& color : {Pixel{205, 168, 112}, Pixel{177, 183, 54}}) {
    operations.ResetFlare();
    Key(color);
    const auto green = [&] {
      return ReadComponent(*renderer.GetFullImage(renderer.ForegroundBufferIndex()), kMiddle,
                           kHeight / 2, 1);
    };
    const double suppressed = green();
    for (int i = 0; i < 3; ++i) Click(kRestoreSpill, kMiddle);
    const double restored = green();
    // Restoring has to raise green, unless suppression had left it within a level or so of the
    // original, where there is little to gain.
    EXPECT_GT(restored, std::min<double>(color[1], suppressed + 1) - 1);
    for (int i = 0; i < 3; ++i) Click(kRemoveSpill, kMiddle);
    EXPECT_LT(green(), restored);
  }
}

TEST_F(MouseToolTest, UndoneSamplesNoLongerAct) {
  // Ends a step as a new change does in the window: the undone steps are dropped and a line of the
  // list is closed.
  const auto endStep = [&] {
    renderer.GetHistory().DiscardRedo();
    renderer.GetHistory().Checkpoint();
  };
  const auto undoLast = [&] {
    endStep();
    operations.Undo();
  };
  Key({215, 160, 130});
  endStep();
  const int gate = controls.GetGate2();
  Click(10, kMiddle);
  ASSERT_GT(controls.GetGate2(), gate);
  undoLast();
  ASSERT_EQ(controls.GetGate2(), gate);
  Click(10, kWidth - 5);
  // One sample, not two: the undone click in the middle no longer counts.
  EXPECT_EQ(controls.GetFlareYesPoints(), 1);
  undoLast();
  Click(15, kWidth - 5);
  // The undone removal has gone, and just the new sample of the other kind stands.
  EXPECT_EQ(controls.GetFlareYesPoints(), 0);
  EXPECT_EQ(controls.GetFlareNoPoints(), 1);
  endStep();

  operations.ResetFlare();
  EXPECT_EQ(controls.GetFlareNoPoints(), 0);
  undoLast();
  Click(15, kWidth - 5);
  // The sample from before the reset stands again, and the new one joins it.
  EXPECT_EQ(controls.GetFlareNoPoints(), 2) << "the reset was undone";
  endStep();

  operations.ResetFlare();
  endStep();
  Click(10, kWidth - 5);
  // Takes back the click after the reset, and the next Undo the reset itself. Two samples stand
  // then, and the following click makes three.
  undoLast();
  operations.Undo();
  Click(15, kWidth - 5);
  EXPECT_EQ(controls.GetFlareNoPoints(), 3) << "with a sample after the reset";
  EXPECT_EQ(controls.GetFlareYesPoints(), 0);
}

TEST_F(MouseToolTest, SamplesThatChangeNothingLeaveTheUndoneSteps) {
  UndoHistory& history = renderer.GetHistory();
  Key({60, 120, 70});
  history.Checkpoint();
  Click(5, kMiddle);
  EXPECT_TRUE(history.HasNewChange());
  history.Checkpoint();
  // Leaves the step of the first click ahead, as one that can be redone.
  operations.GoToBookmark(0);
  // Transparency is 0 there, so the tool fits nothing and no control differs. A new change would
  // cost the user the steps that can still be redone.
  Click(5, kWidth - 5);  // is opaque already
  EXPECT_FALSE(history.HasNewChange());
}

TEST_F(MouseToolTest, MatchedColoursAreUsedUpWhereverTheHistoryReturnsTo) {
  UndoHistory& history = renderer.GetHistory();
  Key({120, 90, 70});
  history.Checkpoint();
  // One side of the match alone: the request stays open until the background is sampled, too.
  Click(2, kMiddle);
  EXPECT_TRUE(controls.GetAutoCC()) << "the background is still to be clicked";
  Click(2, 2);
  EXPECT_FALSE(controls.GetAutoCC());
  history.Checkpoint();
  operations.ResetMatte();
  history.Checkpoint();
  operations.Undo();
  // The earlier background sample belonged to a match that is done. After Undo, a click on the
  // subject has to start a new one instead of completing it at once.
  Click(2, kMiddle);
  EXPECT_TRUE(controls.GetAutoCC()) << "the background was clicked for the first match only";
}

// After any walk through the history, the controls are what the steps in force make of a fresh shot.
TEST_F(WindowOperationsTest, StepsKeepTheShadowThatWaitsForTheScreenCorrection) {
  operations.setBackingColor(30, 200, 40);
  // While the screen correction is off, Shadow reads as off, but the wish for it is kept and comes
  // back with the correction, here at the fifth step.
  constexpr struct {
    Control changed;
    int value;
    bool hasShadow;
  } steps[] = {{Control::ScreenCorrect, 1, false}, {Control::Shadow, 1, true},
               {Control::ScreenCorrect, 0, false}, {Control::Hue, 5, false},
               {Control::ScreenCorrect, 1, true},  {Control::Hue, 7, true}};
  for (const auto& [changed, value, hasShadow] : steps) {
    controls.Set(changed, {value});
    renderer.RecordChanges();
    renderer.GetHistory().Checkpoint();
    renderer.process();
    EXPECT_EQ(controls.GetShadow(), hasShadow);
  }
  // Jumps forwards and backwards over several steps, so that the state can't depend on the way it
  // is reached.
  for (const size_t step : {4, 0, 3, 0, 2, 5, 1, 3, 4}) {
    operations.GoToBookmark(step);
    EXPECT_EQ(controls.GetShadow(), steps[step].hasShadow) << step;
  }

  // At this step a shadow waits for the correction. The reset must drop that, too, or switching
  // the correction on would bring the shadow back.
  operations.GoToBookmark(3);
  operations.ResetDefaults();
  controls.SetScreenCorrect(1);
  renderer.process();
  EXPECT_FALSE(controls.GetShadow());
}

TEST_F(MouseToolTest, UndoneStepsLeaveNoTrace) {
  // Eight patches of 8 columns: two of backing, then six from 100, 175, 90 to 200, 100, 90, so
  // that random clicks meet colours near to and far from the key.
  for (int i = 0; i < kWidth * kHeight; ++i) {
    const int patch = i % kWidth / 8;
    pixels[i] = patch < 2 ? Pixel{30, 200, 40}
                          : Pixel{uint8_t(60 + 20 * patch), uint8_t(205 - 15 * patch), 90};
  }
  struct Step {
    int tool, x;
  };
  // A window of its own for each walk, with its own controls and history, on the pixels of the
  // fixture.
  class Session : public OpenWindow {
   public:
    explicit Session(KelImg foreground) { renderer.LoadInput(&foreground, KEL_FOREGROUND); }
    void Do(const Step& step) {
      if (step.tool == 0) {
        // Tool 0 stands for a reset here: of the flare for odd x, of the clear region for even x.
        step.x % 2 ? operations.ResetFlare() : operations.ResetRoto();
      } else {
        controls.SetMouseTool(step.tool);
        operations.AddSamplePoint(step.x, kHeight / 2);
        operations.samplesToIntelligence(operations.TakeSamplePoints());
      }
      renderer.GetHistory().DiscardRedo();
      renderer.GetHistory().Checkpoint();
      Render();
    }
    void Render() {
      controls.SetCurrBuff(kComposite);
      renderer.process();
    }
    // The values of the controls that the history keeps. What is shown may differ between two
    // sessions and is left out.
    std::vector<int32_t> Key() const {
      std::vector<int32_t> key;
      for (size_t entry = 0; entry < KEL_CONTROLS; ++entry)
        if (IsHistoryControl(entry)) key.push_back(controls.GetValue(entry));
      return key;
    }
  };

  // Seeded by default, so each run of the test takes the same walks.
  std::mt19937 random;
  for (int walk = 0; walk < 8; ++walk) {
    Session session(foreground);
    std::vector<Step> steps = {{kSampleBacking, 0}};
    session.Do(steps[0]);
    size_t done = 1;
    std::string history;
    for (int i = 0; i < 15; ++i) {
      const int choice = random() % 10;
      // The first step samples the backing and is never undone, as the other tools need it. A
      // choice that isn't possible at the moment becomes a new step.
      if (choice < 3 && done > 1) {
        session.operations.Undo();
        session.Render();
        --done;
        history += "undo ";
      } else if (choice == 3 && done < steps.size()) {
        session.operations.Redo();
        session.Render();
        ++done;
        history += "redo ";
      } else {
        constexpr int kTools[] = {0, 3, 4, kRemoveSpill, kRemoveSpill, kRestoreSpill};
        // Drops the undone steps, as DiscardRedo does in the session, and then appends the new
        // one, so `steps` again has `done` entries.
        steps.resize(done++);
        steps.push_back({kTools[random() % std::size(kTools)], int(random() % kWidth)});
        session.Do(steps.back());
        history += std::to_string(steps.back().tool) + "@" + std::to_string(steps.back().x) + " ";
      }
    }
    Session fresh(foreground);
    // The fresh session takes just the steps in force. Equal controls mean that undone ones have
    // left nothing behind; otherwise the walk is printed.
    for (size_t i = 0; i < done; ++i) fresh.Do(steps[i]);
    ASSERT_EQ(session.Key(), fresh.Key()) << history;
  }
}

TEST_F(WindowOperationsTest, UndoReplaysTheKeyAndLeavesTheView) {
  UndoHistory& history = renderer.GetHistory();
  // Each change becomes a line of the list of its own: 0, 1 and 2.
  const auto change = [&](Control control, int value) {
    controls.Set(control, {value});
    renderer.Record(control);
    history.Checkpoint();
  };
  change(Control::KernelRadius, 3);
  change(Control::OuterShrink, 5);
  change(Control::KernelRadius, 7);
  // These belong to the view and not to the key, so Undo has to leave them.
  controls.SetCurrBuff(16);
  controls.SetSplitPercent(1234);
  controls.SetMiniGUI(1);

  operations.Undo();
  EXPECT_EQ(controls.GetSplitPercent(), 1234);
  EXPECT_EQ(controls.GetMiniGUI(), 1);
  EXPECT_EQ(controls.GetKernelRadius(), 3);
  EXPECT_EQ(controls.GetOuterShrink(), 5);
  EXPECT_EQ(controls.GetCurrBuff(), 16);
  EXPECT_THAT(window.scripts,
              ElementsAre(".list selection clear 0 end", ".list selection set 1", "display 16"));
  operations.Undo();
  operations.Undo();
  EXPECT_NE(controls.GetOuterShrink(), 5);
  EXPECT_EQ(window.scripts[7], ".list selection set 0");
  operations.Redo();
  operations.Redo();
  operations.Redo();
  EXPECT_EQ(controls.GetKernelRadius(), 7);
  EXPECT_EQ(operations.GoToBookmark(1), 1);
  EXPECT_EQ(controls.GetKernelRadius(), 3);
}

TEST_F(WindowOperationsTest, DefaultsKeepTheInputsOfTheHost) {
  controls.SetInputFlagBits(0x0F);
  controls.SetColorIndex(1);
  controls.SetAlgorithm(1);
  controls.SetHue(30);
  controls.SetCropLeft(9);
  operations.ResetDefaults();
  EXPECT_EQ(controls.GetGarbage(), 1);
  EXPECT_EQ(controls.GetHoldout(), 1);
  EXPECT_EQ(controls.GetCleanPlate(), 1);
  EXPECT_EQ(controls.GetBGMode(), 2);
  EXPECT_EQ(controls.GetAlgorithm(), 0);
  EXPECT_EQ(controls.GetHue(), 0);
  EXPECT_EQ(controls.GetCropLeft(), -1);
  EXPECT_EQ(controls.GetCropRight(), kWidth);
  // The colour index survives the reset, so the gate gets the factory setting for green and not
  // the 100 for blue.
  EXPECT_EQ(controls.GetGate2(), 50);
  EXPECT_EQ(controls.GetYCrCbVal(), 50);
}

TEST_F(WindowOperationsTest, SettingsAreSavedAndLoaded) {
  const std::string path =
      testing::TempDir() + "window_operations_test {1}" + std::to_string(getpid());
  ASSERT_TRUE(operations.SaveSettingsAs(path));
  EXPECT_THAT(window.scripts, ElementsAre("appendHistory 197 saveSettings"));

  controls.SetHue(30);
  ASSERT_TRUE(operations.LoadSettings(path));
  std::remove(path.c_str());
  // Evaluated once, because the file leaves the backing's channel as it was.
  ASSERT_EQ(settings.scripts.size(), 1u);
  EXPECT_THAT(
      settings.scripts[0],
      testing::StartsWith("#\n#\tKelvane Corvane v1.4.1 Settings File\n#\nsetPixMax 255\n"));
  EXPECT_EQ(controls.GetHue(), 0) << "what a file doesn't set is as in the factory";
  EXPECT_THAT(window.scripts, Contains("appendHistory 197 loadSettings"));
}

TEST_F(WindowOperationsTest, WhatAFileLeavesOpenSuitsItsBacking) {
  settings.commands = [&] { controls.SetColorIndex(kGreenBacking); };
  // Reads as an empty file, so the settings are those that `commands` makes.
  EXPECT_TRUE(operations.LoadSettings("/dev/null"));
  EXPECT_EQ(controls.GetGate2(), 50);
  settings.commands = [&] {
    controls.SetColorIndex(kBlueBacking);
    controls.SetGate1(70);
  };
  EXPECT_TRUE(operations.LoadSettings("/dev/null"));
  // The file changes green to blue, so the defaults are made again for blue. The gate it sets
  // itself must survive that, which takes the second evaluation.
  EXPECT_EQ(controls.GetGate2(), 100);
  EXPECT_EQ(controls.GetGate1(), 70);
}

TEST_F(WindowOperationsTest, LoadedSettingsLeaveTheInputsOfTheShotInUse) {
  std::vector<uint8_t> matte(kWidth * kHeight, 255);
  const KelImg image = MakeKelImg(matte.data(), KEL_8_BIT, kWidth, kHeight, 1, 0, 0);
  renderer.LoadInput(&image, KEL_GARBAGE_MATTE);
  renderer.LoadInput(&foreground, KEL_BACKGROUND);
  controls.SetGarbage(1);
  controls.SetBGMode(kOverImage);
  // Switches off two inputs that the shot has and uses. Both must come back, while Holdout has no
  // image here and follows the file.
  settings.commands = [&] {
    controls.SetGarbage(0);
    controls.SetBGMode(kOverSolidColor);
    controls.SetHoldout(0);
  };
  EXPECT_TRUE(operations.LoadSettings("/dev/null"));
  EXPECT_EQ(controls.GetGarbage(), 1);
  EXPECT_EQ(controls.GetBGMode(), kOverImage);
  EXPECT_EQ(controls.GetHoldout(), 0);
}

TEST_F(WindowOperationsTest, LoadedSettingsAreSeenAtOnce) {
  // Would hold back the rendering at the end of loading if it weren't cleared.
  controls.SetSuspendRendering(1);
  ASSERT_TRUE(operations.LoadSettings("/dev/null"));
  EXPECT_EQ(controls.GetSuspendRendering(), 0);
  EXPECT_TRUE(renderer.GetFullImage(kComposite));
}

TEST_F(WindowOperationsTest, PointsBelongToTheToolTheyWereClickedWith) {
  controls.SetMouseTool(0);
  // A point on the subject, collected with the pointer. Changing the tool has to drop it, or the
  // mean would be a mix of subject and backing.
  operations.AddSamplePoint(kWidth - 1, 0);
  controls.SetMouseTool(1);
  operations.AddSamplePoint(0, 0);
  operations.samplesToIntelligence(operations.TakeSamplePoints());
  EXPECT_THAT(controls.GetBackingColor(), ElementsAre(30, 40, 200));
}

// The same shot with 16 bits.
class DeepShotTest : public WindowOperationsTest {
 protected:
  DeepShotTest() {
    for (int i = 0; i < kWidth * kHeight; ++i) {
      // 257 spreads 8 bits over the whole range of 16: 255 becomes 65535.
      for (int j = 0; j < 3; ++j) deepPixels[i][j] = pixels[i][j] * 257;
    }
    renderer.LoadInput(&deep, KEL_FOREGROUND);
    renderer.process();
  }

  std::array<uint16_t, 3> deepPixels[kWidth * kHeight];
  KelImg deep = MakeKelImg(deepPixels, KEL_16_BIT, kWidth, kHeight, 3, 0, KEL_RGBA);
};

TEST_F(DeepShotTest, ResetsKeepTheRangeOfThePixels) {
  operations.ResetShadow();
  EXPECT_EQ(controls.GetShadowHi(), 65535);
  operations.ResetFlare();
  // 128 * 257, the middle of the 16-bit range.
  EXPECT_THAT(controls.GetReflected(), testing::Each(32896));
}

TEST_F(DeepShotTest, TheHistoryBeginsWithTheShot) {
  renderer.process();
  ControlBlock before;
  std::ranges::copy(block, before);
  renderer.GetHistory().Checkpoint();
  // Returning to the first line must restore exactly what the controls were once the shot had been
  // loaded and rendered.
  operations.GoToBookmark(0);
  for (size_t entry = 0; entry < KEL_CONTROLS; ++entry) {
    EXPECT_EQ(block[entry], before[entry]) << ControlTable::GetLabel(entry);
  }
}

TEST_F(DeepShotTest, TheColourBoxHasEightBits) {
  uint8_t picked[3] = {255, 180, 0};
  const KelImg box = MakeKelImg(picked, KEL_8_BIT, 1, 1, 3, 0, KEL_RGBA);
  controls.SetScreenCorrect(1);
  for (const int tool : {11, 16}) {
    controls.SetMouseTool(tool);
    operations.AddSamplePoint(0, 0);
    operations.samplesToIntelligence(operations.TakeSamplePoints(), &box);
  }
  EXPECT_THAT(controls.GetSolidBGColorRaw(), ElementsAre(65535, 180 * 257, 0));
  // Far above 255, so the picked colour must have been scaled before it was darkened.
  EXPECT_GT(controls.GetShadowTint()[0], 10000);
}

TEST_F(DeepShotTest, SettingsOfAnotherDepthAndSizeFit) {
  // A file from an 8-bit shot that is 128 pixels wide. After loading, the range is that of the
  // present shot, the colour is scaled by 257, and the crop ends at the present width of 64.
  settings.commands = [&] {
    controls.SetPixMax(255);
    controls.SetColorIndex(1);
    controls.SetBackingColor(30, 40, 200);
    controls.SetCropRight(128);
  };
  operations.LoadSettings("/dev/null");
  EXPECT_EQ(controls.GetPixMax(), 65535);
  EXPECT_THAT(controls.GetBackingColor(), ElementsAre(30 * 257, 40 * 257, 200 * 257));
  EXPECT_EQ(controls.GetCropRight(), kWidth);
}

TEST_F(WindowOperationsTest, TheUserHearsOfFilesThatFail) {
  controls.SetHue(30);
  EXPECT_FALSE(operations.LoadSettings("/no/such/file"));
  // The failed reading came before the reset, so the control still has the user's value.
  EXPECT_EQ(controls.GetHue(), 30);
  EXPECT_FALSE(operations.SaveSettingsAs("/no/such/folder/file"));
  EXPECT_THAT(window.scripts,
              ElementsAre("tk_messageBox -icon error -type ok -title Error -message {Can't read "
                          "/no/such/file}",
                          "tk_messageBox -icon error -type ok -title Error -message {Can't write "
                          "/no/such/folder/file}"));
}

}  // namespace
}  // namespace kvx
