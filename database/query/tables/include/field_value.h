// Assignment of computed values to a table's fields, with conversion and length checks.
#pragma once

#include "cursor.h"

namespace krv {

// Stores the value in a field (counted in FieldDefs) of the cursor's record, converted to the
// field's type. Large objects take the bytes of text and of other large objects as they are. While
// the record is a new one, `isInsert` is set.
//
// ConversionFailedForValue names a field whose type has no such value, TextTooLong one that is too
// short for it; ValueOutOfRange and CharacterUnknown are those of record_fields.h.
void AssignValueToField(TKRVLocalCursor& cursor, size_t field, const TKRVVariant& value,
                        bool isInsert);

// What a field for large objects gets.
TKRVVariant ToLargeObject(const TKRVVariant& value, const TKRVFieldDef& field);

// The value in the type of the field, with the same errors.
void ConvertToField(TKRVVariant& value, const TKRVFieldDef& field);

}  // namespace krv
