// The values of columns.
#pragma once

#include <cstddef>

#include "row_source.h"
#include "typed_value.h"

namespace krv {

// The value refers to the record.
void ReadColumn(const TKRVColumn& column, const std::byte* record, TKRVVariant& value);
// Of the current record, with bytes of its own.
TKRVVariant CopyColumn(const TKRVColumn& column);

}  // namespace krv
