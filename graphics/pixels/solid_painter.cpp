// Coverage that comes as bytes goes through a RowCompositor. The loops here are for runs. They are
// templates over the size of a pixel and the rule of mixing. A pixel is mixed as one vector: its
// bytes widened to 16 bits, weighted, and narrowed again. Where two pixels fit into eight bytes they
// are mixed together. Long stretches go by patterns of bytes that take the processor's widest
// vectors.

#include "solid_painter.h"

#include <algorithm>
#include <cstring>

#include "alpha_tables.h"
#include "wide_spans.h"

namespace olm {
namespace {

using Bytes8 = uint8_t __attribute__((vector_size(8)));
using Words8 = uint16_t __attribute__((vector_size(16)));

Words8 Widen(Bytes8 bytes) { return __builtin_convertvector(bytes, Words8); }
Bytes8 DivideBy255(Words8 t) { return __builtin_convertvector((t + (t >> 8)) >> 8, Bytes8); }

template <int kBytes>
Bytes8 Load(const uint8_t* from) {
  Bytes8 bytes{};
  std::memcpy(&bytes, from, kBytes);
  return bytes;
}
template <int kBytes>
void Store(uint8_t* to, Bytes8 bytes) {
  std::memcpy(to, &bytes, kBytes);
}
uint64_t Bits(Bytes8 bytes) {
  uint64_t bits;
  std::memcpy(&bits, &bytes, sizeof bits);
  return bits;
}

// How many pixels are mixed at once.
template <int kBytes>
constexpr int kPixels = 8 / kBytes;

}  // namespace

struct SolidKernels {
  // ---- Rules: Mix changes kCount neighbouring pixels by the same coverage ----

  // MixWide answers false when the stretch must go pixel by pixel.
  struct Patterned {
    static bool MixWide(uint8_t* pixels, size_t bytes, const MixPattern& pattern) {
      MixPatterns(pixels, bytes, pattern);
      return true;
    }
  };

  template <int kBytes>
  struct Once : Patterned {
    Once(const SolidPainter& painter, unsigned k)
        : color(Widen(Load<8>(painter.color_)) * static_cast<uint16_t>(k) + 128),
          keep(static_cast<uint16_t>(255 - k)) {}

    template <int kCount>
    void Mix(uint8_t* pixels) const {
      Store<kBytes * kCount>(pixels,
                             DivideBy255(Widen(Load<kBytes * kCount>(pixels)) * keep + color));
    }
    void Fill(MixPattern& pattern) const {
      pattern.keep = keep;
      for (size_t i = 0; i < kPatternBytes; ++i) pattern.weight[i] = color[i % kBytes];
      std::memset(pattern.add, 0, kPatternBytes);
    }

    Words8 color;
    uint16_t keep;
  };

  template <int kBytes>
  struct Twice : Patterned {
    Twice(const SolidPainter& painter, unsigned k)
        : color(DivideBy255(Widen(Load<8>(painter.color_)) * static_cast<uint16_t>(k) + 128)),
          keep(static_cast<uint16_t>(255 - k)) {}

    template <int kCount>
    void Mix(uint8_t* pixels) const {
      Store<kBytes * kCount>(
          pixels, color + DivideBy255(Widen(Load<kBytes * kCount>(pixels)) * keep + 128));
    }
    void Fill(MixPattern& pattern) const {
      pattern.keep = keep;
      for (size_t i = 0; i < kPatternBytes; ++i) pattern.add[i] = color[i % kBytes];
      std::fill_n(pattern.weight, kPatternBytes, uint16_t{128});
    }

    Bytes8 color;
    uint16_t keep;
  };

  template <int kBytes>
  struct TwiceWithRamp {
    TwiceWithRamp(const SolidPainter& painter, unsigned k) : twice(painter, k) {
      white = Bits(Load<8>(painter.white_));
      ramp = Load<8>(painter.rampBytes_) & painter.Ramp(k);
    }

    template <int kCount>
    void Mix(uint8_t* pixels) const {
      for (int i = 0; i < kCount; ++i, pixels += kBytes) {
        if (Bits(Load<kBytes>(pixels)) == white)
          Store<kBytes>(pixels, ramp);
        else
          twice.template Mix<1>(pixels);
      }
    }
    // Over a white page the ramp's gray is all there is to write.
    void Fill(MixPattern& pattern) const {
      for (size_t i = 0; i < kPatternBytes; ++i) {
        pattern.weight[i] = static_cast<uint8_t>(white >> (i % kBytes * 8));
        pattern.add[i] = ramp[i % kBytes];
      }
    }
    bool MixWide(uint8_t* pixels, size_t bytes, const MixPattern& pattern) const {
      uint8_t whites[kPatternBytes];
      std::copy_n(pattern.weight, kPatternBytes, whites);
      while (bytes > 0) {
        const size_t part = std::min(bytes, kPatternBytes);
        if (std::memcmp(pixels, whites, part) == 0) {
          std::memcpy(pixels, pattern.add, part);
        } else {
          for (size_t i = 0; i < part; i += kBytes) Mix<1>(pixels + i);
        }
        pixels += part;
        bytes -= part;
      }
      return true;
    }

    Twice<kBytes> twice;
    uint64_t white;
    Bytes8 ramp;
  };

  // Over an opaque pixel this is the first rule, with an alpha of 255 on both sides.
  template <int kBytes>
  struct OverAlpha {
    OverAlpha(const SolidPainter& painter, unsigned coverage)
        : once(painter, coverage),
          color(Widen(Load<8>(painter.color_))),
          solid(painter),
          alphaAt(painter.layout_.alpha),
          k(coverage) {}

    template <int kCount>
    void Mix(uint8_t* pixels) const {
      bool areOpaque = true;
      for (int i = 0; i < kCount; ++i) areOpaque &= pixels[i * kBytes + alphaAt] == 255;
      if (areOpaque) {
        once.template Mix<kCount>(pixels);
        return;
      }
      if (k == 0) return;
      for (int i = 0; i < kCount; ++i, pixels += kBytes) {
        const unsigned old = pixels[alphaAt], alpha = old + MulAlpha(255 - old, k);
        const uint16_t part = AlphaDivTable[k][alpha];
        Store<kBytes>(pixels,
                      DivideBy255(Widen(Load<kBytes>(pixels)) * static_cast<uint16_t>(255 - part) +
                                  color * part + 128));
        pixels[alphaAt] = static_cast<uint8_t>(alpha);
      }
    }
    void Fill(MixPattern&) const {}
    bool MixWide(uint8_t* pixels, size_t bytes, const MixPattern&) const {
      if (kBytes > 4) return false;
      solid.edges_.Paint({.to = pixels,
                          .alpha = static_cast<uint8_t>(k),
                          .count = static_cast<int>(bytes / kBytes)});
      return true;
    }

    Once<kBytes> once;
    Words8 color;
    const SolidPainter& solid;
    int alphaAt;
    unsigned k;
  };

  // ---- Stretches of a row ----

  static constexpr int kWideWords = 24;  // from here on a call is worth it

  // Whether a stretch is worth a call of the loops with wide vectors.
  template <int kBytes>
  static bool IsLong(int count) {
    return kPatternBytes % kBytes == 0 && count * kBytes >= kWideWords * 4;
  }

  // Fills stretches.
  template <int kBytes>
  class Filler {
   public:
    // `longest`: of the stretches to come, in pixels.
    Filler(const SolidPainter& painter, int longest) : color_(Load<8>(painter.color_)) {
      if (kBytes == 1 || kBytes == 4 || !IsLong<kBytes>(longest)) return;
      for (size_t i = 0; i < kPatternBytes; ++i) pattern_[i] = color_[i % kBytes];
    }

    void operator()(uint8_t* pixels, int count) const {
      if constexpr (kBytes == 1) {
        std::memset(pixels, color_[0], static_cast<size_t>(count));
      } else {
        if (kBytes == 4 && count >= kWideWords)
          return FillWords(pixels, static_cast<size_t>(count), static_cast<uint32_t>(Bits(color_)));
        if (IsLong<kBytes>(count))
          return FillPatterns(pixels, static_cast<size_t>(count) * kBytes, pattern_);
        constexpr int kStep = kPixels<kBytes>;
        for (; count >= kStep; count -= kStep, pixels += kBytes * kStep)
          Store<kBytes * kStep>(pixels, color_);
        for (; count > 0; --count, pixels += kBytes) Store<kBytes>(pixels, color_);
      }
    }

   private:
    Bytes8 color_;
    uint8_t pattern_[kPatternBytes];
  };

  // Mixes stretches by one coverage.
  template <int kBytes, typename Rule>
  class Mixer {
   public:
    // `longest`: of the stretches to come, in pixels.
    Mixer(const SolidPainter& painter, unsigned k, int longest)
        : rule_(painter, k), wide_(IsLong<kBytes>(longest)) {
      if (wide_) rule_.Fill(pattern_);
    }

    void operator()(uint8_t* pixels, int count) const {
      if (wide_ && IsLong<kBytes>(count) &&
          rule_.MixWide(pixels, static_cast<size_t>(count) * kBytes, pattern_))
        return;
      constexpr int kStep = kPixels<kBytes>;
      for (; count >= kStep; count -= kStep, pixels += kBytes * kStep)
        rule_.template Mix<kStep>(pixels);
      for (; count > 0; --count, pixels += kBytes) rule_.template Mix<1>(pixels);
    }

   private:
    Rule rule_;
    bool wide_;
    MixPattern pattern_;
  };

  // ---- Runs ----

  template <int kBytes, typename Span>
  static void ForSpans(const PixelRows& rows, const Rect16& band, const Run& run,
                       const Span& paint) {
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
    SpanRows spans(run, band.top);
    for (int y = band.top; y < band.bottom; ++y) {
      uint8_t* row = rows.Row(y);
      for (const RunSpan& span : spans.Next()) {
        const int start = std::max(span.start, band.left), end = std::min(span.end, band.right);
        if (start < end) paint(pixel(row, start), end - start);
      }
    }
  }

  template <int kBytes, template <int> typename Rule>
  static void PaintCoverageRun(const SolidPainter& painter, const PixelRows& rows,
                               const Rect16& band, const Run& run, uint8_t alpha) {
    const int width = band.right - band.left;
    const Filler<kBytes> fill(painter, width);
    const Mixer<kBytes, Rule<kBytes>> inside(painter, alpha, alpha == 255 ? 0 : width);
    RunRowIterator iterator(run, band.top);
    for (int y = band.top; y < band.bottom; ++y) {
      const std::span<const CoverageEntry> entries = iterator.Next();
      uint8_t* row = rows.Row(y) - rows.bounds.left * kBytes;
      for (size_t i = 0; i < entries.size(); ++i) {
        const CoverageEntry& entry = entries[i];
        const int column = entry.column;
        if (entry.at && column >= band.left && column < band.right) {
          const unsigned k = MulAlpha(entry.at, alpha);
          if (k == 255)
            Store<kBytes>(row + column * kBytes, Load<8>(painter.color_));
          else
            Rule<kBytes>(painter, k).template Mix<1>(row + column * kBytes);
        }
        if (!entry.after || i + 1 == entries.size()) continue;
        const int start = std::max<int>(column + 1, band.left);
        const int end = std::min<int>(entries[i + 1].column, band.right);
        if (start >= end) continue;
        uint8_t* pixels = row + start * kBytes;
        if (entry.after == 255 && alpha == 255)
          fill(pixels, end - start);
        else if (entry.after == 255)
          inside(pixels, end - start);
        else
          Mixer<kBytes, Rule<kBytes>>(painter, MulAlpha(entry.after, alpha), end - start)(
              pixels, end - start);
      }
    }
  }

  template <int kBytes>
  using ForEdges = std::conditional_t<kBytes == 1, Twice<kBytes>, Once<kBytes>>;

  template <int kBytes>
  static void PaintRun(const SolidPainter& painter, const PixelRows& rows, const Rect16& band,
                       const Run& run, uint8_t alpha) {
    const int width = band.right - band.left;
    const bool hasAlpha = painter.layout_.alpha >= 0;
    const bool overAlpha = hasAlpha && !painter.onOpaqueBackdrop_;
    const auto mix = [&]<typename Rule>(const Rule*) {
      ForSpans<kBytes>(rows, band, run, Mixer<kBytes, Rule>(painter, alpha, width));
    };
    if (run.kind == RunKind::Coverage) {
      if (overAlpha)
        PaintCoverageRun<kBytes, OverAlpha>(painter, rows, band, run, alpha);
      else
        PaintCoverageRun<kBytes, ForEdges>(painter, rows, band, run, alpha);
    } else if (kBytes == 4 && alpha == 255 && run.IsRect() && width >= 8) {
      FillWords(rows.Row(band.top) + (band.left - rows.bounds.left) * kBytes,
                static_cast<size_t>(width), painter.Word(),
                static_cast<size_t>(band.bottom - band.top), rows.rowBytes);
    } else if (alpha == 255) {
      ForSpans<kBytes>(rows, band, run, Filler<kBytes>(painter, width));
    } else if (overAlpha && kBytes <= 4 && run.IsRect()) {
      painter.edges_.Paint({.to = rows.Row(band.top) + (band.left - rows.bounds.left) * kBytes,
                            .alpha = alpha,
                            .count = width,
                            .rows = band.bottom - band.top,
                            .toRowBytes = rows.rowBytes});
    } else if (overAlpha) {
      mix(static_cast<const OverAlpha<kBytes>*>(nullptr));
    } else if (hasAlpha) {
      mix(static_cast<const Once<kBytes>*>(nullptr));
    } else if (painter.hasRamp_) {
      mix(static_cast<const TwiceWithRamp<kBytes>*>(nullptr));
    } else {
      mix(static_cast<const Twice<kBytes>*>(nullptr));
    }
  }

  // Pixel by pixel, where no compositor does it.
  template <int kBytes>
  static void PaintCoverage(const SolidPainter& painter, const CompositeSpan& span) {
    const auto paint = [&]<typename Rule>(const Rule*) {
      for (size_t y = 0; y < static_cast<size_t>(span.rows); ++y) {
        uint8_t* pixels = span.to + y * span.toRowBytes;
        const uint8_t* coverage =
            span.coverage ? span.coverage + y * span.coverageRowBytes : nullptr;
        for (int i = 0; i < span.count; ++i, pixels += kBytes) {
          const unsigned k = coverage ? MulAlpha(coverage[i], span.alpha) : span.alpha;
          if (k == 255)
            Store<kBytes>(pixels, Load<8>(painter.color_));
          else if (k)
            Rule(painter, k).template Mix<1>(pixels);
        }
      }
    };
    if (painter.layout_.alpha >= 0 && painter.onOpaqueBackdrop_)
      paint(static_cast<const Once<kBytes>*>(nullptr));
    else if (painter.layout_.alpha >= 0)
      paint(static_cast<const OverAlpha<kBytes>*>(nullptr));
    else if (painter.hasRamp_)
      paint(static_cast<const TwiceWithRamp<kBytes>*>(nullptr));
    else
      paint(static_cast<const Twice<kBytes>*>(nullptr));
  }
};

namespace {

// Calls a template for the size of a pixel.
template <typename Call>
void WithPixelSize(int bytes, Call call) {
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

bool SolidPainter::Knows(const PixelFormat& format) {
  return !format.hasShape && PixelLayout::Of(format).bytes > 0;
}

SolidPainter::SolidPainter(const PixelFormat& format, const uint8_t* components,
                           bool onOpaqueBackdrop)
    : layout_(PixelLayout::Of(format)),
      components_(format.components),
      inverted_(format.inverted),
      isInk_(format.family == ColorFamily::CMYK),
      onOpaqueBackdrop_(onOpaqueBackdrop),
      mayHaveRamp_(!format.hasAlpha && format.components >= 3),
      edges_(layout_, components_,
             layout_.alpha < 0 && layout_.bytes > 1 ? MixRule::RoundOnce
                                                    : RuleFor(layout_, onOpaqueBackdrop)) {
  if (mayHaveRamp_) {
    for (int c = 0; c < components_; ++c) {
      white_[layout_.component[c]] = isInk_ ? 0 : 255;
      rampBytes_[layout_.component[c]] = isInk_ && c < 3 ? 0 : 255;
    }
  }
  SetColor(components);
}

void SolidPainter::SetColor(const uint8_t* components) {
  // Put together before it is stored: single bytes would have to reach memory before a whole pixel
  // can be read.
  const unsigned flip = inverted_ ? 255 : 0;
  uint64_t pixel = layout_.alpha < 0 ? 0 : uint64_t{255} << 8 * layout_.alpha, pixels = 0;
  for (int c = 0; c < components_; ++c)
    pixel |= uint64_t{components[c] ^ flip} << 8 * layout_.component[c];
  for (int i = 0; i + layout_.bytes <= 8; i += layout_.bytes) pixels |= pixel << 8 * i;
  std::memcpy(color_, &pixels, sizeof color_);
  hasRamp_ = mayHaveRamp_ && components[0] == components[1] && components[0] == components[2];
  if (hasRamp_)
    gray_ =
        static_cast<uint8_t>(isInk_ ? std::min(255, components[0] + components[3]) : components[0]);
  if (layout_.bytes <= 4) edges_.SetColorPixel(Word());
}

void SolidPainter::PaintRun(const PixelRows& rows, const Rect16& band, const Run& run,
                            uint8_t alpha) const {
  Rect16 part;
  if (alpha == 0 || !IntersectRect(band, run.bounds, part)) return;
  WithPixelSize(layout_.bytes, [&]<int kBytes>() {
    SolidKernels::PaintRun<kBytes>(*this, rows, part, run, alpha);
  });
}

void SolidPainter::PaintBand(const PixelRows& rows, const CoverageBand& band, uint8_t alpha) const {
  const Rect16& bounds = band.bounds;
  const CompositeSpan span{
      .to = rows.Row(bounds.top) + (bounds.left - rows.bounds.left) * layout_.bytes,
      .coverage = band.bytes,
      .alpha = alpha,
      .count = bounds.right - bounds.left,
      .rows = bounds.bottom - bounds.top,
      .toRowBytes = rows.rowBytes,
      .coverageRowBytes = band.rowBytes};
  if (layout_.bytes <= 4)
    edges_.Paint(span);
  else  // with an alpha, for which all coverage counts the same
    SolidKernels::PaintCoverage<5>(*this, span);
}

void SolidPainter::InvertRun(const PixelRows& rows, const Rect16& band, const Run& run) const {
  Rect16 part;
  if (!IntersectRect(band, run.bounds, part)) return;
  const bool invertsAll = components_ == 1 || (components_ == 3 && layout_.alpha < 0);
  WithPixelSize(layout_.bytes, [&]<int kBytes>() {
    Bytes8 bits{};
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
  const CompositeSpan span{.to = pixels.first,
                           .coverage = coverage.first,
                           .count = width,
                           .rows = height,
                           .toRowBytes = pixels.rowBytes,
                           .coverageRowBytes = coverage.rowBytes};
  const bool hasInkRamp = hasRamp_ && components_ == 4;
  if (layout_.bytes > 4 || hasInkRamp || width < 4) {
    return WithPixelSize(layout_.bytes,
                         [&]<int kBytes>() { SolidKernels::PaintCoverage<kBytes>(*this, span); });
  }
  RowCompositor compositor(layout_, components_, RuleFor(layout_, onOpaqueBackdrop_));
  compositor.SetColorPixel(Word());
  if (hasRamp_) compositor.SetGrayRamp(gray_);
  compositor.Paint(span);
}

}  // namespace olm
