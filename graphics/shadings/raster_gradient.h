// The raster server of axial and radial shadings. A row takes two short loops: one finds the
// entries of the ramp for its pixels, by a formula of the subclass, and one copies them.
#pragma once

#include <cmath>

#include "gradient_paint_server.h"
#include "raster_shading.h"
#include "wide_vectors.h"

namespace olm {

// How positions become entries: 0 is the first, `last` the last.
struct RampRange {
  float last;
  float least, most;  // half an entry beyond a position's place; others are outside the shading
  double period;      // not 0: positions repeat, or are reflected when it is longer than `last`
};

// `formula.At(i)` is the position of pixel i; one that is no number is outside.
template <typename Formula>
void FindEntries(Formula formula, RampRange range, int count, int32_t* entries) {
  const auto find = [&](auto fold) {
    for (int i = 0; i < count; ++i) {
      const float position = static_cast<float>(fold(formula.At(i)) + 0.5);
      const float atLeast = position > 0 ? position : 0;
      const float held = atLeast < range.last ? atLeast : range.last;
      const bool isInside = (position >= range.least) & (position <= range.most);
      entries[i] = static_cast<int32_t>(isInside ? held : range.last + 1);
    }
  };
  if (range.period == 0) return find([](double position) { return position; });
  const double last = range.last, period = range.period, perPeriod = 1 / period;
  find([=](double position) {
    const double rest = position - std::floor(position * perPeriod) * period;
    return rest > last ? period - rest : rest;
  });
}

class RasterGradientPaintServer : public RasterShadingPaintServer {
 public:
  RasterGradientPaintServer(GradientPaintServer& paint, float t0, float t1)
      : RasterShadingPaintServer(paint), paint_(paint), t0_(t0), t1_(t1) {}

  bool AllowsOverPrint() const override;

 protected:
  void SetUpColors(const PaintContext& context, ChannelMask& channels) override;

  bool PaintDirect(const DirectTarget& target) override {
    return FillsPlane() && PaintStrips(target);
  }
  // Whether no pixel is outside the shading.
  virtual bool FillsPlane() const {
    return paint_.GetExtendMode() >= ExtendMode::Both || HasBackground();
  }

  double LastIndex() const { return Ramp().Entries() - 1; }
  // `mayBeOutside`: whatever the mode, since some positions may be no numbers.
  template <typename Formula>
  void PaintBy(const Formula& formula, ExtendMode mode, bool mayBeOutside, ShadedRow& row) {
    const size_t count = static_cast<size_t>(row.count);
    if (entries_.size() < count) entries_.resize(count);
    const bool reachesAll = mode >= ExtendMode::Both;
    InWideVectors<FindEntries<Formula>>(formula, RangeFor(mode), row.count, entries_.data());
    PaintFromRamp(std::span(entries_).first(count), mayBeOutside || !reachesAll, row);
  }

  GradientPaintServer& paint_;

 private:
  RampRange RangeFor(ExtendMode mode) const;

  float t0_, t1_;
  Vector<int32_t> entries_;
};

}  // namespace olm
