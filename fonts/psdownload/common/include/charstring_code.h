// The operators and number forms of Type 1 and Type 2 charstrings.
#pragma once

#include <cstddef>
#include <cstdint>

#include "byte_view.h"
#include "cff_dict.h"
#include "engine_memory.h"
#include "fixed_point.h"

namespace kerjet {

// Where the two formats give a code different meanings, both names are here.
enum class CharOp : uint16_t {
  None = 0,
  HStem,
  Compose,
  VStem,
  VMoveTo,
  RLineTo,
  HLineTo,
  VLineTo,
  RRCurveTo,
  ClosePath,
  CallSubr,
  Return,
  Hsbw = 13,
  EndChar,
  MoveTo,
  Blend,
  CurveTo,
  HStemHM,
  HintMask,
  CntrMask,
  RMoveTo,
  HMoveTo,
  VStemHM,
  RCurveLine,
  RLineCurve,
  VVCurveTo,
  HHCurveTo,
  CallGSubr = 29,
  VHCurveTo,
  HVCurveTo,
  DotSection = kEscaped,
  VStem3,
  HStem3,
  And,
  Or,
  Not,
  Seac,
  Sbw,
  Store,
  Abs,
  Add,
  Sub,
  Div,
  Load,
  Neg,
  Eq,
  CallOtherSubr,
  Pop,
  Drop,
  SetWeightVector,
  Put,
  Get,
  IfElse,
  Random,
  Mul,
  Div2,
  Sqrt,
  Dup,
  Exch,
  Index,
  Roll,
  SetCurrentPoint = kEscaped + 33,
  HFlex,
  Flex,
  HFlex1,
  Flex1,
  CounterOn,
};

// The OtherSubrs of Type 1 fonts.
enum class OtherSubr {
  FlexEnd,
  FlexStart,
  FlexPoint,
  ReplaceHints,
  CounterOn = 6,
  CountersToFollow = 12,
  Counters,
  Blend1,
  Blend2,
  Blend3,
  Blend4,
  Blend6,
  StoreWeights,
  Add,
  Sub,
  Mul,
  Div,
  Put,
  Get,
  IfElse = 27,
  Random,
  Dup,
  Exch,
};

// The Subrs with which, by convention, a Type 1 font begins. The last two are for multiple masters.
enum StandardSubr {
  kFlexEndSubr,
  kFlexStartSubr,
  kFlexPointSubr,
  kEmptySubr,
  kReplaceHintsSubr,
  kSpareSubr,
  kBlendSubr
};

// The vectors that the operators load and store access.
enum DesignRegister { kWeightRegister, kNormalizedDesignRegister, kUserDesignRegister };

inline constexpr size_t kType2StackLimit = 48;
inline constexpr size_t kCounterValuesPerCall = 22;
inline constexpr Fixed kStandardFlexDepth = 50 * kFixedOne;
// The largest size of a charstring: it becomes a PostScript string, with lead bytes and a font
// dictionary number.
inline constexpr size_t kMaxCharstringBytes = 65530;
// Numbers and operators run for one glyph. Subroutines that call each other many times would
// otherwise multiply the work at each level.
inline constexpr size_t kMaxCharstringSteps = 200000;
// The most damaged glyphs that a font may have: each may take a while to fail.
inline constexpr size_t kMostDamagedGlyphs = 1000;

using Bytes = Vector<uint8_t>;

inline void PutOperator(Bytes& out, uint16_t code) {
  if (code >= kEscaped) out.push_back(kEscapeByte);
  out.push_back(static_cast<uint8_t>(code));
}
inline void PutOperator(Bytes& out, CharOp op) { PutOperator(out, static_cast<uint16_t>(op)); }
inline void PutOperator(Bytes& out, CffKey key) { PutOperator(out, static_cast<uint16_t>(key)); }

inline void PutBytes(Bytes& out, std::span<const uint8_t> bytes) {
  out.insert(out.end(), bytes.begin(), bytes.end());
}

// Writes a big-endian number of 1 to 4 bytes.
inline void PutOffset(Bytes& out, size_t value, int size) {
  while (size-- > 0) out.push_back(static_cast<uint8_t>(value >> 8 * size));
}
inline void PutCard16(Bytes& out, size_t value) { PutOffset(out, value, 2); }

// Writes a small integer in one or two bytes, a form which DICTs and both kinds of charstring
// share. False, and nothing written, beyond ±1131.
inline bool PutShortInt(Bytes& out, int32_t value) {
  if (value < -1131 || value > 1131) return false;
  if (value > 107) {
    PutCard16(out, (247 << 8) + value - 108);
  } else if (value < -107) {
    PutCard16(out, (251 << 8) - value - 108);
  } else {
    out.push_back(static_cast<uint8_t>(value + 139));
  }
  return true;
}

inline void PutType1Int(Bytes& out, int32_t value) {
  if (PutShortInt(out, value)) return;
  out.push_back(255);
  PutOffset(out, static_cast<uint32_t>(value), 4);
}

// For DICTs, and within 16 bits for Type 2 charstrings.
inline void CffEncodeInt(Bytes& out, int32_t value) {
  if (PutShortInt(out, value)) return;
  const bool isShort = value == static_cast<int16_t>(value);
  out.push_back(isShort ? 28 : 29);
  PutOffset(out, static_cast<uint32_t>(value), isShort ? 2 : 4);
}

// For Type 2 charstrings and the blends of DICTs.
inline void CffEncodeFixed(Bytes& out, Fixed value) {
  if (value % kFixedOne == 0) return CffEncodeInt(out, value / kFixedOne);
  out.push_back(255);
  PutOffset(out, static_cast<uint32_t>(value), 4);
}

// Walks the numbers and operators of one charstring. Throws DamagedData past its end.
class CharstringReader {
 public:
  explicit CharstringReader(platform::ByteView code) : code_(code) {}

  size_t Position() const { return position_; }
  bool AtEnd() const { return position_ == code_.Size(); }

  bool AtType1Number() const { return code_.U8(position_) >= 32; }
  int32_t Type1Number() {
    const int first = Byte();
    return first == 255 ? Take(4).I32(0) : ShortInt(first);
  }

  bool AtType2Number() const { return AtType1Number() || code_.U8(position_) == 28; }
  Fixed Type2Number() {
    const int first = Byte();
    if (first == 255) return Take(4).I32(0);
    return (first == 28 ? Take(2).I16(0) : ShortInt(first)) * kFixedOne;
  }

  CharOp Operator() {
    const int first = Byte();
    return static_cast<CharOp>(first == kEscapeByte ? kEscaped + Byte() : first);
  }

  platform::ByteView Take(size_t size) {
    const platform::ByteView bytes = code_.Slice(position_, size);
    position_ += size;
    return bytes;
  }

 private:
  int Byte() { return code_.U8(position_++); }
  int32_t ShortInt(int first) {
    if (first <= 246) return first - 139;
    return first <= 250 ? (first - 247) * 256 + Byte() + 108 : -(first - 251) * 256 - Byte() - 108;
  }

  platform::ByteView code_;
  size_t position_ = 0;
};

}  // namespace kerjet
