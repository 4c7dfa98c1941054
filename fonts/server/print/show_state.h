// Gathers the glyphs of one PostScript font into strings, and writes the commands that show them.
#pragma once

#include <optional>

#include "printer_font.h"
#include "show_commands.h"

namespace kerjet {

struct ShownGlyph {
  GlyphCode code;
  FixedPoint place;
  FixedPoint advance;
  // The place of the glyph in a conditional download's own font, if that isn't `place`.
  std::optional<FixedPoint> alternatePlace = {};
};

class ShowState {
 public:
  // With `mayAddAdvances` regular gaps between glyphs become operands of ashow and widthshow.
  ShowState(const PrintDevice& device, ShowMode mode, bool mayAddAdvances)
      : device_(device), mode_(mode), mayAddAdvances_(mayAddAdvances && mode == ShowMode::Show) {}

  // First writes the pending string, if the glyph can't continue it.
  void Add(const ShownGlyph& glyph);
  // Writes the pending string, if any.
  void WriteShow();

 private:
  bool Reaches(FixedPoint place);
  const char* Operator() const;
  void WriteString(String& text, std::span<const Code> codes) const;

  const PrintDevice& device_;
  const ShowMode mode_;
  const bool mayAddAdvances_;
  Vector<Code> codes_, alternateCodes_;
  FixedPoint start_{}, next_{};
  std::optional<FixedPoint> alternateStart_;
  std::optional<FixedPoint> everyCode_;  // the extra advance of ashow
  std::optional<FixedPoint> oneCode_;    // that of widthshow, after widenedCode_
  Code widenedCode_;
};

}  // namespace kerjet
