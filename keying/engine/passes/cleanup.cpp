// Where a key leaves a little of the backing, the matte is nearly but not fully transparent. Its
// transparency is grown and softened, a threshold keeps small amounts of it out, and what is left
// is taken off the foreground and added to the transparency.

#include "backing_model.h"
#include "color_run.h"
#include "passes.h"
#include "plane_filter.h"

namespace kvx {

void CleanupPass(const PassContext& pass, const KelImg& input, const KelImg& inputMatte,
                 const KelImg& output, const KelImg& outputMatte) {
  WithComponentType(input, [&](auto zero) {
    using T = decltype(zero);
    const int full = pass.maxValue;
    const ControlTable& controls = pass.controls;
    const Pixels<const T> colors(input), opacities(inputMatte);
    const Pixels<T> colorsOut(output), opacitiesOut(outputMatte);

    FilterPlane<T> plane(pass);
    plane.LoadInverse(inputMatte);
    plane.Grow(controls.GetCUShrinkRaw() / 10.0, controls.GetCUShrinkVRaw() / 10.0);
    plane.Blur(controls.GetCUBlurRaw(), controls.GetCUBlurVRaw());

    const int threshold = std::clamp(controls.GetCUThresholdRaw(), -full, full);
    const double gain = controls.GetCleanUpRaw() / 100.0, perFull = 1.0 / full;
    const ChannelOffsets from = GetChannelOffsets(input), to = GetChannelOffsets(output);
    const int fromPlaces[] = {from.r, from.g, from.b}, toPlaces[] = {to.r, to.g, to.b};
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      ColorRun<T> run, opacity, cleaned;
      cleaned.Fill(to.a, full);
      double removed[kRun];
      T transparency[kRun] = {};
      for (int y = first; y < last; ++y) {
        ForRuns(pass.width, [&](int x, int count) {
          run.Load(colors, x, y, count);
          opacity.Load(opacities, x, y, count);
          std::copy_n(plane.Row(y) + x, count, transparency);
          for (int i = 0; i < kRun; ++i)
            removed[i] = Limit(Max(transparency[i] - threshold, 0) * gain, 0.0, double(full));
          // The epsilon guards the truncation; any true fraction is far larger.
          for (int c = 0; c < 3; ++c) {
            const T* const color = run[fromPlaces[c]];
            T* __restrict out = cleaned[toPlaces[c]];
            for (int i = 0; i < kRun; ++i)
              out[i] = static_cast<T>(int32_t(color[i] * (full - removed[i]) * perFull + 1e-6));
          }
          T* const matte = opacity[0];
          for (int i = 0; i < kRun; ++i) {
            const double more = removed[i] * matte[i] * perFull;
            matte[i] = static_cast<T>(full - int32_t(full - matte[i] + more + 1e-6));
          }
          cleaned.Store(colorsOut, x, y, count);
          opacity.Store(opacitiesOut, x, y, count);
        });
      }
    });
  });
}

}  // namespace kvx
