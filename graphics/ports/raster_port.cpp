/*
 * Paints paths, runs and clips on the raster devices of a port, which are the screen's, the page's
 * or those of open groups, told apart by level. An operation opens a RasterDrawScope, which puts
 * the screen in the port's coordinates, then narrows its area with FindClip and goes either
 * straight from the path to the device or through a run. Runs pass from PaintShape to PaintRun and
 * PaintOnDevice, by way of PaintWithImages or a group where the paint needs it. The painting calls
 * use up the current path, even when they throw.
 */
#include "raster_port.h"

#include <algorithm>
#include <new>

#include "clip.h"
#include "constant_paint_server.h"
#include "context_surface.h"
#include "device_manager.h"
#include "plain_fill.h"

namespace olm {

// ---- Devices ----

RasterPort::RasterPort(Ref<RasDev> device, CallbackDataDestructor* destructor)
    : GStatePort(PortType::Raster, destructor) {
  Init(std::move(device));
}

RasterPort::RasterPort(Ref<ImageObj> image) : GStatePort(PortType::Raster, nullptr) {
  Init(New<RasDev>(DeviceKind::LowResMemory, std::move(image)));
}

RasterPort::RasterPort(std::span<const Ref<ImageObj>> composite)
    : GStatePort(PortType::Raster, nullptr) {
  if (composite.empty()) throw OLMInternalException("the list of images is empty");
  // Init pushes the first graphics state, so it must run exactly once; the later images only add
  // their devices.
  for (const Ref<ImageObj>& image : composite) {
    auto device = New<RasDev>(DeviceKind::LowResMemory, image);
    if (devices_.empty())
      Init(std::move(device));
    else
      AddPageDevice(std::move(device));
  }
}

void RasterPort::Init(Ref<RasDev> device) {
  // The state comes first, because the options are stored in it. A null device makes this a port
  // for the screen.
  PushState(std::make_unique<RasterGState>(TransformMatrix(), scratch_));
  State().SetOptions(GetPortOptions());
  if (device)
    AddPageDevice(std::move(device));
  else
    screen_.emplace();
}

// The colours of the page's devices are its plates.
void RasterPort::AddPageDevice(Ref<RasDev> device) {
  // `space` refers into the device's image, so it is used before the device is moved away.
  const Ref<ColorSpace>& space = device->Image()->GetColorSpace();
  if (space->GetFamily() == ColorFamily::Separation)
    DefineSpotColorPlate(space);
  else
    SetProcessColorSpace(space);
  AddDevice(std::move(device));
}

RasterPort::~RasterPort() {
  constexpr size_t kSpareRunBytes = 0x10000;
  TrimRunBlocks(kSpareRunBytes);
  // Ports that draw cells for a fill use `fillCache_` instead of this cache.
  if (RasDevManager* manager = RasDevManager::Get(); manager && !fillCache_)
    manager->drawnAreas.Forget(this);
}

void RasterPort::AddDevice(Ref<RasDev> device) {
  // DevicesOf searches this list by level and needs it sorted. Appending at the current depth
  // keeps it so, provided that the devices of a group are removed before the depth falls.
  devices_.push_back({std::move(device), groupDepth_});
}

void RasterPort::DrawCellFor(RasterPort& outer) {
  constexpr size_t kMostBytes = 0x10000000, kLeastCells = 2;
  scratch_.ShareWith(outer.scratch_);
  // A cell drawn within a cell takes over the cache of the port around it, so one limit of
  // 0x10000000 bytes (256 MiB) serves the whole nest. Shared ownership keeps the cache alive for
  // whichever port ends last.
  fillCache_ = outer.fillCache_ ? outer.fillCache_
                                : std::allocate_shared<PatternCache>(Allocator<PatternCache>(),
                                                                     kMostBytes, kLeastCells);
}

bool RasterPort::RemoveDevice(const RasDev* device) {
  const auto found = std::ranges::find_if(
      devices_, [&](const DeviceEntry& entry) { return entry.device.get() == device; });
  if (found == devices_.end()) return false;
  devices_.erase(found);
  return true;
}

std::span<const RasterPort::DeviceEntry> RasterPort::DevicesOf(int level) const {
  // Fast path: usually the page's device is the only one.
  if (devices_.size() == 1 && devices_[0].level == level) return devices_;
  return std::ranges::equal_range(devices_, level, {}, &DeviceEntry::level);
}

RasDev* RasterPort::NthDevice(int index, int level) {
  // The screen's device counts as number 0 of level 0, before the listed ones. With a screen,
  // index 1 fails the comparison but is lowered to 0 and so finds the first entry below; without
  // one, the index stays as it is.
  if (level == 0 && screen_ && screen_->Get() && index-- == 0) return screen_->Get();
  const std::span<const DeviceEntry> devices = DevicesOf(level);
  // The cast turns a negative index into a huge one, which gives null like any other that is out
  // of range.
  return static_cast<size_t>(index) < devices.size() ? devices[index].device.get() : nullptr;
}

void RasterPort::SetDstProfile(Ref<ColorProfile> profile, int index) {
  const RasterDrawScope scope(*this, groupDepth_);
  RasDev* device = NthDevice(index, groupDepth_);
  if (!device) throw OLMInternalException("the port has no image of this index");
  if (screen_ && device == screen_->Get())
    screen_->SetProfile(std::move(profile));
  else
    device->SetProfile(std::move(profile));
}

Ref<ImageObj> RasterPort::GetImage(int index, int level, bool* keepsShape) {
  if (level < 0) level = groupDepth_;
  const RasterDrawScope scope(*this, level);
  RasDev* device = NthDevice(index, level);
  if (!device) return nullptr;
  // The caller gets the whole image, so all of it is made ready, not just a part.
  device->MakeReady(device->Bounds());
  hasLentGroups_ |= level > 0;
  if (keepsShape) *keepsShape = device->Group().keepsShape;
  return device->Image();
}

Ref<ImageObj> RasterPort::GetImageData(int index, const Rect32& rect) {
  const RasterDrawScope scope(*this, groupDepth_);
  RasDev* device = NthDevice(index, groupDepth_);
  Rect32 common;
  // Null means that there is no such device or that the rectangle misses what it reaches.
  if (!device || !IntersectRect(RectCast<int32_t>(device->Reach()), rect, common)) return nullptr;
  device->MakeReady(device->Bounds());
  hasLentGroups_ |= groupDepth_ > 0;
  if (ContextSurface* surface = device->Surface())
    return surface->ReadBack(ToRect16(common), *device->Image());
  return device->Image();
}

// ---- Around an operation ----

void RasterPort::SetViewportOrigin(int16_t x, int16_t y) {
  viewportX_ = x;
  viewportY_ = y;
}

void RasterPort::RasterDrawScope::Begin() try {
  if (port_.screen_) port_.screen_->Refresh();
  for (int i = 0;; ++i) {
    // The scope holds a reference, because the client may change the display when it is asked for a
    // context.
    Ref<RasDev> device(port_.NthDevice(i, 0));
    if (!device) return;
    // Room is made before the client is called and the device is moved, so that push_back can't
    // fail after them. Otherwise End wouldn't know of this device, and it would miss its move back
    // and its closing call.
    acquired_.reserve(acquired_.size() + 1);
    if (port_.deviceDCProc_) port_.deviceDCProc_(kBefore, *device, port_);
    // With the viewport at (10, 20) the device moves by (-10, -20), so that the pixel at (10, 20)
    // of the display becomes (0, 0) of the port.
    const int dx = port_.screen_ ? -port_.viewportX_ : 0,
              dy = port_.screen_ ? -port_.viewportY_ : 0;
    device->MoveBy(dx, dy);
    acquired_.push_back({std::move(device), dx, dy});
    port_.pageIsAcquired_ = true;
  }
} catch (...) {
  // Undoes the devices that were fully acquired; the one that failed isn't in the list yet.
  End();
  throw;
}

void RasterPort::RasterDrawScope::End() noexcept {
  // Mirrors Begin: the device is moved back before the client is called, so the client sees it in
  // its own place both times. The offsets are those stored by Begin, since the viewport may have
  // changed meanwhile. The list isn't emptied, so End must run once for a Begin.
  for (const Acquired& acquired : acquired_) {
    acquired.device->MoveBy(-acquired.dx, -acquired.dy);
    if (port_.deviceDCProc_) port_.deviceDCProc_(kAfter, *acquired.device, port_);
    port_.pageIsAcquired_ = false;
  }
}

// Without a screen, or within a group, `proc_` is null and both ends do nothing. Otherwise the
// client gets the area in display coordinates: with the viewport at x = 10, a left edge of 5 is
// passed as 15. Procedure and data are kept, so the second call goes where the first one went.
RasterPort::CursorGuard::CursorGuard(RasterPort& port, int level, const Rect16& area)
    : proc_(port.screen_ && level == 0 ? port.cursorProc_ : nullptr),
      data_(proc_ ? port.GetCallbackData() : nullptr) {
  if (!proc_) return;
  const int dx = port.viewportX_, dy = port.viewportY_;
  area_ = MovedRect(area, dx, dy);
  proc_(kBefore, &area_, data_);
}

RasterPort::CursorGuard::~CursorGuard() {
  if (proc_) proc_(kAfter, &area_, data_);
}

// ---- State ----

RasterGState& RasterPort::State() const { return static_cast<RasterGState&>(GStatePort::State()); }

// Soft edges are mixed with what is on the page, which a printer can't tell: there they stay hard.
uint32_t RasterPort::PortOptions(int32_t request, uint32_t bits) {
  if (const auto page = DevicesOf(0); !page.empty() && page[0].device->IsPrinter())
    bits &= ~uint32_t{OLMOptionAntiAliasText | OLMOptionAntiAliasPaths};
  return GStatePort::PortOptions(request, bits);
}

void RasterPort::SetXORMode(bool on) { State().xorMode = on; }

void RasterPort::SetHalftoneOrigin(int16_t x, int16_t y) {
  halftoneX_ = x;
  halftoneY_ = y;
}

// ---- Painting ----

namespace {

// Scope guard that discards the path, also when painting throws.
class PathConsumer {
 public:
  explicit PathConsumer(BaseGState& state) : state_(state) {}
  ~PathConsumer() {
    state_.Path().NewPath();
    state_.PathChanged();
  }

 private:
  BaseGState& state_;
};

}  // namespace

void RasterPort::Fill() { Paint(nullptr, FillRule::NonZero, false); }
void RasterPort::EOFill() { Paint(nullptr, FillRule::EvenOdd, false); }
void RasterPort::Stroke() { Paint(nullptr, FillRule::NonZero, true); }
// The run is painted as it is given, but the current path is discarded here too, as Paint does
// that in any case.
void RasterPort::RunFill(const Run& run) { Paint(&run, FillRule::NonZero, false); }

void RasterPort::FillClip() {
  const Run everything = RectRun(kWholeRange);
  Paint(&everything, FillRule::NonZero, false);
}

// The screen moves under the port: its place is known only within a RasterDrawScope.
Rect16 RasterPort::DeviceReach() {
  Rect16 reach = kWholeRange;
  if (screen_) {
    if (pageIsAcquired_ || groupDepth_ > 0) CutToReach(reach);
    return reach;
  }
  bool isFirst = true;
  for (const DeviceEntry& entry : devices_) {
    if (entry.level != 0 && entry.level != groupDepth_) continue;  // it lies within the page
    const Rect16& bounds = entry.device->Bounds();
    // The first device replaces the whole range instead of being united with it, or the result
    // could never shrink. A port without devices keeps the whole range.
    reach = std::exchange(isFirst, false) ? bounds : UnionRect(reach, bounds);
  }
  return reach;
}

// Narrows `area` to what the devices and the clip's bounds leave of it. When nothing is left it
// returns null and empties `area`, so callers must stop there. The reach of a screen is right only
// inside a RasterDrawScope.
ClipPart* RasterPort::FindClip(Rect16& area) {
  const Rect16 devices = DeviceReach();
  ClipPart* clip = IntersectRect(devices, area, area) ? State().GetClip(area, devices) : nullptr;
  if (clip && IntersectRect(clip->GetRun().bounds, area, area)) return clip;
  area = {};
  return nullptr;
}

bool RasterPort::CutToReach(Rect16& area) {
  Rect16 reach{};
  // Devices that reach nothing are skipped, and the first other one replaces the empty start
  // value, so that its zero corner doesn't stretch the union.
  for (int i = 0; const RasDev* device = NthDevice(i, groupDepth_); ++i)
    if (const Rect16 own = device->Reach(); !own.IsEmpty())
      reach = reach.IsEmpty() ? own : UnionRect(reach, own);
  return IntersectRect(area, reach, area);
}

void RasterPort::GiveBackRoom() {
  if (scratch_.GiveBack()) State().stroke.GiveBack();
}

// Tries the cheapest way first: a given run goes to PaintShape at once, a path goes straight to
// the device if PaintPath can do it, and otherwise a run is made from the path.
void RasterPort::Paint(const Run* run, FillRule rule, bool stroke) {
  RasterGState& state = State();
  const PathConsumer consumer(state);
  GiveBackRoom();
  // Runs this method again for the members, each time with a simpler colour server in the state.
  if (state.colorServer->Kind() == PaintKind::CompositeOfPaints)
    return PaintMembers([&] { Paint(run, rule, stroke); });

  const RasterDrawScope scope(*this, groupDepth_);
  if (run) return PaintShape(*run);
  if (!stroke) state.SetFillRule(rule);
  // How far a path goes matters only where a part of the clip or of a group is still to be made for it.
  const bool isAllThere = groupDepth_ == 0 && state.HasClipIn(kWholeRange);
  Rect16 area = isAllThere ? kWholeRange : state.PathReach(stroke);
  ClipPart* clip = FindClip(area);
  if (!clip) return;
  try {
    if (PaintPath(*clip, area, rule, stroke)) return;
    run = stroke ? state.GetStrokeRun(&area, false) : state.GetFillRun(rule, &area, false);
  } catch (const std::bad_alloc&) {
    // Only a stroke of a plain, opaque colour can go on after memory has run out. Whatever
    // PaintPath had painted by then may be painted over, because CanStrokeInPieces demands that
    // overlaps don't show. PaintShape stays outside the try, so its own failures don't lead here.
    if (!stroke || !CanStrokeInPieces(state)) throw;
    return StrokeInPieces(state, area);
  }
  PaintShape(*run);
}

bool RasterPort::PaintPath(ClipPart& clip, const Rect16& area, FillRule rule, bool stroke) {
  RasterGState& state = State();
  const std::span<const DeviceEntry> devices = DevicesOf(groupDepth_);
  const bool hasRun = stroke ? state.HasStrokeRun() : state.HasFillRun(rule);
  // False sends the caller on to make a run. A run that is already there is cheaper to reuse, and
  // the direct way is for smooth edges on a single device that isn't the screen.
  if (hasRun || !(GetPortOptions() & OLMOptionAntiAliasPaths) || screen_ || devices.size() != 1)
    return false;
  const PaintPort port = ForPainter();
  const std::optional<PlainFill> plain =
      PlainFill::Find(*devices[0].device, clip.Paint(), state, port);
  if (!plain) return false;
  const StrokeParams::Shape shape =
      stroke ? state.GetStrokeShape(area) : StrokeParams::Shape{state.Path(), rule};
  plain->Paint(shape.path, shape.rule, area, scratch_);
  return true;
}

// The first member knocks out as any colour does; the others add their inks to it.
void RasterPort::PaintMembers(const std::function<void()>& paint) {
  // The reference keeps the composite and its list of members alive while SetColorServer replaces
  // it in the state.
  const Ref<PaintServer> composite = State().colorServer;
  bool isFirst = true;
  for (const Ref<PaintServer>& member : composite->Members()) {
    // Painting a member empties the path and changes colour and overprint; the saved state brings
    // them back for the next one.
    const SavedState saved(*this);
    if (!std::exchange(isFirst, false)) SetOverPrint(true);
    SetColorServer(member, {}, false);
    paint();
  }
}

void RasterPort::PaintShape(const Run& run) {
  Rect16 area = run.bounds;
  ClipPart* clip = FindClip(area);
  if (!clip) return;
  // Cells and image tiles are made for the whole area, so it is first cut to what the devices and
  // the clip show.
  const bool isOneColor =
      State().colorServer->Kind() == PaintKind::Constant && !State().HasSoftMask();
  // A single colour skips this test, since PaintOnDevice cuts it to the clip anyway.
  if (!isOneColor && !(CutToReach(area) && clip->Shows(run, area))) return;
  if (!IsSimplePatternPaint()) return PaintPatternInGroup(run, area);
  if (isOneColor) {
    // PaintWithImages sets its own guard, after it has fetched the pixels, so the guard here
    // covers just the plain colour.
    const CursorGuard cursor(*this, groupDepth_, area);
    return PaintRun(run, area, State());
  }
  // A copy, because PaintWithImages puts fetched images in place of the paints. A constant colour
  // with a soft mask comes this way too, as the mask may have to be fetched.
  PaintState paint = State();
  PaintWithImages(paint, run, area);
}

// Cells that blend or overprint must meet the page itself, not a raster of their own.
bool RasterPort::IsSimplePatternPaint() const {
  const PaintServer& paint = *State().colorServer;
  return paint.Kind() != PaintKind::Pattern ||
         (!paint.UsesNonNormalBlend() && !paint.UsesOverPrint());
}

void RasterPort::PaintPatternInGroup(const Run& run, const Rect16& area) {
  constexpr float kWhite = 1;
  // The pattern and its matrix are read before SetColorRasterPaint replaces both in the state.
  const Ref<PaintServer> pattern = State().colorServer;
  const FloatMatrix matrix = FloatMatrix::Concat(State().colorMatrix, GetMatrix());
  const SavedState saved(*this);
  // These clips confine the cells to the shape. They are set before the group begins and end with
  // the saved state.
  RunClip(NewRectRun(area).get());
  RunClip(&run);
  NewPath();
  State().SetColorRasterPaint(
      IRasterPaint(Ref<PaintServer>(New<ConstantPaintServer>(ColorSpace::DeviceGray(), &kWhite))),
      {}, false);
  GroupGuard group(*this, area, nullptr, 0);
  pattern->DrawCells(matrix, *this, area);
  group.End(false);
}

void RasterPort::PaintRun(const Run& run, const Rect16& area, const PaintState& paint) {
  const IRasterPaintRun shape(run);
  for (int i = 0; RasDev* device = NthDevice(i, groupDepth_); ++i) {
    Rect16 common;
    if (IntersectRect(device->Bounds(), area, common)) PaintOnDevice(*device, shape, common, paint);
  }
}

// `area` is passed by value because FindClip narrows it for this device alone.
void RasterPort::PaintOnDevice(RasDev& device, const IRasterPaint& shape, Rect16 area,
                               const PaintState& paint) {
  ClipPart* clip = FindClip(area);
  if (!clip) return;
  ContextSurface* surface = device.Surface();
  SetupRasterPaint(device, shape, clip->Paint(), surface ? surface->Clip() : IRasterPaint(), paint,
                   ForPainter());
}

// The result points into this port and its caches, so it mustn't outlive them. The two revisions
// are packed into one number, the colour's in the upper half: 3 and 5 give 0x300000005, so a
// change of either one shows.
PaintPort RasterPort::ForPainter() {
  RasDevManager* manager = RasDevManager::Get();
  return {
      .plates = this,
      .target = this,
      .patternCache = &patternCache_,
      .areaCache = manager ? &manager->drawnAreas : nullptr,
      .fillCache = fillCache_.get(),
      .linearization = &linearization,
      .colorGeneration = State().ColorGeneration(uint64_t{ColorRevision()} << 32 | PlateRevision()),
      .currentMatrix = GetMatrix(),
      .halftoneX = halftoneX_,
      .halftoneY = halftoneY_};
}

// ---- Strokes that are too large for memory ----

// Whether pixels that are painted twice look like those that are painted once.
bool RasterPort::HidesOverlaps(const RasterGState& state) {
  // At an alpha of 0.5, for example, a pixel painted twice would be covered by 0.75, and in XOR
  // mode the second pass would undo the first.
  return !state.colorServer->UsesTransparency() && !state.xorMode && state.alpha == 1.0f &&
         !state.HasSoftMask() && state.blendMode == OLMBlendNormal && !state.masks;
}

// Whether a stroke can be painted in pieces, which may overlap.
bool RasterPort::CanStrokeInPieces(const RasterGState& state) {
  // The pieces go directly to PaintRun, which neither fetches images nor opens a group for a
  // pattern, so the colour must be constant.
  return state.colorServer->Kind() == PaintKind::Constant && HidesOverlaps(state);
}

void RasterPort::StrokeInPieces(RasterGState& state, const Rect16& area) {
  // Paints each piece of the outline when the next begins.
  class StepOutPoints : public OLMFloatPathPointStream {
   public:
    StepOutPoints(RasterPort& port, RasterGState& state, const Rect16& area)
        : port_(port), state_(state), area_(area), piece_(TransformMatrix()) {
      piece_.NewPathBeside(state.Path());
    }

    void PutPoint(const PathPoint& point) override {
      // A Move starts a new piece, so the one before it is complete. At the first Move the piece
      // is still empty and nothing is painted.
      if (point.code == PathCode::Move) PaintPiece();
      piece_.AddOwnPoint(point);
    }

    void PaintPiece() {
      if (!piece_.IsEmpty()) {
        // The run lives just for this piece, so memory has to hold one piece's run at a time
        // rather than that of the whole stroke.
        RunBuffer run;
        run.SetFromPath(piece_, FillRule::NonZero, area_, port_.scratch_,
                        state_.GetStrokeOptions().antiAlias);
        port_.PaintRun(*run.get(), area_, state_);
      }
      piece_.NewPath();
    }

   private:
    RasterPort& port_;
    RasterGState& state_;
    const Rect16& area_;
    DevicePath piece_;
  };

  // One guard around the whole stroke spares the client a pair of calls for each piece.
  const CursorGuard cursor(*this, groupDepth_, area);
  StepOutPoints pieces(*this, state, area);
  state.stroke.StrokePathToSink(state.Path(), area, pieces, state.GetStrokeOptions());
  // No Move follows the last piece: of three pieces, PutPoint paints two and this call the third.
  pieces.PaintPiece();
}

// ---- Clipping ----

void RasterPort::Clip() { State().ClipToPath(FillRule::NonZero, false); }
void RasterPort::EOClip() { State().ClipToPath(FillRule::EvenOdd, false); }

void RasterPort::StrokePathClip() {
  // Unlike Clip and EOClip, which leave the path in place, this uses it up.
  const PathConsumer consumer(State());
  State().ClipToPath(FillRule::NonZero, true);
}

void RasterPort::RunClip(const Run* run) {
  if (!run) throw CZEVError("RunClip called with NULL run", "");
  // Outside a RasterDrawScope a screen port at page level passes the whole range here, since its
  // place isn't known then.
  State().ClipWithRun(*run, DeviceReach());
}

}  // namespace olm
