// Clipping paths that reach beyond the devices of a port.
//
// Somebody who zooms into a drawing clips by paths a thousand times as large as the window. Painting
// needs no more of such a clip than the devices can show, so only that part is made at once. Clients
// that ask for the whole clip, to keep it or to test points by it, get it made from its paths.
#pragma once

#include <memory>
#include <optional>

#include "path.h"
#include "run_buffer.h"
#include "stroke.h"

namespace olm {

class ClipPath {
 public:
  // How a path becomes a run.
  struct Shape {
    FillRule rule;
    const StrokeParams* stroke;  // null: the path is filled
    StrokeOptions options;

    void ToRun(RunBuffer& run, const DevicePath& path, const Rect16& clip, ScanScratch& scratch,
               Columns columns) const;
  };

  // A clip that is known whole.
  explicit ClipPath(const Run& whole) { whole_.SetCopy(whole); }
  // What a path leaves of another clip.
  ClipPath(std::shared_ptr<ClipPath> outer, DevicePath& path, const Shape& shape);
  ~ClipPath();

  const Run& Whole(ScanScratch& scratch);

 private:
  void Make(ScanScratch& scratch);  // of an outer clip that is made

  RunBuffer whole_;  // empty until it is asked for
  std::shared_ptr<ClipPath> outer_;
  std::optional<DevicePath> path_;
  std::optional<StrokeParams> stroke_;
  Shape shape_{};
};

}  // namespace olm
