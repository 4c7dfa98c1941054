// The values of columns, and values as keys of a hash table.
#pragma once

#include <array>
#include <cstddef>

#include "key_table.h"
#include "row_source.h"
#include "typed_value.h"

namespace krv {

// The value refers to the record.
void ReadColumn(const TKRVColumn& column, const std::byte* record, TKRVVariant& value);
// Of the current record, with bytes of its own.
TKRVVariant CopyColumn(const TKRVColumn& column);

// Values of one kind are equal when their keys are. Between kinds, only comparison tells.
enum class TKeyKind : char { Number, Date, Text, None };

TKeyKind KeyKindOf(BaseType type);

using TKeyRoom = std::array<std::byte, 9>;

// Of a value that isn't null, and of a kind other than None. Text is its own key; numbers are
// written to `room`.
TKeyTable::TKey KeyOf(const TKRVVariant& value, TKeyRoom& room);

}  // namespace krv
