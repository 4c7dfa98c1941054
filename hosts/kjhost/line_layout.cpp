#include "line_layout.h"

#include <cmath>
#include <cstdio>

#include "glyph_runs.h"

namespace kjhost {

std::string Length(double units) {
  char text[32];
  std::snprintf(text, sizeof text, "%.2f", std::abs(units) < 0.005 ? 0 : units);
  return text;
}

int32_t GlyphCountOf(KJFontDict* font) {
  const auto count = ValueOf<int32_t>(font, "numglyphs");
  if (!count) throw Failure("can't read the glyphs of " + NameOf(font));
  return *count;
}

std::vector<double> Advances(KJFontDict* font, const std::vector<KJGlyphEntry>& glyphs) {
  // The engine counts in 65536ths of an em. Advances are whole font units; rounding to those keeps
  // the error from adding up along a line.
  const double fontUnits = ValueOf<int32_t>(font, "unitsPerEm").value_or(65536);
  std::vector<double> advances;
  for (KJGlyphEntry glyph : glyphs) {
    KJFixedPoint end = {0, 0};
    if (KJGetGlyphLocations(font, &glyph, 1, nullptr, nullptr, &end, false) != KJStatusOk)
      throw Failure("can't measure glyph " + std::to_string(glyph.glyph) + " of " + NameOf(font));
    advances.push_back(std::round(FromFixed(end.x) * fontUnits) * kUnitsPerEm / fontUnits);
  }
  return advances;
}

}  // namespace kjhost
