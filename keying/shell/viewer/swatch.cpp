/*
 * Computes rows of variations on a base colour and lets them be drawn and picked from. Fill stores
 * one line of pixels per variation, Block describes that storage to Tk with each line stretched in
 * height, and PixelAt leads from a canvas position back to a stored pixel. Block's result points
 * into the swatch, which must therefore outlive its use.
 */
#include "swatch.h"

#include <algorithm>
#include <cmath>

namespace kvx {
namespace {

constexpr Point kPlace{6, 67};  // in the colour box's photo image, which lies at 1, 1 on its canvas
constexpr int kRowHeight = 16;

}  // namespace

void Swatch::Fill(const Color& base) {
  const auto [r, g, b] = base;
  const double grey = (9 * r + 12 * g + 7 * b) / 28;
  for (int x = 0; x < kWidth; ++x) {
    // At half the width shift is 0 and gain is 1, so the shifted and scaled rows show the base
    // itself there.
    const double shift = (x - kWidth / 2) / 255.0, gain = x / (kWidth / 2.0), turn = 6 * shift + 1;
    const Color column[kRows] = {
        {r + shift, g, b},
        {r + shift, g + shift, b},
        {r, g + shift, b},
        {r, g + shift, b + shift},
        {r, g, b + shift},
        {r + shift, g, b + shift},
        {grey + std::atan(turn) * (r - grey), grey + std::sin(turn) * (g - grey),
         grey + std::cos(turn) * (b - grey)},
        {grey + (r - grey) * gain, grey + (g - grey) * gain, grey + (b - grey) * gain},
        {r * gain, g * gain, b * gain}};
    for (int y = 0; y < kRows; ++y) {
      std::ranges::transform(column[y], &pixels_[(y * kWidth + x) * 3],
                             [](double share) { return ToInt<uint8_t>(share * 255); });
    }
  }
}

PhotoBlock Swatch::Block(int density) const {
  return {.pixels = pixels_.data(),
          .width = kWidth,
          .height = kRows,
          .pitch = kWidth * 3,
          .pixelSize = 3,
          .offsets = {0, 1, 2},
          .zoomX = density,
          .zoomY = kRowHeight * density,
          .x = kPlace.x * density,
          .y = kPlace.y * density,
          .shownWidth = kWidth * density,
          .shownHeight = kRows * kRowHeight * density};
}

std::optional<Point> Swatch::PixelAt(Point position) {
  // The added 1 is the photo's own offset. Position 135, 200 gives column 128 and row 132 / 16 =
  // 8.
  const Point pixel{position.x - (kPlace.x + 1), (position.y - (kPlace.y + 1)) / kRowHeight};
  if (pixel.x < 0 || pixel.x >= kWidth || pixel.y < 0 || pixel.y >= kRows) return std::nullopt;
  return pixel;
}

}  // namespace kvx
