// kjhost glyphs FONT TEXT: a line a glyph, id|x|y|advance
#include <iostream>

#include "glyph_runs.h"
#include "line_layout.h"
#include "verbs.h"

namespace kjhost {

void Glyphs(const FontHost& host, Arguments arguments) {
  if (arguments.size() != 2) throw Failure("glyphs takes a font and a text");
  KJFontDict* font = host.FindFontOrSubstitute(arguments[0]);
  const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, arguments[1]);
  const std::vector<double> advances = Advances(font, glyphs);
  double x = 0;
  for (size_t i = 0; i < glyphs.size(); x += advances[i++]) {
    std::cout << glyphs[i].glyph << '|' << Length(x) << '|' << Length(0) << '|'
              << Length(advances[i]) << '\n';
  }
}

}  // namespace kjhost
