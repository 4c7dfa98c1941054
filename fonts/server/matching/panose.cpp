// A distance is the weighted sum of a penalty for each class digit. Digits that measure something,
// such as weight, cost their difference. The others name shapes, listed so that neighbours look
// alike: they cost their difference too, but no more than kLargestShapePenalty. The serif style of
// text faces, which matters most, has penalties of its own.
#include "panose.h"

#include <algorithm>
#include <limits>

namespace kerjet {
namespace {

// The digit 0 fits anything but a 1 at no cost; a 1 costs kNoFitPenalty even against another 1.
constexpr uint8_t kAny = 0, kNoFit = 1;
constexpr uint8_t kLatinText = 2, kHandwriting = 3, kLastFamily = 127, kLargestDigit = 31;
// Digits of text faces: where they stand, and some of their values.
constexpr size_t kSerifStyle = 1, kWeight = 2, kProportion = 3, kLetterform = 7;
constexpr uint8_t kFirstSans = 11;
constexpr uint8_t kExtended = 5, kCondensed = 6, kMonospaced = 9;
constexpr uint8_t kUpright = 2, kFirstOblique = 9;
constexpr int32_t kNoFitPenalty = 10, kLargestShapePenalty = 6, kSerifToSansPenalty = 9,
                  kSansToSansPenalty = 2;
constexpr int32_t kUntoldPenalty = kLargestShapePenalty / 2;
constexpr int32_t kDefaultThreshold = 60;
constexpr size_t kClassDigits = 9;

// The arrays leave out the family digit, so index i goes with panose[i + 1]: the weight, digit 2,
// has its values at index 1.
struct Family {
  uint8_t digit;
  uint8_t weights[kClassDigits];
  uint8_t largest[kClassDigits];
  bool isMeasure[kClassDigits];
};

constexpr Family kFamilies[] = {
    {2, {7, 8, 9, 5, 2, 2, 6, 2, 1}, {15, 11, 9, 9, 9, 11, 15, 13, 7}, {0, 0, 0, 1, 0, 0, 0, 0, 0}},
    {3, {5, 4, 6, 3, 4, 3, 2, 1, 1}, {9, 11, 9, 7, 9, 10, 13, 13, 6}, {0, 1, 0, 0, 1, 0, 0, 0, 1}},
    {4, {5, 4, 4, 3, 4, 4, 2, 2, 1}, {12, 11, 9, 13, 16, 7, 8, 15, 5}, {0, 1, 0, 0, 0, 0, 0, 0, 0}},
    {5, {5, 0, 4, 0, 4, 1, 1, 1, 1}, {12, 11, 3, 7, 9, 9, 9, 9, 9}, {0, 1, 0, 0, 0, 0, 0, 0, 0}},
    {6, {9, 8, 5, 7, 5, 4, 4, 5, 4}, {12, 11, 11, 3, 9, 12, 9, 6, 5}, {0, 1, 0, 0, 1, 0, 0, 1, 1}},
};

// For 2 <= low < high.
int32_t SerifStylePenalty(int low, int high) {
  // Of (2, 3), (2, 4), (3, 4), (2, 5) and so on.
  constexpr uint8_t kFirstPairs[] = {1, 3, 4, 4, 3, 1, 6, 6, 2, 3, 5, 5};
  // Pairs with a smaller high come first, (high - 3) * (high - 2) / 2 of them. So (3, 5) is at 3 +
  // 1 = 4 and costs 3, while (4, 7) is at 12, just past the table, and costs its difference of 3
  // below.
  const size_t pair = (high - 3) * (high - 2) / 2 + low - 2;
  if (pair < std::size(kFirstPairs)) return kFirstPairs[pair];
  if (low < kFirstSans && high >= kFirstSans) return kSerifToSansPenalty;
  if (low >= kFirstSans) return kSansToSansPenalty;
  return std::min(high - low, kLargestShapePenalty);
}

// Needs low <= high. The order of the tests matters: a 1 must be seen before a 0 lets the pair go
// free, and SerifStylePenalty must get only unequal digits from 2 up.
int32_t Penalty(const Family& family, size_t index, int low, int high) {
  if (low == kNoFit || high == kNoFit) return kNoFitPenalty;
  if (low == kAny || low == high) return 0;
  if (family.digit == kLatinText && index == 0) return SerifStylePenalty(low, high);
  return family.isMeasure[index] ? high - low : std::min(high - low, kLargestShapePenalty);
}

}  // namespace

Panose CopyPanose(const uint8_t* digits) {
  Panose panose;
  std::copy_n(digits, panose.size(), panose.begin());
  return panose;
}

bool IsValidPanose(const Panose& panose) {
  return panose[0] >= kLatinText && panose[0] <= kLastFamily &&
         *std::max_element(panose.begin() + 1, panose.end()) <= kLargestDigit;
}

// Nothing means that the two can't be compared, which differs from being far apart. The order of
// the arguments doesn't matter, as each pair of digits is sorted first.
std::optional<int32_t> PanoseDistance(const Panose& a, const Panose& b) {
  if (a[0] != b[0] || a[0] < kLatinText || a[0] > kLastFamily) return std::nullopt;
  const Family* family = std::ranges::find(kFamilies, a[0], &Family::digit);
  if (family == std::end(kFamilies)) {
    return a == b && !std::ranges::count(a, kNoFit) ? std::optional(0) : std::nullopt;
  }
  int32_t sum = 0;
  for (size_t i = 0; i < kClassDigits; ++i) {
    const auto [low, high] = std::minmax(a[i + 1], b[i + 1]);
    // high is the larger of the two, so this checks both. One digit out of range voids the whole
    // comparison, even if both numbers have the same one.
    if (high > family->largest[i]) return std::nullopt;
    sum += family->weights[i] * Penalty(*family, i, low, high);
  }
  return sum;
}

bool TellsDesign(const Panose& panose) {
  if (panose[0] == kLatinText) return panose[kSerifStyle] != kAny;
  return std::any_of(panose.begin() + 1, panose.end(), [](uint8_t digit) { return digit != kAny; });
}

// Unlike TellsDesign, this rejects a serif style of 1, but accepts a monospaced face whose serif
// style is untold.
bool TellsKindOfFace(const Panose& panose) {
  return panose[0] != kLatinText || panose[kSerifStyle] > kNoFit || IsMonospaced(panose);
}

FaceStyle StyleOfPanose(const Panose& panose) {
  // The weight for each value of the digit. The maker of a regular face may call it thin or medium.
  constexpr int16_t kWeights[] = {400, 400, 200, 300, 400, 400, 400, 700, 700, 800, 900, 900};
  FaceStyle style;
  style.italic = panose[0] == kHandwriting;  // most of it leans
  if (panose[0] != kLatinText) return style;
  if (panose[kWeight] < std::size(kWeights)) style.weight = kWeights[panose[kWeight]];
  if (panose[kProportion] == kExtended) style.width = 7;
  if (panose[kProportion] == kCondensed) style.width = 3;
  style.italic = panose[kLetterform] >= kFirstOblique;
  return style;
}

Panose WithStyle(Panose panose, const FaceStyle& style) {
  constexpr uint8_t kDigits[] = {2, 2, 3, 3, 5, 6, 7, 8, 9, 10};  // by hundreds of the weight
  if (panose[0] != kLatinText) return panose;
  const FaceStyle old = StyleOfPanose(panose);
  // A digit that already stands for the wanted weight stays: 6 reads as 400, so a request for 400
  // doesn't turn it into 5.
  if (old.weight != style.weight) panose[kWeight] = kDigits[std::clamp(style.weight, 0, 900) / 100];
  if (old.italic != style.italic) panose[kLetterform] = style.italic ? kFirstOblique : kUpright;
  if (panose[kProportion] != kMonospaced && style.width < FaceStyle().width)
    panose[kProportion] = kCondensed;
  return panose;
}

// Takes the weight and slant of the other number but keeps the rest. A letterform moves by 7 and
// so keeps its shape: 10 becomes 3 beside an upright one, and 3 becomes 10 beside an oblique one.
// WithStyle, by contrast, sets 9 or 2.
Panose WithStyleOf(Panose panose, const Panose& other) {
  if (panose[0] != kLatinText || other[0] != kLatinText) return panose;
  if (panose[kWeight] != kAny) panose[kWeight] = other[kWeight];
  // An oblique letterform is as far above its upright one as the first of them.
  uint8_t& form = panose[kLetterform];
  if (form >= kFirstOblique && other[kLetterform] < kFirstOblique) {
    form -= kFirstOblique - kUpright;
  } else if (form >= kUpright && form < kFirstOblique && other[kLetterform] >= kFirstOblique) {
    form += kFirstOblique - kUpright;
  }
  return panose;
}

bool HasSerifs(const Panose& panose) {
  return panose[0] == kLatinText && panose[kSerifStyle] > kNoFit &&
         panose[kSerifStyle] < kFirstSans;
}

bool IsMonospaced(const Panose& panose) {
  return panose[0] == kLatinText && panose[kProportion] == kMonospaced;
}

bool IsSameKindOfFace(const Panose& a, const Panose& b) {
  const auto agree = [&](size_t digit, uint8_t first) {
    return a[digit] <= kNoFit || b[digit] <= kNoFit || (a[digit] >= first) == (b[digit] >= first);
  };
  return a[0] == b[0] && (a[0] != kLatinText ||
                          (agree(kSerifStyle, kFirstSans) && agree(kProportion, kMonospaced)));
}

// PanoseDistance lets a 0 go free, which would favour fonts that tell little. So a request with a
// weight digit of 5 pays 8 * 3 = 24 more for a Latin text font with 0 there. This makes the order
// of the arguments matter.
std::optional<int32_t> PanoseDistanceOfFont(const Panose& request, const Panose& font) {
  if (!TellsDesign(font)) return std::nullopt;
  std::optional<int32_t> distance = PanoseDistance(request, font);
  const Family* family = std::ranges::find(kFamilies, request[0], &Family::digit);
  if (!distance || family == std::end(kFamilies)) return distance;
  for (size_t i = 0; i < kClassDigits; ++i) {
    if (font[i + 1] == kAny && request[i + 1] != kAny)
      *distance += family->weights[i] * kUntoldPenalty;
  }
  return distance;
}

// Requests to ignore the threshold are counted, so two of them need two calls without the flag
// before Limit applies one again. The default number is copied, and a null one clears it.
void PanoseMatcherState::SetPolicy(const KJPanoseMatchingPolicy& policy) {
  lastIgnoreThreshold_ = policy.ignoreThreshold;
  if (policy.ignoreThreshold) {
    ++noThresholdCount_;
  } else if (noThresholdCount_ > 0) {
    --noThresholdCount_;
  }
  default_ = policy.defaultPanose ? std::optional(CopyPanose(policy.defaultPanose)) : std::nullopt;
}

// The pointer leads into default_, so the next SetPolicy may change or remove what it shows. The
// flag is that of the last call, so it can be false while the count still lifts the limit.
KJPanoseMatchingPolicy PanoseMatcherState::Policy() const {
  return {lastIgnoreThreshold_, default_ ? default_->data() : nullptr};
}

int32_t PanoseMatcherState::Limit(int32_t threshold) const {
  if (noThresholdCount_ > 0) return std::numeric_limits<int32_t>::max();
  return threshold > 0 ? threshold : kDefaultThreshold;
}

}  // namespace kerjet
