// Storage of a value, its accessors and its stored form. Conversions, arithmetic and comparison
// have files of their own.

#include "typed_value.h"

#include <algorithm>

#include "amount.h"
#include "code_page.h"
#include "native_errors.h"
#include "stream.h"
#include "text_search.h"
#include "utf8.h"
#include "value_conversion.h"

namespace krv {

namespace {

// An x87 extended number has 10 bytes of content; sizeof(long double) is larger where the compiler
// pads it, and the padding must not get into a value.
constexpr size_t kExtendedSize = 10;

// The bytes of a text up to its first zero character.
size_t TextSize(std::span<const std::byte> data, bool wide) {
  if (data.empty()) return 0;
  if (!wide) {
    const void* end = std::memchr(data.data(), 0, data.size());
    return end ? static_cast<size_t>(static_cast<const std::byte*>(end) - data.data())
               : data.size();
  }
  return GetWideTextSize(data.data(), data.size());
}

// Zeros at the end of a text may fill up a buffer.
bool HasTextBehindZero(std::span<const std::byte> data, bool wide) {
  // What is looked at starts with the zero itself: "ab\0\0" leaves 00 00 and passes, "a\0b" leaves
  // 00 62 and counts as text.
  return std::ranges::any_of(data.subspan(TextSize(data, wide)),
                             [](std::byte b) { return b != std::byte{0}; });
}

// `holder` can be a field or a type.
EKRVException NoRoomFor(std::string_view character, std::string_view holder) {
  return EKRVException::CreateFmt(errors::CharacterUnknown, "%s cannot hold the character '%s'",
                                  holder, character);
}

// SetData would cut a text at its first zero without a word, so the setters call this first and
// turn the loss into an error.
void RefuseTextBehindZero(std::span<const std::byte> data, bool wide) {
  constexpr std::string_view kUntyped = "Text (unlike a BLOB, BYTES or VARBYTES value)";
  if (HasTextBehindZero(data, wide)) throw NoRoomFor("\\0", kUntyped);
}

}  // namespace

TKRVVariant::TKRVVariant(const TKRVVariant& other) : type_(other.type_) { *this = other; }

TKRVVariant::TKRVVariant(TKRVVariant&& other) noexcept : type_(BaseType::None) {
  *this = std::move(other);
}

// The copy owns its bytes even if `other` only borrows them. From a null it takes no bytes: size_
// and the room stay as they were, and null_ tells that they do not count.
TKRVVariant& TKRVVariant::operator=(const TKRVVariant& other) {
  if (this == &other) return *this;
  // The commonest sizes, without a call.
  if (!other.null_ && other.size_ == sizeof(int32_t)) {
    Put(other.type_, other.As<int32_t>());
  } else if (!other.null_ && other.size_ == sizeof(int64_t)) {
    Put(other.type_, other.As<int64_t>());
  } else if (!other.null_) {
    if (other.size_) std::memcpy(Resize(other.size_), other.Bytes(), other.size_);
    size_ = other.size_;
  }
  type_ = other.type_;
  null_ = other.null_;
  isAmount_ = other.isAmount_;
  return *this;
}

// A heap block or a borrowed address moves along with the bytes of the union, so nothing is
// allocated. The source must then forget the block, or both values would free it; it keeps its
// type and becomes null.
TKRVVariant& TKRVVariant::operator=(TKRVVariant&& other) noexcept {
  if (this == &other) return *this;
  if (place_ == Place::Heap) FreeHeap();
  std::memcpy(inline_, other.inline_, kInline);  // copies either member of the union
  size_ = other.size_;
  type_ = other.type_;
  null_ = other.null_;
  isAmount_ = other.isAmount_;
  place_ = other.place_;
  other.place_ = Place::Inline;
  other.size_ = 0;
  other.null_ = true;
  return *this;
}

// Gives room for `size` bytes and leaves size_ to the caller; old content is not carried over into
// new room. A block that is large enough is kept even when the bytes would fit inline, since
// SetData may be reading from that very block.
std::byte* TKRVVariant::Resize(size_t size) {
  if (place_ == Place::Heap && outside_.capacity >= size) return outside_.data;
  if (size > INT32_MAX)
    throw EKRVException(errors::OutOfMemory, "GetMem error: a value ends at 2 GB");
  // Allocated before the old block is freed: if this throws, the value is still whole.
  std::byte* block = size > kInline ? new std::byte[size] : nullptr;
  if (place_ == Place::Heap) FreeHeap();
  if (!block) {
    place_ = Place::Inline;
    return inline_;
  }
  outside_ = {block, size};
  place_ = Place::Heap;
  return block;
}

// place_ and the pointer stay as they are, so a caller has to set place_ before the value is used
// again, or the block would be freed twice.
void TKRVVariant::FreeHeap() { delete[] outside_.data; }

void TKRVVariant::CheckNotNull() const {
  if (null_) throw EKRVException(errors::ValueIsNull, "Value is Null");
}

void TKRVVariant::Clear(BaseType type) {
  if (place_ == Place::Heap) FreeHeap();
  place_ = Place::Inline;
  size_ = 0;
  type_ = type;
  null_ = true;
  isAmount_ = false;
}

// A text ends at its first zero and gets a terminator of its own, which size_ includes: "ab" makes
// 3 bytes as a STRING and 6 as a WIDESTRING.
void TKRVVariant::SetData(std::span<const std::byte> data, BaseType type) {
  if (type == BaseType::Currency && data.size() == sizeof(double))
    return Put(type, LoadAmount(data.data()));
  size_t size = data.size();
  size_t terminator = 0;
  if (IsBaseStringType(type)) {
    terminator = IsBaseWideStringType(type) ? 2 : 1;
    size = TextSize(data, terminator == 2);
  }
  std::byte* bytes = Resize(size + terminator);
  if (size) std::memmove(bytes, data.data(), size);  // the data may be this value's own
  std::fill_n(bytes + size, terminator, std::byte{0});
  size_ = static_cast<uint32_t>(size + terminator);
  type_ = type;
  null_ = false;
  isAmount_ = false;
}

// Points at the caller's bytes instead of copying them, so they must outlive their use by this
// value. An amount is copied all the same, because SetData has to read it through LoadAmount.
void TKRVVariant::SetReference(std::span<const std::byte> data, BaseType type) {
  if (type == BaseType::Currency) return SetData(data, type);
  if (IsBaseStringType(type)) {
    const size_t terminator = IsBaseWideStringType(type) ? 2 : 1;
    const size_t size = TextSize(data, terminator == 2) + terminator;
    // "ab" in a field of two bytes needs 2 + 1 = 3 with its terminator, which is not there to be
    // borrowed; SetData makes a copy that has one.
    if (size > data.size()) return SetData(data, type);
    data = data.first(size);
  }
  if (place_ == Place::Heap) FreeHeap();
  // Resize hands out an existing block only if place_ is Heap, so it does not open these bytes to
  // writing in spite of the const_cast.
  outside_ = {const_cast<std::byte*>(data.data()), 0};
  place_ = Place::Borrowed;
  size_ = static_cast<uint32_t>(data.size());
  type_ = type;
  null_ = false;
  isAmount_ = false;
}

// The buffer needs room for the terminator too, 4 bytes for a narrow "abc". False means a null or
// a text of nothing but a one-byte terminator; the buffer is then untouched.
bool TKRVVariant::GetData(std::span<std::byte> buffer) const {
  if (null_ || (IsString() && size_ <= 1)) return false;
  if (buffer.size() < size_) throw EKRVException(errors::BufferTooSmall, "Buffer size exceeded");
  std::copy_n(Bytes(), size_, buffer.data());
  return true;
}

int64_t TKRVVariant::GetStringLength() const {
  if (null_ || !IsString()) return -1;
  return IsWideString() ? size_ / 2 - 1 : size_ - 1;
}

// ConvertValue builds a new value before the old one is replaced, so a conversion that throws
// leaves this one unchanged. A null only changes its type.
void TKRVVariant::ConvertToType(BaseType type, TPurpose purpose) {
  if (type == type_) return;
  if (null_) return Clear(type);
  *this = ConvertValue(*this, type, purpose);
}

// A value that the type cannot take becomes null here, where ConvertToType throws.
void TKRVVariant::SetDataType(BaseType type) {
  try {
    ConvertToType(type);
  } catch (const EKRVException&) {
    Clear(type);
  }
}

void TKRVVariant::ReadLargeObjectAsText() {
  if (!IsBlob()) return;
  // MEMO and WIDEMEMO tell how their characters are coded. A BLOB does not, so its bytes go
  // through ReadUtf8, and `room` has to live until MakeText is done with the result.
  if (type_ != BaseType::Blob || null_)
    return ConvertToType(type_ == BaseType::WideMemo ? BaseType::WideString : BaseType::String);
  std::string room;
  *this = MakeText(ReadUtf8(*this, room), BaseType::String, BaseType::WideString);
}

void TKRVVariant::ReadAsText() {
  if (!IsBaseBytesType(type_)) return ReadLargeObjectAsText();
  if (null_) return Clear(BaseType::String);
  std::string room;
  *this = MakeText(ReadUtf8(*this, room), BaseType::String, BaseType::WideString);
}

void TKRVVariant::ReadAsTruth() {
  if (!IsString()) return;
  // SetDataType turns a text that is no truth value into null, so it is tried on a copy: "yes"
  // becomes a LOGICAL, "maybe" stays the text it was.
  TKRVVariant truth = *this;
  truth.SetDataType(BaseType::Logical);
  if (!truth.null_) *this = std::move(truth);
}

TKRVVariant TKRVVariant::Converted(BaseType type) const {
  CheckNotNull();
  return ConvertValue(*this, type);
}

void TKRVVariant::SetConverted(const TKRVVariant& given) { *this = ConvertValue(given, type_); }

TKRVTimeStamp TKRVVariant::GetAsTimeStamp() const {
  // A TIME has no day, and its conversion to DATETIME is refused, so the stamp is put together
  // here with the empty date.
  if (type_ == BaseType::Time && !null_) return {kEmptyDate, As<int32_t>()};
  return Get<TKRVTimeStamp>(BaseType::DateTime);
}

long double TKRVVariant::GetAsExtended() const {
  if (type_ != BaseType::Extended || null_) return Converted(BaseType::Extended).GetAsExtended();
  return LoadExtended(Bytes());
}

void TKRVVariant::SetAsExtended(long double value) {
  TKRVVariant given;
  given.SetData({reinterpret_cast<const std::byte*>(&value), kExtendedSize}, BaseType::Extended);
  if (type_ == BaseType::Extended || type_ == BaseType::None) {
    *this = std::move(given);
  } else {
    SetConverted(given);
  }
}

// Tries the narrow type first and takes the wide one only for characters that the code page lacks:
// "Grüße" stays narrow, "Жук" becomes wide. Callers have to expect either type.
TKRVVariant MakeText(std::string_view utf8, BaseType narrow, BaseType wide) {
  TKRVVariant value;
  if (IsPlain(utf8)) {
    value.SetData(std::as_bytes(std::span(utf8)), narrow);
  } else if (const auto text = TextFromUtf8(utf8)) {
    value.SetData(std::as_bytes(std::span(*text)), narrow);
  } else if (const auto wideText = WideTextFromUtf8(utf8)) {
    value.SetData(std::as_bytes(std::span(*wideText)), wide);
  } else {
    throw EKRVException(errors::TextNotUtf8, "A text that the program gave is not UTF-8");
  }
  return value;
}

// Two things can get lost in `type`: what lies behind a zero, if the type ends there, and
// characters that the code page of a narrow type lacks. A type with neither limit, such as
// WIDEMEMO, passes at once.
void CheckCharacters(const TKRVVariant& text, AdvancedType type, std::string_view field) {
  if (text.IsNull() || !(text.IsBlob() || text.IsWideString())) return;
  const BaseType base = AdvancedTypeToBaseType(type);
  const bool endsAtZero = IsBaseStringType(base);
  const bool isNarrow = base == BaseType::Memo || (endsAtZero && !IsBaseWideStringType(base));
  if (!endsAtZero && !isNarrow) return;

  const auto fail = [&](std::string_view character) {
    const std::string holder = field.empty() ? "Text" : FormatText("Field '%s'", {field});
    return NoRoomFor(character, FormatText("%s of type %s", {holder, AdvancedTypeToSQLName(type)}));
  };
  if (endsAtZero && HasTextBehindZero(text.Content(), text.HasWideText())) throw fail("\\0");
  if (!isNarrow || text.HasNarrowText()) return;
  // A MEMO keeps bytes that are no text as they are, so there are no characters to check.
  if (!endsAtZero && text.DataType() == BaseType::Blob && !HoldsText(text)) return;
  const TKRVVariant whole =
      ConvertValue(text, endsAtZero ? BaseType::WideString : BaseType::WideMemo);
  std::u16string characters(whole.Content().size() / 2, u'\0');
  std::memcpy(characters.data(), whole.Content().data(), characters.size() * 2);
  const std::string unknown = FindUnknownCharacter(characters);
  if (!unknown.empty()) throw fail(unknown);
}

std::string TKRVVariant::GetAsString() const {
  if (!null_ && HoldsBytes(type_)) return GetLargeObject();
  if (!null_ && HasWideText()) return WideTextToUtf8(GetAsWideString());
  if (!null_ && HasNarrowText()) return TextToUtf8(Text());
  return GetAsNarrowText();
}

std::string TKRVVariant::GetLargeObject() const {
  CheckNotNull();
  // GetAsString calls back only for types that hold bytes, and those do not get into this branch,
  // so the two cannot call each other without end.
  if (!IsBlob() && !HoldsBytes(type_)) return GetAsString();
  if (type_ == BaseType::WideMemo) {
    std::u16string text(size_ / 2, u'\0');
    std::memcpy(text.data(), Bytes(), text.size() * 2);
    return WideTextToUtf8(text);
  }
  const std::string_view bytes(reinterpret_cast<const char*>(Bytes()), size_);
  return type_ == BaseType::Memo ? TextToUtf8(bytes) : std::string(bytes);
}

std::string TKRVVariant::GetAsNarrowText() const {
  if (!null_ && HasNarrowText()) return std::string(Text());
  if (!null_ && IsNumeric() && IsInteger(type_)) return std::to_string(ReadInteger(*this));
  const TKRVVariant text = Converted(BaseType::String);
  return std::string(text.Text());
}

std::span<const std::byte> TKRVVariant::WideText() const {
  return Data().first(type_ == BaseType::WideMemo ? GetWideTextSize(Bytes(), size_) : size_ - 2);
}

std::u16string TKRVVariant::GetAsWideString() const {
  std::u16string text;
  GetAsWideString(text);
  return text;
}

void TKRVVariant::GetAsWideString(std::u16string& text) const {
  if (null_ || !HasWideText()) return Converted(BaseType::WideString).GetAsWideString(text);
  const std::span<const std::byte> characters = WideText();
  text.resize(characters.size() / 2);
  std::memcpy(text.data(), characters.data(), characters.size());
}

void TKRVVariant::SetAsDateTime(TDateTime value) {
  // The day is checked while it is still a floating-point number, since a NaN or 1.7e9 has no date
  // to convert to. The empty stamp taken instead fails the next check, which throws.
  const TKRVTimeStamp stamp =
      IsDay(DateTimeToDate(value)) ? DateTimeToTimeStamp(value) : TKRVTimeStamp{};
  if (!IsDay(stamp.Date)) {
    throw EKRVException::CreateFmt(
        errors::ValueOutOfRange,
        "No date of the years 1 to 9999 lies %g days from 30 December 1899", value.Days);
  }
  SetAsTimeStamp(stamp);
}

void TKRVVariant::SetAsString(std::string_view value) {
  if (value.empty()) return Clear(type_ == BaseType::None ? BaseType::String : type_);
  const auto bytes = std::as_bytes(std::span(value));
  if (HoldsBytes(type_)) return SetData(bytes, type_);
  const bool isMemo = IsBlob();
  if (!isMemo) {
    RefuseTextBehindZero(bytes, false);
    if (IsPlain(value)) return SetAsNarrowText(value);
    // After the check above, only zeros can follow the first one, so nothing but filling is cut
    // off.
    value = value.substr(0, value.find('\0'));
  }
  const TKRVVariant text = MakeText(value, isMemo ? BaseType::Memo : BaseType::String,
                                    isMemo ? BaseType::WideMemo : BaseType::WideString);
  if (type_ == BaseType::None) {
    *this = text;
  } else {
    CheckCharacters(text, BaseTypeToAdvancedType(type_));
    SetConverted(text);
  }
}

// `value` is in the code page, not in UTF-8. STRING, CHAR and untyped values take its bytes
// directly; other types get them by a conversion from STRING.
void TKRVVariant::SetAsNarrowText(std::string_view value) {
  const auto bytes = std::as_bytes(std::span(value));
  if (value.empty() || value[0] == '\0') {
    Clear(type_ == BaseType::None ? BaseType::String : type_);
  } else if (type_ == BaseType::None || type_ == BaseType::String || type_ == BaseType::Char) {
    SetData(bytes, type_ == BaseType::None ? BaseType::String : type_);
  } else {
    TKRVVariant given;
    given.SetData(bytes, BaseType::String);
    SetConverted(given);
  }
}

void TKRVVariant::SetAsWideString(std::u16string_view value) {
  const auto bytes = std::as_bytes(std::span(value));
  RefuseTextBehindZero(bytes, true);
  if (value.empty() || value[0] == u'\0') {
    Clear(type_ == BaseType::None ? BaseType::WideString : type_);
  } else if (type_ == BaseType::None || IsWideString()) {
    SetData(bytes, type_ == BaseType::None ? BaseType::WideString : type_);
  } else {
    TKRVVariant given;
    given.SetData(bytes, BaseType::WideString);
    SetConverted(given);
  }
}

// The stored form is the type and the null flag, a byte each, and unless null an int32 size and the
// bytes.

constexpr uint8_t kNullFlag = 0xFF;

// The size includes the terminator of a text, so a narrow "abc" is stored with size 4. A null ends
// after its two bytes, and LoadFromStream must stop there as well.
void TKRVVariant::SaveToStream(TKRVStream& stream) const {
  SaveValue(type_, stream, errors::SaveValueType);
  SaveValue(null_ ? kNullFlag : uint8_t{0}, stream, errors::SaveValueNull);
  if (null_) return;
  SaveValue(static_cast<int32_t>(size_), stream, errors::SaveValueSize);
  SaveDataToStream(Data(), stream, errors::SaveValueData);
}

void TKRVVariant::LoadFromStream(TKRVStream& stream) {
  const auto type = LoadValue<BaseType>(stream, errors::LoadValueType);
  Clear(type);
  if (LoadValue<uint8_t>(stream, errors::LoadValueNull) != 0) return;
  const auto size = LoadValue<int32_t>(stream, errors::LoadValueSize);
  const std::vector<std::byte> data = LoadBytes(size, stream, errors::LoadValueData);
  // SetData takes any number of bytes, but the accessors read a fixed type at its full width, so
  // an INTEGER has to come with exactly 4. The comparison relies on the order of the BaseType
  // enumerators.
  const bool hasFixedSize = !IsString() && !IsBlob() && type < BaseType::Bytes;
  if (hasFixedSize && data.size() != GetDataTypeSize(type, 0)) {
    throw EKRVException(errors::LoadValueData, "Invalid size of a stored value");
  }
  SetData(data, type);
}

}  // namespace krv
