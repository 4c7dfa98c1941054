// How a font keeps the font list and its index of names up to date.
#pragma once

#include "font_dict.h"

namespace kerjet {

void EnterFontList(KJFontDict& font) noexcept;
void LeaveFontList(KJFontDict& font) noexcept;
// Call it while the font still has its old name. The empty name is not indexed and never throws.
void MoveInNameIndex(KJFontDict& font, Atom newName);

}  // namespace kerjet
