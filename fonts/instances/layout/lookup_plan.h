// From a request's features to the lookups that run, in the order in which they run.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "kerjet.h"
#include "layout_table.h"

namespace kerjet {

struct PlannedLookup {
  // Whether the lookup applies to the glyph that came in at this position.
  bool Reaches(uint32_t position) const;

  uint16_t index;
  int32_t value;
  std::span<const KJOTRange> ranges;  // ascending and apart; none for the whole run
};

struct LookupPlan {
  Vector<PlannedLookup> lookups;  // ascending by index, then by value
  Vector<KJOTRange> ranges;       // of all lookups
};

// Nothing when the font has none of the features.
std::optional<LookupPlan> PlanLookups(const LayoutTable& table, KJFontDict& font,
                                      const KJOTRequest& request, size_t glyphCount);

}  // namespace kerjet
