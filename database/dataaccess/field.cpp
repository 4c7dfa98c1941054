#include "field.h"

#include "data_set.h"

namespace krv {

bool TField::IsBlob() const { return IsAdvancedBlobType(FieldTypeToAdvancedType(DataType)); }

BaseType TField::ValueType() const {
  return AdvancedTypeToBaseType(FieldTypeToAdvancedType(DataType));
}

TKRVVariant TField::GetValue() const {
  TKRVVariant value(ValueType());
  if (!dataSet_.GetFieldData(*this, value)) value.SetNull();
  return value;
}

void TField::SetValue(const TKRVVariant& value) {
  TKRVVariant converted = value;
  // Whether a large object holds narrow text, wide text or neither is known to the data set alone.
  if (!IsBlob()) converted.ConvertToType(ValueType());
  if (OnValidate) OnValidate(*this, converted);
  dataSet_.SetFieldData(*this, converted);
}

bool TField::IsNull() const {
  TKRVVariant value(ValueType());
  return !dataSet_.GetFieldData(*this, value);
}

std::string TField::AsString() const {
  const TKRVVariant value = GetValue();
  return value.IsNull() ? "" : value.GetAsString();
}

int64_t TField::AsLargeInt() const {
  const TKRVVariant value = GetValue();
  return value.IsNull() ? 0 : value.GetAsLargeInt();
}

double TField::AsFloat() const {
  const TKRVVariant value = GetValue();
  return value.IsNull() ? 0 : value.GetAsDouble();
}

bool TField::AsBoolean() const {
  const TKRVVariant value = GetValue();
  return !value.IsNull() && value.GetAsBoolean();
}

TDateTime TField::AsDateTime() const {
  const TKRVVariant value = GetValue();
  return value.IsNull() ? 0 : value.GetAsDateTime();
}

void TField::SetAsString(std::string_view text) {
  TKRVVariant value;
  value.SetAsString(text);
  SetValue(value);
}

void TField::SetAsLargeInt(int64_t number) {
  TKRVVariant value;
  value.SetAsLargeInt(number);
  SetValue(value);
}

void TField::SetAsFloat(double number) {
  TKRVVariant value;
  value.SetAsDouble(number);
  SetValue(value);
}

void TField::SetAsBoolean(bool truth) {
  TKRVVariant value;
  value.SetAsBoolean(truth);
  SetValue(value);
}

void TField::SetAsDateTime(TDateTime moment) {
  TKRVVariant value;
  value.SetAsDateTime(moment);
  SetValue(value);
}

}  // namespace krv
