#include "pixel_transfer.h"

#include <algorithm>
#include <cstring>

#include "alpha_tables.h"
#include "pixel_codec.h"
#include "pixel_layout.h"

namespace olm {
namespace {

bool IsPlainRgb(const PixelFormat& format) {
  return format.family == ColorFamily::RGB && !format.palette && !format.hasShape &&
         (format.bitsPerPixel == 24 || format.bitsPerPixel == 32);
}

Rect16 Moved(const Rect16& rect, int dx, int dy) {
  const auto move = [](int value, int by) {
    return static_cast<int16_t>(std::clamp(value + by, -32768, 32767));
  };
  return {move(rect.left, dx), move(rect.top, dy), move(rect.right, dx), move(rect.bottom, dy)};
}

// How much of a source pixel shows, and what its place's alpha becomes.
struct Weight {
  uint8_t part, alpha;
};
Weight Combine(bool sourceHasAlpha, bool targetHasAlpha, uint8_t source, uint8_t target,
               uint8_t constant) {
  const uint8_t opacity = sourceHasAlpha ? MulAlpha(source, constant) : constant;
  if (!targetHasAlpha) return {opacity, target};
  const uint8_t together = UnionAlpha(opacity, target);
  return {opacity ? AlphaDivTable[opacity][together] : uint8_t{0}, together};
}

void CompositeRow(const PixelFormat& toFormat, const PixelFormat& fromFormat, PixelPlanes& to,
                  const PixelPlanes& from, uint8_t alpha, int count) {
  uint8_t parts[PixelPlanes::kWidth];
  for (int i = 0; i < count; ++i) {
    const Weight weight =
        Combine(fromFormat.hasAlpha, toFormat.hasAlpha, from.alpha[i], to.alpha[i], alpha);
    parts[i] = weight.part;
    to.alpha[i] = weight.alpha;
  }
  for (int c = 0; c < 3; ++c)
    for (int i = 0; i < count; ++i)
      to.component[c][i] = MixAlpha(from.component[c][i], to.component[c][i], parts[i]);
}

// One row of pixels that take less than a byte each, or several.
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

bool TransferPixels(const PixelRows& to, const PixelRows& from, const Run& run, const Rect16& rect,
                    int dx, int dy, uint8_t alpha) {
  const PixelFormat &toFormat = to.format, &fromFormat = from.format;
  if (run.kind != RunKind::Spans || !IsPlainRgb(toFormat) || !IsPlainRgb(fromFormat) ||
      toFormat.inverted != fromFormat.inverted || toFormat.encoding != fromFormat.encoding)
    return false;
  const bool composite = alpha < 255 || toFormat.hasAlpha || fromFormat.hasAlpha;

  Rect16 part;
  if (!IntersectRect(Moved(from.bounds, dx, dy), rect, part) ||
      !IntersectRect(part, to.bounds, part) || !IntersectRect(part, run.bounds, part))
    return true;
  const PixelCodec toCodec(toFormat, false), fromCodec(fromFormat, false);
  SpanRows spans(run, part.top);
  for (int y = part.top; y < part.bottom; ++y) {
    for (const RunSpan& span : spans.Next()) {
      const int end = std::min(span.end, part.right);
      for (int x = std::max(span.start, part.left); x < end; x += PixelPlanes::kWidth) {
        const int count = std::min(end - x, PixelPlanes::kWidth);
        PixelPlanes source, target;
        fromCodec.Read(from.Row(y - dy), x - dx - from.bounds.left, count, source);
        toCodec.Read(to.Row(y), x - to.bounds.left, count, target);
        if (composite)
          CompositeRow(toFormat, fromFormat, target, source, alpha, count);
        else
          std::memcpy(target.component, source.component, sizeof source.component);
        toCodec.Write(to.Row(y), x - to.bounds.left, count, target, nullptr, {});
      }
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
      !IntersectRect(Moved(part, dx, dy), to.bounds, part))
    return true;
  const size_t bits = a.bitsPerPixel;
  for (int row = part.top; row < part.bottom; ++row)
    CopyBits(to.Row(row), static_cast<size_t>(part.left - to.bounds.left) * bits,
             from.Row(row - dy), static_cast<size_t>(part.left - dx - from.bounds.left) * bits,
             static_cast<size_t>(part.right - part.left) * bits);
  return true;
}

}  // namespace olm
