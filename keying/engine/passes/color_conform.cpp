/*
 * Recolours a picture under its matte. Each channel goes through its own curve, which also depends
 * on how clear the matte is at the pixel, and then the three may change hue together. Bands of
 * rows are queued on the worker pool, so the images must stay alive, and the output unread, until
 * the workers finish.
 */
#include <array>
#include <limits>

#include "backing_model.h"
#include "color_run.h"
#include "conform.h"
#include "passes.h"

namespace kvx {

void ColorConformPass(const PassContext& pass, const KelImg& input, const KelImg& matte,
                      const KelImg& output) {
  WithComponentType(input, [&](auto zero) {
    using T = decltype(zero);
    const Pixels<const T> source(input), mattes(matte);
    const Pixels<T> result(output);
    const ChannelOffsets from = GetChannelOffsets(input), to = GetChannelOffsets(output);
    const std::array fromPlaces = {from.r, from.g, from.b}, toPlaces = {to.r, to.g, to.b};
    const Conform conform(pass.controls, pass.maxValue);
    const double full = pass.maxValue;
    // Captured by value, because the locals are gone when the rows run.
    pass.workers.ForRowsLater(pass.height, [=, width = pass.width](int first, int last) {
      ColorRun<T> colors, opacity, conformed;
      conformed.Fill(to.a, std::numeric_limits<T>::max());
      for (int y = first; y < last; ++y) {
        ForRuns(width, [&](int x, int count) {
          colors.Load(source, x, y, count);
          opacity.Load(mattes, x, y, count);
          alignas(64) double rgb[3][kRun];
          for (int c = 0; c < 3; ++c) {
            const T *color = colors[fromPlaces[c]], *matted = opacity[0];
            const PixelCurve curve = conform.Curve(c);
            for (int i = 0; i < kRun; ++i) {
              // From 0 under a full matte to 1 under an empty one: an 8-bit matte of 51 gives 204
              // / 255 = 0.8.
              const double clearness = (full - matted[i]) / full;
              rgb[c][i] = Limit(curve.At(color[i], clearness), 0.0, full);
            }
          }
          // Needs all three channels of the run after their curves, so it can't move into the loop
          // above.
          if (conform.ChangesHue()) conform.ChangeHue(rgb[0], rgb[1], rgb[2]);
          for (int c = 0; c < 3; ++c) {
            T* const changed = conformed[toPlaces[c]];
            for (int i = 0; i < kRun; ++i) changed[i] = static_cast<T>(int32_t(rgb[c][i]));
          }
          conformed.Store(result, x, y, count);
        });
      }
    });
  });
}

}  // namespace kvx
