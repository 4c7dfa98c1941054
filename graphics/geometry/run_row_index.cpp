#include "run_row_index.h"

#include <algorithm>

namespace olm {
namespace {

constexpr int kRowsPerMark = 4;

bool CoversRow(std::span<const RunSpan> spans, int left, int right) {
  const auto span = std::ranges::upper_bound(spans, left, {}, &RunSpan::end);
  return span != spans.end() && span->start <= left && span->end >= right;
}

bool CoversRow(std::span<const CoverageEntry> entries, int left, int right) {
  const auto next = std::ranges::upper_bound(entries, left, {}, &CoverageEntry::column);
  if (next == entries.begin() || next == entries.end()) return false;
  const CoverageEntry& entry = next[-1];
  return entry.after == 255 && (entry.column < left || entry.at == 255) &&
         next->column + (next->at == 255) >= right;
}

template <typename Rows>
bool CoversRows(Rows rows, const Rect16& rect) {
  for (int y = rect.top; y < rect.bottom; ++y)
    if (!CoversRow(rows.Next(), rect.left, rect.right)) return false;
  return true;
}

}  // namespace

template <typename Rows>
Rows RunRowIndex::From(int row) {
  const int below = std::min<int>(row, run_.bounds.bottom) - run_.bounds.top;
  if (below < kRowsPerMark) return Rows(run_, row);
  auto& marks = std::get<Vector<Rows>>(marks_);
  if (marks.empty()) marks.emplace_back(run_, run_.bounds.top);
  const auto mark = static_cast<size_t>(below / kRowsPerMark);
  while (marks.size() <= mark) {
    Rows next = marks.back();
    for (int i = 0; i < kRowsPerMark; ++i) next.Next();
    marks.push_back(next);
  }
  Rows rows = marks[mark];
  for (int i = 0; i < below % kRowsPerMark; ++i) rows.Next();
  return rows;
}
template SpanRows RunRowIndex::From(int);
template RunRowIterator RunRowIndex::From(int);

bool RunRowIndex::Covers(const Rect16& rect) {
  if (!Contains(run_.bounds, rect)) return false;
  return run_.kind == RunKind::Coverage ? CoversRows(From<RunRowIterator>(rect.top), rect)
                                        : CoversRows(From<SpanRows>(rect.top), rect);
}

}  // namespace olm
