// For tests: a run as one coverage for each pixel.
#pragma once

#include <algorithm>
#include <functional>
#include <stdexcept>
#include <string>
#include <vector>

#include "run.h"

namespace olm {

inline uint8_t CoverageAt(std::span<const RunSpan> spans, int x) {
  return std::ranges::any_of(spans, [x](RunSpan s) { return s.start <= x && x < s.end; }) ? 255 : 0;
}

inline uint8_t CoverageAt(std::span<const CoverageEntry> entries, int x) {
  const auto ascends = [](const CoverageEntry& a, const CoverageEntry& b) {
    return a.column < b.column;
  };
  // Finds equal columns as well as descending ones, so every comparison of pixels also checks the
  // order of the entries.
  if (std::ranges::adjacent_find(entries, std::not_fn(ascends)) != entries.end())
    throw std::logic_error("columns don't ascend");
  uint8_t value = 0;
  for (const CoverageEntry& e : entries)
    if (e.column <= x) value = e.column == x ? e.at : e.after;
  return value;
}

// Returns the area row by row, without padding. The area may reach beyond the run on all sides,
// and pixels there are 0.
inline std::vector<uint8_t> PixelsOf(const Run& run, const Rect16& area) {
  std::vector<uint8_t> pixels;
  const auto read = [&](auto rows) {
    for (int y = area.top; y < area.bottom; ++y) {
      const auto row = rows.Next();
      for (int x = area.left; x < area.right; ++x) pixels.push_back(CoverageAt(row, x));
    }
  };
  if (run.kind == RunKind::Spans) read(SpanRows(run, area.top));
  if (run.kind == RunKind::Coverage) read(RunRowIterator(run, area.top));
  if (run.kind != RunKind::Bitmap) return pixels;
  const BitmapRows bitmap = GetBitmapRows(run);
  const Rect16& bounds = run.bounds;
  for (int y = area.top; y < area.bottom; ++y) {
    for (int x = area.left; x < area.right; ++x) {
      // Tested before the bit is read, since the offset is only valid inside the bounds. It also
      // hides the padding bits.
      const bool within =
          y >= bounds.top && y < bounds.bottom && x >= bounds.left && x < bounds.right;
      const int column = x - bounds.left;
      pixels.push_back(
          within && bitmap.bits[size_t(y - bounds.top) * bitmap.rowBytes + size_t(column >> 3)] &
                        0x80 >> (column & 7)
              ? 255
              : 0);
    }
  }
  return pixels;
}

// The top left corner as text: '.' nothing, '#' all, letters in between.
inline std::string PictureOf(const Run& run, int width, int height) {
  std::string text;
  int x = 0;
  for (const uint8_t c : PixelsOf(run, {0, 0, int16_t(width), int16_t(height)})) {
    // Values from 1 to 254 become 'a' to 'p', 16 levels to a letter, so 128 is an 'i'.
    text += c == 0 ? '.' : c == 255 ? '#' : static_cast<char>('a' + c / 16);
    if (++x % width == 0) text += '\n';
  }
  return text;
}

}  // namespace olm
