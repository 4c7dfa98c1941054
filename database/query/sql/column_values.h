// Reads the values of columns from records.
#pragma once

#include <cstddef>

#include "row_source.h"
#include "typed_value.h"

namespace krv {

// The value refers to the record's bytes, and is valid as long as they are.
void ReadColumn(const TKRVColumn& column, const std::byte* record, TKRVVariant& value);
// Copies the value from the current record.
TKRVVariant CopyColumn(const TKRVColumn& column);

}  // namespace krv
