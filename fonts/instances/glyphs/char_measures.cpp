/*
 * Measures fonts by sample characters. GlyphOfCharacter decodes a character as big-endian UCS-2,
 * and the box, cap height and bearing measures build on its glyph. EastAsianWidths goes the other
 * way, from a glyph to its character, and looks that up in the range tables. A missing glyph or a
 * StatusError while decoding gives an empty result, not an exception.
 */
#include "char_measures.h"

#include <algorithm>
#include <cstdlib>

#include "font_instance_cache.h"
#include "string_decoder.h"
#include "translator.h"

namespace kerjet {
namespace {

// Both ends are included. Contains needs the ranges of a table sorted and free of overlaps.
struct CharacterRange {
  char16_t first, last;
};

// The marks and fillers of Hangul and kana are left out: in sound fonts they have no advance.
// clang-format off
constexpr CharacterRange kWide[] = {
    {0x1100, 0x1159}, {0x2E80, 0x2E99}, {0x2E9B, 0x2EF3}, {0x2F00, 0x2FD5}, {0x2FF0, 0x2FFB},
    {0x3000, 0x3009}, {0x300C, 0x3019}, {0x301C, 0x3029}, {0x3030, 0x303A}, {0x303E, 0x303E},
    {0x3041, 0x3094}, {0x309B, 0x309E}, {0x30A1, 0x30FE}, {0x3105, 0x312C}, {0x3131, 0x3163},
    {0x3165, 0x318E}, {0x3190, 0x31B7}, {0x3200, 0x321C}, {0x3220, 0x3243}, {0x3260, 0x327B},
    {0x327F, 0x32B0}, {0x32C0, 0x32CB}, {0x32D0, 0x32FE}, {0x3300, 0x3376}, {0x337B, 0x33DD},
    {0x33E0, 0x33FE}, {0x3400, 0x4DB5}, {0x4E00, 0x9FA5}, {0xA000, 0xA48C}, {0xA490, 0xA4A1},
    {0xA4A4, 0xA4B3}, {0xA4B5, 0xA4C0}, {0xA4C2, 0xA4C4}, {0xA4C6, 0xA4C6}, {0xAC00, 0xD7A3},
    {0xF900, 0xFA2D}, {0xFE30, 0xFE44}, {0xFE49, 0xFE52}, {0xFE54, 0xFE66}, {0xFE68, 0xFE6B},
    {0xFF01, 0xFF5E}, {0xFFE0, 0xFFE6},
};
constexpr CharacterRange kHalfWidth[] = {
    {0x20A9, 0x20A9}, {0xFF61, 0xFFBE}, {0xFFC2, 0xFFC7}, {0xFFCA, 0xFFCF}, {0xFFD2, 0xFFD7},
    {0xFFDA, 0xFFDC}, {0xFFE8, 0xFFEE},
};
// clang-format on

bool Contains(std::span<const CharacterRange> ranges, char16_t character) {
  // Finds the first range that doesn't end before the character, so only its start is left to
  // check. For 0x300A that is 0x300C to 0x3019, which starts too late.
  const auto range = std::ranges::lower_bound(ranges, character, {}, &CharacterRange::last);
  return range != ranges.end() && range->first <= character;
}

}  // namespace

std::optional<uint32_t> GlyphOfCharacter(KJFontDict& font, char16_t character) try {
  const uint8_t code[] = {uint8_t(character >> 8), uint8_t(character)};
  const uint32_t glyph =
      GetStringDecoder(font, GetPredefinedEncoding(KJEncodingUCS2BigEndian), false)
          ->Decode(code)
          .glyph;
  // The glyph is tested within its component but returned whole.
  return GlyphInComponent(glyph) ? std::optional(glyph) : std::nullopt;
} catch (const StatusError&) {
  return std::nullopt;
}

std::optional<FixedBox> GetCharBBox(KJFontDict& font, char16_t character) try {
  const auto glyph = GlyphOfCharacter(font, character);
  if (!glyph) return std::nullopt;
  const FixedBox box = GetFontInst(font)->GetGlyphBounds(*glyph, Direction::Horizontal);
  // A box of zeros counts as no measure.
  return box != FixedBox{} ? std::optional(box) : std::nullopt;
} catch (const StatusError&) {
  return std::nullopt;
}

std::optional<Fixed> GetCapHeight(KJFontDict& font, Fixed adjustment) {
  if (const Ref<FontProgram> program = GetFontProgram(font)) {
    // The adjustment applies only to a height that the font states, not to one measured from
    // glyphs.
    if (const auto stated = GetOS2TypoMetrics(*program).capHeight)
      return FixedAdd(*stated, adjustment);
  }
  std::optional<Fixed> lowest;
  for (char16_t capital : {u'H', u'O'}) {
    // Tops are negative above the baseline, hence the sign. Tops of -700 for H and -715 for O give
    // 700.
    if (const auto box = GetCharBBox(font, capital))
      lowest = std::min(lowest.value_or(kFixedMax), -(*box)[1]);
  }
  return lowest;
}

std::optional<Fixed> GetCharMeasure(KJFontDict& font, char16_t character) {
  const Ref<FontProgram> program = GetFontProgram(font);
  if (!program || program->VerticalMetrics().Empty()) return std::nullopt;
  const auto glyph = GlyphOfCharacter(font, character);
  if (!glyph) return std::nullopt;
  const int16_t bearing = program->VerticalMetrics().Bearing(program->IndexOfGlyph(*glyph));
  // In thousandths of an em: a bearing of 512 in a font of 2048 units per em gives 250.
  return FloatToFixed(1000.0 * bearing / program->UnitsPerEm());
}

bool HasLargeBoxGlyph(KJFontDict& font) {
  // Widened first, because the lowest Fixed has no positive counterpart. The limit is a tenth of
  // an em, and a font without the measure counts as 0.
  return std::abs(int64_t{GetCharMeasure(font, u'┼').value_or(0)}) >= IntToFixed(100);
}

EastAsianWidths::EastAsianWidths() = default;
EastAsianWidths::~EastAsianWidths() = default;

// Leaves refused_ as it is, so an object that has failed once still returns 0.
void EastAsianWidths::Reset() noexcept { toUnicode_.reset(); }

// Returns kFixedOne for a wide character, half of it for a half-width one and 0 for others. After
// one StatusError, later calls return 0 without trying again.
Fixed EastAsianWidths::operator()(KJFontDict& font, uint32_t glyph) try {
  if (refused_) return 0;
  // Made for the font of the first call and then kept, so Reset must come before a call with
  // another font.
  if (!toUnicode_) toUnicode_ = NewTranslator(font, GetPredefinedEncoding(KJEncodingUCS2BigEndian));
  const CodeRun code = toUnicode_->TranslateGlyph(glyph, 0);
  const char16_t character = Code::Head(code.Bytes()).Value();
  if (Contains(kWide, character)) return kFixedOne;
  return Contains(kHalfWidth, character) ? kFixedOne / 2 : 0;
} catch (const StatusError&) {
  refused_ = true;
  return 0;
}

}  // namespace kerjet
