#include "coverage_rows.h"

#include <algorithm>
#include <bit>

#include "entry_writer.h"

namespace olm {
namespace {

// The coverage of a pixel by the number of its quarters squared that are covered.
constexpr uint8_t Coverage(int samples) {
  return static_cast<uint8_t>(samples == 16 ? 255 : 16 * samples);
}

}  // namespace

CoverageRows::CoverageRows(Changes& changes, int top, int offsetX, int offsetY)
    : changes_(changes),
      offsetX_(offsetX),
      offsetY_(offsetY),
      top_(top),
      row_(top),
      firstWord_(std::size(changes.changed)),
      lastWord_(-1),
      run_((top >> 2) - offsetY) {}

CoverageRows::~CoverageRows() {
  if (firstWord_ <= lastWord_) changes_ = {};  // an exception came between
}

// A span is what begins at its start, less what begins at its end.
void CoverageRows::AddSpan(int start, int end) {
  for (const auto& [at, sign] : {std::pair{start, 1}, {end, -1}}) {
    const int column = (at >> 2) - Changes::kFirst;
    const int rest = at & 3;
    changes_.change[column] = static_cast<int8_t>(changes_.change[column] + sign * (4 - rest));
    changes_.change[column + 1] = static_cast<int8_t>(changes_.change[column + 1] + sign * rest);
    for (const int changed : {column, column + 1})
      changes_.changed[changed / 64] |= uint64_t{1} << changed % 64;
    firstWord_ = std::min(firstWord_, column / 64);
    lastWord_ = std::max(lastWord_, (column + 1) / 64);
  }
}

void CoverageRows::AddRow(std::span<const RunSpan> spans) {
  if (row_ == top_ && spans.size() == 1) first_ = spans[0];
  isRect_ =
      isRect_ && spans.size() == 1 && spans[0].start == first_.start && spans[0].end == first_.end;
  for (const RunSpan& span : spans) AddSpan(span.start, span.end);
  if ((row_++ & 3) == 3) EndPixelRow();
}

void CoverageRows::EndPixelRow() {
  EntryWriter entries(changes_.entries);
  int samples = 0;
  for (int word = firstWord_; word <= lastWord_; ++word) {
    for (uint64_t& bits = changes_.changed[word]; bits != 0; bits &= bits - 1) {
      const int column = word * 64 + std::countr_zero(bits);
      samples += std::exchange(changes_.change[column], 0);
      entries.Set(column + Changes::kFirst - offsetX_, Coverage(samples));
    }
  }
  firstWord_ = std::size(changes_.changed);
  lastWord_ = -1;
  run_.AddRow(entries.Entries());
}

int CoverageRows::AddRowsBetween(const ActiveEdge& left, const ActiveEdge& right, int count) {
  const RowExtent *a = left.extent, *b = right.extent;
  for (int done = 0; done < count;) {
    if ((row_ & 3) == 0 && count - done >= 4 && AddPixelRowBetween(left, a, right, b)) {
      a += 4 * left.step;
      b += 4 * right.step;
      done += 4;
    } else {
      if (b->min < a->min) return done;
      const RunSpan span = SpanBetween(*a, *b);
      AddRow({&span, 1});
      a += left.step;
      b += right.step;
      ++done;
    }
  }
  return count;
}

// Four rows at once, if the sides are so far apart that no pixel meets both.
bool CoverageRows::AddPixelRowBetween(const ActiveEdge& left, const RowExtent* leftExtent,
                                      const ActiveEdge& right, const RowExtent* rightExtent) {
  int starts[4], ends[4];
  for (int i = 0; i < 4; ++i) {
    const RowExtent &a = leftExtent[i * left.step], &b = rightExtent[i * right.step];
    if (b.min < a.min) return false;
    const RunSpan span = SpanBetween(a, b);
    starts[i] = span.start;
    ends[i] = span.end;
  }
  const auto [minStart, maxStart] = std::minmax({starts[0], starts[1], starts[2], starts[3]});
  const auto [minEnd, maxEnd] = std::minmax({ends[0], ends[1], ends[2], ends[3]});
  if (maxStart >> 2 >= minEnd >> 2) return false;

  EntryWriter entries(changes_.entries);
  for (int column = minStart >> 2; column <= maxStart >> 2; ++column) {
    int samples = 0;
    for (const int start : starts) samples += std::clamp(4 * column + 4 - start, 0, 4);
    entries.Set(column - offsetX_, Coverage(samples));
  }
  entries.Set((maxStart >> 2) + 1 - offsetX_, 255);
  for (int column = minEnd >> 2; column <= maxEnd >> 2; ++column) {
    int samples = 0;
    for (const int end : ends) samples += std::clamp(end - 4 * column, 0, 4);
    entries.Set(column - offsetX_, Coverage(samples));
  }
  entries.Set((maxEnd >> 2) + 1 - offsetX_, 0);
  run_.AddRow(entries.Entries());
  isRect_ = isRect_ && row_ > top_ && minStart == first_.start && maxStart == first_.start &&
            minEnd == first_.end && maxEnd == first_.end;
  row_ += 4;
  return true;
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
