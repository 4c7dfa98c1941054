// A gradient whose stops lie in several inks, taken apart into a gradient for each.

#include <algorithm>

#include "composite_paint_server.h"

namespace olm {
namespace {

// A space whose first colorant is the named black counts as an ink whatever its family, even if
// `plates` doesn't list it.
bool IsInkColorSpace(const ColorSpace& space, const ColorSpace& plates) {
  return IsInkOf(&space, plates) ||
         (!space.ColorantNames().empty() && space.ColorantNames()[0] == "/OLM_Black");
}

Ref<PaintServer> MakePlateServer(const Ref<ColorSpace>& space, const GradientPaintServer& paint) {
  const OLMGradient& gradient = *paint.Gradient();
  // A stop of another space must leave this plate blank: a lightness of 100 in Lab, or ones in an
  // additive space. For the remaining families the array stays as it was handed over.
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

bool IsInkOf(const ColorSpace* space, const ColorSpace& plates) {
  if (!space || space->GetFamily() != ColorFamily::Separation || space->ColorantNames().empty())
    return false;
  const String& name = space->ColorantNames()[0];
  return name == "All" || std::ranges::count(plates.ColorantNames(), name);
}

Ref<PaintServer> SplitIntoPlates(const GradientPaintServer& paint, const Ref<ColorSpace>& plates) {
  paint.Gradient()->CheckPositions();
  Vector<Ref<ColorSpace>> spaces;  // the process space first
  size_t processSpaces = 0;
  for (const GradientColorStop& stop : paint.Gradient()->Stops()) {
    if (std::ranges::any_of(spaces, [&](const auto& space) { return space->Equal(*stop.space); }))
      continue;
    const bool ink = IsInkColorSpace(*stop.space, *plates);
    processSpaces += !ink;
    // Inks go to the back and a process space to the front, so stops in ink, RGB and ink again
    // give RGB, then ink.
    spaces.insert(ink ? spaces.end() : spaces.begin(), stop.space);
  }
  // Two process spaces can't share a composite, and without an ink there is nothing to split. A
  // gradient without stops ends here as well, since 0 equals 0, so front() below has an element.
  if (processSpaces > 1 || processSpaces == spaces.size()) return nullptr;

  Ref<PaintServer> composite =
      New<CompositePaintServer>(MakePlateServer(spaces.front(), paint), plates);
  // The front space is already in the composite. From here on CombinePaints adds to that same
  // object.
  for (const Ref<ColorSpace>& space : std::span(spaces).subspan(1))
    composite = CombinePaints(composite, MakePlateServer(space, paint), plates);
  return composite;
}

}  // namespace olm
