/*
 * Adds, subtracts, multiplies, divides and negates typed variants in place, and tells which type
 * two operands share. Add, Multiply and Divide deal with nulls first and then go through Combine,
 * which carries the amount mark around Reckon. Reckon finds the common type, converts the operands
 * to it where needed and hands them to the calculation for that type. Subtract takes whole numbers
 * and pairs of dates or times directly and otherwise adds the negated operand. The type functions
 * announce result types without computing anything, so a change to what Reckon or Difference
 * yields has to be matched there.
 */
#include <cmath>
#include <limits>
#include <type_traits>
#include <vector>

#include "amount.h"
#include "native_errors.h"
#include "typed_value.h"
#include "value_conversion.h"

namespace krv {

namespace {

// The common type in arithmetic, by the left (row) and right operand's base type from Char on.
// clang-format off
constexpr uint8_t kCommonTypes[24][24] = {
    { 1,  2,  3,  4,  1,  1,  1,  1,  1,  1,  1,  1,  1,  1,  1,  1,  1,  0,  1,  0,  1,  1,  0,  0},
    { 2,  2,  2,  4,  2,  2,  2,  2,  2,  2,  2,  2,  2,  2,  2,  2,  2,  0,  2,  0,  2,  2,  0,  0},
    { 3,  2,  3,  4,  3,  3,  3,  3,  3,  3,  3,  3,  3,  3,  3,  3,  3,  0,  3,  0,  3,  3,  0,  0},
    { 4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  0,  4,  0,  4,  4,  0,  0},
    { 1,  2,  3,  4,  5,  6,  7,  8,  6,  7,  8, 12, 13, 14, 15, 16, 17,  0,  0,  0,  5, 22,  0,  0},
    { 1,  2,  3,  4,  6,  6,  7,  8,  6,  7,  8, 12, 13, 14, 15, 16, 17,  0,  0,  0,  6, 22,  0,  0},
    { 1,  2,  3,  4,  7,  7,  7,  8,  7,  7,  8, 12, 13, 14, 15, 16, 17,  0,  0,  0,  7, 22,  0,  0},
    { 1,  2,  3,  4,  8,  8,  8,  8,  8,  8,  8, 12, 13, 14, 15, 16, 17,  0,  0,  0,  8, 22,  0,  0},
    { 1,  2,  3,  4,  6,  6,  7,  8,  9, 10, 11, 12, 13, 14, 15, 16, 17,  0,  0,  0,  9, 22,  0,  0},
    { 1,  2,  3,  4,  7,  7,  7,  8, 10, 10, 11, 12, 13, 14, 15, 16, 17,  0,  0,  0, 10, 22,  0,  0},
    { 1,  2,  3,  4,  8,  8,  8,  8, 11, 11, 11, 12, 13, 14, 15, 16, 17,  0,  0,  0, 11, 22,  0,  0},
    { 1,  2,  3,  4, 12, 12, 12, 12, 12, 12, 12, 12, 13, 14, 15, 16, 17,  0,  0,  0, 12, 22,  0,  0},
    { 1,  2,  3,  4, 13, 13, 13, 13, 13, 13, 13, 13, 13, 14, 15, 16, 17,  0,  0,  0, 13, 22,  0,  0},
    { 1,  2,  3,  4, 14, 14, 14, 14, 14, 14, 14, 14, 14, 14, 15, 16, 17,  0,  0,  0, 14, 22,  0,  0},
    { 1,  2,  3,  4, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 17, 17,  0,  0,  0,  0,  0,  0,  0},
    { 1,  2,  3,  4, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 17, 16, 17,  0,  0,  0,  0,  0,  0,  0},
    { 1,  2,  3,  4, 17, 17, 17, 17, 17, 17, 17, 17, 17, 17, 17, 17, 17,  0,  0,  0,  0,  0,  0,  0},
    { 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0},
    { 1,  2,  3,  4,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  1,  0,  0,  0,  0,  0},
    { 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0},
    { 1,  2,  3,  4,  5,  6,  7,  8,  9, 10, 11, 12, 13, 14,  0,  0,  0,  0,  0,  0, 21,  0,  0,  0},
    { 1,  2,  3,  4, 22, 22, 22, 22, 22, 22, 22, 22, 13, 14,  0,  0,  0,  0,  0,  0,  0, 22,  0,  0},
    { 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0},
    { 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0},
};
// clang-format on

constexpr size_t kTypes = std::size(kCommonTypes);

// A type that holds every value of both types without loss.
BaseType HoldingType(BaseType left, BaseType right) {
  if (left == right) return left;
  if (IsInteger(left) && IsInteger(right)) return BaseType::LargeInt;
  // Beside MONEY, a double becomes the amount that it stands for.
  const auto hasDouble = [](BaseType type) {
    return IsBetween(BaseType::Float, type, BaseType::Extended) || type == BaseType::Currency;
  };
  if (hasDouble(left) && hasDouble(right) &&
      (left == BaseType::Currency || right == BaseType::Currency))
    return BaseType::Currency;
  // A double has 53 significant bits, so beside a LargeInt it would round 9007199254740993 to
  // 9007199254740992 and make two different numbers equal. Extended avoids that, and the shorter
  // whole numbers fit into a double.
  const auto isLong = [](BaseType type) {
    return type == BaseType::LargeInt || type == BaseType::Extended;
  };
  return isLong(left) || isLong(right) ? BaseType::Extended : BaseType::Float;
}

constexpr bool IsWhole(BaseType type) {
  return IsBetween(BaseType::ShortInt, type, BaseType::Cardinal);
}

// Whole numbers of all sizes are computed in 64 bits, so 200 + 100 of two Byte values is 300 and
// doesn't wrap.
BaseType ComputedType(BaseType type) { return IsWhole(type) ? BaseType::LargeInt : type; }

enum class Operation { Add, Multiply, Divide };

// Indexed by the numeric value of Operation, so the rows must keep the order of its enumerators.
constexpr struct {
  std::string_view sign;
  int32_t error;
} kOperations[] = {{"+", errors::AdditionImpossible},
                   {"*", errors::MultiplicationImpossible},
                   {"/", errors::QuotientImpossible}};

constexpr std::string_view kIntegerOverflow = "Integer overflow";

// A zero divisor or an overflowing quotient carries this code. A division refused for its types,
// or a divided time that is out of range, carries the one in kOperations.
EKRVException DivisionError(std::string_view reason) {
  return EKRVException::CreateFmt(errors::DivisionImpossible, "Division error: %s", reason);
}

int64_t Calculate(Operation operation, int64_t left, int64_t right) {
  int64_t result = 0;
  if (operation == Operation::Divide) {
    if (right == 0) throw DivisionError("Division by zero");
    // The one quotient that doesn't fit: it would be one more than INT64_MAX, and the bare
    // division would be undefined behaviour. Other quotients are cut towards zero, so 7 / 2 is 3
    // and -7 / 2 is -3.
    if (left == INT64_MIN && right == -1) throw DivisionError(kIntegerOverflow);
    return left / right;
  }
  const bool hasOverflow = operation == Operation::Add
                               ? __builtin_add_overflow(left, right, &result)
                               : __builtin_mul_overflow(left, right, &result);
  if (hasOverflow)
    throw EKRVException(kOperations[static_cast<size_t>(operation)].error, kIntegerOverflow);
  return result;
}

// Negative zero becomes zero: the two are equal, but would differ in hash tables keyed by bytes.
template <std::floating_point T>
T Calculate(Operation operation, T left, T right) {
  const bool divides = operation == Operation::Divide;
  // Negative zero compares equal to zero and is refused as well. Without this check 0 / 0 would
  // give a NaN, which the overflow test below lets pass.
  if (divides && right == 0) throw DivisionError("Division by zero");
  const T result = (operation == Operation::Add        ? left + right
                    : operation == Operation::Multiply ? left * right
                                                       : left / right) +
                   0;
  // Only an infinity that arises here is an overflow, as in 1e308 * 10 with doubles. One that an
  // operand already held goes through to the result.
  if (std::isinf(result) && std::isfinite(left) && std::isfinite(right)) {
    constexpr std::string_view kReason = "Floating point overflow";
    if (divides) throw DivisionError(kReason);
    throw EKRVException(kOperations[static_cast<size_t>(operation)].error, kReason);
  }
  return result;
}

// Only the days of the years 1 to 9999 can be written.
int32_t CheckDay(Operation operation, int64_t day) {
  // The bound is worked out once, on the first call. Within it a day fits into int32_t, so the
  // cast loses nothing.
  static const int64_t kLastDay = *DayFromCalendar({9999, 12, 31});
  if (IsBetween(int64_t{1}, day, kLastDay)) return static_cast<int32_t>(day);
  throw EKRVException(kOperations[static_cast<size_t>(operation)].error, "Date out of range");
}

TKRVTimeStamp Calculate(Operation operation, TKRVTimeStamp left, TKRVTimeStamp right) {
  left = ToClockTime(left);
  right = ToClockTime(right);
  // A time alone has no day to add to the other's.
  if (left.Date == kEmptyDate) std::swap(left, right);
  const int64_t time = Calculate(operation, int64_t{left.Time}, int64_t{right.Time});
  // After the swap, an empty date on the left means that neither side has one. The sum is then a
  // time of day again: 23:00 plus 02:00 is 01:00.
  if (left.Date == kEmptyDate) return {kEmptyDate, ToTimeOfDay(time)};
  // The marker for a missing date isn't a day to be counted and must stay out of the sum of days.
  const bool timeAlone = operation == Operation::Add && right.Date == kEmptyDate;
  const int64_t day =
      timeAlone ? left.Date : Calculate(operation, int64_t{left.Date}, int64_t{right.Date});
  // Whole days in the time move on to the date. For 23:00 plus 02:00, 82800000 + 7200000 is
  // 90000000 ms; 3600000 of them stay as the time of day, and the other 86400000 add one day.
  const int32_t timeOfDay = ToTimeOfDay(time);
  return {CheckDay(operation, day + (time - timeOfDay) / kMillisecondsPerDay), timeOfDay};
}

// The difference of two moments, in the unit in which it can be added again.
TKRVVariant Difference(const TKRVVariant& left, const TKRVVariant& right) {
  TKRVVariant result;
  const BaseType type = GetDifferenceType(left.DataType(), right.DataType());
  if (type == BaseType::LargeInt) {
    // Widened before the subtraction, so that it can't overflow int32_t.
    result.Put(type, int64_t{left.As<int32_t>()} - right.As<int32_t>());
    return result;
  }
  const TKRVTimeStamp from = ToClockTime(left.GetAsTimeStamp());
  const TKRVTimeStamp to = ToClockTime(right.GetAsTimeStamp());
  const bool isTimeAlone = to.Date == kEmptyDate;
  // GetDifferenceType knows only the types. A DateTime that turns out to hold a time alone is
  // therefore refused here, when a real date is to be taken from it.
  if (type == BaseType::None || (from.Date == kEmptyDate && !isTimeAlone)) {
    throw EKRVException::CreateFmt(errors::AdditionImpossible, "Cannot take %s from %s",
                                   BaseTypeToSQLName(right.DataType()),
                                   BaseTypeToSQLName(left.DataType()));
  }
  if (isTimeAlone && from.Date != kEmptyDate) {
    // Taking a time from a moment is adding its negative. Calculate then moves the day if midnight
    // is crossed and checks that the day is still in range.
    result.Put(BaseType::DateTime, Calculate(Operation::Add, from, {kEmptyDate, -to.Time}));
    return result;
  }
  // One quotient, so that equal spans are equal numbers on every day.
  const int64_t span =
      (int64_t{from.Date} - to.Date) * kMillisecondsPerDay + (int64_t{from.Time} - to.Time);
  // One day and six hours are 108000000 ms and give 1.25. Two moments without a date get here,
  // too: their equal markers cancel out, and the time between them is left.
  result.Put(BaseType::Float, static_cast<double>(span) / kMillisecondsPerDay);
  return result;
}

template <class T>
void CalculateIn(Operation operation, TKRVVariant& value, const TKRVVariant& other) {
  value.Put(value.DataType(), Calculate(operation, value.As<T>(), other.As<T>()));
}

constexpr bool IsDouble(BaseType type) {
  return type == BaseType::Float || type == BaseType::Currency;
}

// Computes with amounts. The result is an amount, too, and rounded to the decimal number that it stands for.
template <std::floating_point T>
T CalculateAmount(Operation operation, T left, T right) {
  const T result = Calculate(operation, left, right);
  const T size =
      operation == Operation::Add ? std::abs(left) + std::abs(right) : 2 * std::abs(result);
  // In a sum the error grows with the operands, not with the result: 1000000.1 - 1000000 gives
  // 0.09999999997671694, which is off by little beside a million but by much beside 0.1. A product
  // or a quotient is off in proportion to itself.
  return ToShortDecimal(result, GetAmountError(static_cast<double>(size)));
}

// Both values must hold a double, that is, be Float or Currency. Money is settled before it is
// stored, while a Float keeps the rounded decimal as it is.
void CalculateAmount(Operation operation, BaseType type, TKRVVariant& value,
                     const TKRVVariant& other) {
  const double amount = CalculateAmount(operation, value.As<double>(), other.As<double>());
  value.Put(type, type == BaseType::Currency ? SettleAmount(amount) : amount);
}

void Join(TKRVVariant& value, const TKRVVariant& other) {
  // Data includes the closing zero, which takes two bytes in wide text. The left one is dropped
  // and the right one ends the result, so "ab" and "cd" with 3 bytes each make 5 bytes. Both texts
  // must have the same width, which the conversion in Reckon sees to.
  const size_t terminator = value.IsWideString() ? 2 : 1;
  const auto left = value.Data().first(value.Data().size() - terminator);
  const auto right = other.Data();
  // Built apart, because left still points into the data that SetData replaces.
  std::vector<std::byte> joined;
  joined.reserve(left.size() + right.size());
  joined.insert(joined.end(), left.begin(), left.end());
  joined.insert(joined.end(), right.begin(), right.end());
  value.SetData(joined, value.DataType());
}

bool IsFraction(const TKRVVariant& value) {
  return value.IsNumeric() && !IsWhole(value.DataType());
}

// A time that is multiplied or divided. Unlike a sum, it doesn't start again at midnight: hours are meant then.
template <class T>
int32_t ScaleTime(Operation operation, T left, T right) {
  const T result = Calculate(operation, left, right);
  // 13:00 * 2 is 93600000 ms and beyond the 86400000 of a day, while 08:00 * 1.5 gives 43200000,
  // which is 12:00. A NaN fails this test and ends in the error, too.
  if (-kMillisecondsPerDay < result && result < kMillisecondsPerDay)
    return ToTimeOfDay(std::llround(result));
  throw EKRVException(
      kOperations[static_cast<size_t>(operation)].error,
      "A TIME ends at 24 hours. Its number of hours is CAST(time AS FLOAT) / 3600000");
}

void Reckon(Operation operation, TKRVVariant& value, const TKRVVariant& given, bool isAmount) {
  if (IsWhole(value.DataType()) && IsWhole(given.DataType())) {
    return value.Put(BaseType::LargeInt,
                     Calculate(operation, ReadInteger(value), ReadInteger(given)));
  }
  const BaseType common = ComputedType(GetCommonBaseDataType(value.DataType(), given.DataType()));
  const auto fail = [&] {
    const auto& [sign, code] = kOperations[static_cast<size_t>(operation)];
    return EKRVException::CreateFmt(code, "Not numeric argument in numeric operator '%s'%s", sign,
                                    kTextHint);
  };
  if (common == BaseType::None) throw fail();
  // Text can be joined but not multiplied or divided, so a common type of text is refused for the
  // other two operations.
  if (IsBaseStringType(common) && operation != Operation::Add) throw fail();

  const bool isScaled = common == BaseType::Time && operation != Operation::Add;
  if (isScaled) {
    // Whole operands divide as integers, which cuts off the rest: 1 ms / 2 is 0. As soon as one of
    // them is a fraction, the result is rounded instead: 1 ms / 2.0 is 0.5 and becomes 1.
    const bool isWhole = !IsFraction(value) && !IsFraction(given);
    return value.Put(common, isWhole
                                 ? ScaleTime(operation, ReadInteger(value), ReadInteger(given))
                                 : ScaleTime(operation, value.GetAsDouble(), given.GetAsDouble()));
  }
  const bool givesAmount = isAmount && (IsDouble(common) || common == BaseType::Extended);
  // Float and Currency both hold a double, so such a pair needs no conversion. Only the type of
  // the result comes from common.
  if (givesAmount && IsDouble(value.DataType()) && IsDouble(given.DataType()))
    return CalculateAmount(operation, common, value, given);
  // Beside an amount, a SINGLE is the decimal that it shows.
  const TPurpose purpose = givesAmount ? TPurpose::Mixture : TPurpose::Operand;
  TKRVVariant converted;
  // The operand is converted before value is changed. In the other order, a value combined with
  // itself would be read after its own conversion.
  if (given.DataType() != common) converted = ConvertValue(given, common, purpose);
  const TKRVVariant& other = given.DataType() != common ? converted : given;
  if (value.DataType() != common) value = ConvertValue(value, common, purpose);
  switch (common) {
    case BaseType::Char:
    case BaseType::String:
    case BaseType::WideChar:
    case BaseType::WideString:
      return Join(value, other);
    // Two whole numbers have returned above, so at least one operand here was of another kind and
    // has been converted.
    case BaseType::LargeInt:
      return CalculateIn<int64_t>(operation, value, other);
    case BaseType::Date:
      // Computed in 64 bits, so that a huge number of days is refused by CheckDay and doesn't wrap
      // into a valid date.
      return value.Put(common, CheckDay(operation, Calculate(operation, ReadInteger(value),
                                                             ReadInteger(other))));
    // Only sums arrive here, since products and quotients have left through ScaleTime.
    case BaseType::Time:
      return value.Put(common,
                       ToTimeOfDay(Calculate(operation, ReadInteger(value), ReadInteger(other))));
    case BaseType::Single:
      return CalculateIn<float>(operation, value, other);
    case BaseType::Float:
    case BaseType::Currency:
      if (givesAmount) return CalculateAmount(operation, common, value, other);
      return CalculateIn<double>(operation, value, other);
    case BaseType::Extended: {
      const long double left = value.GetAsExtended(), right = other.GetAsExtended();
      return value.SetAsExtended(givesAmount ? CalculateAmount(operation, left, right)
                                             : Calculate(operation, left, right));
    }
    case BaseType::DateTime:
      return CalculateIn<TKRVTimeStamp>(operation, value, other);
    case BaseType::Logical:
      return value.SetAsBoolean(value.GetAsBoolean() || other.GetAsBoolean());
    default:
      throw fail();
  }
}

// Neither value is null.
void Combine(Operation operation, TKRVVariant& value, const TKRVVariant& given) {
  // Read before Reckon writes the result over value. One marked operand is enough to make the
  // result an amount.
  const bool isAmount = value.IsAmount() || given.IsAmount();
  Reckon(operation, value, given, isAmount);
  value.MarkAmount(isAmount);
}

}  // namespace

BaseType GetCommonBaseDataType(BaseType left, BaseType right, bool forComparison) {
  const size_t row = static_cast<size_t>(left) - 1;
  const size_t column = static_cast<size_t>(right) - 1;
  // A type numbered 0 has become the largest size_t through the subtraction and fails this test as
  // well.
  if (row >= kTypes || column >= kTypes) return BaseType::None;
  const auto isText = [](BaseType type) {
    return IsBaseStringType(type) || type == BaseType::Memo || type == BaseType::WideMemo;
  };
  // Bytes can be compared with bytes and with text, but with nothing else. The answer Blob makes
  // Compare go by the content.
  if (forComparison && (HoldsBytes(left) || HoldsBytes(right))) {
    const auto hasBytes = [&](BaseType type) { return HoldsBytes(type) || isText(type); };
    return hasBytes(left) && hasBytes(right) ? BaseType::Blob : BaseType::None;
  }
  // A wide memo is settled before the table is read: it goes together with text alone, and as wide
  // text.
  if (left == BaseType::WideMemo || right == BaseType::WideMemo)
    return isText(left) && isText(right) ? BaseType::WideString : BaseType::None;
  const auto common = static_cast<BaseType>(kCommonTypes[row][column]);
  // A date and a part of a day are a moment.
  const bool hasFraction = IsBetween(BaseType::Single, left, BaseType::Extended) ||
                           IsBetween(BaseType::Single, right, BaseType::Extended);
  if (!forComparison && common == BaseType::Date && hasFraction) return BaseType::DateTime;
  // Arithmetic ends here with the answer of the table. What follows serves comparison only.
  if (!forComparison || common == BaseType::None) return common;
  // Beside a time, the time of day of a moment is meant.
  if (std::min(left, right) == BaseType::Time && std::max(left, right) == BaseType::DateTime)
    return BaseType::Time;
  // Text is compared with a date as a date, which may have a time.
  const auto asMoment = [](BaseType type) {
    return type == BaseType::Date ? BaseType::DateTime : type;
  };
  if (IsBaseStringType(left) && IsBaseDateTimeType(right)) return asMoment(right);
  if (IsBaseStringType(right) && IsBaseDateTimeType(left)) return asMoment(left);
  if (IsBaseStringType(common) || common == BaseType::DateTime) return common;
  // In a comparison, rounding an operand could make unequal numbers equal, so the answer of the
  // table gives way to a type that has room for both.
  return HoldingType(left, right);
}

AdvancedType GetCommonAdvancedDataType(AdvancedType left, AdvancedType right, bool forComparison) {
  const BaseType leftBase = AdvancedTypeToBaseType(left);
  const BaseType rightBase = AdvancedTypeToBaseType(right);
  const BaseType common = GetCommonBaseDataType(leftBase, rightBase, forComparison);
  if (common == BaseType::None) return AdvancedType::None;
  // An operand's own advanced type is preferred, the left one first, because going back through
  // the base type could lose what it tells beyond that.
  if (common == leftBase) return left;
  return common == rightBase ? right : BaseTypeToAdvancedType(common);
}

AdvancedType GetHoldingDataType(AdvancedType left, AdvancedType right) {
  const BaseType leftBase = AdvancedTypeToBaseType(left);
  const BaseType rightBase = AdvancedTypeToBaseType(right);
  const auto isMemo = [](BaseType type) {
    return type == BaseType::Memo || type == BaseType::WideMemo;
  };
  const auto isWide = [](BaseType type) {
    return type == BaseType::WideMemo || IsBaseWideStringType(type);
  };
  if (isMemo(leftBase) || isMemo(rightBase)) {
    const BaseType other = isMemo(leftBase) ? rightBase : leftBase;
    // The other side fits into a memo if it is a memo itself or has a common type with text.
    const bool hasText =
        isMemo(other) || GetCommonBaseDataType(BaseType::String, other) != BaseType::None;
    if (!hasText) return AdvancedType::None;
    if (isWide(leftBase) || isWide(rightBase)) return AdvancedType::WideMemo;
    return isMemo(leftBase) ? left : right;
  }

  // Money beside fractions is the only pair of numbers whose common type depends on their order.
  const auto isFraction = [](BaseType type) {
    return IsBetween(BaseType::Single, type, BaseType::Extended);
  };
  // A SINGLE has no room for all whole numbers of more than 16 bits.
  const auto isLong = [](BaseType type) {
    return type == BaseType::Integer || type == BaseType::Cardinal || type == BaseType::LargeInt;
  };
  // The first whole number that a SINGLE has to round is 16777217, or 2^24 + 1. A Float keeps all
  // values of Integer and Cardinal exactly.
  if ((leftBase == BaseType::Single && isLong(rightBase)) ||
      (rightBase == BaseType::Single && isLong(leftBase)))
    return AdvancedType::Float;
  const BaseType beside = leftBase == BaseType::Currency ? rightBase : leftBase;
  // Naming the type here gives the same answer in either order of the operands.
  if ((leftBase == BaseType::Currency || rightBase == BaseType::Currency) && isFraction(beside)) {
    return beside == BaseType::Extended ? AdvancedType::Extended : AdvancedType::Float;
  }
  return GetCommonAdvancedDataType(left, right);
}

BaseType GetDifferenceType(BaseType left, BaseType right) {
  if (!IsBaseDateTimeType(left) || !IsBaseDateTimeType(right)) {
    return ComputedType(GetCommonBaseDataType(left, right));
  }
  // Two dates differ by days and two times by milliseconds, both whole numbers. Two moments, or a
  // moment and a date, differ by days with a fraction, and nothing with a date can be taken from a
  // time. Difference branches on these answers.
  if (left == right && left != BaseType::DateTime) return BaseType::LargeInt;
  if (right == BaseType::Time) return BaseType::DateTime;
  return left == BaseType::Time ? BaseType::None : BaseType::Float;
}

AdvancedType GetComputedDataType(AdvancedType type) {
  return IsWhole(AdvancedTypeToBaseType(type)) ? AdvancedType::LargeInt : type;
}

void TKRVVariant::Add(const TKRVVariant& other) {
  if (other.null_) {
    // Adding null leaves text as it is, but turns a value of another type into null.
    if (!IsString()) SetNull();
  } else if (null_) {
    // A missing number or text counts as nothing. Without its date, a time or a number of days has no
    // meaning.
    const bool lacksDate = IsDateTime() || (other.type_ == BaseType::Time && !IsString());
    if (lacksDate) return;
    // A missing Float plus the whole number 3 thus becomes the fraction 3, and dividing that by 2
    // gives 1.5 rather than 1.
    if (type_ != other.type_ && IsFraction(*this) && other.IsNumeric()) {
      // Beside a missing fraction, a whole number is a fraction, too, and doesn't divide as a whole one.
      SetAsInteger(0);
      Combine(Operation::Add, *this, other);
    } else {
      *this = other;
    }
  } else {
    Combine(Operation::Add, *this, other);
  }
}

void TKRVVariant::Subtract(const TKRVVariant& other) {
  if (!null_ && !other.null_ && IsWhole(type_) && IsWhole(other.type_)) {
    int64_t difference = 0;
    // Subtracted directly rather than negated and added: -1 - INT64_MIN is INT64_MAX and fits,
    // although INT64_MIN itself can't be negated.
    if (__builtin_sub_overflow(ReadInteger(*this), ReadInteger(other), &difference))
      throw EKRVException(errors::AdditionImpossible, kIntegerOverflow);
    MarkAmount(isAmount_ || other.isAmount_);
    return PutResult(BaseType::LargeInt, difference);
  }
  if (other.IsDateTime() && (null_ || IsDateTime())) {
    // The null gets the type that the difference would have had.
    if (null_ || other.null_) return Clear(GetDifferenceType(type_, other.type_));
    *this = Difference(*this, other);
    return;
  }
  TKRVVariant negative = other;
  // Negate refuses a Time, so the sign is turned here, in the copy that leaves other unchanged.
  if (IsNumeric() && other.type_ == BaseType::Time && !other.null_) {
    negative.Put(BaseType::Time, -other.As<int32_t>());  // from the time between two others
  } else {
    // A null passes through Negate unchanged and is dealt with in Add. So a missing number minus 5
    // is -5, while 5 minus null is null.
    negative.Negate();
  }
  Add(negative);
}

void TKRVVariant::Multiply(const TKRVVariant& other) {
  // Unlike in Add, a null on either side gives null.
  if (other.null_) SetNull();
  if (!null_) Combine(Operation::Multiply, *this, other);
}

void TKRVVariant::Divide(const TKRVVariant& other) {
  // Null is settled before the divisor is looked at, so null / 0 is null and throws nothing.
  if (other.null_) SetNull();
  if (!null_) Combine(Operation::Divide, *this, other);
}

void TKRVVariant::Negate() {
  if (null_) return;
  if (IsWhole(type_)) {
    int64_t negative = 0;
    // Computed in 64 bits, so a ShortInt of -128 becomes 128. Only INT64_MIN has no negative and
    // throws.
    if (__builtin_sub_overflow(int64_t{0}, ReadInteger(*this), &negative))
      throw EKRVException(errors::NegationImpossible, kIntegerOverflow);
    return PutResult(BaseType::LargeInt, negative);
  }
  switch (type_) {
    // Subtracted from 0 instead of using a minus sign, which would turn 0 into a negative zero
    // with different bytes.
    case BaseType::Single:
      return PutResult(type_, 0 - As<float>());
    case BaseType::Float:
    case BaseType::Currency:
      return PutResult(type_, 0 - As<double>());
    case BaseType::Extended: {
      // Saved first, because the mark is set again after SetAsExtended has written the number.
      const bool isAmount = isAmount_;
      SetAsExtended(0 - GetAsExtended());
      return MarkAmount(isAmount);
    }
    case BaseType::Logical:
      return SetAsBoolean(!GetAsBoolean());
    // Dates, times and text end here, so Subtract also throws when the operand to take away is
    // text that isn't null.
    default:
      throw EKRVException::CreateFmt(errors::NegationImpossible,
                                     "Cannot invert value with not numeric type '%s'%s",
                                     BaseTypeToSQLName(type_), kTextHint);
  }
}

}  // namespace krv
