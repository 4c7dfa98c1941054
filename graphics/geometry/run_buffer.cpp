/*
 * Turns paths, boxes and coverage masks into runs. SetFromPath picks between a supersampled scan
 * and a plain fixed-point one, and a path too large for the supersampled scan is cut into parts
 * whose runs are united. A buffer either owns its run or borrows a caller's, and replacing the run
 * ends both.
 */
#include "run_buffer.h"

#include "entry_writer.h"
#include "scan_converter.h"

namespace olm {

RunBuffer::RunBuffer(const RectF& rect, const FloatMatrix& matrix) {
  DevicePath path{TransformMatrix(matrix)};
  path.MoveTo(rect.left, rect.top);
  path.LineTo(rect.left, rect.bottom);
  path.LineTo(rect.right, rect.bottom);
  path.LineTo(rect.right, rect.top);
  ScanScratch scratch;
  SetFromPath(path, FillRule::NonZero, kWholeRange, scratch, false);
}

void RunBuffer::SetCopy(const Run& run) { Reset(CopyRun(run)); }

void RunBuffer::Reset(RunRef run) {
  own_ = std::move(run);
  borrowed_ = nullptr;
}

namespace {

void Unite(RunRef& run, RunRef more) {
  if (run && more)
    run = RunUnion(*run, *more);
  else if (more)
    run = std::move(more);
}

// The run of a path too large for 16-bit coordinates, united from its parts. Null when none lies in
// the clip.
RunRef RunOfLargePath(const DevicePath& path, FillRule rule, const Rect16& clip,
                      ScanScratch& scratch) {
  RunRef run, row;  // the parts of one height, side by side
  int16_t top = clip.top;
  for (const Rect16& part : path.GetLargeParts(clip)) {
    // The parts must come grouped by their top, since a new top closes the row collected so far.
    // Before the first row there is nothing to unite, which Unite accepts.
    if (std::exchange(top, part.top) != part.top) Unite(run, std::move(row));
    Unite(row, ScanConvertToRun(SquarePath(path.GetSupersampledPart(part)), rule, scratch,
                                Columns::Clipped));
  }
  Unite(run, std::move(row));
  return run;
}

}  // namespace

void RunBuffer::SetFromPath(const DevicePath& path, FillRule rule, const Rect16& clip,
                            ScanScratch& scratch, bool antiAlias, Columns columns) {
  Reset();
  if (antiAlias) {
    if (const auto quarters = path.GetSupersampledPoints(clip)) {
      Reset(ScanConvertToRun(SquarePath(*quarters), rule, scratch, columns));
      return;
    }
    Rect16 area = clip;
    // Only the rows of the clip bind here: the parts are taken from the full width, so that
    // columns beside the clip stay in the run.
    if (columns == Columns::All) {
      area.left = kWholeRange.left;
      area.right = kWholeRange.right;
    }
    // Null means that no part lies in the clip; the plain scan below then still gives the buffer a
    // run.
    if (RunRef run = RunOfLargePath(path, rule, area, scratch)) {
      Reset(std::move(run));
      return;
    }
  }
  Reset(ScanConvertToRun(SquarePath(path.GetFixedPoints(), clip), rule, scratch, columns));
}

void RunBuffer::Intersect(const Run& run) {
  if (!get()) return;
  RunRef common;
  std::swap(common, own_);  // a failure leaves the buffer empty
  // An owned run lives on in common until the intersection is done; a borrowed one is only read,
  // and the result is owned either way.
  const Run* before = common ? common.get() : std::exchange(borrowed_, nullptr);
  own_ = RunIntersect(*before, run);
}

bool FindWholePixels(FloatPoint corner, FloatPoint opposite, bool antiAlias, Rect16& pixels) {
  FixedPoint a, b;
  if (corner.x == opposite.x || corner.y == opposite.y ||
      !DevFloatToFixedPoint(corner.x, corner.y, a) ||
      !DevFloatToFixedPoint(opposite.x, opposite.y, b) ||
      (antiAlias && (a.x | a.y | b.x | b.y) & (kFixedOne - 1)))
    return false;
  const auto first = [](Fixed v, Fixed w) { return static_cast<int16_t>(std::min(v, w) >> 16); };
  // Rounds up, but to one pixel at least: 0.5 to 10.5 gives 0 to 11, and two values that both
  // become 3 give 3 to 4.
  const auto end = [first](Fixed v, Fixed w) {
    return std::max(static_cast<int16_t>((std::max(v, w) + kFixedOne - 1) >> 16),
                    static_cast<int16_t>(first(v, w) + 1));
  };
  pixels = {first(a.x, b.x), first(a.y, b.y), end(a.x, b.x), end(a.y, b.y)};
  return true;
}

RunRef CoverageMaskToRun(const uint8_t* mask, const Rect16& bounds) {
  CoverageRunBuilder run(bounds.top);
  const int width = bounds.right - bounds.left;
  // One entry more than the width, for the zero that ends each row at the right bound.
  Vector<CoverageEntry> room(static_cast<size_t>(std::max(width, 0)) + 1);
  for (int y = bounds.top; y < bounds.bottom; ++y, mask += width) {
    EntryWriter entries(room.data());
    for (int x = 0; x < width; ++x) entries.Set(bounds.left + x, mask[x]);
    entries.Set(bounds.right, 0);
    run.AddRow(entries.Entries());
  }
  return run.Finish();
}

}  // namespace olm
