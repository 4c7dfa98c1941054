// The raster server of axial and radial shadings. A row takes three short loops: a subclass finds
// each pixel's position on the ramp, the extend mode turns positions into indexes, and the entries
// are copied.
#pragma once

#include "gradient_paint_server.h"
#include "raster_shading.h"

namespace olm {

class RasterGradientPaintServer : public RasterShadingPaintServer {
 public:
  RasterGradientPaintServer(GradientPaintServer& paint, float t0, float t1)
      : RasterShadingPaintServer(paint), paint_(paint), t0_(t0), t1_(t1) {}

  bool AllowsOverPrint() const override;

 protected:
  void SetUpColors(const PaintContext& context, ChannelMask& channels) override;

  double LastIndex() const { return Ramp().Entries() - 1; }
  // Room for the positions of a row: 0 is the first entry, LastIndex() the last. One that is no
  // number is outside the shading whatever the mode.
  std::span<double> Positions(int count);
  void PaintPositions(ExtendMode mode, bool mayBeOutside, ShadedRow& row);

  GradientPaintServer& paint_;

 private:
  float t0_, t1_;
  Vector<double> positions_;
  Vector<int32_t> indexes_;
};

}  // namespace olm
