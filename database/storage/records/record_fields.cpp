#include "record_fields.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "record_buffer.h"

namespace krv {

void ReferToField(const std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                  TKRVVariant& value) {
  if (IsBitSet(fieldNo, record))
    value.Clear(field.Type);
  else
    value.SetReference({record + field.MemoryOffset, static_cast<size_t>(field.MemorySize)},
                       field.Type);
}

namespace {

// Numbers lose their high bits in a smaller type.
bool IsCut(const TKRVVariant& number, const TKRVVariant& converted) {
  const BaseType type = converted.DataType();
  if (IsBetween(BaseType::ShortInt, type, BaseType::Cardinal)) {
    return converted.GetAsLargeInt() != number.GetAsLargeInt();
  }
  return type == BaseType::Single && std::isinf(converted.GetAsDouble());
}

}  // namespace

void StoreField(std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                const TKRVVariant& value) {
  SetBitValue(value.IsNull(), fieldNo, record);
  if (value.IsNull()) return;
  if (IsBaseBlobType(field.Type))
    throw EKRVException::CreateFmt(20042, "Field '%s' can be written only through a BLOB stream",
                                   field.Name);

  const auto store = [&](const TKRVVariant& converted) {
    const size_t size = field.MemorySize;
    const size_t terminator = !IsBaseStringType(field.Type)      ? 0
                              : IsBaseWideStringType(field.Type) ? 2
                                                                 : 1;
    const std::span<const std::byte> data = converted.Data();
    const size_t copied = std::min(data.size(), size - terminator);
    std::byte* const place = record + field.MemoryOffset;
    std::memcpy(place, data.data(), copied);
    std::memset(place + copied, 0, size - copied);
  };
  if (value.DataType() == field.Type) {
    store(value);
  } else {
    TKRVVariant converted = value;
    converted.ConvertToType(field.Type);
    if (IsCut(value, converted)) {
      throw EKRVException::CreateFmt(30610, "%s is out of range for field '%s' of type %s",
                                     value.GetAsString(), field.Name,
                                     BaseTypeToSQLName(field.Type));
    }
    store(converted);
  }
}

}  // namespace krv
