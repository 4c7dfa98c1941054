/*
 * Measures glyphs, formats lengths and tests whether glyphs are usable, for the verbs that set or
 * show text. Advances and IsMeasured share one measurement, AdvanceOf: the first puts 0 for a
 * failure, the second reports it. IsDrawn renders the glyph instead. CheckGlyphs takes one of the
 * two tests and gathers the ids that fail it into a single Failure.
 */
#include "line_layout.h"

#include <cmath>
#include <cstdio>
#include <optional>
#include <set>

#include "glyph_runs.h"

namespace kjhost {
namespace {

// The advance in ems; nothing for a glyph that can't be measured.
std::optional<double> AdvanceOf(KJFontDict* font, KJGlyphEntry glyph) {
  KJFixedPoint end = {0, 0};
  const KJStatus status = KJGetGlyphLocations(font, &glyph, 1, nullptr, nullptr, &end, false);
  return status == KJStatusOk ? std::optional(FromFixed(end.x)) : std::nullopt;
}

}  // namespace

std::string Length(double units) {
  char text[32];
  // Values that would round to zero become 0 first, so that -0.004 prints as "0.00" and not
  // "-0.00".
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
    const double advance = AdvanceOf(font, glyph).value_or(0);
    // In a font of 1000 units an em, an advance of 333 arrives as 21823 / 65536, or 332.99 units,
    // and is rounded back to 333.
    advances.push_back(std::round(advance * fontUnits) * kUnitsPerEm / fontUnits);
  }
  return advances;
}

bool IsMeasured(KJFontDict* font, KJGlyphEntry glyph) { return AdvanceOf(font, glyph).has_value(); }

bool IsDrawn(KJFontDict* font, KJGlyphEntry glyph) {
  const KJMatrix size = {ToFixed(16), 0, 0, ToFixed(16)};
  void* lock = nullptr;
  const KJStatus status =
      KJGetGlyphMaps(font, &glyph, 1, &size, nullptr, KJMapsGrey, nullptr, nullptr, nullptr, &lock);
  // Only the status matters here, so the lock on the rendered glyph is given back at once;
  // otherwise each test would keep one.
  KJReleaseGlyphMapLocks(lock);
  return status == KJStatusOk;
}

void CheckGlyphs(KJFontDict* font, const std::vector<KJGlyphEntry>& glyphs, const char* deed,
                 bool (*succeeds)(KJFontDict*, KJGlyphEntry)) {
  std::string failed;
  std::set<uint32_t> checked;
  for (KJGlyphEntry glyph : glyphs) {
    // The set lets each id be tested once, however often the text repeats it. Failures of 5 and 9
    // read "glyph 5, 9".
    if (checked.insert(glyph.glyph).second && !succeeds(font, glyph))
      failed += (failed.empty() ? " " : ", ") + std::to_string(glyph.glyph);
  }
  if (!failed.empty())
    throw Failure(std::string("can't ") + deed + " glyph" + failed + " of " + NameOf(font));
}

}  // namespace kjhost
