/*
 * Lays out and fills the records that operators make: a null bitmap, then the columns one after
 * another. Unused bytes are cleared so that rows can be compared by their bytes. A large object is
 * not stored in the record; a cell there names a column and a reference, and the Rows of that
 * column read the object, be it from a table or from the layout's own list. A layout needs
 * AddColumn for its columns, then Finish, and only then Copy or Put.
 */
#include "made_records.h"

#include <algorithm>
#include <cstring>

#include "bits_array.h"
#include "cursor.h"
#include "field_order.h"
#include "field_value.h"
#include "record_buffer.h"
#include "table_rows.h"
#include "text_search.h"

namespace krv {

namespace {

constexpr size_t kReferenceSize = 10;  // of a large object in a table's record

// The cell holds a plain pointer, so the column it names must live at least as long as the records
// that contain the cell.
struct TLargeObjectCell {
  const TKRVColumn* column;
  std::byte reference[kReferenceSize];
};
constexpr size_t kCellSize = sizeof(TLargeObjectCell);

TLargeObjectCell LoadCell(const std::byte* field) {
  TLargeObjectCell cell;
  // Columns are packed without alignment, so a cell is copied out rather than read in place.
  std::memcpy(&cell, field, kCellSize);
  return cell;
}

}  // namespace

void ReadLargeObjectCell(const std::byte* field, TKRVVariant& value) {
  const TLargeObjectCell cell = LoadCell(field);
  cell.column->Rows->ReadLargeObject(*cell.column, cell.reference, value);
}

// Values that are not large on both sides go through a variant. Large objects are first offered to
// the target as a direct copy from the table's cursor; if that is impossible or declined, the
// object is read and assigned.
void CopyColumnValue(const TKRVColumn& column, const std::byte* field, TKRVLocalCursor& to,
                     size_t toField) {
  TKRVVariant value;
  if (!IsBaseBlobType(column.Type) || !IsBaseBlobType(to.FieldDefs[toField].Type)) {
    column.Read(field, value);
    return AssignValueToField(to, toField, value);
  }
  TLargeObjectCell cell{&column, {}};
  // The size tells the two forms apart: a made column holds a whole cell, a table's column only
  // the bare reference. A made cell leads to the column that really owns the object, so that
  // column is used from here on.
  const bool isMade = column.Size == kCellSize;
  if (isMade) cell = LoadCell(field);
  const std::byte* const reference = isMade ? cell.reference : field;
  auto* const stored = dynamic_cast<TKRVTableRows*>(cell.column->Rows);
  if (stored && KeepsBytes(column.Type, to.FieldDefs[toField].Type) &&
      to.CopyStoredBlob(toField, stored->Cursor(), cell.column->FieldNo, reference))
    return;
  cell.column->Rows->ReadLargeObject(*cell.column, reference, value);
  AssignValueToField(to, toField, value);
}

// Without large columns the result refers to the record itself; otherwise it refers to key_ and
// holds only until the next call.
std::span<const std::byte> TRecordKey::Make(const std::byte* record, size_t size,
                                            std::span<const TKRVColumn> largeColumns) {
  if (largeColumns.empty()) return {record, size};
  key_.assign(record, record + size);
  for (const TKRVColumn& column : largeColumns) {
    // Equal objects can have different cells, so the cell is blanked and the contents are appended
    // instead. A null adds nothing, while an empty object adds a length of zero; the copied null
    // bitmap differs as well.
    std::fill_n(key_.begin() + static_cast<ptrdiff_t>(column.Offset), column.Size, std::byte{0});
    if (IsBitSet(column.FieldNo, record)) continue;
    TKRVVariant object;
    ReadLargeObjectCell(record + column.Offset, object);
    const std::span<const std::byte> bytes = object.Data();
    const uint64_t length = bytes.size();
    const auto* const lengthBytes = reinterpret_cast<const std::byte*>(&length);
    // The length keeps neighbouring objects apart: "ab" and "c" must not give the same key as "a"
    // and "bc".
    key_.insert(key_.end(), lengthBytes, lengthBytes + sizeof length);
    key_.insert(key_.end(), bytes.begin(), bytes.end());
  }
  return key_;
}

TColumnType CombineTypes(const TColumnType& left, const TColumnType& right) {
  constexpr size_t kLongestNumber = 26;
  TColumnType both = left;
  both.Length = std::max(left.Length, right.Length);
  both.Facts.Add(right.Facts);
  if (left.Type == right.Type) return both;
  both.Type = GetHoldingDataType(left.Type, right.Type);
  // A text column of 5 characters combined with a number gets length 26 if the common type is
  // text, so that the number is not cut.
  if (IsAdvancedStringType(both.Type)) both.Length = std::max(both.Length, kLongestNumber);
  return both;
}

TColumnType GetTypeFor(const TKRVExpression& expression, const TKRVColumn& source) {
  if (expression.IsEmpty()) return {source.Declared, source.Length, source.GetFacts()};
  TKRVExprNode& root = *expression.Root();
  const AdvancedType type = root.GetDataType();
  return {type, root.GetDataSize(), root.GetFacts()};
}

void TRecordLayout::TObjects::ReadLargeObject(const TKRVColumn&, const std::byte* field,
                                              TKRVVariant& value) {
  uint64_t number;
  // The reference of such a cell is the index that Put stored, valid until the list of objects is
  // emptied.
  std::memcpy(&number, field, sizeof number);
  value = values[number];
}

void TRecordLayout::AddColumn(const TColumnType& type) {
  TKRVColumn& column = columns_.emplace_back();
  column.Declared = type.Type;
  column.Type = AdvancedTypeToBaseType(type.Type);
  column.Length = type.Length;
  column.Facts = type.Facts;
  const bool isLarge = IsBaseBlobType(column.Type);
  column.Size = isLarge ? kCellSize : GetDataTypeSize(column.Type, column.Length);
}

// Offsets follow from the order of the columns: after a bitmap of 1 byte, columns of 4 and 8 bytes
// start at 1 and 5, and the record has 13 bytes.
void TRecordLayout::Finish(const std::byte* const* record, TKRVRowSource* reader) {
  size_ = NullBitmapSize(columns_.size());
  for (size_t i = 0; i < columns_.size(); ++i) {
    TKRVColumn& column = columns_[i];
    column.Record = record;
    column.Rows = reader;
    column.FieldNo = i;
    column.Offset = size_;
    size_ += column.Size;
  }
  // Copied after the offsets are set. Cells made by Put point to these columns, whose Rows is the
  // layout's own list, whereas readers of the record use columns_ with the given reader.
  objectColumns_ = columns_;
  for (TKRVColumn& column : objectColumns_) column.Rows = &objects_;
}

void TRecordLayout::Copy(std::byte* record, size_t number, const TKRVColumn& source) {
  const TKRVColumn& column = columns_[number];
  const std::byte* const from = *source.Record;
  // If the source has no current record, its columns count as null.
  const bool isNull = !from || IsBitSet(source.FieldNo, from);
  SetBitValue(isNull, number, record);
  std::byte* const to = record + column.Offset;
  if (isNull) {
    // Clear the unused bytes: equal rows must have equal bytes.
    std::memset(to, 0, column.Size);
    return;
  }
  const std::byte* const field = from + source.Offset;
  if (column.Type == BaseType::Integer && source.Type == BaseType::Integer) {
    std::memcpy(to, field, sizeof(int32_t));  // the commonest case, without a call
  } else if (column.Type != source.Type || column.Size < source.Size) {
    // A value of another type or from a wider column goes through Put, which converts and cuts it.
    TKRVVariant value;
    source.Read(field, value);
    Put(record, number, value);
  } else if (IsBaseStringType(column.Type)) {
    // The bytes behind a text may be left from another record. They are cleared, as equal rows must
    // have equal bytes.
    const size_t size = IsBaseWideStringType(column.Type)
                            ? GetWideTextSize(field, source.Size)
                            : strnlen(reinterpret_cast<const char*>(field), source.Size);
    std::memcpy(to, field, size);
    // For "ab" going from a column of 11 bytes to one of 21, 2 bytes are copied and 19 cleared.
    std::memset(to + size, 0, column.Size - size);
  } else if (!IsBaseBlobType(column.Type) || source.Size == kCellSize) {
    std::memcpy(to, field, source.Size);
    UnifyFraction(column.Type, to);
  } else {
    // A table's bare reference is wrapped in a cell that points to the source column. A source
    // that already holds a cell took the branch above, so its cell still names the original owner.
    TLargeObjectCell cell{&source, {}};
    std::memcpy(cell.reference, field, kReferenceSize);
    std::memcpy(to, &cell, kCellSize);
  }
}

void TRecordLayout::Put(std::byte* record, size_t number, const TKRVVariant& given) {
  const TKRVColumn& column = columns_[number];
  std::byte* const to = record + column.Offset;
  SetBitValue(given.IsNull(), number, record);
  std::memset(to, 0, column.Size);
  if (given.IsNull()) return;

  if (IsBaseBlobType(column.Type)) {
    // The object is appended and its index becomes the reference, so the list grows with each call
    // until the large objects are forgotten.
    const uint64_t place = objects_.values.size();
    TKRVVariant& object = objects_.values.emplace_back(given);
    object.ConvertToType(column.Type);
    TLargeObjectCell cell{&objectColumns_[number], {}};
    std::memcpy(cell.reference, &place, sizeof place);
    std::memcpy(to, &cell, kCellSize);
    return;
  }
  const TKRVVariant* value = &given;
  TKRVVariant converted;
  if (given.DataType() != column.Type) {
    converted = given;
    converted.ConvertToType(column.Type, purpose_);
    // A conversion can itself give null; the bytes are already cleared by then.
    if (converted.IsNull()) return SetBitValue(true, number, record);
    value = &converted;
  }
  // The last character of a full column is its closing zero.
  const size_t room = IsBaseStringType(column.Type)
                          ? column.Size - (IsBaseWideStringType(column.Type) ? 2 : 1)
                          : column.Size;
  const std::span<const std::byte> data = value->Data();
  // Longer data is cut to the room. A narrow column of 11 bytes takes 10, and the last byte stays
  // zero from the clearing above.
  std::memcpy(to, data.data(), std::min(data.size(), room));
  UnifyFraction(column.Type, to);
}

}  // namespace krv
