#include <algorithm>
#include <vector>

#include "backing_model.h"
#include "color_run.h"
#include "passes.h"

namespace kvx {

// P is pulled toward the extremes of the pixels around it, and the difference goes into the two
// other channels. The last row has none below it and stays as it is.
void RedCorrectFG(const PassContext& pass, const KelImg& source, const KelImg& subject,
                  const KelImg& destination) {
  WithComponentType(source, [&](auto zero) {
    using T = decltype(zero);
    const ControlTable& controls = pass.controls;
    const double strength = controls.GetFCStrengthRaw() / 100.0, full = pass.maxValue;
    const Triple correction = controls.GetCorrectionRaw();
    const Pixels<const T> shot(source);
    const Pixels<T> output(destination);
    const RoleOffsets at = GetRoleOffsets(source, controls.GetColorIndex());
    const RoleOffsets to = GetRoleOffsets(destination, controls.GetColorIndex());
    const int alpha = GetChannelOffsets(destination).a, width = pass.width;
    const Region inside(subject);

    pass.workers.ForRows(pass.height, [&](int first, int last) {
      // The least and the greatest P in a column of three, with a neighbour at both ends.
      std::vector<int32_t> low(width + 2 + kRun), high(width + 2 + kRun);
      ColorRun<T> above, colors, below, corrected;
      corrected.Fill(alpha, pass.maxValue);
      for (int y = first; y < last; ++y) {
        ForRuns(width, [&](int x, int count) {
          above.Load(shot, x, std::max(y - 1, 0), count);
          colors.Load(shot, x, y, count);
          below.Load(shot, x, std::min(y + 1, pass.height - 1), count);
          const T *a = above[at.p], *p = colors[at.p], *b = below[at.p];
          for (int i = 0; i < kRun; ++i) {
            low[x + 1 + i] = Min<int32_t>(Min(a[i], p[i]), b[i]);
            high[x + 1 + i] = Max<int32_t>(Max(a[i], p[i]), b[i]);
          }
        });
        low[0] = low[1], high[0] = high[1];
        low[width + 1] = low[width], high[width + 1] = high[width];

        const uint8_t* const bits = inside.Row(y);
        ForRuns(width, [&](int x, int count) {
          colors.Load(shot, x, y, count);
          int32_t difference[kRun];
          const int32_t *least = &low[x], *greatest = &high[x];
          const T* const p = colors[at.p];
          for (int i = 0; i < kRun; ++i) {
            const double up = Max(Max(greatest[i], greatest[i + 1]), greatest[i + 2]) - p[i];
            const double down = p[i] - Min(Min(least[i], least[i + 1]), least[i + 2]);
            const double contrast = (1 - strength) * Min(up, down) + strength * Max(up, down);
            difference[i] = p[i] - int32_t(Limit(p[i] - contrast, -full, 2 * full));
          }
          for (int i = 0; i < count; ++i)
            if (inside.Test(bits, x + i)) difference[i] = 0;
          const auto move = [&](const T* color, double part, T* __restrict out) {
            for (int i = 0; i < kRun; ++i)
              out[i] = static_cast<T>(int32_t(Limit(color[i] + part * difference[i], 0.0, full)));
          };
          move(p, correction[0] / -100.0, corrected[to.p]);
          move(colors[at.q], correction[1] / 100.0, corrected[to.q]);
          move(colors[at.s], correction[2] / 100.0, corrected[to.s]);
          corrected.Store(output, x, y, count);
        });
      }
    });
  });
}

// Where the foreground is transparent and Q is the least of its channels, Q is raised by up to half
// of what it lacks to the next one, and P and S are lowered as much.
void TransparencyBalance(const PassContext& pass, const KelImg& matte, const KelImg& processed) {
  WithComponentType(processed, [&](auto zero) {
    using T = decltype(zero);
    const double strength = pass.controls.GetTransparencyRaw() / 100.0;
    const Pixels<const T> opacities(matte);
    const Pixels<T> colors(processed);
    const RoleOffsets at = GetRoleOffsets(processed, pass.controls.GetColorIndex());
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      for (int y = first; y < last; ++y) {
        const T* opacity = opacities.Row(y);
        T* pixel = colors.Row(y);
        for (int x = 0; x < pass.width; ++x, opacity += opacities.step, pixel += colors.step) {
          const int next = std::min(pixel[at.p], pixel[at.s]), q = pixel[at.q];
          if (q >= next) continue;
          const double part =
              Limit(double(pass.maxValue - *opacity) / pass.maxValue * strength, 0.0, 1.0);
          const int moved = (ToInt(next * part + (1 - part) * q + 1e-6) - q) / 2;
          pixel[at.q] = static_cast<T>(q + moved);
          pixel[at.p] = static_cast<T>(pixel[at.p] - moved);
          pixel[at.s] = static_cast<T>(pixel[at.s] - moved);
        }
      }
    });
  });
}

}  // namespace kvx
