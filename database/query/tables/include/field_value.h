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

// A field must not cost a value its end, unless that is blank: TextTooLong.
void CheckLength(const TKRVVariant& value, const TKRVFieldDef& field);

// What a field for large objects gets: the value itself, or what it was converted to.
const TKRVVariant& ToLargeObject(const TKRVVariant& value, const TKRVFieldDef& field,
                                 TKRVVariant& converted);

// The value in the type of the field, with the same errors.
void ConvertToField(TKRVVariant& value, const TKRVFieldDef& field);

// The message without its number, to be made part of another one.
std::string_view TextOf(const EKRVException& error);

}  // namespace krv
