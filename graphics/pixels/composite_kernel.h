// The loop of RowCompositor, written once for vectors of any width. Each source file that includes
// it brings an instruction set: a type `Isa` with
//
//     kPixels, Words, Halves     pixels in a vector; vectors of 32-bit and of 16-bit numbers
//     Numbers, Floats            of signed numbers and of fractions, as many as words
//     Load<n>, Store<n>          pixels of n bytes, four at the start of every 128-bit lane
//     Widen                      a byte for each pixel, as words
//     Shuffle                    bytes within each lane; a place of 0x80 gives 0
//     MulHigh, IsZero
//     PairLow, PairHigh          the bytes of two vectors by turns, of the first or last two pixels
//     MultiplyAdd                of fractions, rounded once or twice
//     AddProducts                bytes times signed bytes, added up in pairs
//     Pack                       half words to bytes, the first vector's before the second's
//     Part                       so many pixels at the start of a vector: Load, Store and Widen take
//                                one as a last argument and leave other bytes alone. Void without
//
// Colours are multiplied and added in one instruction, from the bytes of both pixels by turns. A row
// that doesn't fill its last vector ends in a part of one, or in one that overlaps.
#pragma once

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>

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
  using Numbers = typename Isa::Numbers;
  using Floats = typename Isa::Floats;
  static constexpr int kPixels = Isa::kPixels;
  static constexpr bool kHasParts = !std::is_void_v<typename Isa::Part>;

 public:
  [[gnu::flatten]] static void Run(const CompositePlan& plan, const CompositeSpan& span) {
    if constexpr (!kHasParts)
      if (span.count < kPixels) return RunShort(plan, span);
    const bool hasAlpha = kFrom && plan.alphaPlace != CompositePlan::kNowhere;
    const bool isFull = !span.coverage && span.alpha == 255;
    if (isFull && !hasAlpha) return CompositeLoop(plan, 0).Copy(span);
    const CompositeLoop loop(plan, kSigns);
    if constexpr (kFrom == 0)
      if (span.coverage && !span.backdropAlpha && !plan.keptBits) return loop.PaintShape(span);
    if (isFull && !span.backdropAlpha) return loop.PaintByAlpha(span);
    if (!span.coverage && !hasAlpha && !span.backdropAlpha) return loop.PaintEvenly(span);
    loop.PaintCovered(span, hasAlpha);
  }

 private:
  // Components that are mixed are stored as signed numbers, from -128 to 127: their highest bits
  // are flipped.
  static constexpr uint32_t kSigns = 0x80808080;

  // The weights of a vector of pixels as the arithmetic takes them: that of the colour and that of the
  // old pixel as neighbouring bytes for each component, of two pixels a lane and then of the other two.
  struct Weights {
    Words first, second;
  };

  CompositeLoop(const CompositePlan& plan, uint32_t signs)
      : colorPlaces_(InLane() * (kFrom * 0x01010101u) + plan.colorPlaces),
        alphaPlaces_(InLane() * kFrom + plan.alphaPlace),
        added_(Words{} + ((plan.addedBits ^ signs) & ~plan.keptBits)),
        kept_(Words{} + plan.keptBits),
        alphaBits_(Words{} + (255u << plan.alphaShift)),
        oldAlphaPlaces_(InLane<4>() + (0x80808000 | plan.alphaShift / 8)),
        newAlphaPlaces_(InLane<4>() << plan.alphaShift | (CompositePlan::kNowhere & ~alphaBits_)),
        alphaStep_(Words{} + (0x81u << plan.alphaShift)),
        extremes_(Words{} + (0xFEu << plan.alphaShift)),
        alphaShift_(plan.alphaShift) {}

  // Keeps a constant in a register, or in memory when none is left: the compiler would otherwise
  // compute a known value anew for each vector.
  template <typename Vector>
  static Vector Held(Vector constant) {
    asm("" : "+v"(constant));
    return constant;
  }

  // Fewer pixels than a vector holds go through copies that fill one, some rows at a time.
  [[gnu::noinline]] static void RunShort(const CompositePlan& plan, const CompositeSpan& span) {
    constexpr int kRows = 16;
    uint8_t to[kRows][kPixels * kTo] = {}, from[kRows][kPixels * std::max(kFrom, 1)] = {};
    uint8_t coverage[kRows][kPixels] = {}, below[kPixels] = {};
    if (span.backdropAlpha) CopyFew<1>(below, span.backdropAlpha, span.count);
    CompositeSpan part = span;
    for (; part.rows > 0; part.rows -= kRows) {
      const int rows = std::min(part.rows, kRows);
      for (int y = 0; y < rows; ++y) {
        const auto row = static_cast<size_t>(y);
        CopyFew<kTo>(to[y], part.to + row * span.toRowBytes, span.count);
        if constexpr (kFrom > 0)
          CopyFew<kFrom>(from[y], part.from + row * span.fromRowBytes, span.count);
        if (span.coverage)
          CopyFew<1>(coverage[y], part.coverage + row * span.coverageRowBytes, span.count);
      }
      Run(plan, {.to = to[0],
                 .from = from[0],
                 .coverage = span.coverage ? coverage[0] : nullptr,
                 .backdropAlpha = span.backdropAlpha ? below : nullptr,
                 .alpha = span.alpha,
                 .count = kPixels,
                 .rows = rows,
                 .toRowBytes = sizeof to[0],
                 .fromRowBytes = sizeof from[0],
                 .coverageRowBytes = sizeof coverage[0]});
      for (int y = 0; y < rows; ++y, part.to += span.toRowBytes)
        CopyFew<kTo>(part.to, to[y], span.count);
      part.from += kFrom ? kRows * span.fromRowBytes : 0;
      part.coverage += span.coverage ? kRows * span.coverageRowBytes : 0;
    }
  }

  // Copies in pieces of fixed sizes, which the compiler inlines.
  template <int kBytes>
  static void CopyFew(uint8_t* to, const uint8_t* from, int count) {
    int i = 0;
    const auto copy = [&]<int kCount>(std::integral_constant<int, kCount>) {
      if (!(count & kCount)) return;
      std::memcpy(to + i * kBytes, from + i * kBytes, kCount * kBytes);
      i += kCount;
    };
    static_assert(kPixels <= 8);
    if constexpr (kPixels == 8) copy(std::integral_constant<int, 4>());
    copy(std::integral_constant<int, 2>());
    copy(std::integral_constant<int, 1>());
  }

  // ---- Loops ----

  // A vector of pixels of the device, with the source and the coverage for them.
  struct Place {
    uint8_t* to;
    Words old;
    const uint8_t *from, *coverage;
    int column;
  };

  // Calls paint(place) for each vector of pixels. The last one of a row may overlap the one before.
  // Its old pixels are read before that is stored: they are painted once, and the processor needn't
  // wait for the store. For a row that is shorter than a vector, a part of one is the second
  // argument: a whole vector might cover the next row, whose reading would then wait for the store.
  template <typename Paint>
  static void ForVectors(const CompositeSpan& span, Paint paint) {
    const uint8_t *from = span.from, *coverage = span.coverage;
    uint8_t* to = span.to;
    const int last = span.count - kPixels;
    for (int rows = span.rows; rows > 0; --rows) {
      const auto place = [&](int i, Words old) {
        return Place{to + i * kTo, old, from + i * kFrom, coverage ? coverage + i : nullptr, i};
      };
      if (last >= 0) {
        const Words oldLast = LoadDevice(to + last * kTo);
        for (int i = 0; i < last; i += kPixels) paint(place(i, LoadDevice(to + i * kTo)));
        paint(place(last, oldLast));
      } else if constexpr (kHasParts) {
        const typename Isa::Part part(span.count);
        paint(place(0, LoadDevice(to, part)), part);
      }
      to += span.toRowBytes;
      from += span.fromRowBytes;
      coverage += span.coverageRowBytes;
    }
  }

  void Copy(const CompositeSpan& span) const {
    ForVectors(span, [&](const Place& at, auto... part) {
      StoreDevice(at.to, Color(Source(at.from, part...), at.old), part...);
    });
  }

  void PaintByAlpha(const CompositeSpan& span) const {
    const Weights places = PlacesOf(alphaPlaces_);
    // Most pictures with an alpha are opaque or clear for long stretches. Where one isn't, this is
    // tested again after a stretch. Adding `step` turns the alphas 255 and 0 into 0 and 1, so one
    // test finds both.
    constexpr int kStretch = 8 * kPixels;
    bool isExtreme = false;
    const int alphaShift = 8 * static_cast<int>(alphaPlaces_[0] & 3);
    const Words step = Held(Words{} + (1u << alphaShift)),
                extremes = Held(Words{} + (0xFEu << alphaShift));
    ForVectors(span, [&](const Place& at, auto... part) {
      const Words source = Source(at.from, part...), old = Signed(at.old);
      if constexpr (kRule == MixRule::OverAlpha) {
        const Words k = Isa::Shuffle(source, alphaPlaces_);
        if (Isa::IsZero(k)) return;
        StoreDevice(at.to, OverAlpha(Color(source, old), old, k, nullptr), part...);
      } else {
        if (kFrom == 4 && (isExtreme || at.column % kStretch == 0))
          isExtreme = Isa::IsZero((source + step) & extremes);
        if (kFrom == 4 && isExtreme) {
          const Words isOpaque = Words((source & extremes) != 0);
          const Words pixels = (Signed(Color(source, old)) & isOpaque) | (at.old & ~isOpaque);
          return StoreDevice(at.to, pixels, part...);
        }
        StoreDevice(at.to, Weigh(Color(source, old), old, WeightsAt(places, source)), part...);
      }
    });
  }

  // Mixes by the same alpha everywhere. The old pixels' alphas are mostly equal, too, so the
  // weights that depend on them are computed once for a stretch.
  struct EvenMix {
    EvenMix(const CompositeLoop& loop, uint8_t alpha)
        : loop(loop), k(Words{} + alpha), weights(loop.WeightsOf(k)) {}

    Words operator()(Words color, Words old) {
      if constexpr (kRule != MixRule::OverAlpha) {
        return loop.Weigh(color, old, weights);
      } else {
        if (const Words now = old & loop.alphaBits_; !Isa::IsZero(now ^ before)) {
          before = now;
          const Words alpha = loop.Union(Isa::Shuffle(old, loop.oldAlphaPlaces_) ^ 128, k);
          weights = loop.WeightsOf(Share(k, alpha));
          alphaBits = alpha << loop.alphaShift_;
        }
        return (loop.Weigh(color, old, weights) & ~loop.alphaBits_) | alphaBits;
      }
    }

    const CompositeLoop& loop;
    const Words k;
    Weights weights;
    Words before = ~Words{}, alphaBits{};
  };

  void PaintEvenly(const CompositeSpan& span) const {
    EvenMix mix(*this, span.alpha);
    ForVectors(span, [&](const Place& at, auto... part) {
      const Words old = Signed(at.old);
      StoreDevice(at.to, mix(Color(Source(at.from, part...), old), old), part...);
    });
  }

  // Paints one colour by each pixel's own coverage: edges, and the inside of shapes between them.
  // In neighbouring rows these mostly lie in the same columns, so testing several rows at once
  // saves branches.
  void PaintShape(const CompositeSpan& span) const {
    EvenMix even(*this, span.alpha);
    // Copied field by field: a wide load of several fields that were just stored singly would stall,
    // as the processor can't forward them.
    CompositeSpan rows{.to = span.to,
                       .coverage = span.coverage,
                       .alpha = span.alpha,
                       .count = span.count,
                       .rows = span.rows,
                       .toRowBytes = span.toRowBytes,
                       .coverageRowBytes = span.coverageRowBytes};
    const auto paint = [&]<int kRows>(std::integral_constant<int, kRows>) {
      for (; rows.rows >= kRows; rows.rows -= kRows) {
        PaintShapeRows<kRows>(rows, even);
        rows.to += kRows * span.toRowBytes;
        rows.coverage += kRows * span.coverageRowBytes;
      }
    };
    paint(std::integral_constant<int, 4>());
    paint(std::integral_constant<int, 1>());
  }

  template <int kRows>
  void PaintShapeRows(const CompositeSpan& span, EvenMix& even) const {
    // The coverage of a vector of pixels in each row.
    struct Shares {
      Words rows[kRows], any{}, all = ~Words{};
    };
    const auto load = [&](int i, auto... part) {
      Shares k;
      for (size_t y = 0; y < kRows; ++y) {
        k.rows[y] = Isa::Widen(span.coverage + y * span.coverageRowBytes + i, part...);
        k.any |= k.rows[y];
        k.all &= k.rows[y];
      }
      return k;
    };
    const auto mix = [&](int i, const Shares& shares, auto... part) {
      if constexpr (kRule == MixRule::OverAlpha && kRows > 1)
        return MixRowsOverAlpha(span, i, shares.rows, even.k, part...);
      for (size_t y = 0; y < kRows; ++y) {
        uint8_t* const to = span.to + y * span.toRowBytes + i * kTo;
        const Words old = Signed(LoadDevice(to, part...));
        const Words k = span.alpha == 255 ? shares.rows[y] : Multiply(shares.rows[y], even.k);
        if constexpr (kRule == MixRule::OverAlpha)
          StoreDevice(to, OverAlpha(added_, old, k, nullptr, part...), part...);
        else
          StoreDevice(to, Weigh(added_, old, WeightsOf(k)), part...);
      }
    };

    const auto fill = [&](int i) {
      const Words solid = Signed(added_);
      for (size_t y = 0; y < kRows; ++y) {
        uint8_t* const to = span.to + y * span.toRowBytes + i * kTo;
        StoreDevice(to, span.alpha == 255 ? solid : even(added_, Signed(LoadDevice(to))));
      }
    };

    int i = 0;
    for (; i <= span.count - kPixels; i += kPixels) {
      const Shares k = load(i);
      if (Isa::IsZero(k.all ^ 255))
        fill(i);
      else if (!Isa::IsZero(k.any))
        mix(i, k);
    }
    if (i == span.count) return;
    if constexpr (kHasParts) {
      const typename Isa::Part part(span.count - i);
      mix(i, load(i, part), part);
    } else {
      const int last = span.count - kPixels;
      Shares k = load(last);
      const Words isOpen = Words(Counting() >= static_cast<uint32_t>(i - last));
      for (Words& row : k.rows) row &= isOpen;
      mix(last, k);
    }
  }

  // Mixes several rows, with one test of all their alphas. A function of its own, since it would
  // slow down the other rules' loops if it were a part of the one above.
  template <size_t kRows, typename... Part>
  void MixRowsOverAlpha(const CompositeSpan& span, int i, const Words (&shares)[kRows], Words alpha,
                        Part... part) const {
    Words old[kRows], every = ~Words{}, any{};  // bits that all pixels of a column have, or one
    for (size_t y = 0; y < kRows; ++y) {
      old[y] = LoadDevice(span.to + y * span.toRowBytes + i * kTo, part...);
      every &= old[y];
      any |= old[y];
    }
    const auto paint = [&](auto mixed) {
      for (size_t y = 0; y < kRows; ++y) {
        const Words k = span.alpha == 255 ? shares[y] : Multiply(shares[y], alpha);
        StoreDevice(span.to + y * span.toRowBytes + i * kTo, mixed(Signed(old[y]), k), part...);
      }
    };
    if (Isa::IsZero(~every & alphaBits_))  // opaque, as most pages are
      paint([&](Words below, Words k) { return Weigh(added_, below, WeightsOf(k)); });
    else if (Isa::IsZero(any & alphaBits_))  // empty, as new groups are
      paint([&](Words below, Words k) { return OverNothing(added_, below, k); });
    else
      paint([&](Words below, Words k) { return OverAnyAlpha(added_, below, k, nullptr); });
  }

  void PaintCovered(const CompositeSpan& span, bool hasAlpha) const {
    const Words constant = Words{} + span.alpha;
    const bool isThinned = span.coverage && span.alpha < 255;
    const uint8_t* below = span.backdropAlpha;
    ForVectors(span, [&](const Place& at, auto... part) {
      const Words source = Source(at.from, part...);
      Words k = span.coverage ? Isa::Widen(at.coverage, part...) : constant;
      if (isThinned) k = Multiply(k, constant);
      if (hasAlpha) k = Multiply(k, Isa::Shuffle(source, alphaPlaces_));
      if (Isa::IsZero(k)) return;
      const Words old = Signed(at.old), color = Color(source, old);
      if (Isa::IsZero(k ^ 255)) return StoreDevice(at.to, Signed(color), part...);
      if constexpr (kRule == MixRule::OverAlpha) {
        const uint8_t* belowHere = below ? below + at.column : nullptr;
        StoreDevice(at.to, OverAlpha(color, old, k, belowHere, part...), part...);
      } else {
        StoreDevice(at.to, Weigh(color, old, WeightsOf(k)), part...);
      }
    });
  }

  // ---- Bytes ----

  // A value for each word: its place among each so many, times `factor`.
  template <uint32_t kFactor = 1, uint32_t kAmong = 4>
  static Words InLane() {
    // A table, since the compiler doesn't fold a loop over the members of a wide vector.
    static constexpr auto kNumbers = [] {
      std::array<uint32_t, kPixels> numbers{};
      for (uint32_t i = 0; i < kPixels; ++i) numbers[i] = i % kAmong * kFactor;
      return numbers;
    }();
    Words words;
    std::memcpy(&words, &kNumbers, sizeof words);
    return words;
  }
  static Words Counting() { return InLane<1, kPixels>(); }

  template <typename... Part>
  Words Source(const uint8_t* from, Part... part) const {
    if constexpr (kFrom == 0)
      return Words{};
    else
      return Isa::template Load<kFrom>(from, part...);
  }
  Words Signed(Words pixels) const { return pixels ^ signs_; }
  // The source's colour in the device's layout, with the spare byte of the pixel that it covers.
  Words Color(Words source, Words old) const {
    Words color = kFrom ? Isa::Shuffle(source, colorPlaces_) ^ added_ : added_;
    if (kTo == 4 && kRule != MixRule::OverAlpha) color |= old & kept_;
    return color;
  }

  template <typename... Part>
  static Words LoadDevice(const uint8_t* to, Part... part) {
    const Words packed = Isa::template Load<kTo>(to, part...);
    if constexpr (kTo == 4) {
      return packed;
    } else {
      constexpr uint32_t kPlaces = 0x03020100 | CompositePlan::kNowhere << 8 * kTo;
      return Isa::Shuffle(packed, InLane<kTo * 0x01010101u>() + kPlaces);
    }
  }
  template <typename... Part>
  static void StoreDevice(uint8_t* to, Words pixels, Part... part) {
    if constexpr (kTo < 4) {
      static constexpr auto kPlaces = [] {
        std::array<uint8_t, sizeof(Words)> bytes{};
        for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = i % 16 / kTo * 4 + i % 16 % kTo;
        return bytes;
      }();
      Words places;
      std::memcpy(&places, &kPlaces, sizeof places);
      pixels = Isa::Shuffle(pixels, places);
    }
    Isa::template Store<kTo>(to, pixels, part...);
  }

  // ---- Arithmetic; a weight is the lowest byte of a word ----

  Halves DivideBy255(Halves product) const { return Isa::MulHigh(product + half_, k257_); }
  Words Multiply(Words a, Words b) const { return Words(DivideBy255(Halves(a) * Halves(b))); }
  Words Union(Words a, Words b) const { return Multiply(a ^ most_, b ^ most_) ^ most_; }
  // 255 part / total, rounded, in the lowest byte; 0 for 0 / 0, since what isn't a number becomes 0x80000000. A little
  // more than a half keeps rounding errors from lowering exact halves.
  static Words Share(Words part, Words total) {
    const Floats parts = __builtin_convertvector(Numbers(part), Floats),
                 totals = __builtin_convertvector(Numbers(total), Floats);
    const Floats share = Isa::MultiplyAdd(parts, 255 / totals, Floats{} + 0.5001f);
    return Words(__builtin_convertvector(share, Numbers));
  }

  // The `places` for WeightsAt, from the place of each pixel's weight in its lane.
  static Weights PlacesOf(Words places) {
    const Words firstPair = (InLane() >> 1) * 0x04040404;
    return {Isa::Shuffle(places, firstPair), Isa::Shuffle(places, firstPair + 0x08080808)};
  }
  Weights WeightsAt(const Weights& places, Words bytes) const {
    const Words first = Isa::Shuffle(bytes, places.first);
    return {first ^ full_, Isa::Shuffle(bytes, places.second) ^ full_};
  }
  Weights WeightsOf(Words words) const { return WeightsAt(PlacesOf(InLane<4>()), words); }

  Words Weigh(Words color, Words old, const Weights& weights) const {
    // Counting from -128 makes the sum smaller by 255 * 128. Flipping the highest bit adds this and
    // 128 more, which is the half that rounds.
    const auto mix = [&](Words pairs, Words shares) {
      return Isa::MulHigh(Isa::AddProducts(shares, pairs) ^ highest_, k257_);
    };
    return Isa::Pack(mix(Isa::PairLow(color, old), weights.first),
                     mix(Isa::PairHigh(color, old), weights.second));
  }

  template <typename... Part>
  Words OverAlpha(Words color, Words old, Words k, const uint8_t* below, Part... part) const {
    // Pages are mostly opaque, and new groups empty: one test finds both.
    if (Isa::IsZero((old + alphaStep_) & extremes_)) {
      const Words clear = Isa::Shuffle(old, oldAlphaPlaces_) ^ mostSigned_, painted = Words(k != 0);
      if (Isa::IsZero(clear & painted)) return Weigh(color, old, WeightsOf(k));
      if (!below && Isa::IsZero((clear ^ most_) & painted)) return OverNothing(color, old, k);
    }
    return OverAnyAlpha(color, old, k, below, part...);
  }
  Words OverNothing(Words color, Words old, Words k) const {
    const Words pixels = (Signed(color) & ~alphaBits_) | Isa::Shuffle(k, newAlphaPlaces_);
    const Words painted = Words(k != 0);
    return (pixels & painted) | (Signed(old) & ~painted);
  }
  template <typename... Part>
  Words OverAnyAlpha(Words color, Words old, Words k, const uint8_t* below, Part... part) const {
    const Words clear = Isa::Shuffle(old, oldAlphaPlaces_) ^ mostSigned_;
    const Words alpha = Multiply(clear, k ^ most_) ^ most_;
    const Words weight = Share(k, below ? Union(Isa::Widen(below, part...), alpha) : alpha);
    return (Weigh(color, old, WeightsOf(weight)) & ~alphaBits_) |
           Isa::Shuffle(alpha, newAlphaPlaces_);
  }

  Words colorPlaces_, alphaPlaces_, added_, kept_, alphaBits_, oldAlphaPlaces_, newAlphaPlaces_;
  Words alphaStep_,
      extremes_;  // a step leads from the alphas 255 and 0, without their sign, to 0 and 1
  Words full_ = Held(Words{} + 0xFF00FF00), signs_ = Held(Words{} + kSigns);
  Words most_ = Held(Words{} + 255), mostSigned_ = Held(Words{} + 127);
  Halves half_ = Held(Halves{} + 128), highest_ = Held(Halves{} + 0x8000),
         k257_ = Held(Halves{} + 257);
  int alphaShift_;
};

template <typename Isa, int kFrom, int kTo>
CompositeKernel* KernelByRule(MixRule rule) {
  if constexpr (kTo % 2 == 0)  // may have an alpha
    if (rule == MixRule::OverAlpha) return CompositeLoop<Isa, kFrom, kTo, MixRule::OverAlpha>::Run;
  return CompositeLoop<Isa, kFrom, kTo, MixRule::OverOpaque>::Run;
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
