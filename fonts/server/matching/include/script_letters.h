// Whether a font can show text of a writing script: asked of one common letter, which fonts of
// other scripts lack.
#pragma once

#include <cstddef>

#include "font_dict.h"

namespace kerjet {

struct ScriptLetter {
  char16_t letter;
  const char* language;  // one that is written in the script, as fontconfig calls it
};

// Of Roman for a script out of range.
ScriptLetter LetterOfScript(int32_t script);

// Loads the font; a damaged one has no letters. Throws std::bad_alloc alone.
bool HasLetterOf(KJFontDict& font, int32_t script);

// How many characters a font has, of the Basic Multilingual Plane and of the Latin alphabet alone.
struct CharacterCount {
  size_t all = 0, latin = 0;
};
CharacterCount CountCharacters(KJFontDict& font);

}  // namespace kerjet
