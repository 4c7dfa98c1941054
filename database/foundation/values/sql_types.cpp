/*
 * Translates between the names of SQL types, advanced types, base types and field types, and gives
 * the bytes that a base type takes in a record. The translations all search one constant table
 * from its top and take the first row that matches, so the order of the rows decides wherever
 * several share a type. Most searches answer an unknown type with a neutral value;
 * FieldTypeToAdvancedType and GetDataTypeSize throw.
 */
#include "sql_types.h"

#include "code_page.h"
#include "date_time.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

namespace {

// The order of the rows matters. The first row of an advanced type has the name that is given back
// for it: VARCHAR is read as String, which is written as STRING. The first row of a base type or
// field type has its plain form, so INTEGER must stay above AUTOINC, and LARGEINT above CARDINAL,
// which shares ftLargeint. The second FLOAT row and the later BLOB rows serve only to translate
// further field types, such as ftBCD.
constexpr SQLType kTypes[] = {
    {"CHAR", AdvancedType::Char, BaseType::Char, ftFixedChar},
    {"FIXEDCHAR", AdvancedType::Char, BaseType::Char, ftFixedChar},
    {"STRING", AdvancedType::String, BaseType::String, ftString},
    {"VARCHAR", AdvancedType::String, BaseType::String, ftString},
    {"VARCHAR2", AdvancedType::String, BaseType::String, ftString},
    {"WIDECHAR", AdvancedType::WideChar, BaseType::WideChar, ftWideString},
    {"FIXEDWIDECHAR", AdvancedType::WideChar, BaseType::WideChar, ftWideString},
    {"WIDESTRING", AdvancedType::WideString, BaseType::WideString, ftWideString},
    {"WIDEVARCHAR", AdvancedType::WideString, BaseType::WideString, ftWideString},
    {"SMALLINT", AdvancedType::SmallInt, BaseType::SmallInt, ftSmallint},
    {"SIGNEDINT16", AdvancedType::SmallInt, BaseType::SmallInt, ftSmallint},
    {"SHORTINT", AdvancedType::ShortInt, BaseType::ShortInt, ftSmallint},
    {"SIGNEDINT8", AdvancedType::ShortInt, BaseType::ShortInt, ftSmallint},
    {"INTEGER", AdvancedType::Integer, BaseType::Integer, ftInteger},
    {"SIGNEDINT32", AdvancedType::Integer, BaseType::Integer, ftInteger},
    {"LARGEINT", AdvancedType::LargeInt, BaseType::LargeInt, ftLargeint},
    {"INT64", AdvancedType::LargeInt, BaseType::LargeInt, ftLargeint},
    {"SIGNEDINT64", AdvancedType::LargeInt, BaseType::LargeInt, ftLargeint},
    {"WORD", AdvancedType::Word, BaseType::Word, ftWord},
    {"UNSIGNEDINT16", AdvancedType::Word, BaseType::Word, ftWord},
    {"BYTE", AdvancedType::Byte, BaseType::Byte, ftWord},
    {"UNSIGNEDINT8", AdvancedType::Byte, BaseType::Byte, ftWord},
    {"CARDINAL", AdvancedType::Cardinal, BaseType::Cardinal, ftLargeint},
    {"UNSIGNEDINT32", AdvancedType::Cardinal, BaseType::Cardinal, ftLargeint},
    {"AUTOINC", AdvancedType::AutoInc, BaseType::Integer, ftAutoInc},
    {"AUTOINCSHORTINT", AdvancedType::AutoIncShortInt, BaseType::ShortInt, ftAutoInc},
    {"AUTOINCSMALLINT", AdvancedType::AutoIncSmallInt, BaseType::SmallInt, ftAutoInc},
    {"AUTOINCINTEGER", AdvancedType::AutoIncInteger, BaseType::Integer, ftAutoInc},
    {"AUTOINCLARGEINT", AdvancedType::AutoIncLargeInt, BaseType::LargeInt, ftLargeint},
    {"AUTOINCBYTE", AdvancedType::AutoIncByte, BaseType::Byte, ftAutoInc},
    {"AUTOINCWORD", AdvancedType::AutoIncWord, BaseType::Word, ftAutoInc},
    {"AUTOINCCARDINAL", AdvancedType::AutoIncCardinal, BaseType::Cardinal, ftAutoInc},
    {"FLOAT", AdvancedType::Float, BaseType::Float, ftFloat},
    {"FLOAT", AdvancedType::Float, BaseType::Float, ftBCD},
    {"SINGLE", AdvancedType::Single, BaseType::Single, ftFloat},
    {"DOUBLE", AdvancedType::Float, BaseType::Float, ftFloat},
    {"EXTENDED", AdvancedType::Extended, BaseType::Extended, ftFloat},
    {"LOGICAL", AdvancedType::Logical, BaseType::Logical, ftBoolean},
    {"BOOLEAN", AdvancedType::Logical, BaseType::Logical, ftBoolean},
    {"BOOL", AdvancedType::Logical, BaseType::Logical, ftBoolean},
    {"BIT", AdvancedType::Logical, BaseType::Logical, ftBoolean},
    {"CURRENCY", AdvancedType::Currency, BaseType::Currency, ftCurrency},
    {"MONEY", AdvancedType::Currency, BaseType::Currency, ftCurrency},
    {"DATE", AdvancedType::Date, BaseType::Date, ftDate},
    {"TIME", AdvancedType::Time, BaseType::Time, ftTime},
    {"DATETIME", AdvancedType::DateTime, BaseType::DateTime, ftDateTime},
    {"TIMESTAMP", AdvancedType::TimeStamp, BaseType::DateTime, ftTimeStamp},
    {"BYTES", AdvancedType::Bytes, BaseType::Bytes, ftBytes},
    {"VARBYTES", AdvancedType::VarBytes, BaseType::VarBytes, ftVarBytes},
    {"BLOB", AdvancedType::Blob, BaseType::Blob, ftBlob},
    {"BLOB", AdvancedType::Blob, BaseType::Blob, ftParadoxOle},
    {"BLOB", AdvancedType::Blob, BaseType::Blob, ftTypedBinary},
    {"BLOB", AdvancedType::Blob, BaseType::Blob, ftDBaseOle},
    {"GRAPHIC", AdvancedType::Graphic, BaseType::Blob, ftGraphic},
    {"MEMO", AdvancedType::Memo, BaseType::Memo, ftMemo},
    {"CLOB", AdvancedType::Memo, BaseType::Memo, ftMemo},
    {"FORMATTEDMEMO", AdvancedType::FormattedMemo, BaseType::Memo, ftFmtMemo},
    {"WIDEMEMO", AdvancedType::WideMemo, BaseType::WideMemo, ftBlob},
    {"WIDECLOB", AdvancedType::WideMemo, BaseType::WideMemo, ftMemo},
    {"GUID", AdvancedType::Guid, BaseType::Char, ftGuid},
};

// The pointer leads into the constant table, so it stays valid; it is null when no row matches.
const SQLType* FirstRow(auto matches) {
  for (const SQLType& row : kTypes) {
    if (matches(row)) return &row;
  }
  return nullptr;
}

const SQLType* RowOf(AdvancedType type) {
  return FirstRow([type](const SQLType& row) { return row.advanced == type; });
}
const SQLType* RowOf(BaseType type) {
  return FirstRow([type](const SQLType& row) { return row.base == type; });
}

}  // namespace

std::span<const SQLType> SQLTypeTable() { return kTypes; }

// Case doesn't count, and synonyms lead to the same type: both "bool" and "BIT" give Logical. An
// unknown name gives None, which the caller has to check.
AdvancedType SQLNameToAdvancedType(std::string_view name) {
  const SQLType* row =
      FirstRow([name](const SQLType& type) { return EqualIgnoringCase(type.name, name); });
  return row ? row->advanced : AdvancedType::None;
}

// Several advanced types can share a base type: AutoInc and Integer are both stored as Integer,
// and Guid as Char.
BaseType AdvancedTypeToBaseType(AdvancedType type) {
  const SQLType* row = RowOf(type);
  return row ? row->base : BaseType::None;
}

// Not the inverse of AdvancedTypeToBaseType: AutoInc becomes Integer on the way there and back,
// Guid becomes Char, and TimeStamp becomes DateTime.
AdvancedType BaseTypeToAdvancedType(BaseType type) {
  const SQLType* row = RowOf(type);
  return row ? row->advanced : AdvancedType::None;
}

// Narrow types take a wider field type where they have none of their own: Byte gives ftWord, and
// Cardinal gives ftLargeint. AutoIncLargeInt gives ftLargeint too, and not ftAutoInc as the other
// counters do.
TFieldType AdvancedTypeToFieldType(AdvancedType type) {
  const SQLType* row = RowOf(type);
  return row ? row->field : ftUnknown;
}

AdvancedType FieldTypeToAdvancedType(TFieldType type) {
  const SQLType* row = FirstRow([type](const SQLType& r) { return r.field == type; });
  // ftUnknown ends here too, so the result of AdvancedTypeToFieldType for a type without a row
  // can't be translated back.
  if (!row) {
    throw EKRVException::CreateFmt(errors::FieldTypeUnknown, "Unknown DataType: '%s'",
                                   std::to_string(static_cast<int>(type)));
  }
  return row->advanced;
}

// The view points to constant text and needs no copy. "Unknown" is no name in the table, so
// SQLNameToAdvancedType turns it into None.
std::string_view AdvancedTypeToSQLName(AdvancedType type) {
  const SQLType* row = RowOf(type);
  return row ? row->name : "Unknown";
}

// Names the plain type only: a counter stored as Integer is called INTEGER here, and a Guid CHAR.
std::string_view BaseTypeToSQLName(BaseType type) {
  const SQLType* row = RowOf(type);
  return row ? row->name : "Unknown";
}

// The size of a field in bytes. `length` matters only for text, where it counts characters without
// the closing zero, and for bytes.
size_t GetDataTypeSize(BaseType type, size_t length) {
  switch (type) {
    case BaseType::Char:
    case BaseType::String:
      return length + 1;
    case BaseType::WideChar:
    case BaseType::WideString:
      // The closing zero is a wide character as well: a length of 20 takes 42 bytes, where narrow
      // text takes 21.
      return (length + 1) * 2;
    case BaseType::ShortInt:
    case BaseType::Byte:
      return 1;
    case BaseType::SmallInt:
    case BaseType::Word:
    case BaseType::Logical:
      return 2;
    case BaseType::Integer:
    case BaseType::Cardinal:
    case BaseType::Single:
    case BaseType::Date:
    case BaseType::Time:
      return 4;
    case BaseType::LargeInt:
    case BaseType::Float:
    case BaseType::Currency:
      return 8;
    case BaseType::DateTime:
      return sizeof(TKRVTimeStamp);
    case BaseType::Extended:
    case BaseType::Blob:
    case BaseType::Memo:
    case BaseType::WideMemo:
      // For large objects this is the size of the field in the record, whatever the length of
      // their content.
      return 10;
    case BaseType::Bytes:
    case BaseType::VarBytes:
      // Bytes have no closing zero, so nothing is added.
      return length;
    case BaseType::None:
      // Leads to the exception below. Without a default label, a compiler can warn when a new base
      // type has no size here.
      break;
  }
  throw EKRVException::CreateFmt(errors::SqlTypeUnknown, "Unknown DataType: '%s'",
                                 BaseTypeToSQLName(type));
}

}  // namespace krv
