// Which fonts may show text of a writing script. A font is never judged by one letter, nor for
// lacking some: it will do unless another that the text could use has more.
#pragma once

#include <array>
#include <optional>

#include "script_letters.h"

namespace kerjet {

class FontLetters {
 public:
  // For a font that the text asks for by name: whether none has more of the letters that all
  // languages of the script need. Fonts of symbols and those that come with a document may show any
  // text.
  bool CanShow(KJFontContext* context, KJFontDict& font, int32_t script);
  // For a stand-in: whether it has some letters and none has more, those of single languages
  // included.
  bool ShowsMost(KJFontContext* context, KJFontDict& font, int32_t script);
  // The same with the letters of languages for which few fonts are made.
  bool ShowsMostWithRare(KJFontContext* context, KJFontDict& font, int32_t script);
  uint8_t CountRare(KJFontDict& font, int32_t script) { return CountOf(font, script).rare; }
  // Whether it has no fewer of them than the other font.
  bool ShowsAsMuch(KJFontDict& font, KJFontDict& other, int32_t script) {
    return CountOf(font, script) >= CountOf(other, script);
  }
  // Whether it has no letters but Greek ones, as in formulas.
  bool IsOfSymbols(KJFontDict& font);
  // Whether it is a typewriter font, as its Latin letters tell.
  bool IsFixedPitch(KJFontDict& font);

  void Forget(const KJFontDict& font) noexcept {
    counts_.erase(&font);
    areFixedPitch_.erase(&font);
  }
  void FontsChanged() noexcept { most_.clear(); }

 private:
  template <typename T>
  using OfScripts = std::array<std::optional<T>, KJScriptCount>;

  LetterCount CountOf(KJFontDict& font, int32_t script);
  LetterCount MostOf(KJFontContext* context, int32_t script);

  HashMap<const KJFontDict*, OfScripts<LetterCount>> counts_;
  HashMap<const KJFontDict*, bool> areFixedPitch_;
  HashMap<const KJFontContext*, OfScripts<LetterCount>> most_;  // that any font of the context has
};

}  // namespace kerjet
