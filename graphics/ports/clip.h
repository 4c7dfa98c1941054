// The clip of a graphics state: everything, a run, or what a path leaves of another clip; in a
// transparency group also what the clip around it touches.
//
// Many clips are far larger than what is painted under them, most of all when somebody zooms into a
// drawing. So a path is kept as it is until something is painted, and then only that part of the clip
// is made which the paint or the devices need. Clients that ask for the clip get all of it.
#pragma once

#include <memory>
#include <optional>

#include "path.h"
#include "raster_paint.h"
#include "run_buffer.h"
#include "stroke.h"

namespace olm {

// The run of a clip, complete only within Reach().
class ClipPart {
 public:
  ClipPart(RunRef run, const Rect16& reach) : reach_(reach), run_(std::move(run)) {}
  const Rect16& Reach() const { return reach_; }
  const Run& GetRun() const { return *run_; }
  const IRasterPaint& Paint();  // with an index of the rows, once for all states
  RunRef Intersect(const Run& run);
  // Whether the clip lets a pixel of a shape in `area` through. The bounds of the two may meet where their pixels
  // don't.
  bool Shows(const Run& shape, const Rect16& area);
  // All pixels that a part with soft edges touches, without the soft edges. Made once for all
  // groups under it.
  const std::shared_ptr<ClipPart>& Hardened();

 private:
  std::shared_ptr<ClipPart> hardened_;
  Rect16 reach_;
  RunRef run_;
  IRasterPaint paint_;  // empty until it is asked for
};

class Clip {
 public:
  // How a path becomes a run.
  struct Shape {
    FillRule rule;
    const StrokeParams* stroke;  // null: the path is filled
    StrokeOptions options;
  };

  explicit Clip(RunRef whole);
  // The part of the outer clip inside a path, which touches nothing beyond `touched`. The clip keeps the path and the
  // outer clip, so the chain of clips must not become too long.
  Clip(std::shared_ptr<Clip> outer, DevicePath& path, const Shape& shape, const Rect16& touched);
  // All pixels that the outer clip touches, without its soft edges.
  explicit Clip(std::shared_ptr<Clip> outer);
  ~Clip();

  int Depth() const { return depth_; }  // how many clips it keeps
  // Nothing shows beyond these bounds. They are known before any part of the clip is made.
  const Rect16& Bounds() const { return bounds_; }

  const std::shared_ptr<ClipPart>& Whole(ScanScratch& scratch);
  // A part that holds the area, which lies within the devices, or else the whole clip.
  const std::shared_ptr<ClipPart>& Within(const Rect16& area, const Rect16& devices,
                                          ScanScratch& scratch);

 private:
  std::shared_ptr<ClipPart> Make(const std::shared_ptr<ClipPart>& outer, const Rect16& reach,
                                 Columns columns, ScanScratch& scratch) const;

  std::shared_ptr<ClipPart> whole_, part_;  // null until they are asked for
  // The sources of the clip, kept until `whole_` is made:
  std::shared_ptr<Clip> outer_;
  std::optional<DevicePath> path_;  // none: it only hardens the outer one's edges
  std::optional<StrokeParams> stroke_;
  Shape shape_{};
  Rect16 bounds_;
  int depth_ = 0;
};

}  // namespace olm
