// For tests: a run as one coverage for each pixel.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "run.h"

namespace olm {

// A row of `pixels`, the first of which lies in column `left`. A run's rows come in these two forms.
inline void FillRow(std::span<uint8_t> pixels, int left, int from, int to, uint8_t value) {
  const int width = static_cast<int>(pixels.size());
  // Both ends become relative to the row and are cut to it, so a span may begin or end outside.
  // With left 10 and 8 pixels, columns 5 to 13 become 0 to 3.
  from = std::clamp(from - left, 0, width);
  to = std::clamp(to - left, 0, width);
  // A span wholly to the right has both ends at width. The test then also keeps the index from
  // reaching past the last pixel.
  if (from < to) std::memset(&pixels[size_t(from)], value, size_t(to - from));
}

inline void PutRow(std::span<uint8_t> pixels, int left, std::span<const RunSpan> spans) {
  for (const RunSpan s : spans) FillRow(pixels, left, s.start, s.end, 255);
}

inline void PutRow(std::span<uint8_t> pixels, int left, std::span<const CoverageEntry> entries) {
  for (size_t i = 0; i < entries.size(); ++i) {
    const CoverageEntry& e = entries[i];
    // 32768 is one past the last 16-bit column, so a last entry that wrongly covers what follows
    // it shows up to the row's end.
    const int next = i + 1 < entries.size() ? entries[i + 1].column : 32768;
    if (next <= e.column) throw std::logic_error("columns don't ascend");
    FillRow(pixels, left, e.column, e.column + 1, e.at);
    FillRow(pixels, left, e.column + 1, next, e.after);
  }
}

inline std::vector<uint8_t> PixelsOf(const Run& run, const Rect16& area) {
  const auto width = size_t(area.right - area.left);
  std::vector<uint8_t> pixels(width * size_t(area.bottom - area.top));
  const auto read = [&](auto rows) {
    // The reader moves down one row with each Next, so rows must be taken in order from the top. A
    // width of 0 leaves no pixels and the loop doesn't start.
    for (size_t at = 0; at < pixels.size(); at += width)
      PutRow(std::span(pixels).subspan(at, width), area.left, rows.Next());
  };
  if (run.kind == RunKind::Spans) read(SpanRows(run, area.top));
  if (run.kind == RunKind::Coverage) read(RunRowIterator(run, area.top));
  if (run.kind != RunKind::Bitmap) return pixels;
  const BitmapRows bitmap = GetBitmapRows(run);
  const Rect16& bounds = run.bounds;
  auto pixel = pixels.begin();
  for (int y = area.top; y < area.bottom; ++y) {
    for (int x = area.left; x < area.right; ++x) {
      const bool within =
          y >= bounds.top && y < bounds.bottom && x >= bounds.left && x < bounds.right;
      // Left of the bounds this is negative; `within` is tested first, so no byte is read there.
      // Column 10 is bit 0x20 of byte 1.
      const int column = x - bounds.left;
      *pixel++ =
          within && bitmap.bits[size_t(y - bounds.top) * bitmap.rowBytes + size_t(column >> 3)] &
                        0x80 >> (column & 7)
              ? 255
              : 0;
    }
  }
  return pixels;
}

// The top left corner as text: '.' nothing, '#' all, letters in between.
inline std::string PictureOf(const Run& run, int width, int height) {
  std::string text;
  int x = 0;
  for (const uint8_t c : PixelsOf(run, {0, 0, int16_t(width), int16_t(height)})) {
    // Partial coverage from 1 to 254 gives 'a' to 'p'; 128 gives 'i'.
    text += c == 0 ? '.' : c == 255 ? '#' : static_cast<char>('a' + c / 16);
    if (++x % width == 0) text += '\n';
  }
  return text;
}

}  // namespace olm
