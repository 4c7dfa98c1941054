#include "script_letters.h"

#include <algorithm>
#include <new>

#include "char_measures.h"
#include "cmap_choice.h"
#include "code_pages.h"
#include "font_instance_cache.h"
#include "font_program.h"
#include "glyph_names.h"
#include "installed_fonts_handler.h"
#include "logical_font.h"

namespace kerjet {
namespace {

// East Asian text contains Latin letters and digits, which a few East Asian fonts lack.
constexpr std::u16string_view kLatinInside = u"A0";

// The test letters by script number. Combining marks are written as numbers.
// clang-format off
constexpr ScriptLetters kLetters[KJScriptCount] = {
    {"en", u"A", u"azäöüßéèêçàñåæøœ"},  // Roman
    {"ja", u"あア日本語込", u"", kLatinInside},  // Japanese
    {"zh-tw", u"這們書漢", u"妳嗎說", kLatinInside},  // traditional Chinese
    {"ko", u"가한글힘", u"", kLatinInside},  // Korean
    {"ar", u"\u0627\u0628\u0629\u0649\u0621\u0623\u0624\u0626\u064A"},  // Arabic
    {"he", u"\u05D0\u05D1\u05D2\u05DA\u05DD\u05DF\u05E3\u05E5"},  // Hebrew
    {"el", u"αςάέήίόύώϊ"},  // Greek
    {"ru", u"абжя", u"ёъыэіїєўђјљњћџѓќѕ"},  // Cyrillic
    {"dv", u"",  // other text from right to left
     u"\u0780\u0781\u0782\u0783\u0784\u07A6\u07A7\u07A8"  // Thaana
     u"\u0710\u0712\u07CA\u07CB"},  // Syriac and N'Ko
    {"hi", u"कखह\u093E\u093F\u094D\u0902", u"\u093C\u0901\u0945ळ"},  // Devanagari
    {"pa", u"ਕਖਹ\u0A3E\u0A3F\u0A4D\u0A70\u0A71"},  // Gurmukhi
    {"gu", u"કખહ\u0ABE\u0ABF\u0ACD\u0A82"},  // Gujarati
    {"or", u"କଖହ\u0B3E\u0B3F\u0B4D\u0B02"},  // Oriya
    {"bn", u"কখহ\u09BE\u09BF\u09CD\u0982", u"\u0981ৎৰৱ"},  // Bengali
    {"ta", u"கஙசஜஞஸஹ\u0BBE\u0BCD"},  // Tamil
    {"te", u"కఖగఱ\u0C3E\u0C4D\u0C02"},  // Telugu
    {"kn", u"ಕಖಗ\u0CBE\u0CCD\u0C82"},  // Kannada
    {"ml", u"കഖഗ\u0D3E\u0D4D\u0D02", u"ൺൻർൽൾ"},  // Malayalam
    {"si", u"කඛග\u0DCF\u0DCA\u0D82"},  // Sinhalese
    {"my", u"ကခဿ\u103B\u103C\u103D\u103E\u1037"},  // Burmese
    {"km", u"កខឡ\u17BB\u17C6\u17D2"},  // Khmer
    {"th", u"กขฎฬา\u0E34\u0E48\u0E49\u0E4C"},  // Thai
    {"lo", u"ກຂຽໜ\u0EC8\u0EC9ໄ"},  // Laotian
    {"ka", u"აბგჯჰ"},  // Georgian
    {"hy", u"աբգօֆև"},  // Armenian
    {"zh-cn", u"这们书汉", u"", kLatinInside},  // simplified Chinese
    {"bo", u"ཀཁག་\u0F72\u0FB1"},  // Tibetan
    {"mn-cn", u"ᠠᠡᠢ"},  // Mongolian
    {"am", u"ሀለሐጸፈ።"},  // Geez
    {"cs", u"ąćčęěłńőřšśťůűźżž", u"ăđğşı"},  // Roman of eastern Europe
    {"vi", u"ăđơưạảấẩểịồủỹ"},  // Vietnamese
    {"ur", u"\u0627\u0628\u067E\u0686\u0698\u06AF\u06A9\u06CC", u"",  // extended Arabic
     u"\u0679\u0688\u0691\u06BA\u06BE\u06C1\u06D2"  // Urdu
     u"\u067C\u0689\u0693\u0696\u069A\u06BC\u06CD\u06D0"  // Pashto
     u"\u06A4\u06C6\u06D5"},  // Kurdish
};
// clang-format on

// Fonts of symbols often have a glyph for the code of A, but under another name. The glyph names of
// CJK fonts are mostly numbers. Those of some others are too, as "NameMe.1941", which tells nothing; but
// dingbats are called "a10".
bool IsNamedA(KJFontDict& font) {
  const Ref<FontProgram> program = IsCJKScript(font.script) ? nullptr : GetFontProgram(font);
  const Vector<std::string_view> names =
      program ? program->GlyphNames() : Vector<std::string_view>();
  const auto isA = [](std::string_view name) { return name == "A" || name == "uni0041"; };
  if (names.empty() || std::ranges::any_of(names, isA)) return true;
  const std::optional<uint32_t> glyph = GlyphOfCharacter(font, u'A');
  const std::string_view name = glyph && *glyph < names.size() ? names[*glyph] : "";
  constexpr size_t kLongestOfDingbats = 4;
  const bool isNumber =
      name.size() > kLongestOfDingbats && name.back() >= '0' && name.back() <= '9';
  const char16_t told = GlyphNameToUnicode(name);
  return told == u'A' || (isNumber && told == 0);
}

}  // namespace

const ScriptLetters& LettersOfScript(int32_t script) {
  return kLetters[script >= 0 && script < KJScriptCount ? script : KJScriptRoman];
}

LetterCount CountAllLetters(int32_t script) {
  const auto& [language, common, special, rare] = LettersOfScript(script);
  return {uint8_t(std::max<size_t>(common.size(), 1)), uint8_t(special.size()),
          uint8_t(rare.size())};
}

bool IsBitmapFont(const KJFontDict& font) {
  const std::optional<KJLogFont>& face = font.fontRecord.logFont;
  return font.technology() == Technology::System && face && face->outPrecision != kOutlinesOnly;
}

LetterCount CountLetters(KJFontDict& font, int32_t script) try {
  if (IsBitmapFont(font)) return {};
  const ScriptLetters& letters = LettersOfScript(script);
  // Else the file would be tried for each letter.
  if (!CountInInstalledFont(font, letters.common) && IsOutOfReach(font.fontRecord)) return {};
  const auto count = [&](std::u16string_view group) {
    const auto isDrawn = [&](char16_t letter) { return GetCharBBox(font, letter).has_value(); };
    const std::optional<size_t> known = CountInInstalledFont(font, group);
    return uint8_t(known ? *known : std::ranges::count_if(group, isDrawn));
  };
  LetterCount found = {count(letters.common), count(letters.special), count(letters.rare)};
  if (letters.common.empty()) found.common = found.special > 0;
  const bool mayBeSymbols = &letters == &kLetters[KJScriptRoman] && found.common > 0 &&
                            found.special < letters.special.size();
  return mayBeSymbols && !IsNamedA(font) ? LetterCount() : found;
} catch (const std::bad_alloc&) {
  throw;
} catch (const std::exception&) {
  return {};
}

bool HasOneWidth(KJFontDict& font) try {
  const auto narrow = GlyphOfCharacter(font, u'i'), broad = GlyphOfCharacter(font, u'M');
  if (!narrow || !broad) return false;
  const Locked<FontInstanceCache> instance = GetFontInst(font);
  const auto advance = [&](uint32_t glyph) {
    return instance->GetGlyphMetrics(glyph, Direction::Horizontal).advance.x;
  };
  return advance(*narrow) == advance(*broad);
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
