// Tells the look of a font from a few of its letters: heights from their bounds, stem and serifs
// from their bitmaps.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "roman_faux_handler.h"
#include "usual_metrics.h"

namespace kerjet {
namespace {

// One pixel is 4 thousandths of the em, so stems are measured in steps of 4.
constexpr int32_t kBitmapEm = 250;  // pixels

struct InkRun {
  int32_t start = 0, length = 0;
};

std::span<const uint8_t> BitsOf(const KJGlyphMap& map) {
  return {reinterpret_cast<const uint8_t*>(&map + 1), size_t{map.rowBytes} * map.rows};
}

// A blank row gives its full width as the start and a length of 0, and a row below the map gives
// an empty run. The highest bit of a byte is its leftmost pixel.
InkRun FirstRun(const KJGlyphMap& map, int32_t row) {
  if (row >= map.rows) return {};
  const uint8_t* bits = &BitsOf(map)[size_t(row) * map.rowBytes];
  const auto isInk = [&](int32_t x) { return bits[x / 8] & 0x80 >> x % 8; };
  const int32_t width = 8 * map.rowBytes;
  InkRun run;
  while (run.start < width && !isInk(run.start)) ++run.start;
  while (run.start + run.length < width && isInk(run.start + run.length)) ++run.length;
  return run;
}

// A serif is wider than the stem and stands out to its left.
bool ShowsSerifs(const KJGlyphMap& map, int32_t italicAngle) {
  const int32_t middle = map.rows / 2;
  const InkRun stem = FirstRun(map, middle);
  // Rows count downwards and the angle is negative for a slant to the right, so the edge moves
  // right above the middle: at -12 degrees, 50 rows up shift it by about 10.6 pixels. Without this
  // the slant itself could hide a serif or pass for one.
  const double slope = std::tan(italicAngle * std::numbers::pi / 180);
  for (int32_t row = 0; row < map.rows; ++row) {
    const InkRun run = FirstRun(map, row);
    const double stemEdge = stem.start + slope * (row - middle);
    if (run.length > 1.2 * stem.length && run.start < stemEdge - 2) return true;
  }
  return false;
}

int32_t Thousandths(Fixed length) { return std::lround(1000 * FixedToDouble(length)); }

std::optional<int32_t> HeightOf(KJFontDict& font, char16_t letter) {
  // In the box y grows downwards, so its top is negated to give a height above the baseline.
  const auto box = GetCharBBox(font, letter);
  return box ? std::optional(-Thousandths((*box)[1])) : std::nullopt;
}

void AnalyseBitmaps(KJFontDict& font, KJFauxInfo& info) {
  constexpr FixedMatrix kMatrix = {IntToFixed(kBitmapEm), 0, 0, IntToFixed(kBitmapEm)};
  KJFontInst letters(font, nullptr, nullptr);
  const Locked<FontInstanceCache> instance = GetFontInst(font, &kMatrix);
  const auto mapOf = [&](uint8_t letter) {
    const uint32_t glyph = letters.GlyphID({&letter, 1});
    return glyph ? instance->MakeGlyphMap(glyph, 0, NibbleOrder::LowFirst) : nullptr;
  };

  const KJGlyphMap* x = mapOf('x');
  const KJGlyphMap* l = mapOf('l') ? mapOf('l') : mapOf('I');
  // A missing letter doesn't speak against serifs, but one of the two must be there to show them.
  const auto allowsSerif = [&](auto* map) { return !map || ShowsSerifs(*map, info.italicAngle); };
  if ((x || l) && allowsSerif(x) && allowsSerif(l)) info.flags |= KJFauxSerif;
  // A run of 22 pixels gives 22 * 1000 / 250 = 88 thousandths.
  if (x) info.stemWidth = FirstRun(*x, x->rows / 2).length * 1000 / kBitmapEm;

  const KJGlyphMap *upper = mapOf('K'), *lower = mapOf('k');
  if (upper && lower && upper->rows == lower->rows &&
      std::ranges::equal(BitsOf(*upper), BitsOf(*lower))) {
    info.flags |= KJFauxAllCapitals;
  }
}

}  // namespace

int32_t ItalicAngleOf(KJFontDict& font) {
  const int32_t angle = font.GetInt(key::italicangle).value_or(0);
  // The shift rounds down, so -12.5 degrees become -13.
  return font.IsKeyDefined(key::fauxinfo) ? angle : angle >> 16;  // a faux font's is not 16.16
}

KJFauxInfo AnalyseFontForFaux(KJFontDict& font) {
  KJFauxInfo info{};
  info.stemWidth = kUsualStemWidth;
  info.capHeight = kUsualCapHeight;
  info.xHeight = kUsualXHeight;
  info.italicAngle = std::min(ItalicAngleOf(font), 0);
  if (info.italicAngle) info.flags |= KJFauxItalic;
  try {
    info.xHeight = HeightOf(font, u'x').value_or(kUsualXHeight);
    if (const auto height = GetCapHeight(font); height > 0) info.capHeight = Thousandths(*height);
    // Needs the italic angle set above, and sets the flag for all capitals that the next test
    // reads: in such a font h is as tall as x, too.
    AnalyseBitmaps(font, info);
    const auto ascender = HeightOf(font, u'h');
    if (!(info.flags & KJFauxAllCapitals) && ascender && std::abs(*ascender - info.xHeight) < 2) {
      info.flags |= KJFauxSmallCapitals;
    }
  } catch (const StatusError&) {
    // The font can't show these letters, so the usual values stay.
  }
  return info;
}

}  // namespace kerjet
