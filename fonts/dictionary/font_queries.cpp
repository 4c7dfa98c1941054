/*
 * Answers questions about a font from its name, flags, technology and dictionary values, without
 * changing its fields directly. Some queries look past the font itself: a faux font is judged by
 * its base, and FontQuery includes the components. Dictionary lookups may compute a missing value
 * on the way.
 */
#include "font_queries.h"

#include <algorithm>
#include <string_view>

#include "engine_observer.h"

namespace kerjet {
namespace {

constexpr int32_t kWindowsSymbol = 99999, kMacintoshSymbol = -999;

// The bold flag counts for fonts of any technology, the other traits for system fonts alone. The
// last case asks whether outlines are missing, and if the font has a shadow, the shadow's record
// decides.
bool HasOwnTrait(KJFontDict& font, FontTrait trait) {
  if (trait == FontTrait::SyntheticBold) return font.Has(kFontSyntheticBold);
  if (font.technology() != Technology::System) return false;
  if (trait == FontTrait::SystemFace) return true;
  const KJFontDict* shadow = shadowFonts ? shadowFonts->FindShadow(font) : nullptr;
  return !(shadow ? *shadow : font).fontRecord.hasOutlines;
}

}  // namespace

bool IsSymbolFamily(KJFontDict& font) {
  const KJFontDict* base = font.fauxHandler ? font.GetFauxBaseFont() : nullptr;
  const std::string_view name = (base ? *base : font).FontName().view();
  return name == "Symbol" || name == "SymbolMT";
}

bool IsDingbatsFamily(KJFontDict& font) {
  // The name is checked first, which spares making the list of glyph names.
  if (font.FontName().view() == "ZapfDingbats") return true;
  if (font.technology() != Technology::Type1) return false;
  // Other fonts, too, name their glyphs "a1", "a2" and so on, but don't end at "a206", the last of
  // the dingbats.
  const Ref<AtomArrayObj> names = font.Get<AtomArrayObj>(key::charstringnames);
  const auto has = [&](std::string_view name) {
    return std::ranges::count(names->items, name, &Atom::view);
  };
  // The null check must come first, as the lambda dereferences the list.
  return names && has("a1") && has("a206") && !has("a207");
}

bool IsDynaFontWinName(const KJFontDict& font) {
  constexpr std::string_view kNames[] = {"DFGyoSho-Lt-WIN-RKSJ-H", "DFKaiSho-Md-WIN-RKSJ-H",
                                         "DFLeiSho-SB-WIN-RKSJ-H", "DFPOP1-SB-WIN-RKSJ-H",
                                         "DFMaruGothic-Lt-WIN-RKSJ-H"};
  return std::ranges::count(kNames, font.FontName().view());
}

std::optional<int32_t> HasCodePage(KJFontDict& font, int32_t codePage) {
  // A count, then for each code page: its number, two words that name a cmap subtable, and flags.
  const Ref<IntArrayObj> list = font.Get<IntArrayObj>(key::codepages);
  // Starts past the count and moves by whole entries, so an incomplete last one is ignored. A list
  // of 5 numbers holds one entry, with its flags at index 4.
  for (size_t i = 1; list && i + 4 <= list->items.size(); i += 4) {
    if (list->items[i] == codePage) return list->items[i + 3];
  }
  return std::nullopt;
}

// Tests whether the entry is there, not its flags, so an entry with flags 0 counts as well.
bool UsesSymbolCharSet(KJFontDict& font) {
  return HasCodePage(font, kWindowsSymbol) || HasCodePage(font, kMacintoshSymbol);
}

bool FontQuery(KJFontDict& font, FontTrait trait) {
  return HasOwnTrait(font, trait) || std::ranges::any_of(font.componentFonts, [&](auto* component) {
           // A component that was deleted is null here. Components of components are not looked
           // at.
           return component && HasOwnTrait(*component, trait);
         });
}

bool HasRealFauxBaseFont(KJFontDict& font) {
  const KJFontDict* base = font.fauxHandler ? font.GetFauxBaseFont() : nullptr;
  // A substitute counts as having no real base, even though a base font exists.
  if (!base || font.findOrFauxStatus == FontStatus::Substitute) return false;
  const std::string_view name = base->FontName().view();
  return name != "QuennelSerifMM" && name != "QuennelSansMM";
}

}  // namespace kerjet
