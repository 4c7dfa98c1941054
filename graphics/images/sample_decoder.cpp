/*
 * Works out once per image what its chroma key, decode pairs and matte mean for the bytes of a
 * pixel, and keeps entries only for components they affect. FindKeyed then compares bytes with the
 * key's bounds, and Decode changes them in place. The bounds aren't put through the decode tables,
 * so FindKeyed has to see the samples before Decode does.
 */
#include "sample_decoder.h"

#include <algorithm>
#include <cstring>

#include "fixed_point.h"
#include "wide_vectors.h"

namespace olm {
namespace {

// Finds the pixels outside a chroma key, whose bounds `low` and `high` are pixels, too. Three bytes
// are read as four.
template <int kBytes>
void FindOutside(const uint8_t* pixels, int count, uint32_t low, uint32_t high,
                 uint8_t* __restrict mask) {
  for (int i = 0; i < count; ++i) {
    uint32_t pixel, outside = 0;
    // With three bytes this reads one byte beyond the pixel, so the caller must leave out the last
    // one.
    std::memcpy(&pixel, pixels + i * kBytes, sizeof pixel);
    for (int shift = 0; shift < 32; shift += 8) {
      const uint32_t sample = pixel >> shift & 255;
      outside |= static_cast<uint32_t>(sample < (low >> shift & 255)) |
                 static_cast<uint32_t>(sample > (high >> shift & 255));
    }
    // Negating turns 1 into 255 and leaves 0.
    mask[i] = static_cast<uint8_t>(-outside);
  }
}

}  // namespace

SampleDecoder::SampleDecoder(const ImageObj& image, const PixelLayout& layout)
    : bytes_(layout.bytes), alphaPlace_(layout.alpha) {
  const ColorSpace& space = *image.GetColorSpace();
  const std::span<const float> range = space.GetRange(), decode = image.Decode();
  for (int i = 0; i < space.NumComponents(); ++i) {
    // An alpha is the first component of its space, so the colours after it count from 0 again.
    const int c = i - space.HasAlpha();  // -1: the alpha
    const int place = c < 0 ? layout.alpha : ComponentPlace(layout, c);
    const double least = range.empty() ? 0 : range[2 * i],
                 most = range.empty() ? 1 : range[2 * i + 1];
    // Maps the component's range to 0 to 255: in a range from -128 to 127, the value 0 becomes
    // 128.
    const auto toByte = [&](double value) {
      return static_cast<uint8_t>(
          std::clamp(RoundToInt(255 * (value - least) / (most - least)), 0, 255));
    };
    if (const ImageObj::ChromaKey* key = image.GetChromaKey())
      keys_.push_back(
          {place, WidenSample(image, c, key->low[i]), WidenSample(image, c, key->high[i])});
    if (!decode.empty() && (decode[2 * i] != least || decode[2 * i + 1] != most)) {
      Table& table = tables_.emplace_back(
          Table{place, decode[2 * i] == most && decode[2 * i + 1] == least, {}});
      // For a pair (1, 0) in the range 0 to 1, the step is -1 / 255, so sample 0 becomes 255 and
      // sample 255 becomes 0.
      const double first = decode[2 * i], step = (decode[2 * i + 1] - first) / 255;
      for (int sample = 0; sample < 256; ++sample)
        table.decoded[sample] = toByte(first + sample * step);
    }
    if (!image.Matte().empty() && space.HasAlpha() && c >= 0)
      mattes_.push_back({place, toByte(image.Matte()[i])});
  }
}

bool SampleDecoder::ChangesAlpha() const {
  return alphaPlace_ >= 0 && std::ranges::count(tables_, alphaPlace_, &Table::place);
}

bool SampleDecoder::FindKeyed(const uint8_t* pixels, int count, uint8_t* mask) const {
  const int bytes = bytes_;
  int found = 0;
  if (bytes == 3 || bytes == 4) {
    uint32_t low = 0, high = ~uint32_t{0};
    for (const Key key : keys_) {
      low |= uint32_t{key.low} << 8 * key.place;
      // Turns a byte of ones into the bound: for 0x30, 0xFF ^ 0xCF = 0x30. Bytes without a key
      // keep the bounds 0 and 255, which no sample lies outside, nor does the stray fourth byte of
      // three.
      high ^= uint32_t{static_cast<uint8_t>(~key.high)} << 8 * key.place;
    }
    found = bytes == 4 ? count : std::max(count - 1, 0);
    if (bytes == 4)
      InWideVectors<FindOutside<4>>(pixels, found, low, high, mask);
    else
      InWideVectors<FindOutside<3>>(pixels, found, low, high, mask);
  }
  // The loop below only adds bits, so the rest of the mask must start at 0. It covers the last
  // pixel of three bytes, and all pixels of other sizes.
  std::memset(mask + found, 0, static_cast<size_t>(count - found));
  for (const Key key : keys_) {
    const uint8_t* samples = pixels + key.place;
    for (int i = found; i < count; ++i) {
      const uint8_t sample = samples[i * bytes];
      mask[i] |= static_cast<uint8_t>(-(sample < key.low || sample > key.high));
    }
  }
  return std::memchr(mask, 0, static_cast<size_t>(count));
}

void SampleDecoder::Decode(uint8_t* pixels, int count) const {
  const int bytes = bytes_;
  for (const Table& table : tables_) {
    uint8_t* samples = pixels + table.place;
    if (table.inverts && bytes == 1) {  // as in every stencil
      for (int i = 0; i < count; ++i) samples[i] = static_cast<uint8_t>(~samples[i]);
      continue;
    }
    for (int i = 0; i < count; ++i) samples[i * bytes] = table.decoded[samples[i * bytes]];
  }
  // The tables have run by now, so the matte is removed with the decoded alpha.
  if (mattes_.empty()) return;
  for (int i = 0; i < count; ++i, pixels += bytes) {
    const int alpha = pixels[alphaPlace_];
    // An alpha of 0 can't be divided by, and 255 would give the sample back unchanged.
    if (alpha == 0 || alpha == 255) continue;
    for (const Matte& matte : mattes_) {
      // With alpha 128 and a matte of 255, a stored 191 gives (48705 - 32385) / 128 = 127. A
      // stored 100 doesn't fit that matte and comes out negative, hence the clamping.
      const int own = (pixels[matte.place] * 255 - (255 - alpha) * matte.value) / alpha;
      pixels[matte.place] = static_cast<uint8_t>(std::clamp(own, 0, 255));
    }
  }
}

}  // namespace olm
