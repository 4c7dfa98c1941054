/*
 * Tabulates the colors of a shading's functions between t0 and t1 as bytes, so that painting can
 * look them up by index. The constructor checks the functions, picks a number of entries,
 * evaluates them and starts over with the largest number if neighbors differ too much.
 * ShadingPixel settles the layout of the bytes that evaluation, conversion and the outside color
 * share. A ramp can then be converted to another space, and SetOutside fills the extra pixel
 * behind its last entry.
 */
#include "color_ramp.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "fixed_point.h"

namespace olm {
namespace {

// The function that needs the most steps decides. The limit is applied before the cast, as a large
// double may not fit an int.
int EntriesFor(std::span<const Ref<Function>> functions, float t0, float t1) {
  double steps = 0;
  for (const Ref<Function>& function : functions)
    steps = std::max(steps, function->StepsBetween(t0, t1));
  return static_cast<int>(std::min<double>(steps, ColorRamp::kMostEntries));
}

// Bytes of linear light would be too coarse in the dark, so the values are taken one by one.
void EvaluateLight(const Function& function, const FunctionRun& run, float t0, float step,
                   const GammaTable& gamma, bool hasAlpha) {
  Vector<float> values(static_cast<size_t>(function.DimOut()));
  for (int i = 0; i < run.count; ++i) {
    // Multiplying afresh, rather than adding step each time, keeps rounding errors from piling up.
    const float t = t0 + static_cast<float>(i) * step;
    function.Evaluate(&t, values.data());
    for (int c = 0; c < function.DimOut(); ++c)
      run.bytes[static_cast<size_t>(i) * run.stride + static_cast<size_t>(c)] =
          c < hasAlpha ? UnitToByte(values[c])
                       : gamma.Inverse(static_cast<uint16_t>(
                             std::clamp(values[c], 0.0f, 1.0f) * 65535 + 0.5f));
  }
}

}  // namespace

// Three components without alpha are padded to 4 bytes; one component stays at 1. The initializer
// of padded reads hasAlpha, which therefore has to be declared before it.
ShadingPixel::ShadingPixel(const ColorSpace& space)
    : hasAlpha(space.HasAlpha()), padded(!hasAlpha && space.NumComponents() == 3) {
  bytes = static_cast<size_t>(space.NumComponents() + padded);
  if (space.GetFamily() == ColorFamily::Indexed) {
    decode = {0, 1 / 255.0f};  // the byte is the index
    return;
  }
  // Each component adds its minimum and the reciprocal of its width: a range from -128 to 127 adds
  // -128 and 1/255.
  const std::span<const float> range = space.GetRange();
  for (size_t i = 0; i < range.size(); i += 2)
    decode.insert(decode.end(), {range[i], 1 / (range[i + 1] - range[i])});
}

void RequireOutputsFor(const ColorSpace& space, std::span<const Ref<Function>> functions) {
  // The sum has 64 bits so that it can't overflow. Three components may come from one function
  // with three outputs or from three with one each.
  int64_t outputs = 0;
  for (const Ref<Function>& function : functions) outputs += function->DimOut();
  if (outputs != space.NumComponents())
    throw OLMInternalException(
        "a shading's functions must have one output for each component of its space");
}

void RequireDomains(std::span<const Ref<Function>> functions, float t0, float t1) {
  // Written as a negation so that NaN is refused as well.
  for (const Ref<Function>& function : functions)
    if (!(function->Domain()[0] <= t0 && function->Domain()[1] >= t1))
      throw OLMInternalException("a shading's functions aren't defined from t0 to t1");
}

// The extra pixel, at index entries, is the one that SetOutside fills: with 256 entries of 4 bytes
// it starts at byte 1024.
ColorRamp::ColorRamp(const ShadingPixel& pixel, int entries)
    : pixel_(pixel),
      entries_(entries),
      bytes_(static_cast<size_t>(entries + 1) * pixel.bytes + PixelTable::kSlack) {}

ColorRamp::ColorRamp(std::span<const Ref<Function>> functions, const ColorSpace& space, float t0,
                     float t1, const RampEnds& ends, const GammaTable* gamma) {
  RequireOutputsFor(space, functions);
  RequireDomains(functions, t0, t1);
  // Runs twice at most: the second pass has kMostEntries and returns whatever the leaps. The
  // checks above come first because an empty list of functions would give 0 entries.
  for (int entries = EntriesFor(functions, t0, t1);; entries = kMostEntries) {
    *this = ColorRamp(ShadingPixel(space), entries);
    // Both ends have an entry, so 5 entries from 0 to 1 are 0.25 apart.
    const int last = entries - 1;
    const float step = (t1 - t0) / static_cast<float>(last);
    ForEachFunction(functions, pixel_.RunAt(bytes_.data(), entries),
                    [&](const Function& function, const FunctionRun& run) {
                      if (gamma)
                        return EvaluateLight(function, run, t0, step, *gamma, space.HasAlpha());
                      // The ends are evaluated after the run, which would otherwise overwrite
                      // them.
                      function.EvaluateRun(run, t0, step);
                      if (ends.first) function.EvaluateEnd(run.Part(0, 1), t0);
                      if (ends.last) function.EvaluateEnd(run.Part(last, 1), t1);
                    });
    if (entries == kMostEntries || !HasLeaps()) return;
  }
}

// Whether the colours of neighbouring entries differ visibly.
bool ColorRamp::HasLeaps() const {
  constexpr int kMostLevels = 2;
  const size_t bytes = pixel_.bytes, end = static_cast<size_t>(entries_) * bytes;
  int most = 0;
  // Compares a byte with the same one of the pixel before: 10 and 12 pass, 10 and 13 are a leap.
  // The extra pixel at the end isn't looked at.
  for (size_t i = bytes; i < end; ++i)
    most = std::max(most, std::abs(bytes_[i] - bytes_[i - bytes]));
  return most > kMostLevels;
}

// The outside pixel isn't converted, so SetOutside has to be called on the result. If the new
// pixels have alpha, it is copied from the first byte of the old ones, which must then be alpha
// too.
ColorRamp ColorRamp::Converted(ColorConverter& converter, const ShadingPixel& pixel) const {
  ColorRamp ramp(pixel, entries_);
  converter.ConvertRow(bytes_.data(), ramp.bytes_.data(), entries_, pixel_.HasLeadingByte());
  if (pixel.hasAlpha)
    for (size_t i = 0; i < static_cast<size_t>(entries_); ++i)
      ramp.bytes_[i * pixel.bytes] = bytes_[i * pixel_.bytes];
  return ramp;
}

void ColorRamp::SetOutside(std::span<const uint8_t> pixel) {
  std::ranges::copy(pixel, &bytes_[static_cast<size_t>(entries_) * pixel_.bytes]);
}

}  // namespace olm
