/*
 * Copies the shot into the overlay, blending a tint into pixels that the region marks or the
 * garbage matte removes, and optionally turning the whole picture grey. The tint and a table for
 * 8-bit values are prepared once, then strips of rows are painted by the workers.
 */
#include "passes.h"

namespace kvx {

void RenderForegroundOverlay(const PassContext& pass, const KelImg& foreground,
                             const KelImg* garbage, const KelImg& region, const KelImg& overlay) {
  WithComponentType(foreground, [&](auto zero) {
    using T = decltype(zero);
    // Without a garbage matte the shot stands in, so that the row pointer stays valid; its values
    // are then never tested. Both other pictures are read or written as the foreground's component
    // type, so they must share it.
    const Pixels<const T> shot(foreground), garbageMatte(garbage ? *garbage : foreground);
    const Pixels<T> output(overlay);
    const Region marked(region);
    const ChannelOffsets from = GetChannelOffsets(foreground), to = GetChannelOffsets(overlay);
    const int garbageAlpha = garbage ? GetChannelOffsets(*garbage).a : 0;

    const Triple color = pass.controls.GetOverlayRGBRaw();
    const double opacity = pass.controls.GetOverlayAlphaRaw() / 255.0;
    const bool grey = pass.controls.GetInvertOverlay();
    // The light that the tint adds to a marked pixel, whose own colours are dimmed.
    std::array<double, 3> tint;
    // For example, colour 200 at a maxValue of 255 and an opacity of 0.2 adds 40, and a component
    // of 100 becomes 80 + 40 = 120.
    for (int c = 0; c < 3; ++c) tint[c] = ToInt(color[c] / 255.0 * pass.maxValue) * opacity;

    const auto tinted = [=](int c, double value) {
      return ToInt<T>(value * (1 - opacity) + tint[c]);
    };
    std::array<std::array<T, 256>, 3> tintedBytes;  // saves 8-bit shots the arithmetic
    for (int c = 0; c < 3; ++c)
      for (int value = 0; value < 256; ++value) tintedBytes[c][value] = tinted(c, value);

    const auto paintRow = [=, &tintedBytes, width = pass.width](int y) {
      const T *pixel = shot.Row(y), *keep = garbageMatte.Row(y) + garbageAlpha;
      const uint8_t* bits = marked.Row(y);
      T* out = output.Row(y);
      for (int x = 0; x < width; ++x) {
        std::array<T, 3> rgb = {pixel[from.r], pixel[from.g], pixel[from.b]};
        const bool isMarked = marked.Test(bits, x) || (garbage && *keep == 0);
        if (grey) {
          // The weights add up to 1, so grey stays in range: 200, 150, 90 gives 159.
          const double luma = 0.3 * rgb[0] + 0.6 * rgb[1] + 0.1 * rgb[2];
          for (int c = 0; c < 3; ++c) rgb[c] = isMarked ? tinted(c, luma) : ToInt<T>(luma);
        } else if (isMarked) {
          for (int c = 0; c < 3; ++c)
            rgb[c] = sizeof(T) == 1 ? tintedBytes[c][rgb[c]] : tinted(c, rgb[c]);
        }
        out[to.r] = rgb[0];
        out[to.g] = rgb[1];
        out[to.b] = rgb[2];
        pixel += shot.step;
        keep += garbageMatte.step;
        out += output.step;
      }
    };
    // Strips use the table and other locals by reference, so all must finish before this call
    // returns.
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      const auto paint = paintRow;  // a local copy: its values stay in registers across the stores
      for (int y = first; y < last; ++y) paint(y);
    });
  });
}

}  // namespace kvx
