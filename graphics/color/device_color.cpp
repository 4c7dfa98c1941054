/*
 * Converts colours between gray, RGB, CMYK and Lab by fixed formulas, once in floats for a single
 * colour and once in bytes for rows. ConvertDeviceColor goes through RGB except where a direct
 * formula exists. For rows, GetDeviceRowProc picks a function from a table; each is a small
 * Convert for one pixel, wrapped by ConvertRow and ConvertPixels, which deal with the alpha bytes.
 * The formulas exist twice, so a change to one side has to be made on the other too, or single
 * colours and rows drift apart.
 */
#include "device_color.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <concepts>
#include <utility>

#include "fixed_point.h"
#include "gray_tone.h"
#include "wide_vectors.h"

namespace olm {
namespace {

// ---- One colour ----

constexpr float kGamma = 2.2f;
// The white that Lab is relative to. Each row of weights in LinearToLab adds up to its entry here,
// for example 0.6097 + 0.2053 + 0.1492 = 0.9642, so RGB 1, 1, 1 becomes Lab 100, 0, 0.
constexpr double kWhite[3] = {0.9642, 1.0, 0.8249};

// The inverse of F: a cube, and below 6 / 29 a straight line. Both pieces give about 0.008856 at
// the joint, which is the threshold in F, so the constants of the two functions belong together.
double InverseF(double t) {
  return t >= 6.0 / 29 ? t * t * t : (t - 4.0 / 29) * 0.12841854934601665;
}
double F(double t) { return t > 0.00885645 ? std::cbrt(t) : t * 7.787037037037036 + 4.0 / 29; }

// RGB in linear light, beyond 0..1 for colours outside its gamut.
inline std::array<double, 3> LabToLinear(const float* lab) {
  const double fy = (lab[0] + 16) * 0.00862069;
  const double x = InverseF(lab[1] * 0.002 + fy) * kWhite[0];
  const double y = InverseF(fy) * kWhite[1];
  const double z = InverseF(fy - lab[2] * 0.005) * kWhite[2];
  // The inverse of the weights in LinearToLab. If one set changes, the other must follow, or a
  // colour no longer survives the way to Lab and back.
  return {z * -0.34149 + y * -0.61075 + x * 1.96271, z * 0.03349 + y * 1.91609 + x * -0.97876,
          z * 1.34939 + y * -0.14074 + x * 0.02865};
}

void LabToRgb(const float* lab, float* rgb) {
  for (const double light : LabToLinear(lab))
    *rgb++ = static_cast<float>(light > 0 ? std::pow(std::min(light, 1.0), 1.0 / kGamma) : 0);
}

// Negative values are raised to 0 first, because a power of a negative number with a broken
// exponent is NaN.
double ToLinear(float value) { return std::pow(std::max(value, 0.0f), kGamma); }

void LinearToLab(const double (&v)[3], float* lab) {
  const double x = v[2] * 0.1492 + v[1] * 0.2053 + v[0] * 0.6097;
  const double y = v[2] * 0.0632 + v[1] * 0.6257 + v[0] * 0.3111;
  const double z = v[2] * 0.7445 + v[1] * 0.0609 + v[0] * 0.0195;
  const double fy = F(y / kWhite[1]);
  lab[0] = static_cast<float>(std::clamp(fy * 116 - 16, 0.0, 100.0));
  lab[1] = static_cast<float>(std::clamp((F(x / kWhite[0]) - fy) * 500, -128.0, 127.0));
  lab[2] = static_cast<float>(std::clamp((fy - F(z / kWhite[2])) * 200, -128.0, 127.0));
}

void RgbToLab(const float* rgb, float* lab) {
  LinearToLab({ToLinear(rgb[0]), ToLinear(rgb[1]), ToLinear(rgb[2])}, lab);
}

float RgbToGray(const float* rgb) { return rgb[2] * 0.11f + rgb[1] * 0.59f + rgb[0] * 0.3f; }

// Without tables the whole black part moves from the inks to black: RGB 0.2, 0.4, 0.6 has black
// 0.4 and becomes 0.4, 0.2, 0, 0.4. With a table for removal that is all zero, the inks keep it:
// 0.8, 0.6, 0.4, 0.4. If just one table is given, the amount of black itself is used for the
// other.
void RgbToCmyk(const float* rgb, float* cmyk, const UcrBgTables& tables) {
  const float lightest = std::max({rgb[0], rgb[1], rgb[2]});
  float black = 1 - lightest;
  if (!tables.ucr && !tables.bg) {
    for (int c = 0; c < 3; ++c) cmyk[c] = lightest - rgb[c];
    cmyk[3] = black;
    return;
  }
  black = black > 0 ? std::min(black, 1.0f) : 0;  // also of NaN: it becomes an index
  const int index = static_cast<int>(black * 255 + 0.5f);
  const float removed = tables.ucr ? tables.ucr[index] / 255.0f : black;
  // A table may take away more than an ink has, or a negative amount, so the result is held in
  // range.
  for (int c = 0; c < 3; ++c) cmyk[c] = std::clamp(1 - rgb[c] - removed, 0.0f, 1.0f);
  cmyk[3] = tables.bg ? tables.bg[index] / 255.0f : black;
}

}  // namespace

// `in` and `out` mustn't overlap: from gray to CMYK, the first three outputs are cleared before
// in[0] is read.
void ConvertDeviceColor(ColorFamily from, ColorFamily to, const float* in, float* out,
                        const UcrBgTables& tables) {
  if (from == to) {
    std::copy_n(in, DeviceComponents(from), out);
    return;
  }
  float rgb[3];
  switch (from) {
    case ColorFamily::Gray:
      // Gray becomes black ink alone, whatever the tables say. By way of RGB they would apply and
      // could add the other inks.
      if (to == ColorFamily::CMYK) {
        out[0] = out[1] = out[2] = 0;
        out[3] = 1 - in[0];
        return;
      }
      rgb[0] = rgb[1] = rgb[2] = in[0];
      break;
    case ColorFamily::CMYK:
      // Direct, because RGB would cap each ink plus black separately. Cyan 0.5 with black 0.7
      // gives 1 - (0.15 + 0.7) = 0.15 here, but 0.21 by way of RGB.
      if (to == ColorFamily::Gray) {
        out[0] = std::max(0.0f, 1 - (in[2] * 0.11f + in[1] * 0.59f + in[0] * 0.3f + in[3]));
        return;
      }
      for (int c = 0; c < 3; ++c) rgb[c] = 1 - std::min(in[c] + in[3], 1.0f);
      break;
    case ColorFamily::Lab:
      LabToRgb(in, rgb);
      break;
    default:
      std::copy_n(in, 3, rgb);
  }
  switch (to) {
    case ColorFamily::Gray:
      out[0] = RgbToGray(rgb);
      return;
    case ColorFamily::CMYK:
      return RgbToCmyk(rgb, out, tables);
    case ColorFamily::Lab:
      return RgbToLab(rgb, out);
    default:
      std::copy_n(rgb, 3, out);
  }
}

// ---- Rows: each function converts one pixel's colour bytes ----

namespace {

// Convert between linear light and the bytes of RGB, without computing a power for each pixel.
class GammaTables {
 public:
  static const GammaTables& Get() {
    static const GammaTables tables;
    return tables;
  }

  double ToLinear(uint8_t byte) const { return linear_[byte]; }
  // The table gives the byte at which the light's bucket starts, and one comparison settles
  // whether the light is already in the next byte. The bucket from about 0.50195 to 0.50391 starts
  // in byte 186, and 187 begins at about 0.50246, so 0.503 becomes 187. Light below kDarkest or
  // above 1 uses the first or last bucket.
  uint8_t ToByte(double light) const {
    const float held = std::min(std::max(static_cast<float>(light), kDarkest), 1.0f);
    const uint8_t byte = leastByte_[BucketOf(held) - BucketOf(kDarkest)];
    return static_cast<uint8_t>(byte + (light >= nextByteFrom_[byte]));
  }

 private:
  // Buckets are floats that share their exponent and 8 bits of mantissa: under half a byte wide.
  static constexpr int kDroppedBits = 15;
  static constexpr float kDarkest = 0x1p-20f;  // still byte 0
  // 256 buckets for each of the 20 doublings from kDarkest to 1, and one for 1 itself.
  static constexpr uint32_t kBuckets = 20 * 256 + 1;
  static uint32_t BucketOf(float light) { return std::bit_cast<uint32_t>(light) >> kDroppedBits; }

  GammaTables() {
    for (int byte = 0; byte < 256; ++byte) {
      linear_[byte] = olm::ToLinear(static_cast<float>(byte) / 255.0f);
      // A byte gives way to the next halfway between the two. For 255 the limit is infinite, so
      // ToByte can't step past it and wrap to 0.
      nextByteFrom_[byte] = byte < 255 ? std::pow((byte + 0.5) / 255, double{kGamma}) : HUGE_VAL;
    }
    uint8_t byte = 0;
    for (uint32_t i = 0; i < kBuckets; ++i) {
      // One step per bucket is enough, since a bucket is narrower than a byte. Wider buckets would
      // need a loop here and more than one comparison in ToByte.
      if (std::bit_cast<float>((BucketOf(kDarkest) + i) << kDroppedBits) >= nextByteFrom_[byte])
        ++byte;
      leastByte_[i] = byte;
    }
  }

  double linear_[256], nextByteFrom_[256];
  uint8_t leastByte_[kBuckets];
};

struct GrayToRgb {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) { d[0] = d[1] = d[2] = *s; }
};
struct GrayToCmyk {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    d[0] = d[1] = d[2] = 0;
    d[3] = static_cast<uint8_t>(255 - *s);
  }
};
struct RgbToGrayBytes {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    *d = GrayTone(s[0], s[1], s[2]);
  }
};
struct RgbToCmykBytes {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    const uint8_t lightest = std::max(std::max(s[0], s[1]), s[2]);
    for (int c = 0; c < 3; ++c) d[c] = static_cast<uint8_t>(lightest - s[c]);
    d[3] = static_cast<uint8_t>(255 - lightest);
  }
};
struct RgbToCmykByTables {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables& tables) {
    const int black = 255 - std::max({s[0], s[1], s[2]});
    const int removed = tables.ucr ? tables.ucr[black] : black;
    for (int c = 0; c < 3; ++c)
      d[c] = static_cast<uint8_t>(std::clamp(255 - s[c] - removed, 0, 255));
    d[3] = static_cast<uint8_t>(tables.bg ? tables.bg[black] : black);
  }
};
struct RgbToLabBytes {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    const GammaTables& gamma = GammaTables::Get();
    float lab[3];
    LinearToLab({gamma.ToLinear(s[0]), gamma.ToLinear(s[1]), gamma.ToLinear(s[2])}, lab);
    d[0] = UnitToByte(lab[0] / 100);
    for (int c = 1; c < 3; ++c) d[c] = UnitToByte((lab[c] + 128) / 255);
  }
};
struct LabToRgbBytes {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    const GammaTables& gamma = GammaTables::Get();
    const float lab[] = {s[0] / 255.0f * 100, s[1] - 128.0f, s[2] - 128.0f};
    for (const double light : LabToLinear(lab)) *d++ = gamma.ToByte(light);
  }
};
// The three colour weights add up to 65536, so full cyan, magenta and yellow give 0 just as full
// black does. The sum is held at 0 before half a step is added for rounding. Cyan 100 alone gives
// 225.
struct CmykToGray {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    // The weights of ConvertDeviceColor, in 65536ths.
    const int gray = (255 << 16) - 19661 * s[0] - 38666 * s[1] - 7209 * s[2] - (s[3] << 16);
    *d = static_cast<uint8_t>((std::max(gray, 0) + 0x8000) >> 16);
  }
};
struct CmykToRgb {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    for (int c = 0; c < 3; ++c) d[c] = static_cast<uint8_t>(255 - std::min(s[c] + s[3], 255));
  }
};
// The colour is rounded to RGB bytes in between, and light outside the RGB gamut is cut off there.
template <typename ToRgb, typename FromRgb>
struct ThroughRgb {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables& tables) {
    uint8_t rgb[3];
    ToRgb::Convert(s, rgb, tables);
    FromRgb::Convert(rgb, d, tables);
  }
};
using GrayToLab = ThroughRgb<GrayToRgb, RgbToLabBytes>;
using LabToGray = ThroughRgb<LabToRgbBytes, RgbToGrayBytes>;
using LabToCmyk = ThroughRgb<LabToRgbBytes, RgbToCmykBytes>;
using CmykToLab = ThroughRgb<CmykToRgb, RgbToLabBytes>;

// Pixels have kSkipped bytes before their colour in the source, and kCleared in the destination.
template <typename Pixel, int kFrom, int kTo, int kSkipped, int kCleared>
void ConvertPixels(const uint8_t* source, uint8_t* destination, int count, UcrBgTables tables) {
  // Cube roots are worth skipping for a repeated pixel.
  constexpr bool kIsCostly = std::same_as<Pixel, RgbToLabBytes> || std::same_as<Pixel, CmykToLab>;
  std::array<uint8_t, kFrom> in{}, last{};
  // Convert writes behind the cleared byte, which therefore stays 0 for the whole row.
  std::array<uint8_t, kCleared + kTo> out{};
  for (int i = 0; i < count; ++i, source += kSkipped + kFrom, destination += out.size()) {
    for (int c = 0; c < kFrom; ++c) in[c] = source[kSkipped + c];
    // For a costly conversion, `out` still holds the result if the pixel equals the one before.
    // The first pixel has to be converted regardless: `last` starts as zeros, so a first pixel of
    // zeros would pass for a repeat and leave `out` unset. The exchange stands first in the
    // condition so that it also records that pixel.
    if (!kIsCostly || std::exchange(last, in) != in || i == 0)
      Pixel::Convert(in.data(), &out[kCleared], tables);
    for (size_t c = 0; c < out.size(); ++c) destination[c] = out[c];
  }
}

template <typename Pixel, int kFrom, int kTo>
void ConvertRow(const uint8_t* source, int sourceBytes, uint8_t* destination, int destinationBytes,
                int count, const UcrBgTables& tables) {
  // There is room for one extra byte at most: an RGB pixel has 3 bytes or 4. The sizes become
  // template arguments, so the loops over a pixel have constant lengths.
  const bool skips = sourceBytes > kFrom, clears = destinationBytes > kTo;
  if (skips && clears)
    InWideVectors<ConvertPixels<Pixel, kFrom, kTo, 1, 1>>(source, destination, count, tables);
  else if (skips)
    InWideVectors<ConvertPixels<Pixel, kFrom, kTo, 1, 0>>(source, destination, count, tables);
  else if (clears)
    InWideVectors<ConvertPixels<Pixel, kFrom, kTo, 0, 1>>(source, destination, count, tables);
  else
    InWideVectors<ConvertPixels<Pixel, kFrom, kTo, 0, 0>>(source, destination, count, tables);
}

void RgbToCmykRow(const uint8_t* source, int sourceBytes, uint8_t* destination,
                  int destinationBytes, int count, const UcrBgTables& tables) {
  // The tables are looked at once per row, so that the plain formula has no test for them in each
  // pixel.
  DeviceRowProc* convert = tables.ucr || tables.bg ? ConvertRow<RgbToCmykByTables, 3, 4>
                                                   : ConvertRow<RgbToCmykBytes, 3, 4>;
  convert(source, sourceBytes, destination, destinationBytes, count, tables);
}

}  // namespace

DeviceRowProc* GetDeviceRowProc(ColorFamily from, ColorFamily to) {
  // Rows are the source and columns the destination, both in the order of ColorFamily. The check
  // below relies on Lab being the last of the four; callers have to expect null.
  static constexpr DeviceRowProc* kProcs[4][4] = {
      {nullptr, ConvertRow<GrayToRgb, 1, 3>, ConvertRow<GrayToCmyk, 1, 4>,
       ConvertRow<GrayToLab, 1, 3>},
      {ConvertRow<RgbToGrayBytes, 3, 1>, nullptr, RgbToCmykRow, ConvertRow<RgbToLabBytes, 3, 3>},
      {ConvertRow<CmykToGray, 4, 1>, ConvertRow<CmykToRgb, 4, 3>, nullptr,
       ConvertRow<CmykToLab, 4, 3>},
      {ConvertRow<LabToGray, 3, 1>, ConvertRow<LabToRgbBytes, 3, 3>, ConvertRow<LabToCmyk, 3, 4>,
       nullptr},
  };
  if (from > ColorFamily::Lab || to > ColorFamily::Lab) return nullptr;
  return kProcs[static_cast<int>(from)][static_cast<int>(to)];
}

}  // namespace olm
