// Interpolates the backing behind the subject: the colours of clear pixels are spread into the rest
// of the picture. The search for the nearest clear pixel goes over the picture four times, the
// means of three colours another six: so much work that a pixel takes 5 ns for each image.

#include "backing_model.h"
#include "color_run.h"
#include "passes.h"
#include "region_spread.h"

namespace kvx {

// Gives each pixel the colour of its nearest clear pixel, in planes 2 to 4 in role order, smooths
// these planes and writes them to the reference. Offsets are looked up for each image, as the two
// may order their channels differently.
void InterpolateBGRef(const PassContext& pass, const KelImg& source, const KelImg& clear,
                      const KelImg& distance, const KelImg& reference) {
  WithComponentType(source, [&](auto zero) {
    using T = decltype(zero);
    const int colorIndex = pass.controls.GetColorIndex();
    const Triple backing = pass.controls.GetBackingColorRaw();
    const Pixels<const T> shot(source);
    const Pixels<T> result(reference);
    const RoleOffsets from = GetRoleOffsets(source, colorIndex);
    const RoleOffsets to = GetRoleOffsets(reference, colorIndex);
    const int fromPlaces[] = {from.p, from.q, from.s};
    int32_t* const planes[] = {pass.planes.Get(2), pass.planes.Get(3), pass.planes.Get(4)};

    // The constructor already does the search and fills `distance`.
    const RegionSpread spread(pass, clear, distance);
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      for (int y = first; y < last; ++y) {
        const size_t row = size_t(y) * pass.width;
        for (int x = 0; x < pass.width; ++x) {
          const int32_t nearest = spread.Nearest()[row + x];
          // Negative only when the picture has no clear pixel at all: then all of it gets the
          // backing colour of the controls.
          if (nearest < 0) {
            for (int role = 0; role < 3; ++role) planes[role][row + x] = backing[role];
            continue;
          }
          // Places count pixels row by row: at a width of 130, place 265 is column 5 of row 2.
          const int nearY = spread.RowOf(nearest), nearX = nearest - nearY * pass.width;
          const T* const pixel = shot.Row(nearY) + nearX * shot.step;
          for (int role = 0; role < 3; ++role) planes[role][row + x] = pixel[fromPlaces[role]];
        }
      }
    });
    // Until here, neighbours whose nearest clear pixels differ meet at a hard edge.
    spread.Smooth(planes);
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      const auto store = [&](int32_t value) {
        return static_cast<T>(std::clamp(value, 0, pass.maxValue));
      };
      for (int y = first; y < last; ++y) {
        const size_t row = size_t(y) * pass.width;
        T* out = result.Row(y);
        for (int x = 0; x < pass.width; ++x, out += result.step) {
          out[to.p] = store(planes[0][row + x]);
          out[to.q] = store(planes[1][row + x]);
          out[to.s] = store(planes[2][row + x]);
        }
      }
    });
  });
}

// The shadow is the light that the reference lacks, by the sum of its channels, compared with the
// backing colour of the controls. In 8 bits, with a backing of 30, 60, 200, the sum is 290: a
// pixel of 15, 30, 100 has half of it, 127.5 of 255, and gets 127. Pixels as bright as the
// backing, or brighter, get 0.
void ComputeShadowChannel(const PassContext& pass, const KelImg& reference, const KelImg& shadow) {
  WithComponentType(reference, [&](auto zero) {
    using T = decltype(zero);
    const Triple backing = pass.controls.GetBackingColorRaw();
    // At least 1, as a black backing colour would divide by zero.
    const double whole = Max(double(backing[0]) + backing[1] + backing[2], 1.0);
    const double full = pass.maxValue;
    const Pixels<const T> colors(reference);
    const Pixels<T> output(shadow);
    const ChannelOffsets at = GetChannelOffsets(reference);
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      ColorRun<T> run, dark;
      for (int y = first; y < last; ++y) {
        ForRuns(pass.width, [&](int x, int count) {
          run.Load(colors, x, y, count);
          const T *r = run[at.r], *g = run[at.g], *b = run[at.b];
          for (int i = 0; i < kRun; ++i) {
            const double light = (r[i] + g[i] + b[i]) * full / whole;
            // The cast cuts fractions off: without the small addition, 126.9999999 would become
            // 126.
            dark[0][i] = static_cast<T>(int32_t(full - Min(light, full) + 1e-6));
          }
          dark.Store(output, x, y, count);
        });
      }
    });
  });
}

// Combines the detail of the clean plate, which is the plate divided by its own interpolation, with
// the light of the reference.
void FinalBGRef(const PassContext& pass, const KelImg& cleanPlate, const KelImg& interpolated,
                const KelImg& reference, const KelImg& shadow) {
  WithComponentType(reference, [&](auto zero) {
    using T = decltype(zero);
    const int colorIndex = pass.controls.GetColorIndex();
    const Pixels<const T> plates(cleanPlate), smooths(interpolated);
    const Pixels<T> references(reference), shadows(shadow);
    const auto places = [&](const KelImg& image) {
      const RoleOffsets at = GetRoleOffsets(image, colorIndex);
      return std::array{at.p, at.q, at.s};
    };
    const auto plateAt = places(cleanPlate), smoothAt = places(interpolated);
    const auto at = places(reference);
    // In 64 bits, because the product of two 16-bit values, up to 65535 * 65535 = 4294836225,
    // doesn't fit into int32_t.
    const int64_t full = pass.maxValue;
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      for (int y = first; y < last; ++y) {
        const T *plate = plates.Row(y), *smooth = smooths.Row(y);
        T *pixel = references.Row(y), *dark = shadows.Row(y);
        for (int x = 0; x < pass.width; ++x) {
          int64_t light = 0, smoothLight = 0;
          for (int role = 0; role < 3; ++role) {
            T& color = pixel[at[role]];
            const int64_t flat = smooth[smoothAt[role]];
            // Summed before the colour is overwritten below, so the shadow is told from the
            // reference's own light, without the plate's detail.
            light += color;
            smoothLight += flat;
            // Where the interpolation is black there is no detail to tell.
            if (flat) {
              // Adding half the divisor rounds to the nearest: plate 20, interpolation 40 and
              // reference 20 give (400 + 20) / 40 = 10.
              color = static_cast<T>(
                  std::min((int64_t{plate[plateAt[role]]} * color + flat / 2) / flat, full));
            }
          }
          // With a light of 160 against 320, this is (160 * 255 + 160) / 320 = 128, so the shadow
          // becomes 127. Where the interpolation is black in all channels, the shadow stays as it
          // was.
          if (smoothLight) {
            *dark = static_cast<T>(full -
                                   std::min((light * full + smoothLight / 2) / smoothLight, full));
          }
          plate += plates.step;
          smooth += smooths.step;
          pixel += references.step;
          dark += shadows.step;
        }
      }
    });
  });
}

}  // namespace kvx
