// The request data for fonts with PostScript outlines.
//
//   kind                                   `program`
//   CffAsType1, CffAsCID, CffWideCID...    CFF data: a font's own, or from FontCompilerCompileFont
//   CffSubset, CffRecompiled               CFF data
//   CIDType1, CompiledCID                  the file of a CID-keyed Type 1 font
//   CompiledType1                          the file of a Type 1 font, PFA or PFB
//
// Glyph ids are indexes into the CFF data. With `findsByName`, a name that the font has takes
// precedence over the id: so names suffice for a compiled Type 1 font, whose glyphs are in another
// order. The ids of a CID-keyed Type 1 font are CIDs. CffAsType1 sends a CID-keyed font as CffAsCID
// does.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "byte_view.h"
#include "cff_converter.h"
#include "download_font.h"
#include "font_limits.h"

namespace kerjet {

struct PSFontRecord : FontRequestData {
  platform::ByteView program;  // must outlive the download font
  int32_t unitsPerEm = 1000;   // these two as in CffConvOptions
  const AdvanceTable* advances = nullptr;

  UniqueIDMode uniqueIDMode = UniqueIDMode::None;
  int32_t uniqueID = 0;
  bool perGlyph = true;        // these two as in CffConvOptions
  bool notdefEncoding = true;  // the Encoding is filled from the codes of each call
  std::optional<int32_t> fsType;
  String designPositions;  // PostScript arrays, for a multiple-master font
  String designMap;

  bool eexec = false;       // even for a device that takes binary data
  bool otherSubrs = false;  // send ProcSet::Cff whatever the interpreter's version
  bool vertical = false;
  bool dataEexec = false;  // the download of a CIDFont may stand inside a procedure
  bool findsByName = true;
  bool idsAreCIDs = false;  // for a CID-keyed CFF font: else they are glyph indexes

  // With one of the next two, the compiled kinds pass their font through the CFF builder.
  bool cidSubsetByNames = false;
  std::optional<std::array<Fixed, kMaxDesignAxes>> designVector;
  uint32_t notdefGlyph = 0;
};

}  // namespace kerjet
