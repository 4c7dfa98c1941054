/*
 * Judges whether a font can show the text of a script by comparing its letters with the full set
 * and with the best count among the usable fonts visible in a context. The counts per font, the
 * best counts per context and the test for fixed pitch are kept once found, since each may need
 * fonts to be read.
 */
#include "font_letters.h"

#include <algorithm>

#include "font_list.h"
#include "genuine_fonts.h"

namespace kerjet {
namespace {

// Scripts index the kept counts, so a number out of range is counted as Roman.
int32_t KnownScript(int32_t script) {
  return script >= 0 && script < KJScriptCount ? script : KJScriptRoman;
}

}  // namespace

// The others needn't be counted for a font that has all letters.
bool FontLetters::CanShow(KJFontContext* context, KJFontDict& font, int32_t script) {
  if (script == KJScriptAny || IsEmbedded(font)) return true;
  const uint8_t count = CountOf(font, script).common;
  return count == CountAllLetters(script).common || count >= MostOf(context, script).common ||
         IsOfSymbols(font);
}

bool FontLetters::ShowsMost(KJFontContext* context, KJFontDict& font, int32_t script) {
  const LetterCount count = CountOf(font, script).WithoutRare();
  // An empty count fails even where no visible font has letters of the script, when the best count
  // is empty as well.
  return count == CountAllLetters(script).WithoutRare() ||
         (count != LetterCount() && count >= MostOf(context, script).WithoutRare());
}

bool FontLetters::ShowsMostWithRare(KJFontContext* context, KJFontDict& font, int32_t script) {
  return ShowsMost(context, font, script) &&
         CountOf(font, script).rare >= MostOf(context, script).rare;
}

bool FontLetters::IsOfSymbols(KJFontDict& font) {
  // Greek letters are allowed, since fonts of symbols often have them. A font without any counted
  // letters passes as well.
  for (int32_t script = 0; script < KJScriptCount; ++script)
    if (script != KJScriptGreek && CountOf(font, script) != LetterCount()) return false;
  return true;
}

bool FontLetters::IsFixedPitch(KJFontDict& font) {
  if (const auto known = areFixedPitch_.find(&font); known != areFixedPitch_.end())
    return known->second;
  const bool isFixedPitch = HasOneWidth(font);
  areFixedPitch_[&font] = isFixedPitch;
  return isFixedPitch;
}

// Reading a font may make the engine forget it, so its entry is looked up again.
LetterCount FontLetters::CountOf(KJFontDict& font, int32_t script) {
  script = KnownScript(script);
  if (const auto& known = counts_[&font][script]) return *known;
  const LetterCount count = CountLetters(font, script);
  counts_[&font][script] = count;
  return count;
}

// Mostly the first few fonts tell, and the installed ones needn't be read.
LetterCount FontLetters::MostOf(KJFontContext* context, int32_t script) {
  script = KnownScript(script);
  // Done before the lookup, so that a null context shares the entry of the system context.
  context = ContextOrSystem(context);
  if (const auto& known = most_[context][script]) return *known;
  const LetterCount all = CountAllLetters(script);
  LetterCount most;
  for (const bool isInstalled : {true, false}) {
    for (KJFontDict& font : AllFonts()) {
      if (most == all) break;
      if ((font.fontRecord.handler == HandlerId::Installed) == isInstalled &&
          IsVisibleIn(font.context, context) && IsUsableBaseFont(font))
        most = std::max(most, CountOf(font, script));
    }
  }
  most_[context][script] = most;
  return most;
}

}  // namespace kerjet
