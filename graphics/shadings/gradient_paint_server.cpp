/*
 * Turns a client's gradient and its placement into an axial or radial paint, and answers what such
 * a paint covers. The geometry is a unit line or unit circle, and the matrix carries the whole
 * placement. The paint draws from a private copy of the gradient, while it remembers the client's
 * object and its edit count to notice later changes. The extend mode, from the gradient or from
 * two flags, decides which sides are painted.
 */
#include "gradient_paint_server.h"

#include <algorithm>

namespace olm {

Ref<GradientPaintServer> GradientPaintServer::OfGradient(const Ref<OLMGradient>& given,
                                                         const GradientPlacement& placement) {
  given->CheckPositions();
  const Ref<OLMGradient> gradient = given->Copy();
  ShadingParameters parameters{gradient->GetCommonColorSpace(), nullptr, placement.matrix};
  // The last call acts first on a point: the unit shape is scaled, then turned, then moved to the
  // origin.
  parameters.matrix.Translate(placement.originX, placement.originY);
  parameters.matrix.Rotate(-placement.angle);
  parameters.matrix.Scale(placement.length, placement.length);
  // Otherwise the functions depend on the device, and each fill builds its own.
  if (parameters.space && !placement.transfer)
    parameters.functions = gradient->BuildFunctions({parameters.space});

  const ExtendMode mode = gradient->GetExtendMode();
  // Repeating and reflecting set neither flag; the paint learns of them from the gradient's own
  // mode.
  const bool before = mode == ExtendMode::Before || mode == ExtendMode::Both;
  const bool after = mode == ExtendMode::After || mode == ExtendMode::Both;
  Ref<GradientPaintServer> paint;
  if (gradient->Kind() == OLMGradient::kLinear) {
    const AxialShadingCoords axis{0, 0, 1, 0, 0, 1, before, after};
    paint = New<ShadingAxialPaintServer>(std::move(parameters), axis, gradient);
  } else {
    FloatMatrix turn;
    turn.Rotate(-placement.focalAngle);
    // The focus is the centre of a starting circle of radius 0, inside or on the unit circle
    // because of the clamp. Distance 0.5 at angle 0 gives (0.5, 0).
    const FloatPoint focus =
        turn.TransformPoint({std::clamp(placement.focalDistance, 0.0f, 1.0f), 0});
    const RadialShadingCoords circles{focus.x, focus.y, 0, 0, 0, 1, 0, 1, before, after};
    paint = New<ShadingRadialPaintServer>(std::move(parameters), circles, gradient);
  }
  paint->placement_ = placement;
  paint->clients_ = given;
  paint->edits_ = given->Edits();
  return paint;
}

OLMGradient* GradientPaintServer::GradientForClient() {
  // A paint made of functions has neither gradient and returns null. One built without OfGradient
  // gets its copy here, at the first call. Replacing `clients_` drops the paint's reference to the
  // edited object.
  if (gradient_ && (!clients_ || clients_->Edits() != edits_)) {
    clients_ = gradient_->Copy();
    edits_ = clients_->Edits();
  }
  return clients_.get();
}

GradientPaintServer::GradientPaintServer(PaintKind kind, ShadingType type,
                                         ShadingParameters parameters, Ref<OLMGradient> gradient,
                                         bool extendBefore, bool extendAfter)
    : ShadingPaintServer(kind, type, std::move(parameters)),
      gradient_(std::move(gradient)),
      extendMode_(gradient_      ? gradient_->GetExtendMode()
                  : extendBefore ? (extendAfter ? ExtendMode::Both : ExtendMode::Before)
                                 : (extendAfter ? ExtendMode::After : ExtendMode::None)) {
  if (!gradient_ && Functions().empty()) throw OLMInternalException("a shading needs functions");
}

bool GradientPaintServer::HasAlpha() const {
  if (GetColorSpace()) return GetColorSpace()->HasAlpha();
  return std::ranges::any_of(gradient_->Stops(),
                             [](const GradientColorStop& stop) { return stop.space->HasAlpha(); });
}

RampEnds GradientPaintServer::ExtendedEnds() const {
  const bool both = extendMode_ == ExtendMode::Both;
  return {both || extendMode_ == ExtendMode::Before, both || extendMode_ == ExtendMode::After};
}

// Differs from ExtendedEnds for repeating and reflecting: those paint beyond the ends, but not
// with the colour of an end.
bool GradientPaintServer::ReachesBefore() const {
  return extendMode_ != ExtendMode::None && extendMode_ != ExtendMode::After;
}
bool GradientPaintServer::ReachesAfter() const {
  return extendMode_ != ExtendMode::None && extendMode_ != ExtendMode::Before;
}
bool GradientPaintServer::MayLeaveUnpainted() const {
  return !HasBackground() && !(ReachesBefore() && ReachesAfter());
}

}  // namespace olm
