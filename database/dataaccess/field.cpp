#include "field.h"

#include <span>

#include "data_set.h"

namespace krv {

bool TField::IsBlob() const { return IsAdvancedBlobType(FieldTypeToAdvancedType(DataType)); }

TKRVVariant TField::GetValue() const {
  TKRVVariant value(ValueType());
  if (!dataSet_.GetFieldData(*this, value)) value.SetNull();
  return value;
}

void TField::SetValue(const TKRVVariant& value) {
  TKRVVariant converted = value;
  // Whether a large object holds narrow text, wide text or neither is known to the data set alone.
  if (!IsBlob()) converted.ConvertToType(ValueType());
  if (const auto validate = OnValidate) validate(*this, converted);  // it may set another one
  dataSet_.SetFieldData(*this, converted);
}

template <class T>
T TField::Read(T (TKRVVariant::*get)() const) const {
  const TKRVVariant value = GetValue();
  return value.IsNull() ? T() : (value.*get)();
}

template <class T>
void TField::Write(void (TKRVVariant::*set)(T), T given) {
  TKRVVariant value;
  (value.*set)(given);
  SetValue(value);
}

bool TField::IsNull() const {
  TKRVVariant value(ValueType());
  return !dataSet_.GetFieldData(*this, value);
}

std::string TField::AsString() const {
  const TKRVVariant value = GetValue();
  if (value.IsNull()) return "";
  // Text ends at its first zero, a photo goes on.
  if (value.DataType() != BaseType::Blob && value.DataType() != BaseType::Memo)
    return value.GetAsString();
  const std::span<const std::byte> bytes = value.Data();
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

int64_t TField::AsLargeInt() const { return Read(&TKRVVariant::GetAsLargeInt); }
double TField::AsFloat() const { return Read(&TKRVVariant::GetAsDouble); }
bool TField::AsBoolean() const { return Read(&TKRVVariant::GetAsBoolean); }
TDateTime TField::AsDateTime() const { return Read(&TKRVVariant::GetAsDateTime); }

void TField::SetAsString(std::string_view text) {
  if (!IsBlob() || text.empty()) return Write(&TKRVVariant::SetAsString, text);
  TKRVVariant value;
  value.SetData(std::as_bytes(std::span(text)), BaseType::Memo);
  SetValue(value);
}
void TField::SetAsLargeInt(int64_t number) { Write(&TKRVVariant::SetAsLargeInt, number); }
void TField::SetAsFloat(double number) { Write(&TKRVVariant::SetAsDouble, number); }
void TField::SetAsBoolean(bool truth) { Write(&TKRVVariant::SetAsBoolean, truth); }
void TField::SetAsDateTime(TDateTime moment) { Write(&TKRVVariant::SetAsDateTime, moment); }

}  // namespace krv
