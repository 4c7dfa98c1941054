// A font describes its design space by these entries:
//
//   /BlendAxisTypes [/Weight /Width]
//   /BlendDesignMap [[[200 0] [900 1]] [[300 0] [700 1]]]   design value, normalised value
//   /BlendDesignPositions [[0 0] [1 0] [0 1] [1 1]]         of each master
//   /WeightVector [0.25 0.25 0.25 0.25]                     of the default instance

#include "mm_handler.h"

#include <algorithm>
#include <cmath>

namespace kerjet {
namespace {

using MapPoint = MMHandler::MapPoint;

// Converts `value` from one column of the map to the other, linearly between its points.
double Interpolate(std::span<const MapPoint> map, double value, double MapPoint::*from,
                   double MapPoint::*to) {
  // Values outside the map take its nearest end: design 100 on [[200 0] [900 1]] gives 0. The map
  // must not be empty, which Read ensures by turning down an axis with fewer than two points.
  if (value <= map.front().*from) return map.front().*to;
  for (size_t i = 1; i < map.size(); ++i) {
    const MapPoint &low = map[i - 1], &high = map[i];
    // The earlier tests have failed, so the value is at least that of `low` and the divisor is
    // above 0 even where the map repeats a point. On [[200 0] [900 1]], 550 gives 350 / 700 = 0.5.
    if (value < high.*from)
      return std::lerp(low.*to, high.*to, (value - low.*from) / (high.*from - low.*from));
  }
  return map.back().*to;
}

Vector<MapPoint> ReadAxisMap(const PsToken& array) {
  Vector<MapPoint> map;
  PsScanner points(array.text);
  while (const PsToken point = points.Next()) {
    const Vector<double> pair = point.Numbers();
    // One malformed point empties the whole map, which makes Read reject the font.
    if (pair.size() != 2) return {};
    map.push_back({pair[0], std::clamp(pair[1], 0.0, 1.0)});
  }
  return map;
}

}  // namespace

std::optional<MMHandler> MMHandler::Read(const PsEntries& font, const PsEntries& privateDict) {
  MMHandler blend;
  PsScanner names(font["BlendAxisTypes"].text), maps(font["BlendDesignMap"].text);
  while (const PsToken name = names.Next()) {
    // The two scanners advance in step, so the n-th name goes with the n-th map.
    blend.axes_.push_back({name.text, ReadAxisMap(maps.Next())});
    if (blend.axes_.back().map.size() < 2 || blend.axes_.size() > kMaxDesignAxes) return {};
  }
  const Vector<double> weights = font["WeightVector"].Numbers();
  if (blend.axes_.empty() || weights.size() < 2 || weights.size() > kMaxMasters) return {};

  const auto stems = [&](std::string_view key) {
    // Multiple master fonts list the stem widths as [[a b c d]], one number for each master, hence
    // the step into the inner list.
    Vector<double> values = PsScanner(privateDict.Nested(key).text).Next().Numbers();
    // Pads a short or missing list with zeros, so that the loop below can index it by master.
    values.resize(weights.size());
    return values;
  };
  const Vector<double> horizontal = stems("StdHW"), vertical = stems("StdVW");
  PsScanner positions(font["BlendDesignPositions"].text);
  for (size_t i = 0; i < weights.size(); ++i) {
    const Vector<double> position = positions.Next().Numbers();
    // Also ends the reading when there are fewer positions than weights, since a missing one has
    // no numbers.
    if (position.size() != blend.axes_.size()) return {};
    Master& master =
        blend.masters_.emplace_back(Master{{}, weights[i], horizontal[i], vertical[i]});
    std::ranges::copy(position, master.position.begin());
  }
  return blend;
}

MMHandler::Coordinates MMHandler::NormalizeDesignVector(const Fixed* design) const {
  Coordinates normalized{};
  for (size_t i = 0; i < axes_.size(); ++i) {
    normalized[i] = Interpolate(axes_[i].map, FixedToDouble(design[i]), &MapPoint::design,
                                &MapPoint::normalized);
  }
  return normalized;
}

void MMHandler::ToDesignVector(const Coordinates& normalized, Fixed* design) const {
  for (size_t i = 0; i < axes_.size(); ++i) {
    design[i] = FloatToFixed(
        Interpolate(axes_[i].map, normalized[i], &MapPoint::normalized, &MapPoint::design));
  }
}

MMHandler::Coordinates MMHandler::DefaultCoordinates() const {
  Coordinates normalized{};
  // With four masters of weight 0.25 at [0 0] [1 0] [0 1] [1 1], both coordinates come to 0.5.
  for (const Master& master : masters_)
    for (size_t i = 0; i < axes_.size(); ++i)
      normalized[i] += master.defaultWeight * master.position[i];
  return normalized;
}

// Masters sit at corners of the design space, so each axis contributes its distance from the
// opposite end. At (0.25, 0.5) the master [1 0] weighs 0.25 * 0.5 = 0.125.
double MMHandler::Weight(const Master& master, const Coordinates& at) const {
  double weight = 1;
  for (size_t i = 0; i < axes_.size(); ++i) weight *= master.position[i] < 0.5 ? 1 - at[i] : at[i];
  return weight;
}

double MMHandler::Blend(std::span<const double> masterValues, const Coordinates& at) const {
  double sum = 0;
  for (size_t i = 0; i < masters_.size(); ++i) sum += Weight(masters_[i], at) * masterValues[i];
  return sum;
}

void MMHandler::DesignToWeightVector(const Fixed* design, Fixed* weights) const {
  const Coordinates at = NormalizeDesignVector(design);
  // Rounding to fixed point can make the weights miss 1.0 by a little. What is left goes to the
  // largest, where it matters least, so that the sum is exact.
  Fixed left = kFixedOne;
  for (size_t i = 0; i < masters_.size(); ++i)
    left -= weights[i] = FloatToFixed(Weight(masters_[i], at));
  *std::max_element(weights, weights + masters_.size()) += left;
}

// Undoes DesignToWeightVector: the weights of the masters at 1 on an axis add up to its
// coordinate. For (0.25, 0.5), [1 0] and [1 1] have 0.125 each, which gives 0.25 again.
void MMHandler::WeightVectorToDesign(const Fixed* weights, Fixed* design) const {
  Coordinates normalized{};
  for (size_t master = 0; master < masters_.size(); ++master)
    for (size_t i = 0; i < axes_.size(); ++i)
      normalized[i] += FixedToDouble(weights[master]) * masters_[master].position[i];
  ToDesignVector(normalized, design);
}

// A blend is linear along each single axis, so each target is solved exactly for its own axis. With
// two targets that is repeated until they agree (Gauss-Seidel iteration).
std::optional<MMHandler::Coordinates> MMHandler::SolveDesignForTargets(
    std::span<const Target> targets) const {
  constexpr int kRounds = 32;
  // Axes without a target keep their default coordinate.
  Coordinates at = DefaultCoordinates();
  for (int round = 0; round < kRounds; ++round) {
    for (const auto& [axis, wanted, values] : targets) {
      // Probes both ends of the axis while the others stay where they are. If the ends give 400
      // and 600, a wanted 450 lies at 50 / 200 = 0.25.
      at[axis] = 0;
      const double low = Blend(values, at);
      at[axis] = 1;
      const double range = Blend(values, at) - low;
      // The axis hardly changes these values, so no position on it can reach the target, and the
      // division would blow up.
      if (std::abs(range) < 1e-9) return std::nullopt;
      at[axis] = std::clamp((wanted - low) / range, 0.0, 1.0);
    }
  }
  return at;
}

}  // namespace kerjet
