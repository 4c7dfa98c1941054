// Values in record buffers.
#pragma once

#include <cstddef>

#include "field_definitions.h"

namespace krv {

// The value where it lies; null for NULL. It lives as long as the bytes do.
void ReferToField(const std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                  TKRVVariant& value);

// Converts to the field's type. Text that is too long is cut. 20042 for a BLOB field, whose value
// only a stream can write; it can be made NULL.
void StoreField(std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                const TKRVVariant& value);

}  // namespace krv
