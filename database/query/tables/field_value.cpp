#include "field_value.h"

#include "record_fields.h"

namespace krv {

namespace {

// A field must not cost a value its end, unless that is blank.
void CheckLength(const TKRVVariant& value, const TKRVFieldDef& field) {
  const bool holdsBytes = field.Type == BaseType::Bytes || field.Type == BaseType::VarBytes;
  if (value.IsNull() || !(holdsBytes || IsBaseStringType(field.Type))) return;
  if (holdsBytes) {
    const size_t size = value.Data().size() - (value.IsString() ? 1 : 0);
    if (size <= static_cast<size_t>(field.Length)) return;
    throw EKRVException::CreateFmt(errors::TextTooLong,
                                   "%d bytes are too many for field '%s', which takes %d", size,
                                   field.Name, field.Length);
  }
  if (value.IsString() && value.GetStringLength() <= field.Length) return;
  const std::string text = value.GetAsString();
  const size_t length = text.find_last_not_of(' ') + 1;
  if (length <= static_cast<size_t>(field.Length)) return;
  throw EKRVException::CreateFmt(errors::TextTooLong,
                                 "Text of %d characters is too long for field '%s', which takes %d",
                                 length, field.Name, field.Length);
}

// The error names the field, since a statement may store many values.
[[noreturn]] void RaiseNamingField(const EKRVException& error, BaseType type,
                                   const TKRVFieldDef& field) {
  constexpr int32_t kFailed = errors::ConversionFailedForValue,
                    kImpossible = errors::ConversionImpossible;
  if (error.NativeError != kFailed && error.NativeError != kImpossible) throw;
  throw EKRVException::CreateFmt(error.NativeError, "Cannot cast from '%s' to '%s' for field '%s'",
                                 BaseTypeToSQLName(type), BaseTypeToSQLName(field.Type),
                                 field.Name);
}

}  // namespace

void ConvertToField(TKRVVariant& value, const TKRVFieldDef& field) {
  const BaseType type = value.DataType();
  try {
    value = ConvertToFieldType(value, field);
  } catch (const EKRVException& error) {
    RaiseNamingField(error, type, field);
  }
  CheckLength(value, field);
}

TKRVVariant ToLargeObject(const TKRVVariant& value, const TKRVFieldDef& field) {
  if (value.DataType() == BaseType::Blob) return value;
  if (field.Type != BaseType::Blob || value.IsString() || value.IsBlob()) {
    return ConvertToFieldType(value, field);
  }
  TKRVVariant text = value;
  text.ConvertToType(BaseType::Memo);
  return text;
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
  const TKRVVariant object = ToLargeObject(value, cursor.FieldDefs[field]);
  SaveDataToStream(object.Data(), *stream, errors::SaveObjectField);
  cursor.CloseBlob(stream);
}

}  // namespace krv
