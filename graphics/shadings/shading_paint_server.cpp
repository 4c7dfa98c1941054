/*
 * Keeps what shadings have in common: their parameters, and bounds that start endless and only
 * shrink, first to the bounding box, then by LimitTo. ConvertedParameters derives a set for
 * another colour space; the base's ConvertToColorSpace declines.
 */
#include "shading_paint_server.h"

namespace olm {

// The base is initialised first, so it reads space and matrix before the parameters are moved
// from.
ShadingPaintServer::ShadingPaintServer(PaintKind kind, ShadingType type,
                                       ShadingParameters parameters)
    : PaintServer(kind, parameters.space, parameters.matrix),
      type_(type),
      parameters_(std::move(parameters)) {
  // ConvertedParameters leaves this null when there are no functions.
  if (!parameters_.functions) parameters_.functions = New<FunctionList>();
  functions_ = parameters_.functions->Objects().size();
  bounds_ = kEndless;
  answeredBounds_ = kEverywhere;
  if (parameters_.bbox) IntersectRect(bounds_, *parameters_.bbox, bounds_);
}

// A background also fills pixels beyond the extent, so with one only the bounding box limits.
void ShadingPaintServer::LimitTo(const RectF& extent) {
  if (!HasBackground()) IntersectRect(bounds_, extent, bounds_);
}

Ref<PaintServer> ShadingPaintServer::ConvertToColorSpace(const Ref<ColorSpace>&, ConstBlender&) {
  return nullptr;
}

std::optional<ShadingParameters> ShadingPaintServer::ConvertedParameters(
    const Ref<ColorSpace>& target, ConstBlender& blender) const {
  if (functions_ > 1) return std::nullopt;
  ShadingParameters converted{target, nullptr,          Matrix(),
                              {},     parameters_.bbox, parameters_.antiAlias};
  if (functions_ == 1) {
    Ref<Function> table = Functions().front()->BuildTable(target->GetFullRange(), blender);
    if (!table) return std::nullopt;
    converted.functions = New<FunctionList>(std::move(table));
  }
  // A blender fed with function inputs can't take a background's colour components, so the result
  // then has no background.
  if (HasBackground() && !blender.TakesFunctionInput()) {
    converted.background.resize(static_cast<size_t>(target->NumComponents()));
    blender.Blend(parameters_.background.data(), converted.background.data());
  }
  return converted;
}

}  // namespace olm
