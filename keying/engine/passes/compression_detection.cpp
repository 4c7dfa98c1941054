// Pixels that share a colour differ in brightness only: blue stands as far from red and from green
// in one as in the other. Pairs of neighbours are tried first, from both phases. Where nearly all
// agree, the pairs themselves are compared, side by side for groups of four and one above the other
// for blocks.

#include "compression_detection.h"

#include <algorithm>
#include <cstdlib>

namespace kvx {
namespace {

struct Pair {
  bool usable = false;             // neither clipped nor two of the same pixel
  int fromRed = 0, fromGreen = 0;  // how far blue is from them; 0 unless the pixels agree
};

struct Difference {
  explicit Difference(const Bgr& pixel)
      : fromRed(std::abs(pixel[0] - pixel[2])), fromGreen(std::abs(pixel[0] - pixel[1])) {}
  int fromRed, fromGreen;
};

bool IsClipped(const Bgr& pixel) {
  return std::ranges::any_of(pixel, [](uint8_t value) { return value == 0 || value == 255; });
}

struct Tally {
  void Count(bool agrees) {
    ++all;
    agreeing += agrees;
  }
  double Ratio() const { return all ? double(agreeing) / all : 0; }
  int all = 0, agreeing = 0;
};

// The percentage of the better of two phases; 0 when neither is.
int Score(const Tally (&phases)[2], int& better) {
  better = phases[1].Ratio() > phases[0].Ratio();
  if (phases[0].Ratio() == phases[1].Ratio()) return 0;
  return static_cast<int>(100 * phases[better].Ratio());
}

struct ClassSums {
  int64_t sum[3] = {}, count = 0;
};

class Detection {
 public:
  explicit Detection(const SmallPicture& picture) : picture_(picture) {}

  CompressionFindings Run(bool greenBlue) {
    Tally phases[2];
    for (int phase = 0; phase < 2; ++phase) {
      ForPairs(phase, [&](int, int, const Bgr& a, const Bgr& b) {
        Add(a), Add(b);
        if (a != b) phases[phase].Count(Agree(a, b));
      });
    }
    int better = 0;
    if (Score(phases, better) >= kMinimumPercent) {
      found_.sharing = ColorSharing::Pairs;
      found_.offsetX = better;
      JoinPairs();
    }
    ChooseDominant(greenBlue);
    return found_;
  }

 private:
  // use(y, pair, a, b) for every pair of neighbours that isn't clipped.
  template <typename Use>
  void ForPairs(int phase, Use use) const {
    for (int y = 0; y < picture_.height; ++y) {
      const Bgr* const row = picture_.Row(y);
      for (int x = phase; x + 1 < picture_.width; x += 2)
        if (!IsClipped(row[x]) && !IsClipped(row[x + 1])) use(y, x / 2, row[x], row[x + 1]);
    }
  }

  static bool Agree(const Bgr& a, const Bgr& b) {
    const Difference first(a), second(b);
    return first.fromRed - second.fromRed <= kTolerance &&
           first.fromGreen - second.fromGreen <= kTolerance;
  }
  static bool Agree(const Pair& a, const Pair& b) {
    return std::abs(a.fromRed - b.fromRed) <= kTolerance &&
           std::abs(a.fromGreen - b.fromGreen) <= kTolerance;
  }

  void Add(const Bgr& pixel) {
    ClassSums& sums = classes_[ColorClass(pixel)];
    for (int c = 0; c < 3; ++c) sums.sum[c] += pixel[c];
    ++sums.count;
  }

  // Whether pairs go together to larger groups.
  void JoinPairs() {
    const int pairs = (picture_.width - found_.offsetX) / 2, height = picture_.height;
    std::vector<Pair> table(size_t(pairs) * height);
    ForPairs(found_.offsetX, [&](int y, int pair, const Bgr& a, const Bgr& b) {
      if (a == b) return;
      const Difference difference(a);
      const bool agree = Agree(a, b);
      table[size_t(y) * pairs + pair] = {true, agree ? difference.fromRed : 0,
                                         agree ? difference.fromGreen : 0};
    });
    const auto count = [&](Tally& tally, const Pair& a, const Pair& b) {
      if (a.usable && b.usable) tally.Count(Agree(a, b));
    };

    Tally fours[2];
    for (int phase = 0; phase < 2; ++phase) {
      for (int y = 0; y < height; ++y) {
        const Pair* const row = &table[size_t(y) * pairs];
        for (int pair = phase; pair + 1 < pairs; pair += 2)
          count(fours[phase], row[pair], row[pair + 1]);
      }
    }
    int better = 0;
    const int fourScore = Score(fours, better);

    int blockScore = 0, blockPhase = 0;
    for (int phase = 0; phase < 4; ++phase) {
      Tally blocks;
      for (int y = phase; y + 2 < height; y += y % 4 == phase ? 1 : 3) {
        for (int pair = 0; pair < pairs; ++pair)
          count(blocks, table[size_t(y) * pairs + pair], table[size_t(y + 2) * pairs + pair]);
      }
      const int score = static_cast<int>(100 * blocks.Ratio());
      if (score > blockScore) blockScore = score, blockPhase = phase;
    }

    if (std::max(fourScore, blockScore) < kMinimumPercent - 10) return;
    if (fourScore > blockScore) {
      found_.sharing = ColorSharing::Fours;
      found_.offsetX += 2 * better;
    } else if (blockScore > fourScore) {
      found_.sharing = ColorSharing::Blocks;
      found_.offsetY = blockPhase;
    }
  }

  void ChooseDominant(bool greenBlue) {
    int best = 0;
    for (int i = 0; i < 12; ++i) {
      if (greenBlue && i != 1 && i != 2 && i != 5 && i != 6) continue;
      if (classes_[i].count > classes_[best].count || (greenBlue && best == 0)) best = i;
    }
    const ClassSums& sums = classes_[best];
    if (best == 0 || sums.count == 0) return;

    constexpr int kBlue = 0, kGreen = 1, kRed = 2;
    const auto isOneOf = [&](std::initializer_list<int> classes) {
      return std::ranges::find(classes, best) != classes.end();
    };
    found_.dominant = best;
    found_.partner = isOneOf({1, 5, 8}) ? best + 1 : isOneOf({2, 6, 9}) ? best - 1 : best;
    for (int c = 0; c < 3; ++c) found_.average[c] = static_cast<uint8_t>(sums.sum[c] / sums.count);
    found_.first = isOneOf({3, 8, 9}) ? kRed : best < 5 || best > 7 ? kBlue : kGreen;
    found_.second = isOneOf({2, 5, 7}) ? kRed : isOneOf({3, 6, 9}) ? kBlue : kGreen;
    found_.third = isOneOf({2, 3, 9}) ? kGreen : isOneOf({5, 7, 8}) ? kBlue : kRed;
  }

  const SmallPicture& picture_;
  CompressionFindings found_;
  std::array<ClassSums, 12> classes_;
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
