// The guess takes small patches along three edges of the picture, and along lines further in; a
// subject mostly leaves the picture at the bottom. Where enough of them show the green or blue of a
// screen, that is the backing, and the rest are walls or stands beside it. Otherwise the patches at
// the edges vote for a hue. Patches across the edge of something have a colour that nothing in the
// picture has, and don't count. The median of the winners is the backing's colour: an average would
// be tinted by lamps and shadows. Transparent parts of the frame, such as the margin that
// stabilising leaves, are ignored.

#include "backing.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <string>
#include <utility>
#include <vector>

#include "kvx32.h"
#include "settings.h"
#include "user_error.h"

namespace {

// The values of KEL_COLOR_INDEX, and of KEL_MONO.
enum { kBlue, kGreen, kRed };
enum { kBlack = 3, kGrey, kWhite };

constexpr double kDyed = 0.45;  // the least strength of dyed cloth: sky, grass and denim have less
constexpr int kPatchesPerEdge = 16;
constexpr int kLeast = 9;  // patches that tell a screen

// The controls that have other factory settings for green backings (kvx32.h).
constexpr struct Default {
  int entry;
  int32_t green;

  int32_t For(int colorIndex) const {
    ControlBlock factory;
    KelInitControls(factory);
    return colorIndex == kGreen ? green : factory[entry];
  }
} kDefaults[] = {
    {KEL_GATE_2, 50}, {KEL_CLASSIC_GATE_1, 50}, {KEL_CLASSIC_GATE_2, 0}, {KEL_YCRCB_VAL, 50}};
constexpr int32_t kOpen = std::numeric_limits<int32_t>::min();

// The votes of a patch: for a channel that exceeds both others, or for none.
enum Hue : size_t { kRedHue, kGreenHue, kBlueHue, kNeutralHue, kHues };
using Patches = std::vector<Color>;

// The largest component of the frames' pixels.
int FullScale(const Picture& frame) { return (1 << frame.depth) - 1; }

// A part of a frame.
struct Area {
  int left, top, width, height;
};

bool IsOpaqueAt(const Picture& frame, int x, int y) {
  return frame.channels < 4 ||
         frame.At((size_t(y) * frame.width + x) * frame.channels + 3) == FullScale(frame);
}

// The least part of the frame that has all its opaque pixels; the whole frame if there are none.
Area OpaqueArea(const Picture& frame) {
  int left = frame.width, top = frame.height, right = 0, bottom = 0;
  for (int y = 0; y < frame.height; ++y) {
    for (int x = 0; x < frame.width; ++x) {
      if (!IsOpaqueAt(frame, x, y)) continue;
      left = std::min(left, x), right = std::max(right, x + 1);
      top = std::min(top, y), bottom = y + 1;
    }
  }
  if (right == 0) return {0, 0, frame.width, frame.height};
  return {left, top, right - left, bottom - top};
}

// How wide the black bars are at two opposite sides of the area. They come in equal pairs, and the
// picture fills the lines beside them, which a subject before a black backing doesn't.
int WidthOfBars(const Picture& frame, const Area& area, bool atSides) {
  const int lines = atSides ? area.width : area.height, length = atSides ? area.height : area.width;
  // How many pixels of a line are brighter than a bar, which compression leaves a little light.
  const auto bright = [&](int line) {
    int count = 0;
    for (int i = 0; i < length; ++i) {
      const int x = area.left + (atSides ? line : i), y = area.top + (atSides ? i : line);
      const size_t pixel = (size_t(y) * frame.width + x) * frame.channels;
      count += std::max({frame.At(pixel), frame.At(pixel + 1), frame.At(pixel + 2)}) >
               FullScale(frame) / 10;
    }
    return count;
  };
  constexpr int kSoft = 2;  // lines at a bar's edge that scaling has mixed
  int first = 0, last = 0;
  while (first < lines / 2 && bright(first) == 0) ++first;
  while (last < lines / 2 && bright(lines - 1 - last) == 0) ++last;
  const int width = std::max(first, last) + kSoft;
  const bool isPair = first > 0 && last > 0 && std::abs(first - last) <= kSoft && 2 * width < lines;
  const auto isFilled = [&](int line) { return bright(line) > length / 3; };
  return isPair && isFilled(width) && isFilled(lines - 1 - width) ? width : 0;
}

// The frame without its transparent margin, and without the black bars that an upright video has beside it,
// and a wide one above and below.
Area WithoutBars(const Picture& frame) {
  Area area = OpaqueArea(frame);
  const int sides = WidthOfBars(frame, area, true);
  area.left += sides;
  area.width -= 2 * sides;
  const int ends = WidthOfBars(frame, area, false);
  area.top += ends;
  area.height -= 2 * ends;
  return area;
}

Color MeanOf(const Picture& frame, const Area& area) {
  std::array<int64_t, 3> sums{};
  for (int y = area.top; y < area.top + area.height; ++y) {
    for (int x = area.left; x < area.left + area.width; ++x) {
      const size_t pixel = (size_t(y) * frame.width + x) * frame.channels;
      for (int channel = 0; channel < 3; ++channel) sums[channel] += frame.At(pixel + channel);
    }
  }
  const int64_t count = int64_t{area.width} * area.height;
  return {int(sums[0] / count), int(sums[1] / count), int(sums[2] / count)};
}

// Whether a square is opaque, and its quarters have the same colour, but for noise.
bool IsOfOneColor(const Picture& frame, const Area& square) {
  for (int y = square.top; y < square.top + square.height; ++y)
    for (int x = square.left; x < square.left + square.width; ++x)
      if (!IsOpaqueAt(frame, x, y)) return false;
  const int half = square.width / 2;
  if (half == 0) return true;
  std::array<Color, 4> quarters;
  for (int i = 0; i < 4; ++i) {
    const int right = i % 2 * (square.width - half), down = i / 2 * (square.width - half);
    quarters[i] = MeanOf(frame, {square.left + right, square.top + down, half, half});
  }
  for (size_t channel = 0; channel < 3; ++channel) {
    const auto [least, most] =
        std::ranges::minmax(quarters, {}, [&](const Color& quarter) { return quarter[channel]; });
    if (most[channel] - least[channel] > FullScale(frame) / 16) return false;
  }
  return true;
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

bool IsLit(const Color& color, int fullScale) { return std::ranges::max(color) > fullScale / 4; }

// Whether a backing of this colour is keyed by its brightness alone.
bool IsGrey(const Color& color, int fullScale) {
  const auto [r, g, b] = color;
  return std::abs(r - g) + std::abs(b - g) < fullScale / 10;
}

// How far a colour's channel `key` stands out. Light changes that little, and blue clothes have less of
// it than a blue screen.
double Strength(const Color& color, size_t key) {
  const int others = std::max(color[(key + 1) % 3], color[(key + 2) % 3]);
  return color[key] > others ? double(color[key] - others) / color[key] : 0;
}

// The patches along three lines that lie `inset` of the picture's size within its edges, and their
// votes.
struct Line {
  std::array<Patches, kHues> byHue, screens;
  std::array<int, kHues> seenHigh{};  // of the screens; low, they may be somebody's clothes
  int high = 0, black = 0;            // patches in the upper half, and the black ones
  int screensAtTop = 0, blackAtTop = 0;

  // `anyPatch`: also those across an edge.
  Line(const Picture& frame, const Area& picture, double inset, bool anyPatch = false) {
    const int side = std::max(1, std::min(picture.width, picture.height) / 32);
    const int right = picture.width - side, bottom = picture.height - side;
    const int insetX = int(inset * right), insetY = int(inset * bottom);
    for (int i = 0; i < kPatchesPerEdge; ++i) {
      const int x = insetX + (right - 2 * insetX) * i / (kPatchesPerEdge - 1);
      const int y = insetY + (bottom - insetY) * i / (kPatchesPerEdge - 1);
      const struct { int x, y; } places[] = {{x, insetY}, {insetX, y}, {right - insetX, y}};
      for (const auto& place : places) {
        const Area square{picture.left + place.x, picture.top + place.y, side, side};
        if (!anyPatch && !IsOfOneColor(frame, square)) continue;
        const Color patch = MeanOf(frame, square);
        const auto [hue, isScreen] = VoteOf(patch, FullScale(frame));
        const bool isHigh = place.y <= bottom / 2;
        byHue[hue].push_back(patch);
        high += isHigh;
        const bool isBlack = IsBlack(patch, FullScale(frame)), isAtTop = &place == places;
        black += isHigh && isBlack;
        blackAtTop += isAtTop && isBlack;
        screensAtTop += isAtTop && isScreen;
        if (!isScreen) continue;
        screens[hue].push_back(patch);
        seenHigh[hue] += isHigh;
      }
    }
  }
};

Color MedianOf(Patches patches) {
  const auto middle = patches.begin() + std::ssize(patches) / 2;
  Color median;
  for (size_t channel = 0; channel < 3; ++channel) {
    std::ranges::nth_element(patches, middle, {},
                             [&](const Color& patch) { return patch[channel]; });
    median[channel] = (*middle)[channel];
  }
  return median;
}

// Outdoors, the sky along the upper edge is taken for a blue screen. Whether `blue` is that, and a green sheet hangs
// before it. The sky is less blue than dyed cloth, and doesn't go down a side to the bottom. The sheet is greener than
// grass, and is seen above the middle, where clothes seldom are. A green product before a blue screen looks the
// same: in doubt the blue is the screen.
bool IsSkyAboveSheet(const Patches& blue, const Line& edges, const Line& inner) {
  constexpr double kBluerThanSky = 0.4;
  const auto blueLow = std::ssize(edges.screens[kBlueHue]) - edges.seenHigh[kBlueHue];
  const int sheet = inner.seenHigh[kGreenHue];
  return Strength(MedianOf(blue), kBlueHue) < kBluerThanSky && blueLow <= kPatchesPerEdge / 3 &&
         sheet >= kLeast && sheet > 2 * inner.seenHigh[kBlueHue] &&
         Strength(MedianOf(inner.screens[kGreenHue]), kGreenHue) > kDyed;
}

// The patches that agree on the backing.
Patches FindBacking(const Picture& frame) {
  // A screen that is smaller than the frame may end before all edges, but surrounds the subject. A
  // plant or a poster at an edge is seldom seen further in.
  const Area picture = WithoutBars(frame);
  const Line edges(frame, picture, 0), near(frame, picture, 1.0 / 8),
      inner(frame, picture, 1.0 / 4);
  constexpr int kLeastAtEdges = 3;
  const auto seen = [&](Hue hue) { return edges.seenHigh[hue] + near.seenHigh[hue]; };
  if (const Hue hue = seen(kBlueHue) > seen(kGreenHue) ? kBlueHue : kGreenHue;
      seen(hue) >= kLeast) {
    const Patches& screen = (edges.seenHigh[hue] >= kLeastAtEdges ? edges : near).screens[hue];
    const bool isSky = hue == kBlueHue && IsSkyAboveSheet(screen, edges, inner);
    return isSky ? inner.screens[kGreenHue] : screen;
  }
  for (const Hue hue : {kGreenHue, kBlueHue})
    if (inner.seenHigh[hue] > inner.high / 2) return inner.screens[hue];
  for (const Line& line : {edges, Line(frame, picture, 0, true)}) {
    const Patches& winners = *std::ranges::max_element(line.byHue, {}, &Patches::size);
    if (!winners.empty()) return winners;
  }
  return {};
}

Hue HueOfBacking(const int32_t* controls) {
  const int index = controls[KEL_COLOR_INDEX];
  return index == kGreen ? kGreenHue : index == kRed ? kRedHue : kBlueHue;
}

// Whether more than a speck of the picture has the colour that the settings key.
bool HasBackingColor(const int32_t* controls, const Picture& frame) {
  const Hue wanted = HueOfBacking(controls);
  const int32_t* const backing = controls + KEL_BACKING_COLOR;
  const double least = 2 / 3.0 * Strength({backing[0], backing[1], backing[2]}, 2);
  constexpr int kGrid = 64;            // columns and rows that are looked at
  constexpr double kSmallPart = 0.02;  // of them
  int seen = 0;
  for (int i = 0; i < kGrid * kGrid; ++i) {
    const size_t x = size_t(i % kGrid) * frame.width / kGrid;
    const size_t y = size_t(i / kGrid) * frame.height / kGrid;
    const size_t pixel = (y * frame.width + x) * frame.channels;
    const Color color{frame.At(pixel), frame.At(pixel + 1), frame.At(pixel + 2)};
    seen += VoteOf(color, FullScale(frame)).hue == wanted && Strength(color, wanted) >= least;
  }
  return seen >= kSmallPart * kGrid * kGrid;
}

}  // namespace

Color GuessBacking(const Picture& frame) { return MedianOf(FindBacking(frame)); }

bool IsBlack(const Color& color, int fullScale) {
  return !IsLit(color, fullScale) && IsGrey(color, fullScale);
}

std::optional<Color> FindLitScreen(const Picture& frame) {
  // Before a black backing, somebody's clothes may look like a screen. A real screen in a dark studio is also seen at the
  // upper edge, where clothes seldom are.
  const Line edges(frame, WithoutBars(frame), 0, true);
  if (4 * edges.black > edges.high && edges.blackAtTop > 2 * edges.screensAtTop)
    return std::nullopt;
  const Color guess = GuessBacking(frame);
  const bool isScreen = VoteOf(guess, FullScale(frame)).isScreen;
  return isScreen && IsLit(guess, FullScale(frame)) ? std::optional(guess) : std::nullopt;
}

const char* NameOfBacking(const int32_t* controls) {
  const int index = controls[KEL_COLOR_INDEX];
  return index == kGreen ? "green" : index == kRed ? "red" : "blue";
}

bool ShowsAnotherScreen(const int32_t* controls, const Picture& frame) {
  if (controls[KEL_MONO]) return false;
  const Vote screen = VoteOf(GuessBacking(frame), FullScale(frame));
  return screen.isScreen && screen.hue != HueOfBacking(controls) &&
         !HasBackingColor(controls, frame);
}

bool ShowsBacking(const int32_t* controls, const Picture& frame) {
  const Color guess = GuessBacking(frame);
  const Vote screen = VoteOf(guess, FullScale(frame));
  const bool isAnother = screen.isScreen && screen.hue != HueOfBacking(controls);
  return !(isAnother && Strength(guess, screen.hue) > kDyed) && HasBackingColor(controls, frame);
}

Color InRoles(const Color& color, int colorIndex) {
  const auto [r, g, b] = color;
  if (colorIndex == kGreen) return {r, b, g};
  if (colorIndex == kRed) return {b, g, r};
  return color;
}

void SetBacking(int32_t* controls, const Color& color, int fullScale) {
  const auto [r, g, b] = color;
  for (const int component : color) {
    if (component < 0 || component > fullScale) {
      throw UserError("the backing's colour: the numbers go from 0 to " +
                      std::to_string(fullScale));
    }
  }
  int& mono = controls[KEL_MONO] = 0;
  int& index = controls[KEL_COLOR_INDEX];
  if (IsGrey(color, fullScale)) {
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
  std::ranges::copy(InRoles(color, index), backing);
  // Settings may have been made for pixels of another depth. The next render converts them all.
  if (const int64_t range = controls[KEL_PIX_MAX]; range > 0) {
    for (int i = 0; i < 3; ++i) {
      backing[i] = static_cast<int32_t>((backing[i] * range + fullScale / 2) / fullScale);
    }
  }
}

Color GetBacking(const int32_t* controls, int fullScale) {
  const int32_t* const backing = controls + KEL_BACKING_COLOR;
  Color color = InRoles({backing[0], backing[1], backing[2]}, controls[KEL_COLOR_INDEX]);
  if (const int64_t range = controls[KEL_PIX_MAX]; range > 0)
    for (int& component : color)
      component = static_cast<int>((component * int64_t{fullScale} + range / 2) / range);
  return color;
}

BackingDefaults::BackingDefaults(int32_t* controls) : controls_(controls) { ForgetDefaults(); }

void BackingDefaults::ForgetDefaults() const {
  for (const Default& each : kDefaults)
    if (controls_[each.entry] == each.For(controls_[KEL_COLOR_INDEX]))
      controls_[each.entry] = kOpen;
}

void BackingDefaults::LoadSettings(const std::string& path) const {
  int32_t& index = controls_[KEL_COLOR_INDEX];
  const int32_t before = std::exchange(index, kOpen);
  ::LoadSettings(controls_, path);
  if (index == kOpen) {
    index = before;
  } else {
    // A file that was saved names every setting: those that its backing has by default nobody chose.
    ForgetDefaults();
  }
}

void BackingDefaults::Fill() const {
  for (const Default& each : kDefaults)
    if (controls_[each.entry] == kOpen)
      controls_[each.entry] = each.For(controls_[KEL_COLOR_INDEX]);
}
