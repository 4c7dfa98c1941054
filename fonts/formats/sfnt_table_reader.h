// One table of a font, without loading the font: for questions that are put to many fonts at once.
#pragma once

#include <cstdint>

#include "font_record.h"

namespace kerjet {

// Reads at most the first `limit` bytes of the table. Empty when the font is no sfnt, lacks the
// table or can't be read. Throws DamagedData.
Vector<uint8_t> ReadSfntTable(const FontRecord& record, uint32_t tag, size_t limit);

}  // namespace kerjet
