#include "row_compositor.h"

#include "composite_kernel.h"
#include "pixel_lane.h"
#include "vector_width.h"

namespace olm {
namespace {

// The instruction set that every processor has which the library runs on.
struct Sse4 {
  static constexpr int kPixels = 4;
  using Words = uint32_t __attribute__((vector_size(16)));
  using Halves = uint16_t __attribute__((vector_size(16)));
  using Numbers = int32_t __attribute__((vector_size(16)));
  using Floats = float __attribute__((vector_size(16)));
  using Part = void;

  template <int kBytes>
  static Words Load(const uint8_t* from) {
    return Words(LoadLane<kBytes>(from));
  }
  template <int kBytes>
  static void Store(uint8_t* to, Words pixels) {
    StoreLane<kBytes>(to, __m128i(pixels));
  }
  static Words Widen(const uint8_t* bytes) { return Words(_mm_cvtepu8_epi32(LoadLane<1>(bytes))); }
  static Words Shuffle(Words bytes, Words places) {
    return Words(_mm_shuffle_epi8(__m128i(bytes), __m128i(places)));
  }
  static Halves MulHigh(Halves a, Halves b) {
    return Halves(_mm_mulhi_epu16(__m128i(a), __m128i(b)));
  }
  static bool IsZero(Words a) { return _mm_testz_si128(__m128i(a), __m128i(a)); }
  static Words PairLow(Words a, Words b) {
    return Words(_mm_unpacklo_epi8(__m128i(a), __m128i(b)));
  }
  static Words PairHigh(Words a, Words b) {
    return Words(_mm_unpackhi_epi8(__m128i(a), __m128i(b)));
  }
  static Halves AddProducts(Words a, Words b) {
    return Halves(_mm_maddubs_epi16(__m128i(a), __m128i(b)));
  }
  static Floats MultiplyAdd(Floats a, Floats b, Floats c) { return a * b + c; }
  static Words Pack(Halves a, Halves b) { return Words(_mm_packus_epi16(__m128i(a), __m128i(b))); }
};

uint32_t ByteAt(int place, uint32_t value) { return place < 0 ? 0 : value << 8 * place; }

}  // namespace

CompositeKernel* Sse4CompositeKernel(int fromBytes, int toBytes, MixRule rule) {
  return ChooseKernel<Sse4>(fromBytes, toBytes, rule);
}

bool RowCompositor::Knows(const PixelFormat& format) {
  const int extra = format.bitsPerPixel / 8 - format.components;
  return !format.palette && !format.hasShape && !format.inverted && format.bitsPerPixel % 8 == 0 &&
         format.bitsPerPixel <= 32 && format.components != 2 && extra >= format.hasAlpha &&
         extra <= 1;
}

RowCompositor::RowCompositor(const PixelLayout& device, int components, MixRule rule)
    : device_(device), components_(components), rule_(rule) {}

void RowCompositor::Start(int sourceBytes) {
  source_ = {};
  plan_ = {.addedBits = ByteAt(device_.alpha, 255),
           .keptBits = ByteAt(device_.spare, 255),
           .alphaShift = device_.alpha < 0 ? 0 : 8 * device_.alpha};
  if (sourceBytes == sourceBytes_) return;
  sourceBytes_ = sourceBytes;
  for4_ = for8_ = Sse4CompositeKernel(sourceBytes, device_.bytes, rule_);
  if (vectorWidth == VectorWidth::Bits256)
    for8_ = Avx2CompositeKernel(sourceBytes, device_.bytes, rule_);
  if (vectorWidth == VectorWidth::Bits512)  // for any number of pixels
    for4_ = for8_ = Avx512CompositeKernel(sourceBytes, device_.bytes, rule_);
}

void RowCompositor::SetSource(const PixelLayout& source) {
  if (source == source_) return;  // as the row before
  Start(source.bytes);
  source_ = source;
  const auto place = [](int at, int8_t from) {
    return ByteAt(at, 0x80 | static_cast<uint32_t>(from));  // takes kNowhere's bit away
  };
  for (int c = 0; c < components_; ++c)
    plan_.colorPlaces ^= place(device_.component[c], source.component[c]);
  if (source.alpha >= 0) plan_.alphaPlace ^= place(0, source.alpha);
}

void RowCompositor::SetColor(const uint8_t* components) {
  Start(0);
  for (int c = 0; c < components_; ++c)
    plan_.addedBits |= ByteAt(device_.component[c], components[c]);
}

void RowCompositor::SetColorPixel(uint32_t pixel) {
  Start(0);
  plan_.addedBits = pixel;
  plan_.keptBits = 0;
}

}  // namespace olm
