#include "known_fonts.h"

#include <algorithm>

#include "code_pages.h"
#include "font_list.h"
#include "font_program.h"
#include "genuine_fonts.h"
#include "name_words.h"

namespace kerjet {
namespace {

int32_t KnownScript(int32_t script) {
  return script >= 0 && script < KJScriptCount ? script : KJScriptRoman;
}

// Returns the fact in `slot`, or else reads it, and stores it there if all files could be opened.
// Reading a font may make the engine forget it, so `slot` is a function that looks it up again.
template <typename Slot, typename Read>
auto Cached(Slot slot, Read read) {
  if (const auto& known = slot()) return *known;
  const size_t failures = FailedOpens();
  const auto result = read();
  if (FailedOpens() == failures) slot() = result;
  return result;
}

}  // namespace

bool IsOrnate(const KJFontDict& font) {
  return IsOfOrnateHand(font.FontName().view()) || IsOfOrnateHand(font.familyName.view());
}

// Other fonts are counted only if this one lacks letters.
bool KnownFonts::CanShow(KJFontContext* context, KJFontDict& font, int32_t script) {
  if (script == KJScriptAny || IsEmbedded(font)) return true;
  if (IsBitmapFont(font) && script == KJScriptRoman) return true;  // all that bitmap faces have
  const uint8_t count = CountOf(font, script).common;
  return count == CountAllLetters(script).common || count >= MostOf(context, script).common ||
         IsOfSymbols(font);
}

bool KnownFonts::ShowsMost(KJFontContext* context, KJFontDict& font, int32_t script) {
  const LetterCount count = CountOf(font, script).WithoutRare();
  return count == CountAllLetters(script).WithoutRare() ||
         (count != LetterCount() && count >= MostOf(context, script).WithoutRare());
}

bool KnownFonts::ShowsMostWithRare(KJFontContext* context, KJFontDict& font, int32_t script) {
  return ShowsMost(context, font, script) && HasMostRare(context, font, script);
}

bool KnownFonts::HasMostRare(KJFontContext* context, KJFontDict& font, int32_t script) {
  const uint8_t all = CountAllLetters(script).rare;
  if (all == 0) return true;
  const uint8_t count = CountOf(font, script).rare;
  return count == all || count >= MostOf(context, script).rare;
}

bool KnownFonts::IsOfSymbols(KJFontDict& font) {
  if (IsBitmapFont(font)) return false;
  for (int32_t script = 0; script < KJScriptCount; ++script) {
    const LetterCount count = CountOf(font, script);
    // Fonts of symbols may have the rare letters of East Asian scripts, which are Latin ones.
    const bool hasLetters = (IsCJKScript(script) ? count.WithoutRare() : count) != LetterCount();
    if (hasLetters && script != KJScriptGreek) return false;
  }
  const Ref<FontProgram> program = GetFontProgram(font);
  return !program || program->HasOutlines();
}

bool KnownFonts::IsFixedPitch(KJFontDict& font) {
  return Cached(
      [&]() -> auto& { return facts_[&font].isFixedPitch; }, [&] { return HasOneWidth(font); });
}

CharacterCount KnownFonts::CharactersOf(KJFontDict& font) {
  return Cached(
      [&]() -> auto& { return facts_[&font].characters; }, [&] { return CountCharacters(font); });
}

std::optional<Panose> KnownFonts::PanoseOf(KJFontDict& font) {
  Ref<DictVal> value = font.GetDictVal(key::PANOSE, false);
  if (!value && !facts_[&font].hasNoPanose) {
    const size_t failures = FailedOpens();
    value = font.GetDictVal(key::PANOSE);
    if (!value && FailedOpens() == failures) facts_[&font].hasNoPanose = true;
  }
  if (value && value->GetDataLength() == sizeof(Panose)) {
    const Panose panose = CopyPanose(value->As<uint8_t>().data());
    if (IsValidPanose(panose) && TellsDesign(panose)) return panose;
  }
  const std::optional<Panose> known = Database().LookupPanoseByName(font.FontName().view());
  return known && IsValidPanose(*known) ? known : std::nullopt;
}

const PanoseDatabase& KnownFonts::Database() {
  static const PanoseDatabase kNone;
  if (!database_) database_ = PanoseDatabase::OfSharedFolders();
  return database_ ? *database_ : kNone;
}

LetterCount KnownFonts::CountOf(KJFontDict& font, int32_t script) {
  script = KnownScript(script);
  return Cached(
      [&]() -> auto& { return facts_[&font].letters[script]; },
      [&] { return CountLetters(font, script); });
}

// The loops end at the first font that has all letters. Installed fonts come first, since
// fontconfig tells their characters without reading the files.
LetterCount KnownFonts::MostOf(KJFontContext* context, int32_t script) {
  script = KnownScript(script);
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
