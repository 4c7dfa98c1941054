#include "field_value.h"

#include <string>

#include "native_errors.h"
#include "record_fields.h"
#include "whole_number.h"

namespace krv {

namespace {

// The error names the field, since a statement may store many values.
[[noreturn]] void RaiseNamingField(const EKRVException& error, const TKRVFieldDef& field) {
  constexpr int32_t kFailed = errors::ConversionFailedForValue,
                    kImpossible = errors::ConversionImpossible;
  if (error.NativeError != kFailed && error.NativeError != kImpossible) throw;
  throw EKRVException::CreateFmt(error.NativeError, "%s for field '%s'", TextOf(error), field.Name);
}

}  // namespace

std::string_view TextOf(const EKRVException& error) {
  const std::string_view message = error.what();
  return message.substr(0, message.rfind(" - Native error"));
}

void CheckLength(const TKRVVariant& value, const TKRVFieldDef& field) {
  const bool holdsBytes = IsBaseBytesType(field.Type);
  if (value.IsNull() || !(holdsBytes || IsBaseStringType(field.Type))) return;
  if (holdsBytes && !HoldsBytes(value.DataType())) {
    TKRVVariant bytes = value;
    bytes.ConvertToType(field.Type);
    return CheckLength(bytes, field);
  }
  if (holdsBytes) {
    const size_t size = value.Data().size();
    if (size <= static_cast<size_t>(field.Length)) return;
    throw EKRVException::CreateFmt(errors::TextTooLong,
                                   "%d bytes are too many for field '%s', which takes %d", size,
                                   field.Name, field.Length);
  }
  if (value.IsString() && value.GetStringLength() <= field.Length) return;
  const std::string text = value.GetAsNarrowText();
  const size_t length = text.find_last_not_of(' ') + 1;
  if (length <= static_cast<size_t>(field.Length)) return;
  throw EKRVException::CreateFmt(errors::TextTooLong,
                                 "Text of %d characters is too long for field '%s', which takes %d",
                                 length, field.Name, field.Length);
}

void ConvertToField(TKRVVariant& value, const TKRVFieldDef& field) {
  try {
    RefuseFraction(value, field.Type, field.Name);
    value = ConvertToFieldType(value, field);
  } catch (const EKRVException& error) {
    RaiseNamingField(error, field);
  }
  CheckLength(value, field);
}

const TKRVVariant& ToLargeObject(const TKRVVariant& value, const TKRVFieldDef& field,
                                 TKRVVariant& converted) {
  if (value.DataType() == field.Type) return value;
  const bool isText = value.IsString() || value.IsBlob();
  if (field.Type != BaseType::Blob || isText || IsBaseBytesType(value.DataType())) {
    return converted = ConvertToFieldType(value, field);
  }
  converted = value;
  converted.ConvertToType(BaseType::Memo);
  return converted;
}

void AssignValueToField(TKRVLocalCursor& cursor, size_t field, const TKRVVariant& value) {
  const bool isLarge =
      field < cursor.FieldDefs.GetCount() && IsBaseBlobType(cursor.FieldDefs[field].Type);
  if (!isLarge || value.IsNull()) {
    const TKRVFieldDef& def = cursor.FieldDefs[field];
    try {
      RefuseFraction(value, def.Type, def.Name);
      cursor.SetFieldValue(value, field);
    } catch (const EKRVException& error) {
      RaiseNamingField(error, def);
    }
    return CheckLength(value, def);
  }
  TKRVVariant converted;
  cursor.SetBlob(field, ToLargeObject(value, cursor.FieldDefs[field], converted).Data());
}

}  // namespace krv
