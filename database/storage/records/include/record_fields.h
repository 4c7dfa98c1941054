// Values in record buffers.
#pragma once

#include <cstddef>

#include "field_definitions.h"

namespace krv {

// The value where it lies; null for NULL. It lives as long as the bytes do.
void ReferToField(const std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                  TKRVVariant& value);

// Converts to the field's type. Text that is too long is cut; a number that is too large raises
// 30610. A BLOB field, whose value only a stream can write, can only be made NULL: 20042.
void StoreField(std::byte* record, size_t fieldNo, const TKRVFieldDef& field,
                const TKRVVariant& value);

}  // namespace krv
