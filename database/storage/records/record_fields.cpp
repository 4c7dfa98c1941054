/*
 * Moves values between variants and the fields of a record in memory, where a bit for each field
 * tells NULL and MemoryOffset the place of its bytes. ReferToField reads and StoreField writes,
 * which sends a value of another type through ConvertToFieldType first. A BLOB field can only be
 * NULL here; with any other content both throw.
 */
#include "record_fields.h"

#include <algorithm>
#include <cstring>

#include "native_errors.h"
#include "record_buffer.h"

namespace krv {

namespace {

EKRVException OnlyThroughStream(std::string_view how, const TKRVFieldDef& field) {
  return EKRVException::CreateFmt(errors::BlobFieldWrittenDirectly,
                                  "Field '%s' can be %s only through a BLOB stream", field.Name,
                                  how);
}

}  // namespace

void ReferToField(const std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                  TKRVVariant& value) {
  if (IsBitSet(fieldNo, record)) return value.Clear(field.Type);
  if (IsBaseBlobType(field.Type)) throw OnlyThroughStream("read", field);
  value.SetReference({record + field.MemoryOffset, static_cast<size_t>(field.MemorySize)},
                     field.Type);
}

TKRVVariant ConvertToFieldType(const TKRVVariant& value, const TKRVFieldDef& field) {
  TKRVVariant converted = value;
  try {
    converted.ConvertToType(field.Type);
  } catch (const EKRVException& error) {
    // Only the range error is reworded, to name the value and the field; others go on unchanged.
    if (error.NativeError != errors::ValueOutOfRange) throw;
    throw EKRVException::CreateFmt(errors::ValueOutOfRange,
                                   "%s is out of range for field '%s' of type %s",
                                   value.GetAsString(), field.Name, BaseTypeToSQLName(field.Type));
  }
  CheckCharacters(value, field.Declared, field.Name);
  return converted;
}

void StoreField(std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                const TKRVVariant& value) {
  // For NULL only the bit changes, and the old bytes stay in their place.
  SetBitValue(value.IsNull(), fieldNo, record);
  if (value.IsNull()) return;
  if (IsBaseBlobType(field.Type)) throw OnlyThroughStream("written", field);

  const auto store = [&](const TKRVVariant& converted) {
    const size_t size = field.MemorySize;
    // Room for the zeros that end a string: with a MemorySize of 21 at most 20 bytes are copied,
    // and for a wide string with 22 also 20.
    const size_t terminator = !IsBaseStringType(field.Type)      ? 0
                              : IsBaseWideStringType(field.Type) ? 2
                                                                 : 1;
    const std::span<const std::byte> data = converted.Data();
    const size_t copied = std::min(data.size(), size - terminator);
    std::byte* const place = record + field.MemoryOffset;
    std::memcpy(place, data.data(), copied);
    std::memset(place + copied, 0, size - copied);
  };
  store(value.DataType() == field.Type ? value : ConvertToFieldType(value, field));
}

}  // namespace krv
