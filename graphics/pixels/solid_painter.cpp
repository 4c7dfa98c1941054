// The loops are templates over the size of a pixel and the rule of mixing. A pixel is mixed as one
// vector: its bytes widened to 16 bits, weighted, and narrowed again. Where two pixels fit into
// eight bytes they are mixed together. Long stretches go by patterns of bytes that take the
// processor's widest vectors.

#include "solid_painter.h"

#include <algorithm>
#include <cstring>

#include "alpha_tables.h"
#include "row_compositor.h"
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
      white = Bits(Load<kBytes>(painter.white_));
      const Bytes8 places = Load<8>(painter.rampBytes_);
      ramp = places & painter.ramp_[k];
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
      solid.PaintOverAlpha({.to = pixels,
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

  template <int kBytes>
  static void Fill(const SolidPainter& painter, uint8_t* pixels, int count) {
    if constexpr (kBytes == 1) {
      std::memset(pixels, painter.color_[0], static_cast<size_t>(count));
    } else {
      if (kBytes == 4 && count >= kWideWords)
        return FillWords(pixels, static_cast<size_t>(count), painter.Word());
      if (IsLong<kBytes>(count))
        return FillPatterns(pixels, static_cast<size_t>(count) * kBytes, painter.pattern_);
      const Bytes8 pixel = Load<8>(painter.color_);
      constexpr int kStep = kPixels<kBytes>;
      for (; count >= kStep; count -= kStep, pixels += kBytes * kStep)
        Store<kBytes * kStep>(pixels, pixel);
      for (; count > 0; --count, pixels += kBytes) Store<kBytes>(pixels, pixel);
    }
  }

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
          Fill<kBytes>(painter, pixels, end - start);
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
                       const Run& run, uint8_t alpha, bool onOpaqueBackdrop) {
    const bool hasAlpha = painter.layout_.alpha >= 0, overAlpha = hasAlpha && !onOpaqueBackdrop;
    const auto mix = [&]<typename Rule>(const Rule*) {
      ForSpans<kBytes>(rows, band, run,
                       Mixer<kBytes, Rule>(painter, alpha, band.right - band.left));
    };
    if (run.kind == RunKind::Coverage) {
      if (overAlpha)
        PaintCoverageRun<kBytes, OverAlpha>(painter, rows, band, run, alpha);
      else
        PaintCoverageRun<kBytes, ForEdges>(painter, rows, band, run, alpha);
    } else if (kBytes == 4 && alpha == 255 && run.IsRect() && band.right - band.left >= 8) {
      FillWords(rows.Row(band.top) + (band.left - rows.bounds.left) * kBytes,
                static_cast<size_t>(band.right - band.left), painter.Word(),
                static_cast<size_t>(band.bottom - band.top), rows.rowBytes);
    } else if (alpha == 255) {
      ForSpans<kBytes>(rows, band, run,
                       [&](uint8_t* pixels, int count) { Fill<kBytes>(painter, pixels, count); });
    } else if (overAlpha && kBytes <= 4 && run.IsRect()) {
      painter.PaintOverAlpha({.to = rows.Row(band.top) + (band.left - rows.bounds.left) * kBytes,
                              .alpha = alpha,
                              .count = band.right - band.left,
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

  template <int kBytes>
  static void PaintCoverage(const SolidPainter& painter, uint8_t* pixels, const uint8_t* coverage,
                            int count, bool onOpaqueBackdrop) {
    const auto paint = [&]<typename Rule>(const Rule*) {
      for (int i = 0; i < count; ++i, pixels += kBytes) {
        if (coverage[i] == 255)
          Store<kBytes>(pixels, Load<8>(painter.color_));
        else if (coverage[i])
          Rule(painter, coverage[i]).template Mix<1>(pixels);
      }
    };
    if (painter.layout_.alpha >= 0 && onOpaqueBackdrop)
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

SolidPainter::SolidPainter(const PixelFormat& format, const uint8_t* components)
    : layout_(PixelLayout::Of(format)),
      components_(format.components),
      invertsAll_(format.components == 1 || (format.components == 3 && !format.hasAlpha)) {
  for (int c = 0; c < format.components; ++c)
    color_[layout_.component[c]] =
        static_cast<uint8_t>(format.inverted ? 255 - components[c] : components[c]);
  if (layout_.alpha >= 0) color_[layout_.alpha] = 255;
  if (!format.hasAlpha && format.components >= 3) SetGrayRamp(format, components);
  for (int i = layout_.bytes; i + layout_.bytes <= 8; i += layout_.bytes)
    std::memcpy(color_ + i, color_, static_cast<size_t>(layout_.bytes));
  static_assert(kPatternBytes == sizeof pattern_);
  if (layout_.bytes == 1 || layout_.bytes == 4) return;  // these repeat a byte or a word
  WithPixelSize(layout_.bytes, [&]<int kBytes>() {
    for (size_t i = 0; i < kPatternBytes; ++i) pattern_[i] = color_[i % kBytes];
  });
}

// In CMYK the counter starts at white and goes up to the gray's black.
void SolidPainter::SetGrayRamp(const PixelFormat& format, const uint8_t* components) {
  if (components[0] != components[1] || components[0] != components[2]) return;
  hasRamp_ = true;
  const bool cmyk = format.family == ColorFamily::CMYK;
  const int gray = cmyk ? std::min(255, components[0] + components[3]) : components[0];
  for (int k = 0; k < 256; ++k)
    ramp_[k] = cmyk ? static_cast<uint8_t>(gray * (k + 1) >> 8) : GrayOverWhite(gray, k);
  for (int c = 0; c < format.components; ++c) {
    white_[layout_.component[c]] = cmyk ? 0 : 255;
    rampBytes_[layout_.component[c]] = cmyk && c < 3 ? 0 : 255;
  }
}

void SolidPainter::PaintRun(const PixelRows& rows, const Rect16& band, const Run& run,
                            uint8_t alpha, bool onOpaqueBackdrop) const {
  Rect16 part;
  if (alpha == 0 || !IntersectRect(band, run.bounds, part)) return;
  WithPixelSize(layout_.bytes, [&]<int kBytes>() {
    SolidKernels::PaintRun<kBytes>(*this, rows, part, run, alpha, onOpaqueBackdrop);
  });
}

void SolidPainter::PaintOverAlpha(const CompositeSpan& span) const {
  RowCompositor compositor(layout_, components_, MixRule::OverAlpha);
  compositor.SetColorPixel(Word());
  compositor.Paint(span);
}

void SolidPainter::InvertRun(const PixelRows& rows, const Rect16& band, const Run& run) const {
  Rect16 part;
  if (!IntersectRect(band, run.bounds, part)) return;
  WithPixelSize(layout_.bytes, [&]<int kBytes>() {
    Bytes8 bits{};
    for (int at = 0; at < kBytes; ++at)
      if (at != layout_.alpha && at != layout_.spare) bits[at] = invertsAll_ ? 255 : color_[at];
    SolidKernels::ForSpans<kBytes>(rows, part, run, [&](uint8_t* pixels, int count) {
      for (; count > 0; --count, pixels += kBytes)
        Store<kBytes>(pixels, Load<kBytes>(pixels) ^ bits);
    });
  });
}

void SolidPainter::PaintCoverage(Rows<uint8_t> pixels, Rows<const uint8_t> coverage, int width,
                                 int height, bool onOpaqueBackdrop) const {
  const auto forRows = [&](auto paint) {
    for (size_t y = 0; y < static_cast<size_t>(height); ++y)
      paint(pixels.first + y * pixels.rowBytes, coverage.first + y * coverage.rowBytes);
  };
  const bool hasInkRamp = hasRamp_ && components_ == 4;
  if (layout_.bytes > 4 || hasInkRamp || width < 4) {
    return WithPixelSize(layout_.bytes, [&]<int kBytes>() {
      forRows([&](uint8_t* to, const uint8_t* by) {
        SolidKernels::PaintCoverage<kBytes>(*this, to, by, width, onOpaqueBackdrop);
      });
    });
  }
  RowCompositor compositor(layout_, components_, RuleFor(layout_, onOpaqueBackdrop));
  compositor.SetColorPixel(Word());
  if (hasRamp_) compositor.SetGrayRamp(ramp_[255]);
  forRows([&](uint8_t* to, const uint8_t* by) {
    compositor.Paint({.to = to, .coverage = by, .count = width});
  });
}

}  // namespace olm
