// Values in record buffers.
#pragma once

#include <cstddef>

#include "field_definitions.h"

namespace krv {

// Makes `value` refer to the field's bytes in the record, as long as these live; null for NULL.
// Throws BlobFieldWrittenDirectly for a BLOB field, of which the record has only a reference.
void ReferToField(const std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                  TKRVVariant& value);

// Converts the value to the field's type. Throws ValueOutOfRange for a number that is too large for
// it, and CharacterUnknown for text with a character that it can't hold. Narrow text has the 255
// characters of code page 1252.
TKRVVariant ConvertToFieldType(const TKRVVariant& value, const TKRVFieldDef& field);

// Converts the value, and stores it in the record. Text that is too long is cut. A BLOB field can
// only be made NULL here, as only a stream can write its value: otherwise throws
// BlobFieldWrittenDirectly.
void StoreField(std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                const TKRVVariant& value);

}  // namespace krv
