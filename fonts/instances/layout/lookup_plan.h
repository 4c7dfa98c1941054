// Finds the lookups that the features of a request run, in the order in which they run.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "engine_memory.h"
#include "font_dict.h"
#include "kerjet.h"
#include "ref_counted.h"

namespace kerjet {

class LayoutTable;

struct PlannedLookup {
  // Whether the lookup applies to the glyph at this position of the input.
  bool Reaches(uint32_t position) const;

  uint16_t index;
  int32_t value;
  std::span<const KJOTRange> ranges;  // ascending and apart; none for the whole run
};

struct LookupPlan : RefCounted {
  Vector<PlannedLookup> lookups;  // ascending by index, then by value
  Vector<KJOTRange> ranges;       // of all lookups
};

// Null when the font has none of the features.
Ref<LookupPlan> PlanLookups(const LayoutTable& table, KJFontDict& font, const KJOTRequest& request,
                            size_t glyphCount);

// A cache of a table's latest plans for whole runs: hosts make the same few requests for all of a
// text.
class PlanCache {
 public:
  Ref<LookupPlan> Find(const KJOTRequest& request, const KJFontDict& font) const;  // or null
  void Keep(const KJOTRequest& request, const KJFontDict& font, Ref<LookupPlan> plan);

 private:
  struct Kept {
    bool IsFor(const KJOTRequest& request, const KJFontDict& font) const;

    String tags;
    Vector<int32_t> values;
    uint32_t script, language;  // 0: not given
    int32_t fontScript;
    Ref<LookupPlan> plan;
  };
  std::array<Kept, 8> kept_;
  size_t next_ = 0;
};

}  // namespace kerjet
