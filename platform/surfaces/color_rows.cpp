/*
 * Reads and writes pixels of 1 to 32 bits as stored values and translates these to and from 24-bit
 * colours. Reading goes through GetValue and ColorOf, writing through ValueOf and SetValue, and
 * ValueMap joins ColorOf to ValueOf to carry values from one format to another. Up to 8 bits a
 * value is a palette index, so ValueOf searches for the nearest colour and keeps recent answers in
 * found_. Access to a pixel checks neither its position nor the record; IsValid does the latter.
 */
#include "color_rows.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>

namespace surfaces {

bool IsDepth(int32_t depth) {
  return depth == 1 || depth == 4 || depth == 8 || depth == 15 || depth == 16 || depth == 24 ||
         depth == 32;
}

bool IsValid(const SurfacePixels* pixels) {
  return pixels && pixels->base && pixels->width > 0 && pixels->height > 0 &&
         IsDepth(pixels->depth) &&
         pixels->rowBytes >= (size_t(pixels->width) * BitsPerPixel(pixels->depth) + 7) / 8 &&
         (pixels->depth > 8 || (pixels->palette.colors && pixels->palette.count > 0));
}

bool AreStoredAlike(const SurfacePixels& a, const SurfacePixels& b) {
  // Below 8 bits a span can begin inside a byte, where copying whole bytes would hit its
  // neighbours.
  if (a.depth != b.depth || a.depth < 8) return false;
  return a.depth > 8 || std::ranges::equal(std::span(a.palette.colors, a.palette.count),
                                           std::span(b.palette.colors, b.palette.count));
}

ColorRows::ColorRows(const SurfacePixels& pixels) : pixels_(pixels) {
  if (pixels.depth <= 8)
    palette_ = {pixels.palette.colors, size_t(std::min(pixels.palette.count, 1 << pixels.depth))};
}

uint32_t ColorRows::GetValue(int x, int y) const {
  const uint8_t* row = pixels_.base + y * pixels_.rowBytes;
  switch (pixels_.depth) {
    case 1:
      // The leftmost pixel has the highest bit: x = 0 is shifted by 7, x = 7 by 0.
      return row[x >> 3] >> (~x & 7) & 1;
    case 4:
      return row[x >> 1] >> (~x & 1) * 4 & 15;
    case 8:
      return row[x];
    case 15:
    case 16:
      return (row[2 * x] | row[2 * x + 1] << 8) & 0x7FFF;
  }
  const uint8_t* pixel = row + size_t(x) * (pixels_.depth / 8);
  return pixel[0] | pixel[1] << 8 | pixel[2] << 16;
}

void ColorRows::SetValue(int x, int y, uint32_t value) const {
  const int bits = BitsPerPixel(pixels_.depth);
  uint8_t* pixel = AddressOf(pixels_, x, y);
  if (bits < 8) {
    // With 4 bits, x = 2 gives a shift of 4 and x = 3 one of 0. The value isn't masked, so it must
    // fit in its bits or it can spill into the neighbour's.
    const int shift = 8 - bits - x * bits % 8;
    *pixel = static_cast<uint8_t>((*pixel & ~(((1 << bits) - 1) << shift)) | value << shift);
  } else {
    // At most three bytes, so the fourth of a 32-bit pixel stays as it was.
    for (int i = 0; i < std::min(bits / 8, 3); ++i) pixel[i] = static_cast<uint8_t>(value >> 8 * i);
  }
}

void ColorRows::GetValues(int x, int y, std::span<uint32_t> values) const {
  const uint8_t* pixel = AddressOf(pixels_, x, y);
  if (pixels_.depth == 8)
    for (uint32_t& value : values) value = *pixel++;
  else
    for (uint32_t& value : values) value = GetValue(x++, y);
}

void ColorRows::SetValues(int x, int y, std::span<const uint32_t> values) const {
  uint8_t* pixel = AddressOf(pixels_, x, y);
  if (pixels_.depth == 8)
    for (const uint32_t value : values) *pixel++ = static_cast<uint8_t>(value);
  else
    for (const uint32_t value : values) SetValue(x++, y, value);
}

SurfaceColor ColorRows::ColorOf(uint32_t value) const {
  if (pixels_.depth <= 8) return value < palette_.size() ? palette_[value] & kWhite : 0;
  if (pixels_.depth > 16) return value;
  // The upper bits are repeated below, so that 31 becomes 255 and not 248.
  const auto widen = [&](int shift) {
    const uint32_t five = value >> shift & 31;
    return five << 3 | five >> 2;
  };
  return widen(10) << 16 | widen(5) << 8 | widen(0);
}

uint32_t ColorRows::ValueOf(SurfaceColor color) {
  if (pixels_.depth > 16) return color;
  if (pixels_.depth > 8) return ToFiveBitsEach(color);
  // The product's top 8 bits pick one of 256 places. Another colour found there is replaced, so a
  // clash costs only a new search.
  Found& found = found_[color * 0x9E3779B1u >> 24];
  if (found.color != color) found = {color, Search(color)};
  return found.index;
}

// The first entry whose largest difference in a component is least, then the sum of the three.
uint8_t ColorRows::Search(SurfaceColor color) const {
  // Distance and index make one number, so that the loop has no branch and takes vectors.
  int best = INT_MAX;
  for (int i = 0; i < static_cast<int>(palette_.size()); ++i) {
    const auto apart = [&](int shift) {
      return std::abs(int(color >> shift & 255) - int(palette_[i] >> shift & 255));
    };
    const int red = apart(16), green = apart(8), blue = apart(0);
    const int largest = std::max(red, std::max(green, blue));
    // The sum is at most 765 and fits in the 10 bits between index and largest difference.
    // Differences of 3, 0 and 1 at index 5 give 3 << 18 | 4 << 8 | 5 = 787461, and the low byte is
    // the index again.
    best = std::min(best, largest << 18 | (red + green + blue) << 8 | i);
  }
  return static_cast<uint8_t>(best);
}

ValueMap::ValueMap(const ColorRows& from, int fromDepth, ColorRows& to) : from_(from), to_(to) {
  // The table stays empty then, which tells Of to convert each value by itself.
  if (fromDepth > 8) return;
  for (uint32_t value = 0; value < 1u << fromDepth; ++value)
    table_.push_back(to.ValueOf(from.ColorOf(value)));
}

}  // namespace surfaces
