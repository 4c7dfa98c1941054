// Every run is one block:
//
//   offset  size  content
//        0     4  0; 1 for a coverage run made of one rectangle
//        4     4  kind: 0 bitmap, 2 spans, 3 coverage
//        8     8  left, top, right, bottom
//       16     4  size of the block in bytes
//
// Bitmap:
//       20     4  bytes of a row: whole 32-bit words
//       24        the rows, the leftmost pixel in the highest bit of a byte
//
// Spans; a plain rectangle ends at 20:
//       20     2  the most spans of any row
//       22        for each row their count and that many pairs (start, end), 16 bits each
//
// Coverage:
//       20     4  0
//       24     8  0; rows never go on elsewhere
//       32        for each row a count of entries, 16 bits, and the entries: column (16 bits),
//                 coverage at it, coverage after it (8 bits each). A count of -2 and a number stand
//                 before a row that is the same that many times.

#include "run.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "olm_errors.h"

namespace olm {
namespace {

constexpr size_t kSpanRows = 22, kBitmapRows = 24, kCoverageRows = 32;
// Negative, so that it cannot be taken for a count of entries.
constexpr int16_t kRepeat = -2;

// ---- Blocks ----

// The header that lies before each run in memory.
struct alignas(8) Block {
  size_t size;  // without this header
};
// The link lies over the first bytes of the released run, so a waiting block needs no extra
// memory.
struct KeptBlock : Block {
  KeptBlock* next;
};

// A free list: blocks of one size that wait for their next use.
struct BlockList {
  size_t size;
  KeptBlock* first = nullptr;
};
// In bytes, for both lists together and without the headers.
constexpr size_t kMostKept = 0x20000;
constinit size_t mostKept = kMostKept;  // 0 while the library is down: the binder may go too
// AllocRunBlock tries the lists in this order and takes the first that fits, so the smaller size
// must come first.
constinit BlockList smallBlocks{Run::kHeaderSize}, workingBlocks{512};
constinit size_t keptBytes = 0;

// Returns memory with undefined contents. Requests up to 512 bytes are rounded up to the size of a
// list, even when the block is newly allocated, so that ReleaseRun can keep it later: 100 bytes
// become 512, while 600 stay 600.
Run* AllocRunBlock(size_t size) {
  for (BlockList* list : {&smallBlocks, &workingBlocks}) {
    if (size > list->size) continue;
    size = list->size;
    if (KeptBlock* block = list->first) {
      list->first = block->next;
      keptBytes -= size;
      // The cast to Block matters: one step from a KeptBlock would also skip the link and miss the
      // start of the run.
      return reinterpret_cast<Run*>(static_cast<Block*>(block) + 1);
    }
    // Going on after an empty list would spend 512 bytes on a mere header.
    break;
  }
  Block* block = new (Allocate(sizeof(Block) + size)) Block{size};
  return reinterpret_cast<Run*>(block + 1);
}

// The room in the block, which can be larger than the run's byteSize.
size_t Capacity(const Run* run) { return (reinterpret_cast<const Block*>(run) - 1)->size; }

const int16_t* RowsAt(const Run& run, size_t offset) {
  return reinterpret_cast<const int16_t*>(run.Bytes() + offset);
}

}  // namespace

// Accepts null. A block is kept only if its size is exactly that of a list and the limit leaves
// room for it; others are freed at once.
void ReleaseRun(Run* run) noexcept {
  if (!run) return;
  Block* block = reinterpret_cast<Block*>(run) - 1;
  const size_t size = block->size;
  for (BlockList* list : {&smallBlocks, &workingBlocks}) {
    if (size != list->size || keptBytes + size > mostKept) continue;
    list->first = new (block) KeptBlock{{size}, list->first};
    keptBytes += size;
    return;
  }
  Free(block);
}

// Frees the larger blocks first, which reaches the limit in fewer steps. With three blocks of 512
// bytes and two of 20 and a limit of 1000, 1576 falls to 1064 and then 552, and both small ones
// stay.
void TrimRunBlocks(size_t limit) {
  for (BlockList* list : {&workingBlocks, &smallBlocks}) {
    while (list->first && keptBytes > limit) {
      KeptBlock* block = list->first;
      list->first = block->next;
      keptBytes -= list->size;
      Free(block);
    }
  }
}

constinit OLMRunBaseTerminator runBaseTerminator;

bool OLMRunBaseTerminator::Initialize() {
  // Allows keeping blocks again after a Terminate.
  mostKept = kMostKept;
  return true;
}
void OLMRunBaseTerminator::Terminate() {
  // Set before trimming and left at 0, so that runs released later are freed rather than put back
  // on a list.
  mostKept = 0;
  TrimRunBlocks(0);
}
// Forgets the kept blocks without reading or freeing them, unlike Terminate. The count must go
// back to 0 with the lists.
void OLMRunBaseTerminator::Unload() {
  smallBlocks.first = workingBlocks.first = nullptr;
  keptBytes = 0;
}

// Fills in the header; the rows are left undefined for the caller to write. The size is stored in
// 32 bits, so larger ones are refused.
RunRef NewRun(RunKind kind, const Rect16& bounds, size_t byteSize) {
  if (byteSize > UINT32_MAX) throw std::bad_alloc();
  Run* run = AllocRunBlock(byteSize);
  *run = {0, kind, bounds, static_cast<uint32_t>(byteSize)};
  // Clears the two fields between the header and the rows, so a coverage run needs at least 32
  // bytes.
  if (kind == RunKind::Coverage) std::memset(run->Bytes() + Run::kHeaderSize, 0, 12);
  return RunRef(run);
}

RunRef NewRectRun(const Rect16& bounds) { return NewRun(RunKind::Spans, bounds, Run::kHeaderSize); }

RunRef NewBitmapRun(const Rect16& bounds) {
  // Rounds up to whole words: 32 pixels take 4 bytes, 33 take 8.
  const size_t rowBytes = static_cast<size_t>((bounds.right - bounds.left + 31) >> 5) * 4;
  const size_t height = static_cast<size_t>(bounds.bottom - bounds.top);
  RunRef run = NewRun(RunKind::Bitmap, bounds, kBitmapRows + height * rowBytes);
  // This clears the field for the row size too, so that is written afterwards.
  std::memset(run->Bytes() + Run::kHeaderSize, 0, run->byteSize - Run::kHeaderSize);
  const auto stored = static_cast<uint32_t>(rowBytes);
  std::memcpy(run->Bytes() + Run::kHeaderSize, &stored, sizeof stored);
  return run;
}

RunRef NewEmptyRun() { return NewRectRun({-32767, -32767, -32767, -32767}); }

// Allocates for the bytes in use, not for the capacity: a rectangle left in a working block is
// copied into a small one.
RunRef CopyRun(const Run& run) {
  RunRef copy(AllocRunBlock(run.byteSize));
  std::memcpy(copy.get(), &run, run.byteSize);
  return copy;
}

// ---- Reading ----

bool Run::IsEmpty() const {
  if (bounds.left >= bounds.right) return true;
  // Spans and coverage with a width count as filled, since their builders return NewEmptyRun when
  // there is nothing to show. A bitmap must be searched, including the bits past its right edge,
  // which therefore have to be 0.
  if (kind != RunKind::Bitmap) return false;
  return std::all_of(Bytes() + kBitmapRows, Bytes() + byteSize,
                     [](std::byte bits) { return bits == std::byte{0}; });
}

// The result points into the run and lasts no longer than it.
BitmapRows GetBitmapRows(const Run& run) {
  uint32_t rowBytes;
  std::memcpy(&rowBytes, run.Bytes() + Run::kHeaderSize, sizeof rowBytes);
  return {reinterpret_cast<const uint8_t*>(run.Bytes() + kBitmapRows), rowBytes};
}

// Rows differ in length, so a row is reached by stepping over those before it. With the top at 10,
// row 12 takes two steps; row 7 starts at 7, and Next returns nothing three times before the first
// record is read.
SpanRows::SpanRows(const Run& run, int row)
    : record_(run.IsRect() ? nullptr : RowsAt(run, kSpanRows)),
      rect_{run.bounds.left, run.bounds.right},
      row_(std::min<int>(row, run.bounds.top)),
      top_(run.bounds.top),
      bottom_(run.bounds.bottom) {
  while (row_ < row) Next();
}

std::span<const RunSpan> SpanRows::Next() {
  const int row = row_++;
  if (row < top_ || row >= bottom_) return {};
  // Points into this object, so the span must not outlive it.
  if (!record_) return {&rect_, 1};
  const int16_t count = *record_;
  const std::span spans(reinterpret_cast<const RunSpan*>(record_ + 1), static_cast<size_t>(count));
  // Two spans take five numbers: the count and two pairs.
  record_ += 1 + 2 * count;
  return spans;
}

// Of the rows above the run and the rows to skip, at most one number is positive. Past the bottom,
// Next returns empty rows.
RunRowIterator::RunRowIterator(const Run& run, int row)
    : record_(RowsAt(run, kCoverageRows)),
      above_(std::max(run.bounds.top - row, 0)),
      remaining_(run.bounds.bottom - run.bounds.top) {
  for (int skip = row - run.bounds.top; skip > 0 && remaining_ > 0; --skip) Next();
}

std::span<const CoverageEntry> RunRowIterator::Next() {
  if (above_ > 0) {
    --above_;
    return {};
  }
  if (remaining_ <= 0) return {};
  --remaining_;
  if (repeat_ > 0) {
    --repeat_;
  } else {
    if (*record_ == kRepeat) {
      // One less, because the current call already returns the first of these rows. The following
      // calls return the same entries without reading a record.
      repeat_ = record_[1] - 1;
      record_ += 2;
    }
    const int16_t count = *record_;
    entries_ = {reinterpret_cast<const CoverageEntry*>(record_ + 1), static_cast<size_t>(count)};
    record_ += 1 + 2 * count;
  }
  return entries_;
}

// Writes only from the first entry to the last, so the caller must have set the other columns.
// Entries at 2 (100, then 255) and 6 (50, then 0) give 100 at 2, 255 at 3 to 5 and 50 at 6. An
// entry left of `start` still fills the columns between it and the next.
void SpreadCoverage(std::span<const CoverageEntry> entries, int start, int end, uint8_t* coverage) {
  coverage -= start;
  for (size_t i = 0; i < entries.size(); ++i) {
    const CoverageEntry& entry = entries[i];
    if (entry.column >= start && entry.column < end) coverage[entry.column] = entry.at;
    const int from = std::max<int>(entry.column + 1, start);
    // No column is filled after the last entry, whatever its second value.
    const int to = i + 1 < entries.size() ? std::min<int>(entries[i + 1].column, end) : from;
    if (from < to) std::memset(coverage + from, entry.after, static_cast<size_t>(to - from));
  }
}

// ---- Moving ----

bool RunTranslate(Run& run, int dx, int dy) {
  if (run.IsEmpty()) return true;
  constexpr int kFarthest = 65535;
  // No run can move further within 16 bits, and the sums below stay well within an int.
  if (std::min(dx, dy) < -kFarthest || std::max(dx, dy) > kFarthest) return false;
  const Rect16& from = run.bounds;
  const Rect32 to{from.left + dx, from.top + dy, from.right + dx, from.bottom + dy};
  // All edges are checked before anything is written, so a refused move leaves the run as it was.
  if (to.left < -32768 || to.top < -32768 || to.right > 32767 || to.bottom > 32767) return false;
  run.bounds = {static_cast<int16_t>(to.left), static_cast<int16_t>(to.top),
                static_cast<int16_t>(to.right), static_cast<int16_t>(to.bottom)};
  // Bitmap rows are relative to the bounds, and rows are stored without their number. Only a move
  // sideways changes spans and coverage, which hold absolute columns.
  if (dx == 0 || run.kind == RunKind::Bitmap || run.IsRect()) return true;

  const auto move = [dx](int16_t& column) { column = static_cast<int16_t>(column + dx); };
  const bool isCoverage = run.kind == RunKind::Coverage;
  auto* next = reinterpret_cast<int16_t*>(run.Bytes() + (isCoverage ? kCoverageRows : kSpanRows));
  const auto* end = reinterpret_cast<const int16_t*>(run.Bytes() + run.byteSize);
  while (next < end) {
    int count = *next++;
    if (count == kRepeat) {
      // Skips the number of repeats; the row itself is stored once and so moved once.
      ++next;
      continue;
    }
    for (; count > 0; --count, next += 2) {
      move(next[0]);
      // In a coverage entry, the second 16 bits are its two coverage values, not a column.
      if (!isCoverage) move(next[1]);
    }
  }
  return true;
}

// ---- Building ----

GrowingRun::GrowingRun(RunKind kind, size_t header, int top)
    : run_(NewRun(kind, {}, 512)),
      capacity_(Capacity(run_.get())),
      size_(header),
      top_(top),
      bottom_(top) {}

// At least doubles the room, so that adding many rows copies each byte only a few times. Pointers
// into the old block are no longer valid afterwards, which is why AddRow fetches them after
// Reserve.
void GrowingRun::Grow(size_t more) {
  capacity_ = std::max(size_ + more, 2 * capacity_);
  RunRef larger = NewRun(run_->kind, {}, capacity_);
  std::memcpy(larger.get(), run_.get(), size_);
  run_ = std::move(larger);
}

// Hands the run over, so the builder cannot be used again. Until here, the bounds and byteSize in
// the header are not those of the finished run.
RunRef GrowingRun::Finish(int left, int right) {
  run_->bounds = {static_cast<int16_t>(left), static_cast<int16_t>(top_),
                  static_cast<int16_t>(right), static_cast<int16_t>(bottom_)};
  run_->byteSize = static_cast<uint32_t>(size_);
  return std::move(run_);
}

SpanRunBuilder::SpanRunBuilder(int top) : GrowingRun(RunKind::Spans, kSpanRows, top) {}

void SpanRunBuilder::AddRow(std::span<const RunSpan> spans) {
  Reserve(2 + spans.size_bytes());
  const auto count = static_cast<int16_t>(spans.size());
  std::byte* record = run_->Bytes() + size_;
  std::memcpy(record, &count, 2);
  std::ranges::copy(spans, reinterpret_cast<RunSpan*>(record + 2));
  size_ += 2 + spans.size_bytes();
  mostSpans_ = std::max(mostSpans_, count);
  // The first row sets the span that all later rows must equal for the run to stay a rectangle.
  if (bottom_++ == top_ && count == 1) first_ = spans[0];
  isRect_ = isRect_ && count == 1 && spans[0] == first_;
}

RunRef SpanRunBuilder::Finish(int left, int right) {
  if (mostSpans_ == 0) return NewEmptyRun();
  if (isRect_) {
    // Drops the rows: a rectangle is told by its bounds alone, so they come from the span and not
    // from the arguments.
    size_ = Run::kHeaderSize;
    return GrowingRun::Finish(first_.start, first_.end);
  }
  std::memcpy(run_->Bytes() + Run::kHeaderSize, &mostSpans_, 2);
  return GrowingRun::Finish(left, right);
}

namespace {

size_t RowBytes(size_t entries) { return 2 + entries * sizeof(CoverageEntry); }

std::span<const CoverageEntry> EntriesOf(const int16_t* record) {
  return {reinterpret_cast<const CoverageEntry*>(record + 1), static_cast<size_t>(*record)};
}

// Most rows differ in the first entry, which memcmp would take longer to find.
bool AreSame(std::span<const CoverageEntry> a, std::span<const CoverageEntry> b) {
  if (a.size() != b.size()) return false;
  for (size_t i = 0; i < a.size(); ++i)
    if (std::bit_cast<uint32_t>(a[i]) != std::bit_cast<uint32_t>(b[i])) return false;
  return true;
}

}  // namespace

CoverageRunBuilder::CoverageRunBuilder(int top)
    : GrowingRun(RunKind::Coverage, kCoverageRows, top) {}

// Adds `rows` equal rows. A row equal to the last one only raises the number before that record.
void CoverageRunBuilder::AddRow(std::span<const CoverageEntry> entries, int rows) {
  // Empty rows at the start only move the top down. Offset 0 means that no record exists yet.
  if (entries.empty() && lastRecord_ == 0) {
    top_ = bottom_ += rows;
    return;
  }
  // Four bytes more than the row, for the mark that may be put before it.
  Reserve(RowBytes(entries.size()) + 4);
  bottom_ += rows;
  std::byte* bytes = run_->Bytes();
  auto* last = reinterpret_cast<int16_t*>(bytes + lastRecord_);
  // The number must fit into 16 signed bits; beyond that, a new record with the same entries
  // begins.
  const bool repeats =
      repeats_ > 0 && repeats_ + rows <= 32767 && AreSame(entries, EntriesOf(last));
  if (!repeats) {
    lastRecord_ = size_;
    repeats_ = 0;
    last = reinterpret_cast<int16_t*>(bytes + size_);
    *last = static_cast<int16_t>(entries.size());
    // The caller may have put the entries right where they belong; then there is nothing to copy.
    if (auto* to = reinterpret_cast<CoverageEntry*>(last + 1); to != entries.data())
      std::ranges::copy(entries, to);
    size_ += RowBytes(entries.size());
    if (!entries.empty()) {
      left_ = std::min<int>(left_, entries.front().column);
      // The last entry's column counts only if it has coverage: at column 6, a value of 50 gives
      // the right edge 7, and 0 gives 6.
      right_ = std::max<int>(right_, entries.back().column + (entries.back().at > 0));
    }
  }
  // Happens once for each record, when it first stands for more than one row. The record moves on
  // by 4 bytes, and lastRecord_ follows, so that it still points to the count of entries.
  if (repeats_ <= 1 && repeats_ + rows > 1) {  // make room for the mark
    std::memmove(last + 2, last, size_ - lastRecord_);
    *last = kRepeat;
    last += 2;
    lastRecord_ += 4;
    size_ += 4;
  }
  repeats_ += rows;
  if (repeats_ > 1) last[-1] = static_cast<int16_t>(repeats_);
  if (!entries.empty()) {
    // Remembers the end of the last row with entries, so that Finish can cut off empty rows at the
    // bottom while those in between stay.
    usedSize_ = size_;
    usedBottom_ = bottom_;
  }
}

RunRef CoverageRunBuilder::Finish() {
  if (left_ >= right_) return NewEmptyRun();
  size_ = usedSize_;
  bottom_ = usedBottom_;
  return GrowingRun::Finish(left_, right_);
}

}  // namespace olm
