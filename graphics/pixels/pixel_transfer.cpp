#include "pixel_transfer.h"

#include <algorithm>
#include <cstring>
#include <functional>

#include "row_compositor.h"
#include "wide_vectors.h"

namespace olm {
namespace {

constexpr size_t kChunk = 64;

void CopyInChunks(uint8_t* to, size_t toRowBytes, const uint8_t* from, size_t fromRowBytes,
                  size_t bytes, size_t rows) {
  for (; rows > 0; --rows, to += toRowBytes, from += fromRowBytes) {
    const size_t last = bytes - kChunk;
    for (size_t i = 0; i < last; i += kChunk) std::memcpy(to + i, from + i, kChunk);
    std::memcpy(to + last, from + last, kChunk);
  }
}

// Rows of small images are too short for a call each. Those of one buffer may overlap.
void CopyRows(uint8_t* to, size_t toRowBytes, const uint8_t* from, size_t fromRowBytes,
              size_t bytes, size_t rows) {
  const std::less<> isBefore;
  const bool isApart =
      isBefore(to + rows * toRowBytes, from) || isBefore(from + rows * fromRowBytes, to);
  if (isApart && bytes >= kChunk)
    return InWideVectors<CopyInChunks>(to, toRowBytes, from, fromRowBytes, bytes, rows);
  for (; rows > 0; --rows, to += toRowBytes, from += fromRowBytes) std::memmove(to, from, bytes);
}

// Copies a row of pixels that don't take whole bytes.
void CopyBits(uint8_t* to, size_t toBit, const uint8_t* from, size_t fromBit, size_t bits) {
  if ((toBit & 7) == (fromBit & 7) && (toBit & 7) == 0 && (bits & 7) == 0) {
    std::memmove(to + toBit / 8, from + fromBit / 8, bits / 8);
    return;
  }
  while (bits > 0) {
    // As many bits as are left in this byte of the target.
    const size_t count = std::min(bits, 8 - (toBit & 7));
    const uint8_t* source = from + fromBit / 8;
    const size_t shift = fromBit & 7;
    unsigned value = static_cast<unsigned>(source[0] << shift);
    if (shift + count > 8) value |= source[1] >> (8 - shift);
    const unsigned mask = (0xFF00u >> count & 0xFF) >> (toBit & 7);
    uint8_t& byte = to[toBit / 8];
    byte = static_cast<uint8_t>((byte & ~mask) | ((value & 0xFF) >> (toBit & 7) & mask));
    toBit += count;
    fromBit += count;
    bits -= count;
  }
}

}  // namespace

bool PixelTransfer::Knows(const PixelFormat& to, const PixelFormat& from) {
  return to.family == from.family && RowCompositor::Knows(to) && RowCompositor::Knows(from);
}

PixelTransfer::PixelTransfer(const PixelFormat& to, const PixelLayout& toLayout,
                             const PixelFormat& from, bool onOpaqueBackdrop)
    : toBytes_(to.bitsPerPixel / 8),
      fromBytes_(from.bitsPerPixel / 8),
      compositor_(toLayout, to.components, RuleFor(toLayout, onOpaqueBackdrop)) {
  compositor_.SetSource(PixelLayout::Of(from));
}

PixelTransfer::PixelTransfer(const PixelFormat& to, const PixelFormat& from, bool onOpaqueBackdrop)
    : PixelTransfer(to, PixelLayout::Of(to), from, onOpaqueBackdrop) {}

bool TransferPixels(const PixelRows& to, const PixelRows& from, const Run& run, const Rect16& rect,
                    int dx, int dy, uint8_t alpha, bool onOpaqueBackdrop) {
  if (run.kind != RunKind::Spans || !PixelTransfer::Knows(to.format, from.format)) return false;
  Rect16 part;
  if (!IntersectRect(MovedRect(from.bounds, dx, dy), rect, part) ||
      !IntersectRect(part, to.bounds, part) || !IntersectRect(part, run.bounds, part))
    return true;

  const PixelTransfer transfer(to.format, from.format, onOpaqueBackdrop);
  if (run.IsRect()) {
    transfer.Paint(to, from, part, dx, dy, alpha);
    return true;
  }
  SpanRows spans(run, part.top);
  for (int y = part.top; y < part.bottom; ++y) {
    for (const RunSpan& span : spans.Next()) {
      const Rect16 stretch{std::max(span.start, part.left), static_cast<int16_t>(y),
                           std::min(span.end, part.right), static_cast<int16_t>(y + 1)};
      if (!stretch.IsEmpty()) transfer.Paint(to, from, stretch, dx, dy, alpha);
    }
  }
  return true;
}

bool TransferImage(const PixelRows& to, const PixelRows& from, const Rect16& rect, int x, int y) {
  const PixelFormat &a = to.format, &b = from.format;
  if (a.family != b.family || a.bitsPerPixel != b.bitsPerPixel || a.encoding != b.encoding ||
      a.hasAlpha != b.hasAlpha || a.hasShape != b.hasShape || a.inverted != b.inverted ||
      a.palette != b.palette)
    return false;
  const int dx = x - rect.left, dy = y - rect.top;
  Rect16 part;
  if (!IntersectRect(rect, from.bounds, part) ||
      !IntersectRect(MovedRect(part, dx, dy), to.bounds, part))
    return true;
  const size_t bits = a.bitsPerPixel;
  if (bits % 8 == 0) {
    const size_t bytes = static_cast<size_t>(part.right - part.left) * bits / 8;
    uint8_t* target = to.Row(part.top) + static_cast<size_t>(part.left - to.bounds.left) * bits / 8;
    const uint8_t* source =
        from.Row(part.top - dy) + static_cast<size_t>(part.left - dx - from.bounds.left) * bits / 8;
    CopyRows(target, to.rowBytes, source, from.rowBytes, bytes,
             static_cast<size_t>(part.bottom - part.top));
    return true;
  }
  for (int row = part.top; row < part.bottom; ++row)
    CopyBits(to.Row(row), static_cast<size_t>(part.left - to.bounds.left) * bits,
             from.Row(row - dy), static_cast<size_t>(part.left - dx - from.bounds.left) * bits,
             static_cast<size_t>(part.right - part.left) * bits);
  return true;
}

}  // namespace olm
