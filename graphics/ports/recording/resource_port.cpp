// The resources of a fill are those that a raster port would paint it with: the paint that is shown, the soft mask, the
// stencil, and what the cells of patterns and masks draw. A cell begins with a fresh state, as on its own raster.

#include "resource_port.h"

#include <algorithm>
#include <utility>

#include "content_digest.h"
#include "gradient_paint_server.h"

namespace olm {

ResourcePort::ResourcePort() : GStatePort(PortType::Resource, nullptr) {
  PushState(std::make_unique<BaseGState>(TransformMatrix()));
}

void ResourcePort::ShadingFill(Ref<PaintServer> paint) {
  // The shading is the paint of this one fill, so the guard puts the former colour back.
  const SavedState saved(*this);
  SetColorServer(paint, {}, false);
  RecordState();
}

void ResourcePort::Show(const OLMTextRun*, const FloatMatrix&, uint32_t) {
  used_.usesText = true;
  RecordState();
}

void ResourcePort::StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space,
                                          uint32_t flags) {
  // Recorded before the base class opens the group, so that the state is still the one outside it.
  RecordState();
  GStatePort::StartTransparencyGroup(bounds, std::move(space), flags);
}

bool ResourcePort::IsIsolated() const {
  // Outside of groups the answer is false, whatever `groupFlags` holds.
  return State().groupDepth > 0 && State().groupFlags & kGroupIsolated;
}

void ResourcePort::RecordState() {
  const BaseGState& state = State();
  // Holding references keeps both paints alive while cells are played, which sets other paints.
  const Ref<PaintServer> color = state.colorServer, mask = state.alphaServer;
  RecordColor(*color);
  if (mask) RecordSoftMask(*mask);

  const auto mode = static_cast<BlendMode>(state.blendMode);
  // The Overprint mode by itself doesn't count as a blend.
  const bool blends =
      color->UsesNonNormalBlend() || (mode != BlendMode::Normal && mode != BlendMode::Overprint);
  const bool overprints = color->UsesOverPrint() || state.overprint;
  used_.usesTransparency |= color->UsesTransparency() || state.alpha != 1 ||
                            (state.stencilServer && state.stencilServer->HasIntermediateValues());
  used_.usesNonNormalBlend |= blends;
  used_.usesNonInkPreservingBlend |= !PreservesInks(state.blendMode);
  used_.usesOverPrint |= overprints;
  // Blends and overprints inside an isolated group leave this flag alone.
  used_.usesNonIsolatedBlend |= (blends || overprints) && !IsIsolated();
}

void ResourcePort::RecordColor(PaintServer& paint) {
  // A paint that stands for another is followed until one shows itself. A pattern isn't asked for
  // its transparency here, because playing its cell records what the cell uses.
  if (PaintServer& shown = paint.Shown(); &shown != &paint) {
    used_.usesTransparency |= shown.Kind() != PaintKind::Pattern && shown.UsesTransparency();
    return RecordColor(shown);
  }
  if (paint.Kind() == PaintKind::Pattern) return PlayCell(paint, false);
  for (const Ref<PaintServer>& member : paint.Members()) RecordColor(*member);
  // A paint with members is described by them alone.
  if (!paint.Members().empty()) return;
  RecordShading(paint);
  // Colours inside a soft mask don't count as inks on a plate.
  if (inSoftMask_) return;
  if (paint.GetColorSpace()) return RecordPlates(paint.GetColorSpace());
  // A gradient without a space of its own gets its inks from the spaces of its stops.
  if (const auto* shading = dynamic_cast<GradientPaintServer*>(&paint);
      shading && shading->Gradient())
    for (const GradientColorStop& stop : shading->Gradient()->Stops()) RecordPlates(stop.space);
}

void ResourcePort::RecordSoftMask(PaintServer& mask) {
  PaintServer& shown = mask.Shown();
  // A pattern used as a mask counts as transparency whatever its cell draws.
  used_.usesTransparency |= shown.HasIntermediateValues() || shown.Kind() == PaintKind::Pattern;
  RecordShading(shown);
  if (shown.Kind() == PaintKind::Pattern) PlayCell(shown, true);
}

// Scope guard for playing one cell. The soft mask flag is or-ed in, so a pattern that is met
// inside a mask's cell still counts as part of the mask.
class ResourcePort::Playing {
 public:
  Playing(ResourcePort& port, bool asSoftMask)
      : port_(port), wasInSoftMask_(port.inSoftMask_), sealed_(port) {
    constexpr int kMostNested = 32;
    // Thrown before `depth_` is raised, since the destructor of a guard that wasn't completed
    // doesn't run to lower it.
    if (port.depth_ == kMostNested)
      throw OLMInternalException("patterns within patterns are too deep");
    ++port.depth_;
    port.inSoftMask_ |= asSoftMask;
  }
  Playing(const Playing&) = delete;
  ~Playing() {
    port_.inSoftMask_ = wasInSoftMask_;
    // The list of nested cells serves a single outermost cell; `playedBefore_` is the one that
    // outlasts it.
    if (--port_.depth_ == 0) port_.played_.clear();
  }

 private:
  ResourcePort& port_;
  bool wasInSoftMask_;
  SealedState sealed_;
};

// Draws the cell into this port, so that its fills and text are recorded like those of the page. A
// cell that was already played under the same conditions is skipped.
void ResourcePort::PlayCell(PaintServer& paint, bool asSoftMask) {
  constexpr size_t kMostKept = 64;
  ContentDigest content(0);  // pixels don't matter here
  if (depth_ == 0) paint.AddContent(content);
  // Both flags belong to the key because they change what is recorded: a mask records no plates,
  // and isolation decides about `usesNonIsolatedBlend`.
  const PlayedCell cell{Ref<PaintServer>(&paint), content.Value(), inSoftMask_ || asSoftMask,
                        IsIsolated()};
  for (const Vector<PlayedCell>* played : {&played_, &playedBefore_})
    if (std::ranges::find(*played, cell) != played->end()) return;
  // Must be worked out before the guard below raises `depth_`. Nested cells were given no digest
  // of their content, so they aren't remembered past the outermost cell.
  const bool isKept = depth_ == 0 && !content.HasArtwork();
  const Playing playing(*this, asSoftMask);
  // Listed before it is drawn, so that a pattern that paints with itself soon finds its own entry
  // and the recursion ends.
  played_.push_back(cell);
  BaseGState& state = State();
  state.SetColorServer(GetDefaultColorServer(), {}, false);
  state.SetAlphaServer(nullptr, {}, false);
  state.alpha = 1;
  state.blendMode = OLMBlendNormal;
  state.overprint = false;
  paint.DrawCell(*this);
  if (!isKept) return;
  // Reached only when drawing didn't throw. A 65th cell pushes out the oldest.
  if (playedBefore_.size() == kMostKept) playedBefore_.erase(playedBefore_.begin());
  playedBefore_.push_back(cell);
}

void ResourcePort::RecordShading(const PaintServer& paint) {
  const PaintKind kind = paint.Kind();
  used_.usesGradient |= kind == PaintKind::AxialShading || kind == PaintKind::RadialShading;
  used_.usesGradientMesh |= kind == PaintKind::MeshShading || kind == PaintKind::LatticeShading;
}

// Breaks a space down into inks. A DeviceN space of Cyan and one spot colour, for instance, marks
// the process plates and defines one spot plate.
void ResourcePort::RecordPlates(const Ref<ColorSpace>& space) {
  if (space->GetFamily() == ColorFamily::Indexed) return RecordPlates(space->GetBase());
  if (space->GetFamily() == ColorFamily::DeviceN && space->GetCsList())
    for (const Ref<ColorSpace>& colorant : space->GetCsList()->Objects()) RecordInk(colorant);
  else if (space->GetFamily() == ColorFamily::Separation && !space->IsSpotColor())
    used_.marksProcessPlates = true;
  else
    RecordInk(space);
}

namespace {

// Whether an ink belongs to a process plate. The name of a process colorant is enough, whatever
// else its space says.
bool IsProcessInk(const ColorSpace& space) {
  // Only a Separation can be a spot ink. Other families count as process, including a DeviceN
  // space that has no list of colorants.
  if (space.GetFamily() != ColorFamily::Separation || space.ProcessIndex() >= 0) return true;
  // A null name ends the loop.
  for (int i = 0; const char* name = ProcessColorantName(ColorFamily::CMYK, i); ++i)
    if (std::ranges::count(space.ColorantNames(), name)) return true;
  return false;
}

}  // namespace

void ResourcePort::RecordInk(const Ref<ColorSpace>& space) {
  if (IsProcessInk(*space))
    used_.marksProcessPlates = true;
  else
    DefineSpotColorPlate(space);
}

}  // namespace olm
