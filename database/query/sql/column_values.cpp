#include "column_values.h"

#include "bits_array.h"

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
    if (column.Facts.IsAmount) value.MarkAmount();
  }
  return value;
}

}  // namespace krv
