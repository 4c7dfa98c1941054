// The CFF builder: makes a new CFF font of some glyphs of another, with only the subroutines,
// strings and font dictionaries that these need. A multiple-master font becomes one instance.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "byte_view.h"
#include "charstring_code.h"

namespace kerjet {

// Besides what is asked here, the builder always keeps .notdef, and drops the font's identifiers
// and the keys that only describe it.
struct CffSubsetRequest {
  platform::ByteView cff;
  std::string_view fontName;  // empty: the font's own
  std::span<const uint16_t> glyphs;
  bool makeCIDKeyed = false;  // of a name-keyed font; the numbers in `glyphs` become the CIDs
  std::span<const char* const> glyphNames = {};  // with makeCIDKeyed: the name of each of `glyphs`
  std::span<const Fixed> designVector = {};      // of a multiple-master font's instance
  bool glyphsAreCIDs = false;  // for a CID-keyed font; CIDs that it lacks are left out
  // For a name-keyed font: the code that each of `glyphs` gets in the Encoding, which otherwise
  // stays as it is.
  std::span<const uint16_t> codes = {};
  int32_t unitsPerEm = 1000;  // if the font has no FontMatrix
};

// Throws DamagedData, also for a glyph or name that the font lacks, and std::bad_alloc.
Bytes CFFBuilderSubset(const CffSubsetRequest& request);

}  // namespace kerjet
