// The binary section of a CID-keyed font. Offsets count from its start and are big-endian.
//
//   at CIDMapOffset         for each CID and one more: FD (FDBytes), offset of the glyph (GDBytes)
//   at an FD's SubrMapOffset   for each subroutine and one more: its offset (SDBytes)
//
// Each glyph or subroutine ends where the next begins; a CID without bytes has no glyph.
#pragma once

#include <cstdint>
#include <optional>

#include "cff_numbers.h"
#include "compiler_messages.h"
#include "font_parser.h"

namespace kerjet {

class CIDData {
 public:
  CIDData(const ParsedFont& font, CompilerMessages& messages);

  size_t CIDCount() const { return cidCount_; }
  // Stores the decrypted charstring and gives the number of its font dictionary, if there is one.
  std::optional<uint8_t> ReadGlyph(size_t cid, Bytes& charstring) const;
  // Decrypted. None if the font dictionary has no SubrMap inside the data.
  IndexBuilder ReadFDSubrs(size_t dict, bool allowEmpty) const;

 private:
  uint32_t ReadCIDValue(size_t offset, size_t size) const;
  bool ReadCharstring(size_t start, size_t end, size_t dict, Bytes& plain) const;

  const ParsedFont& font_;
  CompilerMessages& messages_;
  size_t mapOffset_;
  size_t fdBytes_;
  size_t gdBytes_;
  size_t cidCount_;
};

}  // namespace kerjet
