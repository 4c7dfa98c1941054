// From a request's features to the lookups that run, in the order in which they run.
#pragma once

#include <cstdint>
#include <optional>

#include "kerjet.h"
#include "layout_table.h"

namespace kerjet {

struct PlannedLookup {
  // Whether the lookup applies to the glyph that came in at this position.
  bool Reaches(uint32_t position) const;

  uint16_t index;
  int32_t value;
  Vector<KJOTRange> ranges;  // ascending and apart; none for the whole run
};

// Ascending by index, then by value. Nothing when the font has none of the features.
std::optional<Vector<PlannedLookup>> PlanLookups(const LayoutTable& table, KJFontDict& font,
                                                 const KJOTRequest& request, size_t glyphCount);

}  // namespace kerjet
