// Assignment of computed values to a table's fields, with conversion and length checks.
#pragma once

#include "cursor.h"

namespace krv {

// Stores the value in a field (counted in FieldDefs) of the cursor's record, converted to the
// field's type.
//
// ConversionFailedForValue names a field whose type has no such value, TextTooLong one that is too
// short for it; ValueOutOfRange and CharacterUnknown are those of record_fields.h.
void AssignValueToField(TKRVLocalCursor& cursor, size_t field, const TKRVVariant& value);

// Throws (TextTooLong) when the field would cut off more than blanks from the value's end.
void CheckLength(const TKRVVariant& value, const TKRVFieldDef& field);

// The value to store in a field for large objects: `value` itself, or its conversion in
// `converted`.
const TKRVVariant& ToLargeObject(const TKRVVariant& value, const TKRVFieldDef& field,
                                 TKRVVariant& converted);

// Converts the value to the field's type, with the same errors.
void ConvertToField(TKRVVariant& value, const TKRVFieldDef& field);

// An error's message without its number, to be made part of another one.
std::string_view TextOf(const EKRVException& error);

}  // namespace krv
