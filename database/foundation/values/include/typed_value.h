// A value of one base type: what expressions compute with, parameters carry and columns default to.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "date_time.h"
#include "krv_exception.h"
#include "sql_types.h"

namespace krv {

class TKRVStream;

// The purpose of a conversion.
enum class TPurpose : uint8_t {
  Value,    // to store a value of the type, for which it must be valid
  Mixture,  // the same in a column of mixed types: a SINGLE becomes the decimal that it shows
  // To compute or compare with values of the type. Such a number needn't be valid for it: in `placed - 14`, the
  // number beside the date counts days. A time that is compared with a moment has no day.
  Operand,
};

// The bytes have the form of a record field of that type (sql_types.h), so that a value moves into
// and out of records without conversion; a large object is simply its bytes, a text ends with the
// only zero character it has. Numbers and short texts lie inside the object: no heap block.
//
// A value can also borrow its bytes, from a record for example (SetReference): these must then
// outlive it. Copies always own theirs.
class TKRVVariant {
 public:
  TKRVVariant() : type_(BaseType::None) {}              // null
  explicit TKRVVariant(BaseType type) : type_(type) {}  // null of that type
  // Implicit, so that {1, "Anna", 9.5, nullptr} is a list of values. A whole number that fits into no LARGEINT
  // becomes an EXTENDED, a char a text, and a null pointer to a text null.
  template <std::integral T>
  TKRVVariant(T value) : TKRVVariant() {
    if constexpr (std::same_as<T, bool>) {
      SetAsBoolean(value);
    } else if constexpr (std::same_as<T, char>) {
      SetAsString({&value, 1});
    } else if (!std::in_range<int64_t>(value)) {
      SetAsExtended(value);
    } else if constexpr (sizeof value < sizeof(int32_t) || std::same_as<T, int32_t>) {
      SetAsInteger(value);
    } else {
      SetAsLargeInt(static_cast<int64_t>(value));
    }
  }
  TKRVVariant(double value) : TKRVVariant() { SetAsDouble(value); }
  TKRVVariant(TDateTime value) : TKRVVariant() { SetAsDateTime(value); }
  TKRVVariant(std::nullptr_t) : TKRVVariant() {}
  template <std::convertible_to<std::string_view> T>
  TKRVVariant(const T& text) : TKRVVariant() {
    if constexpr (std::is_pointer_v<T>) {
      if (!text) return;
    }
    SetAsString(text);
  }
  TKRVVariant(const TKRVVariant& other);
  TKRVVariant(TKRVVariant&& other) noexcept;
  TKRVVariant& operator=(const TKRVVariant& other);
  TKRVVariant& operator=(TKRVVariant&& other) noexcept;
  ~TKRVVariant() {
    if (place_ == Place::Heap) FreeHeap();
  }

  BaseType DataType() const { return type_; }
  bool IsNull() const { return null_; }
  void CheckNotNull() const;  // ValueIsNull for null
  void SetNull() { null_ = true; }
  void Clear(BaseType type = BaseType::None);  // null of that type

  bool IsString() const { return IsBaseStringType(type_); }
  bool IsWideString() const { return IsBaseWideStringType(type_); }
  bool IsNumeric() const { return IsBaseNumericType(type_); }
  bool IsDateTime() const { return IsBaseDateTimeType(type_); }
  bool IsBlob() const { return IsBaseBlobType(type_); }

  // The bytes of the value. Text that is given without its closing zero gets one; anything behind the first zero is
  // dropped.
  std::span<const std::byte> Data() const { return {Bytes(), size_}; }
  // The same without the closing zero of a text.
  std::span<const std::byte> Content() const {
    return Data().first(size_ - (!IsString() ? 0 : IsWideString() ? 2 : 1));
  }
  void SetData(std::span<const std::byte> data, BaseType type);
  void SetReference(std::span<const std::byte> data, BaseType type);

  // Copies the bytes out. False for null and for empty text; throws (BufferTooSmall) when they
  // don't fit.
  bool GetData(std::span<std::byte> buffer) const;

  // The quick way for callers who know the type: no conversion, no check. T is the C++ type of that
  // base type, so that Put(BaseType::Integer, int32_t{5}) can be read by As<int32_t>().
  template <class T>
  void Put(BaseType type, T value) {
    static_assert(sizeof value <= kInline);
    if (place_ == Place::Heap) FreeHeap();
    place_ = Place::Inline;
    std::memcpy(inline_, &value, sizeof value);
    size_ = sizeof value;
    type_ = type;
    null_ = false;
    isAmount_ = false;
  }
  // Whether the value is MONEY, or a number that was computed from it. Such results are rounded to short decimals
  // (amount.h), and marked by the code that computes them.
  bool IsAmount() const { return type_ == BaseType::Currency || isAmount_; }
  void MarkAmount(bool isAmount = true) { isAmount_ = isAmount; }
  // Stores a result that was computed from this value alone.
  template <class T>
  void PutResult(BaseType type, T value) {
    const bool isAmount = IsAmount();
    Put(type, value);
    MarkAmount(isAmount);
  }
  template <class T>
  T As() const {
    T value;
    std::memcpy(&value, Bytes(), sizeof value);
    return value;
  }
  // Whether the value is text, also that of a memo. A memo's text ends at its first zero character, too.
  bool HasNarrowText() const {
    return type_ == BaseType::String || type_ == BaseType::Char || type_ == BaseType::Memo;
  }
  bool HasWideText() const { return IsWideString() || type_ == BaseType::WideMemo; }
  // The characters in place: those of narrow text in code page 1252, those of wide text as bytes.
  std::string_view Text() const {
    const auto* const text = reinterpret_cast<const char*>(Bytes());
    return {text, type_ == BaseType::Memo ? strnlen(text, size_) : size_ - 1};
  }
  std::span<const std::byte> WideText() const;

  int64_t GetStringLength() const;  // in characters; -1 for null and for what is no text

  // Converts the value. ConvertToType raises ConversionFailedForValue or ConversionImpossible and
  // leaves it untouched when that can't be done; SetDataType makes it a null of the new type
  // instead.
  void ConvertToType(BaseType type, TPurpose purpose = TPurpose::Value);
  void SetDataType(BaseType type);

  // Turns a large object into the text that it holds, up to its first zero. The bytes of a BLOB are read as UTF-8 or,
  // where they aren't valid, in code page 1252, as in older files. Other values stay.
  void ReadLargeObjectAsText();
  void ReadAsText();   // the same, also for BYTES and VARBYTES
  void ReadAsTruth();  // makes a text that is a truth value, such as 'no', one; other values stay

  // Strings are UTF-8. Text without a type becomes a wide one when code page 1252 lacks one of its
  // characters; for a value that can't be wide that raises CharacterUnknown, and text that isn't UTF-8
  // raises TextNotUtf8. A text may end in zeros, which are dropped; only a memo can have characters
  // behind one (CharacterUnknown), and GetLargeObject gives them. The bytes of a BLOB, BYTES or VARBYTES
  // are taken and given as they are:
  //
  //   TKRVVariant photo(BaseType::Blob);
  //   photo.SetAsString(bytes);
  //
  // Converted to one of these, text is UTF-8, but a MEMO keeps its stored bytes, which may be no text.
  //
  // The getters convert to the wanted type, and raise ValueIsNull for null. The setters convert to
  // the value's own type, which it keeps; only a value without type takes the setter's. Empty text
  // makes a null. Conversions to whole numbers drop the fraction that is shown, so that 0.29 * 100 is 29,
  // and raise ValueOutOfRange when the type can't hold the number.
  int32_t GetAsInteger() const { return Get<int32_t>(BaseType::Integer); }
  int64_t GetAsLargeInt() const { return Get<int64_t>(BaseType::LargeInt); }
  double GetAsDouble() const { return Get<double>(BaseType::Float); }
  long double GetAsExtended() const;
  bool GetAsBoolean() const { return Get<int16_t>(BaseType::Logical) != 0; }
  TKRVTimeStamp GetAsTimeStamp() const;  // that of a TIME has no day
  TDateTime GetAsDateTime() const { return TimeStampToDateTime(GetAsTimeStamp()); }
  std::string GetAsString() const;
  std::string GetLargeObject() const;   // all of it: a memo's text, or the bytes of a BLOB
  std::string GetAsNarrowText() const;  // as records have it; '?' for what the code page lacks
  std::u16string GetAsWideString() const;
  void GetAsWideString(std::u16string& text) const;  // reuses its memory

  void SetAsInteger(int32_t value) { Set(BaseType::Integer, value); }
  void SetAsLargeInt(int64_t value) { Set(BaseType::LargeInt, value); }
  void SetAsDouble(double value) { Set(BaseType::Float, value); }
  void SetAsExtended(long double value);
  void SetAsBoolean(bool value) { Set(BaseType::Logical, static_cast<int16_t>(value ? -1 : 0)); }
  void SetAsTimeStamp(TKRVTimeStamp stamp) { Set(BaseType::DateTime, stamp); }
  void SetAsDateTime(TDateTime value);  // ValueOutOfRange beyond the years 1 to 9999
  void SetAsString(std::string_view value);
  void SetAsNarrowText(std::string_view text);
  void SetAsWideString(std::u16string_view value);

  // Arithmetic in place, in the common type of both (GetCommonBaseDataType); whole numbers of any
  // width are computed in 64 bits and divide as such, text is joined by Add. Nulls: x + null = null,
  // but text stays text; null + x = x; a product or quotient with null is null.
  // AdditionImpossible, MultiplicationImpossible and QuotientImpossible for types that don't
  // compute and for results that their type can't hold, DivisionImpossible for a quotient.
  void Add(const TKRVVariant& other);
  // Adds the negative value; for the difference of two moments see GetDifferenceType.
  void Subtract(const TKRVVariant& other);
  void Multiply(const TKRVVariant& other);
  void Divide(const TKRVVariant& other);
  void Negate();  // NegationImpossible for types that don't compute

  // Below 0, 0 or above 0. A null comes before every value and equals another null. With `partial`,
  // two texts are compared over the length of the shorter. TypesNotComparable for types that don't
  // compare.
  int Compare(const TKRVVariant& other, bool ignoreCase = false, bool partial = false) const;

  // Compares ignoring the case of all letters. The collation knows the case of only a few, since indexes depend on
  // it. So texts that are equal here may lie apart in its order.
  int CompareInAnyCase(const TKRVVariant& other, bool partial = false) const;

  // The form in which definitions store a value; a null has no bytes but keeps its type.
  void SaveToStream(TKRVStream& stream) const;
  void LoadFromStream(TKRVStream& stream);

 private:
  static constexpr size_t kInline = 24;
  enum class Place : uint8_t { Inline, Heap, Borrowed };

  const std::byte* Bytes() const { return place_ == Place::Inline ? inline_ : outside_.data; }
  std::byte* Resize(size_t size);  // room for new bytes; the old ones are gone
  void FreeHeap();

  template <class T>
  T Get(BaseType type) const {
    if (type_ == type && !null_) return As<T>();
    return Converted(type).template As<T>();
  }
  template <class T>
  void Set(BaseType type, T value) {
    if (type_ == type || type_ == BaseType::None) {
      Put(type, value);
    } else {
      TKRVVariant given;
      given.Put(type, value);
      SetConverted(given);
    }
  }
  TKRVVariant Converted(BaseType type) const;
  void SetConverted(const TKRVVariant& given);

  struct Outside {
    std::byte* data;  // written to only when it is ours
    size_t capacity;
  };
  union {
    alignas(8) std::byte inline_[kInline];
    Outside outside_;
  };
  uint32_t size_ = 0;
  BaseType type_;
  bool null_ = true;
  bool isAmount_ = false;
  Place place_ = Place::Inline;
};

// A text in UTF-8 as a value of the type `narrow` or, when code page 1252 lacks one of its
// characters, `wide`. Throws TextNotUtf8.
TKRVVariant MakeText(std::string_view utf8, BaseType narrow, BaseType wide);

// What messages advise when a text is reckoned with.
inline constexpr std::string_view kTextHint =
    ". For a text, write CAST(text AS DATE) or CAST(text AS FLOAT)";

// The number that a text means, a LARGEINT or a FLOAT. Null for all else.
TKRVVariant NumberFromText(const TKRVVariant& text);

// Throws CharacterUnknown when a field of that type, or any value of it if no field is named, can't
// hold a character of the text or large object, such as one behind a zero.
void CheckCharacters(const TKRVVariant& text, AdvancedType type, std::string_view field = "");

// Whether a large object of one type becomes one of another without a change of its bytes.
constexpr bool KeepsBytes(BaseType from, BaseType to) {
  return from == to || (from == BaseType::Memo && to == BaseType::Blob);
}

// A SINGLE as the number that it is shown as: 0.1 and not 0.100000001490116.
double WidenDecimal(float number);

// A fraction by the digits that are shown of it, which hide what binary fractions add to decimal ones. Whole
// numbers are made from these, so that 0.29 * 100 is 29. The value IsNumeric and not null.
long double ReadShownNumber(const TKRVVariant& value);

// The type in which two types are combined by arithmetic, or compared; None when they don't go
// together. Arithmetic follows a fixed table; comparison takes a type that holds every value of
// both.
BaseType GetCommonBaseDataType(BaseType left, BaseType right, bool forComparison = false);
AdvancedType GetCommonAdvancedDataType(AdvancedType left, AdvancedType right,
                                       bool forComparison = false);

// The type of a column that takes the values of both as they are, as the branches of a CASE and the
// sides of a UNION do: money keeps its cents beside whole numbers, and a memo is longer than any
// text. None when there is no such type.
AdvancedType GetHoldingDataType(AdvancedType left, AdvancedType right);

// The type of what is computed from values of `type`: LARGEINT for whole numbers of any width.
AdvancedType GetComputedDataType(AdvancedType type);

// The type of left - right. Between two dates lie whole days, between two times milliseconds, and
// else days with a fraction; a time taken from a date leaves a moment.
BaseType GetDifferenceType(BaseType left, BaseType right);

}  // namespace krv
