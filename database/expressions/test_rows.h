// A table of one record for the tests of expressions.
#pragma once

#include <string>
#include <vector>

#include "bits_array.h"
#include "code_page.h"
#include "row_source.h"

namespace krv {

class TTestRows : public TKRVRowSource {
 public:
  explicit TTestRows(std::string name) : name_(std::move(name)) {}

  // Text fields are 20 characters long.
  void Add(std::string name, AdvancedType type, const std::string& value) {
    TKRVColumn column;
    column.Record = &record_;
    column.FieldNo = columns_.size();
    column.Declared = type;
    column.Type = AdvancedTypeToBaseType(type);
    column.Length = IsAdvancedStringType(type) ? 20 : 0;
    column.Size = GetDataTypeSize(column.Type, column.Length);
    column.Offset = bytes_.size();
    column.Rows = this;
    bytes_.resize(bytes_.size() + column.Size);
    record_ = bytes_.data();
    columns_.push_back(column);
    names_.push_back(std::move(name));
    Set(columns_.size() - 1, value);
  }

  void Set(size_t field, const std::string& value) {
    TKRVVariant typed(columns_[field].Type);
    typed.SetAsString(value);
    SetBitValue(typed.IsNull(), field, bytes_.data());
    if (IsBaseBlobType(columns_[field].Type)) {
      largeObject_ = value;
    } else {
      std::ranges::copy(typed.Data(), bytes_.begin() + columns_[field].Offset);
    }
  }
  void SetMissing(bool missing) { record_ = missing ? nullptr : bytes_.data(); }

  bool FindColumn(std::string_view table, std::string_view name, bool,
                  TKRVColumn& column) override {
    for (size_t i = 0; i < names_.size(); ++i) {
      if (!EqualIgnoringCase(names_[i], name)) continue;
      if (!table.empty() && !EqualIgnoringCase(name_, table)) continue;
      column = columns_[i];
      return true;
    }
    return false;
  }
  void ReadLargeObject(const TKRVColumn& column, const std::byte*, TKRVVariant& value) override {
    value.SetData(std::as_bytes(std::span(largeObject_)), column.Type);
  }

 private:
  const std::string name_;
  std::vector<std::string> names_;
  std::vector<TKRVColumn> columns_;
  std::vector<std::byte> bytes_ = std::vector<std::byte>(4);  // begins with the null bits
  const std::byte* record_ = nullptr;
  std::string largeObject_;
};

}  // namespace krv
