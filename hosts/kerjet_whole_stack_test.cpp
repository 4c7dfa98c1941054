// Binder, colour engine, graphics manager and font engine together, on one host's memory.
#include <gtest/gtest.h>
#include <malloc.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "color_engine.h"
#include "counting_memory.h"
#include "glyph_runs.h"
#include "raster_page.h"
#include "test_machine.h"

namespace {

// The page is 200 by 60 pixels, and the square covers its first 20 rows and columns.
constexpr int kWidth = 200, kHeight = 60, kPictureSide = 20;
constexpr uint8_t kPictureGray = 0x40;

// A word, and a grey square in the top left corner.
std::vector<uint8_t> DrawPage(ZEVGetProcAddress* find) {
  // The list ends with a null, since no count goes with it.
  const char* const folders[] = {"/usr/share/fonts/truetype/dejavu", nullptr};
  KJFontContext* context = KJCreateFontContext();
  KJAddFontsAndConfig(context, 1, 0, folders, nullptr);
  KJFontDict* font = KJFindFont(context, "DejaVuSans", KJTechnologyAny);
  _t_OLMNewImageInterface newImage;
  _t_OLMImageInterface images;
  // An empty result tells the test that a font or an interface is missing; it stops there at the
  // check for empty pages.
  if (!font || !FetchOLMNewImageInterface(find, &newImage) ||
      !FetchOLMImageInterface(find, &images)) {
    return {};
  }

  RasterPage page(find, kWidth, kHeight);
  const OLMIntRect bounds = {0, 0, kPictureSide, kPictureSide};
  // With 24 bits a pixel, a row of the square takes 3 * 20 = 60 bytes.
  ZEVContainer* picture = page.Keep(newImage.NewAlloc(
      page.ColorSpace(), &bounds, 24, 3 * kPictureSide, 0, nullptr, nullptr, nullptr, nullptr));
  images.InitBuffer(picture, kPictureGray);
  EXPECT_EQ(page->Image(page.Port(), picture, nullptr, 0), nullptr);
  page->MoveTo(page.Port(), 0, 0);
  page.Show(RunOfGlyphs(font, 30, GlyphsOfText(font, "Again"), 40, 45));

  // The pixels are copied out because `page` ends with this function, while the engines still run.
  // Each row gives just its 3 * 200 bytes, so the result has 36000.
  std::vector<uint8_t> pixels;
  for (int y = 0; y < kHeight; ++y)
    pixels.insert(pixels.end(), page.Row(y), page.Row(y) + 3 * kWidth);
  return pixels;
}

// Runs the same start, drawing and shutdown twice in one process, so anything the first round
// leaves behind shows as a failed start, a block still in use or different pixels.
TEST(WholeStack, StartsAgainAndGivesAllMemoryBack) {
  const platform::TestMachine machine;
  setenv("XDG_CACHE_HOME", (machine.Folder() / "cache").c_str(), 1);
  constexpr KJMemProcs kMemory = {[](size_t size, void*) { return Allocate(size); },
                                  [](void* block, void*) { Free(block); }, nullptr};
  std::vector<uint8_t> pages[2];
  for (std::vector<uint8_t>& pixels : pages) {
    // Only this counter starts afresh each round. `blocksInUse` keeps its value, so a block lost
    // in round one fails round two as well.
    blocksTaken = 0;
    ZEVGetProcAddress* find = ZEVInitialize2(
        Allocate, Free, Allocate, Reallocate, Free,
        [](void* block) { return malloc_usable_size(block); },
        [](const char* text) { ADD_FAILURE() << text; });
    ASSERT_TRUE(find && RegisterColorEngine(find) && OLMInitialize(find));
    ASSERT_TRUE(KJInitialize(find, &kMemory, KJFlagNoInstalledFonts, KJScriptRoman));
    pixels = DrawPage(find);
    // Shutdown goes against the order of the start: the font engine and the graphics manager were
    // given the binder, so it ends last.
    KJTerminate();
    OLMTerminate();
    ZEVTerminate();
    // Shows that the engines did allocate through the counting functions; without that, the zero
    // below would prove nothing.
    EXPECT_GT(blocksTaken, 0);
    EXPECT_EQ(blocksInUse, 0);
  }
  // Two empty pages would compare equal, and the next line would index past the end.
  ASSERT_FALSE(pages[0].empty());
  // The pixel at (5, 5) starts at byte 3 * (5 * 200 + 5) = 3015, well inside the square.
  EXPECT_EQ(pages[0][3 * (5 * kWidth + 5)], kPictureGray);
  EXPECT_GT(std::ranges::count(pages[0], 0), 300);  // the text's ink
  EXPECT_EQ(pages[0], pages[1]);
}

}  // namespace
