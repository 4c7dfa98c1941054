// A gradient as clients describe it: colour stops along a line or a radius. Paints don't read the
// stops themselves; they sample the stitching function that the gradient makes of them.
#pragma once

#include <cstdint>
#include <span>

#include "color_converter.h"
#include "row_painter.h"

namespace olm {

// How an axial or radial shading goes on beyond its ends. The numbers are those that clients see.
enum class ExtendMode : int32_t { None, Before, After, Both, Repeat, Reflect };

struct GradientColorStop {
  Ref<ColorSpace> space;  // null until the stop is set
  Vector<float> values;   // one for each component
  float position = 0;
  float midpoint = 0.5f;  // where on the way to the next stop the colour is half way
};

// The colour space in which a gradient's functions are wanted.
struct GradientTarget {
  Ref<ColorSpace> space;
  const PlateOwner* port = nullptr;
  ChannelMask* channels = nullptr;    // receives the channels that any of the stops paints
  const GammaTable* gamma = nullptr;  // not null: the functions give linear light
};

}  // namespace olm

// The type behind the pointers that clients hold. It is reference-counted like other objects, and
// held by olm::Ref; a client's reference is one that a Ref has yielded.
struct OLMGradient : olm::Allocated {
 public:
  static constexpr int32_t kLinear = 0;  // any other kind is radial

  // `stops` is clamped to 1 to 256.
  OLMGradient(int32_t kind, int32_t stops, int32_t extendMode);

  void AddRef() const { ++references_; }
  void Release() const {
    if (--references_ == 0 && memory_.IsCurrent()) delete this;
  }

  int32_t Kind() const { return kind_; }
  olm::ExtendMode GetExtendMode() const { return extendMode_; }  // as given, whatever the number
  std::span<const olm::GradientColorStop> Stops() const { return stops_; }
  const olm::GradientColorStop& GetColorStop(uint16_t index) const;  // beyond the end: the last

  // The index is clamped to the stops, the midpoint to 0.13 and 0.87. A colour of an Indexed space
  // is replaced by that in its palette; OLMInternalException without one.
  void SetColorStop(int32_t index, float position, float midpoint, olm::Ref<olm::ColorSpace> space,
                    const float* values);
  uint32_t Edits() const { return edits_; }  // counts the calls of SetColorStop

  // OLMInternalException for a single stop, a stop that was never set, and positions that go back.
  void CheckPositions() const;
  olm::Ref<olm::ColorSpace> GetCommonColorSpace() const;  // null when the stops differ in it

  // A list of one function from 0..1 to the colours. Throws as CheckPositions does.
  olm::Ref<olm::FunctionList> BuildFunctions(const olm::GradientTarget& target) const;

  olm::Ref<OLMGradient> Copy() const {
    auto copy = olm::New<OLMGradient>(kind_, 0, static_cast<int32_t>(extendMode_));
    copy->stops_ = stops_;
    return copy;
  }
  // A copy with stops in `target`, whose values colorOf(stop number, values) writes.
  template <typename ColorOf>
  olm::Ref<OLMGradient> ConvertToColorSpace(const olm::Ref<olm::ColorSpace>& target,
                                            ColorOf colorOf) const {
    olm::Ref<OLMGradient> copy = Copy();
    for (size_t i = 0; i < stops_.size(); ++i) {
      olm::GradientColorStop& stop = copy->stops_[i];
      stop.space = target;
      stop.values.assign(static_cast<size_t>(target->NumComponents()), 0);
      colorOf(i, stop.values.data());
    }
    return copy;
  }

 private:
  const olm::MemoryMark memory_;
  mutable int32_t references_ = 0;
  int32_t kind_;
  olm::ExtendMode extendMode_;
  olm::Vector<olm::GradientColorStop> stops_;
  uint32_t edits_ = 0;
};
