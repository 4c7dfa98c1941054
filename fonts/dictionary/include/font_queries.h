// Small questions about a font that several rooms ask.
#pragma once

#include <cstdint>
#include <optional>

#include "font_dict.h"

namespace kerjet {

bool IsSymbolFamily(KJFontDict& font);    // also a faux font on such a base
bool IsDingbatsFamily(KJFontDict& font);  // by its name, or by the names "a1" to "a206"
bool IsDynaFontWinName(const KJFontDict& font);

// The flags with which the font's "codepages" list the code page; nothing when they don't.
std::optional<int32_t> HasCodePage(KJFontDict& font, int32_t codePage);
bool UsesSymbolCharSet(KJFontDict& font);

enum class FontTrait {
  SystemFace = 0,
  WithoutOutlines = 1,  // a system face that has only bitmaps, or a stand-in on one
  SyntheticBold = 2,
};
// A rearranged font has a trait when one of its components has.
bool FontQuery(KJFontDict& font, FontTrait trait);

inline bool BitmapFontHasOutlines(const KJFontDict& font) {
  return font.technology() == Technology::System && font.fontRecord.hasOutlines;
}

// Whether this is a faux font over a real base: not a stand-in, and not on one of the two
// substitute masters.
bool HasRealFauxBaseFont(KJFontDict& font);

}  // namespace kerjet
