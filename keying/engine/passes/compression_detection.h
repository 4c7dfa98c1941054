// Detects the chroma subsampling (4:2:2, 4:1:1, 4:2:0) that video compression applied to a picture.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "control_values.h"

namespace kvx {

using Bgr = std::array<uint8_t, 3>;

// An 8-bit picture no larger than a frame of standard television.
struct SmallPicture {
  static constexpr int kMostWidth = 720, kMostHeight = 576;

  SmallPicture(int width_, int height_)
      : width(width_), height(height_), pixels(size_t(width_) * height_) {}
  Bgr* Row(int y) { return pixels.data() + size_t(y) * width; }
  const Bgr* Row(int y) const { return pixels.data() + size_t(y) * width; }

  int width, height;
  std::vector<Bgr> pixels;
};

// How many pixels share a colour.
enum class ColorSharing { None = 0, Pairs = 1, Fours = 2, Blocks = 3 };

struct CompressionFindings {
  std::optional<ColorSharing> sharing;  // none: the picture has too few colours to tell
  bool isInterlaced = true;             // blocks lie in the rows of a field; told by them alone
  int sample = kLeftSample;             // which pixel of a group in a row has the true colour
  int offsetX = 0, offsetY = 0;         // where the first group begins
  // The colour class with the most pixels (0: none stands out), its neighbour in the colour circle
  // and its average.
  int dominant = 0, partner = 0;
  Bgr average{};
  // Places in a pixel that go with the dominant class; meaningful when there is one.
  int first = 0, second = 0, third = 0;
};

// kTolerance is the largest difference of colours that is no change, kMinimumPercent the share of
// changes that have to lie between groups. `greenBlue` looks for the dominant class among those of
// green and blue only.
constexpr int kTolerance = 2, kMinimumPercent = 95;
CompressionFindings DetectCompression(const SmallPicture& picture, bool greenBlue);

// 1 to 9 by which channels are the largest and the smallest; 10 white, 11 grey, 0 black.
constexpr int kColorClasses = 12;
int ColorClass(const Bgr& pixel);

}  // namespace kvx
