// Finding a font by a PostScript name that may say more than the font's own.
#pragma once

#include <string_view>

#include "font_list.h"

namespace kerjet {

struct PSNameMatch {
  KJFontDict* font = nullptr;  // null: nothing was found
  Atom cmapName;               // the name was that of the font, "-", and this CMap's
  DesignVector design{};       // the name was that of an instance, as "Sample_400_600_"
  size_t designCount = 0;
};

// Tries the name itself, the two forms above, the name without "-WIN-RKSJ-H", and another spelling
// of a few well-known names. A null context is the system context.
PSNameMatch FindFontByPSName(KJFontContext* context, std::string_view name,
                             const FontFilter& filter = {});

// Adds an instance such as "Sample_400_600_" to its multiple-master font, unless it has it. False
// when there is no such font or the numbers don't fit it.
bool AddInstanceByName(std::string_view name, KJFontContext* context);

}  // namespace kerjet
