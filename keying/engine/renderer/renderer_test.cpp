#include "renderer.h"

#include <gmock/gmock.h>

#include <string>
#include <vector>

namespace kvx {
namespace {

using testing::Contains;
using testing::ElementsAre;

// Pixels of a host, with their record.
template <typename T>
struct Picture {
  Picture(KelPixelType type, int width, int height, int channels, int order, std::vector<T> pixel)
      : image(MakeKelImg(nullptr, type, width, height, channels, 0, order)) {
    for (int i = 0; i < width * height; ++i)
      values.insert(values.end(), pixel.begin(), pixel.end());
    image.data = values.data();
  }
  std::vector<T> Pixel(int x, int y) const {
    const auto first = values.begin() + (y * image.width + x) * image.channels;
    return {first, first + image.channels};
  }
  std::vector<T> values;
  KelImg image;
};

Picture<uint8_t> Plain(std::vector<uint8_t> pixel, int width = 16, int height = 9) {
  const int channels = static_cast<int>(pixel.size());
  return {KEL_8_BIT, width, height, channels, KEL_RGBA, std::move(pixel)};
}

// Records what the renderer says to the editing window, and does what the user does meanwhile.
struct Window : ScriptHost {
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
  int Render() {
    kvxRenderer renderer(controls, images, nullptr);
    for (size_t slot = KEL_SLOTS; slot-- > 0;) renderer.LoadInput(images[slot], slot);
    return renderer.outputResult();
  }

  ControlBlock block;
  ControlTable controls{block};
  ImageSlotArray images = {};
};

TEST_F(RendererTest, WithoutABackingColourThePictureComesBack) {
  auto shot = Plain({10, 20, 200}), output = Plain({0, 0, 0, 7});
  images[KEL_FOREGROUND] = &shot.image;
  images[KEL_OUTPUT] = &output.image;
  controls.SetOutBuff(kComposite);
  EXPECT_EQ(Render(), 1);
  EXPECT_THAT(output.Pixel(15, 8), ElementsAre(10, 20, 200, 7));
  for (size_t slot = 1; slot < KEL_OUTPUT; ++slot) EXPECT_EQ(images[slot], nullptr);
}

TEST_F(RendererTest, OutputsUnlikeTheForegroundStayUntouched) {
  auto shot = Plain({10, 20, 200}), output = Plain({1, 2, 3, 4}, 15, 9);
  images[KEL_FOREGROUND] = &shot.image;
  images[KEL_OUTPUT] = &output.image;
  EXPECT_EQ(Render(), 1);
  EXPECT_THAT(output.Pixel(0, 0), ElementsAre(1, 2, 3, 4));
}

TEST_F(RendererTest, ANewShotSetsItsControls) {
  const struct { int width, height, kernel; } cases[] = {{720, 486, 2}, {2048, 1556, 8}};
  for (const auto& c : cases) {
    auto shot = Plain({1}, c.width, c.height);
    controls.ResetAll();
    Window window;
    kvxRenderer renderer(controls, images, &window);
    renderer.LoadInput(&shot.image, KEL_FOREGROUND);
    EXPECT_EQ(controls.GetOuterShrink(), c.kernel);
    EXPECT_EQ(controls.GetInnerShrink(), c.kernel);
    EXPECT_EQ(controls.GetKernelRadius(), 2);
    EXPECT_EQ(controls.GetReferenceWidth(), c.width * 1000);
    EXPECT_EQ(controls.GetCropRight(), c.width);
    EXPECT_THAT(window.said, Contains("sync_auto_KernelRadius " + std::to_string(c.kernel)));
  }
}

TEST_F(RendererTest, ControlsFollowTheDepthOfPixels) {
  controls.SetBackingColorRaw(10, 20, 255);
  controls.SetShadowHiRaw(255);
  Picture<uint16_t> shot(KEL_16_BIT, 4, 4, 3, KEL_RGBA, {0, 0, 0});
  kvxRenderer renderer(controls, images, nullptr);
  renderer.LoadInput(&shot.image, KEL_FOREGROUND);
  EXPECT_THAT(controls.GetBackingColorRaw(), ElementsAre(2570, 5140, 65535));
  EXPECT_EQ(controls.GetShadowHi(), 65535);
  EXPECT_EQ(controls.GetPixMax(), 65535);
}

}  // namespace
}  // namespace kvx
