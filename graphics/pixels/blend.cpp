// Subtractive colours blend by the functions of the additive ones through their complements:
// multiply and screen change places, as do darken and lighten, dodge and burn. Hard light and
// overlay are their own complements.

#include "blend.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "alpha_tables.h"

namespace olm {
namespace {

// a d / 255 for a difference d, rounded alike on both sides of 0.
constexpr int ScaleDiff(int a, int d) { return d > 0 ? MulAlpha(a, d) : -MulAlpha(a, -d); }

// ---- Functions of one component: b the backdrop's, s the source's ----

// Quotients of 16 by 8 bits are exact in float, and vectors can divide floats.
constexpr int Quotient(int a, int b) {
  return static_cast<int>(static_cast<float>(a) / static_cast<float>(b));
}

struct MulF {
  static int At(int b, int s) { return MulAlpha(b, s); }
};
struct ScreenF {
  static int At(int b, int s) { return b + s - MulAlpha(b, s); }
};
struct DiffF {
  static int At(int b, int s) { return std::abs(b - s); }
};
struct InvDiffF {
  static int At(int b, int s) { return 255 - std::abs(b - s); }
};
struct MinF {
  static int At(int b, int s) { return std::min(b, s); }
};
struct MaxF {
  static int At(int b, int s) { return std::max(b, s); }
};
struct DodgeF {
  static int At(int b, int s) {
    const int room = std::max(255 - s, 1);
    return b == 0 ? 0 : 255 - s <= b ? 255 : Quotient(b * 255, room);
  }
};
struct BurnF {
  static int At(int b, int s) {
    return b == 255 ? 255 : s <= 255 - b ? 0 : 255 - Quotient((255 - b) * 255, std::max(s, 1));
  }
};
struct ExclF {
  static int At(int b, int s) { return b + s - 2 * b * s / 255; }
};
struct InvExclF {
  static int At(int b, int s) { return 2 * b * s / 255 - b - s + 255; }
};
struct HardLightF {
  static int At(int b, int s) {
    const int product = 2 * b * s / 255;
    return s <= 127 ? product : 2 * b + 2 * s - 255 - product;
  }
};
struct OverlayF {
  static int At(int b, int s) { return HardLightF::At(s, b); }
};

// round(255 (D(x) - x)) at x = i/255, with D(x) = ((16 x - 12) x + 4) x up to 1/4 and the root of x
// from there on.
constexpr std::array<uint8_t, 256> BuildSoftLightDelta() {
  std::array<uint8_t, 256> table{};
  for (int i = 0; i < 256; ++i) {
    const double x = i / 255.0;
    if (x <= 0.25) {
      table[i] = static_cast<uint8_t>(255 * (((16 * x - 12) * x + 4) * x - x) + 0.5);
    } else {
      int root = 0;  // of 255 i, rounded: the largest with (root - 1/2)^2 below it
      while (root * (root + 1) < 255 * i) ++root;
      table[i] = static_cast<uint8_t>(root - i);
    }
  }
  return table;
}
constexpr auto SoftLightDelta = BuildSoftLightDelta();

constexpr int SoftDark(int b, int s) { return b * (255 * b + 2 * s * (255 - b)) / 65025; }
struct SoftF {
  static int At(int b, int s) {
    return s <= 127 ? SoftDark(b, s) : b + SoftLightDelta[b] * (2 * s - 255) / 255;
  }
};
struct InvSoftF {  // changes over at 127, not at 128
  static int At(int b, int s) {
    return s >= 127 ? SoftDark(b, s) : b + SoftLightDelta[255 - b] * (2 * s - 255) / 255;
  }
};
struct NoInk255F {
  static int At(int b, int s) { return s == 255 ? b : s; }
};
struct NoInk0F {
  static int At(int b, int s) { return s == 0 ? b : s; }
};
struct BackdropF {  // gray has no hue to give
  static int At(int b, int) { return b; }
};

template <typename F>
void Separable(PixelPlanes& source, const PixelPlanes& backdrop, const uint8_t* alpha,
               int components, int count) {
  for (int c = 0; c < components; ++c) {
    uint8_t* s = source.component[c];
    const uint8_t* b = backdrop.component[c];
    if (alpha) {
      for (int i = 0; i < count; ++i)
        s[i] = static_cast<uint8_t>(s[i] + ScaleDiff(alpha[i], F::At(b[i], s[i]) - s[i]));
    } else {
      for (int i = 0; i < count; ++i) s[i] = static_cast<uint8_t>(F::At(b[i], s[i]));
    }
  }
}

// ---- Functions of three components at once ----

struct Triple {
  int c[3];

  int Least() const { return std::min({c[0], c[1], c[2]}); }
  int Most() const { return std::max({c[0], c[1], c[2]}); }
  int Lum() const { return (4915 * c[0] + 9667 * c[1] + 1802 * c[2] + 8192) >> 14; }
  int Sat() const { return Most() - Least(); }

  Triple WithSat(int sat) const {
    const int least = Least(), range = Sat();
    if (range == 0) return {};
    return {(c[0] - least) * sat / range, (c[1] - least) * sat / range,
            (c[2] - least) * sat / range};
  }

  Triple WithLum(int lum) const {
    const int d = lum - Lum();
    Triple moved{c[0] + d, c[1] + d, c[2] + d};
    // Pulled back into 0..255 toward the luminance.
    if (const int least = moved.Least(); least < 0)
      for (int& v : moved.c) v = lum + (v - lum) * lum / (lum - least);
    if (const int most = moved.Most(); most > 255)
      for (int& v : moved.c) v = lum + (v - lum) * (255 - lum) / (most - lum);
    return moved;
  }
};

struct HueF {
  static constexpr bool kBlackOfSource = false;
  static Triple At(const Triple& b, const Triple& s) { return s.WithSat(b.Sat()).WithLum(b.Lum()); }
};
struct SatF {
  static constexpr bool kBlackOfSource = false;
  static Triple At(const Triple& b, const Triple& s) { return b.WithSat(s.Sat()).WithLum(b.Lum()); }
};
struct ColorF {
  static constexpr bool kBlackOfSource = false;
  static Triple At(const Triple& b, const Triple& s) { return s.WithLum(b.Lum()); }
};
struct LumF {
  static constexpr bool kBlackOfSource = true;
  static Triple At(const Triple& b, const Triple& s) { return b.WithLum(s.Lum()); }
};

// For CMYK the colours are complemented on the way in and out, and black has a rule of its own.
template <typename F, bool kCmyk>
void NonSeparable(PixelPlanes& source, const PixelPlanes& backdrop, const uint8_t* alpha, int,
                  int count) {
  constexpr int kFlip = kCmyk ? 255 : 0;
  for (int i = 0; i < count; ++i) {
    Triple b, s;
    for (int c = 0; c < 3; ++c) {
      b.c[c] = backdrop.component[c][i] ^ kFlip;
      s.c[c] = source.component[c][i] ^ kFlip;
    }
    const Triple blended = F::At(b, s);
    const int a = alpha ? alpha[i] : 255;
    for (int c = 0; c < 3; ++c)
      source.component[c][i] =
          static_cast<uint8_t>((s.c[c] + ScaleDiff(a, blended.c[c] - s.c[c])) ^ kFlip);
    if (kCmyk && !F::kBlackOfSource) {
      uint8_t& black = source.component[3][i];
      black = static_cast<uint8_t>(black + ScaleDiff(a, backdrop.component[3][i] - black));
    }
  }
}

// A blend mode, with its function for each kind of colour. Null: it paints as Normal.
struct ModeRow {
  BlendMode mode;
  BlendProc *additive, *cmyk;
  BlendProc* inks;  // of Separation and DeviceN
  bool needsAllComponents = false;
};
using enum BlendMode;
constexpr ModeRow kModes[] = {
    {Normal, nullptr, nullptr, nullptr},
    {Multiply, Separable<MulF>, Separable<ScreenF>, Separable<ScreenF>},
    {Screen, Separable<ScreenF>, Separable<MulF>, Separable<MulF>},
    {Difference, Separable<DiffF>, Separable<InvDiffF>, nullptr},
    {Darken, Separable<MinF>, Separable<MaxF>, Separable<MaxF>},
    {Lighten, Separable<MaxF>, Separable<MinF>, Separable<MinF>},
    {ColorDodge, Separable<DodgeF>, Separable<BurnF>, Separable<BurnF>},
    {ColorBurn, Separable<BurnF>, Separable<DodgeF>, Separable<DodgeF>},
    {Exclusion, Separable<ExclF>, Separable<InvExclF>, nullptr},
    {HardLight, Separable<HardLightF>, Separable<HardLightF>, Separable<HardLightF>},
    {Overlay, Separable<OverlayF>, Separable<OverlayF>, Separable<OverlayF>},
    {SoftLight, Separable<SoftF>, Separable<InvSoftF>, Separable<InvSoftF>},
    {Hue, NonSeparable<HueF, false>, NonSeparable<HueF, true>, nullptr, true},
    {Saturation, NonSeparable<SatF, false>, NonSeparable<SatF, true>, nullptr, true},
    {BlendMode::Color, NonSeparable<ColorF, false>, NonSeparable<ColorF, true>, nullptr, true},
    {Luminosity, NonSeparable<LumF, false>, NonSeparable<LumF, true>, nullptr, true},
    {Overprint, Separable<NoInk255F>, Separable<NoInk0F>, Separable<NoInk0F>},
};
static_assert(std::size(kModes) == kBlendModes, "a mode has no row");
static_assert(
    std::ranges::all_of(kModes, [](const ModeRow& row) { return &row == &kModes[int(row.mode)]; }),
    "a row is out of place");

}  // namespace

BlendProc* GetBlendProc(ColorFamily family, int components, int32_t mode) {
  if (mode < 0 || mode >= kBlendModes || family == ColorFamily::Lab) return nullptr;
  const ModeRow& row = kModes[mode];
  if (row.needsAllComponents && components == 1)
    return family == ColorFamily::Gray && row.mode != Luminosity ? Separable<BackdropF> : nullptr;
  return IsAdditive(family) ? row.additive : family == ColorFamily::CMYK ? row.cmyk : row.inks;
}

bool PreservesInks(int32_t mode) {
  return mode <= int(Normal) || mode >= kBlendModes || kModes[mode].inks;
}

void OverprintRow(ColorFamily family, PixelPlanes& source, const PixelPlanes& backdrop,
                  const uint8_t* alpha, const uint8_t* paints, int components, int count) {
  const int noInk = IsAdditive(family) ? 255 : 0;
  for (int c = 0; c < components; ++c) {
    if (paints && paints[c]) continue;
    uint8_t* s = source.component[c];
    const uint8_t* b = backdrop.component[c];
    for (int i = 0; i < count; ++i)
      if (paints || s[i] == noInk)
        s[i] = static_cast<uint8_t>(s[i] + ScaleDiff(alpha ? alpha[i] : 255, b[i] - s[i]));
  }
}

}  // namespace olm
