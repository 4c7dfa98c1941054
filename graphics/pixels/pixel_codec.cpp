// Pixels of whole bytes are taken apart byte by byte into the planes. 5-5-5 and 5-6-5 colour
// has loops of its own. Gray levels and palette indices, with the leftmost in the highest bits, go
// one by one through tables.

#include "pixel_codec.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>

#include "dither.h"
#include "gray_palette.h"
#include "gray_tone.h"
#include "pixel_layout.h"
#include "wide_vectors.h"

namespace olm {

// Translates stretches of a device row into planes and back, and fills or inverts spans of packed
// pixels in place. The constructor settles the way once: either bytes_ and planeOf_ say which
// plane each byte of a pixel belongs to, or bytes_ stays 0 and packed_ holds dither cells and
// tables. Read and Write branch on bytes_, and packed colours become pixels in Quantize or its
// 16-bit counterpart. MakeBrush works out a small tile beforehand, so that FillSpan only has to
// store pixels; brushes and inversion need a format with packed_.
struct PixelCodec::Packed : Allocated {
  // May be null, and then Quantize adds no offset to gray levels and palette colours.
  const DitherCell* cell;
  const DitherCell* grayCell;
  // Indexed by half the gray plus a dither offset: gray 200 looks at 100 plus the offset. Half of
  // 255 is 127, so an offset above 128 would pass the end.
  std::array<uint8_t, 256> grayLevels;
  std::optional<PaletteSearch> palette;  // a palette is either of colours
  std::optional<GrayPalette> grays;      // or of grays alone
};

// Extra bytes count towards the pixel: RGB with alpha and shape must have 8 * (3 + 2) = 40 bits.
// The largest is CMYK with both, six bytes, which is as far as the switches in Read and Write go.
bool PixelCodec::IsSupported(const PixelFormat& format) {
  const int bits = format.bitsPerPixel;
  const int extra = format.hasAlpha + format.hasShape;
  if (format.hasShape && !format.hasAlpha) return false;
  if (format.palette) return format.family == ColorFamily::RGB && extra == 0 && bits <= 8;
  switch (format.family) {
    case ColorFamily::Gray:
      return bits == 8 * (1 + extra) || (extra == 0 && (bits == 1 || bits == 2 || bits == 4));
    case ColorFamily::Separation:
      return bits == 8 * (1 + extra);
    case ColorFamily::RGB:
      if (extra == 0 && bits == 16) return true;
      [[fallthrough]];
    case ColorFamily::Lab:
      return bits == 8 * (3 + extra) || (extra == 0 && bits == 32);
    case ColorFamily::CMYK:
      return bits == 8 * (4 + extra);
    // Indexed ends here too: a format with a palette names the family of the palette's colours and
    // was answered above.
    default:
      return false;
  }
}

PixelCodec::PixelCodec(const PixelFormat& format, bool highResolution) : format_(format) {
  const PixelLayout layout = PixelLayout::Of(format);
  // Gray with an alpha has 16 bits as well, but its two bytes can be taken apart like any others,
  // so the number of components decides.
  const bool is16BitColor = format.bitsPerPixel == 16 && format.components == 3;
  if (layout.bytes > 0 && !is16BitColor) {
    bytes_ = layout.bytes;
    for (int8_t c = 0; c < format.components; ++c) planeOf_[layout.component[c]] = c;
    if (layout.alpha >= 0) planeOf_[layout.alpha] = kAlphaPlane;
    if (layout.shape >= 0) planeOf_[layout.shape] = kShapePlane;
    // Only 32-bit colour without alpha has a spare byte, and that has no shape, so the plane is
    // free to carry it from Read to Write.
    if (layout.spare >= 0) planeOf_[layout.spare] = kShapePlane;
    return;
  }
  // The first braces are for the base class, which comes before the members in an aggregate.
  packed_.reset(new Packed{{},
                           SelectDitherMatrix(format, highResolution),
                           SelectIndexedDitherMatrix(format),
                           BuildGrayLevels(format.bitsPerPixel, format.inverted),
                           {},
                           {}});
  if (!format.palette) return;
  if (GrayPalette::IsOne(format))
    packed_->grays.emplace(format);
  else
    packed_->palette.emplace(format);
}

// Defined here because unique_ptr can delete Packed only where the type is complete.
PixelCodec::~PixelCodec() = default;

namespace {

// Makes one pass for each byte of a pixel, so that the inner loop fills a single plane. With three
// bytes, pass 1 takes pixel 2 from byte 2 * 3 + 1 = 7. The planes must not overlap the pixels.
template <int kBytes>
void Split(const uint8_t* pixels, int count, uint8_t* const* planes) {
  for (int b = 0; b < kBytes; ++b) {
    uint8_t* __restrict plane = planes[b];
    for (int i = 0; i < count; ++i) plane[i] = pixels[i * kBytes + b];
  }
}

template <int kBytes>
void Join(uint8_t* pixels, int count, const uint8_t* const* planes) {
  if constexpr (kBytes == 4) {
    const uint8_t *p0 = planes[0], *p1 = planes[1], *p2 = planes[2], *p3 = planes[3];
    for (int i = 0; i < count; ++i) {
      // The first plane goes into the lowest bits, which a little-endian machine stores first. The
      // cast keeps a last byte of 128 or more from being shifted into the sign of an int.
      const uint32_t pixel = p0[i] | p1[i] << 8 | p2[i] << 16 | static_cast<uint32_t>(p3[i]) << 24;
      std::memcpy(pixels + i * 4, &pixel, 4);
    }
  } else {
    // A copy of the pointers: the compiler knows that the stores don't change it.
    const uint8_t* from[kBytes];
    std::copy_n(planes, kBytes, from);
    for (int i = 0; i < count; ++i)
      for (int b = 0; b < kBytes; ++b) pixels[i * kBytes + b] = from[b][i];
  }
}

// Turns a number from planeOf_ into its array. As a template it serves both the planes that Read
// fills and the const ones that Write takes.
template <typename Planes>
auto* Plane(Planes& planes, int index) {
  return index < kMaxComponents    ? planes.component[index]
         : index == kMaxComponents ? planes.alpha
                                   : planes.shape;
}

void Invert(uint8_t* bytes, int count) {
  for (int i = 0; i < count; ++i) bytes[i] = static_cast<uint8_t>(~bytes[i]);
}

// Repeating the highest bits at the bottom stretches the range to its full width: 31 becomes 248 |
// 7 = 255, and 0 stays 0. Plain shifting would make white 248.
uint8_t Widen5(unsigned v) { return static_cast<uint8_t>(v << 3 | v >> 2); }
uint8_t Widen6(unsigned v) { return static_cast<uint8_t>(v << 2 | v >> 4); }

// ---- 16-bit colour ----

struct HighColor {
  explicit HighColor(const PixelFormat& format)
      : sixBits(format.encoding & k565), lowByteFirst(format.encoding & kReversed) {}

  // The loops handle pixels as words with the low byte first, so the other order needs a swap:
  // 0xF800 becomes 0x00F8, whose first byte in memory is F8. Swapping twice gives the old value,
  // hence one function for both directions.
  uint16_t Stored(uint16_t pixel) const {  // and back
    return lowByteFirst ? pixel : static_cast<uint16_t>(pixel << 8 | pixel >> 8);
  }
  uint16_t Pack(uint16_t red, uint16_t green, uint16_t blue) const {
    return static_cast<uint16_t>((sixBits ? red << 11 : red << 10) | green << 5 | blue);
  }
  uint16_t Truncated(uint8_t red, uint8_t green, uint8_t blue) const {
    return Pack(red >> 3, sixBits ? green >> 2 : green >> 3, blue >> 3);
  }
  // The sums are ints and may pass 255 without wrapping; the quantizers have to take such values.
  uint16_t Dithered(uint8_t red, uint8_t green, uint8_t blue, uint8_t offset5,
                    uint8_t offset6) const {
    return Pack(QuantizeTo5Bits(red + offset5),
                sixBits ? QuantizeTo6Bits(green + offset6) : QuantizeTo5Bits(green + offset5),
                QuantizeTo5Bits(blue + offset5));
  }

  bool sixBits, lowByteFirst;
};

void ReadHighColor(HighColor format, const uint8_t* __restrict pixels, int count,
                   PixelPlanes& planes) {
  for (int i = 0; i < count; ++i) {
    const uint16_t pixel = format.Stored(pixels[2 * i] | pixels[2 * i + 1] << 8);
    planes.component[0][i] = Widen5((format.sixBits ? pixel >> 11 : pixel >> 10) & 31);
    planes.component[1][i] = format.sixBits ? Widen6(pixel >> 5 & 63) : Widen5(pixel >> 5 & 31);
    planes.component[2][i] = Widen5(pixel & 31);
  }
}

void WriteHighColor(HighColor format, const PixelPlanes& planes, int count, const uint8_t* where,
                    DitherPhase phase, uint8_t* pixels) {
  const auto& [red, green, blue, unused] = planes.component;
  uint16_t packed[PixelPlanes::kWidth];
  if (phase.on) {
    uint8_t offsets5[PixelPlanes::kWidth], offsets6[PixelPlanes::kWidth];
    // Works in whole groups of four, the width of the matrix, so the column needs no i. The last
    // group may run past count, but never past the arrays, as kWidth is a multiple of four.
    for (int i = 0; i < count; i += 4) {
      for (int k = 0; k < 4; ++k) {
        offsets5[i + k] = kDither5Offsets[phase.row & 3][(phase.column + k) & 3];
        offsets6[i + k] = kDither6Offsets[phase.row & 3][(phase.column + k) & 3];
      }
    }
    for (int i = 0; i < count; ++i)
      packed[i] =
          format.Stored(format.Dithered(red[i], green[i], blue[i], offsets5[i], offsets6[i]));
  } else {
    for (int i = 0; i < count; ++i)
      packed[i] = format.Stored(format.Truncated(red[i], green[i], blue[i]));
  }
  // One copy does when no pixel is left out. A single zero sends the whole stretch through the
  // test for each pixel.
  if (!where || !std::memchr(where, 0, count)) {
    std::memcpy(pixels, packed, 2 * static_cast<size_t>(count));
    return;
  }
  for (int i = 0; i < count; ++i)
    if (where[i]) std::memcpy(pixels + 2 * i, &packed[i], 2);
}

}  // namespace

// With 2 bits a pixel, x = 5 begins at bit 10: byte 1, shifted right by 8 - 2 - 2 = 4, then masked
// with 3.
unsigned PixelCodec::GetPacked(const uint8_t* row, int x) const {
  const int bits = format_.bitsPerPixel;
  if (bits == 16) {
    const uint8_t* pixel = row + x * 2;
    return format_.encoding & kReversed ? pixel[0] | pixel[1] << 8 : pixel[0] << 8 | pixel[1];
  }
  const int bit = x * bits;
  return row[bit >> 3] >> (8 - bits - (bit & 7)) & ((1 << bits) - 1);
}

// The pixel must fit in bitsPerPixel. Only the old byte is masked, so higher bits would spill into
// the pixels to the left.
void PixelCodec::SetPacked(uint8_t* row, int x, unsigned pixel) const {
  const int bits = format_.bitsPerPixel;
  if (bits == 16) {
    const bool lowFirst = format_.encoding & kReversed;
    row[x * 2] = static_cast<uint8_t>(lowFirst ? pixel : pixel >> 8);
    row[x * 2 + 1] = static_cast<uint8_t>(lowFirst ? pixel >> 8 : pixel);
    return;
  }
  const int bit = x * bits, shift = 8 - bits - (bit & 7);
  const unsigned mask = ((1u << bits) - 1) << shift;
  row[bit >> 3] = static_cast<uint8_t>((row[bit >> 3] & ~mask) | pixel << shift);
}

// Tries the rules in order: 16-bit colour, an exact palette entry, a palette of grays, the nearest
// of a palette's colours, gray levels. Gray levels use the first component alone, but three bytes
// are read in any case.
inline unsigned PixelCodec::Quantize(const uint8_t* components, int column, int row, bool dither,
                                     bool isMixed) const {
  const uint8_t r = components[0], g = components[1], b = components[2];
  if (format_.bitsPerPixel == 16) {
    const HighColor format(format_);
    return dither ? format.Dithered(r, g, b, kDither5Offsets[row & 3][column & 3],
                                    kDither6Offsets[row & 3][column & 3])
                  : format.Truncated(r, g, b);
  }
  // A colour that the palette holds is stored as that entry and gets no dither pattern.
  if (packed_->palette)
    if (const int entry = packed_->palette->FindExact(r, g, b); entry != PaletteSearch::kNone)
      return static_cast<unsigned>(entry);
  if (isMixed && format_.bitsPerPixel == 1) {
    // Moves the thresholds from cell to cell, so that each meets all the others.
    const int shift = row >> 3;
    // Column 5 of row 8 becomes column 6 of row 9, which is cell [1][2] instead of [0][1]. The
    // shift was taken from the old row, before this line changes it.
    row += column >> 2;
    column += shift;
  }
  if (packed_->grays)
    return packed_->grays->Find(
        GrayTone(r, g, b), dither ? (*packed_->cell)[row & 7][column & 3] : GrayPalette::kNearest);
  // Gray levels without a palette are dithered even if `dither` is false; only palette colours can
  // go without.
  const bool dithers = packed_->cell && (dither || !packed_->palette);
  const int offset = dithers ? (*packed_->cell)[row & 7][column & 3] : 0;
  if (packed_->palette)
    return packed_->palette->Find((r >> 1) + offset, (g >> 1) + offset, (b >> 1) + offset);
  return packed_->grayLevels[(r >> 1) + offset];
}

void PixelCodec::Read(const uint8_t* row, int x, int count, PixelPlanes& planes) const {
  if (bytes_) {
    uint8_t* to[8];
    for (int b = 0; b < bytes_; ++b) to[b] = Plane(planes, planeOf_[b]);
    const uint8_t* pixels = row + x * bytes_;
    switch (bytes_) {
      case 1:
        std::memcpy(to[0], pixels, static_cast<size_t>(count));
        break;
      case 2:
        Split<2>(pixels, count, to);
        break;
      case 3:
        Split<3>(pixels, count, to);
        break;
      case 4:
        Split<4>(pixels, count, to);
        break;
      case 5:
        Split<5>(pixels, count, to);
        break;
      case 6:
        Split<6>(pixels, count, to);
        break;
    }
    // Alpha and shape keep their sense; only colour is stored inverted.
    if (format_.inverted)
      for (int c = 0; c < format_.components; ++c) Invert(planes.component[c], count);
    return;
  }

  if (format_.bitsPerPixel == 16)
    return InWideVectors<ReadHighColor>(HighColor(format_), row + 2 * x, count, planes);
  for (int i = 0; i < count; ++i) {
    const unsigned pixel = GetPacked(row, x + i);
    if (format_.palette) {
      // An index past the end takes the last entry: with 10 entries, pixel 12 reads entry 9.
      const std::byte* entry =
          format_.palette +
          std::min<unsigned>(pixel, format_.paletteEntries - 1u) * format_.entryBytes;
      for (int c = 0; c < 3; ++c)
        planes.component[c][i] = static_cast<uint8_t>(entry[format_.paletteOrder[c]]);
    } else {
      // 255 divides evenly by 1, 3 and 15, so the highest pixel is exactly 255. With 2 bits, pixel
      // 2 gives 2 * 85 = 170, or 85 if inverted.
      const unsigned levels = (1u << format_.bitsPerPixel) - 1;
      const unsigned gray = pixel * (255 / levels);
      planes.component[0][i] = static_cast<uint8_t>(format_.inverted ? 255 - gray : gray);
    }
  }
}

void PixelCodec::Write(uint8_t* row, int x, int count, const PixelPlanes& planes,
                       const uint8_t* where, DitherPhase phase) const {
  if (!bytes_) {
    if (format_.bitsPerPixel == 16)
      return InWideVectors<WriteHighColor>(HighColor(format_), planes, count, where, phase,
                                           row + 2 * x);
    for (int i = 0; i < count; ++i) {
      if (where && !where[i]) continue;
      const uint8_t components[3] = {planes.component[0][i], planes.component[1][i],
                                     planes.component[2][i]};
      const bool isMixed = where && where[i] < phase.mixedBelow;
      SetPacked(row, x + i, Quantize(components, phase.column + i, phase.row, phase.on, isMixed));
    }
    return;
  }

  // From here on `where` isn't looked at: every pixel is written again, alpha and spare byte
  // included. Planes that weren't read first would overwrite pixels nobody painted.
  const uint8_t* from[8];
  PixelPlanes inverted;
  for (int b = 0; b < bytes_; ++b) {
    from[b] = Plane(planes, planeOf_[b]);
    // The caller's planes are const, so the colour is inverted in a copy.
    if (format_.inverted && planeOf_[b] < kMaxComponents) {
      uint8_t* copy = inverted.component[planeOf_[b]];
      std::memcpy(copy, from[b], static_cast<size_t>(count));
      Invert(copy, count);
      from[b] = copy;
    }
  }
  uint8_t* pixels = row + x * bytes_;
  switch (bytes_) {
    case 1:
      std::memcpy(pixels, from[0], static_cast<size_t>(count));
      break;
    case 2:
      Join<2>(pixels, count, from);
      break;
    case 3:
      Join<3>(pixels, count, from);
      break;
    case 4:
      Join<4>(pixels, count, from);
      break;
    case 5:
      Join<5>(pixels, count, from);
      break;
    case 6:
      Join<6>(pixels, count, from);
      break;
  }
}

// ---- Brushes ----

Brush PixelCodec::MakeBrush(const uint8_t* components, DitherPhase phase) const {
  Brush brush;
  const bool isGray = components[0] == components[1] && components[0] == components[2];
  const int halfGray = components[0] >> 1;
  const PaletteSearch* palette = packed_->palette ? &*packed_->palette : nullptr;
  // A gray that the palette lacks is dithered by a matrix of its own if HasGrays agrees. The tests
  // stand in this order because the later ones follow the pointer.
  const bool hasGrays =
      palette && isGray &&
      palette->FindExact(components[0], components[1], components[2]) == PaletteSearch::kNone &&
      palette->HasGrays(halfGray, *packed_->grayCell);
  for (int y = 0; y < 8; ++y) {
    // The matrices repeat after four columns, so the right half of the tile is a copy. Palettes
    // are dithered whatever the phase says, and gray levels are in Quantize, which leaves phase.on
    // to decide for 16-bit pixels.
    for (int x = 0; x < 4; ++x) {
      const int row = phase.row + y, column = phase.column + x;
      brush.pixel_[y][x] = brush.pixel_[y][x + 4] = static_cast<uint16_t>(
          hasGrays ? palette->FindGray(halfGray + (*packed_->grayCell)[row & 7][column & 3])
                   : Quantize(components, column, row, phase.on || format_.palette));
    }
  }
  return brush;
}

void PixelCodec::FillSpan(uint8_t* pixels, int x, int count, const Brush& brush, int row) const {
  const uint16_t* pattern = brush.pixel_[row & 7];
  const int end = x + count;
  const int perByte = 8 / format_.bitsPerPixel;
  if (perByte > 1) {
    // Whole bytes in the middle: four patterns take turns.
    while (x < end && x % perByte) SetPacked(pixels, x, pattern[x & 7]), ++x;
    if (end - x >= perByte) {
      // Eight pixels of the pattern fill one, two or four bytes at 1, 2 or 4 bits, so four bytes
      // always end with a whole pattern and can be repeated without a seam. Shifting as they fill
      // puts the leftmost pixel highest.
      unsigned bytes[4] = {};
      for (int i = 0; i < 4 * perByte; ++i) {
        unsigned& byte = bytes[i / perByte];
        byte = byte << format_.bitsPerPixel | pattern[(x + i) & 7];
      }
      for (int i = 0; end - x >= perByte; x += perByte, i = (i + 1) & 3)
        pixels[x / perByte] = static_cast<uint8_t>(bytes[i]);
    }
  }
  // The rest after the last whole byte, or the entire span at 8 and 16 bits, where perByte is 1 or
  // 0.
  for (; x < end; ++x) SetPacked(pixels, x, pattern[x & 7]);
}

// Flips the stored bits, so with a palette it is the index that changes, not the colour as such. A
// second call restores the span.
void PixelCodec::InvertSpan(uint8_t* pixels, int x, int count) const {
  const unsigned mask = (1u << format_.bitsPerPixel) - 1;
  for (int i = x; i < x + count; ++i) SetPacked(pixels, i, GetPacked(pixels, i) ^ mask);
}

}  // namespace olm
