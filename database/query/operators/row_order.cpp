// Values are looked at through prefixes, 64-bit numbers in the same order. Rows are sorted by these
// first, without a comparison; only rows with the same prefix need more: the next letters of a
// text, or the next column.

#include "row_order.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <string_view>
#include <vector>

#include "bits_array.h"
#include "collation.h"

namespace krv {

namespace {

template <class T>
T Load(const std::byte* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

constexpr uint64_t kTop = uint64_t{1} << 63;

// Numbers below kTop. Those of 64 bits lose their last one.
uint64_t OrderOfSmall(int64_t value) { return static_cast<uint64_t>(value + (int64_t{1} << 62)); }
uint64_t OrderOfLarge(int64_t value) { return (static_cast<uint64_t>(value) ^ kTop) >> 1; }
uint64_t OrderOfFraction(double value) {
  if (value == 0) value = 0;  // of either sign
  const auto bits = std::bit_cast<uint64_t>(value);
  return (bits & kTop ? ~bits : bits | kTop) >> 1;
}

bool IsNarrowText(BaseType type) { return type == BaseType::Char || type == BaseType::String; }

uint64_t OrderOf(BaseType type, const std::byte* field) {
  switch (type) {
    case BaseType::ShortInt:
      return OrderOfSmall(Load<int8_t>(field));
    case BaseType::SmallInt:
      return OrderOfSmall(Load<int16_t>(field));
    case BaseType::Integer:
    case BaseType::Date:
    case BaseType::Time:
      return OrderOfSmall(Load<int32_t>(field));
    case BaseType::LargeInt:
      return OrderOfLarge(Load<int64_t>(field));
    case BaseType::Byte:
      return Load<uint8_t>(field);
    case BaseType::Word:
      return Load<uint16_t>(field);
    case BaseType::Cardinal:
      return Load<uint32_t>(field);
    case BaseType::Single:
      return OrderOfFraction(Load<float>(field));
    case BaseType::Float:
    case BaseType::Currency:
      return OrderOfFraction(Load<double>(field));
    case BaseType::DateTime:
      return OrderOfLarge(int64_t{Load<int32_t>(field)} << 32 | Load<uint32_t>(field + 4));
    default:
      return 0;
  }
}

// Whether equal prefixes say that the values are equal.
bool IsWholePrefix(BaseType type) {
  switch (type) {
    case BaseType::ShortInt:
    case BaseType::SmallInt:
    case BaseType::Integer:
    case BaseType::Date:
    case BaseType::Time:
    case BaseType::Byte:
    case BaseType::Word:
    case BaseType::Cardinal:
      return true;
    default:
      return false;
  }
}

// Of a text, the letters before `from` are passed over. Null is below everything else.
uint64_t GetPrefix(TRow row, const TSortColumn& column, size_t from) {
  const std::byte* const record = row[column.record];
  uint64_t prefix = 0;
  if (record && !IsBitSet(column.fieldNo, record)) {
    const std::byte* const field = record + column.offset;
    if (IsNarrowText(column.type)) {
      const std::string_view text(reinterpret_cast<const char*>(field),
                                  strnlen(reinterpret_cast<const char*>(field), column.size));
      prefix = kTop | GetTextPrefix(text.substr(std::min(from, text.size())));
    } else {
      prefix = kTop | OrderOf(column.type, field);
    }
  }
  return column.descending ? ~prefix : prefix;
}

class TSorter {
 public:
  explicit TSorter(std::span<const TSortColumn> columns) : columns_(columns) {}

  // By the columns from number `column` on.
  void Sort(std::span<TSortedRow> rows, size_t column, size_t from = 0) {
    if (column == columns_.size()) return;
    if (rows.size() < kFew) return SortByComparison(rows, column);
    const TSortColumn& first = columns_[column];
    for (TSortedRow& row : rows) row.prefix = GetPrefix(row.row, first, from);
    SortByPrefix(rows);

    for (size_t start = 0, end; start < rows.size(); start = end) {
      end = start + 1;
      while (end < rows.size() && rows[end].prefix == rows[start].prefix) ++end;
      const std::span<TSortedRow> run = rows.subspan(start, end - start);
      if (run.size() == 1) continue;
      if (AreEqual(run, first)) {
        Sort(run, column + 1);
      } else if (IsNarrowText(first.type) && from + kTextPrefixLetters < first.size) {
        Sort(run, column, from + kTextPrefixLetters);
      } else {
        SortByComparison(run, column);
      }
    }
  }

 private:
  static constexpr size_t kFew = 16, kMany = 512;

  // Their prefixes are.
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

  void SortByPrefix(std::span<TSortedRow> rows) {
    if (std::ranges::is_sorted(rows, {}, &TSortedRow::prefix)) return;
    if (rows.size() < kMany) {
      std::ranges::stable_sort(rows, {}, &TSortedRow::prefix);
      return;
    }
    uint64_t differing = 0;
    for (const TSortedRow& row : rows) differing |= row.prefix ^ rows[0].prefix;
    // Distributed by one byte after the other, from the lowest on, each time in the order before.
    spare_.resize(std::max(spare_.size(), rows.size()));
    std::span<TSortedRow> from = rows, to = std::span(spare_).first(rows.size());
    for (int shift = 0; shift < 64; shift += 8) {
      if ((differing >> shift & 0xFF) == 0) continue;
      std::array<size_t, 256> places = {};
      for (const TSortedRow& row : from) ++places[row.prefix >> shift & 0xFF];
      for (size_t i = 0, place = 0; i < places.size(); ++i) {
        place += std::exchange(places[i], place);
      }
      for (const TSortedRow& row : from) to[places[row.prefix >> shift & 0xFF]++] = row;
      std::swap(from, to);
    }
    if (from.data() != rows.data()) std::ranges::copy(from, rows.begin());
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
      compare(GetFieldComparator(column.Type, false)) {}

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
