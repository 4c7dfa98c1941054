// Samples are counted eight at a time: a table turns a source byte into counts in fields of one
// word, so adding the words of a block's rows adds all fields at once.

#include "downsampling.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>

#include "engine_settings.h"
#include "gamma_tables.h"

namespace kerjet {
namespace {

// Channels run from 255 without ink down to 0 for full ink. Inverting them gives the amount of
// ink, which DarkenStems scales.
constexpr uint8_t kNoInk = 255;
// A block of 4 by 4 holds at most 16 inked samples, so five bits take the count without a carry
// into the next field.
constexpr int kFieldBits = 5;
constexpr uint32_t kFieldMask = (1 << kFieldBits) - 1;

// By the place of a byte's first sample within its pixel: how many samples of the byte fall into
// that pixel and the next two.
constexpr auto kSamplesPerPixel = [] {
  // In phase 3 a byte's first sample ends one pixel, the next four fill the second and the last
  // three begin the third: 0xFF gives 1, 4 and 3, stored as 1 + (4 << 5) + (3 << 10).
  std::array<std::array<uint16_t, 256>, 4> tables{};
  for (int phase = 0; phase < 4; ++phase)
    for (int byte = 0; byte < 256; ++byte)
      for (int i = 0; i < 8; ++i)
        tables[phase][byte] += (byte >> (7 - i) & 1) << ((phase + i) / 4 * kFieldBits);
  return tables;
}();

// Each sample of a byte in a byte of its own, the leftmost first in memory.
constexpr auto kSamplesApart = [] {
  std::array<uint64_t, 256> table{};
  // Sample 0 goes to the lowest byte of the word, which a little-endian machine stores first.
  for (uint64_t byte = 0; byte < 256; ++byte)
    for (int i = 0; i < 8; ++i) table[byte] |= (byte >> (7 - i) & 1) << (8 * i);
  return table;
}();

// Rounds down for negative `a` too, so that blocks left of or above the origin stay on the grid:
// -5 / 4 gives (-5 + 1 - 4) / 4 = -2. `b` must be positive.
int32_t FloorDivide(int32_t a, int32_t b) { return (a < 0 ? a + 1 - b : a) / b; }

// The rows of samples that belong to a row of pixels.
struct RowGroup {
  // The group is clipped to the bitmap. With top -1, 5 rows and oversampling 4, pixel row -1 gets
  // only sample row 0, and pixel row 0 gets rows 1 to 4.
  RowGroup(const GlyphBitmap& samples, int32_t pixelRow, int oversampling)
      : first(std::max(pixelRow * oversampling - samples.top, 0)),
        end(std::min((pixelRow + 1) * oversampling - samples.top, samples.rows)) {}

  int32_t first, end;
};

// Multiplies the ink by threshold / stemWidth and stops at full ink. At half the threshold, 239
// has 16 of ink, gets 32 and becomes 223.
void DarkenStems(std::span<uint8_t> channels, Fixed stemWidth) {
  const Fixed threshold = rasterSettings.adjustStemColor;
  if (stemWidth <= 0 || stemWidth >= threshold) return;
  const int64_t factor = FixedDivSat(threshold, stemWidth);
  for (uint8_t& channel : channels) {
    const int64_t ink = ((kNoInk - channel) * factor + kFixedOne / 2) >> 16;
    channel = static_cast<uint8_t>(std::max<int64_t>(kNoInk - ink, 0));
  }
}

// Spreads each channel over its neighbours, which softens color fringes.
void FilterColors(std::span<uint8_t> channels, int filter) {
  if (filter == 0) return;
  // Both sets of weights add up to 9, the divisor below, so even areas keep their value.
  const std::array<int, 5> weights =
      filter == 1 ? std::array{0, 3, 3, 3, 0} : std::array{1, 2, 3, 2, 1};
  // The filter works in place, so the unfiltered values of the two channels before have to be kept
  // here. Channels beyond either end count as free of ink.
  int beforeLast = kNoInk, last = kNoInk;
  const auto at = [&](size_t i) { return i < channels.size() ? channels[i] : kNoInk; };
  for (size_t i = 0; i < channels.size(); ++i) {
    const int sum = weights[0] * beforeLast + weights[1] * last + weights[2] * channels[i] +
                    weights[3] * at(i + 1) + weights[4] * at(i + 2);
    beforeLast = last;
    last = channels[i];
    channels[i] = static_cast<uint8_t>((sum + 4) / 9);
  }
}

}  // namespace

// The last sample is rounded down as well, then made an exclusive end: left -5 and width 13 at 4
// samples a pixel span pixels -2 to 1, a width of 4. The width needs `left` and the rows need
// `top`, so those members must be declared first.
PixelBox::PixelBox(const GlyphBitmap& samples, int oversampling, int margin)
    : left(FloorDivide(samples.left - margin, oversampling)),
      top(FloorDivide(samples.top, oversampling)),
      width(FloorDivide(samples.left + samples.width + margin - 1, oversampling) + 1 - left),
      rows(FloorDivide(samples.top + samples.rows - 1, oversampling) + 1 - top) {}

// The width is cut to sixteenths of a pixel. Half a pixel is 8 of them, which gives row 4 by the
// default rule, 6 by rule 3 and 9 by rule 4. The upper bounds keep very thin stems within the 13
// rows of the table.
int ChooseGammaRow(Fixed stemWidth) {
  const int sixteenths = stemWidth >> 12;
  switch (rasterSettings.grayStemColor) {
    case 1:
      return 0;
    case 3:
      return sixteenths < 20 ? std::min(10 - sixteenths / 2, 8) : 0;
    case 4:
      if (sixteenths < 14) return std::min(17 - sixteenths, 12);
      return sixteenths < 25 ? 7 - (sixteenths + 2) / 4 : 0;
    default:
      return sixteenths < 17 ? std::min(17 - sixteenths, 4) : 0;
  }
}

void DownsampleGrey4(const GlyphBitmap& samples, const PixelBox& box, int gammaRow,
                     NibbleOrder order, uint8_t* pixels) {
  // The index is in 0 to 3 only if the box was made with oversampling 4 and no margin.
  const auto& counts = kSamplesPerPixel[samples.left - box.left * 4];
  const auto gamma = GreyGamma(gammaRow);
  const int leftShift = order == NibbleOrder::HighFirst ? 4 : 0;
  const int32_t rowBytes = (box.width + 1) / 2;
  for (int32_t y = 0; y < box.rows; ++y) {
    const RowGroup group(samples, box.top + y, 4);
    // Runs on from byte to byte: the third field of one source byte belongs to the first pixel of
    // the next pair.
    uint32_t sum = 0;
    for (int32_t x = 0; x < rowBytes; ++x) {
      // The last samples can spill into one more output byte than the source has; that byte is
      // made from the carried count alone.
      if (x < samples.rowBytes)
        for (int32_t row = group.first; row < group.end; ++row) sum += counts[samples.Row(row)[x]];
      *pixels++ = static_cast<uint8_t>(gamma[sum & kFieldMask] << leftShift |
                                       gamma[sum >> kFieldBits & kFieldMask] << (4 - leftShift));
      sum >>= 2 * kFieldBits;
    }
  }
}

// May also switch the filter off in the settings, which DownsampleTo32 reads again. Call it first,
// so that box and filter agree.
int ColorFilterMargin() {
  if (rasterSettings.adjustPixelColor == 1) rasterSettings.colorFilter = 0;
  return rasterSettings.colorFilter;
}

void DownsampleTo32(const GlyphBitmap& samples, const PixelBox& box, int oversampling,
                    Fixed stemWidth, uint8_t* pixels) {
  const size_t width = box.width;
  // Whole source bytes are unpacked below and may reach past the box, hence the larger of two
  // sizes for the columns.
  const size_t lead = samples.left - box.left * oversampling;
  // The inked samples in each column of one row of pixels.
  Vector<uint8_t> columns(std::max(width * oversampling, lead + samples.rowBytes * 8));
  Vector<uint8_t> channels(3 * width);
  const ColorGamma& gamma = CurrentColorGamma();

  for (int32_t y = 0; y < box.rows; ++y) {
    const RowGroup group(samples, box.top + y, oversampling);
    for (int32_t x = 0; x < samples.rowBytes; ++x) {
      // At most four rows are added, so no byte of the sum carries into its neighbour.
      uint64_t sum = 0;
      for (int32_t row = group.first; row < group.end; ++row)
        sum += kSamplesApart[samples.Row(row)[x]];
      std::memcpy(&columns[lead + 8 * x], &sum, sizeof sum);
    }
    // Each column of samples is a channel of its own; three inked samples make 3 * 85 = 255, full
    // ink.
    if (oversampling == 3) {
      for (size_t i = 0; i < channels.size(); ++i) channels[i] = kNoInk - 85 * columns[i];
    } else {
      // One sample takes 16 away, giving 239. All 16 would take 256, so the result is held at 0.
      for (size_t x = 0; x < width; ++x) {
        const uint8_t* block = &columns[4 * x];
        const int coverage = block[0] + block[1] + block[2] + block[3];
        std::fill_n(&channels[3 * x], 3, std::max(kNoInk - 16 * coverage, 0));
      }
    }
    DarkenStems(channels, stemWidth);
    FilterColors(channels, rasterSettings.colorFilter);

    // The flag is taken before the gamma curve, which may turn 255 into less, and after the
    // filter, so a pixel with only spread ink counts as inked.
    for (size_t x = 0; x < width; ++x) {
      const uint8_t* pixel = &channels[3 * x];
      *pixels++ = (pixel[0] & pixel[1] & pixel[2]) == kNoInk ? 0 : 255;
      for (int channel = 0; channel < 3; ++channel) *pixels++ = gamma[channel][pixel[channel]];
    }
  }
}

}  // namespace kerjet
