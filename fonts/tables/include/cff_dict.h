// The DICTs of a CFF font: their keys, and a reader that walks the entries of one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "byte_view.h"
#include "engine_memory.h"

namespace kerjet {

// Operators of DICTs and charstrings that are written as 12 x are numbered kEscaped + x.
inline constexpr uint8_t kEscapeByte = 12;
inline constexpr uint16_t kEscaped = kEscapeByte << 8;

enum class CffKey : uint16_t {
  Version = 0,
  Notice,
  FullName,
  FamilyName,
  Weight,
  FontBBox,
  BlueValues,
  OtherBlues,
  FamilyBlues,
  FamilyOtherBlues,
  StdHW,
  StdVW,
  UniqueID = 13,
  XUID,
  Charset,
  Encoding,
  CharStrings,
  Private,
  Subrs,
  DefaultWidthX,
  NominalWidthX,
  Copyright = kEscaped,
  IsFixedPitch,
  ItalicAngle,
  UnderlinePosition,
  UnderlineThickness,
  PaintType,
  CharstringType,
  FontMatrix,
  StrokeWidth,
  BlueScale,
  BlueShift,
  BlueFuzz,
  StemSnapH,
  StemSnapV,
  ForceBold,
  ForceBoldThreshold,
  LenIV,
  LanguageGroup,
  ExpansionFactor,
  InitialRandomSeed,
  SyntheticBase,
  PostScript,
  BaseFontName,
  BaseFontBlend,
  MultipleMaster,
  BlendAxisTypes = kEscaped + 26,
  ROS = kEscaped + 30,
  CIDFontVersion,
  CIDFontRevision,
  CIDFontType,
  CIDCount,
  UIDBase,
  FDArray,
  FDSelect,
  FontName,
  Packed,
};

// The operators that frame values which differ between the masters of a multiple-master font.
inline constexpr uint8_t kDictBeginBlends = 31;
inline constexpr uint8_t kDictBlend = 16;
inline constexpr uint8_t kDictEndBlends = 14;

struct CffOperand {
  double value = 0;
  platform::ByteView real;  // the nibbles of a real number; empty for the other forms

  bool IsReal() const { return real.Size() != 0; }
  int32_t Integer() const;  // rounded, and saturated
  // An offset, a size or a string id. Throws DamagedData for a negative number.
  uint32_t Unsigned() const;
};

// The text that the nibbles of a real number spell, like "-2.5E-3". Throws DamagedData for a
// reserved nibble or a missing end.
String CffRealToText(platform::ByteView nibbles);

//   for (CffDictReader dict(bytes); dict.Next();) use(dict.Key(), dict.Operands());
//
// Throws DamagedData. Keys that CffKey doesn't list are reported too.
class CffDictReader {
 public:
  explicit CffDictReader(platform::ByteView dict) : dict_(dict) {}

  bool Next();  // false after the last entry

  CffKey Key() const { return key_; }
  // A blended value appears as the values of all its masters, one after another.
  std::span<const CffOperand> Operands() const { return operands_; }
  const CffOperand& Operand(size_t index) const;  // throws DamagedData if there is none
  // How many operands stand for each blended value; 0 if the entry has no blends.
  size_t Masters() const { return masters_; }
  // The entry as it is written: operands and operator.
  platform::ByteView Bytes() const { return dict_.Slice(start_, position_ - start_); }

 private:
  void ReadOperand(uint8_t first);
  void ResolveBlend(size_t from);

  platform::ByteView dict_;
  size_t start_ = 0;
  size_t position_ = 0;
  CffKey key_{};
  size_t masters_ = 0;
  Vector<CffOperand> operands_;
};

}  // namespace kerjet
