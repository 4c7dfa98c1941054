// PANOSE numbers, which classify the look of a typeface, and the distances between them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "face_style.h"
#include "kerjet.h"

namespace kerjet {

// The family digit, then nine class digits, of which 0 means "any" and 1 "no fit".
using Panose = std::array<uint8_t, 10>;

inline constexpr uint8_t kPictorialFamily = 5;  // fonts of symbols

Panose CopyPanose(const uint8_t* digits);
bool IsValidPanose(const Panose& panose);
// Whether the number tells the look of a face. Many fonts set little but the digits of family and
// weight.
bool TellsDesign(const Panose& panose);
// Whether the number tells more than that this is a text face: another family, serifs or none, or
// one width for all letters. The numbers of web fonts often don't.
bool TellsKindOfFace(const Panose& panose);

// The style that the digits of a text face tell. Handwriting counts as slanted, and any other font
// as plain.
FaceStyle StyleOfPanose(const Panose& panose);
// The number of the face of that style in the family of a text face.
Panose WithStyle(Panose panose, const FaceStyle& style);
// The number with the weight and slant of the other, if both are text faces. What it doesn't tell
// stays untold.
Panose WithStyleOf(Panose panose, const Panose& other);
bool HasSerifs(const Panose& panose);
bool IsMonospaced(const Panose& panose);
// False when one has serifs, or one width for all letters, and the other hasn't.
bool IsSameKindOfFace(const Panose& a, const Panose& b);

// Nothing when the two can't be compared, as those of different families.
std::optional<int32_t> PanoseDistance(const Panose& a, const Panose& b);
// The distance of a font from a request. Digits that the font leaves open count against it. Nothing
// for a font whose number doesn't tell its design.
std::optional<int32_t> PanoseDistanceOfFont(const Panose& request, const Panose& font);

// The host's settings for matching by PANOSE numbers.
class PanoseMatcherState {
 public:
  void SetPolicy(const KJPanoseMatchingPolicy& policy);
  KJPanoseMatchingPolicy Policy() const;  // points into this object

  // The largest distance accepted for a request's threshold.
  int32_t Limit(int32_t threshold) const;
  const std::optional<Panose>& DefaultPanose() const { return default_; }

 private:
  KJBool lastIgnoreThreshold_ = 0;
  size_t noThresholdCount_ = 0;
  std::optional<Panose> default_;
};

}  // namespace kerjet
