// RunBuffer: owns or borrows a run while it is built, clipped and painted.
#pragma once

#include <memory>

#include "matrix.h"
#include "olm_memory.h"
#include "path.h"
#include "run.h"

namespace olm {

enum class FillRule : uint8_t {
  EvenOdd,
  NonZero,
  Outline,  // only the pixels that the segments pass through
};

// Whether a clip limits the columns of a path's run. The rows are always limited.
enum class Columns : uint8_t {
  All,      // the run has whole rows: what clients see
  Clipped,  // only what lies in the clip: what painting needs
};

// Scratch memory of scan conversion, kept between calls to avoid allocations.
class ScanScratch {
 public:
  ScanScratch();
  ~ScanScratch();

  struct Room;
  Room& Get();  // made when first needed
  // To be called once for each drawing. Frees the memory that a huge path took, once the later paths have long needed
  // far less. Returns true when it did, so that the caller can free other caches, too.
  bool GiveBack();
  // Uses the scratch memory of `other` from now on, so that a short-lived port needn't allocate its
  // own.
  void ShareWith(ScanScratch& other);

 private:
  std::shared_ptr<Room> room_;
};

// Owns a run, or borrows one, which it never writes.
class RunBuffer {
 public:
  RunBuffer() = default;
  explicit RunBuffer(RunRef run) : own_(std::move(run)) {}
  // The pixels that a rectangle touches under a matrix.
  RunBuffer(const RectF& rect, const FloatMatrix& matrix);
  // Borrows the run. The lender must outlive this buffer or let it take another run first.
  explicit RunBuffer(const RunBuffer& lender) : borrowed_(lender.get()) {}
  RunBuffer(RunBuffer&&) = default;
  RunBuffer& operator=(RunBuffer&&) = default;

  const Run* get() const { return own_ ? own_.get() : borrowed_; }
  explicit operator bool() const { return get(); }

  void SetCopy(const Run& run);
  void Reset(RunRef run = {});

  // The run of a path: plain spans, or with anti-aliasing coverage in 17 steps. The buffer is left
  // empty when it fails.
  void SetFromPath(const DevicePath& path, FillRule rule, const Rect16& clip, ScanScratch& scratch,
                   bool antiAlias, Columns columns = Columns::All);

  void Intersect(const Run& run);

 private:
  RunRef own_;
  const Run* borrowed_ = nullptr;
};

// The pixels that RunBuffer gives a rectangle between two corners on the device, when they are a
// rectangle wholly covered. False where the path must be scanned.
bool FindWholePixels(FloatPoint corner, FloatPoint opposite, bool antiAlias, Rect16& pixels);

// A coverage run of a mask of bytes, one for every pixel of the bounds, rows without padding.
RunRef CoverageMaskToRun(const uint8_t* mask, const Rect16& bounds);

}  // namespace olm
