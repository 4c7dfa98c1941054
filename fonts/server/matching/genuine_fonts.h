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

// Whether stand-ins for fonts of other names may be built on the font.
inline bool IsUsableBaseFont(KJFontDict& font) {
  return !IsEmbedded(font) && IsUsableGenuineFont(font);
}

// The genuine font of the first name that has an acceptable one, or null.
template <typename Predicate>
KJFontDict* FirstFontNamed(KJFontContext* context, FontNames names, Predicate accepts) {
  for (std::string_view name : names) {
    const Atom known = FindAtom(name);
    KJFontDict* const font =
        known ? FindFontByName(context, known, {.genuineOnly = true, .noEmbedded = true}) : nullptr;
    if (font && accepts(*font)) return font;
  }
  return nullptr;
}
inline KJFontDict* FirstFontNamed(KJFontContext* context, FontNames names) {
  return FirstFontNamed(context, names, [](KJFontDict&) { return true; });
}

// A genuine font made for the script: one of the context, else of the system context, else null.
inline KJFontDict* FirstGenuineFont(KJFontContext* context, int32_t script) {
  return FindFontByPredicate(context, IsUsableBaseFont, {.script = script});
}

}  // namespace kerjet
