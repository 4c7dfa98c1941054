// A glyph between the two passes of its conversion: the Type 1 interpreter fills the record, and
// the Type 2 generator writes it out.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <optional>
#include <span>

#include "cff_numbers.h"
#include "charstring_code.h"
#include "master_values.h"

namespace kerjet {

// Thrown by both passes; the caller knows which glyph to name.
struct BadCharstring {
  std::string_view message = {};  // empty for a charstring that is plainly broken
};

inline void RequireOfCharstring(bool valid) {
  if (!valid) throw BadCharstring();
}

enum class GlyphWarning {
  Stem3Conflict,
  NegativeStemFixed,
  NegativeStemKept,
  ConsecutiveHints,
  RepeatedHints,
  Unhinted,
  InconsistentFlex,
  SlantedFlex,
  SuspectFlex,
  MoveInserted,
  MoveDiscarded,
  MovesCollapsed,
  CounterCount,
  StraySetCurrentPoint,
  Count,
};

inline constexpr size_t kMaxType2Stems = 96;
using StemMask = std::bitset<kMaxType2Stems>;  // by StemHint::id

template <size_t kLanes>
struct StemHint {
  auto Order() const { return std::tie(vertical, edge, width); }

  bool vertical;
  MasterValues<kLanes> edge;  // from the side bearing point
  MasterValues<kLanes> width;
  bool stem3 = false;
  uint8_t id = 0;  // in the order of appearance
};

// RMoveTo, RLineTo, RRCurveTo and Flex have points in glyph space, Flex then its depth. HintMask
// has one of the record's masks. Any other operator is written with its operands as they are.
struct PathOp {
  CharOp op;
  size_t first;
  size_t count;
};

template <size_t kLanes>
struct GlyphRecord {
  using Value = MasterValues<kLanes>;

  void Warn(GlyphWarning warning) { ++warnings[static_cast<size_t>(warning)]; }

  size_t masters = 1;
  std::optional<Value> width;
  MasterPoint<kLanes> sideBearing;

  Vector<StemHint<kLanes>> stems;  // sorted by Order()
  StemMask initialMask;
  Vector<StemMask> masks;
  bool hintReplacement = false;
  Vector<Value> counters;  // the operands of counter control, the last first

  Vector<PathOp> ops;
  Vector<Value> args;
  std::array<uint32_t, static_cast<size_t>(GlyphWarning::Count)> warnings{};
};

// The Type 2 operator that does the work of an OtherSubr, or None.
inline CharOp OperatorForOtherSubr(OtherSubr subr) {
  switch (subr) {
    case OtherSubr::CounterOn:
      return CharOp::CounterOn;
    case OtherSubr::Add:
      return CharOp::Add;
    case OtherSubr::Sub:
      return CharOp::Sub;
    case OtherSubr::Mul:
      return CharOp::Mul;
    case OtherSubr::Put:
      return CharOp::Put;
    case OtherSubr::Get:
      return CharOp::Get;
    case OtherSubr::IfElse:
      return CharOp::IfElse;
    case OtherSubr::Random:
      return CharOp::Random;
    case OtherSubr::Exch:
      return CharOp::Exch;
    default:
      return CharOp::None;
  }
}

// InterpretCharstring and GenerateType2 are compiled for 1 and for kMaxMasters lanes, and may also
// throw DamagedData.

// `subrs` are decrypted. A subroutine, unlike a glyph, may end with return.
template <size_t kLanes>
void InterpretCharstring(platform::ByteView charstring, const IndexBuilder& subrs, bool isGlyph,
                         GlyphRecord<kLanes>& glyph);

// Appends to `out`. The width is written if the font has several masters; otherwise room is left
// for it on the stack.
template <size_t kLanes>
void GenerateType2(GlyphRecord<kLanes>& glyph, Bytes& out);

}  // namespace kerjet
