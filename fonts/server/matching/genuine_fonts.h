// Searches for fonts that a stand-in can be built on.
#pragma once

#include <span>
#include <string_view>

#include "font_list.h"

namespace kerjet {

using FontNames = std::span<const std::string_view>;

// A font that is due for a refresh can only become a stand-in, so it is not refreshed here.
inline bool IsUsableGenuineFont(KJFontDict& font) {
  return font.findOrFauxStatus == FontStatus::Genuine && !font.Has(kFontRefreshDue) &&
         font.IsUsable();
}

// Whether it may stand in for fonts of other names.
inline bool IsUsableBaseFont(KJFontDict& font) {
  return !IsEmbedded(font) && IsUsableGenuineFont(font);
}

// The genuine font of the first name that has one, or null.
inline KJFontDict* FirstFontNamed(KJFontContext* context, FontNames names,
                                  int32_t script = KJScriptAny) {
  const FontFilter filter = {.script = script, .genuineOnly = true, .noEmbedded = true};
  for (std::string_view name : names) {
    const Atom known = FindAtom(name);
    if (KJFontDict* font = known ? FindFontByName(context, known, filter) : nullptr) return font;
  }
  return nullptr;
}

// Of the context, else of the system context, else null.
inline KJFontDict* FirstGenuineFont(KJFontContext* context, int32_t script) {
  return FindFontByPredicate(context, IsUsableBaseFont, {.script = script});
}

}  // namespace kerjet
