// The types of the engine's data, under the four names that a type has: in SQL, in a column's
// definition (advanced type), in a record (base type) and in a data set (field type).
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace krv {

// How a value is stored in a record. The values stand in database files, and so do the forms:
//
//   Char, String          8-bit text of up to `length` characters, closed by a zero
//   WideChar, WideString  the same in UTF-16
//   ShortInt .. LargeInt  signed, 1, 2, 4, 8 bytes
//   Byte, Word, Cardinal  unsigned, 1, 2, 4 bytes
//   Single, Float         4 and 8 bytes
//   Extended              10 bytes: the processor's 80-bit number
//   Date                  int32, the day; day 1 is 1 January of year 1
//   Time                  int32, milliseconds since midnight
//   DateTime              TKRVTimeStamp
//   Blob, Memo, WideMemo  10 bytes in a record in memory; what they hold is the table's business
//   Logical               int16: 0 is false, true is written as -1
//   Currency              8-byte floating point
//   Bytes, VarBytes       `length` bytes
enum class BaseType : uint8_t {
  None,
  Char,
  WideChar,
  String,
  WideString,
  ShortInt,
  SmallInt,
  Integer,
  LargeInt,
  Byte,
  Word,
  Cardinal,
  Single,
  Float,
  Extended,
  Date,
  Time,
  DateTime,
  Blob,
  Memo,
  WideMemo,
  Logical,
  Currency,
  Bytes,
  VarBytes,
};

// The declared type of a column. The values stand in database files.
enum class AdvancedType : uint8_t {
  None,
  Char,
  String,
  WideChar,
  WideString,
  ShortInt,
  SmallInt,
  Integer,
  LargeInt,
  Byte,
  Word,
  Cardinal,
  AutoInc,
  AutoIncShortInt,
  AutoIncSmallInt,
  AutoIncInteger,
  AutoIncLargeInt,
  AutoIncByte,
  AutoIncWord,
  AutoIncCardinal,
  Single,
  Float,
  Extended,
  Logical,
  Currency,
  Date,
  Time,
  DateTime,
  TimeStamp,
  Bytes,
  VarBytes,
  Blob,
  Graphic,
  Memo,
  FormattedMemo,
  WideMemo,
  Guid,
};

// The type of a data set's field.
enum TFieldType : uint8_t {
  ftUnknown,
  ftString,
  ftSmallint,
  ftInteger,
  ftWord,
  ftBoolean,
  ftFloat,
  ftCurrency,
  ftBCD,
  ftDate,
  ftTime,
  ftDateTime,
  ftBytes,
  ftVarBytes,
  ftAutoInc,
  ftBlob,
  ftMemo,
  ftGraphic,
  ftFmtMemo,
  ftParadoxOle,
  ftDBaseOle,
  ftTypedBinary,
  ftCursor,
  ftFixedChar,
  ftWideString,
  ftLargeint,
  ftADT,
  ftArray,
  ftReference,
  ftDataSet,
  ftOraBlob,
  ftOraClob,
  ftVariant,
  ftInterface,
  ftIDispatch,
  ftGuid,
  ftTimeStamp,
  ftFMTBcd,
};

struct SQLType {
  std::string_view name;
  AdvancedType advanced;
  BaseType base;
  TFieldType field;
};

// One row for each SQL name. Every search takes the first row that fits.
std::span<const SQLType> SQLTypeTable();

AdvancedType SQLNameToAdvancedType(std::string_view name);  // in any case; None when unknown
BaseType AdvancedTypeToBaseType(AdvancedType type);         // None when unknown
AdvancedType BaseTypeToAdvancedType(BaseType type);         // None when unknown
TFieldType AdvancedTypeToFieldType(AdvancedType type);      // ftUnknown when unknown
// FieldTypeUnknown for a type the engine lacks.
AdvancedType FieldTypeToAdvancedType(TFieldType type);
std::string_view AdvancedTypeToSQLName(AdvancedType type);  // "Unknown" when unknown
std::string_view BaseTypeToSQLName(BaseType type);          // "Unknown" when unknown

constexpr bool IsBetween(auto low, auto value, auto high) { return low <= value && value <= high; }

constexpr bool IsBaseStringType(BaseType type) {
  return IsBetween(BaseType::Char, type, BaseType::WideString);
}
constexpr bool IsBaseWideStringType(BaseType type) {
  return type == BaseType::WideChar || type == BaseType::WideString;
}
constexpr bool IsBaseNumericType(BaseType type) {
  return IsBetween(BaseType::ShortInt, type, BaseType::Extended) || type == BaseType::Currency;
}
constexpr bool IsIntegerType(BaseType type) {
  return IsBetween(BaseType::ShortInt, type, BaseType::Cardinal);
}
constexpr bool IsBaseDateTimeType(BaseType type) {
  return IsBetween(BaseType::Date, type, BaseType::DateTime);
}
constexpr bool IsBaseBlobType(BaseType type) {
  return IsBetween(BaseType::Blob, type, BaseType::WideMemo);
}
// Types of a fixed length: shorter values are padded with zeros.
constexpr bool IsBaseBytesType(BaseType type) {
  return type == BaseType::Bytes || type == BaseType::VarBytes;
}
// Bytes of any content, and not text as in a memo.
constexpr bool HoldsBytes(BaseType type) { return type == BaseType::Blob || IsBaseBytesType(type); }
constexpr bool IsAdvancedStringType(AdvancedType type) {
  return IsBetween(AdvancedType::Char, type, AdvancedType::WideString) ||
         type == AdvancedType::Guid;
}
constexpr bool IsAdvancedWideStringType(AdvancedType type) {
  return type == AdvancedType::WideChar || type == AdvancedType::WideString;
}
constexpr bool IsAdvancedBytesType(AdvancedType type) {
  return type == AdvancedType::Bytes || type == AdvancedType::VarBytes;
}
constexpr bool IsAdvancedStringOrBytesType(AdvancedType type) {
  return IsAdvancedStringType(type) || IsAdvancedBytesType(type);
}
constexpr bool IsAdvancedAutoincType(AdvancedType type) {
  return IsBetween(AdvancedType::AutoInc, type, AdvancedType::AutoIncCardinal);
}
constexpr bool IsAdvancedBlobType(AdvancedType type) {
  return IsBetween(AdvancedType::Blob, type, AdvancedType::WideMemo);
}
constexpr bool IsCastableAdvancedType(AdvancedType type) {
  return IsBetween(AdvancedType::Char, type, AdvancedType::TimeStamp) ||
         IsBetween(AdvancedType::Memo, type, AdvancedType::WideMemo);
}

// The bytes that a value takes in a record; `length` is the column's, in characters or bytes.
// Throws (SqlTypeUnknown) for an unknown type.
size_t GetDataTypeSize(BaseType type, size_t length);

}  // namespace krv
