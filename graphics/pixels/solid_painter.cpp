// Colour is mixed by a RowCompositor, a row or a rectangle at a time. Only pixels of five bytes, which
// it doesn't know, go one by one: as one vector, whose bytes are widened to 16 bits, weighted, and
// narrowed again. Fills that mix nothing are loops over the size of a pixel.

#include "solid_painter.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "alpha_tables.h"
#include "wide_spans.h"

namespace olm {
namespace {

using Bytes8 = uint8_t __attribute__((vector_size(8)));
using Words8 = uint16_t __attribute__((vector_size(16)));

Words8 Widen(Bytes8 bytes) { return __builtin_convertvector(bytes, Words8); }
// Expects 128 to be added already, for rounding. The largest weighted sum, 255 * 255 + 128 =
// 65153, still fits 16 bits after t >> 8 is added.
Bytes8 DivideBy255(Words8 t) { return __builtin_convertvector((t + (t >> 8)) >> 8, Bytes8); }

// A pixel of up to five bytes. Its parts are joined in a register: to read what was just written in
// parts would take a processor ten times as long.
template <int kBytes>
Bytes8 Load(const uint8_t* from) {
  // The largest power of two within the size is copied at once, and at most one byte is left for
  // sizes 3 and 5. The bytes of the register beyond the pixel stay 0.
  constexpr int kFirst = std::bit_floor(static_cast<unsigned>(kBytes));
  uint64_t bytes = 0;
  std::memcpy(&bytes, from, kFirst);
  if (kBytes > kFirst) bytes |= uint64_t{from[kFirst]} << 8 * kFirst;
  return std::bit_cast<Bytes8>(bytes);
}
template <int kBytes>
void Store(uint8_t* to, Bytes8 pixel) {
  constexpr int kFirst = std::bit_floor(static_cast<unsigned>(kBytes));
  const auto bytes = std::bit_cast<uint64_t>(pixel);
  std::memcpy(to, &bytes, kFirst);
  if (kBytes > kFirst) to[kFirst] = static_cast<uint8_t>(bytes >> 8 * kFirst);
}

// The rows of a bitmap run from `row` on.
class BitRows {
 public:
  // `row` must not lie above the run's top, since it is only used to step forward from there. Like
  // the other row readers, this one hands out its rows in order through Next, in a form that an
  // Expand function takes.
  BitRows(const Run& run, int row) : bitmap_(GetBitmapRows(run)), left_(run.bounds.left) {
    bitmap_.bits += static_cast<size_t>(row - run.bounds.top) * bitmap_.rowBytes;
  }
  struct Row {
    const uint8_t* bits;
    int left;
  };
  Row Next() { return {std::exchange(bitmap_.bits, bitmap_.bits + bitmap_.rowBytes), left_}; }

 private:
  BitmapRows bitmap_;
  int left_;
};

// The Expand functions write the coverage of a row's pixels from `left` to `right`, which lie in
// the run's bounds.
void Expand(BitRows::Row row, int left, int right, uint8_t* bytes) {
  // Bits are counted from the run's left edge, highest bit first: column left + 9 is bit 0x40 of
  // the second byte.
  for (int i = left - row.left; i < right - row.left; ++i)
    *bytes++ = row.bits[i >> 3] & 0x80 >> (i & 7) ? 255 : 0;
}

// Columns are clipped to `left` and `right`, and bytes[0] belongs to `left`. Stretches wholly
// outside write nothing.
void Cover(int start, int end, uint8_t coverage, int left, int right, uint8_t* bytes) {
  start = std::max(start, left);
  end = std::min(end, right);
  if (start < end) std::memset(bytes + (start - left), coverage, static_cast<size_t>(end - start));
}

void Expand(std::span<const RunSpan> spans, int left, int right, uint8_t* bytes) {
  std::memset(bytes, 0, static_cast<size_t>(right - left));
  for (const RunSpan& span : spans) Cover(span.start, span.end, 255, left, right, bytes);
}

void Expand(std::span<const CoverageEntry> entries, int left, int right, uint8_t* bytes) {
  std::memset(bytes, 0, static_cast<size_t>(right - left));
  // An entry gives the coverage of its own column and of those up to the next entry. {1, 128, 255}
  // and {10, 64, 0} yield 128 at column 1, 255 at 2 to 9 and 64 at 10. Entries left of the window
  // are visited too, as what follows them may reach into it.
  for (size_t i = 0; i < entries.size(); ++i) {
    const CoverageEntry& entry = entries[i];
    if (entry.column >= left && entry.column < right) bytes[entry.column - left] = entry.at;
    if (entry.after && i + 1 < entries.size())
      Cover(entry.column + 1, entries[i + 1].column, entry.after, left, right, bytes);
  }
}

}  // namespace

// Loops compiled for each pixel size. ForSpans finds the stretches of a run and hands each to a
// callable as a pointer and a count; Filler is the one that writes the plain colour.
struct SolidKernels {
  // Fills stretches.
  template <int kBytes>
  class Filler {
   public:
    // `longest`: of the stretches to come, in pixels.
    Filler(const SolidPainter& painter, int longest)
        : word_(painter.Word()), color_(Load<8>(painter.color_)) {
      // Only pixels of two or three bytes in long stretches need the pattern; otherwise it stays
      // unset. So no stretch may be longer than the `longest` given here. PaintRun passes the
      // width of the clipped band, which none can exceed.
      if (kBytes == 1 || kBytes >= 4 || longest < kLong) return;
      for (size_t i = 0; i < kPatternBytes; ++i) pattern_[i] = color_[i % kBytes];
    }

    void operator()(uint8_t* pixels, int count) const {
      const auto size = static_cast<size_t>(count);
      if constexpr (kBytes == 1) {
        std::memset(pixels, color_[0], size);
      } else {
        if (kBytes <= 4 && count >= kLong)
          return kBytes == 4 ? FillWords(pixels, size, word_)
                             : FillPatterns(pixels, size * kBytes, pattern_);
        // Pixels of five bytes always come here, the others only for short stretches.
        for (; count > 0; --count, pixels += kBytes) Store<kBytes>(pixels, color_);
      }
    }

   private:
    static constexpr int kLong = 24;  // from here on a call is worth it

    uint32_t word_;
    Bytes8 color_;
    uint8_t pattern_[kPatternBytes];
  };

  template <int kBytes, typename Span>
  static void ForSpans(const PixelRows& rows, const Rect16& band, const Run& run,
                       const Span& paint) {
    // The band must lie within both the run and the rows, as nothing is clipped against them here.
    // PaintRun and InvertRun pass the intersection with the run.
    const auto pixel = [&](uint8_t* row, int x) { return row + (x - rows.bounds.left) * kBytes; };
    if (run.kind == RunKind::Bitmap) {
      const BitmapRows bitmap = GetBitmapRows(run);
      for (int y = band.top; y < band.bottom; ++y) {
        const uint8_t* bits =
            bitmap.bits + static_cast<size_t>(y - run.bounds.top) * bitmap.rowBytes;
        const auto isSet = [&](int x) {
          const int i = x - run.bounds.left;
          return bits[i >> 3] & 0x80 >> (i & 7);
        };
        for (int x = band.left; x < band.right; ++x) {
          if (!isSet(x)) continue;
          // The inner loop stops at a clear bit or at the band's edge, so the step of the outer
          // loop skips only a column known to be clear.
          const int start = x;
          while (x < band.right && isSet(x)) ++x;
          paint(pixel(rows.Row(y), start), x - start);
        }
      }
      return;
    }
    if (run.IsRect()) {
      for (int y = band.top; y < band.bottom; ++y)
        paint(pixel(rows.Row(y), band.left), band.right - band.left);
      return;
    }
    // The reader starts at the band's first row and moves on with every Next, so each row must ask
    // exactly once, even if it has no spans.
    SpanRows spans(run, band.top);
    for (int y = band.top; y < band.bottom; ++y) {
      uint8_t* row = rows.Row(y);
      for (const RunSpan& span : spans.Next()) {
        const int start = std::max(span.start, band.left), end = std::min(span.end, band.right);
        if (start < end) paint(pixel(row, start), end - start);
      }
    }
  }

  // Pixels of five bytes, of which one is an alpha.
  static void PaintLongPixels(const SolidPainter& painter, const CompositeSpan& span) {
    constexpr int kBytes = 5;
    const Bytes8 color = Load<8>(painter.color_);
    const Words8 wide = Widen(color);
    const int alphaShift = 8 * painter.layout_.alpha;
    // Mixes all bytes alike, the alpha too. As the colour's alpha byte is 255, an opaque pixel
    // stays opaque.
    const auto mix = [&](Bytes8 old, unsigned k) {
      return DivideBy255(Widen(old) * static_cast<uint16_t>(255 - k) +
                         wide * static_cast<uint16_t>(k) + 128);
    };
    for (size_t y = 0; y < static_cast<size_t>(span.rows); ++y) {
      uint8_t* pixel = span.to + y * span.toRowBytes;
      const uint8_t* coverage = span.coverage ? span.coverage + y * span.coverageRowBytes : nullptr;
      for (int i = 0; i < span.count; ++i, pixel += kBytes) {
        const unsigned k = coverage ? MulAlpha(coverage[i], span.alpha) : span.alpha;
        if (k == 0) continue;
        if (k == 255) {
          Store<kBytes>(pixel, color);
          continue;
        }
        const Bytes8 old = Load<kBytes>(pixel);
        const unsigned oldAlpha = std::bit_cast<uint64_t>(old) >> alphaShift & 255;
        // Over something opaque, k is the right weight as it is. With onOpaqueBackdrop_ this holds
        // whatever alpha the pixel has.
        if (painter.onOpaqueBackdrop_ || oldAlpha == 255) {
          Store<kBytes>(pixel, mix(old, k));
          continue;
        }
        // Otherwise the colour is weighted by k over the new alpha. For k 100 on an empty pixel
        // the alpha is 100 and the weight 255, so the colour arrives undiluted. As k isn't 0,
        // neither is the divisor. The mixed alpha byte would be wrong here and is replaced.
        const unsigned alpha = oldAlpha + MulAlpha(255 - oldAlpha, k);
        const auto mixed = std::bit_cast<uint64_t>(mix(old, AlphaDivTable[k][alpha]));
        Store<kBytes>(pixel, std::bit_cast<Bytes8>((mixed & ~(uint64_t{255} << alphaShift)) |
                                                   uint64_t{alpha} << alphaShift));
      }
    }
  }
};

namespace {

// Calls a template for the size of a pixel.
template <typename Call>
void WithPixelSize(int bytes, Call call) {
  // For a size outside 1 to 5 nothing is called.
  switch (bytes) {
    case 1:
      return call.template operator()<1>();
    case 2:
      return call.template operator()<2>();
    case 3:
      return call.template operator()<3>();
    case 4:
      return call.template operator()<4>();
    case 5:
      return call.template operator()<5>();
  }
}

}  // namespace

// Must hold for a format before a painter is made for it. A layout of 0 bytes stands for a format
// that has none.
bool SolidPainter::Knows(const PixelFormat& format) {
  return !format.hasShape && PixelLayout::Of(format).bytes > 0;
}

SolidPainter::SolidPainter(const PixelFormat& format, const uint8_t* components,
                           bool onOpaqueBackdrop)
    : layout_(PixelLayout::Of(format)),
      components_(format.components),
      inverted_(format.inverted),
      onOpaqueBackdrop_(onOpaqueBackdrop),
      mix_(layout_, components_, RuleFor(layout_, onOpaqueBackdrop)) {
  // Needs layout_, components_, inverted_ and mix_ in place, so it can't come earlier. mix_ itself
  // is built from layout_ and components_, which must therefore be declared before it.
  SetColor(components);
}

void SolidPainter::SetColor(const uint8_t* components) {
  // Put together before it is stored: single bytes would have to reach memory before a whole pixel
  // can be read.
  const unsigned flip = inverted_ ? 255 : 0;
  // An alpha byte is set to 255, and a spare byte stays 0.
  uint64_t pixel = layout_.alpha < 0 ? 0 : uint64_t{255} << 8 * layout_.alpha, pixels = 0;
  for (int c = 0; c < components_; ++c)
    pixel |= uint64_t{components[c] ^ flip} << 8 * layout_.component[c];
  // Repeats the pixel as often as it fits whole into eight bytes: eight times for one byte, twice
  // for three or four, once for five. Bytes left over are 0.
  for (int i = 0; i + layout_.bytes <= 8; i += layout_.bytes) pixels |= pixel << 8 * i;
  std::memcpy(color_, &pixels, sizeof color_);
  if (layout_.bytes <= 4) mix_.SetColorPixel(Word());
}

// Mixes the colour by a constant alpha, by rows of coverage, or both.
void SolidPainter::Mix(const CompositeSpan& span) const {
  if (layout_.bytes > 4) return SolidKernels::PaintLongPixels(*this, span);
  constexpr int kLong = 64;
  // Wide gray rows with one alpha for all pixels go to MixBytes row by row; everything else up to
  // four bytes goes to the compositor.
  if (layout_.bytes == 1 && !span.coverage && span.count >= kLong) {
    for (size_t y = 0; y < static_cast<size_t>(span.rows); ++y)
      MixBytes(span.to + y * span.toRowBytes, static_cast<size_t>(span.count), color_[0],
               span.alpha);
    return;
  }
  mix_.Paint(span);
}

// Chooses the cheapest way for the part of the run inside the band: plain fills if nothing is
// mixed, one constant alpha for rectangles, and otherwise coverage bytes. Runs of coverage take
// the last way even at alpha 255, because their edges need mixing.
void SolidPainter::PaintRun(const PixelRows& rows, const Rect16& band, const Run& run,
                            uint8_t alpha) const {
  Rect16 part;
  // Nothing in common, or nothing to see. From here on `part` is not empty and lies in the run, as
  // ForSpans and the Expand functions require.
  if (alpha == 0 || !IntersectRect(band, run.bounds, part)) return;
  const int width = part.right - part.left, height = part.bottom - part.top;
  uint8_t* const to = rows.Row(part.top) + (part.left - rows.bounds.left) * layout_.bytes;
  if (run.kind == RunKind::Coverage) return PaintBytes<RunRowIterator>(rows, part, run, alpha);
  if (alpha == 255) {
    if (run.IsRect() && layout_.bytes == 4 && width >= 8)
      return FillWords(to, static_cast<size_t>(width), Word(), static_cast<size_t>(height),
                       rows.rowBytes);
    return WithPixelSize(layout_.bytes, [&]<int kBytes>() {
      SolidKernels::ForSpans<kBytes>(rows, part, run, SolidKernels::Filler<kBytes>(*this, width));
    });
  }
  if (run.IsRect())
    return Mix(
        {.to = to, .alpha = alpha, .count = width, .rows = height, .toRowBytes = rows.rowBytes});
  if (run.kind == RunKind::Bitmap) return PaintBytes<BitRows>(rows, part, run, alpha);
  PaintBytes<SpanRows>(rows, part, run, alpha);
}

// Expands a run to bands of coverage, a few rows at a time.
template <typename RunRows>
void SolidPainter::PaintBytes(const PixelRows& rows, const Rect16& part, const Run& run,
                              uint8_t alpha) const {
  // Wide runs are cut into columns, high ones into groups of rows: a part of 2500 by 10 pixels
  // takes strips of 1024, 1024 and 452, each in bands of 4, 4 and 2 rows. Every row has kSlack
  // bytes behind its pixels.
  constexpr int kRows = 4, kColumns = 1024;
  uint8_t bytes[kRows][kColumns + CoverageBand::kSlack];
  CoverageBand band{part, bytes[0], sizeof bytes[0]};
  Rect16& bounds = band.bounds;
  for (; bounds.left < part.right; bounds.left = bounds.right) {
    // The sum is formed as an int and limited before it is narrowed, so it can't overflow 16 bits
    // near the right end.
    bounds.right = static_cast<int16_t>(std::min<int>(bounds.left + kColumns, part.right));
    // Readers only move down, so each strip needs a new one from the top.
    RunRows reader(run, part.top);
    for (bounds.top = part.top; bounds.top < part.bottom; bounds.top = bounds.bottom) {
      bounds.bottom = static_cast<int16_t>(std::min<int>(bounds.top + kRows, part.bottom));
      for (int y = bounds.top; y < bounds.bottom; ++y)
        Expand(reader.Next(), bounds.left, bounds.right, bytes[y - bounds.top]);
      // The same bytes serve the next band, so this one has to be painted before the loop goes on.
      PaintBand(rows, band, alpha);
    }
  }
}

// The first byte of the band's coverage belongs to the upper left pixel of its bounds, not of the
// rows.
void SolidPainter::PaintBand(const PixelRows& rows, const CoverageBand& band, uint8_t alpha) const {
  const Rect16& bounds = band.bounds;
  Mix({.to = rows.Row(bounds.top) + (bounds.left - rows.bounds.left) * layout_.bytes,
       .coverage = band.bytes,
       .alpha = alpha,
       .count = bounds.right - bounds.left,
       .rows = bounds.bottom - bounds.top,
       .toRowBytes = rows.rowBytes,
       .coverageRowBytes = band.rowBytes});
}

void SolidPainter::InvertRun(const PixelRows& rows, const Rect16& band, const Run& run) const {
  Rect16 part;
  if (!IntersectRect(band, run.bounds, part)) return;
  // Gray, and RGB without alpha, invert every bit of their components. Other formats flip only the
  // bits that are set in the colour. Either way it is an exclusive or, so a second call restores
  // the pixels.
  const bool invertsAll = components_ == 1 || (components_ == 3 && layout_.alpha < 0);
  WithPixelSize(layout_.bytes, [&]<int kBytes>() {
    Bytes8 bits{};
    // Alpha and spare bytes get no bits and so keep their values.
    for (int at = 0; at < kBytes; ++at)
      if (at != layout_.alpha && at != layout_.spare) bits[at] = invertsAll ? 255 : color_[at];
    SolidKernels::ForSpans<kBytes>(rows, part, run, [&](uint8_t* pixels, int count) {
      for (; count > 0; --count, pixels += kBytes)
        Store<kBytes>(pixels, Load<kBytes>(pixels) ^ bits);
    });
  });
}

void SolidPainter::PaintCoverage(Rows<uint8_t> pixels, Rows<const uint8_t> coverage, int width,
                                 int height) const {
  // The alpha is left at the default of CompositeSpan, and both pointers already stand at the
  // first pixel, so no bounds are applied.
  Mix({.to = pixels.first,
       .coverage = coverage.first,
       .count = width,
       .rows = height,
       .toRowBytes = pixels.rowBytes,
       .coverageRowBytes = coverage.rowBytes});
}

}  // namespace olm
