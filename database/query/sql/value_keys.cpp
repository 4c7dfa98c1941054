#include "value_keys.h"

#include <cmath>
#include <cstring>

#include "bits_array.h"
#include "integer_field.h"

namespace krv {

void ReadColumn(const TKRVColumn& column, const std::byte* record, TKRVVariant& value) {
  if (IsBitSet(column.FieldNo, record)) {
    value.Clear(column.Type);
  } else {
    column.Read(record + column.Offset, value);
  }
}

TKRVVariant CopyColumn(const TKRVColumn& column) {
  TKRVVariant value(column.Type);
  const std::byte* const record = *column.Record;
  if (IsBitSet(column.FieldNo, record)) return value;
  const std::byte* const field = record + column.Offset;
  if (IsBaseBlobType(column.Type)) {
    column.Rows->ReadLargeObject(column, field, value);
  } else {
    value.SetData({field, column.Size}, column.Type);
  }
  return value;
}

TKeyKind KeyKindOf(BaseType type) {
  if (IsBaseNumericType(type) && type != BaseType::Extended) return TKeyKind::Number;
  if (type == BaseType::Date) return TKeyKind::Date;
  if (IsBaseStringType(type) && !IsBaseWideStringType(type)) return TKeyKind::Text;
  return TKeyKind::None;
}

// Of a fraction, the key has a byte more than of a whole number.
TKeyTable::TKey KeyOf(const TKRVVariant& value, TKeyRoom& room) {
  const BaseType type = value.DataType();
  if (KeyKindOf(type) == TKeyKind::Text) return std::as_bytes(std::span(value.Text()));
  const auto write = [&room](auto number, size_t size) {
    static_assert(sizeof number == 8);
    room = {};
    std::memcpy(room.data(), &number, sizeof number);
    return TKeyTable::TKey(room).first(size);
  };
  if (IsIntegerType(type) || type == BaseType::Date)
    return write(LoadInteger(type, value.Data().data()), 8);
  constexpr double kLargest = 9e18;
  const double number = value.GetAsDouble();
  if (number != std::trunc(number) || std::abs(number) > kLargest) return write(number, 9);
  return write(static_cast<int64_t>(number), 8);
}

}  // namespace krv
