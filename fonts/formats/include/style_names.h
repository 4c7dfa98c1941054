// Family and style for the menus of fonts that state neither, guessed from the habits by which
// PostScript names are made: "Sample-BoldIt" is the "Bold Italic" of the family "Sample".
#pragma once

#include <optional>
#include <string_view>

#include "engine_memory.h"

namespace kerjet {

// The names that a font states. All but the PostScript name may be empty.
struct StatedNames {
  std::string_view postScript;
  std::string_view style;
  std::string_view full;
};

// On entry `family` and `style` hold the names that are known, or are empty. A known family stays,
// unless it is merely the PostScript name. Neither result is longer than 127 characters.
void DeriveFamilyAndStyle(const StatedNames& names, String& family, String& style,
                          bool familyIsPostScriptName);

struct StyleClasses {
  int weight = 400;  // 100 (thin) to 900 (black)
  int width = 5;     // 1 (most condensed) to 9 (most expanded)
  bool italic = false;

  bool operator==(const StyleClasses&) const = default;
};

StyleClasses ClassifyStyleName(std::string_view style);
// Classifies a text that consists of style words only, such as "Semibold It". Nothing for any other
// text, such as "Mono".
std::optional<StyleClasses> ReadStyleWords(std::string_view text);

}  // namespace kerjet
