// The structure of CFF data: its INDEXes, and the tables that give each glyph its name, code and
// font dictionary. cff_dict.h reads the DICTs. Nothing here owns bytes, and all of it throws
// DamagedData for data that is cut short or inconsistent.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "byte_view.h"
#include "engine_memory.h"

namespace kerjet {

// An INDEX: an array of byte strings.
class CffIndex {
 public:
  CffIndex() = default;
  CffIndex(platform::ByteView cff, size_t offset);

  uint32_t Count() const { return count_; }
  platform::ByteView operator[](size_t index) const;
  std::string_view Text(size_t index) const;
  size_t End() const { return end_; }  // the offset of what follows the INDEX

  // The subroutine bias: a Type 2 charstring calls a subroutine by its place in the INDEX less
  // this.
  int32_t Bias() const { return BiasFor(count_); }
  static int32_t BiasFor(size_t count) { return count < 1240 ? 107 : count < 33900 ? 1131 : 32768; }

 private:
  size_t Offset(size_t index) const;

  platform::ByteView offsets_;
  platform::ByteView data_;
  uint32_t count_ = 0;
  uint8_t offsetSize_ = 0;
  size_t end_ = 0;
};

// The header, which must be of version 1, and the four INDEXes that follow it.
struct CffFontSet {
  explicit CffFontSet(platform::ByteView cff);

  // A standard string or one of `strings`.
  std::string_view StringForSID(uint32_t sid) const;

  platform::ByteView data;
  CffIndex names;
  CffIndex topDicts;
  CffIndex strings;
  CffIndex globalSubrs;
};

// The SID of each glyph, or its CID in a CID-keyed font; .notdef's 0 comes first. `offset` is the
// Top DICT's charset value. Glyphs past the end of a predefined charset get 0; a CID-keyed font
// that names a predefined charset has its glyphs' numbers as CIDs.
Vector<uint16_t> ReadCffCharset(platform::ByteView cff, size_t offset, size_t glyphCount,
                                bool cidKeyed);

// The SID of each code, 0 where there is none. `offset` is the Top DICT's Encoding value.
std::array<uint16_t, 256> ReadCffEncoding(platform::ByteView cff, size_t offset,
                                          std::span<const uint16_t> charset);

// The number of each glyph's font dictionary. The caller checks it against the FDArray.
Vector<uint8_t> ReadCffFDSelect(platform::ByteView cff, size_t offset, size_t glyphCount);

}  // namespace kerjet
