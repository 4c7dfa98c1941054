// How well a font serves a writing script, told by test letters. One script stands for several
// languages: text in any of them needs the first letters, and some languages the others too.
#pragma once

#include <compare>
#include <cstdint>
#include <string_view>

#include "font_dict.h"

namespace kerjet {

struct ScriptLetters {
  const char* language;              // one that is written in the script, as fontconfig calls it
  std::u16string_view common;        // where there are none, any of the others will do
  std::u16string_view special = {};  // that single languages need
  // Letters of single languages that hardly any font has all of. A good font shouldn't be rejected
  // for them, so they only decide between two that are equally good otherwise.
  std::u16string_view rare = {};
};
// The letters of a script; those of Roman for a script out of range.
const ScriptLetters& LettersOfScript(int32_t script);

// How many of a script's letters a font has. The greater count serves text better.
struct LetterCount {
  uint8_t common = 0, special = 0, rare = 0;
  auto operator<=>(const LetterCount&) const = default;
  LetterCount WithoutRare() const { return {common, special}; }
};
LetterCount CountAllLetters(int32_t script);
// Whether this is a bitmap face of the system, which suits few sizes.
bool IsBitmapFont(const KJFontDict& font);
// Reads the font's file only if fontconfig doesn't know its characters. A damaged one has no letters,
// and neither has a font of bitmaps, so that it stands in for no other. Throws std::bad_alloc alone.
LetterCount CountLetters(KJFontDict& font, int32_t script);

// Whether its narrowest and its broadest Latin letter have one width; not for a font without them.
bool HasOneWidth(KJFontDict& font);

// How many characters a font has, of the Basic Multilingual Plane and of the Latin alphabet alone.
struct CharacterCount {
  size_t all = 0, latin = 0;
};
CharacterCount CountCharacters(KJFontDict& font);

}  // namespace kerjet
