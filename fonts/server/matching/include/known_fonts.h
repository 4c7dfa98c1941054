// All that the search for substitutes knows about fonts: their names, letters and designs, and the
// default font of each script.
#pragma once

#include <array>
#include <optional>

#include "default_fonts.h"
#include "name_index.h"
#include "panose_database.h"
#include "script_letters.h"

namespace kerjet {

// Whether the font's names tell a hand that only text which asks for it should have.
bool IsOrnate(const KJFontDict& font);

class KnownFonts {
 public:
  // Which fonts may show text of a writing script. A font is never judged by one letter, nor for
  // lacking some: it will do unless another that the text could use has more.

  // For a font that the text asks for by name: whether none has more of the letters that all
  // languages of the script need. Fonts of symbols and those that come with a document may show any
  // text.
  bool CanShow(KJFontContext* context, KJFontDict& font, int32_t script);
  // For a stand-in: whether it has some letters and none has more, those of single languages
  // included.
  bool ShowsMost(KJFontContext* context, KJFontDict& font, int32_t script);
  // The same with the letters of languages for which few fonts are made.
  bool ShowsMostWithRare(KJFontContext* context, KJFontDict& font, int32_t script);
  bool HasMostRare(KJFontContext* context, KJFontDict& font, int32_t script);
  uint8_t CountRare(KJFontDict& font, int32_t script) { return CountOf(font, script).rare; }
  // Whether it has no fewer of them than the other font.
  bool ShowsAsMuch(KJFontDict& font, KJFontDict& other, int32_t script) {
    return CountOf(font, script) >= CountOf(other, script);
  }
  // Whether it has no letters but Greek ones, as in formulas.
  bool IsOfSymbols(KJFontDict& font);
  // Whether it is a typewriter font, as its Latin letters tell.
  bool IsFixedPitch(KJFontDict& font);

  // As in script_letters.h.
  CharacterCount CharactersOf(KJFontDict& font);

  // From the font, or from the database if the font doesn't tell; only a valid one.
  std::optional<Panose> PanoseOf(KJFontDict& font);
  const PanoseDatabase& Database();  // read on first use

  // Its file may tell something else from now on.
  void Forget(const KJFontDict& font) noexcept { facts_.erase(&font); }
  void FontsChanged() noexcept { most_.clear(); }

  NameIndex names;
  DefaultFonts defaults{*this};
  PanoseMatcherState matcher;

 private:
  template <typename T>
  using OfScripts = std::array<std::optional<T>, KJScriptCount>;

  // What needn't be read from a font's file again.
  struct Facts {
    OfScripts<LetterCount> letters;
    std::optional<bool> isFixedPitch;
    std::optional<CharacterCount> characters;
    bool hasNoPanose = false;
  };

  LetterCount CountOf(KJFontDict& font, int32_t script);
  LetterCount MostOf(KJFontContext* context, int32_t script);

  HashMap<const KJFontDict*, Facts> facts_;
  HashMap<const KJFontContext*, OfScripts<LetterCount>> most_;  // that any font of the context has
  bool missesLetters_ = false;  // a font's file couldn't be opened, so most_ may be too low
  std::optional<PanoseDatabase> database_;
};

}  // namespace kerjet
