// One template holds the loops. What differs between layouts is a `Fetch`: it has the size of the
// pixels that it makes, and makes the one at column x of a row.

#include "image_reader.h"

#include <algorithm>
#include <concepts>
#include <cstring>
#include <type_traits>

#include "wide_vectors.h"

namespace olm {
namespace {

// Copies a pixel as it is. The size is a constant, so the copy can be a plain load and store. It
// must stay without data members: ReaderOf recognises stored pixels by the emptiness of their
// fetch.
template <int kBytes>
struct Stored {
  static constexpr int bytes = kBytes;
  void operator()(const uint8_t* row, ptrdiff_t x, uint8_t* to) const {
    std::memcpy(to, row + x * kBytes, kBytes);
  }
};

// ---- Stored pixels that lie scattered: their places are computed by vectors ----

constexpr int kStretch = 256;

// PlaceLine and PlacePoints return the farthest place.
int32_t PlaceLine(const SampleLine& line, int first, int count, int32_t rowBytes,
                  int32_t pixelBytes, int32_t* __restrict places) {
  constexpr int kShift = SampleLine::kFractionBits;
  // Unsigned, since no position is negative: shifts needn't extend the sign.
  const auto dx = static_cast<uint64_t>(line.dx), dy = static_cast<uint64_t>(line.dy);
  // Begins anew from the line for each stretch, so stretches don't depend on each other. A
  // negative step works although unsigned, since the addition wraps to the right sum.
  auto x = static_cast<uint64_t>(line.x + first * line.dx),
       y = static_cast<uint64_t>(line.y + first * line.dy);
  int32_t farthest = 0;
  for (int i = 0; i < count; ++i, x += dx, y += dy) {
    // The whole parts of the position make a byte offset: row 2 and column 5, with rows of 100
    // bytes and pixels of 3, give 215.
    places[i] = static_cast<int32_t>(y >> kShift) * rowBytes +
                static_cast<int32_t>(x >> kShift) * pixelBytes;
    farthest = std::max(farthest, places[i]);
  }
  return farthest;
}
int32_t PlacePoints(const int32_t* columns, const int32_t* rows, int count, int32_t rowBytes,
                    int32_t pixelBytes, int32_t* __restrict places) {
  int32_t farthest = 0;
  for (int i = 0; i < count; ++i) {
    // The products are of 32 bits and not checked here; CanPlace must have held for the grid.
    places[i] = rows[i] * rowBytes + columns[i] * pixelBytes;
    farthest = std::max(farthest, places[i]);
  }
  return farthest;
}

// Reads pixels in two passes: byte offsets for up to 256 of them are computed into places_, then
// the pixels are copied from there. Kept apart, the first pass is plain arithmetic that vectors
// can do. The object is meant to live for one call, with places_ as its scratch.
template <int kBytes>
class ScatteredPixels {
 public:
  // Presumes CanPlace, as rowBytes is narrowed. last_ is computed from rowBytes_, which therefore
  // has to be declared before it.
  explicit ScatteredPixels(const SampleGrid& grid)
      : base_(grid.base),
        rowBytes_(static_cast<int32_t>(grid.rowBytes)),
        last_((grid.height - 1) * rowBytes_ + (grid.width - 1) * kBytes) {}

  // Whether places are numbers of 32 bits.
  static bool CanPlace(const SampleGrid& grid) {
    // 40000 rows of 60000 bytes are 2.4 billion, above the limit of 2147483648, so such an image
    // is read pixel by pixel with wide offsets.
    return static_cast<uint64_t>(grid.height) * grid.rowBytes < uint64_t{1} << 31;
  }

  void ReadLine(const SampleLine& line, int count, uint8_t* to) {
    constexpr int kWorthVectors = 20, kShift = SampleLine::kFractionBits;
    // Short lines don't repay the two passes and are stepped through directly, with the same
    // positions.
    if (count < kWorthVectors) {
      int64_t x = line.x, y = line.y;
      for (int i = 0; i < count; ++i, x += line.dx, y += line.dy)
        std::memcpy(to + i * kBytes, base_ + (y >> kShift) * rowBytes_ + (x >> kShift) * kBytes,
                    kBytes);
      return;
    }
    // 600 pixels are done as 256, 256 and 88, so places_ never overflows.
    for (int first = 0; first < count; first += kStretch) {
      const int part = std::min(count - first, kStretch);
      Read(InWideVectors<PlaceLine>(line, first, part, rowBytes_, kBytes, places_), part,
           to + first * kBytes, kBytes);
    }
  }
  // The stride may be larger than a pixel, which leaves room between the pixels written.
  void ReadPoints(const int32_t* columns, const int32_t* rows, int count, uint8_t* to, int stride) {
    for (int first = 0; first < count; first += kStretch) {
      const int part = std::min(count - first, kStretch);
      Read(InWideVectors<PlacePoints>(columns + first, rows + first, part, rowBytes_, kBytes,
                                      places_),
           part, to + first * stride, stride);
    }
  }

 private:
  // Pixels of three bytes are copied as four where both sides have a byte to spare.
  void Read(int32_t farthest, int count, uint8_t* to, int stride) const {
    constexpr int kCopied = kBytes == 3 ? 4 : kBytes;
    // A fourth byte read at a place before last_ still lies within the image, since it ends at
    // last_ + 3 at the latest. In the output it is overwritten by the next pixel when the stride
    // is 3, and the last pixel is copied exactly. If the farthest place is the last pixel, all are
    // copied as three. For this size `count` must be at least 1, which the loops above grant.
    const int wide = kBytes != 3 ? count : farthest < last_ ? count - 1 : 0;
#pragma GCC unroll 8
    for (int i = 0; i < wide; ++i, to += stride) std::memcpy(to, base_ + places_[i], kCopied);
    for (int i = wide; i < count; ++i, to += stride) std::memcpy(to, base_ + places_[i], kBytes);
  }

  const uint8_t* base_;
  int32_t rowBytes_, last_;  // the place of the image's last pixel
  int32_t places_[kStretch];
};

// Stored pixels of three bytes are copied as four where both sides have a byte to spare.
template <typename Fetch>
class ReaderOf final : public ImageReader {
 public:
  ReaderOf(const SampleGrid& grid, const PixelLayout& layout, Fetch fetch, bool isVerbatim,
           Vector<uint8_t> table)
      : ImageReader(grid, layout, isVerbatim), fetch_(fetch), table_(std::move(table)) {}

  void ReadRow(int y, int x, int count, uint8_t* to) const override {
    // A local copy, because bytes written through `to` could alias the member and force it to be
    // loaded again for each pixel.
    const Fetch fetch = fetch_;
    const uint8_t* row = Grid().Row(y);
    if (IsVerbatim()) {
      std::memcpy(to, row + x * fetch.bytes, static_cast<size_t>(count * fetch.bytes));
      return;
    }
    // Exists for single bits with entries of one byte. Single pixels lead up to a byte border,
    // then whole bytes follow, and the loop below takes the rest: from x = 5, 20 pixels are read
    // as 3, twice 8, and 1.
    if constexpr (requires { fetch.ReadByte(0, to); }) {
      for (; count > 0 && x % 8 != 0; --count) fetch(row, x++, to++);
      for (; count >= 8; count -= 8, x += 8, to += 8) fetch.ReadByte(row[x / 8], to);
    }
    for (int i = 0; i < count; ++i, to += fetch.bytes) fetch(row, x + i, to);
  }

  void ReadColumns(int y, const int32_t* columns, int count, uint8_t* to) const override {
    const Fetch fetch = fetch_;
    const uint8_t* row = Grid().Row(y);
    if constexpr (std::same_as<Fetch, Stored<3>>) {
      // In any row but the last, the byte after a pixel is still in the grid's memory. The loop
      // stops one short, as the last pixel's fourth byte could land beyond the output; `columns`
      // has then advanced to that pixel.
      if (y + 1 < Grid().height) {  // a fourth byte can be read
#pragma GCC unroll 8
        for (; count > 1; --count, to += 3) std::memcpy(to, row + 3 * ptrdiff_t{*columns++}, 4);
      }
    }
#pragma GCC unroll 8
    for (int i = 0; i < count; ++i, to += fetch.bytes) fetch(row, columns[i], to);
  }

  void ReadLine(const SampleLine& line, int count, uint8_t* to) const override {
    if constexpr (kIsStored) {
      if (ScatteredPixels<Fetch::bytes>::CanPlace(Grid()))
        return ScatteredPixels<Fetch::bytes>(Grid()).ReadLine(line, count, to);
    }
    // The way for fetches that convert, and for grids too large for offsets of 32 bits.
    constexpr int kShift = SampleLine::kFractionBits;
    const Fetch fetch = fetch_;
    int64_t x = line.x, y = line.y;
    for (int i = 0; i < count; ++i, to += fetch.bytes, x += line.dx, y += line.dy)
      fetch(Grid().Row(static_cast<int>(y >> kShift)), x >> kShift, to);
  }

  void ReadPoints(const int32_t* columns, const int32_t* rows, int count, uint8_t* to,
                  int stride) const override {
    if constexpr (kIsStored) {
      constexpr int kWorthVectors = 8;
      // Few points aren't worth the detour by places_.
      if (count >= kWorthVectors && ScatteredPixels<Fetch::bytes>::CanPlace(Grid()))
        return ScatteredPixels<Fetch::bytes>(Grid()).ReadPoints(columns, rows, count, to, stride);
    }
    const Fetch fetch = fetch_;
    const SampleGrid grid = Grid();
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i, to += stride) fetch(grid.Row(rows[i]), columns[i], to);
  }

 private:
  // The other fetches carry at least one data member, so emptiness tells them apart.
  static constexpr bool kIsStored = std::is_empty_v<Fetch>;  // a Stored<n>

  Fetch fetch_;
  // The fetch holds a bare pointer into this, so the table must live with the reader and must not
  // be resized.
  Vector<uint8_t> table_;  // the look-up table of the fetch, if it has one
};

template <typename Fetch>
std::unique_ptr<ImageReader> NewReader(const SampleGrid& grid, const PixelLayout& layout,
                                       Fetch fetch, bool isVerbatim = false,
                                       Vector<uint8_t> table = {}) {
  return std::make_unique<ReaderOf<Fetch>>(grid, layout, fetch, isVerbatim, std::move(table));
}

// The `index`th number of 1, 2, 4 or 8 bits, from the highest bits of the first byte on.
unsigned SampleAt(const uint8_t* row, ptrdiff_t index, int bits) {
  // Sample 5 of 2 bits starts at bit 10, which is byte 1, bit 2 from the top; a shift by 8 - 2 - 2
  // = 4 brings it down for the mask. Samples must not straddle bytes, which holds for these four
  // sizes.
  const ptrdiff_t bit = index * bits;
  return row[bit >> 3] >> (8 - bits - (bit & 7)) & ((1u << bits) - 1);
}

// Stretches a number so that its highest value becomes 255. For 5 and 6 bits the top bits are
// repeated below: 31 gives 248 | 7 = 255. For 1, 2, 4 and 8 bits 255 divides evenly: with 4 bits
// the factor is 17, and 9 becomes 153.
uint8_t Widen(unsigned value, int bits) {
  if (bits == 5 || bits == 6)
    return static_cast<uint8_t>(value << (8 - bits) | value >> (2 * bits - 8));
  return static_cast<uint8_t>(value * (255 / ((1u << bits) - 1)));
}

// ---- Fetches ----

// Pixels of any size, whose bytes may be reversed and then rotated by one.
struct Reordered {
  int bytes;
  bool reversed, alphaLast;
  void operator()(const uint8_t* row, ptrdiff_t x, uint8_t* to) const {
    const uint8_t* pixel = row + x * bytes;
    // Bytes 1 2 3 4 come out as 4 1 2 3 with alphaLast, and as 1 4 3 2 when they are reversed as
    // well. The rotation works on the output, so it follows the copy.
    if (reversed)
      std::reverse_copy(pixel, pixel + bytes, to);
    else
      std::copy_n(pixel, bytes, to);
    if (alphaLast) std::rotate(to, to + bytes - 1, to + bytes);
  }
};

// Components of 1, 2 or 4 bits.
struct Packed {
  int bytes, bits;
  unsigned factor;
  void operator()(const uint8_t* row, ptrdiff_t x, uint8_t* to) const {
    // Counts components, not pixels, from the row's start, so a pixel may begin within a byte. The
    // factor is Widen of 1, which is enough because these sizes widen by multiplication.
    for (int c = 0; c < bytes; ++c)
      to[c] = static_cast<uint8_t>(SampleAt(row, x * bytes + c, bits) * factor);
  }
};

template <int kGreenBits>
struct HighColor {
  static constexpr int bytes = 3;
  bool lowByteFirst;
  void operator()(const uint8_t* row, ptrdiff_t x, uint8_t* to) const {
    // The flag serves as an index: when set, the high byte is the second of the two. With 6 bits
    // of green the word 0xF81F gives 31, 0 and 31, thus 255, 0 and 255. With 5 bits the top bit is
    // left out by the mask.
    const unsigned word = row[2 * x + lowByteFirst] << 8 | row[2 * x + !lowByteFirst];
    to[0] = Widen(word >> (5 + kGreenBits) & 31, 5);
    to[1] = Widen(word >> 5 & ((1 << kGreenBits) - 1), kGreenBits);
    to[2] = Widen(word & 31, 5);
  }
};

// Takes the sample as an index into a table of finished pixels. The index isn't checked, so the
// table needs an entry for each value that kBits can hold.
template <int kBytes, int kBits>
struct LookedUp {
  static constexpr int bytes = kBytes;
  const uint8_t* table;
  void operator()(const uint8_t* row, ptrdiff_t x, uint8_t* to) const {
    std::memcpy(to, table + (kBits == 8 ? row[x] : SampleAt(row, x, kBits)) * kBytes, kBytes);
  }
  // Eight pixels at once.
  void ReadByte(uint8_t bits, uint8_t* to) const requires(kBytes == 1 && kBits == 1) {
    constexpr uint64_t kEachByte = 0x0101010101010101;
    // The multiplication lays copies of the byte 9 bits apart, so after the shift byte k of the
    // product holds bit 7 - k, and 255 spreads it over the byte. For 0x80 only the lowest byte is
    // set. Stored lowest byte first, as on a little-endian machine, that is the leftmost pixel.
    const uint64_t set = (bits * 0x8040201008040201u >> 7 & kEachByte) * 255;
    const uint64_t pixels = (table[1] * kEachByte & set) | (table[0] * kEachByte & ~set);
    std::memcpy(to, &pixels, 8);
  }
};

// ---- Choosing ----

template <int kBytes>
std::unique_ptr<ImageReader> NewLookUpReader(const SampleGrid& grid, int bits, Palette palette) {
  const auto make = [&]<int kBits>() {
    // Points at the entries before they are moved into the reader, which relies on a moved Vector
    // keeping its storage.
    const LookedUp<kBytes, kBits> fetch{palette.entries.data()};
    return NewReader(grid, palette.layout, fetch, false, std::move(palette.entries));
  };
  switch (bits) {
    case 1:
      return make.template operator()<1>();
    case 2:
      return make.template operator()<2>();
    case 4:
      return make.template operator()<4>();
    case 8:
      return make.template operator()<8>();
  }
  throw OLMInternalException("an image can't be painted with this many bits per pixel");
}

SampleGrid GridOf(const ImageObj& image) {
  const Rect32& bounds = image.Bounds();
  return {reinterpret_cast<const uint8_t*>(image.Pixels()), image.RowBytes(),
          bounds.right - bounds.left, bounds.bottom - bounds.top};
}

// The alpha, if any, then the components.
PixelLayout InOrder(const ColorSpace& space) {
  // The alpha counts among the components, so colours start one byte later when there is one: 1, 2
  // and 3 for RGB.
  PixelLayout layout{.bytes = space.NumComponents()};
  for (int c = 0; c < kMaxComponents; ++c)
    layout.component[c] = static_cast<int8_t>(c + space.HasAlpha());
  if (space.HasAlpha()) layout.alpha = 0;
  return layout;
}

bool IsTristimulus(const ColorSpace& space) {
  return !space.HasAlpha() &&
         (space.GetFamily() == ColorFamily::RGB || space.GetFamily() == ColorFamily::Lab);
}

}  // namespace

std::unique_ptr<ImageReader> NewVerbatimReader(const SampleGrid& grid, const PixelLayout& layout) {
  // Sizes of 1 to 4 get a Stored fetch and with it the reading by places. Larger pixels use a
  // Reordered that changes nothing, so they still count as verbatim.
  switch (layout.bytes) {
    case 1:
      return NewReader(grid, layout, Stored<1>(), true);
    case 2:
      return NewReader(grid, layout, Stored<2>(), true);
    case 3:
      return NewReader(grid, layout, Stored<3>(), true);
    case 4:
      return NewReader(grid, layout, Stored<4>(), true);
    default:
      return NewReader(grid, layout, Reordered{layout.bytes, false, false}, true);
  }
}

// Goes from the cheapest reading to the dearest: whole bytes as stored, words of 16 bits, packed
// components, and a table for a single small component. What fits none of them throws.
std::unique_ptr<ImageReader> SelectImageReaders(const ImageObj& image) {
  const ColorSpace& space = *image.GetColorSpace();
  const SampleGrid grid = GridOf(image);
  const int components = space.NumComponents(), bits = image.BitsPerPixel();
  const bool reversed = image.Encoding() & kReversed, alphaLast = image.Encoding() & kAlphaLast;

  // RGB and Lab without alpha may also fill 32 bits, with one byte that isn't a component.
  if (bits == 8 * components || (bits == 32 && IsTristimulus(space))) {
    // The order of the bytes is described by the layout, so nothing needs to move. With more
    // colours than a layout can name, the bytes themselves are put in order.
    if (space.NumColorComponents() <= kMaxComponents)
      return NewVerbatimReader(grid, PixelLayout::Of(image.Rows().format));
    return NewReader(grid, InOrder(space),
                     Reordered{components, reversed, alphaLast && space.HasAlpha()});
  }
  if (bits == 16 && IsTristimulus(space)) {
    return image.Encoding() & k565 ? NewReader(grid, InOrder(space), HighColor<6>{reversed})
                                   : NewReader(grid, InOrder(space), HighColor<5>{reversed});
  }
  const int sampleBits = bits / components;
  // 12 bits for 3 components pass as 4 bits each. 3 bits for each component fail, as do sizes that
  // don't divide evenly.
  const bool isPacked = bits % components == 0 && (sampleBits <= 2 || sampleBits == 4);
  const bool needsOrder = space.GetFamily() == ColorFamily::DeviceN && (reversed || alphaLast);
  if (!isPacked || space.HasAlpha() || needsOrder)
    throw OLMInternalException("an image can't be painted with this encoding of its pixels");
  if (components > 1) {
    PixelLayout layout = InOrder(space);
    // Reversing the places in the layout saves reversing each pixel.
    if (reversed && components <= kMaxComponents)
      std::reverse(layout.component, layout.component + components);
    return NewReader(grid, layout, Packed{components, sampleBits, Widen(1, sampleBits)});
  }
  Palette grays{InOrder(space), {}};
  // With 2 bits the table is 0, 85, 170 and 255.
  for (unsigned value = 0; value < 1u << bits; ++value) grays.entries.push_back(Widen(value, bits));
  return NewLookUpReader<1>(grid, bits, std::move(grays));
}

std::unique_ptr<ImageReader> SelectIndexedImageReaders(const ImageObj& image, Palette palette) {
  const SampleGrid grid = GridOf(image);
  const int bits = image.BitsPerPixel();
  // The size of an entry picks the width of the copy, and the bits of the index are chosen further
  // in. Entries of 3 bytes aren't taken.
  switch (palette.layout.bytes) {
    case 1:
      return NewLookUpReader<1>(grid, bits, std::move(palette));
    case 2:
      return NewLookUpReader<2>(grid, bits, std::move(palette));
    case 4:
      return NewLookUpReader<4>(grid, bits, std::move(palette));
    case 8:
      return NewLookUpReader<8>(grid, bits, std::move(palette));
  }
  throw OLMInternalException("an image can't be painted with this many bits per pixel");
}

// Unlike ReaderOf, this doesn't ask CanPlace, so the caller has to know that the grid fits. Any
// size other than 1, 2 or 3 is read as 4 bytes.
void ReadStoredLine(const SampleGrid& grid, int pixelBytes, const SampleLine& line, int count,
                    uint8_t* to) {
  switch (pixelBytes) {
    case 1:
      return ScatteredPixels<1>(grid).ReadLine(line, count, to);
    case 2:
      return ScatteredPixels<2>(grid).ReadLine(line, count, to);
    case 3:
      return ScatteredPixels<3>(grid).ReadLine(line, count, to);
    default:
      return ScatteredPixels<4>(grid).ReadLine(line, count, to);
  }
}

uint8_t WidenSample(const ImageObj& image, int c, unsigned value) {
  const ColorSpace& space = *image.GetColorSpace();
  // For 32 bits of RGB the division gives 10, which is cut to 8; for 16 bits it gives 5, and green
  // has 6 in the 565 encoding.
  int bits = std::min(image.BitsPerPixel() / space.NumComponents(), 8);
  if (bits == 5 && c == 1 && image.Encoding() & k565) bits = 6;
  // Values beyond the range count as the highest: 40 in 5 bits is taken as 31 and becomes 255.
  return Widen(std::min(value, (1u << bits) - 1), bits);
}

}  // namespace olm
