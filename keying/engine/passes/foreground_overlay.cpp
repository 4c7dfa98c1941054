#include "passes.h"

namespace kvx {

void RenderForegroundOverlay(const PassContext& pass, const KelImg& foreground,
                             const KelImg* garbage, const KelImg& region, const KelImg& overlay) {
  WithComponentType(foreground, [&](auto zero) {
    using T = decltype(zero);
    const Pixels<const T> shot(foreground), garbageMatte(garbage ? *garbage : foreground);
    const Pixels<T> output(overlay);
    const Region marked(region);
    const ChannelOffsets from = GetChannelOffsets(foreground), to = GetChannelOffsets(overlay);
    const int garbageAlpha = garbage ? GetChannelOffsets(*garbage).a : 0;

    const Triple color = pass.controls.GetOverlayRGBRaw();
    const double opacity = pass.controls.GetOverlayAlphaRaw() / 255.0;
    const bool grey = pass.controls.GetInvertOverlay();
    // What the tint adds to a marked pixel, whose own colours are dimmed.
    std::array<double, 3> tint;
    for (int c = 0; c < 3; ++c) tint[c] = ToInt(color[c] / 255.0 * pass.maxValue) * opacity;

    pass.workers.ForRows(pass.height, [&](int first, int last) {
      for (int y = first; y < last; ++y) {
        const T *pixel = shot.Row(y), *keep = garbageMatte.Row(y) + garbageAlpha;
        const uint8_t* bits = marked.Row(y);
        T* out = output.Row(y);
        for (int x = 0; x < pass.width; ++x) {
          std::array<double, 3> rgb = {double(pixel[from.r]), double(pixel[from.g]),
                                       double(pixel[from.b])};
          if (grey) rgb.fill(0.3 * rgb[0] + 0.6 * rgb[1] + 0.1 * rgb[2]);
          if (marked.Test(bits, x) || (garbage && *keep == 0)) {
            for (int c = 0; c < 3; ++c) rgb[c] = rgb[c] * (1 - opacity) + tint[c];
          }
          out[to.r] = ToInt<T>(rgb[0]);
          out[to.g] = ToInt<T>(rgb[1]);
          out[to.b] = ToInt<T>(rgb[2]);
          pixel += shot.step;
          keep += garbageMatte.step;
          out += output.step;
        }
      }
    });
  });
}

}  // namespace kvx
