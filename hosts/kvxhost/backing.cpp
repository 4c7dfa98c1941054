// The guess takes small patches along three edges of the frame; a subject mostly leaves it at the
// bottom. The patches vote for a hue, and the median of the winners is the backing, so that
// shoulders, stands or lamps at the edges don't tint it as they would an average.

#include "backing.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "kvx32.h"
#include "settings.h"
#include "user_error.h"

namespace {

// The values of KEL_COLOR_INDEX, and of KEL_MONO.
enum { kBlue, kGreen, kRed };
enum { kBlack = 3, kGrey, kWhite };

constexpr int kPatchesPerEdge = 16;
constexpr size_t kNeutralHue = 3;  // behind the channels red, green and blue

Color MeanOfSquare(const Picture& frame, int left, int top, int side) {
  std::array<int64_t, 3> sums{};
  for (int y = top; y < top + side; ++y) {
    for (int x = left; x < left + side; ++x) {
      const size_t pixel = (size_t(y) * frame.width + x) * frame.channels;
      for (int channel = 0; channel < 3; ++channel) sums[channel] += frame.At(pixel + channel);
    }
  }
  const int64_t count = int64_t{side} * side;
  return {int(sums[0] / count), int(sums[1] / count), int(sums[2] / count)};
}

// The channel that clearly exceeds both others, or kNeutralHue.
size_t HueOf(const Color& color, int fullScale) {
  for (size_t channel = 0; channel < 3; ++channel) {
    const int others = std::max(color[(channel + 1) % 3], color[(channel + 2) % 3]);
    if (color[channel] - others > fullScale / 16) return channel;
  }
  return kNeutralHue;
}

}  // namespace

Color GuessBacking(const Picture& frame) {
  const int side = std::max(1, std::min(frame.width, frame.height) / 32);
  const int right = frame.width - side, bottom = frame.height - side;
  std::array<std::vector<Color>, kNeutralHue + 1> byHue;
  for (int i = 0; i < kPatchesPerEdge; ++i) {
    const int x = right * i / (kPatchesPerEdge - 1), y = bottom * i / (kPatchesPerEdge - 1);
    for (const Color& patch : {MeanOfSquare(frame, x, 0, side), MeanOfSquare(frame, 0, y, side),
                               MeanOfSquare(frame, right, y, side)}) {
      byHue[HueOf(patch, (1 << frame.depth) - 1)].push_back(patch);
    }
  }
  std::vector<Color>& winners = *std::ranges::max_element(byHue, {}, &std::vector<Color>::size);
  const auto middle = winners.begin() + std::ssize(winners) / 2;
  Color median;
  for (size_t channel = 0; channel < 3; ++channel) {
    std::ranges::nth_element(winners, middle, {},
                             [&](const Color& patch) { return patch[channel]; });
    median[channel] = (*middle)[channel];
  }
  return median;
}

void SetBacking(int32_t* controls, const Color& color, int fullScale) {
  const auto [r, g, b] = color;
  for (const int component : color) {
    if (component < 0 || component > fullScale) {
      throw UserError("--backing: the numbers go from 0 to " + std::to_string(fullScale));
    }
  }
  int& mono = controls[KEL_MONO] = 0;
  int& index = controls[KEL_COLOR_INDEX];
  if (std::abs(r - g) + std::abs(b - g) < fullScale / 10) {
    mono = (r + g + b) / 3 < fullScale / 2 ? kBlack : kWhite;
  } else if (b > r && b > g) {
    index = kBlue;
  } else if (g > r && g > b) {
    index = kGreen;
  } else if (r > g && r > b) {
    index = kRed;
  } else {
    mono = kGrey;
  }
  if (mono) controls[KEL_ALGORITHM] = 0;

  int32_t* backing = controls + KEL_BACKING_COLOR;
  backing[0] = index == kRed ? b : r;
  backing[1] = index == kGreen ? b : g;
  backing[2] = index == kGreen ? g : index == kRed ? r : b;
  // Settings may have been made for pixels of another depth. The next render converts them all.
  if (const int64_t range = controls[KEL_PIX_MAX]; range > 0) {
    for (int i = 0; i < 3; ++i) {
      backing[i] = static_cast<int32_t>((backing[i] * range + fullScale / 2) / fullScale);
    }
  }
}

void ApplyGreenDefaults(int32_t* controls) {
  if (controls[KEL_COLOR_INDEX] != kGreen) return;
  controls[KEL_GATE_2] = controls[KEL_CLASSIC_GATE_1] = controls[KEL_YCRCB_VAL] = 50;
  controls[KEL_CLASSIC_GATE_2] = 0;
}
