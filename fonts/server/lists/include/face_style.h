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
// The style that the words of a PostScript name tell, as in "Sample-SemiboldIt",
// "SampleNarrow,Bold" or "SampleGothic-W7". A name without such words is that of a plain face.
// Words behind a comma take precedence: "Sample-Light,Bold" is bold.
FaceStyle StyleOfPSName(std::string_view name);
// Combines the style of a name with that of the words added to it.
FaceStyle WithAddedStyle(FaceStyle style, const StyleClasses& added);

// The size for which a font was drawn, in points. Some families have fonts for several sizes, such
// as "Sample12-Bold".
int32_t DesignSizeOf(std::string_view name);
// How far a face is from the wanted size. Of two that are as far, the larger is nearer: the smaller are
// drawn for notes.
int32_t DesignSizeDistance(int32_t wanted, std::string_view face);

// -1 for a condensed face, 1 for an expanded one.
int32_t WidthSide(int32_t width);

// The distance of a face from the wanted style; 0 for an exact match. Another slant, and bold for
// plain or the reverse, count more than all the rest; then each step of the weight and, less, of
// the width. Of two weights as near, the heavier one is nearer.
int32_t StyleDistance(const FaceStyle& wanted, const FaceStyle& face);

// Whether both are bold or neither, and the same for slanted, condensed and expanded.
bool IsSameStyleClass(const FaceStyle& a, const FaceStyle& b);

}  // namespace kerjet
