// Finding a substitute takes the script of the text, since many fonts are made for one script. The
// characters of a text may belong to several: each script is tried, and the font that lacks the
// fewest characters is taken.
#include "text_font.h"

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "glyph_runs.h"

namespace kjhost {
namespace {

// Picks the font for a text: the installed one if the name is found, otherwise the best of the
// substitutes offered for the text's scripts. FindFontForText splits the text once into characters
// that carry both a code and their UTF-8 bytes. ScriptsOf matches the codes against the range
// table to decide which scripts to ask the host for, and MissingCharacters uses the bytes to look
// up glyphs and so score each candidate. Nothing is kept between calls.
struct Range {
  char32_t first, last;
  int32_t script;
};
// Both ends are inclusive, and the order is that in which scripts are tried. Ranges may overlap,
// so one character can name several scripts: 0x111 gives East European Roman, then Vietnamese.
// Kana stand before the ideographs, so a text with both tries Japanese first.
constexpr Range kRanges[] = {{0x100, 0x17F, KJScriptEastEuropeanRoman},
                             {0x102, 0x1B0, KJScriptVietnamese},
                             {0x1EA0, 0x1EF9, KJScriptVietnamese},
                             {0x370, 0x3FF, KJScriptGreek},
                             {0x1F00, 0x1FFF, KJScriptGreek},
                             {0x400, 0x52F, KJScriptCyrillic},
                             {0x530, 0x58F, KJScriptArmenian},
                             {0x590, 0x5FF, KJScriptHebrew},
                             {0x600, 0x6FF, KJScriptArabic},
                             {0x671, 0x6FF, KJScriptExtendedArabic},
                             {0x700, 0x7FF, KJScriptRightToLeft},
                             {0x900, 0x97F, KJScriptDevanagari},
                             {0x980, 0x9FF, KJScriptBengali},
                             {0xA00, 0xA7F, KJScriptGurmukhi},
                             {0xA80, 0xAFF, KJScriptGujarati},
                             {0xB00, 0xB7F, KJScriptOriya},
                             {0xB80, 0xBFF, KJScriptTamil},
                             {0xC00, 0xC7F, KJScriptTelugu},
                             {0xC80, 0xCFF, KJScriptKannada},
                             {0xD00, 0xD7F, KJScriptMalayalam},
                             {0xD80, 0xDFF, KJScriptSinhalese},
                             {0xE00, 0xE7F, KJScriptThai},
                             {0xE80, 0xEFF, KJScriptLaotian},
                             {0xF00, 0xFFF, KJScriptTibetan},
                             {0x1000, 0x109F, KJScriptBurmese},
                             {0x10A0, 0x10FF, KJScriptGeorgian},
                             {0x1100, 0x11FF, KJScriptKorean},
                             {0x1200, 0x139F, KJScriptGeez},
                             {0x1780, 0x17FF, KJScriptKhmer},
                             {0x1800, 0x18AF, KJScriptMongolian},
                             {0x3040, 0x30FF, KJScriptJapanese},
                             {0xAC00, 0xD7A3, KJScriptKorean},
                             // The font's name may tell whose characters they are.
                             {0x3400, 0x9FFF, KJScriptAny},
                             {0x3400, 0x9FFF, KJScriptJapanese},
                             {0x3400, 0x9FFF, KJScriptSimplifiedChinese},
                             {0x3400, 0x9FFF, KJScriptTraditionalChinese}};

struct Character {
  char32_t code;
  // A view into the text given to CharactersOf, which must outlive it.
  std::string_view bytes;
};

// The characters of a UTF-8 text.
std::vector<Character> CharactersOf(std::string_view text) {
  std::vector<Character> characters;
  // Holds bytes, two to a UTF-16 unit with the high one first. The loop walks them in step with
  // the UTF-8 text, so each lead byte with its continuation bytes must match one character here.
  const std::vector<uint8_t> units = Utf16FromUtf8(text);
  for (size_t at = 0, unit = 0; at < text.size();) {
    size_t end = at + 1;
    while (end < text.size() && (text[end] & 0xC0) == 0x80) ++end;
    const auto next = [&] {
      unit += 2;
      return char32_t(units[unit - 2] << 8 | units[unit - 1]);
    };
    char32_t code = next();
    // A high surrogate takes the next unit too: D83D DE00 gives 0x10000 + 0xF400 + 0x200 =
    // 0x1F600.
    if (code >= 0xD800 && code < 0xDC00) code = 0x10000 + ((code & 0x3FF) << 10) + (next() & 0x3FF);
    characters.push_back({code, text.substr(at, end - at)});
    at = end;
  }
  return characters;
}

// The visible characters that the font lacks, each once.
std::vector<Character> MissingCharacters(KJFontDict* font, const std::vector<Character>& text) {
  std::vector<Character> missing;
  for (const Character& character : text) {
    // A font without glyphs for spaces, controls, soft hyphens or direction marks loses nothing
    // that can be seen, so these must not count against it.
    const bool isInvisible = character.code <= ' ' || character.code == 0xAD ||
                             (character.code >= 0x2000 && character.code <= 0x200F) ||
                             (character.code >= 0x2028 && character.code <= 0x206F);
    if (isInvisible || std::ranges::count(missing, character.code, &Character::code)) continue;
    const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, character.bytes);
    if (glyphs.empty() || !glyphs[0].glyph) missing.push_back(character);
  }
  return missing;
}

std::vector<int32_t> ScriptsOf(const std::vector<Character>& text) {
  std::vector<int32_t> scripts;
  for (const auto& [first, last, script] : kRanges) {
    const auto isOfRange = [&](const Character& c) { return c.code >= first && c.code <= last; };
    // Vietnamese, Greek, Korean and Japanese have several ranges; the check keeps the same
    // substitute from being scored twice.
    if (std::ranges::any_of(text, isOfRange) && !std::ranges::count(scripts, script))
      scripts.push_back(script);
  }
  // Roman has no range in the table. Last in the list, it gives plain ASCII text a script to try.
  scripts.push_back(KJScriptRoman);
  return scripts;
}

}  // namespace

KJFontDict* FindFontForText(const FontHost& host, const std::string& name,
                            const std::string& text) {
  const std::vector<Character> characters = CharactersOf(text);
  KJFontDict* font = host.FindInstalledFont(name);
  std::vector<Character> missing;
  // An installed font is kept even if it lacks characters; they are only reported.
  if (font) {
    missing = MissingCharacters(font, characters);
  } else {
    for (const int32_t script : ScriptsOf(characters)) {
      KJFontDict* const other = host.FindSubstitute(name, script);
      if (!other) continue;
      std::vector<Character> lacking = MissingCharacters(other, characters);
      // Only a strictly better font replaces the earlier one: with 3, 3 and 1 missing, the first
      // is held until the third. The test of font lets the first candidate in, as missing is still
      // empty then.
      if (font && lacking.size() >= missing.size()) continue;
      font = other;
      missing = std::move(lacking);
      // No later script can beat a font that lacks nothing.
      if (missing.empty()) break;
    }
    if (!font) throw Failure(name + " not found, and there is no font to use instead");
    host.ReportSubstitute(name, font);
  }
  if (!missing.empty()) {
    std::string list;
    for (const Character& character : missing) list.append(" ").append(character.bytes);
    std::fprintf(stderr, "kjhost: %s has no glyph for%s\n", NameOf(font).c_str(), list.c_str());
  }
  return font;
}

}  // namespace kjhost
