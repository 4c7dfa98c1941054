// The raster server of axial and radial shadings. A rectangle takes two short loops: one finds the
// entries of the ramp for its pixels, by a formula of the subclass, and one copies them, straight to
// the page where the colours are opaque.
#pragma once

#include <cmath>
#include <limits>

#include "gradient_paint_server.h"
#include "raster_shading.h"
#include "wide_vectors.h"

namespace olm {

constexpr double kOutside = std::numeric_limits<double>::quiet_NaN();  // the position of no entry

// How positions become entries: 0 is the first, `last` the last.
struct RampRange {
  float last = 0;
  double least = 0, most = 0;  // of positions; others are outside
  double period = 0;  // not 0: positions repeat, or are reflected when it is longer than `last`

  // The entry for a position, regardless of the ends and the period.
  int32_t EntryAt(double exact) const {
    const float position = static_cast<float>(exact + 0.5);
    const float atLeast = position > 0 ? position : 0;
    const float held = atLeast < last ? atLeast : last;
    return static_cast<int32_t>(position == position ? held : last + 1);
  }
};

// Device pixels whose entries are wanted. Each row of entries has some more, so that it is made of
// whole vectors.
struct EntryArea {
  static constexpr int kMultiple = 16;

  int x, y, width, rows;
  int32_t* entries;

  static int StrideFor(int width) { return (width + kMultiple - 1) & -kMultiple; }
  int Stride() const { return StrideFor(width); }
  EntryArea Into(int32_t* place) const { return {x, y, width, rows, place}; }
};

// After `formula.StartRow(x, y)`, `formula.At(i)` is the position of pixel x + i, or kOutside.
template <typename Formula>
void FindEntries(const Formula& given, const RampRange& givenRange, const EntryArea& area) {
  Formula formula = given;
  const RampRange range = givenRange;
  const auto find = [&](auto fold) {
    const int stride = area.Stride();
    int32_t* entries = area.entries;
    for (int row = 0; row < area.rows; ++row, entries += stride) {
      formula.StartRow(area.x, area.y + row);
      for (int i = 0; i < stride; ++i) entries[i] = range.EntryAt(fold(formula.At(i)));
    }
  };
  const double least = range.least, most = range.most;
  if (range.period == 0 && !(std::isfinite(least) || std::isfinite(most)))
    return find([](double position) { return position; });
  if (range.period == 0)
    return find([=](double position) {
      return (position >= least) & (position <= most) ? position : kOutside;
    });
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
  void PaintPixels(ShadedRow& row) override;
  bool PaintDirect(const DirectTarget& target) override;
  bool TakesCoverage() const override { return true; }

  virtual void FindEntries(const EntryArea& area) const = 0;
  // The pixels of an area, in `place` or where they are kept. With holes its entries are found, too.
  virtual PixelRows FindColors(const EntryArea& area, uint8_t* place) const;
  PixelRows RowsOf(const EntryArea& area, uint8_t* pixels) const {
    return {OutputFormat(), ToRect16({area.x, area.y, area.x + area.width, area.y + area.rows}),
            pixels, static_cast<size_t>(area.width) * Pixel().bytes};
  }
  const RampRange& Range() const { return range_; }
  // To be called by SetUpPainting. `step` is how far positions of neighbouring pixels are apart,
  // `inside` how far they are from those of the pixels' corners.
  void SetRange(double step, double inside);
  template <typename Formula>
  void FindBy(const Formula& formula, const EntryArea& area) const {
    InWideVectors<olm::FindEntries<Formula>>(formula, range_, area);
  }
  // How positions beyond the ends are treated. A formula that applies the shading's ends itself
  // gives NaN there.
  virtual ExtendMode FormulaMode() const { return paint_.GetExtendMode(); }
  virtual bool MayBeOutside() const { return paint_.GetExtendMode() < ExtendMode::Both; }

  uint8_t* PixelOn(const DirectTarget& target, int x, int y) const {
    return target.rows.Row(y) + static_cast<size_t>(x - target.rows.bounds.left) * Pixel().bytes;
  }

  // Whether some pixels stay unpainted.
  bool HasHoles() const { return MayBeOutside() && !HasBackground(); }
  double LastIndex() const { return Ramp().Entries() - 1; }

  GradientPaintServer& paint_;

 private:
  const PixelTable* RampOn(const DirectTarget& target);
  void PaintOnPage(const EntryArea& area, const PixelTable& ramp, const DirectTarget& target) const;
  void PaintCovered(const DirectTarget& target);

  float t0_, t1_;
  RampRange range_;
  Vector<int32_t> entries_;  // of the present row
  PagePixels pageRamp_;      // the ramp for pages with this layout
  PixelLayout pageLayout_;
};

}  // namespace olm
