#include "clip.h"

namespace olm {
namespace {

std::shared_ptr<ClipPart> NewPart(RunRef run, const Rect16& reach) {
  return std::allocate_shared<ClipPart>(Allocator<ClipPart>(), std::move(run), reach);
}

// Returns the part if it has few rows, else the whole area of the devices.
Rect16 PartOrAll(const Rect32& part, const Rect16& devices) {
  constexpr int kManyTimes = 4;
  Rect16 reach;
  const bool isSmall = (part.bottom - part.top) * kManyTimes < devices.bottom - devices.top;
  return isSmall && IntersectRect(ToRect16(part), devices, reach) ? reach : devices;
}

// The first paint under a clip often is the only one. If it is small, the clip is made a little
// beyond it, for others beside it.
Rect16 FirstReach(const Rect16& area, const Rect16& devices) {
  constexpr int kAround = 32;
  return PartOrAll(
      {area.left - kAround, area.top - kAround, area.right + kAround, area.bottom + kAround},
      devices);
}

// When the first part wasn't enough, whole rows are made, since the next paints often lie beside it, as the words of a
// line do. Their number at least doubles each time: all parts together cost less than the whole clip.
Rect16 NextReach(const Rect16& before, const Rect16& wanted, const Rect16& devices) {
  const Rect16 both = UnionRect(before, wanted);
  const int more = (both.bottom - both.top) / 2 + 1;
  return PartOrAll({devices.left, both.top - more, devices.right, both.bottom + more}, devices);
}

}  // namespace

const IRasterPaint& ClipPart::Paint() {
  if (!paint_) paint_ = IRasterPaint::OfRun(*run_);
  return paint_;
}

RunRef ClipPart::Intersect(const Run& run) {
  RunRowIndex* index = Paint().Server()->GetRunIndex();
  return index ? RunIntersect(*index, run) : RunIntersect(*run_, run);
}

bool ClipPart::Shows(const Run& shape, const Rect16& area) {
  Rect16 common;
  if (shape.IsEmpty() || !IntersectRect(shape.bounds, area, common) ||
      !IntersectRect(run_->bounds, common, common))
    return false;
  if (shape.IsRect() && run_->IsRect()) return true;
  return !Intersect(*RunIntersect(shape, RectRun(common)))->IsEmpty();
}

const std::shared_ptr<ClipPart>& ClipPart::Hardened() {
  if (!hardened_) hardened_ = NewPart(RunTouched(*run_), reach_);
  return hardened_;
}

Clip::Clip(RunRef whole)
    : whole_(NewPart(std::move(whole), kWholeRange)),
      part_(whole_),
      bounds_(whole_->GetRun().bounds) {}

Clip::Clip(std::shared_ptr<Clip> outer, DevicePath& path, const Shape& shape, const Rect16& touched)
    : outer_(std::move(outer)), shape_(shape), depth_(outer_->depth_ + 1) {
  IntersectRect(outer_->bounds_, touched, bounds_);
  path_.emplace(path, DevicePath::Share::Nothing);
  if (shape.stroke) shape_.stroke = &stroke_.emplace(*shape.stroke);
}

Clip::Clip(std::shared_ptr<Clip> outer)
    : outer_(std::move(outer)), bounds_(outer_->bounds_), depth_(outer_->depth_ + 1) {}

// Destroys the chain of outer clips in a loop: recursive destructors could overflow the stack where
// clips are nested deeply.
Clip::~Clip() {
  while (outer_ && outer_.use_count() == 1) outer_ = std::move(outer_->outer_);
}

const std::shared_ptr<ClipPart>& Clip::Whole(ScanScratch& scratch) {
  Vector<Clip*> unmade;
  for (Clip* clip = this; !clip->whole_; clip = clip->outer_.get()) unmade.push_back(clip);
  for (; !unmade.empty(); unmade.pop_back()) {
    Clip& clip = *unmade.back();
    clip.part_ = clip.whole_ = clip.Make(clip.outer_->whole_, kWholeRange, Columns::All, scratch);
    // The whole clip is made: its sources aren't needed any more.
    clip.path_.reset();
    clip.outer_ = nullptr;
    clip.depth_ = 0;
  }
  return whole_;
}

const std::shared_ptr<ClipPart>& Clip::Within(const Rect16& area, const Rect16& devices,
                                              ScanScratch& scratch) {
  const auto holds = [](const Clip& clip, const Rect16& reach) {
    return clip.part_ && Contains(clip.part_->Reach(), reach);
  };
  if (holds(*this, area)) return part_;
  if (!Contains(devices, area)) return part_ = Whole(scratch);
  struct Unmade {
    Clip* clip;
    Rect16 reach;
  };
  Vector<Unmade> unmade;
  Rect16 reach = FirstReach(area, devices);
  for (Clip* clip = this; !holds(*clip, reach); clip = clip->outer_.get()) {
    if (clip->part_) reach = NextReach(clip->part_->Reach(), reach, devices);
    unmade.push_back({clip, reach});
  }
  for (; !unmade.empty(); unmade.pop_back()) {
    const auto [clip, own] = unmade.back();
    clip->part_ = clip->Make(clip->outer_->part_, own, Columns::Clipped, scratch);
  }
  return part_;
}

std::shared_ptr<ClipPart> Clip::Make(const std::shared_ptr<ClipPart>& outer, const Rect16& reach,
                                     Columns columns, ScanScratch& scratch) const {
  const Run& around = outer->GetRun();
  if (!path_) return around.kind == RunKind::Coverage ? outer->Hardened() : outer;
  Rect16 area;
  if (!IntersectRect(around.bounds, reach, area)) return NewPart(NewEmptyRun(), reach);
  RunBuffer run;
  if (shape_.stroke)
    shape_.stroke->StrokeToRun(run, *path_, area, scratch, shape_.options, columns);
  else
    run.SetFromPath(*path_, shape_.rule, area, scratch, shape_.options.antiAlias, columns);
  return NewPart(outer->Intersect(*run.get()), reach);
}

}  // namespace olm
