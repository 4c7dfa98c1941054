#include "run_buffer.h"

#include "olm_errors.h"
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

void RunBuffer::Borrow(const RunBuffer& lender) {
  const Run* run = lender.get();
  own_ = {};
  borrowed_ = run;
}

void RunBuffer::SetCopy(const Run& run) { Reset(CopyRun(run)); }

void RunBuffer::Reset(RunRef run) {
  own_ = std::move(run);
  borrowed_ = nullptr;
}

void RunBuffer::SetFromPath(const DevicePath& path, FillRule rule, const Rect16& clip,
                            ScanScratch& scratch, bool antiAlias) {
  Reset();
  if (antiAlias) {
    if (const auto quarters = path.GetSupersampledPoints(clip)) {
      Reset(ScanConvertPath(*quarters, rule, scratch));
      return;
    }
  }
  Reset(ScanConvertPath(path.GetFixedPoints(), rule, clip, scratch));
}

void RunBuffer::Intersect(const Run& run) {
  if (!get()) return;
  RunRef common;
  std::swap(common, own_);  // a failure leaves the buffer empty
  const Run* before = common ? common.get() : std::exchange(borrowed_, nullptr);
  own_ = RunIntersect(*before, run);
}

}  // namespace olm
