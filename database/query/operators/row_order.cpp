// Each value has a prefix, a 64-bit number in the same order. Rows are sorted by prefixes first,
// without comparing values. Only rows with the same prefix need more: the next letters of a text,
// or the next column.

#include "row_order.h"

#include <algorithm>
#include <vector>

#include "bits_array.h"
#include "made_records.h"
#include "prefix_sort.h"

namespace krv {

namespace {

constexpr uint64_t kTop = uint64_t{1} << 63;

bool IsMemo(BaseType type) { return type == BaseType::Memo || type == BaseType::WideMemo; }

// Memos go by their text, which is read whenever it is asked for.
TKRVVariant ReadMemo(const std::byte* cell) {
  TKRVVariant text;
  ReadLargeObjectCell(cell, text);
  return text;
}
BaseType TextTypeOf(BaseType memo) {
  return memo == BaseType::WideMemo ? BaseType::WideString : BaseType::String;
}

int CompareMemos(const std::byte* left, const std::byte* right, size_t) {
  return ReadMemo(left).Compare(ReadMemo(right));
}

// Null is below everything else.
uint64_t GetPrefix(TRow row, const TSortColumn& column, size_t from) {
  const std::byte* const record = row[column.record];
  uint64_t prefix = 0;
  if (record && !IsBitSet(column.fieldNo, record)) {
    const std::byte* const field = record + column.offset;
    if (IsMemo(column.type)) {
      const TKRVVariant text = ReadMemo(field);
      prefix = kTop | GetFieldPrefix(TextTypeOf(column.type), text.Data().data(),
                                     text.Data().size(), from);
    } else {
      prefix = kTop | GetFieldPrefix(column.type, field, column.size, from);
    }
  }
  return column.descending ? ~prefix : prefix;
}

// Long equal beginnings of memos are cheaper to compare than to read again and again.
size_t NextPrefix(const TSortColumn& column, size_t from) {
  constexpr size_t kLongestBeginning = 64;
  return IsMemo(column.type) ? GetNextPrefix(TextTypeOf(column.type), kLongestBeginning, from)
                             : GetNextPrefix(column.type, column.size, from);
}

class TSorter {
 public:
  explicit TSorter(std::span<const TSortColumn> columns) : columns_(columns) {}

  // Sorts by the columns from number `column` on.
  void Sort(std::span<TSortedRow> rows, size_t column, size_t from = 0) {
    if (column == columns_.size()) return;
    const TSortColumn& first = columns_[column];
    const bool areFew = rows.size() < kFew;
    if (!areFew || IsWholePrefix(first.type))
      for (TSortedRow& row : rows) row.prefix = GetPrefix(row.row, first, from);
    if (areFew) return SortByComparison(rows, column);
    SortByPrefix(rows, spare_);
    ForEachRun(rows, [&](std::span<TSortedRow> run) {
      if (AreEqual(run, first)) {
        Sort(run, column + 1);
      } else if (const size_t next = NextPrefix(first, from)) {
        Sort(run, column, next);
      } else {
        SortByComparison(run, column);
      }
    });
  }

 private:
  static constexpr size_t kFew = 16;

  // Whether the rows, which have equal prefixes, also have equal values.
  static bool AreEqual(std::span<const TSortedRow> run, const TSortColumn& column) {
    return IsWholePrefix(column.type) || std::ranges::all_of(run, [&](const TSortedRow& row) {
             return CompareRows(row.row, {&column, 1}, run[0].row, {&column, 1}) == 0;
           });
  }

  void SortByComparison(std::span<TSortedRow> rows, size_t column) {
    const std::span<const TSortColumn> columns = columns_.subspan(column);
    std::ranges::stable_sort(rows, [columns](const TSortedRow& a, const TSortedRow& b) {
      return CompareRows(a.row, columns, b.row, columns) < 0;
    });
  }

  const std::span<const TSortColumn> columns_;
  std::vector<TSortedRow> spare_;
};

}  // namespace

TSortColumn::TSortColumn(const TKRVAO& rows, const TKRVColumn& column, bool isDescending)
    : record(static_cast<size_t>(column.Record - rows.Row().data())),
      fieldNo(column.FieldNo),
      offset(column.Offset),
      size(column.Size),
      type(column.Type),
      descending(isDescending),
      compare(IsMemo(column.Type) ? CompareMemos : GetFieldComparator(column.Type, false)) {}

int CompareRows(TRow left, std::span<const TSortColumn> leftColumns, TRow right,
                std::span<const TSortColumn> rightColumns) {
  for (size_t i = 0; i < leftColumns.size(); ++i) {
    const TSortColumn& l = leftColumns[i];
    const TSortColumn& r = rightColumns[i];
    const std::byte* const a = left[l.record];
    const std::byte* const b = right[r.record];
    const bool hasLeft = a && !IsBitSet(l.fieldNo, a);
    const bool hasRight = b && !IsBitSet(r.fieldNo, b);
    int order = hasLeft - hasRight;
    if (hasLeft && hasRight) {
      order = l.compare(a + l.offset, b + r.offset, std::max(l.size, r.size));
    }
    if (order != 0) return l.descending ? -order : order;
  }
  return 0;
}

bool LeavesPrefixes(std::span<const TSortColumn> columns) {
  return columns.size() == 1 && !columns[0].descending && IsWholePrefix(columns[0].type);
}

bool HasNull(TRow row, std::span<const TSortColumn> columns) {
  return std::ranges::any_of(columns, [row](const TSortColumn& column) {
    const std::byte* const record = row[column.record];
    return !record || IsBitSet(column.fieldNo, record);
  });
}

void SortRows(std::span<TSortedRow> rows, std::span<const TSortColumn> columns) {
  TSorter(columns).Sort(rows, 0);
}

}  // namespace krv
