/*
 * Draws one small picture through BlitToContext onto a paletted bitmap of 6 by 2 pixels, once for
 * each matrix and set of flags, and compares the palette indices left there, spelled as
 * characters, with the expected picture. A second test looks up the colors of the 8-bit table in
 * that same table, which shows that none occurs twice and that black and white lie among its last
 * eight.
 */
#include "platform_blit.h"

#include <gtest/gtest.h>

#include <string>

#include "device_context.h"
#include "screen_palette.h"

namespace olm {
namespace {

TEST(PlatformBlit, PlacesMasksAndClips) {
  // Black, transparent, white; below them three transparent pixels.
  uint8_t pixels[] = {255, 0, 0, 0, 255, 255, 0, 0, 0, 0, 0, 0};
  // A pixel is its alpha and then its gray, so three pixels make a row of 6 bytes.
  const PixelRows rows{{.hasAlpha = true, .bitsPerPixel = 16}, {0, 0, 3, 2}, pixels, 6};
  const struct {
    BlitOptions options;
    const char* picture;  // on a gray context whose clip leaves out the first column
  } kCases[] = {
      {{}, "--.---/------"},
      {{.matrix = {-2, 0, 0, -1, 6, 2}}, "------/-.--##"},
      {{.matrix = {1, 0, 0, 1, 1, 0}, .flags = kBlitInverted}, "-.-#--/------"},
      {{.matrix = {2, 0, 0, 1, 0, 0}, .flags = kBlitThroughClip}, "##--../------"},
      {{.matrix = {-1.5f, 0, 0, 1, 5, 0}, .flags = kBlitThroughClip | kBlitWithinClip},
       "-..-##/------"},
      {{.matrix = {2, 0, 0, 1, 0, 0}, .brush = 0xFFFFFF, .flags = kBlitAsMask}, "-.----/------"},
  };
  for (const auto& c : kCases) {
    const SurfaceColor colors[] = {0x808080, 0, 0xFFFFFF};
    const SurfacePalette palette = {colors, 3};
    SurfaceBitmap* bitmap = SurfaceNewBitmap(6, 2, 8, &palette);
    SurfacePixels target;
    SurfaceGetBitmapPixels(bitmap, &target);
    // Index 0 is the palette's gray, so a pixel that the blit leaves alone reads as '-'. The order
    // of the colors above has to match that of the characters below.
    std::fill_n(target.base, 2 * target.rowBytes, 0);
    const OwnedContext context = ContextOfBitmap(bitmap);
    const SurfaceRect clip = {1, 0, 6, 2};
    SurfaceSelectClip(context.get(), &clip, 1, SurfaceClipCopy);

    BlitToContext(rows, ColorSpace::NewBase(ColorFamily::Gray, true), context.get(), c.options);
    std::string picture;
    for (int y = 0; y < 2; ++y) {
      if (y > 0) picture += '/';
      for (int x = 0; x < 6; ++x) picture += "-#."[target.base[y * target.rowBytes + x]];
    }
    EXPECT_EQ(picture, c.picture);
    SurfaceDeleteBitmap(bitmap);
  }
}

TEST(ScreenPalette, HasEachColorOnceAndEndsWithTheCorners) {
  const SurfacePalette& palette = DefaultColorTable(8);
  // The search returns the first match, so a color that occurred twice would fail at its second
  // index.
  for (int i = 0; i < palette.count; ++i)
    EXPECT_EQ(NearestPaletteIndex(palette, palette.colors[i]), i);
  EXPECT_EQ(NearestPaletteIndex(palette, 0x020001), 238);
  EXPECT_EQ(NearestPaletteIndex(palette, 0xFFFFFF), 245);
}

}  // namespace
}  // namespace olm
