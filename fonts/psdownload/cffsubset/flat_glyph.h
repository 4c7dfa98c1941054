// A Type 2 glyph without subroutines, blends and arithmetic.
#pragma once

#include <bitset>
#include <optional>

#include "charstring_code.h"

namespace kerjet {

struct FlatGlyph {
  static constexpr size_t kMaxStems = 96;

  struct Stem {
    auto operator<=>(const Stem&) const = default;

    bool vertical;
    double from, to;
  };
  // A mask, or a path operator. Every move is an rmoveto to an absolute point.
  struct Command {
    CharOp op;
    Vector<double> operands = {};
    std::bitset<kMaxStems> mask = {};  // by index into `stems`
  };
  struct Accented {
    double dx, dy;
    uint32_t baseCode, accentCode;
  };

  // Adds the stems and the path of a component, moved by (dx, dy).
  void AddComponent(const FlatGlyph& component, double dx, double dy);
  // With `round`, points and stem edges fall on whole units. Throws DamagedData.
  Bytes Charstring(bool round) const;

  std::optional<double> width;
  Vector<Stem> stems;
  Vector<Command> commands;
  std::optional<Accented> accented;
};

// Whether operand i of a path operator's n is a step in x. Not for the short forms of flex.
bool IsStepInX(CharOp op, size_t i, size_t n);

}  // namespace kerjet
