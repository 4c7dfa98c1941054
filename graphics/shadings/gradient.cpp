// Between two stops lies an exponential piece whose exponent puts the halfway colour on the
// midpoint. Before the first stop and after the last, constant pieces fill up 0..1.

#include "gradient.h"

#include <algorithm>
#include <cmath>

#include "interp_function.h"
#include "stitch_function.h"

using namespace olm;

namespace {

constexpr int32_t kMostStops = 256;
// At either limit the exponent in Stitcher::Add is log 0.5 / log 0.87, about 4.98, the steepest it
// gets.
constexpr float kLeastMidpoint = 0.13f, kMostMidpoint = 0.87f;

// Flags that must hold for every stop are and-ed, those for which one stop is enough are or-ed.
// BuildFunctions lets the first stop fill `all` and merges only the later ones, so the and-ed
// flags start from a real stop.
void AddChannels(ChannelMask& all, const ChannelMask& stop) {
  all.paintsNone &= stop.paintsNone;
  all.onlyNone &= stop.onlyNone;
  all.isAll &= stop.isAll;
  all.paintsAll |= stop.paintsAll;
  all.converted |= stop.converted;
  for (size_t c = 0; c < std::size(all.paints); ++c) all.paints[c] |= stop.paints[c];
}

Vector<float> ColorIn(const GradientTarget& target, const GradientColorStop& stop,
                      ChannelMask& channels) {
  Vector<float> color(static_cast<size_t>(target.space->NumComponents()));
  ConvertOneColorWithAlpha(stop.space, target.space, stop.values.data(), color.data(), target.port,
                           &channels);
  // The table is indexed by a byte, so linear light has at most 256 levels here. With alpha the
  // subspan starts at 1, which leaves the alpha as it was.
  if (target.gamma && target.space->GetRange().empty())
    for (float& value : std::span(color).subspan(target.space->HasAlpha()))
      value = target.gamma->forward[UnitToByte(value)] / 65535.0f;
  return color;
}

// Collects the pieces of the stitching function.
class Stitcher {
 public:
  explicit Stitcher(const ColorSpace& space)
      : range_(space.GetFullRange()), outputs_(static_cast<uint32_t>(space.NumComponents())) {}

  void Add(float start, float midpoint, const Vector<float>& from, const Vector<float>& to) {
    // Exponents below 1 would be infinitely steep at 0: such pieces run backwards instead.
    const bool reversed = midpoint < 0.5f;
    // For a midpoint of 0.25 the ends swap and the exponent is log 0.5 / log 0.75, about 2.41. The
    // encoding below turns the input 0.25 into 0.75, whose power is then 0.5. A midpoint of 0.5
    // gives exponent 1, a straight ramp.
    const OLMInterpFunctionParams params{
        (reversed ? to : from).data(), (reversed ? from : to).data(),
        static_cast<float>(std::log(0.5) / std::log(double{reversed ? 1 - midpoint : midpoint}))};
    // A stitching function of n pieces has n - 1 bounds, so the first start is dropped. The test
    // works only before this piece's encoding is added.
    if (!encode_.empty()) bounds_.push_back(start);
    encode_.insert(encode_.end(), {reversed ? 1.0f : 0.0f, reversed ? 0.0f : 1.0f});
    pieces_->Add(
        New<InterpFunction>(FunctionSignature{1, nullptr, outputs_, range_.data()}, params));
  }

  Ref<Function> Finish() {
    return New<StitchFunction>(FunctionSignature{1, nullptr, outputs_}, pieces_, bounds_.data(),
                               encode_.data());
  }

 private:
  Vector<float> range_, bounds_, encode_;
  uint32_t outputs_;
  Ref<FunctionList> pieces_ = New<FunctionList>();
};

}  // namespace

// At least one stop exists, even for the 0 that Copy passes, so front(), back() and size() - 1 are
// valid everywhere.
OLMGradient::OLMGradient(int32_t kind, int32_t stops, int32_t extendMode)
    : kind_(kind),
      extendMode_(ExtendMode{extendMode}),
      stops_(static_cast<size_t>(std::clamp(stops, 1, kMostStops))) {}

const GradientColorStop& OLMGradient::GetColorStop(uint16_t index) const {
  return stops_[std::min<size_t>(index, stops_.size() - 1)];
}

void OLMGradient::SetColorStop(int32_t index, float position, float midpoint, Ref<ColorSpace> space,
                               const float* values) {
  if (space->GetFamily() == ColorFamily::Indexed) {
    // ConvertToBase gives colour components alone, hence the base without alpha. Only the inner
    // call counts the edit.
    const Ref<ColorSpace>& base = space->GetBase();
    Vector<float> color(static_cast<size_t>(base->NumColorComponents()));
    space->ConvertToBase(values, color.data(), *base);
    return SetColorStop(index, position, midpoint, base->WithAlpha(false), color.data());
  }
  ++edits_;
  // A NaN midpoint fails the comparison and becomes 0.13.
  stops_[std::min(static_cast<size_t>(std::max(index, 0)), stops_.size() - 1)] = {
      space,
      {values, values + space->NumComponents()},
      position,
      midpoint >= kLeastMidpoint ? std::min(midpoint, kMostMidpoint) : kLeastMidpoint};
}

void OLMGradient::CheckPositions() const {
  if (stops_.size() < 2) throw OLMInternalException("a gradient needs two colour stops");
  // Equal positions pass and make a sharp edge. The negated comparison also rejects NaN, which a
  // plain `<` would let through.
  for (size_t i = 0; i < stops_.size(); ++i)
    if (!stops_[i].space || (i > 0 && !(stops_[i].position >= stops_[i - 1].position)))
      throw OLMInternalException("a gradient's colour stops are missing or go back");
}

Ref<ColorSpace> OLMGradient::GetCommonColorSpace() const {
  const Ref<ColorSpace>& first = stops_.front().space;
  // If the first stop is unset, the search ends before `*first` is read.
  const bool common = std::ranges::all_of(stops_, [&](const GradientColorStop& stop) {
    return stop.space && stop.space->Equal(*first);
  });
  return common ? first : nullptr;
}

Ref<FunctionList> OLMGradient::BuildFunctions(const GradientTarget& target) const {
  CheckPositions();
  Stitcher stitcher(*target.space);
  ChannelMask channels;
  Vector<float> color = ColorIn(target, stops_.front(), channels);
  if (stops_.front().position != 0) stitcher.Add(0, 0.5f, color, color);
  // Stops at 0.2 and 0.8 give three pieces with the bounds 0.2 and 0.8. The midpoint comes from
  // the stop where a piece starts, so that of the last stop has no effect.
  for (size_t i = 1; i < stops_.size(); ++i) {
    ChannelMask ofStop;
    Vector<float> next = ColorIn(target, stops_[i], ofStop);
    AddChannels(channels, ofStop);
    stitcher.Add(stops_[i - 1].position, stops_[i - 1].midpoint, color, next);
    color = std::move(next);
  }
  if (stops_.back().position != 1) stitcher.Add(stops_.back().position, 0.5f, color, color);
  if (target.channels) *target.channels = channels;
  return New<FunctionList>(stitcher.Finish());
}
