#include "coverage_rows.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cstring>

#include "entry_writer.h"

namespace olm {
namespace {

// The coverage of a pixel by how many of its 16 subsamples are inside.
constexpr uint8_t Coverage(int samples) {
  return static_cast<uint8_t>(16 * samples - samples / 16);
}

// A number for each of the four quarter rows of a pixel row.
using Four = int __attribute__((vector_size(16)));

Four Min(Four a, Four b) { return a < b ? a : b; }
Four Max(Four a, Four b) { return a > b ? a : b; }
Four SwapHalves(Four v) { return __builtin_shufflevector(v, v, 2, 3, 0, 1); }
Four SwapPairs(Four v) { return __builtin_shufflevector(v, v, 1, 0, 3, 2); }
int Least(Four v) {
  v = Min(v, SwapHalves(v));
  return Min(v, SwapPairs(v))[0];
}
int Most(Four v) { return -Least(-v); }
int Sum(Four v) {
  v += SwapHalves(v);
  return (v + SwapPairs(v))[0];
}

// Writes the entries of one span after the other.
struct SpanWriter {
  CoverageEntry* next;
  int offset;
  int free = INT_MIN;  // the first column that the spans so far leave alone

  // False when the span begins before that.
  bool Put(Four starts, Four ends);

 private:
  // What was put last may have said what follows it, where now something else does.
  void Begin(int column) {
    if (next[-1].column == column - offset) --next;
  }
  void Put(int column, int samples, int samplesAfter) {
    *next++ = {static_cast<int16_t>(column - offset), Coverage(samples), Coverage(samplesAfter)};
  }
  template <bool kStart>
  void PutSide(Four side, int first, int last);
  void PutThin(Four starts, Four ends, int first, int last);
};

bool SpanWriter::Put(Four starts, Four ends) {
  const int first = Least(starts) >> 2, last = (Most(ends) - 1) >> 2;
  if (first < free) return false;
  if (first == free) Begin(first);
  free = last + 1;
  const int startsEnd = Most(starts) >> 2, endsBegin = std::min(Least(ends) >> 2, last);
  if (startsEnd < endsBegin) {
    PutSide<true>(starts, first, startsEnd);
    if (startsEnd + 1 == endsBegin) Begin(endsBegin);
    PutSide<false>(ends, endsBegin, last);
  } else {
    PutThin(starts, ends, first, last);
  }
  return true;
}

// One side of a span that leaves whole pixels between the two.
template <bool kStart>
void SpanWriter::PutSide(Four side, int first, int last) {
  const auto put = [this](int column, int samples, int samplesAfter) {
    Put(column, kStart ? samples : 16 - samples, kStart ? samplesAfter : 16 - samplesAfter);
  };
  const int all = 16 * (last + 1) - Sum(side);  // samples right of it, up to the last column
  if (first == last) return put(first, all, 16);
  const auto rightUpTo = [side](int column) { return Sum(Max(4 * column + 4 - side, Four{})); };
  int before = 0, column = first;
  for (; column + 1 < last; column += 2) {
    const int right = rightUpTo(column), further = rightUpTo(column + 1);
    put(column, right - before, further - right);
    before = further;
  }
  if (column < last) {
    const int right = rightUpTo(column);
    put(column, right - before, all - right);
    put(last + 1, 16, 16);
  } else {
    put(last, all - before, 16);
  }
}

// A span whose sides meet in a pixel.
void SpanWriter::PutThin(Four starts, Four ends, int first, int last) {
  const auto samples = [&](int column) {
    const Four left = Max(starts, Four{} + 4 * column), right = Min(ends, Four{} + 4 * column + 4);
    return Sum(Max(right - left, Four{}));
  };
  int column = first;
  for (; column < last; column += 2) Put(column, samples(column), samples(column + 1));
  Put(column, column == last ? samples(column) : 0, 0);
}

// The extents of an edge in four rows, the upper first.
struct FourExtents {
  Four min, max;

  explicit FourExtents(const ActiveEdge& edge) {
    Four a, b;
    const RowExtent* first = edge.step > 0 ? edge.extent : edge.extent - 3;
    std::memcpy(&a, first, sizeof a);
    std::memcpy(&b, first + 2, sizeof b);
    if (edge.step > 0) {
      min = __builtin_shufflevector(a, b, 0, 2, 4, 6);
      max = __builtin_shufflevector(a, b, 1, 3, 5, 7);
    } else {
      min = __builtin_shufflevector(a, b, 6, 4, 2, 0);
      max = __builtin_shufflevector(a, b, 7, 5, 3, 1);
    }
  }
};

}  // namespace

CoverageRows::CoverageRows(Room& room, int top, int offsetX, int offsetY)
    : room_(room),
      offsetX_(offsetX),
      offsetY_(offsetY),
      top_(top),
      row_(top),
      run_((top >> 2) - offsetY) {
  room_.spans.resize(std::max<size_t>(room_.spans.size(), 64));
  next_ = room_.spans.data();
}

void CoverageRows::AddRow(std::span<const RunSpan> spans) {
  const size_t used = static_cast<size_t>(next_ - room_.spans.data());
  if (used + spans.size() + 4 > room_.spans.size()) {
    room_.spans.resize(2 * (used + spans.size() + 4));
    next_ = room_.spans.data() + used;
  }
  next_ = std::ranges::copy(spans, next_).out;
  counts_[row_ & 3] = spans.size();
  if ((row_++ & 3) == 3) EndPixelRow();
}

bool CoverageRows::AddPixelRow(std::span<const ActiveEdge> edges, std::span<const size_t> spanEnds,
                               int left) {
  if (row_ & 3 || left < 4) return false;
  SpanWriter writer{room_.entries, offsetX_};
  size_t i = 0;
  Four before = Four{} + INT_MIN, disorder{}, starts{}, ends{};
  for (const size_t end : spanEnds) {
    const FourExtents first(edges[i]);
    Four most = first.max;  // a flat edge may reach further than the last one
    starts = first.min >> 16;
    disorder |= starts < before;
    before = starts;
    while (++i < end) {
      const FourExtents next(edges[i]);
      most = Max(most, next.max);
      disorder |= (next.min >> 16) < before;
      before = next.min >> 16;
    }
    ends = Max((most + 0xFFFF) >> 16, starts + 1);
    if (!writer.Put(starts, ends)) return false;
  }
  if (Least(disorder)) return false;
  run_.AddRow({room_.entries, writer.next});
  if (isRect_) {
    const RunSpan span{static_cast<int16_t>(starts[0]), static_cast<int16_t>(ends[0])};
    if (row_ == top_) first_ = span;
    isRect_ = spanEnds.size() == 1 && span == first_ && Least(starts) == Most(starts) &&
              Least(ends) == Most(ends);
  }
  row_ += 4;
  return true;
}

void CoverageRows::EndPixelRow() {
  const std::span<const RunSpan> spans(room_.spans.data(), next_);
  if (isRect_) {
    const int first = std::max(top_, (row_ - 1) & ~3);
    if (first == top_ && !spans.empty()) first_ = spans[0];
    isRect_ = spans.size() == static_cast<size_t>(row_ - first) &&
              std::ranges::all_of(spans, [&](const RunSpan& span) { return span == first_; });
  }
  if (!PutSpans()) PutChanges();
  next_ = room_.spans.data();
  std::ranges::fill(counts_, 0);
}

// Where the four rows have the same spans with slightly different ends, each is put by itself.
// False when a pixel meets two.
bool CoverageRows::PutSpans() {
  const size_t count = counts_[0];
  if (count == 0 || counts_[1] != count || counts_[2] != count || counts_[3] != count) return false;
  const RunSpan* a = room_.spans.data();
  SpanWriter writer{room_.entries, offsetX_};
  for (size_t i = 0; i < count; ++i, ++a) {
    const RunSpan &b = a[count], &c = a[2 * count], &d = a[3 * count];
    if (!writer.Put(Four{a->start, b.start, c.start, d.start}, Four{a->end, b.end, c.end, d.end}))
      return false;
  }
  run_.AddRow({room_.entries, writer.next});
  return true;
}

// Any spans: what begins at their starts, less what begins at their ends.
void CoverageRows::PutChanges() {
  EntryWriter entries(room_.entries);
  if (next_ == room_.spans.data()) return run_.AddRow({});
  // Mostly one word is marked again and again.
  int word = ((room_.spans[0].start >> 2) - Room::kFirst) / 64, firstWord = word, lastWord = word;
  uint64_t marks = 0;
  const auto mark = [&](int column) {
    if (column / 64 != word) {
      room_.changed[word] |= std::exchange(marks, 0);
      word = column / 64;
      firstWord = std::min(firstWord, word);
      lastWord = std::max(lastWord, word);
    }
    marks |= uint64_t{1} << column % 64;
  };
  const auto change = [&](int at, int sign) {
    const int column = (at >> 2) - Room::kFirst;
    const int rest = at & 3;
    room_.change[column] = static_cast<int8_t>(room_.change[column] + sign * (4 - rest));
    room_.change[column + 1] = static_cast<int8_t>(room_.change[column + 1] + sign * rest);
    mark(column);
    mark(column + 1);
  };
  for (const RunSpan& span : std::span(room_.spans.data(), next_)) {
    change(span.start, 1);
    change(span.end, -1);
  }
  room_.changed[word] |= marks;

  int samples = 0;
  for (word = firstWord; word <= lastWord; ++word) {
    for (uint64_t& bits = room_.changed[word]; bits != 0; bits &= bits - 1) {
      const int column = word * 64 + std::countr_zero(bits);
      samples += std::exchange(room_.change[column], 0);
      entries.Set(column + Room::kFirst - offsetX_, Coverage(samples));
    }
  }
  run_.AddRow(entries.Entries());
}

RunRef CoverageRows::Finish(int left, int right) {
  const int bottom = row_;
  if (row_ & 3) EndPixelRow();
  if (isRect_) {
    const auto bound = [](int v) { return static_cast<int16_t>(v); };
    return FromRect({first_.start, bound(top_), first_.end, bound(bottom)}, offsetX_, offsetY_);
  }
  RunRef run = run_.Finish();
  if (run->kind == RunKind::Coverage) {
    run->bounds.left = static_cast<int16_t>((left >> 2) - offsetX_);
    run->bounds.right = static_cast<int16_t>(((right + 3) >> 2) - offsetX_);
  }
  return run;
}

RunRef CoverageRows::FromRect(const Rect16& quarters, int offsetX, int offsetY) {
  const auto [left, top, right, bottom] = quarters;
  const auto pixel = [](int quarter, int offset) {
    return static_cast<int16_t>((quarter >> 2) - offset);
  };
  if (((left | top | right | bottom) & 3) == 0) {
    return NewRectRun(
        {pixel(left, offsetX), pixel(top, offsetY), pixel(right, offsetX), pixel(bottom, offsetY)});
  }

  const int firstColumn = left >> 2, lastColumn = (right - 1) >> 2;
  CoverageRunBuilder run((top >> 2) - offsetY);
  const auto addRows = [&](int height, int rows) {
    CoverageEntry room[4];
    EntryWriter entries(room);
    for (const int column : {firstColumn, firstColumn + 1, lastColumn}) {
      const int width = std::min(right - 4 * column, 4) - std::max(left - 4 * column, 0);
      if (column <= lastColumn) entries.Set(column - offsetX, Coverage(height * width));
    }
    entries.Set(lastColumn + 1 - offsetX, 0);
    run.AddRow(entries.Entries(), rows);
  };
  const int firstRow = top >> 2, lastRow = (bottom - 1) >> 2;
  if (firstRow == lastRow) {
    addRows(bottom - top, 1);
  } else {
    addRows(4 * firstRow + 4 - top, 1);
    if (lastRow - firstRow > 1) addRows(4, lastRow - firstRow - 1);
    addRows(bottom - 4 * lastRow, 1);
  }
  RunRef result = run.Finish();
  result->link = 1;
  return result;
}

}  // namespace olm
