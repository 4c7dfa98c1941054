// The backing is out of the processed foreground already, in proportion to the matte. So the new
// background is added in the same proportion, and the foreground isn't multiplied by anything.

#include <limits>

#include "color_run.h"
#include "passes.h"

namespace kvx {
namespace {

// Lays the foreground over what show(x, y, count, visible, behind) puts into `behind`: the light of
// a run of the background, already dimmed to how much of it is `visible`.
template <typename T, typename Show>
void Lay(const PassContext& pass, const KelImg& processed, const KelImg& matte,
         const KelImg& composite, Show show) {
  const Pixels<const T> foreground(processed), opacity(matte);
  const Pixels<T> output(composite);
  const ChannelOffsets from = GetChannelOffsets(processed), to = GetChannelOffsets(composite);
  // The rows run after this function has returned, so everything is copied into the closure. For
  // the same reason `show` must own what it uses, and the images must live until the workers
  // finish.
  pass.workers.ForRowsLater(pass.height, [=, width = pass.width](int first, int last) {
    constexpr T kFull = std::numeric_limits<T>::max();
    ColorRun<T> colors, visible, behind, result;
    // Written once for the whole band: nothing below touches alpha, so each pixel is stored
    // opaque.
    result.Fill(to.a, kFull);
    // The light is cut to the room left above the subject, as the sum would otherwise wrap: 250
    // and a light of 255 leave room for 5 and give 255.
    const auto add = [&](int color, int channel, int place) {
      const T *subject = colors[color], *light = behind[channel];
      T* __restrict sum = result[place];
      for (int i = 0; i < kRun; ++i)
        sum[i] = static_cast<T>(subject[i] + std::min<T>(light[i], kFull - subject[i]));
    };
    for (int y = first; y < last; ++y) {
      ForRuns(width, [&](int x, int count) {
        colors.Load(foreground, x, y, count);
        visible.Load(opacity, x, y, count);
        // The matte tells how opaque the subject is; from here on the run holds the opposite, so
        // that 127 becomes 128.
        for (int i = 0; i < kRun; ++i) visible[0][i] = static_cast<T>(kFull - visible[0][i]);
        show(x, y, count, visible[0], behind);
        // `behind` is in the order red, green, blue whatever the order of the pictures, and each
        // `show` has to fill it that way, for the whole run.
        add(from.r, 0, to.r);
        add(from.g, 1, to.g);
        add(from.b, 2, to.b);
        result.Store(output, x, y, count);
      });
    }
  });
}

template <typename T>
void Dim(const T* color, const T* visible, T* __restrict light) {
  // With 128 visible, a colour of 255 leaves 128 and one of 10 leaves 5. Full visibility keeps the
  // colour exactly.
  for (int i = 0; i < kRun; ++i) light[i] = Scale(color[i], visible[i]);
}

}  // namespace

void CompositeSolid(const PassContext& pass, const KelImg& processed, const KelImg& matte,
                    const KelImg& composite) {
  WithComponentType(processed, [&](auto zero) {
    using T = decltype(zero);
    const Triple color = pass.controls.GetSolidBGColorRaw();
    ColorRun<T> solid;
    // The control may hold more than a component can: without the limits, 300 would wrap to 44 in
    // 8 bits.
    for (int c = 0; c < 3; ++c) solid.Fill(c, std::clamp(color[c], 0, pass.maxValue));
    Lay<T>(pass, processed, matte, composite,
           [=](int, int, int, const T* visible, ColorRun<T>& behind) {
             for (int c = 0; c < 3; ++c) Dim(solid[c], visible, behind[c]);
           });
  });
}

// From black at the left edge of the frame to white at the right.
void CompositeRamp(const PassContext& pass, const KelImg& processed, const KelImg& matte,
                   const KelImg& composite) {
  WithComponentType(processed, [&](auto zero) {
    using T = decltype(zero);
    // At least 1, as it is a divisor.
    const double width = std::max(pass.frameWidth, 1);
    Lay<T>(pass, processed, matte, composite,
           [=, left = pass.left, full = pass.maxValue](int x, int, int, const T* visible,
                                                       ColorRun<T>& behind) {
             for (int i = 0; i < kRun; ++i) {
               // The place counts from the frame's edge, not the picture's, so that parts of a
               // frame fit together. Column 20 of 60 gets a third of what is visible.
               const double light = visible[i] * double(left + x + i) / width;
               // The limit matters beyond the right edge of the frame, where the surplus places of
               // a last run may lie: there the light would exceed a component.
               behind[0][i] = static_cast<T>(int32_t(std::min<double>(light, full)));
             }
             std::copy_n(behind[0], kRun, behind[1]);
             std::copy_n(behind[0], kRun, behind[2]);
           });
  });
}

void CompositeBackground(const PassContext& pass, const KelImg& processed, const KelImg& matte,
                         const KelImg& background, const KelImg& composite) {
  WithComponentType(processed, [&](auto zero) {
    using T = decltype(zero);
    // Read with the component type of the foreground and at the same x and y, so the background
    // must have the same depth and cover the same pixels.
    const Pixels<const T> picture(background);
    const ChannelOffsets at = GetChannelOffsets(background);
    Lay<T>(pass, processed, matte, composite,
           [=](int x, int y, int count, const T* visible, ColorRun<T>& behind) {
             // Starts as zeros. A short last run loads only `count` pixels, and the loops over the
             // whole run still read defined values.
             ColorRun<T> colors;
             colors.Load(picture, x, y, count);
             Dim(colors[at.r], visible, behind[0]);
             Dim(colors[at.g], visible, behind[1]);
             Dim(colors[at.b], visible, behind[2]);
           });
  });
}

// Two greys in squares of 16 pixels of the frame.
void CompositeChecker(const PassContext& pass, const KelImg& processed, const KelImg& matte,
                      const KelImg& composite) {
  WithComponentType(processed, [&](auto zero) {
    using T = decltype(zero);
    // A proxy of 2 gives squares of 8 pixels, which cover as much of the full frame. Beyond 16 the
    // quotient is 0, and the outer limit keeps the divisions below valid.
    const int side = std::max(16 / std::max(pass.controls.GetProxy(), 1), 1);
    // In 8 bits the greys are 127 and 127 + 85 = 212; the sum can't pass full scale.
    const T dark = static_cast<T>(pass.maxValue / 2);
    const T bright = static_cast<T>(dark + pass.maxValue / 3);
    Lay<T>(pass, processed, matte, composite,
           [=, left = pass.left, top = pass.top](int x, int y, int, const T* visible,
                                                 ColorRun<T>& behind) {
             const int row = (top + y) / side;
             for (int i = 0; i < kRun; ++i) {
               // The lowest bit differs when one of the two square numbers is odd and the other
               // even. Row 1 and column 2 give 3, which is odd, so that square is bright.
               const bool isBright = (row ^ (left + x + i) / side) & 1;
               behind[0][i] = Scale(isBright ? bright : dark, visible[i]);
             }
             std::copy_n(behind[0], kRun, behind[1]);
             std::copy_n(behind[0], kRun, behind[2]);
           });
  });
}

}  // namespace kvx
