#include "field_value.h"

#include <cmath>
#include <string>

#include "record_fields.h"

namespace krv {

namespace {

// What a fraction of binary digits adds to a whole number isn't shown, and doesn't count:
// 0.29 * 100 is 29. Other fractions are refused.
const TKRVVariant& WithoutFraction(const TKRVVariant& value, const TKRVFieldDef& field,
                                   TKRVVariant& whole) {
  const auto isWhole = [](BaseType type) {
    return IsBetween(BaseType::ShortInt, type, BaseType::Cardinal);
  };
  if (value.IsNull() || !isWhole(field.Type) || !value.IsNumeric() || isWhole(value.DataType())) {
    return value;
  }
  constexpr long double kShownDigits = 1e15L;  // longer numbers are shown without their fraction
  const long double number = value.GetAsExtended(), rounded = std::nearbyint(number);
  if (number == rounded) return value;
  const std::string text = value.GetAsString();
  const bool isShown = rounded == 0 || text.find('.') != std::string::npos;
  if (isShown && std::abs(number) < kShownDigits) {
    throw EKRVException::CreateFmt(errors::FractionInWholeNumber,
                                   "%s is no whole number, which field '%s' of type %s needs", text,
                                   field.Name, BaseTypeToSQLName(field.Type));
  }
  whole.SetAsExtended(rounded);
  return whole;
}

// The error names the field, since a statement may store many values.
[[noreturn]] void RaiseNamingField(const EKRVException& error, const TKRVFieldDef& field) {
  constexpr int32_t kFailed = errors::ConversionFailedForValue,
                    kImpossible = errors::ConversionImpossible;
  if (error.NativeError != kFailed && error.NativeError != kImpossible) throw;
  const std::string_view message = error.what();
  throw EKRVException::CreateFmt(error.NativeError, "%s for field '%s'",
                                 message.substr(0, message.rfind(" - Native error")), field.Name);
}

}  // namespace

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
  const std::string text = value.GetAsNarrowText();
  const size_t length = text.find_last_not_of(' ') + 1;
  if (length <= static_cast<size_t>(field.Length)) return;
  throw EKRVException::CreateFmt(errors::TextTooLong,
                                 "Text of %d characters is too long for field '%s', which takes %d",
                                 length, field.Name, field.Length);
}

void ConvertToField(TKRVVariant& value, const TKRVFieldDef& field) {
  TKRVVariant whole;
  try {
    value = ConvertToFieldType(WithoutFraction(value, field, whole), field);
  } catch (const EKRVException& error) {
    RaiseNamingField(error, field);
  }
  CheckLength(value, field);
}

const TKRVVariant& ToLargeObject(const TKRVVariant& value, const TKRVFieldDef& field,
                                 TKRVVariant& converted) {
  if (value.DataType() == BaseType::Blob || value.DataType() == field.Type) return value;
  if (field.Type != BaseType::Blob || value.IsString() || value.IsBlob()) {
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
    TKRVVariant whole;
    try {
      cursor.SetFieldValue(WithoutFraction(value, cursor.FieldDefs[field], whole), field);
    } catch (const EKRVException& error) {
      RaiseNamingField(error, cursor.FieldDefs[field]);
    }
    return CheckLength(value, cursor.FieldDefs[field]);
  }
  TKRVVariant converted;
  cursor.SetBlob(field, ToLargeObject(value, cursor.FieldDefs[field], converted).Data());
}

}  // namespace krv
