// The loop of RowCompositor, written once for vectors of any width. Each source file that includes
// it brings an instruction set: a type `Isa` with
//
//     kPixels, Words, Halves     pixels in a vector; vectors of 32-bit and of 16-bit numbers
//     Load<n>, Store<n>          pixels of n bytes, four at the start of every 128-bit lane
//     Widen                      a byte for each pixel, as words
//     Shuffle                    bytes within each lane; a place of 0x80 gives 0
//     MulHigh, IsZero, Divide
//
// Components are mixed as 16-bit numbers, the even bytes of a word and the odd ones apart. A
// stretch that doesn't fill its last vector ends in one that overlaps, with no coverage for what is
// done.
#pragma once

#include <array>
#include <cstring>

#include "row_compositor.h"

namespace olm {

// Kernels for a source of so many bytes a pixel (0: one colour).
CompositeKernel* Sse4CompositeKernel(int fromBytes, int toBytes, MixRule rule);
CompositeKernel* Avx2CompositeKernel(int fromBytes, int toBytes, MixRule rule);
CompositeKernel* Avx512CompositeKernel(int fromBytes, int toBytes, MixRule rule);

template <typename Isa, int kFrom, int kTo, MixRule kRule>
class CompositeLoop {
  using Words = typename Isa::Words;
  using Halves = typename Isa::Halves;
  static constexpr int kPixels = Isa::kPixels;

 public:
  [[gnu::flatten]] static void Run(const CompositePlan& plan, const CompositeSpan& span) {
    if (span.count < kPixels) return RunShort(plan, span);
    const CompositeLoop loop(plan);
    const bool hasAlpha = plan.alphaPlace != CompositePlan::kNowhere;
    const bool isCopy = !span.coverage && span.alpha == 255 && !hasAlpha;
    const int last = span.count - kPixels;
    const uint8_t *coverage = span.coverage, *below = span.backdropAlpha, *from = span.from;
    const Words constant = Words{} + span.alpha;
    const bool isFull = !coverage && span.alpha == 255;
    uint8_t* to = span.to;
    for (int rows = span.rows; rows > 0; --rows, to += span.toRowBytes, from += span.fromRowBytes) {
      if (isCopy) {
        for (int i = 0; i < last; i += kPixels)
          loop.Copy(to + i * kTo, loop.Color(loop.Source(from + i * kFrom)));
        loop.Copy(to + last * kTo, loop.Color(loop.Source(from + last * kFrom)));
        continue;
      }
      if constexpr (kFrom == 0 && kRule == MixRule::OverAlpha) {
        if (!coverage && !below) {
          loop.PaintEvenly(to, span.count, constant);
          continue;
        }
      }
      const auto paint = [&](int i, Words open) {
        const Words source = loop.Source(from + i * kFrom);
        Words k = coverage ? Isa::Widen(coverage + i) : constant;
        if (kFrom && hasAlpha) {
          const Words alpha = Isa::Shuffle(source, loop.alphaPlaces_);
          k = isFull ? alpha : Multiply(k, alpha);
        }
        loop.Mix(to + i * kTo, loop.Color(source), k & open, below ? below + i : nullptr);
      };
      int i = 0;
      for (; i <= last; i += kPixels) paint(i, ~Words{});
      if (i < last + kPixels) paint(last, Words(Counting() >= static_cast<uint32_t>(i - last)));
    }
  }

 private:
  explicit CompositeLoop(const CompositePlan& plan)
      : colorPlaces_(InLane() * (kFrom * 0x01010101u) + plan.colorPlaces),
        alphaPlaces_(InLane() * kFrom + plan.alphaPlace),
        added_(Words{} + plan.addedBits),
        kept_(Words{} + plan.keptBits),
        alphaShift_(plan.alphaShift),
        white_(plan.white),
        rampStep_(static_cast<uint16_t>(plan.gray - 256)) {}

  // Fewer pixels than a vector holds go through copies that fill one.
  [[gnu::noinline]] static void RunShort(const CompositePlan& plan, const CompositeSpan& span) {
    const auto count = static_cast<size_t>(span.count);
    uint8_t to[4 * kPixels] = {}, from[4 * kPixels] = {};
    uint8_t coverage[kPixels] = {}, below[kPixels] = {};
    if (span.coverage) std::memcpy(coverage, span.coverage, count);
    if (span.backdropAlpha) std::memcpy(below, span.backdropAlpha, count);
    for (size_t row = 0; row < static_cast<size_t>(span.rows); ++row) {
      std::memcpy(to, span.to + row * span.toRowBytes, count * kTo);
      if (kFrom) std::memcpy(from, span.from + row * span.fromRowBytes, count * kFrom);
      Run(plan, {to, from, span.coverage ? coverage : nullptr, span.backdropAlpha ? below : nullptr,
                 span.alpha, kPixels});
      std::memcpy(span.to + row * span.toRowBytes, to, count * kTo);
    }
  }

  // ---- Bytes ----

  static Words Counting() {
    Words numbers{};
    for (int i = 0; i < kPixels; ++i) numbers[i] = static_cast<uint32_t>(i);
    return numbers;
  }
  static Words InLane() { return Counting() & 3; }

  Words Source(const uint8_t* from) const {
    if constexpr (kFrom == 0)
      return Words{};
    else
      return Isa::template Load<kFrom>(from);
  }
  Words Color(Words source) const {
    return kFrom ? Isa::Shuffle(source, colorPlaces_) | added_ : added_;
  }

  static Words LoadDevice(const uint8_t* to) {
    const Words packed = Isa::template Load<kTo>(to);
    if constexpr (kTo == 4) {
      return packed;
    } else {
      constexpr uint32_t kPlaces = 0x03020100 | CompositePlan::kNowhere << 8 * kTo;
      return Isa::Shuffle(packed, InLane() * (kTo * 0x01010101u) + kPlaces);
    }
  }
  static void StoreDevice(uint8_t* to, Words pixels) {
    if constexpr (kTo < 4) {
      // A table, since the compiler doesn't fold a loop over the members of a wide vector.
      static constexpr auto kPlaces = [] {
        std::array<uint8_t, sizeof(Words)> bytes{};
        for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = i % 16 / kTo * 4 + i % 16 % kTo;
        return bytes;
      }();
      Words places;
      std::memcpy(&places, &kPlaces, sizeof places);
      pixels = Isa::Shuffle(pixels, places);
    }
    Isa::template Store<kTo>(to, pixels);
  }

  // ---- Arithmetic; a weight is the lowest byte of a word ----

  static Halves DivideBy255(Halves product) { return Isa::MulHigh(product + 128, Halves{} + 257); }
  static Words Multiply(Words a, Words b) { return Words(DivideBy255(Halves(a) * Halves(b))); }
  static Words Union(Words a, Words b) { return a + Multiply(a ^ 255, b); }

  static Words Weigh(Words color, Words old, Words weight) {
    const Halves share = Halves(weight | weight << 16), rest = share ^ 255;
    const auto mix = [&](Halves x, Halves y) {
      return kRule == MixRule::RoundTwice ? DivideBy255(x * share) + DivideBy255(y * rest)
                                          : DivideBy255(x * share + y * rest);
    };
    return Words(mix(Halves(color) & 255, Halves(old) & 255) |
                 mix(Halves(color) >> 8, Halves(old) >> 8) << 8);
  }

  Words OverAlpha(Words color, Words old, Words k, const uint8_t* below) const {
    const Words oldAlpha = old >> alphaShift_ & 255;
    if (Isa::IsZero(oldAlpha ^ 255)) return Weigh(color, old, k);
    const uint32_t alphaBits = 255u << alphaShift_;
    if (!below && Isa::IsZero(oldAlpha))
      return k == 0 ? old : (color & ~alphaBits) | k << alphaShift_;
    const Words alpha = Union(oldAlpha, k);
    Words total = below ? Union(Isa::Widen(below), alpha) : alpha;
    total -= Words(total == 0);
    const Words weight = Isa::Divide((k << 8) - k + (total >> 1), total);
    return (Weigh(color, old, weight) & ~alphaBits) | alpha << alphaShift_;
  }

  // One colour over pixels that mostly have the same alpha as their neighbours: everything that
  // depends on it is computed once for a stretch.
  void PaintEvenly(uint8_t* to, int count, Words k) const {
    const Words alphaBits = Words{} + (255u << alphaShift_);
    Words oldBits = ~Words{}, newBits{};
    Halves even{}, odd{}, rest{};
    const auto mix = [&](uint8_t* pixels, Words open) {
      const Words old = LoadDevice(pixels);
      if (!Isa::IsZero((old & alphaBits) ^ oldBits)) {
        oldBits = old & alphaBits;
        const Words oldAlpha = oldBits >> alphaShift_, alpha = Union(oldAlpha, k);
        const Words weight = Isa::Divide((k << 8) - k + (alpha >> 1), alpha - Words(alpha == 0));
        const Halves share = Halves(weight | weight << 16);
        newBits = alpha << alphaShift_;
        even = (Halves(added_) & 255) * share;
        odd = (Halves(added_) >> 8) * share;
        rest = share ^ 255;
      }
      const Words mixed = Words(DivideBy255(even + (Halves(old) & 255) * rest) |
                                DivideBy255(odd + (Halves(old) >> 8) * rest) << 8);
      const Words painted = (mixed & ~alphaBits) | newBits;
      StoreDevice(pixels, (painted & open) | (old & ~open));
    };
    int i = 0;
    for (; i <= count - kPixels; i += kPixels) mix(to + i * kTo, ~Words{});
    const int last = count - kPixels;
    if (i < count) mix(to + last * kTo, Words(Counting() >= static_cast<uint32_t>(i - last)));
  }

  // ---- One vector of pixels ----

  void Copy(uint8_t* to, Words color) const {
    if (kTo == 4 && kRule != MixRule::OverAlpha) color |= LoadDevice(to) & kept_;
    StoreDevice(to, color);
  }

  void Mix(uint8_t* to, Words color, Words k, const uint8_t* below) const {
    if (Isa::IsZero(k)) return;
    if (Isa::IsZero(k ^ 255)) return Copy(to, color);
    const Words old = LoadDevice(to);
    if constexpr (kRule == MixRule::OverAlpha) {
      StoreDevice(to, OverAlpha(color, old, k, below));
    } else {
      if (kTo == 4) color |= old & kept_;  // a byte that is mixed with itself stays
      Words mixed = Weigh(color, old, k);
      if (kFrom == 0 && white_) {
        const Halves gray = (Halves(k | k << 16) * rampStep_ - 1) >> 8;
        mixed = old == white_ ? Words(gray | gray << 8) & white_ : mixed;
      }
      StoreDevice(to, mixed);
    }
  }

  Words colorPlaces_, alphaPlaces_, added_, kept_;
  int alphaShift_;
  uint32_t white_;
  uint16_t rampStep_;
};

template <typename Isa, int kFrom, int kTo>
CompositeKernel* KernelByRule(MixRule rule) {
  if constexpr (kTo % 2 == 0) {  // only such pixels have an alpha
    if (rule == MixRule::OverAlpha) return CompositeLoop<Isa, kFrom, kTo, MixRule::OverAlpha>::Run;
    if (rule == MixRule::RoundOnce) return CompositeLoop<Isa, kFrom, kTo, MixRule::RoundOnce>::Run;
  }
  return CompositeLoop<Isa, kFrom, kTo, MixRule::RoundTwice>::Run;
}

template <typename Isa, int kTo>
CompositeKernel* KernelBySource(int fromBytes, MixRule rule) {
  constexpr int kLeast = kTo <= 2 ? 1 : 3;
  if (fromBytes == 0) return KernelByRule<Isa, 0, kTo>(rule);
  return fromBytes == kLeast ? KernelByRule<Isa, kLeast, kTo>(rule)
                             : KernelByRule<Isa, kLeast + 1, kTo>(rule);
}

template <typename Isa>
CompositeKernel* ChooseKernel(int fromBytes, int toBytes, MixRule rule) {
  switch (toBytes) {
    case 1:
      return KernelBySource<Isa, 1>(fromBytes, rule);
    case 2:
      return KernelBySource<Isa, 2>(fromBytes, rule);
    case 3:
      return KernelBySource<Isa, 3>(fromBytes, rule);
    default:
      return KernelBySource<Isa, 4>(fromBytes, rule);
  }
}

}  // namespace olm
