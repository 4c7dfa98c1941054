#include "raster_port.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "device_manager.h"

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
  if (composite.empty()) throw OLMInternalException();
  for (const Ref<ImageObj>& image : composite) {
    auto device = New<RasDev>(DeviceKind::LowResMemory, image);
    if (devices_.empty())
      Init(std::move(device));
    else
      AddPageDevice(std::move(device));
  }
}

void RasterPort::Init(Ref<RasDev> device) {
  PushState(std::make_unique<RasterGState>(TransformMatrix(), scratch_));
  State().SetOptions(GetPortOptions());
  usesDeviceManager_ = !device;
  bounds_ = {-32760, -32760, 32760, 32760};
  if (device) {
    bounds_ = device->Bounds();
    AddPageDevice(std::move(device));
  }
}

// The colours of the page's devices are its plates.
void RasterPort::AddPageDevice(Ref<RasDev> device) {
  const Ref<ColorSpace>& space = device->Image()->GetColorSpace();
  if (space->GetFamily() == ColorFamily::Separation)
    DefineSpotColorPlate(space);
  else
    SetProcessColorSpace(space);
  AddDevice(std::move(device));
}

RasterPort::~RasterPort() {
  for (const DeviceEntry& entry : devices_)
    if (entry.device->owner == this) entry.device->owner = nullptr;
  TrimRunBlocks(0x10000);
}

void RasterPort::AddDevice(Ref<RasDev> device) {
  const Rect16& rect = device->Bounds();
  bounds_ = {std::min(bounds_.left, rect.left), std::min(bounds_.top, rect.top),
             std::max(bounds_.right, rect.right), std::max(bounds_.bottom, rect.bottom)};
  device->owner = this;
  devices_.push_back({std::move(device), groupDepth_});
}

bool RasterPort::RemoveDevice(const RasDev* device) {
  const auto found = std::ranges::find_if(
      devices_, [&](const DeviceEntry& entry) { return entry.device.get() == device; });
  if (found == devices_.end()) return false;
  devices_.erase(found);
  return true;
}

// Calls visit(device) for those of a level until it answers true.
template <typename Visit>
bool RasterPort::VisitDevices(int level, Visit visit) {
  if (level == 0 && usesDeviceManager_) {
    const RasDevManager* manager = RasDevManager::Get();
    for (int i = 0; RasDev* device = manager ? manager->NthDevice(i) : nullptr; ++i) {
      device->owner = this;
      if (visit(*device)) return true;
    }
  }
  for (const DeviceEntry& entry : devices_) {
    if (entry.level != level) continue;
    entry.device->owner = this;
    if (visit(*entry.device)) return true;
  }
  return false;
}

RasDev* RasterPort::FindDevice(int index, int level) {
  RasDev* found = nullptr;
  VisitDevices(level, [&](RasDev& device) {
    if (index-- == 0) found = &device;
    return found != nullptr;
  });
  return found;
}

void RasterPort::SetDstProfile(Ref<ColorProfile> profile, int index) {
  RasDev* device = FindDevice(index, groupDepth_);
  if (!device) throw OLMInternalException();
  device->SetProfile(std::move(profile));
}

Ref<ImageObj> RasterPort::GetImage(int index, int level, bool* keepsShape) {
  const RasDev* device = FindDevice(index, level < 0 ? groupDepth_ : level);
  if (!device) return nullptr;
  if (keepsShape) *keepsShape = device->Group().keepsShape;
  return device->Image();
}

Ref<ImageObj> RasterPort::GetImageData(int index, const Rect32& rect) {
  const RasDev* device = FindDevice(index, groupDepth_);
  Rect32 common;
  if (!device || !IntersectRect(device->Image()->Bounds(), rect, common)) return nullptr;
  return device->Image();
}

// ---- State ----

RasterGState& RasterPort::State() const { return static_cast<RasterGState&>(GStatePort::State()); }

// Plates decide what becomes of a colour, and an option says whether "All" has one.
uint32_t RasterPort::PortOptions(int32_t request, uint32_t bits) {
  const uint32_t before = GStatePort::PortOptions(request, bits);
  if (GetPortOptions() != before) colorGeneration_ = NewColorGeneration();
  return before;
}

void RasterPort::DefineSpotColorPlate(Ref<ColorSpace> space) {
  colorGeneration_ = NewColorGeneration();
  GStatePort::DefineSpotColorPlate(std::move(space));
}

void RasterPort::GRestore() {
  colorGeneration_ = NewColorGeneration();
  GStatePort::GRestore();
}

void RasterPort::SetTransfer(Ref<Function> first, Ref<Function> second, Ref<Function> third,
                             Ref<Function> fourth) {
  colorGeneration_ = NewColorGeneration();
  GStatePort::SetTransfer(std::move(first), std::move(second), std::move(third), std::move(fourth));
}

namespace {

bool IsSameColor(const PaintServer* a, const PaintServer* b) {
  if (!a || !b || a->Kind() != PaintKind::Constant || b->Kind() != PaintKind::Constant)
    return false;
  return a == b || static_cast<const ConstantPaintServer*>(a)->SameColor(
                       *static_cast<const ConstantPaintServer*>(b));
}

}  // namespace

// Devices keep the colour they have converted while the generation stays.
void RasterPort::SetColorServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) {
  if (!IsSameColor(paint.get(), State().colorServer.get())) colorGeneration_ = NewColorGeneration();
  GStatePort::SetColorServer(std::move(paint), matrix, flag);
}

void RasterPort::SetXORMode(bool on) { State().xorMode = on; }

void RasterPort::SetHalftoneOrigin(int16_t x, int16_t y) {
  halftoneX_ = x;
  halftoneY_ = y;
}

void RasterPort::SetPatternCache(uint32_t limit, uint32_t second, uint32_t third) {
  patternCache_[0] = limit;
  patternCache_[1] = second;
  patternCache_[2] = third;
}

void RasterPort::SetCursorProc(CursorProc* proc) { cursorProc_ = proc; }

// Groups need devices of their own, which this library doesn't make yet.
void RasterPort::StartTransparencyGroup(const RectF&, Ref<ColorSpace>, uint32_t) {
  throw HVNException("transparency groups can't be painted yet");
}
void RasterPort::EndTransparencyGroup() { throw HVNException("there is no transparency group"); }

// ---- Painting ----

namespace {

// Whatever happens, painting leaves no path.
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
void RasterPort::RunFill(const Run& run) { Paint(&run, FillRule::NonZero, false); }

void RasterPort::FillClip() {
  const Run everything{0, RunKind::Spans, kWholeRange, Run::kHeaderSize};
  Paint(&everything, FillRule::NonZero, false);
}

void RasterPort::Paint(const Run* run, FillRule rule, bool stroke) {
  RasterGState& state = State();
  const PathConsumer consumer(state);
  const Run* clip = state.GetClipRun();
  Rect16 area;
  if (!clip || !IntersectRect(clip->bounds, bounds_, area)) return;
  if (stroke) {
    try {
      run = state.GetStrokeRun(&area, false);
    } catch (const std::bad_alloc&) {
      if (!CanStrokeInPieces(state)) throw;
      return StrokeInPieces(state, area);
    }
  } else if (!run) {
    run = state.GetFillRun(rule, &area, false);
  }
  if (!run || !IntersectRect(run->bounds, area, area)) return;
  const CursorGuard cursor(*this, area);
  PaintRun(state, *run, area);
}

void RasterPort::PaintRun(RasterGState& state, const Run& run, const Rect16& area) {
  const IRasterPaintRun shapePaint(run);
  const IRasterPaint& clipPaint = state.GetClipPaint();
  const PaintState paintState = state.GetPaintState();
  const PaintPort port{.plates = this,
                       .linearization = &linearization,
                       .colorGeneration = colorGeneration_,
                       .currentMatrix = state.Path().Matrix().Get(),
                       .halftoneX = halftoneX_,
                       .halftoneY = halftoneY_};
  VisitDevices(groupDepth_, [&](RasDev& device) {
    Rect16 common;
    if (IntersectRect(device.Bounds(), area, common))
      SetupRasterPaint(device, shapePaint, clipPaint, {}, paintState, port);
    return false;
  });
}

// Hides the client's cursor from the screen while something is painted under it.
RasterPort::CursorGuard::CursorGuard(const RasterPort& port, const Rect16& area)
    : proc_(port.usesDeviceManager_ && port.groupDepth_ == 0 ? port.cursorProc_ : nullptr),
      data_(port.callbackData),
      area_(area) {
  if (proc_) proc_(0, &area_, data_);
}
RasterPort::CursorGuard::~CursorGuard() {
  if (proc_) proc_(1, &area_, data_);
}

// ---- Strokes that are too large for memory ----

// Pieces of an outline may overlap, which only an opaque colour hides.
bool RasterPort::CanStrokeInPieces(const RasterGState& state) {
  return state.colorServer->Kind() == PaintKind::Constant && state.alpha == 1.0f &&
         !state.alphaServer && state.blendMode == 0 && !state.GetPaintState().masks;
}

void RasterPort::StrokeInPieces(RasterGState& state, const Rect16& area) {
  // Paints each piece of the outline when the next begins.
  class StepOutPoints : public OLMFloatPathPointStream {
   public:
    StepOutPoints(RasterPort& port, RasterGState& state, const Rect16& area)
        : port_(port), state_(state), area_(area), piece_(TransformMatrix()) {}

    void PutPoint(const PathPoint& point) override {
      if (point.code == PathCode::Move) PaintPiece();
      piece_.AddPoint(point.x, point.y, point.code, false);
    }

    void PaintPiece() {
      if (!piece_.IsEmpty()) {
        RunBuffer run;
        run.SetFromPath(piece_, FillRule::NonZero, area_, port_.scratch_,
                        state_.GetStrokeOptions().antiAlias);
        port_.PaintRun(state_, *run.get(), area_);
      }
      piece_.NewPath();
    }

   private:
    RasterPort& port_;
    RasterGState& state_;
    const Rect16& area_;
    DevicePath piece_;
  };

  const CursorGuard cursor(*this, area);
  StepOutPoints pieces(*this, state, area);
  state.stroke.StrokePathToSink(state.Path(), area, pieces, state.GetStrokeOptions());
  pieces.PaintPiece();
}

// ---- Clipping ----

void RasterPort::Clip() { State().ClipToRun(FillRule::NonZero, false); }
void RasterPort::EOClip() { State().ClipToRun(FillRule::EvenOdd, false); }

void RasterPort::StrokePathClip() {
  const PathConsumer consumer(State());
  State().ClipToRun(FillRule::NonZero, true);
}

void RasterPort::RunClip(const Run* run) {
  if (!run) throw CZEVError("RunClip called with NULL run", "");
  State().ClipWithRun(*run);
}

// ---- Runs and their bytes ----

const Run* RasterPort::CurrentFillRun(FillRule rule, bool clipped) {
  return State().GetFillRun(rule, nullptr, !clipped);
}
const Run* RasterPort::CurrentFillRun() { return CurrentFillRun(State().LatestFillRule(), true); }
const Run* RasterPort::CurrentStrokeRun(bool clipped) {
  return State().GetStrokeRun(nullptr, !clipped);
}
const Run* RasterPort::CurrentClipRun() { return State().GetClipRun(); }

namespace {

// Clients move what they cached by the matrix's translation.
bool CanBeCached(const BaseGState& state, const Run* run) {
  const FloatMatrix& matrix = state.Path().Matrix().Get();
  return run && std::abs(matrix.tx) <= 16383 && std::abs(matrix.ty) <= 16383;
}

size_t CacheSize(const BaseGState& state, const Run* run) {
  return CanBeCached(state, run) && run->kind != RunKind::Coverage ? run->byteSize : 0;
}

void CopyBytes(size_t size, const Run* run, void* bytes) {
  if (size) std::memcpy(bytes, run, size);
}

}  // namespace

size_t RasterPort::CurrentFillCacheSize(FillRule rule, bool clipped) {
  return CacheSize(State(), CurrentFillRun(rule, clipped));
}
size_t RasterPort::CurrentStrokeCacheSize(bool clipped) {
  return CacheSize(State(), CurrentStrokeRun(clipped));
}
size_t RasterPort::CurrentClipCacheSize() {
  const Run* run = CurrentClipRun();
  return CanBeCached(State(), run) ? run->byteSize : 0;
}
void RasterPort::CurrentFillCache(FillRule rule, bool clipped, void* bytes) {
  CopyBytes(CurrentFillCacheSize(rule, clipped), CurrentFillRun(rule, clipped), bytes);
}
void RasterPort::CurrentStrokeCache(bool clipped, void* bytes) {
  CopyBytes(CurrentStrokeCacheSize(clipped), CurrentStrokeRun(clipped), bytes);
}
void RasterPort::CurrentClipCache(void* bytes) {
  CopyBytes(CurrentClipCacheSize(), CurrentClipRun(), bytes);
}

// ---- Hit tests ----

HitResult RasterPort::InCache(const Rect16& rect, const Run& run) {
  Rect16 common;
  if (!IntersectRect(rect, run.bounds, common)) return HitResult::Outside;
  if (common == run.bounds) return HitResult::Whole;
  return RunIntersect(run, *NewRectRun(rect))->IsEmpty() ? HitResult::Outside : HitResult::Part;
}

// Of the path only what lies in the clip's bounds counts. Most tests miss, and to find that out
// takes no more than the run inside the rectangle.
HitResult RasterPort::HitPath(const Rect16& rect, FillRule rule, bool stroke) {
  RasterGState& state = State();
  const Run* clip = state.GetClipRun();
  Rect16 part;
  if (!clip || !IntersectRect(rect, clip->bounds, part) || state.Misses(part, rule, stroke))
    return HitResult::Outside;
  const Run& run = stroke ? *CurrentStrokeRun(true) : *CurrentFillRun(rule, true);
  if (InCache(part, run) == HitResult::Outside) return HitResult::Outside;
  Rect16 visible, hit;
  IntersectRect(run.bounds, clip->bounds, visible);
  IntersectRect(run.bounds, part, hit);
  return hit == visible ? HitResult::Whole : HitResult::Part;
}

HitResult RasterPort::InFill(const Rect16& rect, FillRule rule) {
  return HitPath(rect, rule, false);
}
HitResult RasterPort::InStroke(const Rect16& rect) {
  return HitPath(rect, FillRule::NonZero, true);
}

ClipResult RasterPort::ClipClass(const RectF& userRect) {
  const auto bound = [](int value) {
    return static_cast<int16_t>(std::clamp(value, -32768, 32767));
  };
  const Rect16 rounded{bound(FloorToInt(userRect.left)), bound(FloorToInt(userRect.top)),
                       bound(CeilToInt(userRect.right)), bound(CeilToInt(userRect.bottom))};
  Rect16 device;
  TransformRect16Outer(rounded, GetMatrix(), device);
  return ClipClassDev(device);
}

ClipResult RasterPort::ClipClassDev(const Rect16& rect) {
  const Run* clip = CurrentClipRun();
  if (!clip) return ClipResult::Partly;
  Rect16 common;
  if (!IntersectRect(rect, clip->bounds, common)) return ClipResult::Outside;
  if (clip->IsRect()) return common == rect ? ClipResult::Inside : ClipResult::Partly;

  const RunRef inside = RunIntersect(*clip, *NewRectRun(rect));
  if (inside->IsEmpty()) return ClipResult::Outside;
  if (inside->kind != RunKind::Spans || inside->bounds.top != rect.top ||
      inside->bounds.bottom != rect.bottom)
    return ClipResult::Partly;
  SpanRows rows(*inside, rect.top);
  for (int y = rect.top; y < rect.bottom; ++y) {
    const std::span<const RunSpan> spans = rows.Next();
    if (spans.size() != 1 || spans[0].start != rect.left || spans[0].end != rect.right)
      return ClipResult::Partly;
  }
  return ClipResult::Inside;
}

}  // namespace olm
