// The guess takes small patches along three edges of the frame, and along lines further in; a subject
// mostly leaves the frame at the bottom. Where enough of them show the green or blue of a screen, that is
// the backing, and the rest are walls, stands or black bars beside it. Otherwise the patches at the edges
// vote for a hue. The median of the winners is the backing's colour: an average would be tinted by lamps
// and shadows.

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

// What a patch can vote for: a channel that exceeds both others, or none.
enum Hue : size_t { kRedHue, kGreenHue, kBlueHue, kNeutralHue, kHues };
using Patches = std::vector<Color>;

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

struct Vote {
  size_t hue;
  bool isScreen;  // as green or blue as dyed cloth and paint are, not only tinted
};

Vote VoteOf(const Color& color, int fullScale) {
  for (size_t channel = 0; channel < 3; ++channel) {
    const int others = std::max(color[(channel + 1) % 3], color[(channel + 2) % 3]);
    const int excess = color[channel] - others;
    if (excess > fullScale / 16)
      return {channel, channel != kRedHue && excess > color[channel] / 4};
  }
  return {kNeutralHue, false};
}

// What the patches show along three lines that lie `inset` of the frame's size within its edges.
struct Line {
  std::array<Patches, kHues> byHue, screens;
  std::array<int, kHues> seenHigh{};  // of the screens; low, they may be somebody's clothes
  int high = 0;                       // patches in the upper half

  Line(const Picture& frame, double inset) {
    const int side = std::max(1, std::min(frame.width, frame.height) / 32);
    const int right = frame.width - side, bottom = frame.height - side;
    const int insetX = int(inset * right), insetY = int(inset * bottom);
    for (int i = 0; i < kPatchesPerEdge; ++i) {
      const int x = insetX + (right - 2 * insetX) * i / (kPatchesPerEdge - 1);
      const int y = insetY + (bottom - insetY) * i / (kPatchesPerEdge - 1);
      const struct { int x, y; } places[] = {{x, insetY}, {insetX, y}, {right - insetX, y}};
      for (const auto& place : places) {
        const Color patch = MeanOfSquare(frame, place.x, place.y, side);
        const auto [hue, isScreen] = VoteOf(patch, (1 << frame.depth) - 1);
        const bool isHigh = place.y <= bottom / 2;
        byHue[hue].push_back(patch);
        high += isHigh;
        if (!isScreen) continue;
        screens[hue].push_back(patch);
        seenHigh[hue] += isHigh;
      }
    }
  }
};

// The patches that agree on the backing.
Patches FindBacking(const Picture& frame) {
  // A screen that is smaller than the frame may end before all edges, but surrounds the subject. A
  // plant or a poster at an edge is seldom seen further in.
  const Line edges(frame, 0), near(frame, 1.0 / 8), inner(frame, 1.0 / 4);
  constexpr int kLeastAtEdges = 3, kLeast = 9;
  const auto seen = [&](Hue hue) { return edges.seenHigh[hue] + near.seenHigh[hue]; };
  if (const Hue hue = seen(kBlueHue) > seen(kGreenHue) ? kBlueHue : kGreenHue; seen(hue) >= kLeast)
    return (edges.seenHigh[hue] >= kLeastAtEdges ? edges : near).screens[hue];
  for (const Hue hue : {kGreenHue, kBlueHue})
    if (inner.seenHigh[hue] > inner.high / 2) return inner.screens[hue];
  return *std::ranges::max_element(edges.byHue, {}, &Patches::size);
}

}  // namespace

Color GuessBacking(const Picture& frame) {
  Patches winners = FindBacking(frame);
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
