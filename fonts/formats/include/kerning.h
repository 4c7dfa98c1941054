// A font's pair kerning: from its 'kern' table, or from the metrics file of a Type 1 font.
#pragma once

#include <cstdint>

#include "font_dict.h"
#include "kern_table.h"

namespace kerjet {

// The value of "kj_sfntkerntable". A font without kerning pairs has no such value.
class SFNTKernTable final : public DictVal {
 public:
  SFNTKernTable(Vector<KernPair> pairs, int32_t unitsPerEm);

  static Ref<DictVal> Make(KJFontDict& font);

  Fixed Adjustment(uint32_t left, uint32_t right) const;  // in ems; 0 without such a pair

 private:
  Vector<KernPair> pairs_;  // sorted
  int32_t unitsPerEm_;
};

}  // namespace kerjet
