#include "color_ramp.h"

#include <immintrin.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "stitch_function.h"
#include "vector_width.h"

namespace olm {
namespace {

constexpr int kEntriesPerPiece = 256, kMostEntries = 4096;
constexpr size_t kSlack = 64;  // after the last entry, for loads of whole vectors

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

// With a constant `kBytes` a pixel is one move; 0 stands for any size.
template <size_t kBytes>
void CopyEntries(const uint8_t* entries, size_t bytes, std::span<const int32_t> indexes,
                 uint8_t* pixels) {
  if (kBytes) bytes = kBytes;
#pragma GCC unroll 4
  for (const int32_t index : indexes) {
    std::memcpy(pixels, entries + static_cast<size_t>(index) * bytes, bytes);
    pixels += bytes;
  }
}

// Neighbouring pixels mostly take neighbouring entries. Of entries that fill one vector, any vector
// of pixels is made by one instruction. Where they lie farther apart, the next ones will, too.
constexpr size_t kSteepStretch = 64;

int32_t FirstEntry(std::span<const int32_t> indexes, size_t count) {
  return std::max(std::min(indexes[0], indexes[count - 1]) - 1, 0);
}

[[gnu::target("avx512f")]] void CopyWordsIn512Bits(const uint8_t* entries, size_t,
                                                   std::span<const int32_t> indexes,
                                                   uint8_t* pixels) {
  for (size_t count = 16; indexes.size() >= count; count = 16) {
    const int32_t first = FirstEntry(indexes, count);
    const __m512i places =
        _mm512_sub_epi32(_mm512_loadu_si512(indexes.data()), _mm512_set1_epi32(first));
    if (_mm512_cmplt_epu32_mask(places, _mm512_set1_epi32(16)) == 0xFFFF) {
      const __m512i near = _mm512_loadu_si512(entries + 4 * first);
      _mm512_storeu_si512(pixels, _mm512_maskz_permutexvar_epi32(0xFFFF, places, near));
    } else {
      count = std::min(indexes.size(), kSteepStretch);
      CopyEntries<4>(entries, 4, indexes.first(count), pixels);
    }
    indexes = indexes.subspan(count);
    pixels += 4 * count;
  }
  CopyEntries<4>(entries, 4, indexes, pixels);
}

[[gnu::target("avx2")]] void CopyWordsIn256Bits(const uint8_t* entries, size_t,
                                                std::span<const int32_t> indexes, uint8_t* pixels) {
  for (size_t count = 8; indexes.size() >= count; count = 8) {
    const int32_t first = FirstEntry(indexes, count);
    const __m256i places =
        _mm256_sub_epi32(_mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(indexes.data())),
                         _mm256_set1_epi32(first));
    if (_mm256_testz_si256(places, _mm256_set1_epi32(-8))) {
      const __m256i near =
          _mm256_loadu_si256(reinterpret_cast<const __m256i_u*>(entries + 4 * first));
      _mm256_storeu_si256(reinterpret_cast<__m256i_u*>(pixels),
                          _mm256_permutevar8x32_epi32(near, places));
    } else {
      count = std::min(indexes.size(), kSteepStretch);
      CopyEntries<4>(entries, 4, indexes.first(count), pixels);
    }
    indexes = indexes.subspan(count);
    pixels += 4 * count;
  }
  CopyEntries<4>(entries, 4, indexes, pixels);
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
  if (outputs != space.NumComponents()) throw OLMInternalException();
}

ColorRamp::ColorRamp(const ShadingPixel& pixel, int entries)
    : pixel_(pixel),
      entries_(entries),
      bytes_(static_cast<size_t>(entries + 1) * pixel.bytes + kSlack) {}

ColorRamp::ColorRamp(std::span<const Ref<Function>> functions, const ColorSpace& space, float t0,
                     float t1) {
  RequireOutputsFor(space, functions);
  *this = ColorRamp(ShadingPixel(space), EntriesFor(*functions.front(), t0, t1));
  const float step = (t1 - t0) / static_cast<float>(entries_);
  ForEachFunction(functions, pixel_.RunAt(bytes_.data(), entries_),
                  [&](const Function& function, const FunctionRun& run) {
                    const std::span<const float> domain = function.Domain();
                    if (!(domain[0] <= t0 && domain[1] >= t1)) throw OLMInternalException();
                    function.EvaluateRun(run, t0, step);
                  });
}

ColorRamp ColorRamp::Converted(ColorConverter& converter, const ShadingPixel& pixel) const {
  if (!converter.NeedsConversion()) return *this;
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

void ColorRamp::Lookup(std::span<const int32_t> indexes, uint8_t* pixels) const {
  static constexpr decltype(&CopyEntries<4>) kCopyWords[] = {CopyEntries<4>, CopyWordsIn256Bits,
                                                             CopyWordsIn512Bits};
  const size_t size = pixel_.bytes;
  const auto copy = size == 4   ? kCopyWords[static_cast<size_t>(vectorWidth)]
                    : size == 1 ? CopyEntries<1>
                    : size == 2 ? CopyEntries<2>
                    : size == 5 ? CopyEntries<5>
                                : CopyEntries<0>;
  copy(bytes_.data(), size, indexes, pixels);
}

}  // namespace olm
