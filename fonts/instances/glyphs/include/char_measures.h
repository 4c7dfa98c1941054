// Measures of a font that are taken from the glyphs of certain characters.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "font_dict.h"
#include "font_measures.h"

namespace kerjet {

// The glyph that shows the character; nothing when the font lacks it.
std::optional<uint32_t> GlyphOfCharacter(KJFontDict& font, char16_t character);

// The box around the character's glyph, in ems. Nothing when the font lacks the character or its
// glyph has no ink.
std::optional<FixedBox> GetCharBBox(KJFontDict& font, char16_t character);

// The cap height in ems, positive: the font's stated one plus `adjustment`, else the lower of the
// tops of H and O.
std::optional<Fixed> GetCapHeight(KJFontDict& font, Fixed adjustment = 0);

// The top side bearing that the vertical metrics state, in thousandths of an em.
std::optional<Fixed> GetCharMeasure(KJFontDict& font, char16_t character);
// Whether the top of the box-drawing cross, which fills the em, is at least 0.1 em from the
// vertical origin.
bool HasLargeBoxGlyph(KJFontDict& font);

class KJTranslator;

// The East Asian widths of one font's glyphs, by the characters that they stand for.
class EastAsianWidths {
 public:
  EastAsianWidths();
  ~EastAsianWidths();

  // 1 for a full-width character, 1/2 for a half-width one, 0 for any other.
  Fixed operator()(KJFontDict& font, uint32_t glyph);
  void Reset() noexcept;  // drops its reference to the font

 private:
  std::unique_ptr<KJTranslator> toUnicode_;
  bool refused_ = false;  // the font's glyphs can't be translated
};

}  // namespace kerjet
