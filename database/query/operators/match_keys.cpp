/*
 * Maps values to positions and hashes, so that numbers or dates of different types can be matched
 * with each other. Text is hashed as text, and other values by their position as a double. Neither
 * result proves equality.
 */
#include "match_keys.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "collation.h"
#include "integer_field.h"

namespace krv {

TValueKind KindOfValues(BaseType type) {
  if (IsBaseNumericType(type)) return TValueKind::Number;
  if (IsBaseStringType(type) || type == BaseType::Memo || type == BaseType::WideMemo)
    return TValueKind::Text;
  if (type == BaseType::Date || type == BaseType::DateTime) return TValueKind::Date;
  return type == BaseType::Time ? TValueKind::Time : TValueKind::None;
}

double GetMatchPosition(const TKRVVariant& value) {
  const BaseType type = value.DataType();
  if (IsIntegerType(type) || type == BaseType::Date || type == BaseType::Time) {
    // Doubles hold integers exactly only up to 2^53; 9007199254740993 and 9007199254740992 share a
    // position.
    return static_cast<double>(LoadInteger(type, value.Data().data()));
  }
  if (type == BaseType::DateTime) {
    const auto stamp = value.As<TKRVTimeStamp>();
    // Noon on day 100 gives 100.5. The clamp keeps an out-of-range time from moving the position
    // beyond the next day's start or before its own.
    return stamp.Date + std::clamp(double(stamp.Time) / kMillisecondsPerDay, 0.0, 1.0);
  }
  // NaN sorts after all numbers. Adding zero turns a negative zero into zero.
  const double number = value.GetAsDouble();
  // NaN therefore shares its position with positive infinity.
  return std::isnan(number) ? std::numeric_limits<double>::infinity() : number + 0.0;
}

uint64_t GetMatchHash(const TKRVVariant& value) {
  const std::span<const std::byte> data = value.Data();
  if (value.IsWideString() || value.DataType() == BaseType::WideMemo)
    return HashWideText(data.data(), data.size());
  if (KindOfValues(value.DataType()) == TValueKind::Text)
    return HashText({reinterpret_cast<const char*>(data.data()), data.size()});
  return HashMatchPosition(GetMatchPosition(value));
}

}  // namespace krv
