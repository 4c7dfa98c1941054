/*
 * Turns the spans of a shape, given in quarter rows, into rows of coverage entries, where a pixel
 * has 4 by 4 subsamples. AddRow stores spans until a pixel row is full and EndPixelRow puts it.
 * AddPixelRows takes up to four pixel rows straight from the edges and returns how many it did, so
 * that the rest can go through AddRow. Rows must come from top to bottom, since row_ only moves
 * on. Finish comes last and gives a rectangle if the spans never differed.
 */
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
  // All 16 would give 256, so one is taken off there: 8 samples give 128, and 16 give 255.
  return static_cast<uint8_t>(16 * samples - (samples >> 4));
}

// Writes the entries of one span after the other.
struct SpanWriter {
  CoverageEntry* next;
  int offset;
  int free = INT_MIN;  // the first column that the spans so far leave alone

  // False when the span begins before that.
  bool Put(const FourSpans& spans, int i);

 private:
  // What was put last may have said what follows it, where now something else does.
  void Begin(int column) {
    if (next[-1].column == column - offset) --next;
  }
  // An entry tells its own column and what follows up to the next entry, so one is enough for two
  // columns or a long stretch.
  void Put(int column, int samples, int samplesAfter) {
    *next++ = {static_cast<int16_t>(column - offset), Coverage(samples), Coverage(samplesAfter)};
  }
  [[gnu::noinline]] void PutWide(const FourSpans& spans, int i);
  template <bool kStart>
  void PutSide(const FourSpans& spans, int lane);
  void PutThin(const FourSpans& spans, int i, int first, int last);
};

inline bool SpanWriter::Put(const FourSpans& spans, int i) {
  const int start = 2 * i, end = start + 1;
  const int first = spans.first[start], last = spans.last[end];
  if (first < free) return false;
  if (first == free) Begin(first);
  free = last + 1;
  if (!spans.areNarrow[start]) {
    PutWide(spans, i);
    return true;
  }
  // Without branches, since nobody can foretell which side passes through two columns.
  const auto put = [this](int column, int16_t coverage) {
    // The low half is the column. The two bytes above it are the coverage there and of what
    // follows, so -1 makes both full and 0 makes both empty.
    const uint32_t entry = static_cast<uint32_t>(column - offset) & 0xFFFF;
    *next++ = std::bit_cast<CoverageEntry>(entry | static_cast<uint32_t>(coverage) << 16);
  };
  const int startsEnd = spans.last[start], endsBegin = spans.first[end];
  put(first, spans.coverage[start]);
  put(startsEnd + 1, -1);
  // The entry of full pixels is taken back if the start's own entry says the same already or if
  // the end begins right there. Sides in columns 5 and 9 leave two entries; a start in 5 and 6
  // keeps a third one at 7.
  next -= (first == startsEnd) | (startsEnd + 1 == endsBegin);
  put(endsBegin, spans.coverage[end]);
  put(free, 0);
  next -= endsBegin == last;
  return true;
}

void SpanWriter::PutWide(const FourSpans& spans, int i) {
  const int start = 2 * i, end = start + 1;
  const int startsEnd = spans.last[start], endsBegin = spans.first[end];
  if (startsEnd < endsBegin) {
    PutSide<true>(spans, start);
    // The start may have closed with full pixels in the very column where the end begins. That
    // entry must go, or the column would be there twice.
    if (startsEnd + 1 == endsBegin) Begin(endsBegin);
    PutSide<false>(spans, end);
  } else {
    PutThin(spans, i, spans.first[start], spans.last[end]);
  }
}

// One side of a span that leaves whole pixels between the two.
template <bool kStart>
void SpanWriter::PutSide(const FourSpans& spans, int lane) {
  // Samples are counted to the right of the side. They are inside for a start but outside for an
  // end, hence the complement.
  const auto put = [this](int column, int samples, int samplesAfter) {
    Put(column, kStart ? samples : 16 - samples, kStart ? samplesAfter : 16 - samplesAfter);
  };
  int column = spans.first[lane], right = spans.inFirst[lane], before = 0;
  const int last = spans.last[lane];
  if (column == last) return put(column, right, 16);
  const auto rightUpTo = [&](int end) {
    int samples = 0;
    for (const Lanes& side : spans.quarters) samples += std::max(4 * end + 4 - side[lane], 0);
    return samples;
  };
  while (column + 1 < last) {
    const int further = rightUpTo(column + 1);
    put(column, right - before, further - right);
    before = further;
    column += 2;
    if (column <= last) right = rightUpTo(column);
  }
  if (column < last) {
    // Sides at 1, 3, 5 and 7 have 4 samples on their right in column 0 and 12 in column 1. A start
    // gives 4 and 12, then full pixels from column 2; an end gives 12 and 4, then none.
    put(column, right - before, static_cast<int16_t>(spans.inAll[lane] - right));
    put(last + 1, 16, 16);
  } else {
    put(last, right - before, 16);
  }
}

// A span whose sides meet in a pixel.
void SpanWriter::PutThin(const FourSpans& spans, int i, int first, int last) {
  const auto samples = [&](int column) {
    int sum = 0;
    for (const Lanes& row : spans.quarters) {
      const int left = std::max<int>(row[2 * i], 4 * column);
      sum += std::max(std::min<int>(row[2 * i + 1], 4 * column + 4) - left, 0);
    }
    return sum;
  };
  int column = first;
  for (; column < last; column += 2) Put(column, samples(column), samples(column + 1));
  // After an even number of columns the loop has passed the last one, and an empty entry closes
  // the span. Otherwise the last column is still to be put.
  Put(column, column == last ? samples(column) : 0, 0);
}

// What an edge reaches in four rows of pixels, each a vector with the pairs of its quarter rows.
struct EdgeRows {
  Lanes rows[4];

  // Unless the edge steps down, its extents lie in reverse, so they are read backwards from the
  // present one and their pairs turned round. All 16 quarter rows are read, even if AddPixelRows
  // uses fewer.
  explicit EdgeRows(const ActiveEdge& edge) {
    const bool down = edge.step > 0;
    for (int i = 0; i < 4; ++i) {
      const RowExtent* from = down ? edge.extent + 4 * i : edge.extent - 4 * i - 3;
      __m128i a, b;
      std::memcpy(&a, from, sizeof a);
      std::memcpy(&b, from + 2, sizeof b);
      const __m128i row = _mm_packs_epi32(_mm_srai_epi32(a, 16), _mm_srai_epi32(b, 16));
      rows[i] = Lanes(down ? row : _mm_shuffle_epi32(row, 0x1B));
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
  // The 4 to spare are for PutSpans, which loads four spans at a time and may read past the last.
  // Resizing can move the spans, so next_ is made anew.
  if (used + spans.size() + 4 > room_.spans.size()) {
    room_.spans.resize(2 * (used + spans.size() + 4));
    next_ = room_.spans.data() + used;
  }
  next_ = std::ranges::copy(spans, next_).out;
  counts_[row_ & 3] = spans.size();
  if ((row_++ & 3) == 3) EndPixelRow();
}

// Does whole pixel rows alone: returns 0 in the middle of one or with fewer than four quarter rows
// left. Otherwise row_ ends up behind the pixel rows that went into the run.
int CoverageRows::AddPixelRows(std::span<const ActiveEdge> edges, std::span<const size_t> spanEnds,
                               int left) {
  if (row_ & 3 || left < 4) return 0;
  Vector<FourSpans>& spans = room_.fourSpans;
  spans.clear();
  Lanes before[4], disorder[4] = {}, areNarrow = ~Lanes{};
  std::ranges::fill(before, Lanes{} + SHRT_MIN);
  size_t i = 0;
  for (const size_t end : spanEnds) {
    const EdgeRows first(edges[i]);
    const auto inOrder = [&](const EdgeRows& edge) {
      for (int k = 0; k < 4; ++k) {
        disorder[k] |= edge.rows[k] < before[k];
        before[k] = edge.rows[k];
      }
    };
    inOrder(first);
    EdgeRows most = first;  // a flat edge may reach further than the last one
    while (++i < end) {
      const EdgeRows edge(edges[i]);
      inOrder(edge);
      for (int k = 0; k < 4; ++k) most.rows[k] = Max(most.rows[k], edge.rows[k]);
    }
    __m128i rows[4];
    for (int k = 0; k < 4; ++k) {
      const __m128i start = __m128i(first.rows[k]);
      // Makes each span at least one quarter wide: the start plus one is moved into the end's half
      // of the pair, and the greater of the two wins. A start and an end of 9 become 9 and 10.
      const __m128i afterStart = _mm_add_epi32(_mm_slli_epi32(start, 16), _mm_set1_epi32(0x10000));
      rows[k] = _mm_blend_epi16(__m128i(Max(most.rows[k], Lanes(afterStart))), start, 0x55);
    }
    // Transposes, so that each vector holds the same quarter row of all four pixel rows. Here a
    // FourSpans is one span in four pixel rows, whereas in PutSpans it is four spans in one.
    const __m128i a = _mm_unpacklo_epi32(rows[0], rows[1]),
                  b = _mm_unpacklo_epi32(rows[2], rows[3]);
    const __m128i c = _mm_unpackhi_epi32(rows[0], rows[1]),
                  d = _mm_unpackhi_epi32(rows[2], rows[3]);
    spans.emplace_back(Lanes(_mm_unpacklo_epi64(a, b)), Lanes(_mm_unpackhi_epi64(a, b)),
                       Lanes(_mm_unpacklo_epi64(c, d)), Lanes(_mm_unpackhi_epi64(c, d)));
    areNarrow &= spans.back().areNarrow;
  }
  const int most = std::min(left / 4, 4);
  for (int k = 0; k < most; ++k) {
    // Edges out of order, apart from the lanes in kEnds, stop the work here. The rows before k
    // stay in the run, and this one hasn't been added.
    if (!_mm_testz_si128(__m128i(disorder[k]), __m128i(~kEnds))) return k;
    constexpr size_t kMostOfNarrow = 4;
    CoverageEntry* const entries =
        areNarrow[2 * k] ? run_.NextEntries(kMostOfNarrow * spans.size()) : room_.entries;
    SpanWriter writer{entries, offsetX_};
    for (const FourSpans& four : spans)
      if (!writer.Put(four, k)) return k;
    run_.AddRow({entries, writer.next});
    if (isRect_) {
      const Lanes(&quarters)[4] = spans[0].quarters;
      const RunSpan span{quarters[0][2 * k], quarters[0][2 * k + 1]};
      if (row_ == top_) first_ = span;
      isRect_ = spans.size() == 1 && std::ranges::all_of(quarters, [&](const Lanes& quarter) {
                  return RunSpan{quarter[2 * k], quarter[2 * k + 1]} == first_;
                });
    }
    row_ += 4;
  }
  return most;
}

void CoverageRows::EndPixelRow() {
  const std::span<const RunSpan> spans(room_.spans.data(), next_);
  if (isRect_) {
    // row_ is already past this pixel row. With top_ at 6 and row_ at 8, the pixel row begins at 4
    // but its spans at 6, so a rectangle needs two equal spans.
    const int first = std::max(top_, (row_ - 1) & ~3);
    if (first == top_ && !spans.empty()) first_ = spans[0];
    isRect_ = spans.size() == static_cast<size_t>(row_ - first) &&
              std::ranges::all_of(spans, [&](const RunSpan& span) { return span == first_; });
  }
  // PutSpans may fail halfway, but it adds its row only at the end, so PutChanges can start over
  // in the same entries.
  if (!PutSpans()) PutChanges();
  next_ = room_.spans.data();
  std::ranges::fill(counts_, 0);
}

// Where the four rows have the same spans with slightly different ends, each is put by itself.
// False when a pixel meets two.
bool CoverageRows::PutSpans() {
  const size_t count = counts_[0];
  if (count == 0 || counts_[1] != count || counts_[2] != count || counts_[3] != count) return false;
  SpanWriter writer{room_.entries, offsetX_};
  for (size_t i = 0; i < count; i += 4) {
    const auto quarter = [&](size_t row) {
      Lanes spans;
      std::memcpy(&spans, room_.spans.data() + row * count + i, sizeof spans);
      return spans;
    };
    const FourSpans spans(quarter(0), quarter(1), quarter(2), quarter(3));
    for (size_t k = 0; k < std::min<size_t>(count - i, 4); ++k)
      if (!writer.Put(spans, static_cast<int>(k))) return false;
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
    // The changes add up to 4 samples over two columns. A span from 5 to 10 adds 3 and 1 in
    // columns 1 and 2, then takes 2 each from columns 2 and 3, which sums to 3, 2 and 0.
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
    // Changes and marks are cleared as they are read, since the next row counts on finding zeros
    // everywhere.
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
    // Both sides are in quarters. The right one is rounded up, so that a partly covered column
    // lies within the bounds.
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
    // The second column's entry stands for all up to the last. From 5 to 14, the columns 1, 2 and
    // 3 get widths of 3, 4 and 2.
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
