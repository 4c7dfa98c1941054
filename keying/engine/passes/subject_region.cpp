// Subject is what is more than opaque for the matte, with settings of its own. The edges of the
// region are then taken off.

#include <algorithm>
#include <cmath>

#include "backing_model.h"
#include "color_run.h"
#include "passes.h"
#include "plane_filter.h"

namespace kvx {
namespace {

// P or Q of the backing, with the level from which that of a pixel is counted.
struct SubjectSide {
  SubjectSide(double backing_, double key, double gloss, double full)
      : backing(backing_),
        floor(Max(std::trunc(Min((key - backing) * gloss / key * full, backing)),
                  std::trunc(LowestGloss(backing, key, full)))) {
    span = OneForZero(key * (1 - floor / full) - (backing - floor));
  }
  double Hue(double other, double s, double key) const {
    return Max(std::trunc((std::trunc(other - floor) * key - s * (backing - floor)) / span), 0.0);
  }
  double backing, floor, span;
};

// Takes up to `size` pixels off both ends of each run of a row, but never its middle. Ends at the
// edge of the picture stay.
void ShrinkRuns(uint8_t* row, int width, int size) {
  uint8_t* const end = row + width;
  for (uint8_t* first = std::find(row, end, 1); first != end;) {
    uint8_t* const last = std::find(first, end, 0);
    const ptrdiff_t length = last - first, cut = std::min<ptrdiff_t>(size, length);
    uint8_t* const middle = first + (length - 1) / 2;
    if (first != row) std::fill_n(first, cut, 0);
    if (last != end) std::fill_n(last - cut, cut, 0);
    if (first != row && last != end) std::fill_n(middle, length % 2 ? 1 : 2, 1);
    first = std::find(last, end, 1);
  }
}

}  // namespace

void ComputeSubjectRegion(const PassContext& pass, const KelImg& foreground,
                          const KelImg& subject) {
  const ControlTable& controls = pass.controls;
  const int shrink = controls.GetInnerShrinkRaw();
  const double density = controls.GetInnerMatteDensityRaw() / 100.0;
  const double gloss = controls.GetInnerBlackGlossRaw() / 100.0;
  const double cool = controls.GetInnerCoolDensityRaw() / 100.0;
  const double warm = controls.GetInnerWarmDensityRaw() / 100.0;
  const Triple backing = controls.GetBackingColorRaw();
  const double key = Max(double(backing[2]), 1.0), full = pass.maxValue;
  const SubjectSide sideP(backing[0], key, gloss, full), sideQ(backing[1], key, gloss, full);

  FilterPlane<uint8_t> plane(pass);
  WithComponentType(foreground, [&](auto zero) {
    using T = decltype(zero);
    const Pixels<const T> shot(foreground);
    const RoleOffsets at = GetRoleOffsets(foreground, controls.GetColorIndex());
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      ColorRun<T> colors;
      // By value, so that nothing written to a row can change them.
      const SubjectSide ownP = sideP, ownQ = sideQ;
      const double ownKey = key, ownDensity = density, ownCool = cool, ownWarm = warm;
      int32_t found[kRun];
      for (int y = first; y < last; ++y) {
        uint8_t* const row = plane.Row(y);
        ForRuns(pass.width, [&](int x, int count) {
          colors.Load(shot, x, y, count);
          const T *p = colors[at.p], *q = colors[at.q], *s = colors[at.s];
          for (int i = 0; i < kRun; ++i) {
            const double hueP = ownP.Hue(p[i], s[i], ownKey), hueQ = ownQ.Hue(q[i], s[i], ownKey);
            const double hue = Min(hueP, hueQ);
            const double restP = s[i] - ownDensity * hueP - ownWarm * (hueP - hue);
            const double restQ = s[i] - ownDensity * hueQ - ownCool * (hueQ - hue);
            found[i] = Min(restP, restQ) < 0;
          }
          for (int i = 0; i < count; ++i) row[x + i] = static_cast<uint8_t>(found[i]);
        });
        if (shrink > 0) ShrinkRuns(plane.Row(y), pass.width, shrink);
      }
    });
  });
  plane.Shrink(0, shrink);
  const Region region(subject);
  pass.workers.ForRows(pass.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) region.Write(y, plane.Row(y), pass.width);
  });
}

}  // namespace kvx
