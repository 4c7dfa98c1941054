// Pixels that share a colour differ in brightness only: blue stands as far from red and from green
// in one as in the other. So colours change between groups and never within them. Places where they
// don't change tell nothing: a smooth picture looks as if all of it shared one colour. Where changes
// fall on the places that a way of sharing leaves between its groups, and nearly nowhere else, that is
// the way.

#include "compression_detection.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <tuple>

namespace kvx {
namespace {

bool IsClipped(const Bgr& pixel) {
  return std::ranges::any_of(pixel, [](uint8_t value) { return value == 0 || value == 255; });
}

bool IsChange(const Bgr& a, const Bgr& b) {
  if (IsClipped(a) || IsClipped(b)) return false;
  const auto change = [&](int other) { return std::abs((a[0] - a[other]) - (b[0] - b[other])); };
  return std::max(change(1), change(2)) > kTolerance;
}

// How many changes there are at each place along one direction: between it and a later one.
using Changes = std::vector<int>;

// Finds where groups of places begin, for changes from each place to the one `distance` behind it.
// Groups repeat after `period` places; `isWithin(place)` tells from the place in the period whether
// both belong to one group.
template <typename IsWithin>
std::optional<int> FindPhase(const Changes& changes, int period, IsWithin isWithin) {
  // An upright edge has many changes at one place. The cap makes it count for little more than a
  // soft edge.
  constexpr int kLeastPlaces = 6;
  int places = 0, most = 0;
  for (const int count : changes) places += count > 0, most = std::max(most, count);
  if (places < kLeastPlaces) return std::nullopt;
  const int cap = std::max(most / 8, 1);
  for (int phase = 0; phase < period; ++phase) {
    int64_t all = 0, within = 0;
    for (size_t at = 0; at < changes.size(); ++at) {
      const int count = std::min(changes[at], cap);
      all += count;
      if (isWithin((int(at) - phase + period) % period)) within += count;
    }
    if ((all - within) * 100 >= all * kMinimumPercent) return phase;
  }
  return std::nullopt;
}

// The properties of a colour class (ColorClass).
struct ClassInfo {
  int partner;  // the class with the two weaker channels exchanged, or itself
  std::tuple<int, int, int> channels;  // from the strongest to the weakest
  bool isScreen = false;               // as of a blue or green backing
};
constexpr int kBlue = 0, kGreen = 1, kRed = 2;
constexpr ClassInfo kClasses[kColorClasses] = {
    {0, {kBlue, kGreen, kRed}},        // black
    {2, {kBlue, kGreen, kRed}, true},  // blue > green >= red
    {1, {kBlue, kRed, kGreen}, true},  // blue > red > green
    {3, {kRed, kBlue, kGreen}},        // blue = red > green
    {4, {kBlue, kGreen, kRed}},        // blue = green > red
    {6, {kGreen, kRed, kBlue}, true},  // green > red >= blue
    {5, {kGreen, kBlue, kRed}, true},  // green > blue > red
    {7, {kGreen, kRed, kBlue}},        // green = red > blue
    {9, {kRed, kGreen, kBlue}},        // red > green >= blue
    {8, {kRed, kBlue, kGreen}},        // red > blue > green
    {10, {kBlue, kGreen, kRed}},       // white
    {11, {kBlue, kGreen, kRed}},       // gray
};

struct ClassSums {
  int64_t sum[3] = {}, count = 0;
};

class Detection {
 public:
  explicit Detection(const SmallPicture& picture) : picture_(picture) {}

  CompressionFindings Run(bool greenBlue) {
    for (const Bgr& pixel : picture_.pixels)
      if (!IsClipped(pixel)) Add(pixel);
    FindSharing();
    ChooseDominant(greenBlue);
    return found_;
  }

 private:
  void Add(const Bgr& pixel) {
    ClassSums& sums = classes_[ColorClass(pixel)];
    for (int c = 0; c < 3; ++c) sums.sum[c] += pixel[c];
    ++sums.count;
  }

  void FindSharing() {
    Changes across(std::max(picture_.width - 1, 0));
    for (int y = 0; y < picture_.height; ++y) {
      const Bgr* const row = picture_.Row(y);
      for (size_t x = 0; x < across.size(); ++x) across[x] += IsChange(row[x], row[x + 1]);
    }
    const auto inGroup = [](int size) { return [size](int place) { return place != size - 1; }; };
    if (const auto phase = FindPhase(across, 4, inGroup(4))) {
      found_.sharing = ColorSharing::Fours;
      found_.offsetX = *phase;
      FindSample(4);
      return;
    }
    if (const auto phase = FindPhase(across, 2, inGroup(2))) {
      found_.sharing = ColorSharing::Pairs;
      found_.offsetX = *phase;
      FindSample(2);
      FindBlocks();
      return;
    }
    // There are enough changes to tell, and they lie at no regular places: no colours are shared.
    if (FindPhase(across, 1, [](int) { return false; })) found_.sharing = ColorSharing::None;
  }

  // Finds whose colour a group has: that of its first pixel, its last one or their mean. Along a
  // soft edge brightness and colour change together, and brightness is there for every pixel.
  void FindSample(int size) {
    constexpr double kLeastChange = 24;  // of both, from the group before to the one behind
    constexpr int kLeastEdges = 30;
    const auto luma = [](const Bgr& p) { return 0.114 * p[0] + 0.587 * p[1] + 0.299 * p[2]; };
    const auto lumas = [&](const Bgr* group) {
      double sum = 0;
      for (int i = 0; i < size; ++i) sum += luma(group[i]);
      return std::array{luma(group[0]), luma(group[size - 1]),
                        sum / size};  // as TrueSample has them
    };
    std::array<double, 3> missed{};
    int edges = 0;
    for (int y = 0; y < picture_.height; ++y) {
      const Bgr* const row = picture_.Row(y);
      for (int x = found_.offsetX + size; x + 2 * size <= picture_.width; x += size) {
        const Bgr *const own = row + x, *const before = own - size, *const behind = own + size;
        const double from = before[0][0] - before[0][2], way = behind[0][0] - behind[0][2] - from;
        const double part = (own[0][0] - own[0][2] - from) / way;
        if (!(std::abs(way) >= kLeastChange) || part < 0.1 || part > 0.9) continue;
        const std::array first = lumas(before), middle = lumas(own), last = lumas(behind);
        const auto isFlat = [&](size_t i) { return std::abs(last[i] - first[i]) < kLeastChange; };
        if (isFlat(0) || isFlat(1) || isFlat(2)) continue;
        for (size_t i = 0; i < missed.size(); ++i)
          missed[i] += std::abs((middle[i] - first[i]) / (last[i] - first[i]) - part);
        ++edges;
      }
    }
    if (edges >= kLeastEdges)
      found_.sample = kLeftSample + int(std::ranges::min_element(missed) - missed.begin());
  }

  Changes ChangesDown(int distance) const {
    Changes down(std::max(picture_.height - distance, 0));
    for (size_t y = 0; y < down.size(); ++y) {
      const Bgr *const row = picture_.Row(int(y)), *const below = picture_.Row(int(y) + distance);
      for (int x = 0; x < picture_.width; ++x) down[y] += IsChange(row[x], below[x]);
    }
    return down;
  }

  // Whether pairs one above the other share a colour too: in neighbouring rows, or in those of a field.
  void FindBlocks() {
    auto phase = FindPhase(ChangesDown(1), 2, [](int place) { return place == 0; });
    found_.isInterlaced = !phase;
    if (!phase) phase = FindPhase(ChangesDown(2), 4, [](int place) { return place < 2; });
    if (!phase) return;
    found_.sharing = ColorSharing::Blocks;
    found_.offsetY = *phase;
  }

  void ChooseDominant(bool greenBlue) {
    int best = 0;
    for (int i = 0; i < kColorClasses; ++i) {
      if (greenBlue && !kClasses[i].isScreen) continue;
      if (classes_[i].count > classes_[best].count || (greenBlue && best == 0)) best = i;
    }
    const ClassSums& sums = classes_[best];
    if (best == 0 || sums.count == 0) return;

    const ClassInfo& info = kClasses[best];
    found_.dominant = best;
    found_.partner = info.partner;
    for (int c = 0; c < 3; ++c) found_.average[c] = static_cast<uint8_t>(sums.sum[c] / sums.count);
    std::tie(found_.first, found_.second, found_.third) = info.channels;
  }

  const SmallPicture& picture_;
  CompressionFindings found_;
  std::array<ClassSums, kColorClasses> classes_;
};

}  // namespace

int ColorClass(const Bgr& pixel) {
  const auto [b, g, r] = pixel;
  if (b > g && b > r) return r <= g ? 1 : 2;
  if (b == r && r > g) return 3;
  if (b == g && g > r) return 4;
  if (g > b && g > r) return b <= r ? 5 : 6;
  if (g == r && r > b) return 7;
  if (r > g && r > b) return g >= b ? 8 : 9;
  return b == 255 ? 10 : b != 0 ? 11 : 0;
}

CompressionFindings DetectCompression(const SmallPicture& picture, bool greenBlue) {
  return Detection(picture).Run(greenBlue);
}

}  // namespace kvx
