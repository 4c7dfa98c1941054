// The shadow channel is filtered and stretched. Where it is dark, the matte gets more opaque, so
// that the new background is darkened, and the tint of the shadow is added to the foreground.

#include <vector>

#include "backing_model.h"
#include "color_run.h"
#include "image_utils.h"
#include "passes.h"
#include "plane_filter.h"

namespace kvx {
namespace {

// The effect of a number in the filtered plane (full scale: no shadow) on a pixel.
template <typename T>
struct Shade {
  double light;   // the part of the background's light that is left
  T shadowMatte;  // full scale in the deepest shadow
};

// Works out the effect of every possible plane value once, so that a pixel needs only a look-up.
// The value itself is the index, hence full + 1 entries.
template <typename T>
std::vector<Shade<T>> MakeShades(const ControlTable& controls, int full) {
  const double strength = controls.GetModulateRaw() / 100.0;
  const double high = controls.GetShadowHiRaw();
  // Keeps the lower end at least 1 below the upper one, so that the division below has a divisor
  // of 1 or more.
  const double low = Min(double(controls.GetShadowLoRaw()), high - 1);
  const double stretch = (full - low) / (high - low);
  std::vector<Shade<T>> shades(full + 1);
  for (int i = 0; i <= full; ++i) {
    double lit = i;
    // Values up to low stay, and low to high is spread over low to full. With low 0 and high 128,
    // 128 becomes 255 and counts as unshadowed.
    if (lit > low) lit = low + (lit - low) * stretch;
    lit = Limit(lit, 0.0, double(full));
    // A strength above 100 can push this below zero, hence the Max. At strength 50, a lit of 128
    // leaves (255 - 63.5) / 255, about 0.75.
    shades[i].light = Max(full - strength * (full - lit), 0.0) / full;
    const int whole = ToInt(full - strength * (full - ToInt(lit + 1e-6)) + 1e-6);
    shades[i].shadowMatte = static_cast<T>(full - std::clamp(whole, 0, full));
  }
  return shades;
}

}  // namespace

// Filters the inverted shadow channel, turns the strength and level controls into a table, then
// goes through the picture in runs and writes colours, matte and shadow matte together.
void ShadowPass(const PassContext& pass, const KelImg& input, const KelImg& inputMatte,
                const KelImg& shadowChannel, const KelImg& output, const KelImg& outputMatte,
                const KelImg& shadowMatte) {
  const ControlTable& controls = pass.controls;
  // Without strength no filter runs. The shadow matte is still cleared, as it would otherwise keep
  // what it held before.
  if (!controls.GetModulateRaw()) {
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      kvxImgUtils::Copy(RowsOf(input, first, last), RowsOf(output, first, last));
      kvxImgUtils::Copy(RowsOf(inputMatte, first, last), RowsOf(outputMatte, first, last));
      kvxImgUtils::Clear(RowsOf(shadowMatte, first, last));
    });
    return;
  }
  WithComponentType(input, [&](auto zero) {
    using T = decltype(zero);
    const int full = pass.maxValue;
    const Pixels<const T> colors(input), opacities(inputMatte), shadows(shadowChannel);
    const Pixels<T> colorsOut(output), opacitiesOut(outputMatte), mattesOut(shadowMatte);

    FilterPlane<T> plane(pass);
    // Inverted, as the table takes full scale for no shadow: 127 in the channel becomes 128 here.
    plane.LoadInverse(shadowChannel);
    // The median goes first, since the blur would smear specks into their surroundings, where a
    // median no longer removes them.
    plane.Median(controls.GetShadowClipHRaw(), controls.GetShadowClipVRaw());
    plane.Blur(controls.GetShadowBlurRaw(), controls.GetShadowBlurVRaw());

    const std::vector<Shade<T>> shades = MakeShades<T>(controls, full);
    const Triple tint = controls.GetShadowTintRaw();
    const ChannelOffsets from = GetChannelOffsets(input), to = GetChannelOffsets(output);
    const int fromPlaces[] = {from.r, from.g, from.b}, toPlaces[] = {to.r, to.g, to.b};
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      ColorRun<T> run, opacity, tinted, shadow;
      // The colour loop writes only the three colours, so one fill of alpha serves all runs of
      // this worker.
      tinted.Fill(to.a, full);
      // A short last run sets only its first `count` lights, but the loops after that go through
      // all kRun. The zeros keep the rest from being read uninitialized.
      double light[kRun] = {}, tinting[kRun];
      for (int y = first; y < last; ++y) {
        ForRuns(pass.width, [&](int x, int count) {
          run.Load(colors, x, y, count);
          opacity.Load(opacities, x, y, count);
          const T* const filtered = plane.Row(y) + x;
          for (int i = 0; i < count; ++i) {
            light[i] = shades[filtered[i]].light;
            shadow[0][i] = shades[filtered[i]].shadowMatte;
          }
          T* const matte = opacity[0];
          for (int i = 0; i < kRun; ++i) {
            // Only the transparent part is shaded, so an opaque subject keeps its matte and gets
            // no tint. For matte 51 and light 128 / 255, 204 * 128 / 255 = 102.4 is cut to 102,
            // and the matte becomes 153.
            const double transparency = full - matte[i];
            tinting[i] = (1 - light[i]) * transparency / full;
            matte[i] = static_cast<T>(full - int32_t(transparency * light[i] + 1e-6));
          }
          for (int c = 0; c < 3; ++c) {
            const T* const color = run[fromPlaces[c]];
            T* __restrict out = tinted[toPlaces[c]];
            // In that example tinting is 127 / 255 * 0.8, about 0.398, so a tint of 100 raises 20
            // to 59.8, stored as 59.
            const double added = tint[c];
            for (int i = 0; i < kRun; ++i)
              out[i] = static_cast<T>(
                  int32_t(Limit(color[i] + added * tinting[i] + 1e-6, 0.0, double(full))));
          }
          tinted.Store(colorsOut, x, y, count);
          opacity.Store(opacitiesOut, x, y, count);
          shadow.Store(mattesOut, x, y, count);
        });
      }
    });
  });
}

}  // namespace kvx
