/*
 * Blends Lab colours by way of RGB. Source and backdrop are converted to RGB, the RGB proc of the
 * same mode blends them, and the result goes back to Lab, where the backdrop's alpha weights it
 * against the untouched source. A table with one instance of this path per mode serves the lookup.
 */
#include "lab_blend.h"

#include <array>
#include <utility>

#include "alpha_tables.h"
#include "device_color.h"

namespace olm {
namespace {

constexpr int kComponents = 3;

void Convert(ColorFamily from, ColorFamily to, const PixelPlanes& source, int count,
             PixelPlanes& destination) {
  // The row procs take interleaved bytes, so component c of pixel i sits at 3 * i + c. The buffers
  // hold kWidth pixels, which count must not exceed.
  uint8_t given[kComponents * PixelPlanes::kWidth], wanted[kComponents * PixelPlanes::kWidth];
  for (int c = 0; c < kComponents; ++c)
    for (int i = 0; i < count; ++i) given[kComponents * i + c] = source.component[c][i];
  GetDeviceRowProc(from, to)(given, kComponents, wanted, kComponents, count, {});
  for (int c = 0; c < kComponents; ++c)
    for (int i = 0; i < count; ++i) destination.component[c][i] = wanted[kComponents * i + c];
}

// The backdrop's alpha says how much of the blended colour replaces the source's.
template <int32_t kMode>
void Blend(PixelPlanes& source, const PixelPlanes& backdrop, const uint8_t* alpha, int, int count) {
  PixelPlanes own, below, blended;
  Convert(ColorFamily::Lab, ColorFamily::RGB, source, count, own);
  Convert(ColorFamily::Lab, ColorFamily::RGB, backdrop, count, below);
  // Passing no alpha leaves the weighting to the loop below, so it happens once.
  GetBlendProc(ColorFamily::RGB, kComponents, kMode)(own, below, nullptr, kComponents, count);
  Convert(ColorFamily::RGB, ColorFamily::Lab, own, count, blended);
  for (int c = 0; c < kComponents; ++c)
    for (int i = 0; i < count; ++i)
      source.component[c][i] =
          MixAlpha(blended.component[c][i], source.component[c][i], alpha ? alpha[i] : 255);
}

template <int32_t... kModes>
constexpr std::array<BlendProc*, sizeof...(kModes)> ProcsOf(
    std::integer_sequence<int32_t, kModes...>) {
  return {Blend<kModes>...};
}

}  // namespace

BlendProc* GetLabBlendProc(int32_t mode) {
  static constexpr auto kProcs = ProcsOf(std::make_integer_sequence<int32_t, kBlendModes>());
  // Blend calls the RGB proc unchecked, so modes without one must stop here.
  const bool isNormal = !GetBlendProc(ColorFamily::RGB, kComponents, mode);
  return isNormal ? nullptr : kProcs[static_cast<size_t>(mode)];
}

}  // namespace olm
