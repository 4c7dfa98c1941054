#include "color_ramp.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "stitch_function.h"

namespace olm {
namespace {

constexpr int kEntriesPerPiece = 256, kMostEntries = 4096;

// Enough for the narrowest piece of a stitching function.
int EntriesFor(const Function& function, float t0, float t1) {
  if (function.Type() != FunctionType::Stitching) return kEntriesPerPiece;
  const float whole = std::abs(t1 - t0);
  float narrowest = whole, start = t0;
  for (const float bound : static_cast<const StitchFunction&>(function).Bounds())
    narrowest = std::min(narrowest, std::abs(bound - std::exchange(start, bound)));
  narrowest = std::min(narrowest, std::abs(t1 - start));
  if (whole == 0) return kEntriesPerPiece;
  return std::clamp(FloorToInt(kEntriesPerPiece * whole / narrowest), kEntriesPerPiece,
                    kMostEntries);
}

// Gives the entries of `end` the function's colour at t, if it is more than `step` levels from that of
// the entry `nearest`.
void TakeEnd(const Function& function, float t, int step, const FunctionRun& nearest,
             const FunctionRun& end) {
  const auto outputs = static_cast<size_t>(function.DimOut());
  Vector<uint8_t> color(nearest.bytes, nearest.bytes + outputs);
  function.EvaluateEnd({color.data(), outputs, 1, nearest.outputMap}, t);
  const auto isNear = [=](uint8_t a, uint8_t b) { return std::abs(a - b) <= step; };
  if (std::ranges::equal(color, std::span(nearest.bytes, outputs), isNear)) return;
  for (size_t i = 0; i < static_cast<size_t>(end.count); ++i)
    std::ranges::copy(color, end.bytes + i * end.stride);
}

}  // namespace

ShadingPixel::ShadingPixel(const ColorSpace& space)
    : hasAlpha(space.HasAlpha()), padded(!hasAlpha && space.NumComponents() == 3) {
  bytes = static_cast<size_t>(space.NumComponents() + padded);
  if (space.GetFamily() == ColorFamily::Indexed) {
    decode = {0, 1 / 255.0f};  // the byte is the index
    return;
  }
  const std::span<const float> range = space.GetRange();
  for (size_t i = 0; i < range.size(); i += 2)
    decode.insert(decode.end(), {range[i], 1 / (range[i + 1] - range[i])});
}

void RequireOutputsFor(const ColorSpace& space, std::span<const Ref<Function>> functions) {
  int64_t outputs = 0;
  for (const Ref<Function>& function : functions) outputs += function->DimOut();
  if (outputs != space.NumComponents())
    throw OLMInternalException(
        "a shading's functions must have one output for each component of its space");
}

ColorRamp::ColorRamp(const ShadingPixel& pixel, int entries)
    : pixel_(pixel),
      entries_(entries),
      bytes_(static_cast<size_t>(entries + 1) * pixel.bytes + PixelTable::kSlack) {}

ColorRamp::ColorRamp(std::span<const Ref<Function>> functions, const ColorSpace& space, float t0,
                     float t1, const RampEnds& ends) {
  RequireOutputsFor(space, functions);
  *this = ColorRamp(ShadingPixel(space), EntriesFor(*functions.front(), t0, t1));
  const float step = (t1 - t0) / static_cast<float>(entries_);
  // That of the steepest piece between two stops of a gradient, unless pieces are too narrow for it.
  const int usualStep = entries_ < kMostEntries ? 5 : 1;
  ForEachFunction(
      functions, pixel_.RunAt(bytes_.data(), entries_),
      [&](const Function& function, const FunctionRun& run) {
        const std::span<const float> domain = function.Domain();
        if (!(domain[0] <= t0 && domain[1] >= t1))
          throw OLMInternalException("a shading's functions aren't defined from t0 to t1");
        function.EvaluateRun(run, t0, step);
        const int last = run.count - 1;
        if (ends.first) TakeEnd(function, t0, usualStep, run, run.Part(0, ends.first));
        if (ends.last)
          TakeEnd(function, t1, usualStep, run.Part(last, 1),
                  run.Part(run.count - ends.last, ends.last));
      });
}

ColorRamp ColorRamp::Converted(ColorConverter& converter, const ShadingPixel& pixel) const {
  ColorRamp ramp(pixel, entries_);
  converter.ConvertRow(bytes_.data(), ramp.bytes_.data(), entries_, pixel_.HasLeadingByte());
  if (pixel.hasAlpha)
    for (size_t i = 0; i < static_cast<size_t>(entries_); ++i)
      ramp.bytes_[i * pixel.bytes] = bytes_[i * pixel_.bytes];
  return ramp;
}

void ColorRamp::FromLinearLight(const GammaTable& gamma) {
  const size_t end = static_cast<size_t>(entries_) * pixel_.bytes;
  for (size_t entry = 0; entry < end; entry += pixel_.bytes)
    for (size_t i = entry + pixel_.HasLeadingByte(); i < entry + pixel_.bytes; ++i)
      bytes_[i] = gamma.Inverse(static_cast<uint16_t>(bytes_[i] * 257));
}

void ColorRamp::SetOutside(std::span<const uint8_t> pixel) {
  std::ranges::copy(pixel, &bytes_[static_cast<size_t>(entries_) * pixel_.bytes]);
}

}  // namespace olm
