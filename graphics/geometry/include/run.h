// Runs: regions of device pixels, some with a coverage for every pixel.
//
// Everything that is painted or clipped by is a run. Clients copy runs byte for byte and compare
// their sizes, so the bytes are fixed; run.cpp draws them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

#include "rect.h"

namespace olm {

enum class RunKind : int32_t {
  Bitmap = 0,    // a bit for every pixel
  Spans = 2,     // a plain rectangle, or a list of spans for every row
  Coverage = 3,  // for every row the columns at which coverage changes
};

// The header of a run; the rest of its bytes follow.
struct Run {
  static constexpr uint32_t kHeaderSize = 20;

  uint32_t link;  // 0; 1 when a coverage run was made of one rectangle
  RunKind kind;
  Rect16 bounds;
  uint32_t byteSize;  // of this block; a plain rectangle has 20

  bool IsRect() const { return kind == RunKind::Spans && byteSize == kHeaderSize; }
  // Nothing inside: no width, or a bitmap without a bit.
  bool IsEmpty() const;

  const std::byte* Bytes() const { return reinterpret_cast<const std::byte*>(this); }
  std::byte* Bytes() { return reinterpret_cast<std::byte*>(this); }
};
static_assert(sizeof(Run) == Run::kHeaderSize);

// ---- Rows ----

struct RunSpan {
  int16_t start, end;  // end lies outside
};
// `at` covers the column itself, `after` those up to the next entry. Before the first entry of a
// row nothing is covered; after its last neither.
struct CoverageEntry {
  int16_t column;
  uint8_t at, after;
};

// The rows of a span list or of a plain rectangle from `row` on, one after the other.
class SpanRows {
 public:
  SpanRows(const Run& run, int row);
  std::span<const RunSpan> Next();  // rows outside the run are empty

 private:
  const int16_t* record_;
  RunSpan rect_;
  int row_, top_, bottom_;
};

// The rows of a coverage run from `row` on.
class RunRowIterator {
 public:
  RunRowIterator(const Run& run, int row);
  std::span<const CoverageEntry> Next();  // rows outside the run are empty
  // How many rows after the last one are the same.
  int RowsToRepeat() const { return repeat_; }

 private:
  const std::byte* block_;
  const int16_t* record_ = nullptr;
  int repeat_ = 0;
  int above_ = 0;  // rows above the run that are still to come
  int remaining_;
};

struct BitmapRows {
  const uint8_t* bits;  // of the first row; column x is bit 0x80 >> ((x - left) & 7)
  size_t rowBytes;
};
BitmapRows GetBitmapRows(const Run& run);

// ---- Owning ----

void ReleaseRun(Run* run) noexcept;

// The owner of a run.
class RunRef {
 public:
  RunRef() = default;
  explicit RunRef(Run* run) : run_(run) {}
  RunRef(RunRef&& other) noexcept : run_(std::exchange(other.run_, nullptr)) {}
  RunRef& operator=(RunRef other) noexcept {
    std::swap(run_, other.run_);
    return *this;
  }
  ~RunRef() { ReleaseRun(run_); }

  Run* get() const { return run_; }
  Run& operator*() const { return *run_; }
  Run* operator->() const { return run_; }
  explicit operator bool() const { return run_; }
  Run* Yield() { return std::exchange(run_, nullptr); }

 private:
  Run* run_ = nullptr;
};

RunRef NewRectRun(const Rect16& bounds);
RunRef CopyRun(const Run& run);
size_t GetRunSize(const Run& run);  // with all of its blocks

// New runs; the operands stay as they are.
RunRef RunIntersect(const Run& a, const Run& b);
RunRef RunUnion(const Run& a, const Run& b);

// Moves a run in place. False, and nothing moved, when it would leave the 16-bit range.
bool RunTranslate(Run& run, int dx, int dy);

// Empties the pool of run blocks down to `limit` bytes.
void TrimRunBlocks(size_t limit);

}  // namespace olm
