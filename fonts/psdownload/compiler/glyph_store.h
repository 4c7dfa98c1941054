// Converts the Type 1 charstrings of one font to Type 2 and keeps them until the font is complete:
// only then is it known how its widths are best written.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "cff_numbers.h"
#include "compiler_messages.h"
#include "font_limits.h"
#include "glyph_record.h"

namespace kerjet {

// Identifies a charstring in messages.
struct CharstringKey {
  enum Kind { kNamed, kCID, kSubr };

  Kind kind;
  size_t number = 0;
  std::string_view name = {};
};

class GlyphStore {
 public:
  GlyphStore(size_t masters, CompilerMessages& messages) : masters_(masters), messages_(messages) {}

  // Glyphs are numbered as they are added. As on the screen, damage affects only the glyph itself,
  // which then has no outline. Gives the StandardEncoding codes of an accented glyph's components.
  std::optional<std::array<int32_t, 2>> ConvertCharstring(platform::ByteView charstring,
                                                          const IndexBuilder& subrs,
                                                          const CharstringKey& key,
                                                          uint8_t dict = 0);
  // A finished Type 2 charstring of a multiple-master font.
  void AddConverted(std::span<const uint8_t> charstring);
  // A subroutine or design program, which isn't stored.
  Bytes ConvertSubr(size_t number, const IndexBuilder& subrs);

  [[noreturn]] void Refuse(const CharstringKey& key) const;

  // Appends defaultWidthX and nominalWidthX to the Private DICT, if they save bytes.
  void ChooseWidths(uint8_t dict, Bytes& privateDict);
  // Appends a glyph, with its width, to a CharStrings INDEX.
  void Collect(size_t glyph, IndexBuilder& charStrings);

 private:
  struct Glyph {
    std::optional<Fixed> width;  // none if the charstring holds it
    uint8_t dict;
  };
  struct WidthChoice {
    std::optional<Fixed> byDefault;
    Fixed nominal = 0;
  };
  struct Converted {
    std::optional<Fixed> width;
    std::optional<std::array<int32_t, 2>> accents;
  };

  Converted Convert(platform::ByteView charstring, const IndexBuilder& subrs,
                    const CharstringKey& key);
  template <size_t kLanes>
  Converted ConvertGlyph(platform::ByteView charstring, const IndexBuilder& subrs,
                         const CharstringKey& key);
  void ReportWarnings(std::span<const uint32_t> counts, const CharstringKey& key);

  const size_t masters_;
  CompilerMessages& messages_;
  IndexBuilder bodies_;
  Vector<Glyph> glyphs_;
  bool fractionalWidths_ = false;
  size_t damagedGlyphs_ = 0;
  std::array<WidthChoice, 256> choices_;
  Bytes code_;
};

}  // namespace kerjet
