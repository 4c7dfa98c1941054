// Runs: regions of device pixels, some with a coverage for every pixel.
//
// Everything that is painted or clipped by is a run. Clients copy runs byte for byte and compare
// their sizes, so the bytes are fixed; run.cpp draws them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

#include "olm_memory.h"
#include "rect.h"
#include "zev_client.h"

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
  // Whether the run holds no pixel: it has no width, or is a bitmap without a set bit.
  bool IsEmpty() const;

  const std::byte* Bytes() const { return reinterpret_cast<const std::byte*>(this); }
  std::byte* Bytes() { return reinterpret_cast<std::byte*>(this); }
};
static_assert(sizeof(Run) == Run::kHeaderSize);

// ---- Rows ----

struct RunSpan {
  int16_t start, end;  // end lies outside
  bool operator==(const RunSpan&) const = default;
};
// `at` covers the column itself, `after` those up to the next entry. Before the first entry of a
// row nothing is covered; after its last neither.
struct CoverageEntry {
  int16_t column;
  uint8_t at, after;
  bool operator==(const CoverageEntry&) const = default;
};

// The coverage of the columns from `start` to `end`, which must lie within the entries' columns.
void SpreadCoverage(std::span<const CoverageEntry> entries, int start, int end, uint8_t* coverage);

// The rows of a span list or of a plain rectangle from `row` on, one after the other.
class SpanRows {
 public:
  SpanRows(const Run& run, int row);
  std::span<const RunSpan> Next();  // rows outside the run are empty
  // How many of the following rows are known to equal the last one, and can be skipped.
  int Repeats() const {
    if (row_ <= top_) return top_ - row_;
    return record_ || row_ >= bottom_ ? 0 : bottom_ - row_;
  }
  void Skip(int repeats) { row_ += repeats; }

 private:
  const int16_t* record_;
  RunSpan rect_;
  int row_, top_, bottom_;
};

// The rows of a coverage run from `row` on.
class RunRowIterator {
 public:
  RunRowIterator(const Run& run, int row);
  std::span<const CoverageEntry> Next();                         // rows outside the run are empty
  int Repeats() const { return above_ > 0 ? above_ : repeat_; }  // as in SpanRows
  void Skip(int repeats) {
    if (above_ > 0) {
      above_ -= repeats;
    } else {
      repeat_ -= repeats;
      remaining_ -= repeats;
    }
  }

 private:
  const int16_t* record_;  // the next one
  std::span<const CoverageEntry> entries_;
  int repeat_ = 0;  // how many more rows have the same entries
  int above_, remaining_;
};

struct BitmapRows {
  const uint8_t* bits;  // of the first row; column x is bit 0x80 >> ((x - left) & 7)
  size_t rowBytes;
};
BitmapRows GetBitmapRows(const Run& run);

// ---- Owning ----

// Null is ignored.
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

// A run whose header is set and whose rows are still to be written: byteSize bytes in all.
RunRef NewRun(RunKind kind, const Rect16& bounds, size_t byteSize);
RunRef NewRectRun(const Rect16& bounds);
inline Run RectRun(const Rect16& bounds) { return {0, RunKind::Spans, bounds, Run::kHeaderSize}; }
RunRef NewBitmapRun(const Rect16& bounds);  // no bit is set
RunRef NewEmptyRun();                       // a rectangle far outside
RunRef CopyRun(const Run& run);

// A run that grows while its rows are written.
class GrowingRun {
 protected:
  GrowingRun(RunKind kind, size_t header, int top);
  void Reserve(size_t more) {
    if (size_ + more > capacity_) Grow(more);
  }
  RunRef Finish(int left, int right);

  RunRef run_;
  size_t capacity_, size_;
  int top_, bottom_;

 private:
  void Grow(size_t more);
};

// Builds a span list from its top row down.
class SpanRunBuilder : GrowingRun {
 public:
  explicit SpanRunBuilder(int top);

  // Spans must be in ascending order, with a gap between any two.
  void AddRow(std::span<const RunSpan> spans);

  // The run, with its bounds from left to right. When each row has the same single span it is a
  // rectangle. The builder is spent.
  RunRef Finish(int left, int right);

 private:
  int16_t mostSpans_ = 0;
  bool isRect_ = true;  // so far
  RunSpan first_{};
};

// Builds a coverage run from its top row down.
class CoverageRunBuilder : GrowingRun {
 public:
  explicit CoverageRunBuilder(int top);

  // Entries in ascending order; the last must cover nothing after its column. Rows that are the
  // same are stored once; empty ones at the top and the bottom are left out.
  void AddRow(std::span<const CoverageEntry> entries, int rows = 1);
  // Room in the run itself for the entries of the next row, which AddRow then need not copy.
  CoverageEntry* NextEntries(size_t most) {
    Reserve(sizeof(int16_t) + (most + 1) * sizeof(CoverageEntry));
    return reinterpret_cast<CoverageEntry*>(run_->Bytes() + size_ + sizeof(int16_t));
  }

  // The run, as wide as its rows. The builder is spent.
  RunRef Finish();

 private:
  size_t lastRecord_ = 0;  // where the last row begins
  int repeats_ = 0;        // how many rows it stands for
  int left_ = 32767, right_ = -32767;
  size_t usedSize_ = 0;  // up to the last row that isn't empty
  int usedBottom_ = 0;
};

// New runs; the operands stay as they are.
RunRef RunIntersect(const Run& a, const Run& b);
RunRef RunUnion(const Run& a, const Run& b);
// Every pixel that a coverage run covers, if only in part.
RunRef RunTouched(const Run& coverage);

// Moves a run in place. False, and nothing moved, when it would leave the 16-bit range.
bool RunTranslate(Run& run, int dx, int dy);

// Every fill allocates and releases runs. Released blocks of the smallest and of the usual working
// size are therefore kept in free lists. TrimRunBlocks frees them until no more than `limit` bytes
// are left there.
void TrimRunBlocks(size_t limit);

// Empties the free lists of run blocks when the library ends; one of its lazy objects.
class OLMRunBaseTerminator : public zev::LazyTerminate {
 public:
  bool Initialize() override;
  void Terminate() override;
  void Unload() override;
};
extern constinit OLMRunBaseTerminator runBaseTerminator;

}  // namespace olm
