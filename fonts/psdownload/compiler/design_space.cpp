/*
 * Checks the design data of a multiple-master font and turns it into charstring programs. The
 * constructor splits the positions by master and builds a map for each axis, on which the other
 * methods rely. ComputeDesignVector goes backwards through the maps, from weights to design
 * values. BuildNDVProgram writes the forward maps as code, and BuildCDVProgram continues from
 * their results to the masters' weights; the two programs meet in the normalized design register.
 */
#include "design_space.h"

#include <algorithm>
#include <cmath>

#include "font_limits.h"

namespace kerjet {
namespace {

using enum CharOp;

constexpr size_t kMaxMapValues = 96;
// How far a point of a map lies from the line through its neighbours.
constexpr double kUselessDeviation = 0.001;
// A point that deviates less than this is reported, but kept unless it is also below
// kUselessDeviation.
constexpr double kSuspectDeviation = 0.02;

// Places in the transient array of the CDV program; the coordinates are at 0.
constexpr size_t kComplements = 4;
// Coordinates, complements and weights follow each other in the array, which leaves four places
// for the axes in each of the first two groups.
constexpr size_t kWeights = 8;

struct ProgramText {
  ProgramText& operator<<(CharOp op) {
    PutOperator(code, op);
    return *this;
  }
  // Integers arrive here too, by conversion to double, and are written as fixed-point numbers like
  // the rest.
  ProgramText& operator<<(double number) {
    CffEncodeFixed(code, FloatToFixed(number));
    return *this;
  }

  Bytes code;
};

}  // namespace

DesignSpace::DesignSpace(const KeywordValues& keys, CompilerMessages& messages)
    : keys_(keys),
      messages_(messages),
      weights_(keys.ReadNumberArray(Keyword::WeightVector, kMaxMasters)) {
  if (weights_.size() < 2) keys.BadValue(Keyword::WeightVector);
  positions_ = keys.ReadNumberArray(Keyword::BlendDesignPositions, kMaxMasters * kMaxDesignAxes);
  if (positions_.empty()) keys.BadValue(Keyword::BlendDesignPositions);
  // Four masters with eight positions give two axes. The weights are read first because their
  // count divides the positions.
  const size_t axes = positions_.size() / Masters();
  if (axes > kMaxDesignAxes || positions_.size() % Masters() != 0)
    messages.ParseFatal("inconsitent WeightVector/BlendDesignPositions");
  CheckAxisMaps(keys.ReadNumberArray(Keyword::BlendDesignMap, kMaxMapValues), axes);
}

void DesignSpace::CheckAxisMaps(std::span<const double> values, size_t axes) {
  // Each axis needs two points at least, which makes four values.
  if (values.size() % 2 != 0 || values.size() < 4 * axes) keys_.BadValue(Keyword::BlendDesignMap);
  const auto takeAfter = [&](const AxisMap& map) {
    if (values.empty()) keys_.BadValue(Keyword::BlendDesignMap);
    // Takes the next pair off the front of values, so successive calls walk through the maps of
    // all axes.
    const AxisPoint point = {values[0], values[1]};
    values = values.subspan(2);
    const bool rises = map.empty() || (point.design > map.back().design &&
                                       point.normalized > map.back().normalized);
    if (!rises || point.normalized < 0 || point.normalized > 1)
      messages_.ParseFatal("invalid axis[%d] map", maps_.size());
    return point;
  };
  while (!values.empty()) {
    AxisMap map;
    for (int i = 0; i < 2; ++i) map.push_back(takeAfter(map));
    // A map has no stored length: it ends at the normalized value 1, and the next pair begins the
    // next axis.
    while (map.back().normalized != 1) {
      // These are copies, as the changes to map below would leave references dangling.
      const AxisPoint first = map[map.size() - 2], middle = map.back(), last = takeAfter(map);
      const double rise = last.normalized - first.normalized;
      if (rise < kUselessDeviation) messages_.ParseFatal("invalid axis[%d] map", maps_.size());
      // Compares the middle point with the line from first to last. For (0, 0), (500, 0.5) and
      // (1000, 1) the line gives 0.5 at 500, so the deviation is 0 and the middle point is
      // dropped.
      const double deviation = std::abs(
          first.normalized + (middle.design - first.design) * rise / (last.design - first.design) -
          middle.normalized);
      if (deviation < kSuspectDeviation) {
        messages_.ParseWarning(deviation < kUselessDeviation ? "useless axis map[%s %s] (discarded)"
                                                             : "near-miss axis map[%s %s]",
                               FormatReal(middle.design), FormatReal(middle.normalized));
      }
      if (deviation < kUselessDeviation) map.pop_back();
      map.push_back(last);
    }
    maps_.push_back(std::move(map));
  }
  if (maps_.size() != axes) keys_.BadValue(Keyword::BlendDesignMap);
}

Vector<double> DesignSpace::ComputeDesignVector() const {
  Vector<double> vector;
  for (const AxisMap& map : maps_) {
    // While the loop runs, vector.size() is the number of the current axis. Weights 0.25 and 0.75
    // at positions 0 and 1 give 0.75, which a map from (200, 0) to (800, 1) turns into 650.
    double normalized = 0;
    for (size_t i = 0; i < Masters(); ++i)
      normalized += weights_[i] * positions_[i * maps_.size() + vector.size()];
    normalized = std::clamp(normalized, map[0].normalized, 1.0);
    // The search starts at the second point, so to[-1] exists. It finds a point because the value
    // is at most 1 and the map ends at 1.
    const auto to = std::ranges::lower_bound(map.begin() + 1, map.end(), normalized, {},
                                             &AxisPoint::normalized);
    const AxisPoint& from = to[-1];
    vector.push_back(
        std::round(from.design + (to->design - from.design) * (normalized - from.normalized) /
                                     (to->normalized - from.normalized)));
  }
  return vector;
}

// For each segment of a map, the value on its line replaces the one so far if the design value lies
// beyond the segment's start.
Bytes DesignSpace::BuildNDVProgram(bool clamp) const {
  ProgramText p;
  const size_t axes = maps_.size();
  p << kUserDesignRegister << 0 << axes << Load;
  for (size_t axis = 0; axis < axes; ++axis) {
    const AxisMap& map = maps_[axis];
    // The start value for the replacements below. Without clamp, a map that starts at 0 needs
    // none, and its first line also serves design values below the map.
    if (clamp || map[0].normalized != 0) p << map[0].normalized;
    for (size_t i = 0; i + 1 < map.size(); ++i) {
      const AxisPoint &from = map[i], &to = map[i + 1];
      p << axis << Get << from.design << Sub;
      // Factors of 1 and offsets of 0 are left out. For a map from (200, 0) to (800, 1), the code
      // subtracts 200 and divides by 600, so 500 gives 0.5.
      if (to.normalized - from.normalized != 1) p << to.normalized - from.normalized << Mul;
      if (to.design - from.design != 1) p << to.design - from.design << Div;
      if (from.normalized != 0) p << from.normalized << Add;
      // IfElse keeps the lower of the two values on the stack if the design value is at most
      // from.design, and takes the new one otherwise. Either way one value is left for the next
      // segment.
      if (clamp || from.normalized != 0) p << axis << Get << from.design << IfElse;
    }
    // Chooses 1 if the design value is above the last point.
    if (clamp) p << 1 << axis << Get << map.back().design << IfElse;
    p << axis << Put;
  }
  p << kNormalizedDesignRegister << 0 << 0 << axes << Store << EndChar;
  return p.code;
}

// For each master, a bit for each axis at whose high end it lies.
Vector<size_t> DesignSpace::Corners() const {
  Vector<size_t> corners(Masters());
  for (size_t i = 0; i < positions_.size(); ++i) {
    if (positions_[i] != 0 && positions_[i] != 1) keys_.BadValue(Keyword::BlendDesignPositions);
    // Positions [0 0] [1 0] [0 1] [1 1] give the corners 0, 1, 2 and 3: the first axis is bit 0.
    corners[i / maps_.size()] |= size_t{positions_[i] == 1} << i % maps_.size();
  }
  if (Masters() != size_t{1} << maps_.size()) messages_.ParseFatal("bad nMasters %d", Masters());
  // With as many masters as corners, finding each corner once also rules out duplicates.
  for (size_t corner = 0; corner < Masters(); ++corner) {
    if (std::ranges::count(corners, corner) != 1) keys_.BadValue(Keyword::BlendDesignPositions);
  }
  return corners;
}

// A master's weight is the product of x or 1 - x over the axes. The first gets what is left of 1.
Bytes DesignSpace::BuildCDVProgram() const {
  const Vector<size_t> corners = Corners();
  const size_t axes = maps_.size();
  ProgramText p;
  // The short form needs the first master at the low end. It loads x into place 1 and puts 1 - x
  // into place 0, so both weights are already in master order: 0.3 gives 0.7 and 0.3.
  if (axes == 1 && corners[0] == 0) {
    p << kNormalizedDesignRegister << 1 << 1 << Load << 1 << 1 << Get << Sub << 0 << Put;
    p << kWeightRegister << 0 << 0 << 2 << Store << EndChar;
    return p.code;
  }
  p << kNormalizedDesignRegister << 0 << axes << Load;
  for (size_t axis = 0; axis < axes; ++axis)
    p << 1 << axis << Get << Sub << kComplements + axis << Put;
  // The remainder stays at the bottom of the stack, and each master's weight is subtracted from
  // it.
  p << 1;
  for (size_t master = 1; master < Masters(); ++master) {
    for (size_t axis = 0; axis < axes; ++axis) {
      p << (corners[master] >> axis & 1 ? axis : kComplements + axis) << Get;
      if (axis > 0) p << Mul;
    }
    // Dup leaves a copy of the weight for Sub after Put has consumed the other. With x = 0.5, y =
    // 0.25 and corners in the order 0 to 3, the weights 0.375, 0.125 and 0.125 leave 0.375 for the
    // first master, so the sum stays 1 despite rounding.
    p << Dup << kWeights + master << Put << Sub;
  }
  p << kWeights << Put << kWeightRegister << 0 << kWeights << Masters() << Store << EndChar;
  return p.code;
}

}  // namespace kerjet
