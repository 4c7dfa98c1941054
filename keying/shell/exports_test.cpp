// The exports, as a host sees them.

#include <gmock/gmock.h>
#include <tcl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <thread>
#include <vector>

#include "controls.h"
#include "host_callbacks.h"
#include "kvx32.h"
#include "upgrade_controls.h"

// For the thread sanitizer, which doesn't see how Tcl guards the creation of its locks.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "race:libtcl8.6\n";
}

namespace kvx {
namespace {

// Where a test keeps a file; each process has its own.
std::string FilePath() { return testing::TempDir() + "exports_test" + std::to_string(getpid()); }

// Gives each test a new block with factory settings. controls is a view of the same block, so a
// test sees through it what the exports write, and the other way round.
class ExportsTest : public testing::Test {
 protected:
  ExportsTest() { KelInitControls(block); }

  // Runs a file with this text by KelExecuteCommands.
  int Execute(const std::string& text) {
    const std::string path = FilePath();
    // Binary mode keeps line ends such as "\r\n" as given. The stream is a temporary and closes at
    // the end of this statement, so the file is complete when it is read.
    std::ofstream(path, std::ios::binary) << text;
    const int code = KelExecuteCommands(nullptr, block, path.c_str());
    std::remove(path.c_str());
    return code;
  }

  ControlBlock block;
  ControlTable controls{block};
};

TEST_F(ExportsTest, OptionalInputsAreSwitchedByTheirSlot) {
  // For the background the answer is BGMode itself: 1 over a colour, 2 over an image.
  EXPECT_EQ(KelInputIsEnabled(block, KEL_BACKGROUND), 1);
  // A bit that belongs to none of the inputs has to survive.
  controls.SetInputFlagBits(0x100);
  // The foreground and slot 5 are no optional inputs and change nothing, so four bits are added:
  // 0x100 becomes 0x10F.
  for (int slot = KEL_FOREGROUND; slot <= 5; ++slot) KelEnableInput(block, slot);
  EXPECT_EQ(controls.GetInputFlagBits(), 0x10F);
  EXPECT_EQ(KelInputIsEnabled(block, KEL_CLEAN_PLATE), 1);
  EXPECT_EQ(KelInputIsEnabled(block, KEL_BACKGROUND), 2);
  EXPECT_EQ(KelInputIsEnabled(block, KEL_GARBAGE_MATTE), 1);
  EXPECT_EQ(KelInputIsEnabled(block, KEL_HOLDOUT_MATTE), 1);
  EXPECT_EQ(KelInputIsEnabled(block, 5), 0);
  KelDisableInput(block, KEL_BACKGROUND);
  KelDisableInput(block, KEL_GARBAGE_MATTE);
  // Background and garbage matte together take 0x9 from 0x10F.
  EXPECT_EQ(controls.GetInputFlagBits(), 0x106);
  EXPECT_EQ(controls.GetBGMode(), 1);
  EXPECT_EQ(controls.GetGarbage(), 0);
}

TEST_F(ExportsTest, SmallHelpersReadAndWriteTheirControls) {
  EXPECT_EQ(KelGetEndianTest(block), 1234);
  EXPECT_EQ(KelNoBacking(block), 1);
  // One channel with a value is enough for a backing.
  controls.SetBackingColor(-1, -1, 200);
  EXPECT_EQ(KelNoBacking(block), 0);

  controls.SetDirty(16);
  KelSetOutputBufferIndex(5, block);
  EXPECT_EQ(KelGetOutputBufferIndex(block), 5);
  EXPECT_EQ(controls.GetDirty(), 16);

  KelSetFrameInfo(block, 10, 15, 40);
  EXPECT_EQ(controls.GetFrameStart(), 10);
  EXPECT_EQ(controls.GetFrameCurrent(), 15);
  EXPECT_EQ(controls.GetFrameFinish(), 40);

  ControlBlock other;
  std::ranges::copy(block, other);
  EXPECT_EQ(KelControlsChanged(block, other), 0);
  // Entry 249 is none of those that a render writes, so a difference of 1 counts.
  ++other[249];
  EXPECT_EQ(KelControlsChanged(block, other), 1);
}

TEST_F(ExportsTest, SettingsFilesAreWrittenAndRead) {
  const std::string path = FilePath();
  controls.SetHue(33);
  ASSERT_EQ(KelSaveControls(block, path.c_str()), 1);
  ControlBlock other;
  KelInitControls(other);
  EXPECT_EQ(KelExecuteCommands(nullptr, other, path.c_str()), 0);
  EXPECT_EQ(ControlTable(other).GetHue(), 33);
  std::remove(path.c_str());

  EXPECT_EQ(KelSaveControls(block, "/no/such/folder/settings"), 0);
  // The device opens but takes no data, so the failure shows only when the text is written out.
  EXPECT_EQ(KelSaveControls(block, "/dev/full"), 0);

  EXPECT_EQ(Execute("#\tHeader\r\nsetPixMax 1023\r\n"), 0);
  EXPECT_EQ(controls.GetPixMax(), 1023);
  // The file names neither control. BGMode was 1 in the new block, so loading itself sets it to 2.
  EXPECT_EQ(controls.GetAlgorithm(), 0);
  EXPECT_EQ(controls.GetBGMode(), 2);
  // Loading stops at the first line that fails: setHue 1 stays in effect and setHue 3 isn't
  // reached.
  EXPECT_EQ(Execute("setHue 1\nsetGate1 2\nprocess\nsetHue 3\n"), 1);
  EXPECT_EQ(controls.GetHue(), 1);

  controls.SetBGMode(4);
  // A file that can't be read leaves BGMode as it is, unlike a load that succeeds.
  EXPECT_EQ(KelExecuteCommands(nullptr, block, "/no/such/file"), 1);
  EXPECT_EQ(controls.GetBGMode(), 4);
}

TEST_F(ExportsTest, ImagesDescribeThePixelsOfTheHost) {
  uint8_t pixels[4 * 3 * 3] = {};
  // A stride of 0 means rows without gaps: 3 pixels of 4 bytes make 12.
  KelImg* image = KelMakeImage(pixels, KEL_8_BIT, 3, 3, 4, 0, KEL_BGRA);
  ASSERT_TRUE(image);
  EXPECT_EQ(image->data, pixels);
  EXPECT_EQ(image->rowStride, 12);
  // The buffer is zero throughout, so each alpha is 0: the colours turn white and the alpha stays.
  EXPECT_EQ(KelLumaPremul(image), 1);
  EXPECT_EQ(pixels[0], 255) << "transparent pixels become white";
  EXPECT_EQ(pixels[3], 0);
  KelDestroyImage(image);
  destroyKelImg(nullptr);

  image = makeKelImg(pixels, KEL_8_BIT, 3, 3, 3, 0, KEL_RGBA);
  EXPECT_EQ(KelLumaPremul(image), 0);
  destroyKelImg(image);
  EXPECT_EQ(KelMakeImage(pixels, 9, 3, 3, 3, 0, KEL_RGBA), nullptr);
  EXPECT_EQ(KelMakeImage(pixels, KEL_8_BIT, -3, 3, 3, 0, KEL_RGBA), nullptr);
}

// A small shot: backing on the left, subject on the right.
class RenderTest : public ExportsTest {
 protected:
  static constexpr int kWidth = 16, kHeight = 4;

  RenderTest() {
    for (int i = 0; i < kWidth * kHeight; ++i) {
      // Columns 0 to 7 are backing, 8 to 15 subject. Tests below read result[0] for the one and
      // result[kWidth - 1] for the other.
      const bool backing = i % kWidth < kWidth / 2;
      shot[i] = backing ? Pixel{30, 40, 200} : Pixel{200, 150, 100};
    }
    // The images refer to the arrays of this object and have no copy, so a test may change pixels
    // between renders.
    images[KEL_FOREGROUND] = KelMakeImage(shot, KEL_8_BIT, kWidth, kHeight, 3, 0, KEL_RGBA);
    images[KEL_OUTPUT] = KelMakeImage(result, KEL_8_BIT, kWidth, kHeight, 3, 0, KEL_RGBA);
  }
  ~RenderTest() override {
    for (KelImg* image : images) KelDestroyImage(image);
  }

  using Pixel = std::array<uint8_t, 3>;
  Pixel shot[kWidth * kHeight], result[kWidth * kHeight] = {};
  ImageSlotArray images{};
};

TEST_F(RenderTest, WithoutABackingColourThePictureComesBack) {
  controls.SetCurrBuff(7);
  controls.SetProxy(4);
  // Marks that an earlier window may leave: the render still runs, and clears both.
  controls.SetCancel(1);
  controls.SetGUI(1);
  EXPECT_EQ(KelRender(images, block), 1);
  EXPECT_THAT(result, testing::ElementsAreArray(shot));
  EXPECT_EQ(controls.GetCurrBuff(), 7);
  EXPECT_EQ(controls.GetProxy(), 4);
  EXPECT_EQ(controls.GetCancel(), 0);
  EXPECT_EQ(controls.GetVirgin(), 1);
  EXPECT_EQ(controls.GetGUI(), 0);
}

// View settings are for the next window, which is to open as the last one was left.
TEST_F(RenderTest, ViewSettingsNeitherChangeTheOutputNorAreChanged) {
  using enum Control;
  constexpr std::pair<Control, int> kViews[] = {{CurrBuff, 16}, {CurrBuff2, 17}, {Split, 1},
                                                {Proxy, 4},     {DynaProxy, 0},  {OutlineView, 1}};
  controls.SetBackingColor(30, 40, 200);
  controls.SetCleanup(1);
  for (const int algorithm : {0, 1}) {
    controls.SetAlgorithm(algorithm);
    for (const int choice : {15, 16, 23}) {
      KelSetOutputBufferIndex(choice, block);
      // The first render, with the views at their factory values, gives the picture to compare
      // with. It is copied, as the second render overwrites result.
      for (const auto& [control, value] : kViews) controls.Reset(control);
      EXPECT_EQ(KelRender(images, block), 1);
      const std::vector<Pixel> expected(std::begin(result), std::end(result));
      for (const auto& [control, value] : kViews) controls.Set(control, {value});
      EXPECT_EQ(KelRender(images, block), 1);
      EXPECT_THAT(result, testing::ElementsAreArray(expected)) << algorithm << ", " << choice;
      for (const auto& [control, value] : kViews)
        EXPECT_EQ(controls.Get(control)[0], value) << InfoOf(control).key;
    }
  }
}

TEST_F(RenderTest, TheSubjectStandsBeforeTheNewBackground) {
  Pixel landscape[kWidth * kHeight];
  std::ranges::fill(landscape, Pixel{90, 160, 70});
  images[KEL_BACKGROUND] = KelMakeImage(landscape, KEL_8_BIT, kWidth, kHeight, 3, 0, KEL_RGBA);
  KelEnableInput(block, KEL_BACKGROUND);
  KelSetOutputBufferIndex(23, block);
  controls.SetBackingColor(30, 40, 200);
  controls.SetSuspendRendering(1);  // as a settings file may leave it
  EXPECT_EQ(KelRender(images, block), 1);
  EXPECT_EQ(result[0], landscape[0]);
  EXPECT_EQ(result[kWidth - 1], shot[kWidth - 1]);

  KelSetOutputBufferIndex(16, block);
  EXPECT_EQ(KelRender(images, block), 1);
  EXPECT_EQ(result[0], (Pixel{0, 0, 0}));
  EXPECT_EQ(result[kWidth - 1], (Pixel{255, 255, 255}));
}

TEST_F(RenderTest, NoCropIsTheWholeFrameAlsoForSettingsSavedFromIt) {
  controls.SetBackingColor(30, 40, 200);
  EXPECT_EQ(KelRender(images, block), 1);
  // With no crop the right and bottom sides are the frame's own 16 and 4, and their shares the
  // full 10000. Shares fit a frame of another size, too.
  EXPECT_THAT((std::array{controls.GetCropLeft(), controls.GetCropRight(), controls.GetCropBottom(),
                          controls.GetCropRightPer10K(), controls.GetCropBottomPer10K()}),
              testing::ElementsAre(-1, kWidth, kHeight, 10000, 10000));
}

// Each side of a crop by itself, in a new block and in one that was rendered before.
TEST_F(RenderTest, SidesAreCroppedByThemselves) {
  // Shares count in 10000ths: 5000 of 16 columns is 8, 5000 of 4 rows is 2, 7500 of 16 columns is
  // 12.
  constexpr struct {
    Control side;
    int share, left, top, right, bottom;
  } kSides[] = {{Control::CropLeftPer10K, 5000, 8, 0, kWidth, kHeight},
                {Control::CropTopPer10K, 5000, 0, 2, kWidth, kHeight},
                {Control::CropRightPer10K, 7500, 0, 0, 12, kHeight},
                {Control::CropBottomPer10K, 5000, 0, 0, kWidth, 2}};
  KelSetOutputBufferIndex(16, block);
  for (const auto& [side, share, left, top, right, bottom] : kSides) {
    for (const bool isNew : {true, false}) {
      if (isNew) KelInitControls(block);
      KelSetOutputBufferIndex(16, block);
      controls.SetBackingColor(30, 40, 200);
      if (!isNew) {
        EXPECT_EQ(KelRender(images, block), 1);
      }
      controls.Set(side, {share});
      EXPECT_EQ(KelRender(images, block), 1);
      for (int i = 0; i < kWidth * kHeight; ++i) {
        const int x = i % kWidth, y = i / kWidth;
        // The matte is white only for the subject, which begins at column 8. With the right side
        // at 12, columns 8 to 11 stay white.
        const bool isIn = x >= left && x < right && y >= top && y < bottom && x >= kWidth / 2;
        ASSERT_EQ(result[i][0], isIn ? 255 : 0) << InfoOf(side).key << " " << x << "," << y;
      }
    }
  }
}

TEST_F(RenderTest, ARenderChangesNoSetting) {
  controls.SetBackingColor(30, 40, 200);
  controls.SetShadow(1);  // waits for the screen correction
  controls.SetCropLeftPer10K(1000);
  controls.SetShadowLo(200);  // above the other end, which may still move
  controls.SetShadowHi(100);
  ControlBlock before;
  std::ranges::copy(block, before);
  EXPECT_EQ(KelRender(images, block), 1);
  // Crop pixels and marks that each render writes don't count as changes here.
  EXPECT_EQ(KelControlsChanged(block, before), 0);
}

TEST_F(RenderTest, ARenderOfAnotherDepthOrWithoutABackingChangesNoSettingEither) {
  for (const bool hasBacking : {false, true}) {
    controls.ResetAll();
    KelSetPixMax(block, 65535);
    // The 99 makes a red of 7809, which 8 bits round to 30, and 30 is 7710 in 16 bits. The two are
    // equal in the smaller range but not in the larger.
    if (hasBacking) controls.SetBackingColor(30 * 257 + 99, 40 * 257, 200 * 257);
    ControlBlock before;
    std::ranges::copy(block, before);
    EXPECT_EQ(KelRender(images, block), 1);
    EXPECT_EQ(controls.GetPixMax(), 255);
    EXPECT_EQ(KelControlsChanged(block, before), 0) << hasBacking;
    EXPECT_EQ(KelControlsChanged(before, block), 0) << hasBacking;
    controls.SetReflected(1, 2, 3);
    EXPECT_EQ(KelControlsChanged(block, before), 1) << hasBacking;
  }
}

// A host may show the frame before its user chooses the backing.
TEST_F(RenderTest, SettingsOutlastTheChoiceOfTheBacking) {
  using enum Control;
  // Without a backing a render fills in starting values that suit the frame. What the user has set
  // must not be overwritten by them.
  constexpr std::pair<Control, Triple> kSet[] = {
      {CropLeftPer10K, {2500}},     {OuterShrink, {5}},     {KernelRadius, {4}},
      {SolidBGColor, {10, 20, 30}}, {Reflected, {1, 2, 3}}, {ShadowHi, {200}}};
  for (const auto& [control, values] : kSet) controls.Set(control, values);
  EXPECT_EQ(KelRender(images, block), 1);
  for (const auto& [control, values] : kSet) EXPECT_EQ(controls.Get(control), values);
}

TEST_F(RenderTest, KernelsAreForTheLargestFrameBeforeTheBackingIsKnown) {
  constexpr int kWide = 1024;
  std::vector<uint8_t> pixels(kWide * 4);
  const std::unique_ptr<KelImg, decltype(&KelDestroyImage)> wide(
      KelMakeImage(pixels.data(), KEL_8_BIT, kWide, 1, 4, 0, KEL_RGBA), KelDestroyImage);
  ImageSlotArray wideImages{wide.get()};
  for (const bool thumbnailFirst : {true, false}) {
    KelInitControls(block);
    // The frame of 16 columns comes before or after the one of 1024; the larger has to win in
    // either order.
    for (const bool isThumbnail : {thumbnailFirst, !thumbnailFirst})
      EXPECT_EQ(KelRender(isThumbnail ? images : wideImages, block), 1);
    // The reference width counts in thousandths, so 1024 columns are 1024000. The shrink is 1024 /
    // 256 = 4, where 16 columns would give 0.
    EXPECT_EQ(block[KEL_REFERENCE_WIDTH], kWide * 1000);
    EXPECT_EQ(controls.GetOuterShrink(), kWide / 256);
  }
}

TEST_F(RenderTest, SettingsWithoutAShadowBringNone) {
  controls.SetBackingColor(30, 40, 200);
  controls.SetShadow(1);
  EXPECT_EQ(KelRender(images, block), 1);
  // The earlier shadow waited for the screen correction. The file turns the correction on but the
  // shadow off, and the waiting one must not return.
  EXPECT_EQ(Execute("setShadow 0\nsetScreenCorrect 1\n"), 0);
  EXPECT_EQ(KelRender(images, block), 1);
  EXPECT_EQ(controls.GetShadow(), 0);
}

TEST_F(RenderTest, OpaqueMattesAreReadFromTheirGrays) {
  controls.SetBackingColor(30, 40, 200);
  KelSetOutputBufferIndex(16, block);
  KelEnableInput(block, KEL_GARBAGE_MATTE);
  std::array<uint8_t, 4> matte[kWidth * kHeight];
  for (const bool isOpaque : {true, false}) {
    for (const int order : {KEL_RGBA, KEL_ARGB, KEL_BGRA}) {
      // The lower half is to go.
      for (int i = 0; i < kWidth * kHeight; ++i) {
        const uint8_t value = i < kWidth * kHeight / 2 ? 255 : 0;
        // A matte with transparency gets grays opposite to its alpha, so reading the wrong one
        // would swap the kept and removed halves.
        matte[i].fill(isOpaque ? value : 255 - value);
        // Alpha comes first in ARGB and last in the other two orders.
        matte[i][order == KEL_ARGB ? 0 : 3] = isOpaque ? 255 : value;
      }
      KelDestroyImage(images[KEL_GARBAGE_MATTE]);
      images[KEL_GARBAGE_MATTE] = KelMakeImage(matte, KEL_8_BIT, kWidth, kHeight, 4, 0, order);
      EXPECT_EQ(KelRender(images, block), 1);
      EXPECT_EQ(result[kWidth - 1][0], 255) << order << isOpaque;
      EXPECT_EQ(result[kWidth * kHeight - 1][0], 0) << order << isOpaque;
    }
  }
}

TEST_F(RenderTest, AMatteWithTransparencyKeepsItsAlphaInOpaqueFrames) {
  controls.SetBackingColor(30, 40, 200);
  KelEnableInput(block, KEL_GARBAGE_MATTE);
  std::array<uint8_t, 4> matte[kWidth * kHeight] = {};
  images[KEL_GARBAGE_MATTE] = KelMakeImage(matte, KEL_8_BIT, kWidth, kHeight, 4, 0, KEL_RGBA);
  // Makes a black matte with one alpha, apart from its first pixel, and returns the red of a
  // subject pixel: 200 if kept, 0 if removed.
  const auto subjectIn = [&](uint8_t firstAlpha, uint8_t alpha) {
    for (auto& pixel : matte) pixel = {0, 0, 0, alpha};
    matte[0][3] = firstAlpha;
    KelRender(images, block);
    return result[kWidth - 1][0];
  };
  EXPECT_EQ(subjectIn(255, 255), 0) << "black, with no alpha to speak of";
  // One transparent pixel shows that the alpha is in use, so the subject's alpha of 255 keeps it.
  EXPECT_EQ(subjectIn(0, 255), 200);
  // This frame is opaque throughout like the first one, but the block has noted the use of alpha
  // in kGarbageAlpha.
  EXPECT_EQ(subjectIn(255, 255), 200);

  // Disabling clears that note, so the next matte is judged anew.
  KelDisableInput(block, KEL_GARBAGE_MATTE);
  KelEnableInput(block, KEL_GARBAGE_MATTE);
  EXPECT_EQ(subjectIn(255, 255), 0) << "another matte";

  EXPECT_EQ(subjectIn(0, 255), 200);
  // A colour in an opaque frame proves a matte of grays; black then removes the subject, and the
  // note is gone for the following frame.
  matte[0] = {255, 255, 255, 255};
  KelRender(images, block);
  EXPECT_EQ(result[kWidth - 1][0], 0) << "a gray one, which the host doesn't announce";
  EXPECT_EQ(subjectIn(255, 255), 0) << "its next frame";
}

TEST_F(RenderTest, BothDepthsGiveTheSamePicture) {
  std::array<uint16_t, 3> deepShot[kWidth * kHeight], deepResult[kWidth * kHeight];
  // The factor 257 takes 255 to 65535, the full 16-bit range.
  for (int i = 0; i < kWidth * kHeight; ++i)
    std::ranges::transform(shot[i], deepShot[i].begin(), [](int value) { return value * 257; });
  ImageSlotArray deep{};
  deep[KEL_FOREGROUND] = KelMakeImage(deepShot, KEL_16_BIT, kWidth, kHeight, 3, 0, KEL_RGBA);
  deep[KEL_OUTPUT] = KelMakeImage(deepResult, KEL_16_BIT, kWidth, kHeight, 3, 0, KEL_RGBA);
  KelSetOutputBufferIndex(23, block);
  controls.SetBackingColor(30, 40, 200);
  controls.SetSolidBGColor(100, 128, 30);
  controls.SetClassicCUThreshold(70);
  EXPECT_EQ(KelRender(images, block), 1);
  EXPECT_EQ(KelRender(deep, block), 1);
  for (int i = 0; i < kWidth * kHeight; ++i)
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(deepResult[i][c] / 257.0, result[i][c], 1);
  // The deep render left the thresholds in its range: 70 became 17990.
  EXPECT_EQ(controls.GetClassicCUThreshold(), 70 * 257);
  EXPECT_THAT(controls.GetFGSample(), testing::Each(-1)) << "none is taken";

  // Going back to 8 bits divides by 257 without a remainder, so the colours return exactly.
  EXPECT_EQ(KelRender(images, block), 1);
  EXPECT_THAT(controls.GetSolidBGColorRaw(), testing::ElementsAre(100, 128, 30));
  for (KelImg* image : deep) KelDestroyImage(image);
}

TEST_F(RenderTest, TheOutputMayHaveAnotherPixelType) {
  std::array<uint16_t, 4> deep[kWidth * kHeight];
  std::array<float, 4> real[kWidth * kHeight];
  KelImg* const outputs[] = {KelMakeImage(deep, KEL_16_BIT, kWidth, kHeight, 4, 0, KEL_RGBA),
                             KelMakeImage(real, KEL_FLOAT, kWidth, kHeight, 4, 0, KEL_RGBA)};
  controls.SetBackingColor(30, 40, 200);
  for (const int algorithm : {0, 1}) {
    controls.SetAlgorithm(algorithm);
    for (const int choice : {15, 16, 23}) {
      KelSetOutputBufferIndex(choice, block);
      for (KelImg* output : outputs) {
        ImageSlotArray slots{};
        slots[KEL_FOREGROUND] = images[KEL_FOREGROUND];
        slots[KEL_OUTPUT] = output;
        std::ranges::fill(deep, std::array<uint16_t, 4>{7, 7, 7, 7});
        std::ranges::fill(real, std::array<float, 4>{7, 7, 7, 7});
        EXPECT_EQ(KelRender(slots, block), 1);
        // The matte is white at the subject, the other outputs show its red: 200 becomes 51400 in
        // 16 bits and 0.784 as a float.
        const int subject = choice == 16 ? 255 : 200;
        if (output->type == KEL_16_BIT) {
          EXPECT_THAT(deep[kWidth - 1],
                      testing::ElementsAre(subject * 257, testing::_, testing::_, 65535));
        } else {
          EXPECT_FLOAT_EQ(real[kWidth - 1][0], subject / 255.0f);
          EXPECT_EQ(real[kWidth - 1][3], 1);
        }
      }
    }
  }
  for (KelImg* output : outputs) KelDestroyImage(output);
}

TEST_F(RenderTest, ColoursAloneAreOpaqueWithEitherAlgorithm) {
  std::array<uint8_t, 4> colors[kWidth * kHeight];
  KelDestroyImage(images[KEL_OUTPUT]);
  images[KEL_OUTPUT] = KelMakeImage(colors, KEL_8_BIT, kWidth, kHeight, 4, 0, KEL_RGBA);
  controls.SetBackingColor(30, 40, 200);
  controls.SetNoOutputMatte(1);
  controls.SetCropLeftPer10K(1000);
  controls.SetCropRightPer10K(10000);
  controls.SetCropBottomPer10K(10000);
  for (const int algorithm : {0, 1}) {
    controls.SetAlgorithm(algorithm);
    std::ranges::fill(colors, std::array<uint8_t, 4>{7, 7, 7, 7});
    EXPECT_EQ(KelRender(images, block), 1);
    for (const auto& pixel : colors) ASSERT_EQ(pixel[3], 255) << algorithm;
    // Pixel 3 is inside the crop, which starts at 1.6 columns, but it is backing: black, and
    // opaque all the same.
    EXPECT_EQ(colors[3], (std::array<uint8_t, 4>{0, 0, 0, 255})) << algorithm;
  }
}

TEST_F(ExportsTest, AShortSettingsFileForEightBitsServesDeepFrames) {
  controls.SetBackingColor(30, 40, 200);
  controls.SetReflected(128, 128, 128);
  controls.FitPixelValues(65535);
  EXPECT_EQ(Execute("setPixMax 255\nsetCUThreshold 150\n"), 0);
  controls.FitPixelValues(65535);
  // The file's 150 becomes 38550, and colours that it doesn't name have gone down to 8 bits and
  // back without loss: 128 is 32896 again.
  EXPECT_EQ(controls.GetCUThreshold(), 150 * 257);
  EXPECT_THAT(controls.GetReflectedRaw(), testing::Each(128 * 257));
  EXPECT_THAT(controls.GetBackingColorRaw(), testing::ElementsAre(30 * 257, 40 * 257, 200 * 257));
}

TEST_F(ExportsTest, FactorySettingsFitTheRangeThatTheHostGives) {
  // These aren't factory values, so KelSetPixMax leaves them; ShadowHi still is one and follows to
  // 65535. Tolerance is no pixel value, and a backing of -1 means none: both stay.
  controls.SetReflectedRaw(300, 400, 500);
  KelSetPixMax(block, 65535);
  EXPECT_THAT(controls.GetReflectedRaw(), testing::ElementsAre(300, 400, 500));
  EXPECT_EQ(controls.GetPixMax(), 65535);
  EXPECT_EQ(controls.GetShadowHi(), 65535);
  EXPECT_THAT(controls.GetTolerance(), testing::ElementsAre(5, 5, 10));
  EXPECT_THAT(controls.GetBackingColor(), testing::Each(-1));
}

TEST_F(ExportsTest, TheHostKeepsItsLocale) {
  // Copied, as the next setlocale may overwrite the string it returned.
  const std::string before = std::setlocale(LC_ALL, nullptr);
  for (const char* name : {"C", "C.UTF-8"}) {
    ASSERT_TRUE(std::setlocale(LC_ALL, name));
    // Tcl takes the locale from the environment when it starts. A variable that differs from "C"
    // would make a lasting change visible.
    setenv("LC_ALL", "C.UTF-8", 1);
    EXPECT_EQ(Execute("setHue 1"), 0);
    EXPECT_STREQ(std::setlocale(LC_ALL, nullptr), name);
  }
  unsetenv("LC_ALL");
  std::setlocale(LC_ALL, before.c_str());
}

TEST_F(ExportsTest, TheHostKeepsItsLocaleWhileThreadsLoadSettings) {
  const std::string before = std::setlocale(LC_ALL, nullptr);
  ASSERT_TRUE(std::setlocale(LC_ALL, "C.UTF-8"));
  std::atomic<bool> isLoading = true;
  std::thread host([&] {
    while (isLoading) ASSERT_STREQ(std::setlocale(LC_ALL, nullptr), "C.UTF-8");
  });
  const std::string path = FilePath();
  std::ofstream(path) << "setHue 1";
  std::vector<std::thread> loaders;
  for (int thread = 0; thread < 2; ++thread) {
    loaders.emplace_back([&path] {
      ControlBlock own;
      KelInitControls(own);
      for (int i = 0; i < 20; ++i) EXPECT_EQ(KelExecuteCommands(nullptr, own, path.c_str()), 0);
    });
  }
  for (std::thread& loader : loaders) loader.join();
  // Cleared after the loaders have joined, so that the whole of the loading is watched.
  isLoading = false;
  host.join();
  std::remove(path.c_str());
  std::setlocale(LC_ALL, before.c_str());
}

TEST_F(ExportsTest, ThreadsThatLoadSettingsLeaveNothingBehind) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer keeps freed memory for a while";
#endif
  const std::string path = FilePath();
  std::ofstream(path) << "setHue 1";
  const auto pagesAfter = [&](int threads) {
    for (int i = 0; i < threads; ++i) {
      // Joined at once, so the threads run one after the other and the growth is what they leave
      // behind.
      std::thread([&] {
        ControlBlock own;
        KelInitControls(own);
        EXPECT_EQ(KelExecuteCommands(nullptr, own, path.c_str()), 0);
      }).join();
    }
    long size = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> size >> resident;
    return resident;
  };
  // The first 20 threads let one-time allocations settle before 200 more are measured. The limit
  // is 10 pages for each.
  const long before = pagesAfter(20);
  EXPECT_LT(pagesAfter(200) - before, 200 * 10);  // 40 KB each
  std::remove(path.c_str());
}

// The editing window needs this, too: once Tk was released in one thread, it fails in the next.
TEST_F(ExportsTest, AThreadOfTheHostKeepsItsOwnTcl) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Tcl keeps some bytes of each thread that has used it";
#endif
  static int released = 0;
  std::thread([&] {
    // Tcl runs this handler when it is finalized for the thread; loading a file must not do that
    // to a thread of the host.
    Tcl_CreateThreadExitHandler([](void*) { ++released; }, nullptr);
    EXPECT_EQ(Execute("setHue 1"), 0);
  }).join();
  EXPECT_EQ(released, 0);
}

TEST_F(RenderTest, ReportsThatMemoryRanOut) {
  KelAllocateBytesFunc([](int) -> void* { return nullptr; });
  controls.SetBackingColor(30, 40, 200);
  EXPECT_EQ(KelRender(images, block), 0);
  // Back to the C library, or later tests in this process would get no memory.
  KelAllocateBytesFunc(nullptr);
}

TEST_F(ExportsTest, SettingsMayBeginWithAByteOrderMark) {
  // The mark is skipped, and 010 is read as decimal 10, not as octal 8.
  EXPECT_EQ(Execute("\xEF\xBB\xBFsetHue 010\n"), 0);
  EXPECT_EQ(controls.GetHue(), 10);
}

TEST_F(ExportsTest, TheMemoryEstimateStopsAtTheLargestNumber) {
  EXPECT_EQ(KelBytesNeeded(720, 486, 4, KEL_8_BIT), 77389920);
  EXPECT_EQ(KelBytesNeeded(720, 486, 4, KEL_FLOAT), 61993440);
  // The first case comes to about 221 bytes a pixel; 8192 by 4320 would need some 7.8 GB, more
  // than an int32_t holds.
  EXPECT_EQ(KelBytesNeeded(8192, 4320, 4, KEL_8_BIT), INT32_MAX);
  // By the rate of the second case, about 177 bytes a pixel, 100000 pixels would take under 18 MB.
  EXPECT_GE(KelBytesNeeded(1, 100000, 4, KEL_FLOAT), 50 << 20)
      << "has work memory for more columns";
}

TEST_F(ExportsTest, MemoryCallbacksFallBackToTheCLibrary) {
  const KelAllocateBytesFn none = [](int) -> void* { return nullptr; };
  // The setter hands back the function now in use.
  EXPECT_EQ(KelAllocateBytesFunc(none), none);
  EXPECT_EQ(hostCallbacks.allocateBytes, none);
  KelAllocateBytesFunc(nullptr);
  KelFreeBytesFunc(nullptr);
  hostCallbacks.freeBytes(hostCallbacks.allocateBytes(10));
}

TEST_F(ExportsTest, OldControlsAreUpgradedOnce) {
  controls.SetControlsVersion(149);
  controls.SetColorIndex(1);
  controls.SetAlgorithm(1);
  controls.SetProxy(4);
  controls.SetReferenceWidth(720000);
  controls.SetClassicBlur(3);
  controls.SetGate2(70);
  UpgradeControls(controls);
  EXPECT_EQ(controls.GetControlsVersion(), 150);
  EXPECT_EQ(controls.GetAlgorithm(), 0);
  EXPECT_EQ(controls.GetProxy(), 1);
  EXPECT_EQ(controls.GetDetailRectW(), 720000);
  EXPECT_EQ(controls.GetClassicBlur(), 0);
  EXPECT_EQ(controls.GetClassicGate2(), 0);
  EXPECT_EQ(controls.GetClassicGate1(), 50);
  EXPECT_EQ(controls.GetGate2(), 70) << "was not at its factory setting";
  EXPECT_EQ(controls.GetYCrCbVal(), 50);

  controls.SetClassicBlur(3);
  // The version is now 150, so the second call leaves even a value that the first one had reset.
  UpgradeControls(controls);
  EXPECT_EQ(controls.GetClassicBlur(), 3);
}

}  // namespace
}  // namespace kvx
