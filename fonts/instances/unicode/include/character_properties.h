// Properties of UTF-16 units: the general category and, for private-use units, the hint by which
// Macintosh mapping files tie several characters into one.
#pragma once

#include <cstdint>

#include "byte_trie.h"

namespace kerjet {

// The general categories, as far as the engine tells them apart.
enum class CharacterCategory : uint8_t {
  Other,  // also units that the data doesn't list
  CasedLetter,
  OtherLetter,
  Mark,
  Space,
  LineOrParagraphSeparator,
  Dash,
  MathSymbol,
  Control,
  Format,
  Surrogate,
  PrivateUse,
};

enum class CorporateHint : uint8_t { None, VariantTag, GroupOf2, GroupOf3, GroupOf4 };

class UnicodePropertyTable {
 public:
  // Reads the data files. If one is missing, the table has only the properties from the files
  // before it.
  UnicodePropertyTable();

  CharacterCategory GetCharacterCategory(char16_t unit) const { return categories_.Find16(unit); }
  CorporateHint GetCorporateHint(char16_t unit) const { return hints_.Find16(unit); }

 private:
  bool ReadCategories();
  void ReadCorporateHints();

  ByteTrie<CharacterCategory> categories_;
  ByteTrie<CorporateHint> hints_;
};

// The engine's one table, built on first use and kept until the library ends. Null when memory ran
// out; the next call tries again.
const UnicodePropertyTable* GetUnicodePropertyTable();
void DeleteUnicodePropertyTable();

// Among several Unicode values of one glyph, the one with the highest weight is the natural one.
int GetUnicodePreference(char16_t unit);
// False for controls, format characters, line and paragraph separators and soft hyphens.
bool IsVisibleCharacter(char16_t unit);

constexpr bool IsPrivateUse(char16_t unit) { return unit >= 0xE000 && unit <= 0xF8FF; }

// Default ignorable characters: joiners, direction marks, variant selectors, soft hyphens and the like,
// which affect their neighbours and are invisible themselves.
constexpr bool IsDefaultIgnorable(char32_t character) {
  const auto isWithin = [&](char32_t first, char32_t last) {
    return character >= first && character <= last;
  };
  if (character < 0x2000) {
    return character == 0x00AD || character == 0x034F || character == 0x061C ||
           isWithin(0x17B4, 0x17B5) || isWithin(0x180B, 0x180F);
  }
  return isWithin(0x200B, 0x200F) || isWithin(0x202A, 0x202E) || isWithin(0x2060, 0x206F) ||
         isWithin(0xFE00, 0xFE0F) || character == 0xFEFF || isWithin(0xFFF0, 0xFFF8) ||
         isWithin(0x1D173, 0x1D17A) || isWithin(0xE0000, 0xE0FFF);
}

}  // namespace kerjet
