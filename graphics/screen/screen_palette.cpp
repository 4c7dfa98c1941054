/*
 * Builds the color tables for 1, 4 and 8 bits per pixel as constants and finds the entry of a
 * table that matches a color best. The tables last as long as the program, so the references and
 * pointers to them stay valid; other depths get an empty table. The mode of the desktop is read
 * separately, from its device context.
 */
#include "screen_palette.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <span>

#include "device_context.h"

namespace olm {
namespace {

constexpr SurfaceColor kTwoColors[] = {0, MakeColor(255, 255, 255)};

constexpr auto kSixteenColors = [] {
  std::array<SurfaceColor, 16> colors;
  for (int i = 0; i < 16; ++i) {
    const int on = i < 8 ? 128 : 255;
    colors[i] = MakeColor(i & 1 ? on : 0, i & 2 ? on : 0, i & 4 ? on : 0);
  }
  // Index 8 has none of the three color bits set and would be a second black.
  colors[8] = MakeColor(192, 192, 192);
  return colors;
}();

constexpr auto kScreenColors = [] {
  // The size must equal the number of calls of add: 208 from the cube without its corners, 15 pure
  // shades, 10 grays, 1, 4 and 8 corners make 246. Black is thus at 238 and white at 245.
  std::array<SurfaceColor, 246> colors;
  size_t count = 0;
  const auto add = [&](int red, int green, int blue) {
    colors[count++] = MakeColor(red, green, blue);
  };
  for (int red = 0; red < 256; red += 51)
    for (int green = 0; green < 256; green += 51)
      for (int blue = 0; blue < 256; blue += 51)
        if (red % 255 || green % 255 || blue % 255) add(red, green, blue);
  for (const int half : {26, 77, 128, 179, 230}) add(half, 0, 0), add(0, half, 0), add(0, 0, half);
  // Multiples of 51 are in the cube already.
  for (int gray = 17; gray < 255; gray += 17)
    if (gray % 51) add(gray, gray, gray);
  add(192, 192, 192);
  add(0, 128, 128), add(128, 0, 128), add(128, 128, 0), add(128, 128, 128);
  for (int corner = 0; corner < 8; ++corner)
    add(corner & 4 ? 255 : 0, corner & 2 ? 255 : 0, corner & 1 ? 255 : 0);
  return colors;
}();

}  // namespace

const SurfacePalette& DefaultColorTable(int bitsPerPixel) {
  static constexpr SurfacePalette kNone = {nullptr, 0}, kOfOneBit = {kTwoColors, 2},
                                  kOfFourBits = {kSixteenColors.data(), kSixteenColors.size()},
                                  kOfEightBits = {kScreenColors.data(), kScreenColors.size()};
  return bitsPerPixel == 1   ? kOfOneBit
         : bitsPerPixel == 4 ? kOfFourBits
         : bitsPerPixel == 8 ? kOfEightBits
                             : kNone;
}

uint8_t NearestPaletteIndex(const SurfacePalette& palette, SurfaceColor color) {
  const std::span colors(palette.colors, static_cast<size_t>(palette.count));
  const auto distance = [&](SurfaceColor other) {
    const auto apart = [&](int shift) {
      return std::abs(int(color >> shift & 255) - int(other >> shift & 255));
    };
    // Pairs compare the largest difference of a channel first and the sum only on a tie: 0x020001
    // is (2, 3) from black.
    return std::pair(std::max({apart(0), apart(8), apart(16)}), apart(0) + apart(8) + apart(16));
  };
  auto found = std::ranges::find(colors, color);
  if (found == colors.end()) found = std::ranges::min_element(colors, {}, distance);
  // An empty palette gives 0. Indices above 255 would wrap, so a palette may have 256 colors at
  // most.
  return static_cast<uint8_t>(found - colors.begin());
}

DisplayMode DisplayMode::OfDesktop() {
  const SurfaceInfo info = InfoOf(ContextOfWindow(SurfaceGetDesktopWindow()).get());
  return {info.width, info.height, info.depth, info.paletteSize};
}

}  // namespace olm
