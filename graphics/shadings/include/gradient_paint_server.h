// Axial and radial shadings: colours that vary with one parameter, along a line or from one circle
// to another. They come from functions, or from the stops of a gradient.
#pragma once

#include "gradient.h"
#include "olm.h"
#include "shading_paint_server.h"

namespace olm {

// Where a gradient lies: scaled by `length`, turned by minus `angle` degrees, moved to the origin,
// then mapped by the matrix.
struct GradientPlacement {
  FloatMatrix matrix;
  float originX = 0, originY = 0, length = 0, angle = 0;
  float focalDistance = 0,
        focalAngle = 0;   // of a radial one: its first stop, in parts of the radius
  bool transfer = false;  // the stops mix in the port's linear light
};

class GradientPaintServer : public ShadingPaintServer {
 public:
  // An axial or a radial paint, by the gradient's kind. It stays as it is when the client edits the
  // gradient. Throws as CheckPositions does.
  static Ref<GradientPaintServer> OfGradient(const Ref<OLMGradient>& gradient,
                                             const GradientPlacement& placement);

  const Ref<OLMGradient>& Gradient() const { return gradient_; }  // null when made of functions
  // The gradient that the paint was made of, or an unedited copy if the client has edited that
  // since. The pointer is borrowed.
  OLMGradient* GradientForClient();
  const GradientPlacement& Placement() const { return placement_; }
  ExtendMode GetExtendMode() const { return extendMode_; }
  // The ends whose colour is shown beyond them, too. A gradient that repeats has none: stops
  // without width at its ends show nowhere.
  RampEnds ExtendedEnds() const;

  bool HasAlpha() const override;
  bool MayLeaveUnpainted() const override;

 protected:
  // OLMInternalException with neither functions nor a gradient.
  GradientPaintServer(PaintKind kind, ShadingType type, ShadingParameters parameters,
                      Ref<OLMGradient> gradient, bool extendBefore, bool extendAfter);

  // Repeating and reflecting count as both.
  bool ReachesBefore() const;
  bool ReachesAfter() const;

 private:
  Ref<OLMGradient> gradient_;  // never edited
  Ref<OLMGradient> clients_;
  uint32_t edits_ = 0;  // of `clients_`, when it equalled `gradient_`
  GradientPlacement placement_;
  ExtendMode extendMode_;
};

class ShadingAxialPaintServer : public GradientPaintServer {
 public:
  // OLMInternalException when t1 is less than t0.
  ShadingAxialPaintServer(ShadingParameters parameters, const AxialShadingCoords& coords,
                          Ref<OLMGradient> gradient = nullptr);

  const AxialShadingCoords& Coords() const { return coords_; }

  Ref<PaintServer> ConvertToColorSpace(const Ref<ColorSpace>& target,
                                       ConstBlender& blender) override;
  Ref<RasterPaintServer> MakeRasterServer() override;

 private:
  AxialShadingCoords coords_;
};

class ShadingRadialPaintServer : public GradientPaintServer {
 public:
  ShadingRadialPaintServer(ShadingParameters parameters, const RadialShadingCoords& coords,
                           Ref<OLMGradient> gradient = nullptr);

  const RadialShadingCoords& Coords() const { return coords_; }

  Ref<PaintServer> ConvertToColorSpace(const Ref<ColorSpace>& target,
                                       ConstBlender& blender) override;
  Ref<RasterPaintServer> MakeRasterServer() override;

 private:
  RadialShadingCoords coords_;
};

}  // namespace olm
