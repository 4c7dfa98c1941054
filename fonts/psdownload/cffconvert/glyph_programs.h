// The charstrings and subroutines of the font that is written: converted, or the source's own.
#pragma once

#include <cstdint>
#include <optional>

#include "cff_numbers.h"
#include "source_font.h"
#include "type2_to_type1.h"

namespace kerjet {

struct GlyphProgram {
  platform::ByteView code;  // not encrypted; valid until the next glyph is asked for
  uint8_t dict = 0;
  AccentCodes accents = {};
};

class GlyphPrograms {
 public:
  GlyphPrograms(const SourceFont& font, const CffConvOptions& options);

  // None for a CID that a supplied font lacks.
  std::optional<GlyphProgram> Glyph(size_t glyph);
  // The subroutines, not encrypted. Those of a multiple-master font end with its NDV and CDV
  // programs.
  const IndexBuilder& Subrs(size_t dict) const;
  size_t NDVSubr() const { return Subrs(0).Count() - 2; }

  // Whether some glyph may use flex: only a font that was converted as a whole can deny it.
  bool MayUseFlex() const { return !convertedWhole_ || context_.flexUsed; }

 private:
  AccentCodes Convert(size_t glyph);
  void ConvertAll();
  void CopySubrs();
  void AddDesignPrograms();
  platform::ByteView Decrypted(platform::ByteView code, const SourceFontDict& dict);

  const SourceFont& font_;
  const bool converts_;
  const bool keepsType2_;
  bool convertedWhole_ = false;
  ConversionContext context_;
  Vector<IndexBuilder> subrs_;  // converted fonts have one list for all font dictionaries
  IndexBuilder glyphs_;
  Vector<AccentCodes> accents_;
  Bytes current_;
  size_t damagedGlyphs_ = 0;
};

}  // namespace kerjet
