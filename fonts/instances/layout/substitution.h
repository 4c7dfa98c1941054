// The subtables of GSUB that map glyphs without a context.
//
//   single 1    format | coverage | delta
//   single 2    format | coverage | count | substitute...
//   multiple    format | coverage | count | sequence...        sequence: count | glyph...
//   alternate   format | coverage | count | alternates...      alternates: count | glyph...
//   ligature    format | coverage | count | set...             set: count | ligature...
//               ligature: glyph | components | component but the first...
#pragma once

#include <cstdint>
#include <optional>

#include "layout_table.h"

namespace kerjet {

enum SubstitutionType : uint16_t {
  kSingleSubstitution = 1,
  kMultipleSubstitution,
  kAlternateSubstitution,
  kLigatureSubstitution,
  kContextSubstitution,
  kChainingSubstitution,
};

std::optional<uint16_t> SingleSubstitute(const Subtable& subtable, uint32_t glyph,
                                         uint32_t coverageIndex);

// The sequence, alternates or ligature set of a covered glyph.
std::optional<WordArray> ArrayOfCovered(const Subtable& subtable, uint32_t coverageIndex);

struct Ligature {
  explicit Ligature(ByteView table);

  uint16_t glyph;
  WordArray laterComponents;
};

}  // namespace kerjet
