// Fixed knowledge about CJK codes: lead bytes, vertical forms, and the private-use values of the
// glyphs that Unicode lacks.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "code.h"

namespace kerjet {

// The first code of a text in the Windows code page of a script.
Code CutCode(int32_t script, CodeBytes text);

// The code of the vertical form in the script's Macintosh encoding; the code itself without one.
Code VerticalVariant(int32_t script, Code code);
// The character that Unicode has for a sign's vertical form; 0 when there is none.
char16_t VerticalFormCharacter(char16_t value);
// The sign of which this character is the vertical form; 0 when it is none.
char16_t CharacterOfVerticalForm(char16_t value);
// The Shift-JIS code of which this is the vertical form; empty when it is none.
Code HorizontalShiftJISCode(Code code);

// The sign that takes the backslash's place in Japanese and Korean fonts; else 0.
char16_t CurrencySignOf(int32_t script);

// The character whose glyph Japanese fonts show for `value`: another one for the en space and the
// vertical ellipsis, else `value` itself.
char16_t JapaneseSubstitute(char16_t value);

// Conversion between CIDs and the private-use values from U+F000 that stand for them; 0 when there
// is none.
uint16_t CIDOfPrivateUse(int32_t script, char16_t value);
char16_t PrivateUseOfCID(int32_t script, uint32_t cid);

// Whether the CMap is that of a common code page, in which printable ASCII codes stand for
// themselves.
bool IsCodePageCMap(std::string_view name);

// The code page that a CMap's codes belong to, also where they are only a part of it.
std::optional<int32_t> CodePageOfCMap(std::string_view name);

// The system's name of a CMap's character set, where that is no code page and has characters that
// the CMap's collection lacks; else null.
const char* SystemCharacterSetOfCMap(std::string_view name);

}  // namespace kerjet
