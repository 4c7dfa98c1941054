// The first font of CFF data, read as far as the engine needs it to name, encode and measure the
// font. Everything here points into the data, and throws DamagedData.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "byte_view.h"
#include "cff_font_set.h"
#include "engine_memory.h"

namespace kerjet {

// The dominant widths of a font's strokes, in font units; 0 if it doesn't say.
struct StemWidths {
  double horizontal = 0, vertical = 0;
};

// The Top DICT. Reading it touches none of the glyphs' data.
struct CffHeader {
  explicit CffHeader(platform::ByteView cff);

  bool IsCIDKeyed() const { return fdArray != 0; }

  CffFontSet set;
  std::string_view fontName, fullName, familyName, weight;
  std::string_view registry, ordering;
  int32_t supplement = 0;
  bool isFixedPitch = false;
  double italicAngle = 0;
  double underlinePosition = -100, underlineThickness = 50;
  std::array<double, 4> fontBBox{};
  std::optional<double> verticalScale;  // of the FontMatrix
  int32_t charstringType = 2;
  Vector<std::string_view> axisNames;  // of a multiple-master font
  Vector<double> designVector;         // its default
  uint32_t charset = 0, encoding = 0, charStrings = 0, fdArray = 0, fdSelect = 0;  // offsets
};

class CffFont {
 public:
  explicit CffFont(platform::ByteView cff);

  const CffHeader& Header() const { return header_; }
  int32_t UnitsPerEm() const { return unitsPerEm_; }
  // The string id of each glyph's name; its CID in a CID-keyed font.
  std::span<const uint16_t> Charset() const { return charset_; }
  StemWidths Stems(size_t glyphIndex) const;

  // Only for CID-keyed fonts. A CID that the font lacks gives glyph 0, .notdef.
  size_t CIDCount() const { return indexOfCID_.size(); }  // the highest CID + 1
  bool HasIdentityCharset() const { return identity_; }
  uint16_t IndexOfCID(uint32_t cid) const { return cid < CIDCount() ? indexOfCID_[cid] : 0; }
  uint16_t CIDOfIndex(uint32_t index) const {
    return index < charset_.size() ? charset_[index] : 0;
  }

 private:
  void ReadFontDicts();
  void InvertCharset();

  CffHeader header_;
  int32_t unitsPerEm_ = 1000;
  Vector<uint16_t> charset_;
  Vector<StemWidths> stems_;  // by font dictionary
  Vector<uint8_t> fontDictOfGlyph_;
  Vector<uint16_t> indexOfCID_;
  bool identity_ = true;
};

// The units of an em that a font matrix implies; 1000 for an absurd one.
int32_t UnitsPerEmOfScale(double verticalScale);

}  // namespace kerjet
