// The design space of a multiple-master Type 1 font, and the two programs that describe it in CFF:
// NDV maps a user's design vector into the unit cube, CDV maps that to the masters' weights.
#pragma once

#include <cstdint>

#include "charstring_code.h"
#include "compiler_messages.h"
#include "keywords.h"

namespace kerjet {

struct AxisPoint {
  double design;
  double normalized;
};
// The map of one axis. The points rise in both values, and end at the normalized value 1.
using AxisMap = Vector<AxisPoint>;

class DesignSpace {
 public:
  // Checks WeightVector, BlendDesignPositions and BlendDesignMap against each other.
  DesignSpace(const KeywordValues& keys, CompilerMessages& messages);

  size_t Masters() const { return weights_.size(); }
  // The whole-numbered design vector that is nearest to the font's weights.
  Vector<double> ComputeDesignVector() const;

  // With `clamp`, design values beyond the maps count as their ends.
  Bytes BuildNDVProgram(bool clamp) const;
  // Fatal unless there is a master at each corner of the cube.
  Bytes BuildCDVProgram() const;

 private:
  void CheckAxisMaps(std::span<const double> values, size_t axes);
  Vector<size_t> Corners() const;

  const KeywordValues& keys_;
  CompilerMessages& messages_;
  Vector<double> weights_;
  Vector<double> positions_;  // master by master, a value for each axis
  Vector<AxisMap> maps_;
};

}  // namespace kerjet
