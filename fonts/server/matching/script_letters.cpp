#include "script_letters.h"

#include <algorithm>
#include <new>

#include "char_measures.h"
#include "cmap_choice.h"
#include "code_pages.h"
#include "font_program.h"

namespace kerjet {
namespace {

// By script number. The Chinese letters are in no Japanese standard of the usual size, and each is
// written otherwise in the other form of Chinese.
constexpr ScriptLetter kLetters[KJScriptCount] = {
    {u'A', "en"},       // Roman
    {u'あ', "ja"},      // Japanese
    {u'們', "zh-tw"},   // traditional Chinese
    {u'가', "ko"},      // Korean
    {0x0628, "ar"},     // Arabic
    {0x05D0, "he"},     // Hebrew
    {0x03B1, "el"},     // Greek
    {0x0436, "ru"},     // Cyrillic
    {0x05D0, "he"},     // other text from right to left
    {0x0915, "hi"},     // Devanagari
    {0x0A15, "pa"},     // Gurmukhi
    {0x0A95, "gu"},     // Gujarati
    {0x0B15, "or"},     // Oriya
    {0x0995, "bn"},     // Bengali
    {0x0B95, "ta"},     // Tamil
    {0x0C15, "te"},     // Telugu
    {0x0C95, "kn"},     // Kannada
    {0x0D15, "ml"},     // Malayalam
    {0x0D9A, "si"},     // Sinhalese
    {0x1000, "my"},     // Burmese
    {0x1780, "km"},     // Khmer
    {0x0E01, "th"},     // Thai
    {0x0E81, "lo"},     // Laotian
    {0x10D0, "ka"},     // Georgian
    {0x0561, "hy"},     // Armenian
    {u'们', "zh-cn"},   // simplified Chinese
    {0x0F40, "bo"},     // Tibetan
    {0x1820, "mn-cn"},  // Mongolian
    {0x1200, "am"},     // Geez
    {0x0159, "cs"},     // Roman of eastern Europe
    {0x1EA1, "vi"},     // Vietnamese
    {0x0679, "ur"},     // extended Arabic
};

}  // namespace

ScriptLetter LetterOfScript(int32_t script) {
  return kLetters[script >= 0 && script < KJScriptCount ? script : KJScriptRoman];
}

// Fonts of symbols often have a glyph for the code of A, but under another name. The glyph names of
// CJK fonts are mostly numbers.
bool HasLetterOf(KJFontDict& font, int32_t script) try {
  const char16_t letter = LetterOfScript(script).letter;
  const bool tellsNames = letter == u'A' && !IsCJKScript(font.script);
  const Ref<FontProgram> program = tellsNames ? GetFontProgram(font) : nullptr;
  const Vector<std::string_view> names =
      program ? program->GlyphNames() : Vector<std::string_view>();
  const auto isA = [](std::string_view name) { return name == "A" || name == "uni0041"; };
  return names.empty() ? GetCharBBox(font, letter).has_value() : std::ranges::any_of(names, isA);
} catch (const std::bad_alloc&) {
  throw;
} catch (const std::exception&) {
  return false;
}

// The segments of a subtable may have a few codes without a glyph. A font without a subtable has
// about as many characters as glyphs.
CharacterCount CountCharacters(KJFontDict& font) try {
  constexpr int kLatinEnd = 0x250;
  CharacterCount count;
  if (const auto subtable = CopyUnicodeSubtable(font)) {
    for (const CmapSubtable::Segment& run : subtable->Segments()) {
      count.all += run.last - run.first + 1;
      count.latin += std::max(std::min<int>(run.last + 1, kLatinEnd) - run.first, 0);
    }
  }
  if (count.all == 0) {
    count.all = font.GetInt(key::numglyphs).value_or(0);
    count.latin = std::min<size_t>(count.all, kLatinEnd);
  }
  return count;
} catch (const std::bad_alloc&) {
  throw;
} catch (const std::exception&) {
  return {};
}

}  // namespace kerjet
