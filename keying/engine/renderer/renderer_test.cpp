/*
 * Renders small synthetic pictures through the whole renderer and compares the pixels, controls
 * and window messages that come out. The fixtures hold the control block and the host's image
 * array, which outlive the renderers made from them, so a test can see what a render leaves behind
 * in both. Tests of host renders make a new renderer for each picture, while those of the editing
 * window keep one and change controls between calls of process. The host callbacks are global, so
 * a test that sets one clears them again at its end.
 */
#include "renderer.h"

#include <gmock/gmock.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "picture.h"

namespace kvx {
namespace {

using testing::Contains;
using testing::ElementsAre;

// The number of values in the pixel is also the number of channels: {255} makes a matte, {0, 0, 0,
// 7} an output with alpha.
Picture<uint8_t> Plain(std::initializer_list<uint8_t> pixel, int width = 16, int height = 9) {
  Picture<uint8_t> picture(width, height, static_cast<int>(pixel.size()));
  picture.Fill(pixel);
  return picture;
}

// Records what the renderer says to the editing window, and does what the user does meanwhile.
struct Window : ScriptHost {
  // An empty abortAt has to be ruled out first, because find would report a match for it in any
  // script. The controls are touched only after a match, so a test that sets no abortAt may leave
  // them null.
  Result Evaluate(const std::string& script) override {
    said.push_back(script);
    if (!abortAt.empty() && script.find(abortAt) != std::string::npos) controls->SetAbort(1);
    return {};
  }
  std::vector<std::string> said;
  std::string abortAt;
  ControlTable* controls = nullptr;
};

struct RendererTest : testing::Test {
  RendererTest() {
    controls.ResetAll();
    controls.SetGUI(0);
  }

  // As a host's frame is rendered.
  int Render(int (kvxRenderer::*road)() = &kvxRenderer::outputResult) {
    // A new renderer has no buffers from an earlier call, so whatever carries over between two
    // calls does so in the control block or the images. Its destructor runs before the caller
    // looks at the results, and has by then taken the renderer's buffers out of the array.
    kvxRenderer renderer(controls, images, nullptr);
    // Counting down loads the foreground after the other inputs. Loading it is what sets the size,
    // fits the crop and the controls, and may convert the mattes and the background to its type,
    // so they should be there already.
    for (size_t slot = KEL_SLOTS; slot-- > 0;) renderer.LoadInput(images[slot], slot);
    return (renderer.*road)();
  }

  ControlBlock block;
  ControlTable controls{block};
  ImageSlotArray images = {};
};

// Reset controls name no backing colour, so there is nothing to key and the composite has to equal
// the shot. The 7 in the alpha of the output shows whether that channel gets written.
TEST_F(RendererTest, WithoutABackingColourThePictureComesBack) {
  auto shot = Plain({10, 20, 200}), output = Plain({0, 0, 0, 7});
  images[KEL_FOREGROUND] = &shot.image;
  images[KEL_OUTPUT] = &output.image;
  controls.SetOutBuff(kComposite);
  EXPECT_EQ(Render(), 1);
  EXPECT_THAT(output.Pixel(15, 8), ElementsAre(10, 20, 200, 255))
      << "a shot without alpha is opaque";
  // The renderer keeps its own buffers in the same array as the host's images. Any pointer left
  // here after its destruction would lead the host to memory that is gone.
  for (size_t slot = 1; slot < KEL_OUTPUT; ++slot) EXPECT_EQ(images[slot], nullptr);
}

// One missing column is enough to make the output unusable. The render still reports success, and
// must not write into the image as if it had the width of the foreground.
TEST_F(RendererTest, OutputsUnlikeTheForegroundStayUntouched) {
  auto shot = Plain({10, 20, 200}), output = Plain({1, 2, 3, 4}, 15, 9);
  images[KEL_FOREGROUND] = &shot.image;
  images[KEL_OUTPUT] = &output.image;
  EXPECT_EQ(Render(), 1);
  EXPECT_THAT(output.Pixel(0, 0), ElementsAre(1, 2, 3, 4));
}

// Half clean backing, half subject.
struct KeyTest : RendererTest {
  // Columns 0 to 7 keep the backing colour and columns 8 to 15 get the subject. Tests therefore
  // read columns such as 2 and 13, well away from the edge, where the result is plainly one or the
  // other.
  KeyTest() {
    for (int y = 0; y < 9; ++y)
      for (int x = 8; x < 16; ++x) shot.SetPixel(x, y, {200, 150, 90});
    images[KEL_FOREGROUND] = &shot.image;
    images[KEL_OUTPUT] = &output.image;
    controls.SetBackingColorRaw(30, 60, 200);
    controls.SetFlare(0);
  }

  Picture<uint8_t> shot = Plain({30, 60, 200}), output = Plain({0, 0, 0, 7});
};

// The foreground is expected with a transparent black backing, the matte as opaque grey, and the
// composite over mid grey, as no background is given.
TEST_F(KeyTest, WritesWhatTheHostAsksFor) {
  const struct {
    Buffer choice;
    std::vector<uint8_t> backing, subject;
  } cases[] = {{kMainForeground, {0, 0, 0, 0}, {200, 150, 90, 255}},
               {kMainMatte, {0, 0, 0, 255}, {255, 255, 255, 255}},
               {kComposite, {128, 128, 128, 255}, {200, 150, 90, 255}}};
  for (const auto& c : cases) {
    controls.SetOutBuff(c.choice);
    EXPECT_EQ(Render(), 1);
    EXPECT_EQ(output.Pixel(2, 4), c.backing) << c.choice;
    EXPECT_EQ(output.Pixel(13, 4), c.subject) << c.choice;
  }
  // Another pixel order needs a copy of the composite.
  output.image.order = KEL_BGRA;
  // The loop has left the composite selected. AdoptOutput refuses an image whose order differs
  // from the foreground's, so the renderer needs a buffer of its own and a conversion: {200, 150,
  // 90} is stored as {90, 150, 200}.
  EXPECT_EQ(Render(), 1);
  EXPECT_EQ(output.Pixel(13, 4), (std::vector<uint8_t>{90, 150, 200, 255}));
}

// Settings serve other sizes of a shot: previews, proxies, a frame that lacks a column.
TEST_F(KeyTest, KernelsFollowTheSizeOfTheFrame) {
  controls.SetOutBuff(kMainMatte);
  controls.SetCleanup(1);
  // Four pixels across the edge get red values from 60 to 90, a gradual transition on which the
  // kernels have something to work.
  for (int x = 6; x < 10; ++x) shot.SetPixel(x, 4, {static_cast<uint8_t>(10 * x), 90, 160});
  // Renders the matte with kernels meant for a frame of the given width. The reference is stored
  // in thousandths of a pixel, and 0 stands for none, in which case the kernels are expected to
  // apply as they are.
  const auto key = [&](int referenceWidth, int radius, int blur) {
    controls.SetReferenceWidth(referenceWidth * 1000);
    controls.SetKernelRadius(radius);
    controls.SetCUBlur(blur);
    EXPECT_EQ(Render(), 1);
    return output.values;
  };
  const auto hard = key(0, 0, 0), soft = key(0, 2, 3);
  // If the kernels had no effect here, the comparisons below would hold without showing anything.
  ASSERT_NE(soft, hard);
  const int width = shot.image.width;
  // A width of 17 against 16 must not change the kernels. Twice the width halves them, so 4 and 6
  // act as 2 and 3; half the width doubles them, so a radius of 1 acts as 2, and 0 stays 0.
  EXPECT_EQ(key(width + 1, 2, 3), soft);
  EXPECT_EQ(key(2 * width, 4, 6), soft);
  EXPECT_EQ(key(width / 2, 1, 0), key(0, 2, 0));
  EXPECT_EQ(key(width / 2, 0, 0), hard);
}

// A coarse preview has only some of the pixels, and its kernels are as much smaller.
TEST_F(KeyTest, CoarsePreviewsLookLikeTheWhole) {
  auto display = Plain({0, 0, 0});
  images[KEL_AUXILIARY_DISPLAY] = &display.image;
  // The callback is a plain function pointer, so its lambda can't capture and the count has to be
  // static. It is set to 0 separately because a static initializer runs only once per process,
  // even if the test is repeated.
  static int shown;
  shown = 0;
  hostCallbacks.auxDisplay = [] { ++shown; };
  shot.Fill({200, 150, 90});
  for (int y = 0; y < 9; ++y)
    for (int x = 0; x < 4; ++x) shot.SetPixel(x, y, {30, 60, 200});
  Window window;
  controls.SetGUI(1);
  // The reference equals the real width of 16, so only the proxy changes the kernels. The backing
  // now ends at column 3, and a shrink of 2 pixels moves the edge to column 6 in both previews.
  controls.SetReferenceWidth(16000);
  controls.SetAlgorithm(1);
  controls.SetClassicShrink(20);
  controls.SetCurrBuff(kComposite);
  controls.SetSolidBGColor(1, 2, 3);
  for (const int proxy : {1, 2}) {
    // A renderer for each proxy keeps the second preview from reusing buffers of the first.
    kvxRenderer renderer(controls, images, &window);
    for (size_t slot = KEL_SLOTS; slot-- > 0;) renderer.LoadInput(images[slot], slot);
    controls.SetProxy(proxy);
    renderer.process();
    EXPECT_THAT(display.Pixel(2, 4), ElementsAre(1, 2, 3)) << proxy;
    EXPECT_THAT(display.Pixel(5, 4), ElementsAre(1, 2, 3)) << proxy << ", shrunk by 2 pixels";
    EXPECT_THAT(display.Pixel(6, 4), ElementsAre(200, 150, 90)) << proxy;
    EXPECT_THAT(display.Pixel(15, 7), ElementsAre(200, 150, 90)) << proxy;
  }
  EXPECT_EQ(shown, 2);
  hostCallbacks = {};
}

TEST_F(KeyTest, TheClassicCompositeMayReplaceItsBackground) {
  auto background = Plain({1, 2, 3, 255});
  // The same image is read as background and written as output, so each of its pixels must be read
  // before it is replaced. It has four channels, as an output needs, and its alpha is already
  // opaque.
  images[KEL_BACKGROUND] = images[KEL_OUTPUT] = &background.image;
  controls.SetAlgorithm(1);
  controls.SetOutBuff(kComposite);
  // 7500 of 10000 is 12 of the 16 columns, so column 14 lies outside the crop and has to keep the
  // background.
  controls.SetCropRightPer10K(7500);
  controls.SetCropBottomPer10K(10000);
  EXPECT_EQ(Render(&kvxRenderer::RenderClassic), 1);
  EXPECT_THAT(background.Pixel(14, 4), ElementsAre(1, 2, 3, 255)) << "cropped";
  EXPECT_THAT(background.Pixel(2, 4), ElementsAre(1, 2, 3, 255));
  EXPECT_THAT(background.Pixel(9, 4), ElementsAre(200, 150, 90, 255));
}

// Each render finds the place that was sampled as the settings have it.
TEST_F(KeyTest, FramesOfAnotherSizeLeaveTheSampledPlace) {
  // The settings were made for 32 by 18 pixels, twice the frame. Without a window the sampled
  // place isn't converted while loading, so repeated renders can't make it drift through rounding.
  controls.SetReferenceWidth(32000);
  controls.SetReferenceHeight(18000);
  controls.SetSampleX(21);
  controls.SetSampleY(10);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Render(), 1);
  EXPECT_EQ(controls.GetSampleX(), 21);
  EXPECT_EQ(controls.GetSampleY(), 10);

  Window window;
  controls.SetGUI(1);
  {
    kvxRenderer renderer(controls, images, &window);
    renderer.LoadInput(&shot.image, KEL_FOREGROUND);
    // 21 * 16 / 32 is 10.5, which rounds to 11. The second load first converts back to 22 and then
    // again to 11; without that step it would halve 11 once more and give 6.
    EXPECT_EQ(controls.GetSampleX(), 11);
    renderer.LoadInput(&shot.image, KEL_FOREGROUND);
    EXPECT_EQ(controls.GetSampleX(), 11);
  }
  // The destructor returns the sample to the reference size: 11 * 32 / 16 = 22. One rounding is
  // the price of showing it in the window, so the original 21 isn't restored.
  EXPECT_EQ(controls.GetSampleX(), 22);
}

TEST_F(KeyTest, CropsAndMattesConfineTheSubject) {
  controls.SetOutBuff(kComposite);
  controls.SetBGMode(2);
  auto background = Plain({1, 2, 3});
  images[KEL_BACKGROUND] = &background.image;
  // The garbage matte keeps what is 255, here all but one subject pixel. The holdout does the
  // reverse of keying where it is 255: one backing pixel has to stay opaque in its own colour.
  auto garbage = Plain({255}), holdout = Plain({0});
  garbage.SetPixel(10, 4, {0});
  holdout.SetPixel(3, 4, {255});
  images[KEL_GARBAGE_MATTE] = &garbage.image;
  images[KEL_HOLDOUT_MATTE] = &holdout.image;
  controls.SetGarbage(1);
  controls.SetHoldout(1);
  // The crop ends before column 12, so columns 11 and 12 lie on either side of its edge.
  controls.SetCropRightPer10K(7500);
  controls.SetCropBottomPer10K(10000);
  EXPECT_EQ(Render(), 1);
  const std::vector<uint8_t> behind = {1, 2, 3, 255};
  EXPECT_EQ(output.Pixel(2, 4), behind) << "backing";
  EXPECT_EQ(output.Pixel(3, 4), (std::vector<uint8_t>{30, 60, 200, 255})) << "held out";
  EXPECT_EQ(output.Pixel(10, 4), behind) << "garbage";
  EXPECT_EQ(output.Pixel(11, 4), (std::vector<uint8_t>{200, 150, 90, 255})) << "subject";
  EXPECT_EQ(output.Pixel(12, 4), behind) << "cropped";

  // PrepareInputs drops a matte that is narrower than the foreground instead of reading past its
  // rows. Pixel (10, 4), cut out above, is therefore subject again.
  auto small = Plain({255}, 15, 9);
  images[KEL_GARBAGE_MATTE] = &small.image;
  EXPECT_EQ(Render(), 1);
  EXPECT_EQ(output.Pixel(10, 4), (std::vector<uint8_t>{200, 150, 90, 255})) << "too small to use";

  controls.SetCleanPlate(1);
  EXPECT_EQ(Render(), 1);
  EXPECT_EQ(output.Pixel(11, 4), (std::vector<uint8_t>{200, 150, 90, 255})) << "no plate given";
}

TEST_F(KeyTest, ALargerBackgroundIsCutAtTheRightAndBelow) {
  auto background = Plain({1, 2, 3}, 20, 12);
  // Only the first pixel differs. Since it lies on the backing, it shows in the composite, and
  // must appear at (0, 0) whether or not the display is flipped; a background aligned at its last
  // row would show {1, 2, 3} there.
  background.SetPixel(0, 0, {7, 8, 9});
  images[KEL_BACKGROUND] = &background.image;
  controls.SetOutBuff(kComposite);
  controls.SetBGMode(2);
  for (const int fromBottom : {0, 1}) {
    controls.SetInvertDisplay(fromBottom);
    EXPECT_EQ(Render(), 1);
    EXPECT_EQ(output.Pixel(0, 0), (std::vector<uint8_t>{7, 8, 9, 255})) << fromBottom;
  }
}

TEST_F(KeyTest, ShadowsComeBackWithTheScreenCorrection) {
  controls.SetShadow(1);
  // A shadow without screen correction is switched off by the render, and comes back once the
  // correction is on. As each call has its own renderer, the wish for a shadow must survive in the
  // control block.
  EXPECT_EQ(Render(), 1);
  EXPECT_EQ(controls.GetShadow(), 0);
  controls.SetScreenCorrect(1);
  EXPECT_EQ(Render(), 1);
  EXPECT_EQ(controls.GetShadow(), 1);
}

TEST_F(KeyTest, AHostMayKeyInPlace) {
  // Random colours and alphas make it likely that a pixel which is read after it was overwritten
  // changes the result. The picture is also much larger than the others, so that work divided into
  // groups of rows is covered.
  Picture<uint8_t> large(300, 200, 4), result(300, 200, 4);
  uint32_t random = 3;
  for (uint8_t& value : large.values) value = (random = random * 1664525 + 1013904223) >> 24;
  images[KEL_FOREGROUND] = &large.image;
  for (const int choice : {15, 16, 23}) {
    // The first render writes to a separate image and gives the expected values; the second writes
    // over its own foreground. The foreground must then be restored, or the next choice would key
    // an already keyed picture.
    const std::vector<uint8_t> before = large.values;
    controls.SetOutBuff(choice);
    images[KEL_OUTPUT] = &result.image;
    Render();
    images[KEL_OUTPUT] = &large.image;
    Render();
    EXPECT_EQ(large.values, result.values) << choice;
    std::ranges::copy(before, large.values.begin());
  }
}

TEST_F(KeyTest, PixelsOfRealNumbersAreKeyed) {
  Picture<float> real(16, 9, 3), result(16, 9, 4);
  kvxImgUtils::Copy(shot.image, real.image);
  images[KEL_FOREGROUND] = &real.image;
  images[KEL_OUTPUT] = &result.image;
  for (const int algorithm : {0, 1}) {
    // Loading a foreground of real numbers refits the controls to a full scale of 65535. Restoring
    // the block gives both algorithms the same 8-bit settings to start from.
    ControlBlock saved;
    std::ranges::copy(block, saved);
    controls.SetAlgorithm(algorithm);
    EXPECT_EQ(Render(), 1);
    // Inside, the slot held a converted 16-bit copy. The host must find its own image again
    // afterwards.
    EXPECT_EQ(images[KEL_FOREGROUND], &real.image);
    // One step of 16 bits is about 0.000015, so the tolerance allows for the rounding of the
    // conversion but not for a loss down to 8 bits.
    EXPECT_NEAR(result.Pixel(13, 4)[0], 200 / 255.0, 1e-4);
    EXPECT_EQ(result.Pixel(2, 4)[3], 0.0f);
    std::ranges::copy(saved, block);
  }
}

TEST_F(KeyTest, TheClassicRenderWritesEveryPixelOfTheOutput) {
  using Pixel = std::vector<uint8_t>;
  const struct {
    Buffer choice;
    Pixel backing, subject;
  } cases[] = {{kMainForeground, {0, 0, 0, 0}, {200, 150, 90, 255}},
               {kMainMatte, {0, 0, 0, 255}, {255, 255, 255, 255}},
               {kComposite, {1, 2, 3, 255}, {200, 150, 90, 255}}};
  auto background = Plain({1, 2, 3}), garbage = Plain({255});
  Picture<float> real(16, 9, 3), realBackground(16, 9, 3), realGarbage(16, 9, 1), result(16, 9, 4);
  kvxImgUtils::Copy(shot.image, real.image);
  kvxImgUtils::Copy(background.image, realBackground.image);
  controls.SetAlgorithm(1);
  controls.SetGarbage(1);
  // 8750 of 10000 is 14 columns, which leaves column 15 outside the crop and column 11 inside it.
  controls.SetCropRightPer10K(8750);
  controls.SetCropBottomPer10K(10000);
  for (const auto& c : cases) {
    for (const int blur : {0, 1}) {  // the fast render and the full one
      for (const bool isReal : {false, true}) {
        for (const uint8_t kept : {255, 0}) {  // the garbage matte keeps all, or nothing
          SCOPED_TRACE(testing::PrintToString(std::tuple(int(c.choice), blur, isReal, int(kept))));
          controls.SetOutBuff(c.choice);
          controls.SetClassicBlurRaw(blur);
          garbage.Fill({kept});
          realGarbage.Fill({kept / 255.0f});
          // Both outputs start with values that no expected pixel has, so a pixel the render skips
          // is noticed.
          output.Fill({7, 7, 7, 7});
          result.Fill({0.5f, 0.5f, 0.5f, 0.5f});
          images[KEL_FOREGROUND] = isReal ? &real.image : &shot.image;
          images[KEL_BACKGROUND] = isReal ? &realBackground.image : &background.image;
          images[KEL_GARBAGE_MATTE] = isReal ? &realGarbage.image : &garbage.image;
          images[KEL_OUTPUT] = isReal ? &result.image : &output.image;
          ASSERT_EQ(Render(&kvxRenderer::RenderClassic), 1);
          // Real results are brought back to 8 bits, so that the same expected pixels serve both
          // types.
          if (isReal) kvxImgUtils::Copy(result.image, output.image);
          EXPECT_EQ(output.Pixel(2, 4), c.backing);
          // When the garbage matte is 0 everywhere, the subject must look like the backing. The
          // whole frame may then be left out of the keying, yet it still has to be written.
          EXPECT_EQ(output.Pixel(11, 4), kept ? c.subject : c.backing);
          EXPECT_EQ(output.Pixel(15, 4), c.backing) << "cropped";
        }
      }
    }
  }
}

TEST_F(KeyTest, TheClassicRenderClearsAFrameThatIsCroppedAway) {
  controls.SetAlgorithm(1);
  controls.SetOutBuff(kMainForeground);
  // Both sides fall on column 8, so the crop contains no pixel. The output must be cleared all the
  // same, alpha included, rather than keep its old 7s.
  controls.SetCropLeftPer10K(5000);
  controls.SetCropRightPer10K(5000);
  controls.SetCropBottomPer10K(10000);
  for (const int blur : {0, 1}) {
    controls.SetClassicBlurRaw(blur);
    output.Fill({7, 7, 7, 7});
    EXPECT_EQ(Render(&kvxRenderer::RenderClassic), 1);
    EXPECT_THAT(output.values, testing::Each(0)) << blur;
  }
}

TEST_F(KeyTest, AGarbageMatteKeepsItsPlaceWhenTheDisplayIsFlipped) {
  auto garbage = Plain({0});
  // Row 1 of 9 would become row 7 in a flip. The matte has to act on row 1 of the output, although
  // the display is flipped, in both ways of rendering.
  garbage.SetPixel(10, 1, {255});
  images[KEL_GARBAGE_MATTE] = &garbage.image;
  controls.SetGarbage(1);
  controls.SetInvertDisplay(1);
  controls.SetOutBuff(kMainMatte);
  for (const auto road : {&kvxRenderer::outputResult, &kvxRenderer::RenderClassic}) {
    output.Fill({7, 7, 7, 7});
    EXPECT_EQ(Render(road), 1);
    EXPECT_EQ(output.Pixel(10, 1)[0], 255);
    EXPECT_EQ(output.Pixel(10, 7)[0], 0);
  }
}

TEST_F(KeyTest, TheWindowIsToldTheStagesInUse) {
  Window window;
  kvxRenderer renderer(controls, images, &window);
  renderer.LoadInput(&shot.image, KEL_FOREGROUND);
  controls.SetGUI(1);
  // The tree is expected to list only stages that are in use, in the order of processing. The
  // switches are set explicitly, so that the list doesn't depend on their defaults.
  for (const Control off : {Control::ScreenCorrect, Control::Shadow, Control::ColorConform})
    controls.Set(off, {0});
  for (const Control on : {Control::NodeView, Control::Cleanup, Control::Composite})
    controls.Set(on, {1});
  renderer.process();
  // The renderer sends many other scripts, such as progress; only those that build the tree are
  // compared. The clearing must come first, or the nodes of an earlier tree would remain.
  std::erase_if(window.said, [](const std::string& line) {
    return line != "clear_tree" && !line.starts_with("make_node");
  });
  EXPECT_THAT(window.said,
              ElementsAre("clear_tree", "make_node Foreground", "make_node MPFG", "make_node Flare",
                          "make_node CleanUp", "make_node Comp", "make_node Out"));
}

TEST_F(KeyTest, WithoutMemoryTheRenderFails) {
  // Counts the allocations that may still succeed. With 3, the first three calls return memory and
  // later ones null. It is static because the callback can't capture.
  static int left;
  hostCallbacks.allocateBytes = [](int bytes) -> void* {
    return left-- > 0 ? std::malloc(bytes) : nullptr;
  };
  int failures = 0;
  for (int buffers = 0; buffers < 20; ++buffers) {
    left = buffers;
    output.Fill({1, 2, 3, 4});
    // A failed render returns 0 and must leave the output as it was, without a half-finished
    // picture.
    if (Render()) continue;
    ++failures;
    EXPECT_THAT(output.Pixel(0, 0), ElementsAre(1, 2, 3, 4));
  }
  hostCallbacks = {};
  // At least three attempts must fail, which shows that the renderer asks the host for memory and
  // notices a refusal. Fewer than 20 may fail, so that some attempt had enough.
  EXPECT_GT(failures, 2);
  EXPECT_LT(failures, 20);
}

// Buffers that a change leaves valid are as a render from the start would make them.
TEST_F(KeyTest, ChangesInTheWindowRepeatAllThatDependsOnThem) {
  const struct {
    Control control;
    int most;
  } changes[] = {{Control::Algorithm, 2},
                 {Control::ScreenCorrect, 1},
                 {Control::Cleanup, 1},
                 {Control::Shadow, 1},
                 {Control::ColorConform, 1},
                 {Control::Flare, 1},
                 {Control::RedCorrect, 1},
                 {Control::Garbage, 1},
                 {Control::Holdout, 1},
                 {Control::MatteDensity, 200},
                 {Control::CUThreshold, 50},
                 {Control::BGMode, 4},
                 {Control::InvertDisplay, 1},
                 {Control::CleanPlate, 1},
                 {Control::CompressionCorrection, 1},
                 {Control::Composite, 1},
                 {Control::KernelRadius, 3},
                 {Control::OuterShrink, 2},
                 {Control::InnerShrink, 2},
                 {Control::FCStrength, 100},
                 {Control::Transparency, 100},
                 {Control::CUShrink, 3},
                 {Control::CUBlur, 2},
                 {Control::ShadowBlur, 2},
                 {Control::Modulate, 100},
                 {Control::FlareStrength, 100},
                 {Control::ClassicBlur, 2},
                 {Control::BackingColor, 60},
                 {Control::CropLeft, 9},
                 {Control::Proxy, 2},
                 {Control::OverlayMode, 2},
                 {Control::Split, 1},
                 {Control::CurrBuff2, 24}};
  auto background = Plain({1, 2, 3}), garbage = Plain({255}), holdout = Plain({0});
  auto plate = Plain({32, 62, 190});
  garbage.SetPixel(10, 4, {0});
  holdout.SetPixel(3, 4, {255});
  // New memory gets a fixed value, so that the pictures compared below don't depend on what malloc
  // happened to return.
  hostCallbacks.allocateBytes = [](int bytes) {
    return std::memset(std::malloc(bytes), 99, bytes);
  };
  Window window;
  window.controls = &controls;
  controls.SetGUI(1);
  kvxRenderer renderer(controls, images, &window);
  renderer.LoadInput(&background.image, KEL_BACKGROUND);
  renderer.LoadInput(&plate.image, KEL_CLEAN_PLATE);
  renderer.LoadInput(&garbage.image, KEL_GARBAGE_MATTE);
  renderer.LoadInput(&holdout.image, KEL_HOLDOUT_MATTE);
  // The backing is taken away while the foreground loads, so that the window starts a new shot,
  // and is set again right after.
  controls.SetBackingColorRaw(-1, -1, -1);
  renderer.LoadInput(&shot.image, KEL_FOREGROUND);
  controls.SetBackingColorRaw(30, 60, 200);
  // These are pixels, not shares of the frame. They have to be set after loading, because FitCrop
  // computes them anew from the shares.
  controls.SetCropLeft(2);
  controls.SetCropBottom(8);

  // All there is to look at, one after the other.
  const auto look = [&] {
    // Whole rows are copied, since the next call of process may overwrite the buffers. A slot
    // without an image gives an empty picture, so a buffer that exists in only one of two looks
    // counts as a difference.
    std::vector<std::vector<uint8_t>> pictures;
    for (const int display : {kOverlay, kReference, kShadowChannel, kMainMatte, kMainForeground,
                              kShadowMatte, kComposite}) {
      controls.SetCurrBuff(display);
      renderer.process();
      const KelImg* image = renderer.GetFullImage(controls.GetCurrBuff());
      const auto* const data = image ? static_cast<const uint8_t*>(image->data) : nullptr;
      pictures.emplace_back(data, data + (image ? size_t(image->rowStride) * image->height : 0));
    }
    return pictures;
  };
  std::string history;
  std::mt19937 random;
  for (int step = 0; step < 2000; ++step) {
    // Even steps draw from the list above. Odd ones try any control, but fall back on the list
    // when the one drawn is plain or isn't covered by undo. The generator has its default seed, so
    // a failure repeats.
    auto [control, most] = changes[random() % std::size(changes)];
    if (step % 2) {  // any that describes the key
      const ControlInfo& any = AllControls()[random() % AllControls().size()];
      if (any.kind != ControlKind::Plain && any.history == ControlHistory::Undone)
        control = any.Id(), most = std::max(2 * any.defaults[0], 100);
    }
    const int value = static_cast<int>(random() % (most + 1));
    // The second and third values matter to controls with several entries: the backing colour
    // varies in red and keeps 60 and 200.
    controls.Set(control, {value, 60, 200});
    history += std::string(InfoOf(control).key) + " " + std::to_string(value) + ", ";
    renderer.process();
    if (step % 5) continue;  // what a change forgets may show later
    const auto after = look();
    // The second look must not reuse anything. Invalidating repeats the passes, and Virgin has the
    // surroundings of the keyed part filled again.
    renderer.InvalidateAll();
    controls.SetVirgin(1);
    ASSERT_EQ(after, look()) << history;
  }
  hostCallbacks = {};
}

// Zoomed in, the window has the visible part made first, then the rest.
TEST_F(KeyTest, WhatIsMadeInPartsHasNoSeams) {
  // Noise of 0 to 29 makes neighbouring pixels differ, so that a kernel that reads wrong values at
  // the border of a part changes the result.
  std::mt19937 random;
  for (uint8_t& value : shot.values)
    value = uint8_t(std::clamp<int>(value + random() % 30, 0, 255));
  Window window;
  window.controls = &controls;
  controls.SetGUI(1);
  controls.SetOverlayAlpha(255);
  controls.SetBGMode(kOverChecker);
  std::vector<std::vector<uint8_t>> pictures;
  for (const bool isZoomed : {false, true}) {
    for (const int flipped : {0, 1}) {
      controls.SetInvertDisplay(flipped);
      // With the detail on, columns 5 to 10 and rows 2 to 5 are the view, and four strips around
      // it make up the rest. Without it the frame is one part.
      controls.SetDynaProxy(isZoomed);
      controls.SetDetailRectX(5);
      controls.SetDetailRectY(2);
      controls.SetDetailRectW(6);
      controls.SetDetailRectH(4);
      controls.SetCurrBuff(kComposite);
      kvxRenderer renderer(controls, images, &window);
      renderer.LoadInput(&shot.image, KEL_FOREGROUND);
      renderer.process();
      controls.SetBGMode(kOverSolidColor);
      renderer.process();  // parts of the composite alone
      controls.SetBGMode(kOverChecker);
      renderer.process();
      for (const int slot : {kOverlay, kMainMatte, kComposite}) {
        const KelImg& image = *renderer.GetFullImage(slot);
        const auto* const data = static_cast<const uint8_t*>(image.data);
        pictures.emplace_back(data, data + size_t(image.rowStride) * image.height);
      }
    }
  }
  // Each of the two zoom states adds 2 * 3 = 6 pictures, so i and i + 6 show the same buffer with
  // the same flip, made whole and in parts.
  for (size_t i = 0; i < 6; ++i) EXPECT_EQ(pictures[i], pictures[i + 6]) << i;
}

// The window showed another frame. What it puts out is the one it was opened with, which the host
// has to bring back.
TEST_F(KeyTest, AHostThatChangesTheFrameMayChangeItsImages) {
  static Picture<uint8_t>* now;
  static std::unique_ptr<Picture<uint8_t>> other;
  now = &shot;
  // The other frame is 20 by 12, unlike the output of 16 by 9. Its size also differs from that of
  // the frame brought back, which makes ChangeFrame load the foreground anew rather than just take
  // it.
  other = std::make_unique<Picture<uint8_t>>(Plain({30, 60, 200}, 20, 12));
  hostCallbacks.changeFrame = [](KelImg** slots, int offset) {
    EXPECT_EQ(offset, 0);
    slots[KEL_FOREGROUND] = &now->image;
    // The host frees the old frame during the callback. Reading it later would be a use after
    // free, so the renderer must drop what it knows of the image.
    other.reset();
    return 0;
  };
  Window window;
  window.controls = &controls;
  images[KEL_FOREGROUND] = &other->image;
  kvxRenderer renderer(controls, images, &window);
  for (const size_t slot : {KEL_OUTPUT, KEL_FOREGROUND}) renderer.LoadInput(images[slot], slot);
  controls.SetGUI(1);
  renderer.process();
  // The window is 3 frames away from the one it was opened with; the callback above checks that
  // output asks for offset 0.
  controls.SetFrameOffset(3);
  EXPECT_EQ(renderer.outputResult(), 1);
  EXPECT_EQ(output.Pixel(13, 4), (std::vector<uint8_t>{200, 150, 90, 255}));
  hostCallbacks = {};
}

TEST_F(KeyTest, NothingOfWhatWasInMemoryComesOut) {
  const struct {
    Control control;
    int least, most;
  } settings[] = {{Control::OutBuff, 15, 24},        {Control::BGMode, 0, 5},
                  {Control::Algorithm, 0, 2},        {Control::Composite, 0, 1},
                  {Control::ScreenCorrect, 0, 1},    {Control::Shadow, 0, 1},
                  {Control::Cleanup, 0, 1},          {Control::ColorConform, 0, 1},
                  {Control::RedCorrect, 0, 1},       {Control::CompressionCorrection, 0, 1},
                  {Control::CleanPlate, 0, 1},       {Control::Modulate, 0, 1},
                  {Control::CUBlur, 0, 2},           {Control::CUShrink, 0, 2},
                  {Control::ClassicBlur, 0, 2},      {Control::ClassicShrink, 0, 9},
                  {Control::CropLeftPer10K, 0, 6000}};
  auto plate = Plain({35, 62, 190});
  images[KEL_CLEAN_PLATE] = &plate.image;
  std::mt19937 random;
  for (int i = 0; i < 150; ++i) {
    controls.ResetAll();
    controls.SetGUI(0);
    // ResetAll has cleared the backing, and without one there would be hardly anything to key.
    controls.SetBackingColorRaw(30, 60, 200);
    controls.SetCropRightPer10K(10000);
    controls.SetCropBottomPer10K(10000);
    std::string history;
    for (const auto& [control, least, most] : settings) {
      // Both limits are included: 15 to 24 is 15 plus a remainder of 10.
      const int value = least + static_cast<int>(random() % (most - least + 1));
      controls.Set(control, {value});
      history += std::string(InfoOf(control).key) + " " + std::to_string(value) + ", ";
    }
    // A render may change the controls, for example suspend the shadow, so the second one gets the
    // settings that the first one started with.
    ControlBlock saved;
    std::ranges::copy(block, saved);
    hostCallbacks.allocateBytes = [](int bytes) {
      return std::memset(std::malloc(bytes), 0, bytes);
    };
    Render();
    const std::vector<uint8_t> first = output.values;
    std::ranges::copy(saved, block);
    // The same render again with 99 instead of 0 in new memory. A byte that reaches the output
    // without being computed would differ between the two.
    hostCallbacks.allocateBytes = [](int bytes) {
      return std::memset(std::malloc(bytes), 99, bytes);
    };
    Render();
    hostCallbacks = {};
    ASSERT_EQ(first, output.values) << history;
  }
}

// Settings may come from a damaged project. The sanitizers watch.
TEST_F(KeyTest, SettingsOutOfRangeDoNoHarm) {
  uint32_t random = 1;
  // The lowest bits of such a generator repeat after a few steps, so they are dropped before the
  // remainders are taken.
  const auto next = [&] { return (random = random * 1664525 + 1013904223) >> 8; };
  const int32_t extremes[] = {0, 1, -1, 300, -300, INT32_MAX, INT32_MIN};
  for (int i = 0; i < 150; ++i) {
    controls.ResetAll();
    for (int change = 0; change < 60; ++change)
      block[next() % KEL_CONTROLS] = extremes[next() % std::size(extremes)];
    // Set after the damage, so that random values can't open the window's path or cancel the
    // render, which would then rightly fail. The algorithm takes turns through 0, 1 and 2.
    controls.SetLogging(0);
    controls.SetGUI(0);
    controls.SetCancel(0);
    controls.SetAlgorithm(i % 3);
    controls.SetOutBuff(kComposite);
    EXPECT_EQ(Render(), 1);
  }
}

TEST_F(RendererTest, ANewShotSetsItsControls) {
  const struct { int width, height, kernel; } cases[] = {{720, 486, 2}, {2048, 1556, 8}};
  for (const auto& c : cases) {
    auto shot = Plain({1}, c.width, c.height);
    // Without a backing, loading takes the path of a new shot, which fits untouched controls to
    // the frame. A block that kept the first size would hide whether the second one is fitted.
    controls.ResetAll();
    Window window;
    kvxRenderer renderer(controls, images, &window);
    renderer.LoadInput(&shot.image, KEL_FOREGROUND);
    EXPECT_EQ(controls.GetOuterShrink(), c.kernel);
    EXPECT_EQ(controls.GetInnerShrink(), c.kernel);
    EXPECT_EQ(controls.GetKernelRadius(), 2);
    EXPECT_EQ(controls.GetReferenceWidth(), c.width * 1000);
    EXPECT_EQ(controls.GetCropRight(), c.width);
    // The message carries the first starting value, at least 2, and not the control KernelRadius,
    // which stays 2 for both sizes.
    EXPECT_THAT(window.said, Contains("sync_auto_KernelRadius " + std::to_string(c.kernel)));
  }
}

TEST_F(RendererTest, ControlsFollowTheDepthOfPixels) {
  Picture<uint16_t> shot(4, 4, 3);
  // This renderer is gone at the end of the statement; its changes to the control block remain.
  kvxRenderer(controls, images, nullptr).LoadInput(&shot.image, KEL_FOREGROUND);
  EXPECT_THAT(controls.GetToleranceRaw(), ElementsAre(1285, 1285, 2570));

  controls.ResetAll();
  // Having a backing, this load takes the path of a shot already set up, which must convert as
  // well. From 255 to 65535 the factor is 257: 10 becomes 2570, 20 becomes 5140, and full scale
  // stays full scale.
  controls.SetBackingColorRaw(10, 20, 255);
  controls.SetShadowHiRaw(255);
  kvxRenderer renderer(controls, images, nullptr);
  renderer.LoadInput(&shot.image, KEL_FOREGROUND);
  EXPECT_THAT(controls.GetBackingColorRaw(), ElementsAre(2570, 5140, 65535));
  EXPECT_EQ(controls.GetShadowHi(), 65535);
  EXPECT_EQ(controls.GetPixMax(), 65535);
}

}  // namespace
}  // namespace kvx
