#include <algorithm>
#include <vector>

#include "backing_model.h"
#include "passes.h"

namespace kvx {

// P is pulled toward the extremes of the pixels around it, and the difference goes into the two
// other channels. The last row has none below it and stays as it is.
void RedCorrectFG(const PassContext& pass, const KelImg& source, const KelImg& subject,
                  const KelImg& destination) {
  WithComponentType(source, [&](auto zero) {
    using T = decltype(zero);
    const ControlTable& controls = pass.controls;
    const double strength = controls.GetFCStrengthRaw() / 100.0;
    const Triple correction = controls.GetCorrectionRaw();
    const double partP = correction[0] / 100.0, partQ = correction[1] / 100.0;
    const double partS = correction[2] / 100.0;
    const Pixels<const T> shot(source);
    const Pixels<T> output(destination);
    const RoleOffsets at = GetRoleOffsets(source, controls.GetColorIndex());
    const RoleOffsets to = GetRoleOffsets(destination, controls.GetColorIndex());
    const int alpha = GetChannelOffsets(destination).a;
    const Region inside(subject);

    pass.workers.ForRows(pass.height, [&](int first, int last) {
      // The least and the greatest P in a column of three, with room for a neighbour at both ends.
      std::vector<int> low(pass.width + 2), high(pass.width + 2);
      for (int y = first; y < last; ++y) {
        const bool isLast = y == pass.height - 1;
        const T *pixel = shot.Row(y), *above = shot.Row(std::max(y - 1, 0));
        const T* const below = shot.Row(std::min(y + 1, pass.height - 1));
        for (int x = 0; x < pass.width; ++x) {
          const ptrdiff_t p = x * shot.step + at.p;
          low[x + 1] = std::min({above[p], pixel[p], below[p]});
          high[x + 1] = std::max({above[p], pixel[p], below[p]});
        }
        low.front() = low[1], high.front() = high[1];
        low.back() = low[pass.width], high.back() = high[pass.width];

        const uint8_t* const bits = inside.Row(y);
        T* out = output.Row(y);
        for (int x = 0; x < pass.width; ++x, pixel += shot.step, out += output.step) {
          int p = pixel[at.p], q = pixel[at.q], s = pixel[at.s];
          if (!isLast && !inside.Test(bits, x)) {
            const int up = std::max({high[x], high[x + 1], high[x + 2]}) - p;
            const int down = p - std::min({low[x], low[x + 1], low[x + 2]});
            const double contrast =
                (1 - strength) * std::min(up, down) + strength * std::max(up, down);
            const int difference = p - ToInt(p - contrast);
            p = std::clamp(ToInt(p - partP * difference), 0, pass.maxValue);
            q = std::clamp(ToInt(q + partQ * difference), 0, pass.maxValue);
            s = std::clamp(ToInt(s + partS * difference), 0, pass.maxValue);
          }
          if (output.channels == 4) out[alpha] = static_cast<T>(pass.maxValue);
          out[to.p] = static_cast<T>(p);
          out[to.q] = static_cast<T>(q);
          out[to.s] = static_cast<T>(s);
        }
      }
    });
  });
}

// Where the foreground is transparent and Q is the least of its channels, half of what Q lacks to
// the next is moved over.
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
