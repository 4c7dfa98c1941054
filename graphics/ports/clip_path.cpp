#include "clip_path.h"

namespace olm {

// All of a stroke's outline is made: what is left out of it moves the rest by a trifle.
void ClipPath::Shape::ToRun(RunBuffer& run, const DevicePath& path, const Rect16& clip,
                            ScanScratch& scratch, Columns columns) const {
  if (!stroke) return run.SetFromPath(path, rule, clip, scratch, options.antiAlias, columns);
  const StrokeParams::Shape outline = stroke->GetShape(path, kWholeRange, options);
  run.SetFromPath(outline.path, outline.rule, clip, scratch, options.antiAlias, columns);
}

ClipPath::ClipPath(std::shared_ptr<ClipPath> outer, DevicePath& path, const Shape& shape)
    : outer_(std::move(outer)), shape_(shape) {
  path_.emplace(path, DevicePath::Share::Nothing);
  if (shape.stroke) shape_.stroke = &stroke_.emplace(*shape.stroke);
}

// One after the other: each would otherwise end the next from within, as deep as clips are nested.
ClipPath::~ClipPath() {
  while (outer_ && outer_.use_count() == 1) outer_ = std::move(outer_->outer_);
}

const Run& ClipPath::Whole(ScanScratch& scratch) {
  Vector<ClipPath*> unmade;
  for (ClipPath* clip = this; !clip->whole_; clip = clip->outer_.get()) unmade.push_back(clip);
  for (; !unmade.empty(); unmade.pop_back()) unmade.back()->Make(scratch);
  return *whole_.get();
}

void ClipPath::Make(ScanScratch& scratch) {
  const Run& outer = *outer_->whole_.get();
  RunBuffer run;
  shape_.ToRun(run, *path_, outer.bounds, scratch, Columns::All);
  whole_.Reset(RunIntersect(outer, *run.get()));
  outer_ = nullptr;
  path_.reset();
}

}  // namespace olm
