// Tells what a file is and what its font is called, from as few of its bytes as will do. `file` is
// the whole file. Damaged data gives "not a font"; only lack of memory throws.
#pragma once

#include <cstdint>
#include <string_view>

#include "byte_view.h"
#include "font_record.h"
#include "sfnt.h"

namespace kerjet {

struct FontFormat {
  Technology technology = Technology::Invalid;
  bool isSfnt = false;
  bool isCFF = false;
};

// `offset` chooses a font of a collection (see CollectionOffsets); there 0 means the first.
FontFormat DetectFontFormat(platform::ByteView file, uint32_t offset = 0);

// Reads the font at `record.offset`. Sets the record's format and axis count, and all of `names`:
// of a metrics file only the name of its font. Names are UTF-8. A font that tells no name gets
// `nameForUnnamed`. False for a file that isn't a font, CMap or metrics file, and for one without a
// name.
bool ReadFontFileNames(platform::ByteView file, FontRecord& record, FontNameRecord& names,
                       std::string_view nameForUnnamed = {});

}  // namespace kerjet
