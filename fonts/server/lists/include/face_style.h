// The style of a face, and the one measure of how well a face answers the style that was asked for.
#pragma once

#include <cstdint>
#include <string_view>

#include "font_dict.h"
#include "style_names.h"

namespace kerjet {

struct FaceStyle {
  int32_t weight = 400;  // 100 (thin) to 900 (black); bold from 600 on
  int32_t width = 5;     // 1 (most condensed) to 9 (most expanded)
  bool italic = false;

  bool IsBold() const;
  bool operator==(const FaceStyle&) const = default;
};

FaceStyle StyleOf(const KJFontDict& font);
FaceStyle StyleOfRequest(const KJStyleRequest& request);
// What the words of a PostScript name tell, as in "Sample-SemiboldIt", "SampleNarrow,Bold" or
// "SampleGothic-W7". A name without such words is that of a plain face. What stands behind a comma
// holds: "Sample-Light,Bold" is bold.
FaceStyle StyleOfPSName(std::string_view name);
// The style with what was added to a name that has it.
FaceStyle WithAddedStyle(FaceStyle style, const StyleClasses& added);

// Some families have fonts for several sizes, as "Sample12-Bold" for one of 12 points.
int32_t DesignSizeOf(std::string_view name);
// How far a face is from the wanted size. Of two that are as far, the larger is nearer: the smaller are
// drawn for notes.
int32_t DesignSizeDistance(int32_t wanted, std::string_view face);

// -1 for a condensed face, 1 for an expanded one.
int32_t WidthSide(int32_t width);

// 0 for the very style. Another slant, and bold for plain or the reverse, count more than all the
// rest; then each step of the weight and, less, of the width. Of two weights as near, the heavier
// one is nearer.
int32_t StyleDistance(const FaceStyle& wanted, const FaceStyle& face);

// Whether both are bold or neither, and the same for slanted, condensed and expanded.
bool IsSameStyleClass(const FaceStyle& a, const FaceStyle& b);

}  // namespace kerjet
