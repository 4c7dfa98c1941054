#include "field_value.h"

namespace krv {

namespace {

// What a large object of type `type` holds of the value.
TKRVVariant ToLargeObject(const TKRVVariant& value, BaseType type) {
  const bool isMemo = value.IsBlob() && value.DataType() != BaseType::Blob;
  if (isMemo && type != BaseType::Blob && type != value.DataType()) {
    // The characters of one kind of memo have one byte, of the other two.
    TKRVVariant converted = value;
    converted.ConvertToType(type);
    return converted;
  }
  if (value.IsBlob()) return value;
  TKRVVariant bytes;
  if (type == BaseType::WideMemo || (type == BaseType::Blob && value.IsWideString())) {
    const std::u16string text = value.GetAsWideString();
    bytes.SetData(std::as_bytes(std::span(text)), BaseType::Blob);
  } else {
    const std::string text = value.GetAsString();
    bytes.SetData(std::as_bytes(std::span(text)), BaseType::Blob);
  }
  return bytes;
}

// A field must not cost a text its end, unless that is blank.
void CheckLength(const TKRVVariant& value, const TKRVFieldDef& field) {
  if (!IsBaseStringType(field.Type) || value.IsNull()) return;
  if (value.IsString() && value.GetStringLength() <= field.Length) return;
  const std::string text = value.GetAsString();
  const size_t length = text.find_last_not_of(' ') + 1;
  if (length <= static_cast<size_t>(field.Length)) return;
  throw EKRVException::CreateFmt(30612,
                                 "Text of %d characters is too long for field '%s', which takes %d",
                                 length, field.Name, field.Length);
}

// The error names the field, since a statement may store many values.
[[noreturn]] void RaiseNamingField(const EKRVException& error, BaseType type,
                                   const TKRVFieldDef& field) {
  constexpr int32_t kFailed = 30051, kImpossible = 30052;
  if (error.NativeError != kFailed && error.NativeError != kImpossible) throw;
  throw EKRVException::CreateFmt(error.NativeError, "Cannot cast from '%s' to '%s' for field '%s'",
                                 BaseTypeToSQLName(type), BaseTypeToSQLName(field.Type),
                                 field.Name);
}

}  // namespace

void ConvertToField(TKRVVariant& value, const TKRVFieldDef& field) {
  const BaseType type = value.DataType();
  try {
    value.ConvertToType(field.Type);
  } catch (const EKRVException& error) {
    RaiseNamingField(error, type, field);
  }
  CheckLength(value, field);
}

void AssignValueToField(TKRVLocalCursor& cursor, size_t field, const TKRVVariant& value,
                        bool isInsert) {
  const bool isLarge =
      field < cursor.FieldDefs.GetCount() && IsBaseBlobType(cursor.FieldDefs[field].Type);
  if (!isLarge || value.IsNull()) {
    try {
      cursor.SetFieldValue(value, field);
    } catch (const EKRVException& error) {
      RaiseNamingField(error, value.DataType(), cursor.FieldDefs[field]);
    }
    return CheckLength(value, cursor.FieldDefs[field]);
  }
  TKRVLocalBLOBStream* stream =
      cursor.OpenBlob(field, TKRVBlobOpenMode::Write, isInsert, !isInsert);
  const TKRVVariant object = ToLargeObject(value, cursor.FieldDefs[field].Type);
  SaveDataToStream(object.Data(), *stream, 30608);
  cursor.CloseBlob(stream);
}

}  // namespace krv
