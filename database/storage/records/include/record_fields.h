// Values in record buffers.
#pragma once

#include <cstddef>

#include "field_definitions.h"

namespace krv {

// The value where it lies; null for NULL. It lives as long as the bytes do. Of a BLOB field, the
// record has only a reference: 20042.
void ReferToField(const std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                  TKRVVariant& value);

// The value in the field's type: ValueOutOfRange for a number that is too large for it,
// CharacterUnknown for text with a character that it doesn't have. Narrow text has the 255
// characters of code page 1252.
TKRVVariant ConvertToFieldType(const TKRVVariant& value, const TKRVFieldDef& field);

// The same, into the record. Text that is too long is cut. A BLOB field, whose value only a stream
// can write, can only be made NULL: 20042.
void StoreField(std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                const TKRVVariant& value);

}  // namespace krv
