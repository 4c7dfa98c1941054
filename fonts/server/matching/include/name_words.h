// Guesses the script and the design of a missing font from the words in its name.
#pragma once

#include <cstdint>
#include <string_view>

#include "engine_memory.h"

namespace kerjet {

// The name in lower case, without blanks, hyphens and commas.
String PlainLetters(std::string_view name);
void AppendPlainLetters(String& letters, std::string_view name);
// Whether these are the name's plain letters.
bool IsSpeltWith(std::string_view name, std::string_view letters);
// Whether a word begins there: with a capital, or behind something that is no letter. It ends before
// anything but a small letter.
bool BeginsWord(std::string_view name, size_t at);
// The length of the whole words that begin the name and are spelt with these plain letters: 11 of
// "Courier New-Bold" for "couriernew". 0 when the name begins otherwise.
size_t LengthOfFirstWords(std::string_view name, std::string_view letters);

// Takes the first word off a list of words with one blank between two.
std::string_view TakeWord(std::string_view& words);

// The script that a font such as "MS-Gothic", "AdobeHebrew-Bold" or "Mangal" is made for; Roman for a
// name that tells none.
int32_t ScriptOfNameWords(std::string_view name);
// The design that the name of an East Asian font tells: "MS-Mincho" has serifs on its strokes, and
// all its Latin letters are half as wide as an ideograph.
struct EastAsianDesign {
  bool hasSerifs = false, isFixed = false;
};
EastAsianDesign ReadEastAsianDesign(std::string_view name);

// Whether a font for another alphabet than Latin is drawn like the letters of books, as "Sample Naskh",
// which suit a missing font with serifs.
bool IsOfBookHand(std::string_view name);
// Whether the name tells an ornate hand, as "Sample Nastaliq", which only text that asks for it
// should have.
bool IsOfOrnateHand(std::string_view name);

// A well-known font of the design that the words tell, as that without serifs for "SampleSans-Bold";
// empty when they tell none.
std::string_view FontOfDesignWords(std::string_view name);

}  // namespace kerjet
