// Transparency groups on a raster port. A group adds a level of devices, one over each device of
// the level below; while the group is open, only its own devices are painted on.

#include "clip.h"
#include "device_manager.h"
#include "group_device.h"
#include "raster_port.h"

namespace olm {

void RasterPort::StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space,
                                        uint32_t flags) {
  // Many documents give a group the bounds of the page, and clip it: its devices needn't be larger
  // than the clip.
  Rect16 area = ToRect16(RoundOutward(GetMatrix().TransformRectBounds(bounds)));
  IntersectRect(area, State().ClipBounds(), area);
  StartGroup(area, space, flags);
}

void RasterPort::EndTransparencyGroup() {
  if (groupDepth_ > Floor().groups) EndGroup(false);
}

void RasterPort::DropGroupsAbove(int depth) noexcept {
  while (groupDepth_ > depth) LeaveGroupLevel();
  GStatePort::DropGroupsAbove(depth);
}

// Everything that can throw comes first, so that no group is left half begun.
void RasterPort::StartGroup(const Rect16& area, const Ref<ColorSpace>& space, uint32_t flags) {
  Vector<Ref<RasDev>> groups;
  {
    const RasterDrawScope scope(*this, groupDepth_);
    for (int i = 0; RasDev* device = NthDevice(i, groupDepth_); ++i) {
      Rect16 common;
      if (IntersectRect(device->Reach(), area, common))
        groups.push_back(
            NewGroupDevice(*device, common, space, flags & kGroupIsolated, flags & kGroupKnockout));
    }
  }
  devices_.reserve(devices_.size() + groups.size());
  GStatePort::StartTransparencyGroup({}, space, flags);
  State().masks = nullptr;
  State().HardenClip();
  ++groupDepth_;
  for (Ref<RasDev>& group : groups) AddDevice(std::move(group));
}

// A rectangle that holds the devices of the innermost group; empty when it has none.
Rect16 RasterPort::GroupReach() {
  Rect16 reach{};
  for (int i = 0; const RasDev* group = NthDevice(i, groupDepth_); ++i)
    reach = i == 0 ? group->Bounds() : UnionRect(reach, group->Bounds());
  return reach;
}

// The group is painted with the alpha, blend mode, masks and clip of the state outside it. Transfer functions have been
// applied inside the group already.
void RasterPort::EndGroup(bool alphaIsShape) {
  if (groupDepth_ == 0) return;
  struct Leaving {
    RasterPort& port;
    ~Leaving() { port.LeaveGroupLevel(); }
  } const leaving{*this};
  GStatePort::EndTransparencyGroup();

  const RasterDrawScope scope(*this, groupDepth_ - 1);
  Rect16 visible = GroupReach();
  ClipPart* clip = FindClip(visible);
  if (!clip) return;
  PaintState paint = State();
  // A soft mask is drawn only if something shows, because drawing it may fail.
  if (paint.HasSoftMask() && !clip->Shows(RectRun(visible), visible)) return;
  if (!FetchSoftMasks(paint, visible)) return;
  paint.colorAlphaIsShape = alphaIsShape;
  paint.transfer = nullptr;
  for (int i = 0; RasDev* group = NthDevice(i, groupDepth_); ++i) {
    Rect16 area;
    if (!IntersectRect(group->Bounds(), visible, area)) continue;
    // A mask may show other samples in a part of the area than in all of it.
    if (paint.HasSoftMask() || paint.masks)
      group->MakeReady(area);
    else if (!IntersectRect(group->Ready(), area, area))
      continue;
    const CursorGuard cursor(*this, groupDepth_ - 1, area);
    // The screen is another device once the display has changed.
    if (group->Parent()->Surface() && screen_) group->SetParent(Ref<RasDev>(screen_->Get()));
    const ColorFamily family = group->Image()->GetColorSpace()->ProcessSpace()->GetBaseFamily();
    const bool hasGamma = !(paint.options & OLMOptionNoGammaForTransparency);
    paint.color = GroupPaint(*group, hasGamma ? linearization.SamplesFor(family) : nullptr,
                             paint.blendMode == OLMBlendNormal);
    const Run rect = RectRun(area);
    PaintOnDevice(*group->Parent(), IRasterPaintRun(rect), area, paint);
  }
}

void RasterPort::LeaveGroupLevel() noexcept {
  RasDevManager* manager = RasDevManager::Get();
  while (const RasDev* device = NthDevice(0, groupDepth_)) {
    const bool isGroup = device->Parent();  // else a client has added it
    const zev::TZEVSharedBuffer memory[] = {device->backdrop.pixels,
                                            device->Image()->SharedPixels()};
    RemoveDevice(device);
    if (!isGroup || hasLentGroups_ || !manager) continue;
    for (const zev::TZEVSharedBuffer& pixels : memory) manager->groupPixels.Keep(pixels);
  }
  if (--groupDepth_ == 0) hasLentGroups_ = false;
}

RasterPort::GroupGuard::GroupGuard(RasterPort& port, const Rect16& area,
                                   const Ref<ColorSpace>& space, uint32_t flags)
    : port_(port), depth_(port.groupDepth_), stateLevel_(port.StateLevel()) {
  port.StartGroup(area, space, flags);
}

RasterPort::GroupGuard::~GroupGuard() { Unwind(0); }

void RasterPort::GroupGuard::End(bool alphaIsShape) {
  Unwind(1);
  if (port_.groupDepth_ > depth_) port_.EndGroup(alphaIsShape);
}

// Drops the groups and states that were opened since the guard's, but for the first `kept`.
void RasterPort::GroupGuard::Unwind(int kept) {
  port_.DropGroupsAbove(depth_ + kept);
  while (port_.StateLevel() > stateLevel_ + kept) port_.GRestore();
}

}  // namespace olm
