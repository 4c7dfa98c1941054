/*
 * Paints one constant colour through a SolidPainter, for fills that need no row-by-row mixing.
 * Find tests the conditions and returns nothing if one fails. The Paint methods then cut the band
 * to what can change, make the device ready and hand the painter either a run or the coverage of a
 * scanned path. Coverage flows from ScanCoverage into a ColorSink, through a ClippedSink first
 * where the clip cuts the band.
 */
#include "plain_fill.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "constant_paint_server.h"
#include "coverage_band.h"
#include "raster_pipeline.h"
#include "run_row_index.h"

namespace olm {
namespace {

// A painter for the state's colour, which the device then keeps. Null when there is nothing to paint.
[[gnu::noinline]] const SolidPainter* MakePainter(RasDev& device, const PaintState& state,
                                                  const PaintPort& port) {
  RasterPipeline& pipeline = device.Pipeline();
  SolidColor& solid = pipeline.solid;
  // The pipeline keeps the converted colour, so the conversion is repeated only when the
  // generation differs.
  if (solid.generation != port.colorGeneration) {
    state.color.Constant()->Convert(device.Image()->GetColorSpace(), port.plates, solid);
    solid.generation = port.colorGeneration;
  }
  return solid.channels.onlyNone ? nullptr
                                 : &*pipeline.GetInk(device, state.transfer.get(), {}).painter;
}

// Paints the colour on the covered pixels.
class ColorSink final : public CoverageSink {
 public:
  ColorSink(RasDev& device, const PaintState& state, const PaintPort& port)
      : pixels_(device.Pipeline().Rows()),
        painter_(device.Pipeline().KeptPainter(port.colorGeneration)),
        alpha_(state.AlphaByte()) {
    // If MakePainter returns null as well, PaintsNothing reports it.
    if (!painter_) painter_ = MakePainter(device, state, port);
  }

  // Must be asked before painting: PaintRun and PutBand use painter_ without a check.
  bool PaintsNothing() const { return !painter_ || alpha_ == 0; }
  void PaintRun(const Run& run, const Rect16& band) const {
    painter_->PaintRun(pixels_, band, run, alpha_);
  }
  void PutBand(const CoverageBand& band) override {
    // At full alpha a band without coverage bytes is painted as a whole rectangle.
    if (band.isRectangle || (!band.bytes && alpha_ == 255))
      PaintRun(RectRun(band.bounds), band.bounds);
    else
      painter_->PaintBand(pixels_, band, alpha_);
  }

 private:
  const PixelRows& pixels_;
  const SolidPainter* painter_;
  const uint8_t alpha_;
};

// Multiplies the coverage by that of a clip that is no rectangle, then paints the colour.
class ClippedSink final : public CoverageSink {
 public:
  ClippedSink(ColorSink& color, RunRowIndex& clip) : color_(color), clip_(clip) {}

  void PutBand(const CoverageBand& band) override {
    if (clip_.Covers(band.bounds)) return color_.PutBand(band);
    if (band.isRectangle) {
      // A rectangle has no partial coverage, so its intersection with the clip can be painted as a
      // run.
      return color_.PaintRun(*RunIntersect(clip_, RectRun(band.bounds)), band.bounds);
    }
    // With 3,000 bytes a row, few_ holds 5 rows and a strip takes 4. A row longer than few_ gives
    // 0, which is raised to 1, and goes into more_.
    const size_t rowBytes =
        static_cast<size_t>(band.bounds.right - band.bounds.left) + CoverageBand::kSlack;
    // The painter mixes four rows at once, so a strip has a power of two of them.
    const int height =
        static_cast<int>(std::max<size_t>(std::bit_floor(sizeof few_ / rowBytes), 1));
    if (rowBytes > sizeof few_) more_.resize(rowBytes);
    uint8_t* const coverage = rowBytes > sizeof few_ ? more_.data() : few_;
    CoverageBand strip{band.bounds, coverage, rowBytes};
    const uint8_t* from = band.bytes;
    for (int top = band.bounds.top; top < band.bounds.bottom; top += height) {
      strip.bounds.top = static_cast<int16_t>(top);
      // The last strip may be shorter. The unary plus turns the 16-bit bound into an int, as
      // std::min needs two arguments of one type.
      strip.bounds.bottom = static_cast<int16_t>(std::min(top + height, +band.bounds.bottom));
      clip_.Narrow(strip.bounds, {from, band.rowBytes}, {coverage, rowBytes});
      // A null source must stay null: with an offset added it would pass for real coverage.
      if (from) from += static_cast<size_t>(height) * band.rowBytes;
      color_.PutBand(strip);
    }
  }

 private:
  ColorSink& color_;
  RunRowIndex& clip_;
  uint8_t few_[0x4000];   // some rows at a time
  Vector<uint8_t> more_;  // or one that is longer
};

}  // namespace

std::optional<PlainFill> PlainFill::Find(RasDev& device, const IRasterPaint& clip,
                                         const PaintState& state, const PaintPort& port) {
  const bool isPlain = state.color.Constant() && state.IsPlain() && !state.xorMode &&
                       device.Pipeline().TakesPainters() && !device.Surface() &&
                       !device.Group().knockout && !device.HasBackdropAlpha() &&
                       !(port.linearization && port.linearization->IsValid());
  const Run* run = isPlain ? clip.Server()->GetRun() : nullptr;
  if (!run) return {};
  RunRowIndex* rows = run->IsRect() ? nullptr : clip.Server()->GetRunIndex();
  // A clip that is neither a rectangle nor indexed by rows can't be intersected here;
  // SetupRasterPaint then takes the general pass.
  if (!rows && !run->IsRect()) return {};
  return PlainFill(device, *run, rows, state, port);
}

void PlainFill::Paint(const Run& shape) const {
  Rect16 band;
  if (!IntersectRect(device_.Bounds(), clip_.bounds, band) ||
      !IntersectRect(band, shape.bounds, band))
    return;
  RunRef common;
  // `common` keeps the intersected run alive until it is painted. Where the clip covers the band,
  // the shape is used as it is.
  if (clipRows_ && !clipRows_->Covers(band)) common = RunIntersect(*clipRows_, shape);
  device_.MakeReady(band);
  const ColorSink color(device_, state_, port_);
  if (!color.PaintsNothing()) color.PaintRun(common ? *common : shape, band);
}

void PlainFill::Paint(const DevicePath& path, FillRule rule, const Rect16& area,
                      ScanScratch& scratch) const {
  Rect16 band;
  if (!IntersectRect(device_.Bounds(), area, band)) return;
  device_.MakeReady(band);
  ColorSink color(device_, state_, port_);
  if (color.PaintsNothing()) return;
  // The same test as for runs: a clip that covers the band cuts nothing, so the coverage goes
  // straight to the colour.
  if (!clipRows_ || clipRows_->Covers(band)) {
    ScanCoverage(path, rule, band, scratch, color);
  } else {
    ClippedSink clipped(color, *clipRows_);
    ScanCoverage(path, rule, band, scratch, clipped);
  }
}

}  // namespace olm
