// A value is read as one of a few things (whole number, number, text, time stamp) and written as
// the wanted type from there.

#include "value_conversion.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <concepts>
#include <iterator>
#include <limits>
#include <string>
#include <utility>

#include "amount.h"
#include "code_page.h"
#include "native_errors.h"
#include "utf8.h"

namespace krv {

namespace {

// Thrown when a value can't be converted, or the type can't hold the number. ConvertValue turns them into errors that
// name the types.
struct NoConversion {};
struct OutOfRange {};

std::string_view WithoutBlanksAround(std::string_view text) {
  const size_t first = text.find_first_not_of(' ');
  if (first == std::string_view::npos) throw NoConversion();
  return text.substr(first, text.find_last_not_of(' ') - first + 1);
}

// Without blanks around and without a leading plus.
std::string_view NumberText(std::string_view text) {
  text = WithoutBlanksAround(text);
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
  return text;
}

int64_t IntegerFromText(std::string_view text) {
  text = NumberText(text);
  int64_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (end != text.data() + text.size()) throw NoConversion();
  if (error == std::errc::result_out_of_range) throw OutOfRange();
  if (error != std::errc()) throw NoConversion();
  return value;
}

// The number of significant digits: without the zeros around them, and without the exponent.
int64_t CountDigits(std::string_view text) {
  constexpr std::string_view kDigits = "123456789";
  text = text.substr(0, text.find_first_of("eE"));
  text = text.substr(0, text.find_last_of(kDigits) + 1);
  text.remove_prefix(std::min(text.find_first_of(kDigits), text.size()));
  return std::ranges::count_if(text, [](char c) { return c >= '0' && c <= '9'; });
}

// A text means the same number as if it stood in a statement without quotes, where a fraction is a double.
// Only an EXTENDED takes more digits than that has.
long double FloatFromText(std::string_view text, bool isExtended) {
  text = NumberText(text);
  const char first = text[text[0] == '-' && text.size() > 1 ? 1 : 0];
  if (first != '.' && (first < '0' || first > '9')) throw NoConversion();  // no "inf", no "nan"
  const bool isLong = CountDigits(text) > std::numeric_limits<double>::max_digits10;
  if (!(isExtended && isLong) && text.find_first_of(".eE") != std::string_view::npos) {
    double value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (end != text.data() + text.size()) throw NoConversion();
    if (error == std::errc()) return value;
  }
  long double value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) throw NoConversion();
  return value;
}

int64_t Truncate(long double value) {
  constexpr long double kLimit = 9223372036854775808.0L;
  if (!(value >= -kLimit && value < kLimit)) throw OutOfRange();
  return static_cast<int64_t>(value);
}

double RoundCurrency(long double value) {
  return static_cast<double>(std::nearbyint(value * 10000) / 10000);
}

// Fifteen digits, which hide what a binary fraction adds to a decimal one; exponents as "1.5E20".
template <std::floating_point T>
std::string FloatToText(T number) {
  char text[64];
  number += 0;  // no minus before a zero
  const auto end = std::to_chars(text, std::end(text), number, std::chars_format::general, 15).ptr;
  std::string result(text, end);
  const size_t exponent = result.find('e');
  if (exponent == std::string::npos) return result;
  const int power = std::atoi(result.c_str() + exponent + 1);
  return result.substr(0, exponent) + 'E' + std::to_string(power);
}

// All digits up to the fourth decimal, and no exponent: large amounts keep their cents.
std::string CurrencyToText(long double amount) {
  char text[std::numeric_limits<double>::max_exponent10 + 2];
  const double rounded = RoundCurrency(amount) + 0.0;  // no minus before a zero
  return {text, std::to_chars(text, std::end(text), rounded, std::chars_format::fixed).ptr};
}

// Groups of types whose values are read and written alike.
enum class Kind { Text, WideText, Bytes, Integer, Float, Date, Time, Stamp, Logical, None };

Kind KindOf(BaseType type) {
  switch (type) {
    case BaseType::Char:
    case BaseType::String:
      return Kind::Text;
    case BaseType::WideChar:
    case BaseType::WideString:
      return Kind::WideText;
    case BaseType::Blob:
    case BaseType::Memo:
    case BaseType::WideMemo:
      return Kind::Bytes;
    case BaseType::ShortInt:
    case BaseType::SmallInt:
    case BaseType::Integer:
    case BaseType::LargeInt:
    case BaseType::Byte:
    case BaseType::Word:
    case BaseType::Cardinal:
      return Kind::Integer;
    case BaseType::Single:
    case BaseType::Float:
    case BaseType::Extended:
    case BaseType::Currency:
      return Kind::Float;
    case BaseType::Date:
      return Kind::Date;
    case BaseType::Time:
      return Kind::Time;
    case BaseType::DateTime:
      return Kind::Stamp;
    case BaseType::Logical:
      return Kind::Logical;
    case BaseType::None:
    case BaseType::Bytes:
    case BaseType::VarBytes:
      return Kind::None;
  }
  return Kind::None;
}

bool IsText(Kind kind) {
  return kind == Kind::Text || kind == Kind::WideText || kind == Kind::Bytes;
}
bool IsMoment(Kind kind) { return kind == Kind::Date || kind == Kind::Time || kind == Kind::Stamp; }

bool CanConvert(BaseType from, BaseType to) {
  const Kind source = KindOf(from);
  const Kind target = KindOf(to);
  if (IsBaseBytesType(to)) return IsBaseBytesType(from) || IsText(source);
  if (IsBaseBytesType(from)) return to == BaseType::Blob;
  if (source == Kind::None || target == Kind::None) return false;
  // A large object of unknown content is text at most.
  if (from == BaseType::Blob || to == BaseType::Blob) return IsText(source) && IsText(target);
  if (to == BaseType::Memo || to == BaseType::WideMemo) return true;
  if (source == Kind::Logical) return !IsMoment(target) && to != BaseType::Currency;
  return from != BaseType::Currency || !IsMoment(target);
}

std::string TextOf(const TKRVVariant& value) {
  switch (KindOf(value.DataType())) {
    case Kind::Text:
      return std::string(value.Text());
    case Kind::WideText:
      return NarrowText(value.GetAsWideString());
    case Kind::Bytes: {
      const auto data = value.Data();
      if (value.DataType() != BaseType::WideMemo) {
        return {reinterpret_cast<const char*>(data.data()), data.size()};
      }
      TKRVVariant wide;
      wide.SetData(data, BaseType::WideString);
      return NarrowText(wide.GetAsWideString());
    }
    case Kind::Integer:
      return std::to_string(ReadInteger(value));
    case Kind::Float:
      if (value.DataType() == BaseType::Currency) return CurrencyToText(value.As<double>());
      if (value.DataType() == BaseType::Single) return FloatToText(WidenDecimal(value.As<float>()));
      if (value.DataType() == BaseType::Float) return FloatToText(value.As<double>());
      return FloatToText(ReadFloat(value));
    case Kind::Date: {
      const auto day = value.As<int32_t>();
      return day == kEmptyDate ? "" : DateToText(day);
    }
    case Kind::Time:
      return TimeToText(value.As<int32_t>());
    case Kind::Stamp:
      return TimeStampToText(value.As<TKRVTimeStamp>());
    case Kind::Logical:
      return value.As<int16_t>() ? "True" : "False";
    case Kind::None:
      break;
  }
  throw NoConversion();
}

long double FloatOf(TKRVTimeStamp stamp) {
  stamp = ToClockTime(stamp);
  return (stamp.Date == kEmptyDate ? 0.0L : stamp.Date) +
         static_cast<long double>(stamp.Time) / kMillisecondsPerDay;
}

int64_t IntegerOf(const TKRVVariant& value) {
  const Kind kind = KindOf(value.DataType());
  if (IsText(kind)) return IntegerFromText(TextOf(value));
  if (kind == Kind::Float) return Truncate(ReadShownNumber(value));
  if (kind == Kind::Stamp) return value.As<TKRVTimeStamp>().Date;
  return ReadInteger(value);
}

template <std::integral T>
T IntegerAs(const TKRVVariant& value) {
  const int64_t number = IntegerOf(value);
  if (!std::in_range<T>(number)) throw OutOfRange();
  return static_cast<T>(number);
}

long double FloatOf(const TKRVVariant& value, bool isExtended = false) {
  const Kind kind = KindOf(value.DataType());
  if (IsText(kind)) return FloatFromText(TextOf(value), isExtended);
  if (kind == Kind::Stamp) return FloatOf(value.As<TKRVTimeStamp>());
  return ReadFloat(value);
}

// A negative zero becomes zero: the two are equal, but would differ in hash tables keyed by bytes.
template <std::floating_point T>
T FloatAs(const TKRVVariant& value) {
  const long double number = FloatOf(value, std::same_as<T, long double>);
  const T result = static_cast<T>(number) + 0;
  if (std::isinf(result) && std::isfinite(number)) throw OutOfRange();
  return result;
}

int32_t DayOf(const TKRVVariant& value) {
  const Kind kind = KindOf(value.DataType());
  const bool isTimeAlone =
      kind == Kind::Time || (kind == Kind::Stamp && value.As<TKRVTimeStamp>().Date == kEmptyDate);
  if (isTimeAlone) throw NoConversion();
  if (!IsText(kind)) return IntegerAs<int32_t>(value);
  const auto day = DateFromText(TextOf(value));
  if (!day) throw NoConversion();
  return *day;
}

int32_t TimeOf(const TKRVVariant& value) {
  const Kind kind = KindOf(value.DataType());
  if (kind == Kind::Stamp) return ToClockTime(value.As<TKRVTimeStamp>()).Time;
  if (IsText(kind)) {
    const auto time = TimeFromText(TextOf(value));
    if (!time) throw NoConversion();
    return *time;
  }
  if (kind == Kind::Date) return 0;  // when the day begins
  if (kind == Kind::Float) {
    // A number below 1 is the part of a day that lies between two moments, and others are milliseconds. But
    // fractions of less than a second are rare: such a number is one of days, too many for a clock.
    constexpr long double kSecond = 1000;
    const long double number = ReadShownNumber(value), size = std::abs(number);
    if (size < 1) return static_cast<int32_t>(std::nearbyint(number * kMillisecondsPerDay));
    if (size < kSecond) throw OutOfRange();
  }
  return IntegerAs<int32_t>(value);
}

TKRVTimeStamp StampOf(const TKRVVariant& value) {
  const Kind kind = KindOf(value.DataType());
  if (kind == Kind::Time) return {kEmptyDate, value.As<int32_t>()};
  if (IsText(kind)) {
    const auto stamp = TimeStampFromText(TextOf(value));
    if (!stamp) throw NoConversion();
    return *stamp;
  }
  if (kind != Kind::Float) return {IntegerAs<int32_t>(value), 0};
  const long double number = ReadFloat(value);
  if (!(std::abs(number) < INT32_MAX)) throw OutOfRange();
  TKRVTimeStamp stamp{static_cast<int32_t>(number), 0};
  stamp.Time =
      static_cast<int32_t>(std::nearbyint((number - std::trunc(number)) * kMillisecondsPerDay));
  return stamp.Time < kMillisecondsPerDay ? stamp : TKRVTimeStamp{stamp.Date + 1, 0};
}

bool TruthOf(const TKRVVariant& value) {
  const Kind kind = KindOf(value.DataType());
  if (IsText(kind)) {
    const std::string whole = UpperCase(TextOf(value));
    const std::string_view text = WithoutBlanksAround(whole);
    constexpr std::string_view kTrue[] = {"1", "TRUE", "T", "YES", "Y"};
    constexpr std::string_view kFalse[] = {"0", "FALSE", "F", "NO", "N"};
    const bool isTrue = std::ranges::find(kTrue, text) != std::end(kTrue);
    if (!isTrue && std::ranges::find(kFalse, text) == std::end(kFalse)) throw NoConversion();
    return isTrue;
  }
  if (kind == Kind::Float) return ReadFloat(value) != 0;
  if (kind == Kind::Date) return value.As<int32_t>() != kEmptyDate;
  if (kind == Kind::Stamp) return value.As<TKRVTimeStamp>() != TKRVTimeStamp{kEmptyDate, 0};
  return ReadInteger(value) != 0;
}

void PutBytes(TKRVVariant& value, BaseType type, const void* data, size_t size) {
  value.SetData({static_cast<const std::byte*>(data), size}, type);
}

std::u16string ReadWide(std::span<const std::byte> bytes) {
  std::u16string text(bytes.size() / 2, u'\0');
  std::memcpy(text.data(), bytes.data(), text.size() * 2);
  return text;
}

// Whether the bytes are valid UTF-16: older programs have also stored other data in memos.
bool IsWideText(std::span<const std::byte> bytes) {
  const std::u16string text = ReadWide(bytes);
  return bytes.size() % 2 == 0 && WideTextFromUtf8(WideTextToUtf8(text)) == text;
}

// Text becomes UTF-8 in bytes. A large object that may be no text is copied unchanged.
void PutBytesOf(const TKRVVariant& from, BaseType type, TKRVVariant& to) {
  const BaseType given = from.DataType();
  const bool isText = from.IsString() || (given == BaseType::WideMemo && IsWideText(from.Data()));
  if (!isText) return to.SetData(from.Data(), type);
  std::string room;
  const std::string_view utf8 = ReadUtf8(from, room);
  PutBytes(to, type, utf8.data(), utf8.size());
}

// Text of one or two bytes a character, in a memo or not.
void PutText(const TKRVVariant& from, BaseType type, TKRVVariant& to) {
  const bool isWide = IsBaseWideStringType(type) || type == BaseType::WideMemo;
  const std::span<const std::byte> content = from.Content();
  if (isWide ? from.HasWideText() : from.HasNarrowText()) return to.SetData(content, type);
  std::u16string wide;
  if (from.HasWideText()) {
    wide = ReadWide(content);
  } else if (from.DataType() == BaseType::Blob) {
    // A memo keeps bytes that aren't text.
    if (IsBaseBlobType(type) && !HoldsText(from)) return to.SetData(content, type);
    std::string room;
    wide = WideTextFromUtf8(ReadUtf8(from, room)).value_or(std::u16string());
  } else {
    const std::string text =
        from.HasNarrowText()
            ? std::string(reinterpret_cast<const char*>(content.data()), content.size())
            : TextOf(from);
    if (!isWide) return PutBytes(to, type, text.data(), text.size());
    wide = WidenText(text);
  }
  if (isWide) return PutBytes(to, type, wide.data(), wide.size() * 2);
  const std::string text = NarrowText(wide);
  PutBytes(to, type, text.data(), text.size());
}

TKRVVariant Convert(const TKRVVariant& value, BaseType type) {
  TKRVVariant result;
  switch (type) {
    case BaseType::Char:
    case BaseType::String:
    case BaseType::WideChar:
    case BaseType::WideString:
    case BaseType::Memo:
    case BaseType::WideMemo:
      PutText(value, type, result);
      break;
    case BaseType::Blob:
    case BaseType::Bytes:
    case BaseType::VarBytes:
      PutBytesOf(value, type, result);
      break;
    case BaseType::ShortInt:
      result.Put(type, IntegerAs<int8_t>(value));
      break;
    case BaseType::SmallInt:
      result.Put(type, IntegerAs<int16_t>(value));
      break;
    case BaseType::Integer:
      result.Put(type, IntegerAs<int32_t>(value));
      break;
    case BaseType::LargeInt:
      result.Put(type, IntegerOf(value));
      break;
    case BaseType::Byte:
      result.Put(type, IntegerAs<uint8_t>(value));
      break;
    case BaseType::Word:
      result.Put(type, IntegerAs<uint16_t>(value));
      break;
    case BaseType::Cardinal:
      result.Put(type, IntegerAs<uint32_t>(value));
      break;
    case BaseType::Single:
      result.Put(type, FloatAs<float>(value));
      break;
    case BaseType::Float:
      result.Put(type, FloatAs<double>(value));
      break;
    case BaseType::Currency: {
      const bool isStamp = KindOf(value.DataType()) == Kind::Stamp;
      result.Put(type, isStamp ? RoundCurrency(FloatOf(value))
                       : value.DataType() == BaseType::Single
                           ? WidenDecimal(value.As<float>())
                           : SettleAmount(FloatAs<double>(value)));
      break;
    }
    case BaseType::Extended: {
      const auto number = FloatAs<long double>(value);
      PutBytes(result, type, &number, 10);
      break;
    }
    case BaseType::Date:
      result.Put(type, DayOf(value));
      break;
    case BaseType::Time:
      result.Put(type, TimeOf(value));
      break;
    case BaseType::DateTime:
      result.Put(type, StampOf(value));
      break;
    case BaseType::Logical:
      result.Put(type, static_cast<int16_t>(TruthOf(value) ? -1 : 0));
      break;
    case BaseType::None:
      throw NoConversion();
  }
  return result;
}

// Checks a date, a time or a moment that is to be stored. A time alone is no moment. One that was made from a number
// may lie outside the years 1 to 9999, or be longer than a day.
void CheckMoment(const TKRVVariant& given, TKRVVariant& moment) {
  const BaseType type = moment.DataType();
  if (type == BaseType::DateTime && given.DataType() == BaseType::Time) throw NoConversion();
  if (!given.IsNumeric()) return;
  if (type == BaseType::Time) {
    const auto time = moment.As<int32_t>();
    if (std::abs(int64_t{time}) >= kMillisecondsPerDay) throw OutOfRange();
    moment.Put(type, ToTimeOfDay(time));  // a negative time counts back from midnight
  } else if (moment.IsDateTime() && !IsDay(moment.As<int32_t>())) {  // a moment begins with its day
    throw OutOfRange();
  }
}

// The text format of a type, for error messages; empty where there are several.
std::string_view FormOf(BaseType type) {
  switch (type) {
    case BaseType::Date:
      return "YYYY-MM-DD";
    case BaseType::Time:
      return "HH:MM:SS";
    case BaseType::DateTime:
      return "YYYY-MM-DD [HH:MM:SS]";
    case BaseType::Logical:
      return "yes or no";
    default:
      return {};
  }
}

// `number` as the value shows it: without the digits that are hidden.
template <std::floating_point T>
long double ShownNumber(const TKRVVariant& value, T number) {
  constexpr T kEndOfShown = 1e15;  // longer numbers are shown without their fraction
  constexpr T kHiddenPart = 1e-14;
  if (std::abs(number) >= kEndOfShown) return std::nearbyint(number);
  // Hidden digits matter only close to a whole number, or to a half, from which it is rounded.
  const T distance = std::abs(2 * number - std::nearbyint(2 * number));
  if (!(distance > 0 && distance <= kHiddenPart * std::abs(2 * number))) return number;
  return FloatFromText(TextOf(value), true);
}

}  // namespace

TKRVVariant NumberFromText(const TKRVVariant& text) {
  TKRVVariant number;
  if (!text.IsString()) return number;
  for (const BaseType type : {BaseType::LargeInt, BaseType::Float}) {
    number = text;
    number.SetDataType(type);
    if (!number.IsNull()) break;
  }
  return number;
}

double WidenDecimal(float number) {
  // Mostly a few decimals are enough.
  constexpr double kPowers[] = {1, 10, 100, 1000, 10000};
  constexpr float kMostWithDecimals = 1e6;
  if (std::abs(number) < kMostWithDecimals) {
    for (const double power : kPowers) {
      const double wide = std::nearbyint(number * power) / power;
      if (static_cast<float>(wide) == number) return wide;
    }
  }
  char text[32];
  const auto end = std::to_chars(text, std::end(text), number).ptr;
  double wide = number;
  std::from_chars(text, end, wide);
  return wide;
}

bool IsInteger(BaseType type) {
  return IsBetween(BaseType::ShortInt, type, BaseType::Cardinal) || type == BaseType::Logical ||
         type == BaseType::Date || type == BaseType::Time;
}

int64_t ReadInteger(const TKRVVariant& value) {
  switch (value.DataType()) {
    case BaseType::ShortInt:
      return value.As<int8_t>();
    case BaseType::SmallInt:
      return value.As<int16_t>();
    case BaseType::LargeInt:
      return value.As<int64_t>();
    case BaseType::Byte:
      return value.As<uint8_t>();
    case BaseType::Word:
      return value.As<uint16_t>();
    case BaseType::Cardinal:
      return value.As<uint32_t>();
    case BaseType::Logical:
      return value.As<int16_t>() != 0;
    default:
      return value.As<int32_t>();
  }
}

long double ReadFloat(const TKRVVariant& value) {
  switch (value.DataType()) {
    case BaseType::Single:
      return value.As<float>();
    case BaseType::Float:
    case BaseType::Currency:
      return value.As<double>();
    case BaseType::Extended:
      return LoadExtended(value.Data().data());
    default:
      return static_cast<long double>(ReadInteger(value));
  }
}

bool HoldsText(const TKRVVariant& blob) {
  const std::string_view bytes(reinterpret_cast<const char*>(blob.Data().data()),
                               blob.Data().size());
  return bytes.find('\0') == std::string_view::npos || IsUtf8(bytes);
}

std::string_view ReadUtf8(const TKRVVariant& value, std::string& room) {
  const std::span<const std::byte> content = value.Content();
  if (value.HasWideText()) return room = WideTextToUtf8(ReadWide(content));
  std::string_view bytes(reinterpret_cast<const char*>(content.data()), content.size());
  // A field for bytes fills them up with zeros.
  if (IsBaseBytesType(value.DataType())) bytes = bytes.substr(0, bytes.find_last_not_of('\0') + 1);
  if (value.IsString() ? IsPlain(bytes) : IsUtf8(bytes)) return bytes;
  return room = TextToUtf8(bytes);
}

double ReadAmount(const TKRVVariant& value) {
  return SettleAmount(static_cast<double>(ReadFloat(value)));
}

long double ReadShownNumber(const TKRVVariant& value) {
  const BaseType type = value.DataType();
  if (type == BaseType::Single) return WidenDecimal(value.As<float>());
  if (type == BaseType::Extended) return ShownNumber(value, ReadFloat(value));
  // More than four decimals, as of 999.99 / 1000, aren't shown of an amount, but count.
  if (type == BaseType::Currency) return SettleAmount(value.As<double>());
  return IsInteger(type) ? ReadFloat(value) : ShownNumber(value, value.As<double>());
}

TKRVVariant ConvertValue(const TKRVVariant& value, BaseType type, TPurpose purpose) {
  if (value.DataType() == type) return value;
  if (purpose == TPurpose::Mixture && value.DataType() == BaseType::Single)
    return ConvertValue(TKRVVariant(WidenDecimal(value.As<float>())), type);
  if (!CanConvert(value.DataType(), type)) {
    throw EKRVException::CreateFmt(errors::ConversionImpossible, "Cannot cast from '%s' to '%s'",
                                   BaseTypeToSQLName(value.DataType()), BaseTypeToSQLName(type));
  }
  try {
    TKRVVariant result = Convert(value, type);
    if (purpose != TPurpose::Operand) CheckMoment(value, result);
    result.MarkAmount(value.IsAmount());
    return result;
  } catch (const NoConversion&) {
    const std::string_view form = FormOf(type);
    const bool hasForm = !form.empty() && IsText(KindOf(value.DataType()));
    throw EKRVException::CreateFmt(
        errors::ConversionFailedForValue, "Cannot cast from '%s' to '%s': '%.40s'%s",
        BaseTypeToSQLName(value.DataType()), BaseTypeToSQLName(type), value.GetAsString(),
        hasForm ? FormatText(" (%s is expected)", {form}) : "");
  } catch (const OutOfRange&) {
    throw EKRVException::CreateFmt(errors::ValueOutOfRange, "%s is out of range for %s",
                                   value.GetAsString(), BaseTypeToSQLName(type));
  }
}

}  // namespace krv
