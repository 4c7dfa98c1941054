#include "field.h"

#include <algorithm>
#include <memory>
#include <span>
#include <utility>

#include "data_set.h"
#include "whole_number.h"

namespace krv {

bool IsSameValue(const TKRVVariant& value, const TKRVVariant& other) {
  return value.DataType() == other.DataType() && value.IsNull() == other.IsNull() &&
         (value.IsNull() || std::ranges::equal(value.Data(), other.Data()));
}

// Makes the field anew for a column that may have another type. It stays at its address, as the
// program refers to it.
void TField::StandFor(const TFieldDef& column, int32_t number, bool keepsSettings) noexcept {
  TDataSet& dataSet = dataSet_;
  TField before = std::move(*this);
  std::destroy_at(this);
  std::construct_at(this, dataSet, column, TFieldKind::fkData, number);
  if (!keepsSettings) return;
  Required = before.Required;
  DisplayLabel = std::move(before.DisplayLabel);
  OnValidate = std::move(before.OnValidate);
}

bool TField::IsBlob() const { return IsAdvancedBlobType(FieldTypeToAdvancedType(DataType)); }

TKRVVariant TField::GetValue() const {
  TKRVVariant value(ValueType());
  if (!dataSet_.GetFieldData(*this, value)) value.SetNull();
  return value;
}

void TField::SetValue(const TKRVVariant& value) {
  TKRVVariant converted = value;
  // Only the data set knows whether a large object holds narrow text, wide text or neither.
  if (!IsBlob()) {
    // A calculated text is wide, whatever its field is called.
    const bool isWide = IsBaseWideStringType(ValueType());
    CheckCharacters(value, isWide ? AdvancedType::WideString : FieldTypeToAdvancedType(DataType),
                    DisplayName());
    if (FieldKind == TFieldKind::fkData) RefuseFraction(value, ValueType(), DisplayName());
    // A column of type Extended holds more digits than the field's type.
    const bool isExtended = dataSet_.StoredType(*this) == BaseType::Extended;
    converted.ConvertToType(isExtended ? BaseType::Extended : ValueType());
  } else if (!value.IsNull() && value.IsBlob() && dataSet_.StoredType(*this) == BaseType::Blob) {
    // A memo is copied as the text that the program sees.
    const std::string text = value.GetLargeObject();
    converted.SetData(std::as_bytes(std::span(text)), BaseType::Blob);
  }
  if (const auto validate = OnValidate)  // a copy: it may be replaced
    dataSet_.CallHandler([&] { validate(*this, converted); });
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

bool TField::IsNull() const { return dataSet_.IsFieldNull(*this); }

std::string TField::AsString() const {
  const TKRVVariant value = GetValue();
  if (value.IsNull()) return "";
  return value.IsBlob() ? value.GetLargeObject() : value.GetAsString();
}

int32_t TField::AsInteger() const { return Read(&TKRVVariant::GetAsInteger); }
int64_t TField::AsLargeInt() const { return Read(&TKRVVariant::GetAsLargeInt); }
double TField::AsFloat() const { return Read(&TKRVVariant::GetAsDouble); }
bool TField::AsBoolean() const { return Read(&TKRVVariant::GetAsBoolean); }
TDateTime TField::AsDateTime() const { return Read(&TKRVVariant::GetAsDateTime); }

void TField::SetAsString(std::string_view text) {
  const BaseType type = dataSet_.StoredType(*this);
  TKRVVariant value;
  if (text.empty()) {
    value.Clear(type);
  } else if (HoldsBytes(type)) {
    value.SetData(std::as_bytes(std::span(text)), type);
  } else if (IsBlob()) {
    value = MakeText(text, BaseType::Memo, BaseType::WideMemo);
  } else {
    value.SetAsString(text);
  }
  SetValue(value);
}
void TField::SetAsLargeInt(int64_t number) { Write(&TKRVVariant::SetAsLargeInt, number); }
void TField::SetAsFloat(double number) { Write(&TKRVVariant::SetAsDouble, number); }
void TField::SetAsBoolean(bool truth) { Write(&TKRVVariant::SetAsBoolean, truth); }
void TField::SetAsDateTime(TDateTime moment) { Write(&TKRVVariant::SetAsDateTime, moment); }

}  // namespace krv
