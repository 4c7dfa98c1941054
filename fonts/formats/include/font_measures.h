// The measures of a whole font: bounding box, underline, line metrics, baselines. Lengths are in
// ems, y down.
#pragma once

#include <array>
#include <optional>

#include "fixed_point.h"
#include "font_program.h"

namespace kerjet {

using FixedBox = std::array<Fixed, 4>;  // left, top, right, bottom

FixedBox GetFontBBox(const FontProgram& program);
Fixed GetItalicAngle(const FontProgram& program);  // degrees; negative leans right
// The underline's position and thickness.
std::array<Fixed, 2> GetUnderline(const FontProgram& program);

struct TypoMetrics {
  // Top of the ascenders, bottom of the descenders, gap between lines.
  std::optional<std::array<Fixed, 3>> line;
  std::optional<Fixed> capHeight;  // positive
};
TypoMetrics GetOS2TypoMetrics(const FontProgram& program);
// Ascender, descender and line gap, from the best source that the font has.
std::array<Fixed, 3> GetLineMetrics(const FontProgram& program);

// The square in which ideographs are designed: from the 'BASE' table or, in a CJK font, from the
// typographic metrics.
std::optional<FixedBox> GetEmBox(const FontProgram& program, bool isCJK);
// The box that ideographs fill on average (the ideographic character face), from 'BASE'.
std::optional<FixedBox> GetCharacterFaceBox(const FontProgram& program, const FixedBox& emBox);

// For each baseline (KJBaselineRoman and so on) its y in horizontal text, and its x from the middle
// of a vertical line. Baselines that the font doesn't state are derived from its em box.
std::array<Fixed, 2 * KJBaselineCount> GetBaselinePositions(const FontProgram& program, bool isCJK);

// For fonts that have no em box.
inline constexpr FixedBox kDefaultEmBox = {0, -57672, kFixedOne, 7864};  // 0.88 above, 0.12 below

}  // namespace kerjet
