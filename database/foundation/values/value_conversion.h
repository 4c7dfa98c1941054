// Conversion between base types.
#pragma once

#include <cfloat>
#include <cstddef>
#include <cstring>

#include "typed_value.h"

namespace krv {

// `value`, which isn't null, as a value of another type. Throws when this value can't be converted,
// such as text that is no number (ConversionFailedForValue) or a number that the type can't hold
// (ValueOutOfRange), and when the two types never can (ConversionImpossible).
TKRVVariant ConvertValue(const TKRVVariant& value, BaseType type,
                         TPurpose purpose = TPurpose::Value);

// Whether a BLOB may hold text. Bytes with a zero among them do only if they are UTF-8.
bool HoldsText(const TKRVVariant& blob);

// Reads a value that is text or holds bytes as UTF-8, so that the two can be compared. Bytes that aren't UTF-8, also
// those of a memo, are read in code page 1252. The result lies in the value or in `room`.
std::string_view ReadUtf8(const TKRVVariant& value, std::string& room);

inline long double LoadExtended(const std::byte* bytes) {
  static_assert(LDBL_MANT_DIG == 64, "an EXTENDED is the processor's own 80-bit number");
  long double value = 0;
  std::memcpy(&value, bytes, 10);
  return value;
}

// For values that are IsNumeric, a Date, a Time or a Logical. These functions never fail.
bool IsInteger(BaseType type);  // and not a floating point number
int64_t ReadInteger(const TKRVVariant& value);
long double ReadFloat(const TKRVVariant& value);
// The amount as which a number is compared with MONEY.
double ReadAmount(const TKRVVariant& value);

}  // namespace krv
