/*
 * Checks the codec from outside, by the bytes it stores and the planes it gives back. Format
 * builds the descriptions that the tests share, and WriteOne stores a single known pixel to show
 * the order of its bytes. The other tests send a stretch through Write and Read, ask for formats
 * that must be refused, pin down 16-bit packing with its rounding, and count the pixels that a
 * dithered brush sets.
 */
#include "pixel_codec.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "dither.h"
#include "pixel_layout.h"

namespace olm {
namespace {

using Pixels = std::vector<int>;

// Families other than CMYK, RGB and Lab get one component. The bits are taken as given, so that
// tests can also ask for combinations that don't fit together.
PixelFormat Format(ColorFamily family, int bits, int encoding = 0, bool alpha = false,
                   bool shape = false) {
  PixelFormat format;
  format.family = family;
  format.components = family == ColorFamily::CMYK                                ? 4
                      : family == ColorFamily::RGB || family == ColorFamily::Lab ? 3
                                                                                 : 1;
  format.bitsPerPixel = static_cast<uint16_t>(bits);
  format.encoding = static_cast<uint16_t>(encoding);
  format.hasAlpha = alpha;
  format.hasShape = shape;
  return format;
}

// How a colour of components 10, 20, ... is stored, with alpha 200 and shape 201.
Pixels WriteOne(const PixelFormat& format) {
  PixelPlanes planes{};
  for (int c = 0; c < 4; ++c) planes.component[c][0] = static_cast<uint8_t>(10 * (c + 1));
  planes.alpha[0] = 200;
  // The spare byte of 32-bit colour comes from this plane too, and the tests below expect it to be
  // 0.
  planes.shape[0] = format.hasShape ? 201 : 0;
  // The filling of 99 shows up in the result if Write misses a byte.
  std::vector<uint8_t> row(8, 99);
  PixelCodec(format, false).Write(row.data(), 0, 1, planes, nullptr, {});
  return Pixels(row.begin(), row.begin() + format.bitsPerPixel / 8);
}

TEST(PixelCodec, BytesLieInTheOrderOfTheEncoding) {
  constexpr ColorFamily kRgb = ColorFamily::RGB;
  EXPECT_EQ(WriteOne(Format(kRgb, 24)), (Pixels{10, 20, 30}));
  EXPECT_EQ(WriteOne(Format(kRgb, 24, kReversed)), (Pixels{30, 20, 10}));
  EXPECT_EQ(WriteOne(Format(kRgb, 32)), (Pixels{0, 10, 20, 30}));
  EXPECT_EQ(WriteOne(Format(kRgb, 32, kReversed)), (Pixels{30, 20, 10, 0}));
  EXPECT_EQ(WriteOne(Format(kRgb, 32, kAlphaLast, true)), (Pixels{10, 20, 30, 200}));
  // The two flags work one after the other: colour first gives 10, 20, 30, 200, and reversing the
  // whole pixel gives 200, 30, 20, 10.
  EXPECT_EQ(WriteOne(Format(kRgb, 32, kReversed | kAlphaLast, true)), (Pixels{200, 30, 20, 10}));
  EXPECT_EQ(WriteOne(Format(kRgb, 40, 0, true, true)), (Pixels{201, 200, 10, 20, 30}));
  EXPECT_EQ(WriteOne(Format(ColorFamily::CMYK, 40, 0, true)), (Pixels{200, 10, 20, 30, 40}));
  EXPECT_EQ(WriteOne(Format(ColorFamily::Gray, 16, 0, true)), (Pixels{200, 10}));
}

TEST(PixelCodec, EveryFormatReadsWhatItWrote) {
  std::byte palette[256 * 3];
  // Entries 0 to 215 are a cube of six levels a component, in steps of 51: entry 215 has 5, 5, 5
  // and is white. The rest are black, so black occurs more than once; the test compares colours
  // and not indices.
  for (int i = 0; i < 256; ++i)
    for (int c = 0; c < 3; ++c)
      palette[i * 3 + c] = std::byte(i < 216 ? (i / (c == 0 ? 36 : c == 1 ? 6 : 1)) % 6 * 51 : 0);
  PixelFormat indexed = Format(ColorFamily::RGB, 8);
  indexed.palette = palette;
  indexed.paletteEntries = 256;
  indexed.entryBytes = 3;
  PixelFormat inverted = Format(ColorFamily::Gray, 8);
  inverted.inverted = true;
  PixelFormat invertedBits = Format(ColorFamily::Gray, 1);
  invertedBits.inverted = true;

  for (const PixelFormat& format :
       {Format(ColorFamily::Gray, 1), Format(ColorFamily::Gray, 2), Format(ColorFamily::Gray, 4),
        Format(ColorFamily::Gray, 8), inverted, invertedBits,
        Format(ColorFamily::Gray, 24, 0, true, true), Format(ColorFamily::RGB, 16),
        Format(ColorFamily::RGB, 16, kReversed | k565), Format(ColorFamily::RGB, 24, kReversed),
        Format(ColorFamily::RGB, 32), indexed, Format(ColorFamily::RGB, 40, 0, true, true),
        Format(ColorFamily::CMYK, 48, 0, true, true)}) {
    ASSERT_TRUE(PixelCodec::IsSupported(format));
    const PixelCodec codec(format, false);
    PixelPlanes written{}, read{};
    // Starting at pixel 3 puts the first pixel inside a byte for formats of 1, 2 and 4 bits. At 48
    // bits the stretch ends at byte 24 * 6 = 144, within the row.
    constexpr int kCount = 21, kStart = 3;
    for (int i = 0; i < kCount; ++i) {
      // The pattern is moved by one for each component, so that swapped colours would be noticed:
      // pixel 0 has 0, 255, 255.
      for (int c = 0; c < format.components; ++c)
        written.component[c][i] = (i + c) % 3 ? 255 : 0;  // black and white: every format has them
      written.alpha[i] = static_cast<uint8_t>(i);
    }
    std::vector<uint8_t> row(200);
    // Dithering is on and begins inside the matrix, yet full and empty components must come back
    // exactly.
    codec.Write(row.data(), kStart, kCount, written, nullptr, {1, 2});
    codec.Read(row.data(), kStart, kCount, read);
    for (int i = 0; i < kCount; ++i) {
      for (int c = 0; c < format.components; ++c)
        EXPECT_EQ(read.component[c][i], written.component[c][i])
            << format.bitsPerPixel << " bits, pixel " << i;
      // The planes began as zeros, so this also shows that Read leaves alpha alone where the
      // format has none.
      EXPECT_EQ(read.alpha[i], format.hasAlpha ? written.alpha[i] : 0);
    }
  }
}

TEST(PixelCodec, RefusesFormatsNoDeviceHas) {
  // In turn: colour of 8 bits without a palette, an alpha that 24 bits have no room for, 16-bit
  // gray without an alpha, CMYK short of a byte, a family that isn't supported, and a shape
  // without an alpha.
  for (const PixelFormat& format :
       {Format(ColorFamily::RGB, 8), Format(ColorFamily::RGB, 24, 0, true),
        Format(ColorFamily::Gray, 16), Format(ColorFamily::CMYK, 24),
        Format(ColorFamily::DeviceN, 8), Format(ColorFamily::RGB, 40, 0, false, true)})
    EXPECT_FALSE(PixelCodec::IsSupported(format)) << format.bitsPerPixel;
}

TEST(PixelCodec, SixteenBitColors) {
  // The phase is off, so components are cut and not dithered: 255 >> 3 = 31, which is 0xF800 with
  // six bits of green and 0x7C00 with five.
  const auto write = [](int encoding, int red) {
    PixelPlanes planes{};
    planes.component[0][0] = static_cast<uint8_t>(red);
    uint8_t row[2];
    PixelCodec(Format(ColorFamily::RGB, 16, encoding), false)
        .Write(row, 0, 1, planes, nullptr, {0, 0, false});
    return Pixels{row[0], row[1]};
  };
  EXPECT_EQ(write(k565 | kReversed, 255), (Pixels{0x00, 0xF8}));
  EXPECT_EQ(write(k565, 255), (Pixels{0xF8, 0x00}));
  EXPECT_EQ(write(0, 255), (Pixels{0x7C, 0x00}));

  // A code begins at the value it widens to when read: 5 widens to 41, so 40 still gives 4, and 18
  // in six bits widens to 73. Values above 255 occur once an offset is added: 262 is 255 + 7 and
  // must stay at 31.
  EXPECT_EQ(QuantizeTo5Bits(7), 0);
  EXPECT_EQ(QuantizeTo5Bits(8), 1);
  EXPECT_EQ(QuantizeTo5Bits(40), 4);
  EXPECT_EQ(QuantizeTo5Bits(41), 5);
  EXPECT_EQ(QuantizeTo5Bits(254), 30);
  EXPECT_EQ(QuantizeTo5Bits(262), 31);
  EXPECT_EQ(QuantizeTo6Bits(3), 0);
  EXPECT_EQ(QuantizeTo6Bits(72), 17);
  EXPECT_EQ(QuantizeTo6Bits(73), 18);
  EXPECT_EQ(QuantizeTo6Bits(255), 63);
}

// A level between black and white covers its share of the pixels, evenly, and spans that meet
// anywhere go on without a seam.
TEST(PixelCodec, GrayIsDithered) {
  for (const bool highResolution : {false, true}) {
    const PixelCodec codec(Format(ColorFamily::Gray, 1), highResolution);
    const uint8_t color[4] = {64, 64, 64};
    const Brush brush = codec.MakeBrush(color, {});
    int set = 0;
    for (int y = 0; y < 8; ++y) {
      std::vector<uint8_t> whole(8), pieces(8);
      codec.FillSpan(whole.data(), 0, 64, brush, y);
      // Pieces of 1, 2, 3 and more pixels begin at 0, 1, 3, 6, 10 and so on, on and off byte
      // borders. The last is cut from 11 pixels to 9 to end at 64.
      for (int x = 0, width = 1; x < 64; x += width, ++width)
        codec.FillSpan(pieces.data(), x, std::min(width, 64 - x), brush, y);
      EXPECT_EQ(whole, pieces);
      for (const uint8_t byte : whole) set += std::popcount(byte);
    }
    // 64 of 255 is about a quarter. Eight rows of 64 pixels make 512, so the tolerance is some 15
    // pixels.
    EXPECT_NEAR(set / 512.0, 0.25, 0.03);

    // Without it nothing but white would be seen.
    std::vector<uint8_t> row(8), undithered(8);
    codec.FillSpan(row.data(), 0, 64, brush, 0);
    // Turning the phase off must change nothing here, since gray levels without a palette are
    // dithered anyway.
    codec.FillSpan(undithered.data(), 0, 64, codec.MakeBrush(color, {0, 0, false}), 0);
    EXPECT_EQ(undithered, row);
  }
}

}  // namespace
}  // namespace olm
