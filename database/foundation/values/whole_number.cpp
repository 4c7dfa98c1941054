/*
 * Refuses a number with a fraction for a whole-number type, by comparing it with its truncated
 * self.
 */
#include "whole_number.h"

#include <cmath>

#include "native_errors.h"
#include "value_conversion.h"

namespace krv {

void RefuseFraction(const TKRVVariant& value, BaseType type, std::string_view field) {
  const auto isWhole = [](BaseType any) {
    return IsBetween(BaseType::ShortInt, any, BaseType::Cardinal);
  };
  if (value.IsNull() || !isWhole(type) || !value.IsNumeric() || isWhole(value.DataType())) return;
  const long double number = ReadShownNumber(value);
  // For example, -2.5 truncates to -2 and is refused, while 7.0 passes.
  if (number == std::trunc(number)) return;
  throw EKRVException::CreateFmt(
      errors::FractionInWholeNumber, "%s is no whole number, which field '%s' of type %s needs",
      TKRVVariant(static_cast<double>(number)).GetAsString(), field, BaseTypeToSQLName(type));
}

}  // namespace krv
