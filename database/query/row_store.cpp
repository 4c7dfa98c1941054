#include "row_store.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <string_view>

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

// Numbers in the order of the values. What doesn't fit is left to comparison.
uint64_t OrderOf(int64_t value) { return static_cast<uint64_t>(value) ^ kTop; }
uint64_t OrderOf(double value) {
  if (value == 0) value = 0;  // of either sign
  const auto bits = std::bit_cast<uint64_t>(value);
  return bits & kTop ? ~bits : bits | kTop;
}

std::string_view TextIn(const std::byte* field, size_t size) {
  const auto* text = reinterpret_cast<const char*>(field);
  return {text, strnlen(text, size)};
}

bool IsNarrowText(BaseType type) { return type == BaseType::Char || type == BaseType::String; }

// Of text, the first `common` characters are passed over.
uint64_t OrderOf(BaseType type, const std::byte* field, size_t size, size_t common) {
  switch (type) {
    case BaseType::Char:
    case BaseType::String:
      return GetTextPrefix(TextIn(field, size).substr(common)) << 1;
    case BaseType::ShortInt:
      return OrderOf(int64_t{Load<int8_t>(field)});
    case BaseType::SmallInt:
      return OrderOf(int64_t{Load<int16_t>(field)});
    case BaseType::Integer:
    case BaseType::Date:
    case BaseType::Time:
      return OrderOf(int64_t{Load<int32_t>(field)});
    case BaseType::LargeInt:
      return OrderOf(Load<int64_t>(field));
    case BaseType::Byte:
      return Load<uint8_t>(field);
    case BaseType::Word:
      return Load<uint16_t>(field);
    case BaseType::Cardinal:
      return Load<uint32_t>(field);
    case BaseType::Single:
      return OrderOf(double{Load<float>(field)});
    case BaseType::Float:
    case BaseType::Currency:
      return OrderOf(Load<double>(field));
    case BaseType::DateTime:
      return OrderOf(int64_t{Load<int32_t>(field)} << 32 | Load<uint32_t>(field + 4));
    default:
      return 0;
  }
}

const std::byte* FieldOf(TRow row, const TSortColumn& column) {
  const std::byte* const record = row[column.record];
  return record && !IsBitSet(column.fieldNo, record) ? record + column.offset : nullptr;
}

// Null below everything else.
uint64_t GetPrefix(TRow row, const TSortColumn& column, size_t common) {
  const std::byte* const field = FieldOf(row, column);
  const uint64_t prefix = field ? kTop | OrderOf(column.type, field, column.size, common) >> 1 : 0;
  return column.descending ? ~prefix : prefix;
}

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

void TRowStore::Read(TKRVAO& input) {
  Clear();
  input.First();
  while (input.Next()) Add(input);
}

void TRowStore::Add(const TKRVAO& input) {
  const std::vector<const std::byte*>& row = input.Row();
  const std::vector<size_t>& sizes = input.RecordSizes();
  const bool isKept = input.KeepsRecords();
  const size_t pointers = row.size() * sizeof(std::byte*);
  // The pointers stand at an aligned place: records follow them, in steps of 8 bytes.
  size_t size = pointers;
  if (!isKept) {
    for (size_t i = 0; i < row.size(); ++i) size += row[i] ? (sizes[i] + 7) & ~size_t{7} : 0;
  }
  std::byte* place = arena_.Allocate(size);
  auto* const kept = reinterpret_cast<const std::byte**>(place);
  place += pointers;
  for (size_t i = 0; i < row.size(); ++i) {
    kept[i] = row[i];
    if (isKept || !row[i]) continue;
    std::memcpy(place, row[i], sizes[i]);
    kept[i] = place;
    place += (sizes[i] + 7) & ~size_t{7};
  }
  rows_.push_back({kept, 0});
}

void TRowStore::Clear() {
  rows_.clear();
  arena_.Clear();
}

// With which all texts of a column begin. They say nothing about the order.
size_t TRowStore::CountCommonCharacters(const TSortColumn& column) const {
  if (!IsNarrowText(column.type)) return 0;
  std::optional<std::string_view> common;
  for (const TEntry& entry : rows_) {
    const std::byte* const field = FieldOf(entry.row, column);
    if (!field) continue;
    const std::string_view text = TextIn(field, column.size);
    if (!common) common = text;
    const auto end = std::ranges::mismatch(*common, text).in1;
    common = common->substr(0, static_cast<size_t>(end - common->begin()));
    if (common->empty()) break;
  }
  return common.value_or("").size();
}

void TRowStore::Sort(std::span<const TSortColumn> columns) {
  if (columns.empty()) return;
  const size_t common = CountCommonCharacters(columns[0]);
  for (TEntry& entry : rows_) entry.prefix = GetPrefix(entry.row, columns[0], common);
  const auto isBefore = [columns](const TEntry& a, const TEntry& b) {
    if (a.prefix != b.prefix) return a.prefix < b.prefix;
    return CompareRows(a.row, columns, b.row, columns) < 0;
  };
  if (!std::ranges::is_sorted(rows_, isBefore)) std::ranges::stable_sort(rows_, isBefore);
}

}  // namespace krv
