#include "surfaces.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

namespace {

constexpr SurfaceColor kBlackAndWhite[] = {0, 0xFFFFFF};

// Pictures are strings with a '/' between rows: '#' black, '.' white, 'r' red, '?' the rest.
class Surfaces : public testing::Test {
 protected:
  ~Surfaces() override {
    SurfaceDeleteContext(context);
    SurfaceDeleteBitmap(bitmap);
  }

  void Open(int width, int height, int depth = 24) {
    SurfaceDeleteContext(context);
    SurfaceDeleteBitmap(bitmap);
    bitmap = SurfaceNewBitmap(width, height, depth, nullptr);
    context = SurfaceNewBitmapContext(bitmap, nullptr);
  }

  void Draw(const std::string& picture, SurfaceRect to, int32_t operation = SurfaceCopy,
            int32_t mode = SurfaceColorOnColor) {
    std::vector<SurfaceColor> colors;
    int height = 1;
    for (const char c : picture) {
      if (c == '/')
        ++height;
      else
        colors.push_back(c == '#' ? 0 : c == 'r' ? 0xFF0000 : 0xFFFFFF);
    }
    const int width = static_cast<int>(colors.size()) / height;
    const SurfacePixels pixels = {
        reinterpret_cast<uint8_t*>(colors.data()), width * size_t{4}, width, height, 32, {}};
    EXPECT_TRUE(SurfaceStretchPixels(context, &to, &pixels, operation, mode));
  }

  static std::string Look(SurfaceContext* context, int width, int height) {
    std::vector<SurfaceColor> colors(width * height);
    const SurfacePixels pixels = {
        reinterpret_cast<uint8_t*>(colors.data()), width * size_t{4}, width, height, 32, {}};
    EXPECT_TRUE(SurfaceReadPixels(context, {0, 0}, &pixels));
    std::string picture;
    for (size_t i = 0; i < colors.size(); ++i) {
      if (i > 0 && i % width == 0) picture += '/';
      picture += colors[i] == 0          ? '#'
                 : colors[i] == 0xFFFFFF ? '.'
                 : colors[i] == 0xFF0000 ? 'r'
                                         : '?';
    }
    return picture;
  }

  SurfaceBitmap* bitmap = nullptr;
  SurfaceContext* context = nullptr;
};

TEST_F(Surfaces, EveryDepthShowsItsNearestColors) {
  for (const int depth : {1, 4, 8, 15, 16, 24, 32}) {
    Open(11, 1, depth);
    Draw("#r.#", {6, 0, 10, 1});
    EXPECT_EQ(Look(context, 11, 1), depth == 1 ? "......##.#." : "......#r.#.") << depth;
  }
}

TEST_F(Surfaces, StretchesMirrorsAndCombines) {
  const struct {
    const char* source;
    SurfaceRect to;
    int32_t operation, mode;
    const char* result;
  } kCases[] = {
      {"#r", {0, 0, 4, 1}, SurfaceCopy, SurfaceColorOnColor, "##rr/r#.."},
      {"#r/..", {4, 2, 2, 0}, SurfaceCopy, SurfaceColorOnColor, "..../r#r#"},
      {"#...", {0, 0, 1, 1}, SurfaceCopy, SurfaceColorOnColor, "..../r#.."},
      {"#...", {0, 0, 1, 1}, SurfaceCopy, SurfaceBlackOnWhite, "#.../r#.."},
      {".###", {1, 1, 2, 2}, SurfaceCopy, SurfaceWhiteOnBlack, "..../r..."},
      {"..#r", {0, 1, 4, 2}, SurfaceAnd, SurfaceColorOnColor, "..../r##r"},
      {"#r##", {0, 1, 4, 2}, SurfacePaint, SurfaceColorOnColor, "..../rr.."},
      {"r..#", {0, 1, 4, 2}, SurfaceInvert, SurfaceColorOnColor, "..../#.#."},
      {"..#.", {0, 1, 4, 2}, SurfaceBrushWhereBlack, SurfaceColorOnColor, "..../r#r."},
      {"#", {INT32_MIN, INT32_MIN, INT32_MAX, 1}, SurfaceCopy, SurfaceBlackOnWhite, "####/r#.."},
  };
  for (const auto& c : kCases) {
    Open(4, 2);
    Draw("r#", {0, 1, 2, 2});
    SurfaceSelectBrush(context, 0xFF0000);
    Draw(c.source, c.to, c.operation, c.mode);
    EXPECT_EQ(Look(context, 4, 2), c.result) << c.source;
  }
}

TEST_F(Surfaces, AProgramMayEndWhileItDrawsOnAWindow) {
  const auto drawAndEnd = [] {
    std::atomic<bool> hasDrawn = false;
    std::thread([&] {
      for (const SurfaceRect place = {0, 0, 500, 500};; hasDrawn = true) {
        SurfaceWindow* const window = SurfaceNewWindow(&place);
        SurfaceContext* const shown = SurfaceNewWindowContext(window);
        Look(shown, 300, 300);
        SurfaceDeleteContext(shown);
        SurfaceDeleteWindow(window);
      }
    }).detach();
    while (!hasDrawn) std::this_thread::yield();
    std::exit(0);
  };
  for (int i = 0; i < 5; ++i) EXPECT_EXIT(drawAndEnd(), testing::ExitedWithCode(0), "");
}

TEST_F(Surfaces, ScrollWithTheirOwnPixels) {
  for (const int depth : {8, 24, 32}) {
    Open(3, 4, depth);
    Draw("#r./r.#/.#r/###", {0, 0, 3, 4});
    SurfacePixels pixels;
    ASSERT_TRUE(SurfaceGetBitmapPixels(bitmap, &pixels));
    pixels.height = 3;
    const SurfaceRect down = {0, 1, 3, 4};
    ASSERT_TRUE(SurfaceStretchPixels(context, &down, &pixels, SurfaceCopy, SurfaceColorOnColor));
    EXPECT_EQ(Look(context, 3, 4), "#r./#r./r.#/.#r") << depth;
  }
}

TEST_F(Surfaces, ClipAndOriginAreSavedAndRestored) {
  Open(5, 2);
  ASSERT_TRUE(SurfaceSave(context));
  SurfaceSetViewportOrigin(context, {1, 0});
  const SurfaceRect overlapping[] = {{0, 0, 2, 2}, {1, 1, 4, 2}}, narrower = {0, 0, 3, 2};
  SurfaceSelectClip(context, overlapping, 2, SurfaceClipCopy);
  // As by a window that is painted again and again.
  for (int i = 0; i < 100; ++i) SurfaceSelectClip(context, overlapping, 2, SurfaceClipAnd);
  SurfaceSelectClip(context, &narrower, 1, SurfaceClipAnd);
  Draw(".", {-9, -9, 9, 9}, SurfaceInvert);
  ASSERT_TRUE(SurfaceRestore(context));
  EXPECT_FALSE(SurfaceRestore(context));
  Draw("r", {0, 0, 1, 1});
  EXPECT_EQ(Look(context, 5, 2), "r##../.###.");
}

TEST_F(Surfaces, WritingBackKeepsWhatTheCopyCouldNotHold) {
  Open(3, 1);
  Draw("rr", {0, 0, 2, 1});
  uint8_t bits = 0;
  const SurfacePixels copy = {&bits, 1, 3, 1, 1, {kBlackAndWhite, 2}};
  ASSERT_TRUE(SurfaceReadPixels(context, {0, 0}, &copy));
  EXPECT_EQ(bits, 0b0010'0000);
  bits = 0b0100'0000;
  ASSERT_TRUE(SurfaceWriteBackPixels(context, {0, 0}, &copy));
  EXPECT_EQ(Look(context, 3, 1), "r.#");
}

TEST_F(Surfaces, WindowsShareTheDesktopAndItsPalette) {
  ASSERT_TRUE(SurfaceSetDesktop(4, 2, 8));
  const SurfaceRect place = {1, 1, 3, 9};
  SurfaceWindow* window = SurfaceNewWindow(&place);
  context = SurfaceNewWindowContext(window);
  Draw("r", {-9, -9, 9, 9});
  SurfaceContext* desktop = SurfaceNewWindowContext(SurfaceGetDesktopWindow());
  EXPECT_EQ(Look(desktop, 4, 2), "..../.rr.");

  const SurfacePalette palette = {kBlackAndWhite, 2};
  EXPECT_EQ(SurfaceSelectPalette(context, &palette), nullptr);
  SurfaceRealizePalette(context);
  EXPECT_EQ(Look(desktop, 4, 2), "..../.##.");

  SurfaceDeleteContext(desktop);
  SurfaceDeleteWindow(window);
  SurfaceInfo info;
  EXPECT_FALSE(SurfaceGetInfo(desktop, &info));
  EXPECT_FALSE(SurfaceNewWindowContext(window));
  EXPECT_FALSE(SurfaceNewBitmapContext(reinterpret_cast<SurfaceBitmap*>(context), nullptr));
}

}  // namespace
