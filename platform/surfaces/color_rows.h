// Conversion between pixels of every depth and rows of colours.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "surfaces.h"

namespace surfaces {

inline constexpr SurfaceColor kWhite = 0xFFFFFF;

bool IsDepth(int32_t depth);
inline int BitsPerPixel(int32_t depth) { return depth == 15 ? 16 : depth; }
// Whether a caller's record describes rows that can be there.
bool IsValid(const SurfacePixels* pixels);

// Whether rows of the two can be copied byte by byte without changing a colour.
bool AreStoredAlike(const SurfacePixels& a, const SurfacePixels& b);

inline uint8_t* AddressOf(const SurfacePixels& pixels, int x, int y) {
  return pixels.base + y * pixels.rowBytes + size_t(x) * BitsPerPixel(pixels.depth) / 8;
}

constexpr uint16_t ToFiveBitsEach(SurfaceColor color) {
  return (color >> 9 & 0x7C00) | (color >> 6 & 0x3E0) | (color >> 3 & 0x1F);
}

// Access to pixels, one by one or in rows. The record must outlive the object.
class ColorRows {
 public:
  explicit ColorRows(const SurfacePixels& pixels);

  SurfaceColor Get(int x, int y) const { return ColorOf(GetValue(x, y)); }
  void Set(int x, int y, SurfaceColor color) { SetValue(x, y, ValueOf(color)); }

  // A pixel's bits as they are stored, without the spare ones.
  uint32_t GetValue(int x, int y) const;
  void SetValue(int x, int y, uint32_t value) const;
  void GetValues(int x, int y, std::span<uint32_t> values) const;
  void SetValues(int x, int y, std::span<const uint32_t> values) const;
  SurfaceColor ColorOf(uint32_t value) const;
  uint32_t ValueOf(SurfaceColor color);  // of the nearest colour

 private:
  struct Found {
    SurfaceColor color = ~0u;
    uint8_t index = 0;
  };

  uint8_t Search(SurfaceColor color) const;

  const SurfacePixels& pixels_;
  std::span<const SurfaceColor> palette_;
  std::array<Found, 256> found_;  // the latest searches, by a hash of the colour
};

// Converts stored pixel values from one format to another.
class ValueMap {
 public:
  ValueMap(const ColorRows& from, int fromDepth, ColorRows& to);
  uint32_t Of(uint32_t value) {
    return table_.empty() ? to_.ValueOf(from_.ColorOf(value)) : table_[value];
  }
  void Apply(std::span<uint32_t> values) {
    for (uint32_t& value : values) value = Of(value);
  }

 private:
  const ColorRows& from_;
  ColorRows& to_;
  std::vector<uint32_t> table_;  // of values that have a palette
};

}  // namespace surfaces
