// One column of a data set, with its value in the current record.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "data_definitions.h"
#include "typed_value.h"

namespace krv {

class TDataSet;

bool IsSameValue(const TKRVVariant& value, const TKRVVariant& other);  // of one type; or both NULL

enum class TFieldKind : uint8_t { fkData, fkCalculated, fkLookup };

// Where a lookup field finds its value: in `ResultField` of that record of `DataSet` whose
// `LookupKeyFields` equal the `KeyFields` of the field's own record.
struct TFieldLookup {
  std::string KeyFields;
  TDataSet* DataSet = nullptr;  // opened with the field's own; null again once it was destroyed
  std::string LookupKeyFields, ResultField;
};

// A data set makes its fields when it opens, one for each column. Before that, an application may
// choose the columns itself (TDataSet::AddDataField), and add calculated fields, which OnCalcFields
// fills, and lookup fields.
//
// The field of a column stays valid when its data set is closed and opened again. It stands for the column of its name;
// using it while an open data set has none raises EDatabaseError. Of the fields whose columns are no longer shown, the
// data set keeps the last 200. What the program has set in a field, as OnValidate, is forgotten when the program closes
// the data set, but not by Refresh or for a new master.
class TField {
 public:
  TField(TDataSet& dataSet, const TFieldDef& def, TFieldKind kind, int32_t fieldNo)
      : FieldName(def.Name),
        DataType(def.DataType),
        Size(def.Size),
        Required(def.Required),
        FieldKind(kind),
        FieldNo(fieldNo),
        dataSet_(dataSet),
        valueType_(AdvancedTypeToBaseType(FieldTypeToAdvancedType(def.DataType))) {
    // No column limits what a calculated text holds.
    if (kind != TFieldKind::fkData && IsBaseStringType(valueType_))
      valueType_ = BaseType::WideString;
  }

  const std::string FieldName;
  const TFieldType DataType;
  const int32_t Size;
  bool Required;
  const TFieldKind FieldKind;
  int32_t FieldNo;      // of the column, from 1, or 0 when it isn't there; of a calculated field -1
  size_t Offset = 0;    // of a calculated field, among the calculated ones
  TFieldLookup Lookup;  // of a lookup field
  std::string DisplayLabel;
  bool Modified = false;  // of a BLOB field: written to since the record began to be edited

  // Called with a new value before it is stored; what it raises keeps the old one.
  std::function<void(TField& field, const TKRVVariant& value)> OnValidate;

  TDataSet& DataSet() const { return dataSet_; }
  const std::string& DisplayName() const { return DisplayLabel.empty() ? FieldName : DisplayLabel; }
  bool IsBlob() const;
  BaseType ValueType() const { return valueType_; }  // of the values that GetValue gives

  // Null when the field is NULL or the data set has no record. BLOBs are read whole.
  TKRVVariant GetValue() const;
  // Converts to the field's type. Only while the data set is being edited.
  void SetValue(const TKRVVariant& value);
  void Clear() { SetValue(TKRVVariant()); }
  void Assign(const TField& source) { SetValue(source.GetValue()); }

  bool IsNull() const;

  // NULL reads as nothing, 0 and false. Strings are UTF-8, but for those of BLOB, BYTES and the like,
  // which are the field's bytes. The text of a large object is the whole of it. ValueOutOfRange for a
  // number that the result can't hold.
  std::string AsString() const;
  int32_t AsInteger() const;
  int64_t AsLargeInt() const;
  double AsFloat() const;
  bool AsBoolean() const;
  TDateTime AsDateTime() const;

  // CharacterUnknown for a character that the column lacks: narrow ones have those of code page 1252,
  // and only large objects can have any behind a zero.
  void SetAsString(std::string_view value);
  void SetAsInteger(int32_t value) { SetAsLargeInt(value); }
  void SetAsLargeInt(int64_t value);
  void SetAsFloat(double value);
  void SetAsBoolean(bool value);
  void SetAsDateTime(TDateTime value);

 private:
  friend class TDataSet;
  void StandFor(const TFieldDef& column, int32_t number, bool keepsSettings) noexcept;
  template <class T>
  T Read(T (TKRVVariant::*get)() const) const;
  template <class T>
  void Write(void (TKRVVariant::*set)(T), T given);

  TDataSet& dataSet_;
  BaseType valueType_;
};

}  // namespace krv
