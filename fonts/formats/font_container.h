// Finds the font program inside a file, whatever wraps it.
#pragma once

#include <cstdint>

#include "byte_view.h"
#include "sfnt.h"

namespace kerjet {

struct FontContainer {
  // `offset` is that of a font in a collection, where 0 means the first. Throws DamagedData.
  FontContainer(platform::ByteView file, uint32_t offset);

  bool isSfnt = false;
  Sfnt tables;
  uint32_t indexInCollection = 0;
  // At most one of these two isn't empty; neither is for a font with TrueType outlines.
  platform::ByteView cff;
  platform::ByteView postScript;  // or whatever else the file may be
  bool isWrappedCID = false;      // `postScript` is the contents of a 'CID ' table
};

}  // namespace kerjet
