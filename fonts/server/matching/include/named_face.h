// Finds the font that a document names: by its PostScript name, its family or menu family, or its full
// name, in any language, and also by a family's name with a style behind it, as "Sample,Bold" or
// "Sample Light Italic".
#pragma once

#include <optional>
#include <string_view>

#include "face_style.h"
#include "font_list.h"
#include "menu_name_search.h"

namespace kerjet {

class KnownFonts;

struct NamedFace {
  KJFontDict* font = nullptr;  // null: no font has this name
  // Whether the font is as narrow or broad as the name says. A "Sample Condensed" may be another
  // design than "Sample".
  bool hasWidth = true;
};

// Makers and TeX add letters to the names of their releases: "Sample O", "Sample MT", "Sample Pro".
enum class Releases { This, Others };

// Searches the genuine fonts that show the filter's script. `beside` is the style that the host
// asks for beside the name. A family always yields a face, even without one of that style.
NamedFace FindNamedFace(KnownFonts& known, KJFontContext* context, std::string_view name,
                        const std::optional<KJStyleRequest>& beside, const FontFilter& filter,
                        Releases releases = Releases::This);

// The face that menus show as a family's in exactly that style, though its own menu name may be another:
// the bold of "Sample Light" is mostly called "Sample". Null when there is none.
KJFontDict* FindFaceOfMenuFamily(KnownFonts& known, KJFontContext* context, const MenuQuery& query);

}  // namespace kerjet
