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

// Whether the font's names tell an ornate hand, which only text that asks for it should have.
bool IsOrnate(const KJFontDict& font);

class KnownFonts {
 public:
  // The next functions tell which fonts may show text of a writing script. A font isn't rejected
  // for lacking some letters, unless another font that the text could use has more of them.

  // For a font that the text asks for by name: whether no other font has more of the letters that
  // all languages of the script need. Fonts of symbols and those that come with a document may show
  // any text.
  bool CanShow(KJFontContext* context, KJFontDict& font, int32_t script);
  // For a stand-in: whether it has some letters and no other font has more, those of single
  // languages included.
  bool ShowsMost(KJFontContext* context, KJFontDict& font, int32_t script);
  // The same with the rare letters: those of languages for which few fonts are made.
  bool ShowsMostWithRare(KJFontContext* context, KJFontDict& font, int32_t script);
  bool HasMostRare(KJFontContext* context, KJFontDict& font, int32_t script);
  uint8_t CountRare(KJFontDict& font, int32_t script) { return CountOf(font, script).rare; }
  // Whether the font has no fewer letters of the script than the other one.
  bool ShowsAsMuch(KJFontDict& font, KJFontDict& other, int32_t script) {
    return CountOf(font, script) >= CountOf(other, script);
  }
  // Whether this is a font of symbols: it has no letters, or only Greek ones, as for formulas.
  bool IsOfSymbols(KJFontDict& font);
  // Whether this is a typewriter font: its Latin letters have one width.
  bool IsFixedPitch(KJFontDict& font);

  // The result of CountCharacters (script_letters.h), cached.
  CharacterCount CharactersOf(KJFontDict& font);

  // The font's own PANOSE number if that is valid and tells its design, else that of the database.
  std::optional<Panose> PanoseOf(KJFontDict& font);
  const PanoseDatabase& Database();  // read on first use

  // Drops what is cached about the font, whose file may have changed.
  void Forget(const KJFontDict& font) noexcept { facts_.erase(&font); }
  void FontsChanged() noexcept { most_.clear(); }

  NameIndex names;
  DefaultFonts defaults{*this};
  PanoseMatcherState matcher;

 private:
  template <typename T>
  using OfScripts = std::array<std::optional<T>, KJScriptCount>;

  // Cached data of a font, to read its file only once.
  struct Facts {
    OfScripts<LetterCount> letters;
    std::optional<bool> isFixedPitch;
    std::optional<CharacterCount> characters;
    bool hasNoPanose = false;
  };

  LetterCount CountOf(KJFontDict& font, int32_t script);
  LetterCount MostOf(KJFontContext* context, int32_t script);

  HashMap<const KJFontDict*, Facts> facts_;
  HashMap<const KJFontContext*, OfScripts<LetterCount>> most_;  // the most that one font has
  std::optional<PanoseDatabase> database_;
};

}  // namespace kerjet
