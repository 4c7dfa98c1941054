#include "device_color.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "fixed_point.h"

namespace olm {
namespace {

// ---- One colour ----

constexpr float kGamma = 2.2f;
constexpr double kWhite[3] = {0.9642, 1.0, 0.8249};

double InverseF(double t) {
  return t >= 6.0 / 29 ? t * t * t : (t - 4.0 / 29) * 0.12841854934601665;
}
double F(double t) { return t > 0.00885645 ? std::cbrt(t) : t * 7.787037037037036 + 4.0 / 29; }

void LabToRgb(const float* lab, float* rgb) {
  const double fy = (lab[0] + 16) * 0.00862069;
  const double x = InverseF(lab[1] * 0.002 + fy) * kWhite[0];
  const double y = InverseF(fy) * kWhite[1];
  const double z = InverseF(fy - lab[2] * 0.005) * kWhite[2];
  const double linear[3] = {z * -0.34149 + y * -0.61075 + x * 1.96271,
                            z * 0.03349 + y * 1.91609 + x * -0.97876,
                            z * 1.34939 + y * -0.14074 + x * 0.02865};
  for (int c = 0; c < 3; ++c)
    rgb[c] = static_cast<float>(linear[c] < 0   ? 0.0
                                : linear[c] > 1 ? 1.0
                                                : std::pow(linear[c], 1.0 / kGamma));
}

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

void RgbToCmyk(const float* rgb, float* cmyk, const UcrBgTables& tables) {
  const float lightest = std::max({rgb[0], rgb[1], rgb[2]});
  float black = 1 - lightest;
  if (!tables.ucr && !tables.bg) {
    for (int c = 0; c < 3; ++c) cmyk[c] = lightest - rgb[c];
    cmyk[3] = black;
    return;
  }
  black = std::clamp(black, 0.0f, 1.0f);
  const int index = static_cast<int>(black * 255);
  const float removed = tables.ucr ? tables.ucr[index] / 255.0f : black;
  for (int c = 0; c < 3; ++c) cmyk[c] = std::clamp(1 - rgb[c] - removed, 0.0f, 1.0f);
  cmyk[3] = tables.bg ? tables.bg[index] / 255.0f : black;
}

}  // namespace

void ConvertDeviceColor(ColorFamily from, ColorFamily to, const float* in, float* out,
                        const UcrBgTables& tables) {
  if (from == to) {
    std::copy_n(in, DeviceComponents(from), out);
    return;
  }
  float rgb[3];
  switch (from) {
    case ColorFamily::Gray:
      if (to == ColorFamily::CMYK) {
        out[0] = out[1] = out[2] = 0;
        out[3] = 1 - in[0];
        return;
      }
      rgb[0] = rgb[1] = rgb[2] = in[0];
      break;
    case ColorFamily::CMYK:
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

void ReadLab(const uint8_t* bytes, float* lab) {
  lab[0] = bytes[0] / 255.0f * 100;
  lab[1] = static_cast<float>(bytes[1] - 128);
  lab[2] = static_cast<float>(bytes[2] - 128);
}
void WriteLab(const float* lab, uint8_t* bytes) {
  bytes[0] = UnitToByte(lab[0] / 100);
  bytes[1] = UnitToByte((lab[1] + 128) / 255);
  bytes[2] = UnitToByte((lab[2] + 128) / 255);
}

struct Costly {};  // a conversion that is worth skipping for a repeated pixel

struct GrayToRgb {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) { d[0] = d[1] = d[2] = *s; }
};
struct GrayToCmyk {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    d[0] = d[1] = d[2] = 0;
    d[3] = static_cast<uint8_t>(255 - *s);
  }
};
struct GrayToLab {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    d[0] = *s;
    d[1] = d[2] = 128;
  }
};
struct RgbToGrayBytes {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    *d = static_cast<uint8_t>((s[1] * 151 + s[0] * 77 + s[2] * 28) >> 8);
  }
};
struct RgbToCmykBytes {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables& tables) {
    const int c = 255 - s[0], m = 255 - s[1], y = 255 - s[2], k = std::min({c, m, y});
    const int removed = tables.ucr ? tables.ucr[k] : k;
    d[0] = static_cast<uint8_t>(std::clamp(c - removed, 0, 255));
    d[1] = static_cast<uint8_t>(std::clamp(m - removed, 0, 255));
    d[2] = static_cast<uint8_t>(std::clamp(y - removed, 0, 255));
    d[3] = static_cast<uint8_t>(tables.bg ? tables.bg[k] : k);
  }
};
struct RgbToLabBytes : Costly {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    static const std::array<double, 256> linear = [] {
      std::array<double, 256> table;
      for (size_t i = 0; i < table.size(); ++i) table[i] = ToLinear(static_cast<float>(i) / 255.0f);
      return table;
    }();
    float lab[3];
    LinearToLab({linear[s[0]], linear[s[1]], linear[s[2]]}, lab);
    WriteLab(lab, d);
  }
};
struct LabToGray {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) { *d = *s; }
};
struct LabToRgbBytes : Costly {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    float lab[3], rgb[3];
    ReadLab(s, lab);
    LabToRgb(lab, rgb);
    for (int c = 0; c < 3; ++c) d[c] = UnitToByte(rgb[c]);
  }
};
struct LabToCmyk : Costly {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    float lab[3], rgb[3];
    ReadLab(s, lab);
    LabToRgb(lab, rgb);
    for (int c = 0; c < 3; ++c) d[c] = UnitToByte(1 - rgb[c]);
    d[3] = std::min({d[0], d[1], d[2]});
    for (int c = 0; c < 3; ++c) d[c] = static_cast<uint8_t>(d[c] - d[3]);
  }
};
struct CmykToGray {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    const auto ink = [&](int c) { return std::min(s[c] + s[3], 255); };
    *d = static_cast<uint8_t>((65280 - 77 * ink(0) - 151 * ink(1) - 28 * ink(2)) >> 8);
  }
};
struct CmykToRgb {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    for (int c = 0; c < 3; ++c) d[c] = static_cast<uint8_t>(255 - std::min(s[c] + s[3], 255));
  }
};
struct CmykToLab : Costly {
  static void Convert(const uint8_t* s, uint8_t* d, const UcrBgTables&) {
    float rgb[3], lab[3];
    for (int c = 0; c < 3; ++c) rgb[c] = 1 - std::min((s[c] + s[3]) / 255.0f, 1.0f);
    RgbToLab(rgb, lab);
    WriteLab(lab, d);
  }
};

template <typename Pixel, int kFrom, int kTo>
void ConvertRow(const uint8_t* source, int sourceBytes, uint8_t* destination, int destinationBytes,
                int count, const UcrBgTables& tables) {
  const int before = destinationBytes - kTo;
  source += sourceBytes - kFrom;
  for (int i = 0; i < count; ++i, source += sourceBytes, destination += destinationBytes) {
    for (int b = 0; b < before; ++b) destination[b] = 0;
    if (std::is_base_of_v<Costly, Pixel> && i > 0 &&
        std::equal(source, source + kFrom, source - sourceBytes))
      std::copy_n(destination + before - destinationBytes, kTo, destination + before);
    else
      Pixel::Convert(source, destination + before, tables);
  }
}

}  // namespace

DeviceRowProc* GetDeviceRowProc(ColorFamily from, ColorFamily to) {
  static constexpr DeviceRowProc* kProcs[4][4] = {
      {nullptr, ConvertRow<GrayToRgb, 1, 3>, ConvertRow<GrayToCmyk, 1, 4>,
       ConvertRow<GrayToLab, 1, 3>},
      {ConvertRow<RgbToGrayBytes, 3, 1>, nullptr, ConvertRow<RgbToCmykBytes, 3, 4>,
       ConvertRow<RgbToLabBytes, 3, 3>},
      {ConvertRow<CmykToGray, 4, 1>, ConvertRow<CmykToRgb, 4, 3>, nullptr,
       ConvertRow<CmykToLab, 4, 3>},
      {ConvertRow<LabToGray, 3, 1>, ConvertRow<LabToRgbBytes, 3, 3>, ConvertRow<LabToCmyk, 3, 4>,
       nullptr},
  };
  if (from > ColorFamily::Lab || to > ColorFamily::Lab) return nullptr;
  return kProcs[static_cast<int>(from)][static_cast<int>(to)];
}

}  // namespace olm
