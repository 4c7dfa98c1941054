#include "whole_number.h"

#include <cmath>
#include <string>

namespace krv {

const TKRVVariant& WithoutFraction(const TKRVVariant& value, BaseType type, std::string_view field,
                                   TKRVVariant& whole) {
  const auto isWhole = [](BaseType any) {
    return IsBetween(BaseType::ShortInt, any, BaseType::Cardinal);
  };
  if (value.IsNull() || !isWhole(type) || !value.IsNumeric() || isWhole(value.DataType())) {
    return value;
  }
  constexpr long double kShownDigits = 1e15L;  // longer numbers are shown without their fraction
  const long double number = value.GetAsExtended(), rounded = std::nearbyint(number);
  if (number == rounded) return value;
  const std::string text = value.GetAsString();
  const bool isShown = rounded == 0 || text.find('.') != std::string::npos;
  if (isShown && std::abs(number) < kShownDigits) {
    throw EKRVException::CreateFmt(errors::FractionInWholeNumber,
                                   "%s is no whole number, which field '%s' of type %s needs", text,
                                   field, BaseTypeToSQLName(type));
  }
  whole.SetAsExtended(rounded);
  return whole;
}

}  // namespace krv
