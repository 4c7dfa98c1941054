// The design space of a multiple-master font. A design vector has a value for each axis, in the
// font's own units; normalised, each lies between 0 and 1. A weight vector says how much of each
// master goes into the blend. Masters are taken to stand at the corners of the space.
#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <span>
#include <string_view>

#include "engine_memory.h"
#include "fixed_point.h"
#include "font_limits.h"
#include "ps_entries.h"

namespace kerjet {

class MMHandler {
 public:
  using Coordinates = std::array<double, kMaxDesignAxes>;  // normalised

  struct MapPoint {
    double design, normalized;
  };
  struct Axis {
    std::string_view name;  // points into the font program
    Vector<MapPoint> map;   // ascending; two points or more
  };
  struct Master {
    Coordinates position{};
    double defaultWeight = 0;
    double stdHW = 0, stdVW = 0;  // stem widths in font units; 0 if the font doesn't say
  };
  // Asks that a value which the masters have (a stem, an advance) blends to `wanted`.
  struct Target {
    size_t axis;  // the axis to move for it
    double wanted;
    std::span<const double> masterValues;
  };

  // Nothing for a font without masters, and for one whose description of them is inconsistent.
  static std::optional<MMHandler> Read(const PsEntries& font, const PsEntries& privateDict);

  std::span<const Axis> Axes() const { return axes_; }
  std::span<const Master> Masters() const { return masters_; }

  // `design` has a value for each axis; those out of range count as the nearest end.
  Coordinates NormalizeDesignVector(const Fixed* design) const;
  void ToDesignVector(const Coordinates& normalized, Fixed* design) const;
  Coordinates DefaultCoordinates() const;

  // `weights` has a value for each master. They add up to exactly 1.
  void DesignToWeightVector(const Fixed* design, Fixed* weights) const;
  void WeightVectorToDesign(const Fixed* weights, Fixed* design) const;

  // The coordinates that hit the targets or, inside the space, come nearest; axes without a target
  // keep their default. Nothing when an axis has no effect on its target.
  std::optional<Coordinates> SolveDesignForTargets(std::span<const Target> targets) const;

 private:
  double Weight(const Master& master, const Coordinates& at) const;
  double Blend(std::span<const double> masterValues, const Coordinates& at) const;

  Vector<Axis> axes_;
  Vector<Master> masters_;
};

}  // namespace kerjet
