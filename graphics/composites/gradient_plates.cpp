// A gradient whose stops lie in several inks, taken apart into a gradient for each.

#include <algorithm>

#include "composite_color_space.h"
#include "composite_paint_server.h"

namespace olm {
namespace {

bool IsInkColorSpace(const ColorSpace& space, const std::function<bool(const ColorSpace&)>& isInk) {
  return !space.ColorantNames().empty() &&
         (space.ColorantNames()[0] == "/OLM_Black" || isInk(space));
}

Ref<PaintServer> MakePlateServer(const Ref<ColorSpace>& space, const GradientPaintServer& paint) {
  const OLMGradient& gradient = *paint.Gradient();
  const auto colorOf = [&](size_t number, float* color) {
    const GradientColorStop& stop = gradient.Stops()[number];
    if (stop.space->Equal(*space))
      std::ranges::copy(stop.values, color);
    else if (space->GetFamily() == ColorFamily::Lab)
      color[0] = 100;
    else if (IsAdditive(space->GetFamily()))
      std::fill_n(color, space->NumComponents(), 1.0f);
  };
  return GradientPaintServer::OfGradient(gradient.ConvertToColorSpace(space, colorOf),
                                         paint.Placement());
}

}  // namespace

Ref<PaintServer> SplitIntoPlates(const GradientPaintServer& paint,
                                 const std::function<bool(const ColorSpace&)>& isInk) {
  paint.Gradient()->CheckPositions();
  Vector<Ref<ColorSpace>> plates;  // the process space first
  size_t processSpaces = 0;
  for (const GradientColorStop& stop : paint.Gradient()->Stops()) {
    if (std::ranges::any_of(plates, [&](const auto& plate) { return plate->Equal(*stop.space); }))
      continue;
    const bool ink = IsInkColorSpace(*stop.space, isInk);
    processSpaces += !ink;
    plates.insert(ink ? plates.end() : plates.begin(), stop.space);
  }
  if (processSpaces > 1 || processSpaces == plates.size()) return nullptr;

  const Ref<ColorSpace> space = MakeCompositeColorSpace(plates);
  Ref<PaintServer> composite =
      New<CompositePaintServer>(MakePlateServer(plates.front(), paint), space);
  for (const Ref<ColorSpace>& plate : std::span(plates).subspan(1))
    composite = CombinePaints(composite, MakePlateServer(plate, paint), space);
  return composite;
}

}  // namespace olm
