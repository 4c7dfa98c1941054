// The design of a multiple-master CFF font. Two Type 2 programs belong to it: NDV turns the user's
// design vector into the normalized one, CDV turns that into the masters' weights.
#pragma once

#include <span>

#include "cff_font_set.h"
#include "dict_values.h"

namespace kerjet {

struct FontDesign {
  // The default instance. All are empty for a font with one master.
  Vector<Fixed> weights;
  Vector<Fixed> normalized;
  Vector<Fixed> user;

  size_t lenBuildCharArray = 0;
  platform::ByteView ndv;
  platform::ByteView cdv;
};

// Reads the design from the operands of the MultipleMaster key, and runs both programs.
FontDesign ReadFontDesign(std::span<const DictNumber> operands, const CffFontSet& set);

}  // namespace kerjet
