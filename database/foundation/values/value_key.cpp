// Keys have one form for all types of a kind. A whole number is 8 bytes, another one that a double
// holds 9, and the rest 11. A text is its bytes in the code page; one that has other letters is
// UTF-16 behind a zero, which no text contains.

#include "value_key.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "characters.h"
#include "collation.h"
#include "key_table.h"
#include "value_conversion.h"

namespace krv {

namespace {

// This is 2^63, one past the largest int64_t. A long double holds it exactly, so the range check
// can include -2^63 and leave out 2^63, which the cast couldn't take.
constexpr long double kEndOfWhole = 9223372036854775808.0L;

// The bytes of a number, and how many they are.
size_t WriteNumber(const TKRVVariant& value, bool isAmount, std::byte* to) {
  // The last byte of the longer forms is zeroed. It pads a double from 8 bytes to 9, and in the
  // 11-byte form it overwrites a padding byte behind the 10 of an extended number, whose content
  // would otherwise make equal numbers differ.
  const auto write = [to](const auto& number, size_t size) {
    std::memcpy(to, &number, std::min(size, sizeof number));
    if (size > 8) to[size - 1] = std::byte{0};
    return size;
  };
  if (IsInteger(value.DataType())) return write(ReadInteger(value), 8);
  const long double number = isAmount ? ReadAmount(value) : ReadFloat(value);
  // A Float 5.0 gets the same 8 bytes as an Integer 5, and a negative zero those of 0. NaN fails
  // both comparisons and so never reaches the cast.
  if (number >= -kEndOfWhole && number < kEndOfWhole) {
    const auto whole = static_cast<int64_t>(number);
    if (static_cast<long double>(whole) == number) return write(whole, 8);
  }
  // NaN has many bit patterns; one is written for all of them, so that they share a key.
  if (std::isnan(number)) return write(std::numeric_limits<double>::quiet_NaN(), 9);
  const auto rounded = static_cast<double>(number);
  return rounded == number ? write(rounded, 9) : write(number, 11);
}

// The key lies in `room` and lasts until that changes. At the first letter without a byte in the
// code page, the bytes gathered so far are replaced by the zero and the whole text: two letters
// then take 1 + 2 * 2 = 5 bytes.
std::span<const std::byte> TextKey(std::u16string_view text, std::string& room) {
  room.clear();
  for (const char16_t c : text) {
    const auto byte = Narrow(c);
    if (!byte) {
      room.assign(1, '\0').append(reinterpret_cast<const char*>(text.data()), text.size() * 2);
      break;
    }
    room += *byte;
  }
  return std::as_bytes(std::span(room));
}

// As an Operand the converted value skips the range checks for stored moments, so a number of days
// beyond the year 9999 still gets a key.
template <class T>
T ReadAs(const TKRVVariant& value, BaseType type) {
  return value.DataType() == type ? value.As<T>()
                                  : ConvertValue(value, type, TPurpose::Operand).As<T>();
}

}  // namespace

TKeyKind GetKeyKind(BaseType type, BaseType other) {
  // Memos and bytes have their rules from the common type even among themselves.
  const bool isOwn = type == other && !IsBaseBlobType(type) && !IsBaseBytesType(type);
  const BaseType common = isOwn ? type : GetCommonBaseDataType(type, other, true);
  if (IsBaseStringType(common)) return TKeyKind::Text;
  // Two Currency values are keyed by their numbers as stored. Only when another type is involved
  // are both sides settled as amounts first.
  if (common == BaseType::Currency && !isOwn) return TKeyKind::Amount;
  if (IsBaseNumericType(common)) return TKeyKind::Number;
  switch (common) {
    case BaseType::Date:
      return TKeyKind::Date;
    case BaseType::Time:
      return TKeyKind::Time;
    case BaseType::DateTime:
      return TKeyKind::Moment;
    case BaseType::Logical:
      return TKeyKind::Truth;
    case BaseType::Blob:
      if (!HoldsBytes(type) || !HoldsBytes(other)) return TKeyKind::Utf8;
      return IsBaseBytesType(type) || IsBaseBytesType(other) ? TKeyKind::FilledBytes
                                                             : TKeyKind::Bytes;
    default:
      return TKeyKind::None;
  }
}

// The key may point into `value` or into text_, so it is valid only while `value` lives and until
// the next key is made here.
std::span<const std::byte> TValueKey::MakeText(const TKRVVariant& value) {
  if (value.IsWideString() || value.DataType() == BaseType::WideMemo) {
    if (value.IsWideString()) return TextKey(value.GetAsWideString(), text_);
    return TextKey(ConvertValue(value, BaseType::WideString).GetAsWideString(), text_);
  }
  if (value.IsString()) return std::as_bytes(std::span(value.Text()));
  if (value.DataType() == BaseType::Memo) {
    const std::span<const std::byte> text = value.Data();
    // The key ends before the first zero, as a zero in front would mark it as UTF-16.
    return text.first(static_cast<size_t>(std::ranges::find(text, std::byte{0}) - text.begin()));
  }
  // The converted value is a temporary, so its text is copied to outlive it.
  text_ = ConvertValue(value, BaseType::String).Text();
  return std::as_bytes(std::span(text_));
}

std::span<const std::byte> TValueKey::MakeInAnyCase(const TKRVVariant& value) {
  const std::span<const std::byte> key = MakeText(value);
  const std::string_view text(reinterpret_cast<const char*>(key.data()), key.size());
  // Where char is signed, this rejects bytes from 128 up, and also the zero that begins a UTF-16
  // key. Both go through FoldCase, which starts again from the value.
  const auto isPlain = [](char c) { return c > 0; };
  if (std::ranges::all_of(text, isPlain)) {
    // MakeText may have returned the value's own bytes; these are copied before the letters are
    // changed in place.
    if (text.data() != text_.data()) text_.assign(text);
    for (char& c : text_) c = static_cast<char>(LowerOf(static_cast<unsigned char>(c)));
    return std::as_bytes(std::span(text_));
  }
  return TextKey(FoldCase(value.GetAsWideString()), text_);
}

std::span<const std::byte> TValueKey::Make(const TKRVVariant& value, TKeyKind kind) {
  const auto write = [this](const auto& field) {
    std::memcpy(number_.data(), &field, sizeof field);
    return std::span<const std::byte>(number_).first(sizeof field);
  };
  switch (kind) {
    case TKeyKind::Number:
    case TKeyKind::Amount:
      return std::span<const std::byte>(number_).first(
          WriteNumber(value, kind == TKeyKind::Amount, number_.data()));
    case TKeyKind::Text:
      return MakeText(value);
    case TKeyKind::AnyCase:
      return MakeInAnyCase(value);
    case TKeyKind::Date:
      return write(ReadAs<int32_t>(value, BaseType::Date));
    case TKeyKind::Time:
      return write(ReadAs<int32_t>(value, BaseType::Time));
    case TKeyKind::Moment:
      return write(ReadAs<TKRVTimeStamp>(value, BaseType::DateTime));
    case TKeyKind::Truth:
      return write(value.GetAsBoolean());
    case TKeyKind::Bytes:
    case TKeyKind::FilledBytes: {
      auto bytes = value.Data();
      // Zeros at the end count here, while FilledBytes drops them: 01 02 00 00 becomes 01 02, and
      // zeros alone become an empty key.
      if (kind == TKeyKind::Bytes) return bytes;
      while (!bytes.empty() && bytes.back() == std::byte{0}) bytes = bytes.first(bytes.size() - 1);
      return bytes;
    }
    case TKeyKind::Utf8:
      return std::as_bytes(std::span(ReadUtf8(value, text_)));
    case TKeyKind::None:
      break;
  }
  return {};
}

// This hashes the same 8 bytes that WriteNumber writes for a whole number. The two must stay
// alike, or a Float 5.0 and an Integer 5 would hash differently.
uint64_t GetNumberHash(int64_t number) { return HashKey(std::as_bytes(std::span(&number, 1))); }

uint64_t GetKeyHash(const TKRVVariant& value, TKeyKind kind) {
  if (kind == TKeyKind::Number && IsInteger(value.DataType()))
    return GetNumberHash(ReadInteger(value));
  // The temporary TValueKey, which may hold the key's bytes, lives until HashKey has returned.
  return HashKey(TValueKey().Make(value, kind));
}

double GetKeyPosition(const TKRVVariant& value, TKeyKind kind) {
  switch (kind) {
    case TKeyKind::Date:
      return ReadAs<int32_t>(value, BaseType::Date);
    case TKeyKind::Time:
      return ReadAs<int32_t>(value, BaseType::Time);
    case TKeyKind::Moment: {
      const auto stamp = ReadAs<TKRVTimeStamp>(value, BaseType::DateTime);
      // Noon is the day plus 0.5. The clamp keeps a time that is negative or longer than a day
      // from moving the position beyond the bounds of its day.
      return stamp.Date + std::clamp(double(stamp.Time) / kMillisecondsPerDay, 0.0, 1.0);
    }
    default: {
      // Whole numbers beyond 2^53 may be rounded, so different keys can share a position.
      if (IsInteger(value.DataType())) return static_cast<double>(ReadInteger(value));
      // NaN sorts after all numbers.
      const auto number =
          kind == TKeyKind::Amount ? ReadAmount(value) : static_cast<double>(ReadFloat(value));
      return std::isnan(number) ? std::numeric_limits<double>::infinity() : number;
    }
  }
}

}  // namespace krv
