#include "resource_port.h"

#include <utility>

#include "gradient_paint_server.h"

namespace olm {

ResourcePort::ResourcePort() : GStatePort(PortType::Resource, nullptr) {
  PushState(std::make_unique<BaseGState>(TransformMatrix()));
}

void ResourcePort::Show(const OLMTextRun*, const FloatMatrix&, uint32_t) {
  used_.usesText = true;
  RecordState();
}

void ResourcePort::StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space,
                                          uint32_t flags) {
  RecordState();
  GStatePort::StartTransparencyGroup(bounds, std::move(space), flags);
}

void ResourcePort::RecordState() {
  const BaseGState& state = State();
  const Ref<PaintServer> color = state.colorServer, mask = state.alphaServer;
  RecordColor(*color);
  if (mask) RecordSoftMask(*mask);

  const auto mode = static_cast<BlendMode>(state.blendMode);
  const bool blends =
      color->UsesNonNormalBlend() || (mode != BlendMode::Normal && mode != BlendMode::Overprint);
  const bool overprints = color->UsesOverPrint() || state.overprint;
  const bool isIsolated = state.groupDepth > 0 && state.groupFlags & kGroupIsolated;
  used_.usesTransparency |= color->UsesTransparency() || state.alpha != 1;
  used_.usesNonNormalBlend |= blends;
  used_.usesNonInkPreservingBlend |= !PreservesInks(state.blendMode);
  used_.usesOverPrint |= overprints;
  used_.usesNonIsolatedBlend |= (blends || overprints) && !isIsolated;
}

void ResourcePort::RecordColor(PaintServer& paint) {
  if (paint.Kind() == PaintKind::Pattern) {
    const SealedState sealed(*this);
    SetColorServer(GetDefaultColorServer(), {}, false);
    return paint.DrawCell(*this);
  }
  RecordShading(paint);
  if (inSoftMask_) return;
  if (paint.GetColorSpace()) return RecordPlates(paint.GetColorSpace());
  if (const auto* shading = dynamic_cast<GradientPaintServer*>(&paint);
      shading && shading->Gradient())
    for (const GradientColorStop& stop : shading->Gradient()->Stops()) RecordPlates(stop.space);
}

void ResourcePort::RecordSoftMask(PaintServer& mask) {
  used_.usesTransparency |= mask.HasIntermediateValues() || mask.Kind() == PaintKind::Pattern;
  RecordShading(mask);
  if (mask.Kind() != PaintKind::Pattern) return;

  const SealedState sealed(*this);
  SetAlphaServer(nullptr, {}, false);
  struct Leaving {
    bool& flag;
    bool before;
    ~Leaving() { flag = before; }
  } const leaving{inSoftMask_, std::exchange(inSoftMask_, true)};
  mask.DrawCell(*this);
}

void ResourcePort::RecordShading(const PaintServer& paint) {
  const PaintKind kind = paint.Kind();
  used_.usesGradient |= kind == PaintKind::AxialShading || kind == PaintKind::RadialShading;
  used_.usesGradientMesh |= kind == PaintKind::MeshShading || kind == PaintKind::LatticeShading;
}

void ResourcePort::RecordPlates(const Ref<ColorSpace>& space) {
  if (space->GetFamily() == ColorFamily::Indexed) return RecordPlates(space->GetBase());
  if (space->IsSpotColor() && space->GetFamily() == ColorFamily::Separation)
    return DefineSpotColorPlate(space);
  if (space->GetFamily() != ColorFamily::DeviceN || !space->GetCsList()) {
    used_.marksProcessPlates = true;
    return;
  }
  for (const Ref<ColorSpace>& colorant : space->GetCsList()->Objects()) {
    if (colorant->GetFamily() == ColorFamily::Separation)
      DefineSpotColorPlate(colorant);
    else
      used_.marksProcessPlates = true;
  }
}

}  // namespace olm
